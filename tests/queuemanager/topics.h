#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/queuemanager/interface_values.h"
#include "tests/queuemanager/queues.h"

namespace standin {

struct Subscription {
  std::string name;
  std::string topic;
  std::string userData;
  std::int32_t options = 0;
  std::uint8_t correlationId[24] = {};
  bool keepsEmptyCorrelationId = false;  // asked for by a subscriber that names no identifier of its own
  std::shared_ptr<Queue> queue;          // none for one that is served over multicast

  bool hasManagedQueue() const { return queue && (options & SubscribeManaged); }
};

// Topics match when their strings are equal. Guarded by the mutex of the queues, which the caller holds.
struct Topics {
  std::map<std::string, std::string> stringsByName;
  std::map<std::string, MulticastDefinition> multicastByRoot;
  std::vector<std::shared_ptr<Subscription>> subscriptions;
  std::map<std::string, std::shared_ptr<const Message>> retained;

  void publish(Queues& queues, const std::string& topic, const std::shared_ptr<const Message>& message,
               UnitOfWork* unitOfWork);
  // The string of the named topic and the one given, joined; empty when there is no such topic.
  std::string resolve(const std::string& name, const std::string& topicString) const;
  std::shared_ptr<Subscription> find(const std::string& subscriptionName) const;
};

void deliver(Queues& queues, const Subscription& subscription, const std::shared_ptr<const Message>& message,
             UnitOfWork* unitOfWork);

}  // namespace standin
