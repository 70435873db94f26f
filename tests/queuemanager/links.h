#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <thread>

#include "tests/queuemanager/queue_manager.h"

// The queue manager's end of local links, after platform/links/README.md.
namespace standin {

// What stands between the segments and the socket of a NetBIOS or LU 6.2 client. The client's thread alone
// uses it.
class RecordLink {
 public:
  RecordLink(int socket, bool isHalfDuplex, const LinkOptions& options)
      : socket_(socket), isHalfDuplex_(isHalfDuplex), options_(options) {}

  // Takes one record off the socket, the opening first. False when the link has ended.
  bool readRecord();
  // Of the data that have come.
  bool holdsData() const { return !data_.empty(); }
  std::size_t takeData(std::span<std::uint8_t> room);

  // A record for each segment. Over LU 6.2 it waits for the turn, and passes it behind them.
  bool send(std::span<const std::uint8_t> segments);

 private:
  bool answerOpening(const Bytes& opening);
  bool write(Bytes records);

  int socket_;
  bool isHalfDuplex_;
  const LinkOptions& options_;
  bool isOpen_ = false;
  bool hasTurn_ = false;
  bool hasEnded_ = false;
  Bytes data_;
};

// Gets the socket of a caller, and the records on it; none for SPX.
using ServeCaller = std::function<void(int socket, std::unique_ptr<RecordLink> records)>;

// Listens on the names that the options give, for as long as it lives.
class LinkListeners {
 public:
  LinkListeners(const LinkOptions& options, ServeCaller serve);
  ~LinkListeners();
  LinkListeners(const LinkListeners&) = delete;
  LinkListeners& operator=(const LinkListeners&) = delete;

 private:
  struct Listener {
    int lock;
    int socket;
    std::thread acceptor;
  };
  void listenOn(const std::string& network, const std::string& name);

  const LinkOptions& options_;
  ServeCaller serve_;
  std::vector<Listener> listeners_;
};

}  // namespace standin
