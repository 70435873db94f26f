// The client's initial data.
#include <algorithm>
#include <cstring>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/session/initial_data.h"
#include "lib/client/session/product_id.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::uint16_t extensionValue = 138;
constexpr std::uint16_t noAlgorithm = 0xFFFF;

// Capabilities without a condition. Only the partner looks at them.
constexpr std::uint8_t alwaysProposed1 = 0x25;
constexpr std::uint8_t alwaysProposed2 = 0xD4;

// The environment is looked at on the first call; the static keeps that answer, so a later change
// of KX_NOSYNCGET has no effect in a running process.
bool directGetsAllowed() {
  static const bool allowed = !cccIsEnvSet("KX_NOSYNCGET");
  return allowed;
}

// Every place is first marked as unused. Without the session's flag the list becomes just
// protectionNone, and Random stays zero from the initialization in proposalOf. With the flag it is
// protectionStandard, and protectionNone is added only where the configuration makes protection
// optional.
void proposePasswordProtection(const Work* work, const RSES& session, InitialData* data) {
  std::ranges::fill(data->PasswordProtection, noAlgorithm);
  if ((session.Flags & sessionPasswordProtection) == 0) {
    data->PasswordProtection[0] = protectionNone;
    xtr_parms("Reset ProtAlg settings (not required)");
    return;
  }
  data->PasswordProtection[0] = protectionStandard;
  if (work->Configuration.PasswordProtection == PasswordProtectionSetting::optional)
    data->PasswordProtection[1] = protectionNone;
  // The partner needs these bytes to build the same key: transform in password_protection.cpp
  // mixes ClientRandom into it. They must therefore stay unchanged in the session once they have
  // been sent.
  std::ranges::copy(session.ClientRandom, data->Random);
}

// An empty place travels as 0xFF.
void proposeCompression(const KXCD& definition, InitialData* data) {
  // The cast keeps the low eight bits, so a choice of 8 stays 8 and one of -1 becomes 0xFF.
  const auto lowByte = [](std::int32_t choice) { return static_cast<std::uint8_t>(choice); };
  std::ranges::transform(definition.HdrCompList, data->HdrCompList, lowByte);
  std::ranges::transform(definition.MsgCompList, data->MsgCompList, lowByte);
}

// The fields of the newest level; an older one does not get the last ones.
InitialData proposalOf(const Work* work, const RSES& session) {
  const KXCD& definition = session.Definition->Cd;
  // Zeroed first, so that a field which is not assigned below goes out as zero and not as whatever
  // was on the stack.
  InitialData data{};
  std::memcpy(data.EyeCatcher, "ID  ", sizeof data.EyeCatcher);
  data.ProtocolLevel = session.ProtocolLevel;
  data.CapabilityFlags1 = session.CapabilityFlags1;
  data.CapabilityFlags2 = session.CapabilityFlags2;
  data.CapabilityFlags3 = session.CapabilityFlags3;
  data.BatchSize = static_cast<std::uint16_t>(definition.BatchSize);
  data.MaxTransmissionSize = session.MaxSize;
  data.MaxMessageLength = static_cast<std::uint32_t>(definition.MaxMsgLength);
  data.SeqNumberWrap = static_cast<std::uint32_t>(definition.SeqNumberWrap);
  std::ranges::copy(definition.ChannelName, data.ChannelName);
  data.Ccsid = session.LocalCcsid;
  std::ranges::copy(work->Identity, data.QMgrName);
  data.HeartbeatInterval = static_cast<std::uint32_t>(definition.HeartbeatInterval);
  data.Extension = session.ProtocolLevel < levelOfCompression ? 0 : extensionValue;
  proposeCompression(definition, &data);
  data.SSLResetCount = session.SSLResetCount;
  data.ConvPerSocket = session.ConvPerSocket;
  // Both identifiers come from the status entry, so the session needs one before it can propose
  // anything; prepareStatusEntry sees to that early in the start.
  data.ProcessId = session.StatusEntry->ProcessId;
  data.ThreadId = session.StatusEntry->ThreadNumber;
  data.TraceId = session.TraceId;
  rmsGetProductId(data.ProductId);
  std::ranges::copy(session.OwnQMgrId, data.QMgrId);
  proposePasswordProtection(work, session, &data);
  return data;
}

}  // namespace

// Puts into the session what proposalOf later copies out of it. It runs once per negotiation,
// before the first sendInitialData. A repeated proposal is built without it, from the values that
// the session holds by then.
void prepareProposal(Work* work) {
  RSES* session = work->pSess;
  KXCD& definition = session->Definition->Cd;
  // Zero stands for no limit of its own. The replacement is written into the definition itself, so
  // later readers of the definition see the same limit that the partner was told.
  if (definition.MaxMsgLength == 0) definition.MaxMsgLength = largestMessageLength;
  // Has to be settled before the capability flags: a count of 0, as on a transport that cannot
  // share, keeps capability3Sharing out of them.
  session->ConvPerSocket = ccxCheckSharingTransport(session->Conversation)
                               ? static_cast<std::uint32_t>(definition.SharingConversations)
                               : 0;

  // Each flag byte is assigned before bits are added, so nothing is left from an earlier start
  // with the same session record.
  session->CapabilityFlags1 = alwaysProposed1;
  if ((work->Flags & workConnectIndication) != 0) session->CapabilityFlags1 |= capability1Application;
  session->CapabilityFlags2 = alwaysProposed2;
  if (definition.NonPersistentMsgSpeed == KXSPEED_FAST) session->CapabilityFlags2 |= capability2FastMessages;
  session->CapabilityFlags3 = 0;
  if (session->ConvPerSocket != 0) session->CapabilityFlags3 |= capability3Sharing;
  if (directGetsAllowed()) session->CapabilityFlags3 |= capability3DirectGet;
  session->ConversionRequired = 0;
  session->AwaitedReplies = 0;
  keepToLevel(session);  // to which an exit may have held it
}

// The proposal is a copy made before rcmSettleChoices gets the session, so whatever that call
// changes there does not alter what is sent this time.
std::int32_t sendInitialData(Work* work) {
  RSES* session = work->pSess;
  const auto data = proposalOf(work, *session);
  rcmSettleChoices(session);
  showAgreedValues(session);
  // The length follows the protocol level, so the segment ends where the structure of that level
  // ends.
  const auto length = static_cast<std::uint32_t>(tshLength + initialDataLength(session->ProtocolLevel));
  char* segment = nullptr;
  if (const auto result = newSessionSegment(work, length, &segment); result != 0) return result;

  SegmentWriter writer(segment, length);
  writeSegmentHeader(writer, segmentInitial, flowAnswerExpected, session->LocalCcsid);
  // After the header, the room left is the data length for the level. The copy thus stops there
  // and drops the last fields of the structure for an older level. That length must not exceed the
  // size of InitialData.
  writer.raw(&data, writer.room());
  // The segment is sent only if this succeeds, but it is freed in either case.
  auto result = checkConversion(work, segment, length);
  if (result == 0) result = sendSessionSegment(work, segment, length);
  freeSessionSegment(work, segment);
  return result;
}

}  // namespace kx
