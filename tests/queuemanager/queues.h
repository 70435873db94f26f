#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "tests/queuemanager/client_socket.h"
#include "tests/queuemanager/queue_manager.h"

namespace standin {

struct UnitOfWork;

struct QueuedMessage {
  std::shared_ptr<const Message> message;
  std::int32_t backouts = 0;
  const UnitOfWork* owner = nullptr;  // has put or got it and has not ended yet
};

struct Queue {
  std::string name;
  QueueSettings settings;
  std::map<std::uint64_t, QueuedMessage> messages;  // by number, in the order of their arrival
  std::vector<ClientSocket*> waiting;               // woken when a message comes
  bool dynamic = false;
  int inputHandles = 0;
  bool exclusive = false;
  bool getsInhibited = false;
  int failures = 0;  // of its streams, as tests ask for them
  std::int32_t failureReason = 0;
};

struct UnitOfWork {
  struct Change {
    std::shared_ptr<Queue> queue;
    std::uint64_t number;
    bool put;
  };
  std::vector<Change> changes;
};

// Which message a get wants. What is not set matches any.
struct Selection {
  std::optional<std::string> messageId = {};
  std::optional<std::string> correlationId = {};
  std::optional<std::string> groupId = {};
  std::optional<std::int32_t> sequenceNumber = {};
  std::optional<std::int32_t> offset = {};
  std::optional<std::uint64_t> number = {};
};

// The queues of the queue manager. Its functions are called with the mutex held, which also guards the
// queues.
struct Queues {
  std::mutex mutex;
  std::map<std::string, std::shared_ptr<Queue>> byName;
  std::uint64_t lastNumber = 0;

  std::shared_ptr<Queue> find(const std::string& name) const;
  std::string newName(const std::string& prefix) { return prefix + std::to_string(++lastNumber); }
  std::shared_ptr<Queue> define(const std::string& name, QueueSettings settings);

  // Without a unit of work a change holds at once.
  void put(const std::shared_ptr<Queue>& queue, std::shared_ptr<const Message> message,
           UnitOfWork* unitOfWork);
  void take(const std::shared_ptr<Queue>& queue, std::uint64_t number, UnitOfWork* unitOfWork);
  void commit(UnitOfWork& unitOfWork);
  void backOut(UnitOfWork& unitOfWork);

  void loseNonPersistent();
};

constexpr std::uint64_t NoMessage = 0;

void wakeWaiting(const Queue& queue);

// The first message from this number on that is there for a get, or NoMessage.
std::uint64_t findMessage(const Queue& queue, const Selection& selection, std::uint64_t from);

}  // namespace standin
