// Subscribe and subscription request.
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "lib/client/flows/multicast_part.h"
#include "lib/client/flows/reply_handles.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/returned_texts.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// Room asked for the resolved object string even when the application gives less, because the way
// over multicast takes its topic from that string.
constexpr std::int32_t leastResolvedRoom = 1024;

// The texts that a subscribe sends, in their order behind the descriptor.
constexpr KXCHARV KXSD::*sentTexts[] = {&KXSD::ObjectString, &KXSD::SubName, &KXSD::SubUserData,
                                        &KXSD::SelectionString};

// The descriptor with its texts at addresses, so that it can be used away from the application's structure.
KXSD withAddresses(const KXSD& descriptor) {
  // Offsets count from the application's own structure, so each address is worked out from the
  // original and not from the copy. The offset is then cleared, leaving the address as the one
  // place of the text.
  KXSD moved = wholeCopy(descriptor, KXSD_DEFAULT);
  for (const auto text : {&KXSD::ObjectString, &KXSD::SubName, &KXSD::SubUserData, &KXSD::SelectionString,
                          &KXSD::ResolvedObjectString}) {
    (moved.*text).StringPtr = stringAddress(&descriptor, descriptor.*text);
    (moved.*text).StringOffset = 0;
  }
  return moved;
}

// Expects a descriptor from withAddresses. The first text starts right behind the wire form of the
// descriptor, and describeSentText hands back the offset for the next one. The order must be the
// one in which sendSubscribe appends the texts, which is why both go through sentTexts.
KXSD descriptorToSend(const Work* work, const KXSD& given) {
  KXSD sent = given;
  std::int32_t offset = static_cast<std::int32_t>(wireLength<KXSD>(sent.Version));
  for (const auto text : sentTexts)
    offset = describeSentText(work, stringText(&given, given.*text), offset, &(sent.*text));
  KXCHARV& resolved = sent.ResolvedObjectString;
  // This string only comes back, so it is described as an empty text. Its BufferSize tells the
  // room for the reply: 100 is raised to 1024, while 4000 stays.
  describeSentText(work, {}, 0, &resolved);
  resolved.BufferSize = std::max(resolved.BufferSize, leastResolvedRoom);
  return sent;
}

// A returned text takes no more of the reply than the request had told room for.
void skipReturnedText(ReplyReader& reply, const KXCHARV& returned, const KXCHARV& sent) {
  // With a returned length of 300 and a sent BufferSize of 200, 200 bytes are skipped; a negative
  // value skips none.
  reply.skipText(static_cast<std::size_t>(std::max(std::min(returned.StringLength, sent.BufferSize), 0)));
}

// ObjectString and SubName are not among these: the reply reader steps over them, and the
// application's own stay in use.
void takeTexts(const ReplyReader& reply, std::size_t place, const KXSD& returned, KXSD* descriptor) {
  for (const auto text : {&KXSD::SubUserData, &KXSD::SelectionString, &KXSD::ResolvedObjectString})
    takeReturnedText(reply, place, returned.*text, descriptor, &(descriptor->*text));
}

// The descriptor as the reply leaves it, with the texts that the application gave.
KXSD descriptorToKeep(const KXSD& given, const KXSD& afterwards) {
  // All texts first get addresses relative to the application's structure; then the four sent ones
  // are replaced by their given descriptions. ResolvedObjectString is thus the only text
  // description kept from the reply.
  KXSD kept = withAddresses(afterwards);
  for (const auto text : sentTexts) kept.*text = given.*text;
  return kept;
}

// Two views of one descriptor: `given` leads to the texts in the application's memory, `sent` has
// the offsets and sizes that travel. The length covers the descriptor without its texts. As the
// texts are not copied, the application's memory must stay valid while this is in use.
struct SubscribeParts {
  KXSD given;  // with its texts at addresses
  KXSD sent;
  std::size_t length;
};

std::string_view textOf(const SubscribeParts& subscribe, KXCHARV KXSD::*text) {
  return stringText(&subscribe.given, subscribe.given.*text);
}

bool sendSubscribe(VerbCall& call, const SubscribeParts& subscribe) {
  RequestParts request;
  request.value(*call.verb.SubscriptionHandle);
  request.value(0);
  request.structure(subscribe.sent, subscribe.length);
  for (const auto text : sentTexts) request.text(textOf(subscribe, text));
  const std::size_t resolved = subscribe.sent.ResolvedObjectString.BufferSize;
  // The reply may be longer than the request by the resolved string, for which at least 1024 bytes
  // are added.
  return sendRequest(call, request, request.length() + resolved);
}

// Without a managed queue the object handle is left alone, so it keeps the destination that the
// application passed in.
void giveHandles(const VerbRequest& verb, const RMOH& subscription) {
  *verb.SubscriptionHandle = subscription.ClientHandle;
  if (subscription.ManagedQueue != nullptr && verb.ObjectHandle != nullptr)
    *verb.ObjectHandle = subscription.ManagedQueue->ClientHandle;
}

// A queue that the queue manager has made is of no use to a subscription over multicast.
void withdrawManagedQueue(VerbCall& call, RMOH* subscription) {
  // The link between the two records is cut in both directions before the queue is withdrawn, so
  // that neither leads to the other any more.
  RMOH* queue = std::exchange(subscription->ManagedQueue, nullptr);
  if (queue == nullptr) return;
  queue->Subscription = nullptr;
  if (call.verb.ObjectHandle != nullptr) *call.verb.ObjectHandle = KXHOBJ_NONE;
  withdrawObject(call, queue);
}

// The topic is a copy, since the flow of a close ends the reply.
void goOnOverMulticast(VerbCall& call, RMOH* subscription, const std::string& topic) {
  const VerbRequest& verb = call.verb;
  withdrawManagedQueue(call, subscription);
  if (!call.failed())
    rmcSubscribe(call.work, call.connection, verb.ObjectHandle, subscription, topic, call.compCode,
                 call.reason);
  // Reached with a failure from the withdrawal of the queue or from the multicast subscribe. The
  // subscription handle was already given to the application, so it is taken back before the
  // record is withdrawn.
  if (!call.failed()) return;
  *verb.SubscriptionHandle = KXHOBJ_NONE;
  withdrawObject(call, subscription);
}

// Reads the reply in the order in which it travels and fills only local variables until the reply
// is accepted. A refused reply therefore leaves the application's descriptor and the handles
// without changes from here.
void takeSubscribeReply(VerbCall& call, const SubscribeParts& subscribe, OfferedQueue& queue) {
  const VerbRequest& verb = call.verb;
  ReplyReader reply(call);
  SubscribedObjects subscribed{.Options = subscribe.given.Options, .SentQueue = call.serverHandle};
  if (verb.ObjectHandle != nullptr) subscribed.Destination = *verb.ObjectHandle;
  subscribed.ServerSubscription = reply.number();
  subscribed.DefReadAhead = reply.number();
  // Has room for the longest version; an older descriptor fills just the first subscribe.length
  // bytes.
  char wire[longestWireLength<KXSD>]{};
  const std::size_t place = reply.copy(wire, subscribe.length);
  const KXSD returned = readWire<KXSD>(wire, subscribe.length);
  // These two are skipped by the sizes of the application's own texts, whatever lengths the
  // returned descriptor gives.
  reply.skipText(textOf(subscribe, &KXSD::ObjectString).size());
  reply.skipText(textOf(subscribe, &KXSD::SubName).size());
  skipReturnedText(reply, returned.SubUserData, subscribe.sent.SubUserData);
  skipReturnedText(reply, returned.SelectionString, subscribe.sent.SelectionString);
  const MulticastPart multicast = skipMulticastPart(reply, *call.session);
  if (!reply.finish() || !acceptRoad(call, reply, multicast)) return;

  fromWire(wire, subscribe.length, *verb.Sd);
  takeTexts(reply, place, returned, verb.Sd);
  // Made after the application's descriptor has been updated, since it starts from that. It is
  // local, so the pointer in `subscribed` holds only until this function returns.
  const KXSD kept = descriptorToKeep(subscribe.given, *verb.Sd);
  subscribed.Descriptor = &kept;
  subscribed.ServerQueue = reply.objectHandle();
  RMOH* subscription = rcafSubReplyToHandles(call, subscribed, queue);
  if (subscription == nullptr) return;
  giveHandles(verb, *subscription);
  // The handles have been given by now, so leaving here ends the verb with a complete subscription
  // that does not go over multicast.
  if (multicast.length == 0 || reopenedObject(call) != nullptr) return;
  takeMulticastPart(reply, multicast, subscription);
  goOnOverMulticast(call, subscription,
                    std::string(returnedText(reply, place, returned.ResolvedObjectString)));
}

}  // namespace

void subscribeFlow(VerbCall& call) {
  if (call.verb.Sd == nullptr) return call.refuse(KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID);
  const KXSD& descriptor = *call.verb.Sd;
  const std::size_t length = GetSDLength(descriptor.Version, call.compCode, call.reason);
  if (length == 0) return;
  // Offsets are resolved here, against the application's structure; everything sent later is built
  // from this copy.
  const KXSD given = withAddresses(descriptor);
  const SubscribeParts subscribe{given, descriptorToSend(call.work, given), length};
  // Comes before the request, so that a failure here ends the verb with nothing sent.
  OfferedQueue queue(call, subscribesToManagedQueue(given.Options), managedQueueOptions);
  if (!call.failed() && sendSubscribe(call, subscribe)) takeSubscribeReply(call, subscribe, queue);
}

// The reply repeats the layout of the request, the action and then the options structure. Only two
// fields are taken from it; the others stay as the application set them.
void subscriptionRequestFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  RequestParts request;
  request.value(verb.Action);
  request.bytes(verb.Sro, sizeof *verb.Sro);
  if (!sendRequest(call, request)) return;

  ReplyReader reply(call);
  reply.skip(sizeof verb.Action);
  const std::size_t options = reply.skip(sizeof *verb.Sro);
  if (!reply.finish()) return;
  KXSRO returned;
  // Copied because the bytes in the reply need not be aligned for a KXSRO.
  std::memcpy(&returned, reply.at(options, sizeof returned), sizeof returned);
  verb.Sro->Options = returned.Options;
  verb.Sro->ReturnedWord = returned.ReturnedWord;
}

}  // namespace kx
