/*
 * Holds the messages of each queue in a map by rising number and moves them through units of work.
 * A put or take in a unit of work sets the message's owner, which hides it from findMessage, and
 * notes a change; commit or backOut then settles the changes. Waiting sockets are woken when a
 * message becomes available. Callers hold Queues::mutex throughout.
 */
#include "tests/queuemanager/queues.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace standin {

namespace {

// The wanted string must have at least 24 bytes, since its length is not checked here.
bool sameBytes(const std::optional<std::string>& wanted, const std::uint8_t (&there)[24]) {
  return !wanted || std::memcmp(wanted->data(), there, sizeof there) == 0;
}

// A number that is not set is replaced by the message's own, so that it equals itself and matches.
bool matches(const Selection& selection, std::uint64_t number, const MessageDescriptor& descriptor) {
  return sameBytes(selection.messageId, descriptor.messageId) &&
         sameBytes(selection.correlationId, descriptor.correlationId) &&
         sameBytes(selection.groupId, descriptor.groupId) &&
         selection.sequenceNumber.value_or(descriptor.sequenceNumber) == descriptor.sequenceNumber &&
         selection.offset.value_or(descriptor.offset) == descriptor.offset &&
         selection.number.value_or(number) == number;
}

}  // namespace

std::shared_ptr<Queue> Queues::find(const std::string& name) const {
  auto found = byName.find(name);
  return found == byName.end() ? nullptr : found->second;
}

std::shared_ptr<Queue> Queues::define(const std::string& name, QueueSettings settings) {
  // Defining a name again keeps the queue object with its messages and handles and replaces only
  // the settings.
  std::shared_ptr<Queue>& queue = byName[name];
  if (!queue) queue = std::make_shared<Queue>();
  queue->name = name;
  queue->settings = std::move(settings);
  return queue;
}

void Queues::put(const std::shared_ptr<Queue>& queue, std::shared_ptr<const Message> message,
                 UnitOfWork* unitOfWork) {
  // The counter serves all queues and newName(), so numbers are unique but have gaps. The first is
  // 1, which leaves 0 for NoMessage.
  std::uint64_t number = ++lastNumber;
  queue->messages.emplace_hint(queue->messages.end(), number,
                               QueuedMessage{std::move(message), 0, unitOfWork});
  if (unitOfWork) {
    unitOfWork->changes.push_back({queue, number, true});
  } else {
    wakeWaiting(*queue);
  }
}

void Queues::take(const std::shared_ptr<Queue>& queue, std::uint64_t number, UnitOfWork* unitOfWork) {
  if (!unitOfWork) {
    queue->messages.erase(number);
    return;
  }
  queue->messages.at(number).owner = unitOfWork;
  unitOfWork->changes.push_back({queue, number, false});
}

void Queues::commit(UnitOfWork& unitOfWork) {
  // The exchange empties the unit of work first, so it can be used again.
  for (const auto& change : std::exchange(unitOfWork.changes, {})) {
    if (change.put) {
      change.queue->messages.at(change.number).owner = nullptr;
      wakeWaiting(*change.queue);
    } else {
      change.queue->messages.erase(change.number);
    }
  }
}

void Queues::backOut(UnitOfWork& unitOfWork) {
  for (const auto& change : std::exchange(unitOfWork.changes, {})) {
    if (change.put) {
      change.queue->messages.erase(change.number);
      continue;
    }
    // The message kept its number, so it returns to its old place in the order.
    QueuedMessage& message = change.queue->messages.at(change.number);
    message.owner = nullptr;
    ++message.backouts;
    wakeWaiting(*change.queue);
  }
}

void Queues::loseNonPersistent() {
  for (auto& [name, queue] : byName) {
    // Owned messages stay, because the changes of their unit of work still look them up by number.
    std::erase_if(queue->messages, [](const auto& numbered) {
      return !numbered.second.owner && numbered.second.message->descriptor.persistence != 1;
    });
  }
}

void wakeWaiting(const Queue& queue) {
  for (ClientSocket* socket : queue.waiting) socket->wake();
}

std::uint64_t findMessage(const Queue& queue, const Selection& selection, std::uint64_t from) {
  for (auto at = queue.messages.lower_bound(from); at != queue.messages.end(); ++at) {
    const QueuedMessage& queued = at->second;
    if (!queued.owner && matches(selection, at->first, queued.message->descriptor)) return at->first;
  }
  return NoMessage;
}

}  // namespace standin
