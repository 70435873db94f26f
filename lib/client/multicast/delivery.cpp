/*
 * Turns a received publication into a message on the proxy queue of its subscription. The selector
 * is tried first, so that an unwanted publication costs no storage. The element is then built
 * without the queue's lock: makeElement reckons the room, copies descriptor and data, adapts the
 * descriptor to the subscription and has the properties written. Only the counting and the linking
 * into the queue happen under the lock.
 */
#include "lib/client/multicast/delivery.h"

#include <algorithm>
#include <cstring>

#include "base/src/selection/selection.h"
#include "lib/client/multicast/received_properties.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/readahead/queue_list.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr std::size_t userDataOverhead = 50;  // of its property, beside the value

// Works on the descriptor as it was received. What addressTo sets later, such as the
// subscription's priority, has no influence on the choice. A queue without a selector takes
// everything.
bool isSelected(const ProxyQueue& queue, const cumRxDelivery& delivery) {
  return queue.Selector == nullptr ||
         ksiEvaluateSelector(delivery.Descriptor, delivery.Properties.data(),
                             static_cast<std::uint32_t>(delivery.Properties.size()), nullptr, 0,
                             queue.Selector) != 0;
}

void copyProperties(std::string_view properties, std::string_view userData, ProxyMessage* element) {
  // Room for the part header is left in front and filled at the end, because the length is known
  // only once the user data has been added.
  const std::span<char> block = element->MsgProps.subspan(sizeof(PropertyPartHeader));
  std::memcpy(block.data(), properties.data(), properties.size());
  // A failure is noted in the element's own completion code and reason, and the message is still
  // delivered.
  if (!userData.empty())
    zrfSetProperty(block, textProperty(nameOfSubUserData, userData), &element->CompCode,
                   &element->ReasonCode);

  // Counts the part header, the block header and the entries really present. The block was made
  // with some reserve, which the span must not include afterwards.
  const std::size_t length = sizeof(PropertyPartHeader) + propertyBlockHeaderLength +
                             propertyEntries(block.data(), static_cast<std::uint32_t>(block.size())).size();
  const PropertyPartHeader header{.length = static_cast<std::int32_t>(length)};
  std::memcpy(element->MsgProps.data(), &header, sizeof header);
  element->MsgProps = element->MsgProps.first(length);
}

// What a queue manager would set in a publication that it puts to a subscription's queue.
void addressTo(const RMOH& subscription, std::string_view source, KXMD* md) {
  const KXSD& asked = *subscription.SubscriptionDescriptor;
  // Both conditions are needed: with the option set, an identifier of zeros stays, but any other
  // one is still replaced by that of the subscription.
  const bool keepsCorrelId = (asked.Options & KXSO_KEEP_EMPTY_CORREL_ID) != 0 &&
                             std::ranges::all_of(md->CorrelId, [](auto byte) { return byte == 0; });
  if (!keepsCorrelId) std::ranges::copy(asked.SubCorrelId, md->CorrelId);
  // Either of these two values leaves the priority that the publication came with.
  if (asked.PubPriority != KXPRI_AS_PUBLISHED && asked.PubPriority != KXPRI_AS_Q_DEF)
    md->Priority = asked.PubPriority;
  std::ranges::copy(asked.PubAccountingToken, md->AccountingToken);
  std::ranges::copy(asked.PubApplIdentityData, md->ApplIdentityData);
  std::ranges::copy(subscription.Multicast.UserIdentifier, md->UserIdentifier);
  md->PutApplType = KXAT_MULTICAST;
  std::ranges::fill(md->PutApplName, ' ');
  // Keeps the end of a long source: one that exceeds the field by three characters loses its first
  // three. A short one loses nothing, and the blanks filled in before remain behind it.
  source.remove_prefix(source.size() - std::min(source.size(), sizeof md->PutApplName));
  std::ranges::copy(source, md->PutApplName);
}

// Null without storage.
ProxyMessage* makeElement(Work* work, std::string_view data, const cumRxDelivery& delivery) {
  const KXSD* asked = delivery.Handle->SubscriptionDescriptor;
  const std::string_view userData = stringText(asked, asked->SubUserData);
  // An upper bound, as the exact length is found only after writing. User data of 10 bytes adds
  // 60.
  const std::size_t propertiesRoom = sizeof(PropertyPartHeader) + delivery.Properties.size() +
                                     (userData.empty() ? 0 : userDataOverhead + userData.size());
  ProxyMessage* element = nullptr;
  if (AllocMessage(work, static_cast<std::int32_t>(data.size()), propertiesRoom, &element) != 0)
    return nullptr;
  element->Type = elementMessage;
  element->KXMDLen = sizeof element->MsgDescriptor;
  element->MsgDescriptor = *delivery.Descriptor;
  // Must follow the copy of the descriptor, which would otherwise overwrite the subscription's
  // values.
  addressTo(*delivery.Handle, delivery.SourceAddress, &element->MsgDescriptor);
  std::ranges::copy(data, element->Data);
  copyProperties(delivery.Properties, userData, element);
  return element;
}

}  // namespace

void rmcOnSubMessage(Work* work, std::string_view data, const cumRxDelivery& delivery) {
  const FunctionTrace trace(componentClient, multicastOnSubMessage);
  ProxyQueue* queue = delivery.Handle->Multicast.Queue;
  // The queue is null once the close of the local queue has taken it away; the publication is then
  // dropped.
  if (queue == nullptr || !isSelected(*queue, delivery)) return;
  ProxyMessage* element = makeElement(work, data, delivery);

  ShortLock lock(queue->Mutex);
  // Counts the publication even when there was no storage for its element.
  ++queue->ReceivedMsgs;
  if (element != nullptr) {
    queue->CurrentBytes += sizeOf(*element);
    AddPhysicalMessage(work, delivery.Connection, queue, element);
  }
  lock.unlock();
  // No verb will do that for this thread.
  if (work->Error.Code != 0) rrxReportError(&work->Error);
}

}  // namespace kx
