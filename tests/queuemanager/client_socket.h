#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

#include "tests/queuemanager/wire.h"

namespace standin {

using Clock = std::chrono::steady_clock;

class RecordLink;

// The socket of a client: segments in, bytes out. One thread reads; any thread may write, wake or break it.
class ClientSocket {
 public:
  // The segments of NetBIOS and LU 6.2 clients come in records.
  ClientSocket(int descriptor, std::unique_ptr<RecordLink> records);
  ~ClientSocket();
  ClientSocket(const ClientSocket&) = delete;
  ClientSocket& operator=(const ClientSocket&) = delete;

  enum class Arrival { segment, woken, late, closed };

  // Waits for the next segment, which stays valid until the next call. With a time it also ends when that has
  // come, and when the socket is woken.
  Arrival receive(std::span<std::uint8_t>& segment, std::optional<Clock::time_point> until);

  // Several conversations use it from now on, which changes the headers of all segments.
  void share() { isShared_ = true; }
  bool isShared() const { return isShared_; }

  bool send(std::span<const std::uint8_t> bytes);
  // For the thread that reads: what is sent from now on goes out together, once this is taken back.
  void gather(bool gathers);

  void wake();
  void shutDown();  // nothing more is received, not even what is here already
  bool isShutDown() const { return isShutDown_; }

 private:
  bool nextHeld(std::span<std::uint8_t>& segment);
  void checkHeader(const SegmentHeader& header) const;
  Arrival waitForInput(Clock::time_point until);

  int socket_;
  int wakeUp_;
  std::unique_ptr<RecordLink> records_;
  std::atomic<bool> isShared_ = false;
  std::atomic<bool> isShutDown_ = false;
  bool gathers_ = false;
  std::mutex sending_;
  std::unique_ptr<std::uint8_t[]> buffer_;
  std::size_t size_;
  std::size_t begin_ = 0;  // of what is held and not yet handed out
  std::size_t end_ = 0;
};

}  // namespace standin
