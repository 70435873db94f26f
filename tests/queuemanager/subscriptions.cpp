// Subscribe and subscription request.
#include <algorithm>

#include "tests/queuemanager/multicast.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::int32_t ManagedQueueOptions = 0xA;  // input shared and browse
constexpr std::int32_t ActionPublication = 1;

struct SubscribeRequest {
  SubscriptionDescriptor descriptor = {};
  std::string topicString;
  std::string name;
  std::string userData;
  std::string selectionString;
};

// Takes the request apart in the order in which it is laid out. The start of the descriptor is
// noted before the descriptor is read, because reader.text needs it for each of the four strings
// that follow.
SubscribeRequest readSubscribe(const Flow& request) {
  FlowReader reader(request);
  SubscribeRequest subscribe;
  reader.number();  // the application's subscription handle
  expect(reader.number() == 0, "the second word of a subscribe request is not 0");
  std::size_t start = reader.position();
  SubscriptionDescriptor& descriptor = subscribe.descriptor;
  descriptor = reader.structure<SubscriptionDescriptor>();
  expect(descriptor.version == 1, "a subscription descriptor has a wrong version");
  // The reply returns the full topic string in this room, so a client that offers less is rejected
  // before anything is created.
  expect(descriptor.resolvedObjectString.bufferSize >= 1024,
         "there is no room for the resolved object string");
  subscribe.topicString = reader.text(descriptor.objectString, start);
  subscribe.name = reader.text(descriptor.name, start);
  subscribe.userData = reader.text(descriptor.userData, start);
  subscribe.selectionString = reader.text(descriptor.selectionString, start);
  reader.expectEnd();
  return subscribe;
}

// With the mutex of the queues held.
std::shared_ptr<Subscription> makeSubscription(Conversation& conversation, const SubscribeRequest& request,
                                               const std::shared_ptr<Queue>& givenQueue) {
  Core& core = conversation.core;
  std::int32_t options = request.descriptor.options;
  // An empty name matches nothing in Topics::find, so a subscribe without a name goes on to make a
  // new subscription.
  auto existing = core.topics.find(request.name);
  // The existing subscription is returned as it stands; the reply then reports its identifier,
  // user data and topic rather than those of the request.
  if (existing && (options & (SubscribeResume | SubscribeAlter))) return existing;
  if (existing) throw VerbRefused{ReasonObjectExists};
  std::string topic = core.topics.resolve(textOf(request.descriptor.objectName), request.topicString);
  // A resume without create also ends here when its name is not known, since there is nothing to
  // resume.
  if (topic.empty() || !(options & SubscribeCreate)) throw VerbRefused{ReasonUnknownObject};
  if (!givenQueue && !(options & SubscribeManaged)) throw VerbRefused{ReasonObjectHandle};

  auto subscription = std::make_shared<Subscription>();
  subscription->name = request.name;
  subscription->topic = topic;
  subscription->userData = request.userData;
  subscription->options = options;
  std::memcpy(subscription->correlationId, request.descriptor.correlationId,
              sizeof subscription->correlationId);
  // A zero identifier is replaced by a new one. Whether the subscriber asked to keep it empty has
  // to be recorded now, because afterwards the stored identifier no longer shows it; deliver reads
  // the flag to decide whether to stamp a message.
  if (isZero(subscription->correlationId)) {
    subscription->keepsEmptyCorrelationId =
        (request.descriptor.options & SubscribeKeepEmptyCorrelationId) != 0;
    std::memcpy(subscription->correlationId, core.newIdentifier('S').data(),
                sizeof subscription->correlationId);
  }
  const MulticastDefinition* multicast = multicastDefinitionOf(conversation, topic);
  // The queue is the caller's, a new managed one, or none when the multicast definition makes no
  // managed queue. deliver skips a subscription without a queue.
  if (!(options & SubscribeManaged)) {
    subscription->queue = givenQueue;
  } else if (!multicast || multicast->makesManagedQueue) {
    subscription->queue = core.queues.define(core.queues.newName("MANAGED."), {});
  }
  // Added last, after the checks that can refuse the request, so that a refusal leaves the list of
  // subscriptions as it was.
  core.topics.subscriptions.push_back(subscription);
  return subscription;
}

Bytes writeSubscribeReply(const Conversation& conversation, SubscribeRequest& request, const Handle& handle,
                          std::int32_t subscriptionHandle, std::int32_t queueHandle, const Fault& fault) {
  const Subscription& subscription = *handle.subscription;
  // The descriptor of the request is reused for the reply, so the identifier in force must be
  // copied in before uncut writes it.
  SubscriptionDescriptor& descriptor = request.descriptor;
  std::memcpy(descriptor.correlationId, subscription.correlationId, sizeof descriptor.correlationId);
  ReplyWriter reply =
      replyTo(conversation, static_cast<std::uint8_t>(Step::subscribe), Done, queueHandle, fault);
  reply.number(subscriptionHandle);
  reply.number(conversation.core.options.managedReadAhead);
  // The place of the descriptor is kept, since each returned text is tied to the field at its
  // offset there and limited by the buffer size that the client gave for that field.
  ReplyWriter::Place place = reply.uncut(&descriptor, sizeof descriptor);
  auto returnText = [&](std::size_t field, const StringDescriptor& room, const std::string& text,
                        const Fault& wrong) { reply.returnText(place, field, room.bufferSize, text, wrong); };
  reply.text(request.topicString);
  reply.text(request.name);
  returnText(offsetof(SubscriptionDescriptor, userData), descriptor.userData, subscription.userData, {});
  // The selector is not repeated: a client knows its own.
  returnText(offsetof(SubscriptionDescriptor, selectionString), descriptor.selectionString, "", {});
  writeMulticastPart(reply, conversation, handle, fault);
  returnText(offsetof(SubscriptionDescriptor, resolvedObjectString), descriptor.resolvedObjectString,
             subscription.topic, fault);
  return reply.finish();
}

}  // namespace

// Makes or finds the subscription, then gives the client a handle for it and, for a managed queue,
// a second handle to get messages with. A refusal is thrown before either handle is added.
Bytes subscribe(Conversation& conversation, const Flow& request, const Fault& fault) {
  SubscribeRequest asked = readSubscribe(request);
  std::int32_t queueHandle = apiHeaderOf(request).handle;
  const Handle* given = findHandle(conversation, queueHandle);
  // A handle that stands for several queues, or for none, counts as no queue at all;
  // makeSubscription then refuses unless the subscription is managed.
  std::shared_ptr<Queue> givenQueue = given && given->queues.size() == 1 ? given->queues[0] : nullptr;
  Handle handle;
  handle.name = asked.name;
  {
    std::lock_guard lock(conversation.core.queues.mutex);
    handle.subscription = makeSubscription(conversation, asked, givenQueue);
    // The client gets an input handle on the managed queue without opening it, so the count is
    // raised here, under the mutex.
    if (handle.subscription->hasManagedQueue()) ++handle.subscription->queue->inputHandles;
    const MulticastDefinition* multicast = multicastDefinitionOf(conversation, handle.subscription->topic);
    if (multicast && (handle.subscription->options & SubscribeManaged)) {
      handle.multicast = *multicast;
      handle.topic = handle.subscription->topic;
    }
  }
  if (handle.subscription->hasManagedQueue()) {
    Handle managed;
    managed.name = handle.subscription->queue->name;
    managed.objectType = ObjectQueue;
    managed.options = ManagedQueueOptions;
    managed.queues = {handle.subscription->queue};
    // Replaces the number from the request, which is otherwise returned unchanged.
    queueHandle = addHandle(conversation, std::move(managed));
  }
  // Copied and not moved, because the reply is still written from this handle.
  std::int32_t subscriptionHandle = addHandle(conversation, handle);
  return writeSubscribeReply(conversation, asked, handle, subscriptionHandle, queueHandle, fault);
}

// Puts the retained publication of the topic on the subscriber's queue. The request is read to its
// end before the handle and action are judged, so a malformed one is not answered as a mere
// refusal.
Bytes requestPublication(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  std::int32_t action = reader.number();
  auto options = reader.structure<SubscriptionRequestOptions>();
  reader.expectEnd();
  std::int32_t number = apiHeaderOf(request).handle;
  const Handle* handle = findHandle(conversation, number);
  if (!handle || !handle->subscription) throw VerbRefused{ReasonObjectHandle};
  if (action != ActionPublication) throw VerbRefused{ReasonOptions};

  Core& core = conversation.core;
  {
    std::lock_guard lock(core.queues.mutex);
    auto retained = core.topics.retained.find(handle->subscription->topic);
    // One retained message is kept per topic string, so the count returned to the client is 0 or
    // 1. The message is delivered outside a unit of work, before the reply is written.
    options.publications = retained == core.topics.retained.end() ? 0 : 1;
    if (options.publications) deliver(core.queues, *handle->subscription, retained->second, nullptr);
  }
  ReplyWriter reply = replyTo(conversation, request.type, Done, number, fault);
  reply.number(action);
  reply.bytes(&options, sizeof options);
  return reply.finish();
}

}  // namespace standin
