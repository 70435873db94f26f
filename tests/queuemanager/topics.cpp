/*
 * Finds the subscriptions whose topic equals that of a publication and puts the message on their
 * queues. publish selects the matches, and deliver decides which correlation identifier each
 * subscriber sees; deliver also serves retained messages that are asked for singly.
 */
#include "tests/queuemanager/topics.h"

namespace standin {

void Topics::publish(Queues& queues, const std::string& topic, const std::shared_ptr<const Message>& message,
                     UnitOfWork* unitOfWork) {
  for (const auto& subscription : subscriptions) {
    if (subscription->topic == topic) deliver(queues, *subscription, message, unitOfWork);
  }
}

std::string Topics::resolve(const std::string& name, const std::string& topicString) const {
  if (name.empty()) return topicString;
  auto known = stringsByName.find(name);
  if (known == stringsByName.end()) return "";
  // For a name that stands for "a/b", the topic string "c" gives "a/b/c", and an empty one gives
  // "a/b".
  return topicString.empty() ? known->second : known->second + "/" + topicString;
}

std::shared_ptr<Subscription> Topics::find(const std::string& subscriptionName) const {
  for (const auto& subscription : subscriptions) {
    if (!subscriptionName.empty() && subscription->name == subscriptionName) return subscription;
  }
  return nullptr;
}

void deliver(Queues& queues, const Subscription& subscription, const std::shared_ptr<const Message>& message,
             UnitOfWork* unitOfWork) {
  if (!subscription.queue) return;
  if (!isZero(message->descriptor.correlationId) || subscription.keepsEmptyCorrelationId) {
    queues.put(subscription.queue, message, unitOfWork);
    return;
  }
  // The message is const and may be shared with other subscribers, so the subscriber's identifier
  // goes into a copy.
  auto publication = std::make_shared<Message>(*message);
  std::memcpy(publication->descriptor.correlationId, subscription.correlationId,
              sizeof subscription.correlationId);
  queues.put(subscription.queue, publication, unitOfWork);
}

}  // namespace standin
