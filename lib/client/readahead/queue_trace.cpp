/*
 * Writes the state of a proxy queue to the trace, at the dump points and in the detail that two
 * environment variables choose. rpqTraceProxyQueue returns early for a point that is not chosen;
 * otherwise it writes two summary lines and then the progress, selection and element sections
 * whose bits are set, all through one Dump that carries the options. Nothing here locks the queue
 * or changes it, so its list must stay still while it is walked.
 */
#include "lib/client/readahead/queue_trace.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <iterator>

#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

// Bits of KX_PROXYQ_DEBUG_TRACE.
constexpr std::uint32_t showProgress = 0x1;
constexpr std::uint32_t showSelection = 0x2;
constexpr std::uint32_t showElements = 0x4;
// Shows nothing by itself, but makes canRead test an area before it is read. The variable is read
// in decimal, so this bit with showElements is 1073741828.
constexpr std::uint32_t checkPointers = 0x40000000;

// In the order of the DumpPoint bits, since the bit's position is the index: 0x40 has six zeros
// below it and gives "Before Find".
constexpr const char* labels[] = {"Before Add",   "After Add",   "Before Remove", "After Remove",
                                  "Before Purge", "After Purge", "Before Find",   "Deletion"};

struct Dump {
  const Work* work;
  std::uint32_t options;

  void line(const char* text) const { traceQueue(work, "%s", text); }
  void number(const char* name, std::int64_t value) const { traceQueue(work, "%-34s%ld", name, value); }
  void bits(const char* name, std::uint32_t value) const { traceQueue(work, "%-34s0x%x", name, value); }
  void pointer(const char* name, const void* value) const { traceQueue(work, "%-34s%p", name, value); }
  // At most 48 characters are read, so a field of that length needs no terminating null.
  void text(const char* name, const char* value) const { traceQueue(work, "%-34s%.48s", name, value); }
  void data(const char* name, const void* value, std::size_t length) const {
    xtr_FNC_data(componentClient, proxyDump, name, value, length);
  }
  // Without checkPointers every area passes untested, so a bad pointer is then followed.
  bool canRead(const void* area, std::size_t length) const {
    return (options & checkPointers) == 0 || xcsCheckPointer(area, length, Access::read) == rcOk;
  }
};

// A distance of 1 is the last consumer and 0 a queue that is not in the chain; neither has a
// successor, and both give null.
const ProxyQueue* nextConsumer(const ProxyQueue& queue) {
  const ConsumerChain chain = consumersOf(queue.pConn);
  const auto place = std::ranges::find(*chain, &queue, &std::shared_ptr<ProxyQueue>::get);
  return std::distance(place, chain->end()) > 1 ? std::next(place)->get() : nullptr;
}

void dumpProgress(const Dump& dump, const ProxyQueue& queue) {
  dump.pointer("NextDispatchable", nextConsumer(queue));
  dump.number("AsyncSelectionIndex", queue.AsyncSelectionIndex);
  // Zero is shown as (NONE), so that it is not taken for a time.
  if (queue.NoMsgTime == 0)
    dump.text("NoMsgTime", "(NONE)");
  else
    dump.number("NoMsgTime", queue.NoMsgTime);
  dump.bits("QueueStatus", queue.QueueStatus);
  dump.number("LastReceivedIndex", queue.LastReceivedIndex);
  dump.text("LastResolvedQName", queue.LastResolvedQName);
  dump.pointer("pLastBrowsed", queue.pLastBrowsed);
  dump.pointer("pProgressMsg", queue.pProgressMsg);
  dump.number("ProgressMsgOffset", queue.ProgressMsgOffset);
  dump.number("ProgressMsgIndex", queue.ProgressMsgIndex);
  dump.number("LastCompCode", queue.LastCompCode);
  dump.number("LastReason", queue.LastReason);
  dump.bits("EventsRaised", queue.EventsRaised);
  dump.number("PurgeTime", queue.PurgeTime);
  if (queue.LastCheckPurge != 0) dump.number("LastCheckPurge", queue.LastCheckPurge);
  dump.number("CurrentBytes", queue.CurrentBytes);
  dump.number("ReceivedBytes", queue.ReceivedBytes);
  dump.number("ProcessedBytes", queue.ProcessedBytes);
  dump.number("RequestedBytes", queue.RequestedBytes);
}

void dumpSelection(const Dump& dump, const ProxyQueue& queue) {
  // Identifiers that are not set are left out, as their bytes play no part in matching.
  const auto identifier = [&](const char* name, const SelectedIdentifier<24>& selected) {
    if (selected.IsSet) dump.data(name, selected.Value, sizeof selected.Value);
  };
  dump.number("SelectionIndex", queue.SelectionIndex);
  identifier("CurrentMsgId", queue.CurrentMsgId);
  identifier("CurrentCorrelId", queue.CurrentCorrelId);
  identifier("CurrentGroupId", queue.CurrentGroupId);
  if (queue.MatchOptions != 0) dump.bits("MatchOptions", queue.MatchOptions);
  if ((queue.MatchOptions & KXMO_OFFSET) != 0) dump.number("Offset", queue.Offset);
  if ((queue.MatchOptions & KXMO_MSG_SEQ_NUMBER) != 0) dump.number("MsgSeqNumber", queue.MsgSeqNumber);
  dump.bits("GetMsgOptions", queue.GetMsgOptions);
  dump.number("CodedCharSetId", queue.CodedCharSetId);
  dump.bits("Encoding", queue.Encoding);
  dump.number("MaxMsgLength", queue.MaxMsgLength);
  dump.number("KXMDVersion", queue.KXMDVersion);
  dump.bits("ImmutableGmoOpts", queue.ImmutableGmoOpts);
}

// The descriptor and properties come last, so that an element in use still shows its lengths and
// token.
void dumpMessage(const Dump& dump, const ProxyMessage& message) {
  dump.number("SelectionIndex", message.SelectionIndex);
  dump.number("KXMDLen", message.KXMDLen);
  dump.bits("Status", message.Status);
  dump.data("MsgToken", message.MsgToken, sizeof message.MsgToken);
  dump.text("ResolvedQName", message.ResolvedQName);
  dump.number("ActMsgLength", message.ActMsgLength);
  dump.number("MsgLength", message.MsgLength);
  if ((message.Type & elementInUse) != 0) return;  // its callback may be writing there
  dump.data("MsgDescriptor", &message.MsgDescriptor, sizeof message.MsgDescriptor);
  if (message.MsgProps.empty()) return;
  if (dump.canRead(message.MsgProps.data(), message.MsgProps.size()))
    dump.data("MsgProps", message.MsgProps.data(), message.MsgProps.size());
  else
    traceQueue(dump.work, "      ** BAD MSGPROPS POINTER %p", message.MsgProps.data());
}

void dumpElements(const Dump& dump, const ProxyQueue& queue) {
  dump.pointer("pQueueNewest", queue.pQueueNewest);
  dump.pointer("pQueueOldest", queue.pQueueOldest);
  dump.pointer("pQueueTop", queue.pQueueTop);
  dump.line("Messages on proxy queue:  {");
  const ProxyMessage* before = nullptr;
  for (const ProxyMessage* element = queue.pQueueOldest; element != nullptr; element = element->Newer) {
    // The walk ends here, because the way on is in the element that cannot be read.
    if (!dump.canRead(element, sizeof *element)) {
      traceQueue(dump.work, "      ** INVALID MSG POINTER %p", element);
      break;
    }
    dump.pointer("Newer", element->Newer);
    dump.pointer("Older", element->Older);
    // A wrong back link is only reported; the walk needs Newer alone and goes on. The oldest
    // element is expected to have a null Older, as before starts out null.
    if (element->Older != before) dump.line("      ** UNEXPECTED OLDER MSG!");
    dump.bits("Type", element->Type);
    dump.number("CompCode", element->CompCode);
    dump.number("ReasonCode", element->ReasonCode);
    dump.number("AddedTime", element->AddedTime);
    if (isMessage(*element)) dumpMessage(dump, *element);
    before = element;
  }
  dump.line("  }");
}

}  // namespace

std::int32_t numberFromEnvironment(const char* name, std::int32_t unset) {
  char text[20];
  // Only a variable that is not found gives unset. Text without leading digits gives 0, and so
  // does "0x4", where strtol stops at the x.
  if (cccGetEnv(name, text, sizeof text) == nullptr) return unset;
  return static_cast<std::int32_t>(std::strtol(text, nullptr, 10));
}

void rpqTraceProxyQueue(const Work* work, const ProxyQueue& queue, DumpPoint point) {
  constexpr auto usualPoints =
      static_cast<std::int32_t>(DumpPoint::beforeFind) | static_cast<std::int32_t>(DumpPoint::deletion);
  // Both are read once, at the first call, and hold for the life of the process. A value of -1
  // becomes all bits set and so chooses every point.
  static const std::uint32_t points = numberFromEnvironment("KX_PROXYQ_DEBUG_POINTS", usualPoints);
  static const std::uint32_t options = numberFromEnvironment("KX_PROXYQ_DEBUG_TRACE", showSelection);
  const auto bit = static_cast<std::uint32_t>(point);
  // Also keeps a zero bit from reaching labels, where countr_zero would give 32.
  if ((points & bit) == 0) return;

  traceQueue(work, "ppq(%p): rpqTraceProxyQueue %s TraceOptions(0x%x)", &queue, labels[std::countr_zero(bit)],
             options);
  const bool hasObject = queue.ClientHandle != KXHOBJ_NONE;
  traceQueue(work, "Hobj(0x%x) OO(0x%x) St(0x%x) Depth(%d,%ld) Purge(%d) Water(%ld,%ld,%d)",
             queue.ServerHandle, hasObject ? queue.OpenOptions : 0, queue.Status, queue.Depth, queue.BackLog,
             queue.PurgedMsgs, queue.HighwaterMark, queue.LowwaterMark, 0);
  const Dump dump{work, options};
  if ((options & showProgress) != 0) dumpProgress(dump, queue);
  if ((options & showSelection) != 0) dumpSelection(dump, queue);
  if ((options & showElements) != 0) dumpElements(dump, queue);
}

}  // namespace kx
