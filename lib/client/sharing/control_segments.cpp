/*
 * Builds control segments and sends them on the primary conversation of a shared socket, and reads
 * socket actions out of received ones. sendSocketAction is a thin layer over sendControlSegment,
 * which allocates, fills, sends and frees one segment per call.
 */
#include "lib/client/sharing/control_segments.h"

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/key_reset.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/segment_header.h"

namespace kx {
namespace {

// Hands the result on unchanged, so that it can wrap a return; only a failure is recorded.
std::int32_t recorded(Work* work, const CONV* primary, std::int32_t result) {
  if (result != 0) rriCommsError(work, &primary->Memory, result);
  return result;
}

}  // namespace

std::int32_t sendControlSegment(Work* work, CONV* primary, std::uint8_t type, std::uint8_t flags,
                                const void* data, std::uint32_t length) {
  const auto size = static_cast<std::uint32_t>(tshLength) + length;
  char* segment = nullptr;
  if (const auto result = ccxAllocMem(&primary->Memory, MemoryKind::segment, size, &segment); result != 0)
    return recorded(work, primary, result);
  SegmentWriter writer(segment, size);
  writeSegmentHeader(writer, type, flags, sendingSession(work, primary)->LocalCcsid);
  writer.raw(data, length);

  std::uint32_t transferState = 0;
  const auto result = cccSend(work, primary, size, segment, 0, &transferState);
  // Freed before the result is looked at, so a failed send doesn't leak the segment. Only a
  // successful one is counted, with its header.
  ccxFreeMem(&primary->Memory, segment);
  if (result == 0) countSegment(primary->pSess->StatusEntry->Sent, size);
  return recorded(work, primary, result);
}

std::int32_t sendSocketAction(Work* work, CONV* primary, const SocketAction& action, std::uint8_t flags) {
  FunctionTrace trace(componentCommunications, sharingSocketAction);
  // The action goes out as it lies in memory, five fields of 4 bytes, 20 in all. readSocketAction
  // takes them in the same order, so both must change together.
  return trace.result(sendControlSegment(work, primary, segmentSocketAction, flags, &action, sizeof action));
}

SocketAction readSocketAction(const ReceivedSegment& segment) {
  SegmentReader reader(segment.data, segment.length,
                       readSegmentHeader(segment.data, segment.length).ByteOrder);
  reader.seek(tshLength);
  SocketAction action{};
  action.ConversationId = reader.u32();
  action.RequestId = reader.u32();
  // A number without an enumerator is kept as it is; callers must expect codes they don't know.
  action.Code = SocketActionCode{reader.u32()};
  action.Parameter1 = reader.u32();
  action.Parameter2 = reader.u32();
  return action;
}

}  // namespace kx
