// The end of a unit of work, and the calls of a transaction manager.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/verb_flows.h"

namespace kx {
namespace {

// What the queue manager is told to expect, without regard to what a transaction really needs.
constexpr std::size_t transactionRequestLength = 180;
constexpr std::size_t resourceRequestLength = 301;
constexpr std::size_t recoverRequestLength = 184;

constexpr std::size_t longestXaInfo = 255;

// A transaction identifier as it travels: its numbers, then only as much data as it has, filled up to a
// multiple of 4.
constexpr std::size_t packedHeaderLength = 6;
constexpr std::size_t longestPackedXid = 136;

static_assert(mostRecoveredXids == (INT32_MAX - recoverRequestLength) / longestPackedXid);

std::size_t packedLength(std::size_t dataLength) {
  return (packedHeaderLength + dataLength + 3) & ~std::size_t{3};
}

std::size_t packXid(const XID32& xid, char packed[longestPackedXid]) {
  // The lengths of the null identifier mean nothing, and may be anything.
  const auto globalLength = static_cast<std::uint8_t>(std::clamp(xid.gtrid_length, 0, XIDDATASIZE / 2));
  const auto branchLength = static_cast<std::uint8_t>(std::clamp(xid.bqual_length, 0, XIDDATASIZE / 2));
  SegmentWriter writer(packed, longestPackedXid);
  writer.s32(xid.formatID);
  writer.u8(globalLength);
  writer.u8(branchLength);
  writer.raw(xid.data, globalLength + branchLength);
  writer.align4();
  return writer.position();
}

}  // namespace

void unitOfWorkFlow(VerbCall& call) {
  if (sendRequest(call, {})) ReplyReader(call).finish();
}

void xaResourceFlow(VerbCall& call) {
  const std::string_view info = call.verb.XaInfo;
  if (info.size() > longestXaInfo) return call.refuse(KXRC_NOT_SUPPORTED);
  const auto length = static_cast<std::uint8_t>(info.size());
  RequestParts request;
  request.isSecret = true;
  request.bytes(&length, sizeof length);
  request.bytes(info.data(), info.size() + 1);
  if (sendRequest(call, request, resourceRequestLength)) ReplyReader(call).finish();
}

void xaTransactionFlow(VerbCall& call) {
  char packed[longestPackedXid];
  RequestParts request;
  request.bytes(packed, packXid(*call.verb.Xid, packed));
  if (sendRequest(call, request, transactionRequestLength)) ReplyReader(call).finish();
}

void xaRecoverFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  const std::int32_t room = std::max(*verb.RecoveredCount, 0);
  RequestParts request;
  request.value(*verb.RecoveredCount);
  if (!sendRequest(call, request, recoverRequestLength + room * longestPackedXid)) return;

  ReplyReader reply(call);
  if (*call.reason != XA_OK) return static_cast<void>(reply.finish());  // a refusal need not have data
  const std::int32_t count = std::min(reply.number(), room);
  if (count < 0) return reply.refuse();
  for (std::int32_t i = 0; i < count; ++i) {
    XID32& xid = verb.RecoveredXids[i];
    std::uint8_t lengths[2]{};
    const std::int32_t format = reply.number();
    reply.copy(lengths, sizeof lengths);
    const std::size_t dataLength = lengths[0] + lengths[1];
    if (dataLength > XIDDATASIZE) return reply.refuse();
    xid.formatID = format;
    xid.gtrid_length = lengths[0];
    xid.bqual_length = lengths[1];
    reply.copy(xid.data, dataLength);
    reply.skip(packedLength(dataLength) - packedHeaderLength - dataLength);
  }
  if (reply.finish()) *verb.RecoveredCount = count;
}

void xaCompleteFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  RequestParts request;
  request.value(*verb.XaHandle);
  request.value(*verb.XaReturnValue);
  if (!sendRequest(call, request)) return;

  // The return value may have the handle in front of it.
  ReplyReader reply(call);
  std::int32_t words[2]{};
  const std::size_t came = reply.copyUpTo(words, sizeof words);
  const bool hasValue = came >= sizeof words[0];
  if (!hasValue && *call.reason == XA_OK) reply.refuse();
  if (reply.finish() && hasValue) *verb.XaReturnValue = words[came == sizeof words ? 1 : 0];
}

}  // namespace kx
