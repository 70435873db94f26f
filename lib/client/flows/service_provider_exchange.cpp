// A service-provider verb over a connection that another thread may be using at the same time.
#include <algorithm>

#include "lib/client/flows/flow_segments.h"
#include "lib/client/flows/service_provider_blocks.h"
#include "lib/client/flows/verb_checks.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int serviceProviderFunction = 856;  // in traces

// The three numbers are the verb's number and the version and length of the out structure. The
// structures of a reply begin at the same place.
constexpr std::size_t structuresPlace = verbHeaderLength + 3 * sizeof(std::int32_t);

// False when the structures do not fit into the one segment.
bool writeRequest(SegmentWriter& request, const VerbCall& call, const SpiBlocks& blocks) {
  const bool isFilled = call.session->ConvPerSocket != 0;
  std::size_t length = structuresPlace + blocks.inOut.length + blocks.in.length;
  // Counts the fill that align4 adds at the end: 101 bytes are announced as 104.
  if (isFilled) length = (length + 3) & ~std::size_t{3};
  const std::size_t replyLength = structuresPlace + blocks.inOut.length + blocks.out.length;
  writeSegmentHeader(request, requestSpi, flowSingle | flowAnswerExpected, call.session->LocalCcsid);
  // The larger of the two lengths, since the out structure may make the reply longer than the
  // request.
  request.u32BigEndian(static_cast<std::uint32_t>(std::max(length, replyLength)));
  request.s32(KXCC_OK);
  request.s32(KXRC_NONE);
  request.s32(call.serverHandle);
  request.s32(call.verb.SpiVerb);
  request.s32(blocks.out.version);
  request.s32(blocks.out.length);
  request.raw(blocks.inOut.data, static_cast<std::size_t>(blocks.inOut.length));
  request.raw(blocks.in.data, static_cast<std::size_t>(blocks.in.length));
  if (isFilled) request.align4();
  return request.complete();
}

// A reply may end before the structures, when it has nothing to say in them.
void takeReply(VerbCall& call, const IncomingSegment& segment, const SpiBlocks& blocks) {
  // A status segment breaks the exchange off without being reported as a protocol error, unlike
  // other types that are not the reply.
  if (segment.header.Type == segmentStatus) return call.breakOff(rcOk);
  SegmentReader reply(segment.data, segment.length);
  reply.seek(apiCompCode);
  const std::int32_t compCode = reply.s32();
  const std::int32_t reason = reply.s32();
  // This place is the end of the verb header, so a reply that stops inside the header is a
  // protocol error.
  reply.seek(structuresPlace - 3 * sizeof(std::int32_t));
  const bool isReply = segment.header.Type == replyTo(requestSpi) && reply.complete();
  if (!isReply || compCode < KXCC_OK || compCode > KXCC_FAILED)
    return call.breakOff(reportProtocolError(call, segment, 3));
  *call.compCode = compCode;
  *call.reason = reason;
  // The codes have been handed over by now. A failed verb, or a reply without structures, leaves
  // the application's structures as they were.
  if (call.failed() || !reply.seek(structuresPlace)) return;

  for (const auto& [block, to] :
       {std::pair{blocks.inOut, call.verb.SpiInOut}, {blocks.out, call.verb.SpiOut}}) {
    // Steps by the lengths that the application's structures have, not by those in the returned
    // headers. If the out structure is cut short, the in/out structure taken before it stays.
    const char* returned = reply.take(static_cast<std::size_t>(block.length));
    if (returned == nullptr) return;
    takeSpiBlock({returned, block.version, block.length}, to, block);
  }
}

// The exits get the length by pointer, so what they leave there is what is sent. The reply is
// opened only when the exchange succeeded; otherwise the communication error is recorded and its
// code returned.
ResultCode exchange(const VerbCall& call, SegmentBuffer& request, std::uint32_t length,
                    IncomingSegment* reply) {
  RSES& session = *call.session;
  if (const auto code = runSendExits(call, request, &length); code != rcOk) return code;
  const auto code =
      ccxExchange(call.work, session.Conversation, length, request.data, &reply->length, &reply->received);
  return code == rcOk ? openSegment(call, reply) : recordCommsError(call.work, code);
}

void flow(VerbCall& call, const SpiBlocks& blocks) {
  // Rounded down to a multiple of 4, so that the fill cannot need more than the room: 32766 gives
  // 32764.
  const std::uint32_t size = call.session->MaxSize & ~3U;
  SegmentBuffer segment(call, size);
  if (segment.data == nullptr) return call.refuse(KXRC_STORAGE_SHORTAGE, channelNoStorage);
  SegmentWriter request(segment.data, size);
  // Nothing has been sent up to here, so the verb is merely refused. Once the exchange has begun,
  // a failure breaks it off.
  if (!writeRequest(request, call, blocks)) return call.refuse(KXRC_BUFFER_LENGTH_INVALID);

  IncomingSegment reply;
  const auto code = exchange(call, segment, static_cast<std::uint32_t>(request.position()), &reply);
  if (code == rcOk) {
    takeReply(call, reply, blocks);
  } else {
    call.breakOff(code);
  }
  // Comes after success and failure alike, and must stay behind takeReply, which copies straight
  // out of this segment.
  giveBackSegment(call, &reply);
}

}  // namespace

std::int32_t rcafSPIFlow(Work* work, RKXC* connection, VerbRequest& request, std::int32_t* compCode,
                         std::int32_t* reason) {
  FunctionTrace trace(componentClient, serviceProviderFunction);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  VerbCall call{work, connection, work->pSess, request, compCode, reason};
  // The application's handle goes out as it stands, without being looked up.
  if (request.ObjectHandle != nullptr) call.serverHandle = *request.ObjectHandle;
  SpiBlocks blocks;
  // checkSession has to come first, since flow uses the session without a check of its own.
  if (checkSession(call) && checkSpiBlocks(call, &blocks)) flow(call, blocks);
  // Returns the failure of the exchange; the outcome of the verb itself is in the two codes.
  return trace.result(call.failure);
}

}  // namespace kx
