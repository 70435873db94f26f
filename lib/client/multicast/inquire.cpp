// The one attribute that the queue of a multicast subscription has: its depth.
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/multicast/adapter.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/common/trace.h"
#include "platform/common/writable_memory.h"

namespace kx {
namespace {

template <typename Element>
bool isReadable(const Element* array, std::size_t count) {
  // With a count of 0 the pointer is not looked at, so it may be null.
  return count == 0 || xcsCheckPointer(array, count * sizeof(Element), Access::read) == rcOk;
}

template <typename Element>
bool isWritable(Element* array, std::size_t count) {
  return count == 0 || xcsCheckPointerForWrite(array, count * sizeof(Element)) == rcOk;
}

// The verb has checked the counts.
std::int32_t checkArrays(const VerbRequest& inquire) {
  // The order decides the reason: if both the selectors and the integer array are bad, the
  // selectors are reported.
  if (!isReadable(inquire.Selectors, inquire.SelectorCount)) return KXRC_SELECTOR_INVALID;
  if (!isWritable(inquire.IntAttrs, inquire.IntAttrCount)) return KXRC_INT_ATTRS_INVALID;
  if (!isWritable(inquire.CharAttrs, inquire.CharAttrLength)) return KXRC_CHAR_ATTRS_INVALID;
  return KXRC_NONE;
}

std::int32_t depthOf(ProxyQueue* queue) {
  // The depth is read under the queue's mutex, the one that delivery holds while it adds a
  // message.
  const ShortLock lock(queue->Mutex);
  return queue->Depth;
}

}  // namespace

std::int32_t rmcInq(Work*, RKXC*, RMOH* object, const VerbRequest& inquire, std::int32_t* compCode,
                    std::int32_t* reason) {
  FunctionTrace trace(componentClient, multicastInquire);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  // Other kinds of object, and a local queue without its proxy queue, have no depth to tell.
  if (object->Kind != ObjectKind::multicastLocalQueue || object->Proxy == nullptr)
    return trace.result(cumFail(KXRC_OBJECT_HANDLE_INVALID, compCode, reason));
  if (const std::int32_t why = checkArrays(inquire)) return trace.result(cumFail(why, compCode, reason));

  for (std::int32_t index = 0; index < inquire.SelectorCount; ++index) {
    // The selector is checked before the room for its value, so a wrong one fails the call even
    // where the array is already full. Values stored for earlier selectors remain.
    if (inquire.Selectors[index] != KXIA_CURRENT_DEPTH)
      return trace.result(cumFail(KXRC_SELECTOR_INVALID, compCode, reason));
    // Two selectors with room for one value store the first depth and end with a warning.
    // Selectors after that point are not checked.
    if (index == inquire.IntAttrCount) {
      mergeOutcome(KXCC_WARNING, KXRC_INT_ATTR_COUNT_TOO_SMALL, compCode, reason);
      break;
    }
    inquire.IntAttrs[index] = depthOf(object->Proxy);
  }
  return 0;
}

}  // namespace kx
