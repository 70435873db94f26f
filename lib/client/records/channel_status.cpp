/*
 * Makes, fills and frees the entry that shows a channel instance's state, traffic and agreed
 * values. rscAllocStatusEntry starts it from the definition. The functions that take a session
 * reach it through StatusEntry, which must be set before showAgreedValues, and before
 * rssSavePeerField when there is an issuer name. Traffic counts are atomic; the other fields
 * written here are plain.
 */
#include "lib/client/records/channel_status.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <new>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {

std::int32_t rscAllocStatusEntry(const ChannelDefinition* definition, RSTE** entry, Work* work) {
  FunctionTrace trace(componentClient, statusEntryAlloc);
  void* block = nullptr;
  if (xcsGetMemFn(0, componentClient, statusEntryAlloc, sizeof(RSTE), 0, &block) != rcOk)
    return trace.result(rrxError2(&work->Error, channelNoStorage));

  // The block comes raw, so placement new is what gives it the eye catcher, version and zeroed
  // counters.
  auto* made = new (block) RSTE;
  made->CreationTime = std::time(nullptr);
  std::int32_t length = sizeof made->ProcessId;
  xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueProcessIdentifier, &made->ProcessId, &length);
  made->ThreadId = static_cast<std::uint32_t>(gettid());
  if (const auto* thread = xihQueryThreadEntry2()) made->ThreadNumber = thread->threadNumber;
  std::memcpy(made->ChannelName, definition->Cd.ChannelName, sizeof made->ChannelName);
  setChannelState(made, channelAllocated);
  *entry = made;
  return 0;
}

void rscFreeStatusEntry(RSTE* entry) {
  FunctionTrace trace(componentClient, statusEntryFree);
  // Marks the storage as no longer an entry. No destructor runs, since the fields need none.
  entry->EyeCatcher[0] = '?';
  xcsFreeMemFn(0, componentClient, 0, entry);
}

void setChannelState(RSTE* entry, std::uint8_t state) {
  FunctionTrace trace(componentChannelStatus, channelStateChange);
  entry->State = state;
  trace.result(state);
}

// Relaxed order is enough, as no other data depends on the counts. EverSegments has 16 bits and
// goes from 65535 to 0.
void countSegment(SegmentCounters& counters, std::uint32_t bytes) {
  counters.Segments.fetch_add(1, std::memory_order_relaxed);
  counters.EverSegments.fetch_add(1, std::memory_order_relaxed);
  counters.Bytes.fetch_add(bytes, std::memory_order_relaxed);
}

void restartCounters(RSTE* entry) {
  for (auto* counters : {&entry->Sent, &entry->Received}) {
    counters->Segments.store(0, std::memory_order_relaxed);
    counters->Bytes.store(0, std::memory_order_relaxed);
  }
}

void showAgreedValues(const RSES* session) {
  RSTE* entry = session->StatusEntry;
  const KXCD& definition = session->Definition->Cd;
  entry->BatchSize = definition.BatchSize;
  entry->HeartbeatInterval = definition.HeartbeatInterval;
  entry->NonPersistentMsgSpeed = definition.NonPersistentMsgSpeed;
  // Only the first element of each compression list is shown.
  entry->HdrCompression = definition.HdrCompList[0];
  entry->MsgCompression = definition.MsgCompList[0];
}

void rssSavePeerField(Work* work) {
  FunctionTrace trace(componentClient, sessionSavePeerField);
  const RSES* session = work->pSess;
  if (session->PartnerIssuerName == nullptr) return;
  auto& shown = session->StatusEntry->PartnerIssuerName;
  // Blanks go in first because the name may be shorter than the field. One of 300 bytes is cut to
  // 256, with no NUL behind it.
  std::memset(shown, ' ', sizeof shown);
  std::memcpy(shown, session->PartnerIssuerName,
              std::min<std::size_t>(session->PartnerIssuerNameLength, sizeof shown));
}

std::string_view channelNameOf(const RSES* session) {
  if (session->StatusEntry == nullptr) return "????";
  // The view spans the whole fixed-length field and is valid only while the entry exists.
  return {session->StatusEntry->ChannelName, sizeof session->StatusEntry->ChannelName};
}

std::int32_t rscReportBadCCSID(Work* work, const char* segment, std::uint32_t length,
                               std::uint16_t expectedCcsid) {
  // The segment's own CCSID goes first, the expected one second.
  return rrxError2(&work->Error, conversionNotSupported,
                   {.number = {readSegmentHeader(segment, length).Ccsid, expectedCcsid}, .text = {}});
}

}  // namespace kx
