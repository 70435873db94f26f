#include "lib/client/segments/remote_status.h"

#include <cstring>
#include <optional>
#include <string_view>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/records/transport_config.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::uint32_t codeOnly = 8;
constexpr std::uint32_t codeAndParameter = longestStatusData;

constexpr std::int32_t sequenceNumbersDiffer = 4;
constexpr std::int32_t notAllProcessed = 6;
constexpr std::int32_t firstProtocolError = 10;
constexpr std::int32_t lastProtocolError = 19;
constexpr std::int32_t sequenceWrapRefused = 21;

// A client connection numbers no messages, so it always expects the first one.
constexpr std::int32_t expectedSequenceNumber = 1;

bool carriesStatusData(std::uint8_t segmentType) {
  return segmentType == segmentStatus || segmentType == segmentHeartbeat;
}

// ---- What the partner reports ----

struct StatusData {
  std::int32_t code;
  std::int32_t parameter;
};

std::optional<StatusData> readStatusData(const char* segment, std::uint32_t length) {
  const auto header = readSegmentHeader(segment, length);
  if (!carriesStatusData(header.Type)) return std::nullopt;
  SegmentReader reader(segment, length, header.ByteOrder);
  reader.seek(tshLength);
  const auto dataLength = reader.u32();
  StatusData status{.code = reader.s32(), .parameter = 0};
  if (!reader.complete()) return std::nullopt;
  if (dataLength >= codeAndParameter) status.parameter = reader.s32();
  return status;
}

// What the message names besides the channel.
enum class Names { none, partnerAndQMgr, partner, fileAndPartner };

struct StatusMeaning {
  std::int32_t status;
  std::uint32_t message;
  Names names = Names::none;
};

constexpr StatusMeaning statusMeanings[] = {
    {1, 0x20009520, Names::partnerAndQMgr},
    {2, 0x20009547},
    {3, 0x20009524, Names::partnerAndQMgr},
    {sequenceNumbersDiffer, 0x20009526, Names::partnerAndQMgr},
    {5, 0x20009525, Names::partnerAndQMgr},
    {notAllProcessed, 0x20009527},
    {7, 0x10009528},
    {8, 0x00009545},
    {9, 0x20009527},
    {sequenceWrapRefused, 0x20009505},
    {22, 0x20009558, Names::partnerAndQMgr},
    {23, 0x20009496, Names::partnerAndQMgr},
    {24, 0x20009641, Names::partnerAndQMgr},
    {25, 0x20009643, Names::partnerAndQMgr},
    {26, 0x20009642, Names::partnerAndQMgr},
    {27, 0x20009608},
    {28, 0x20009714},
    {32, 0x20009487, Names::partner},
    {36, 0x20009296, Names::fileAndPartner},
};

StatusMeaning meaningOf(std::int32_t status, const ChannelDefinition& definition) {
  // The receiving end of a channel goes on after this status, so there it is a warning.
  if (status == notAllProcessed && isReceivingEnd(definition.Cd)) return {status, 0x10009544};
  if (status >= firstProtocolError && status <= lastProtocolError) return {status, 0x20009523};
  for (const auto& meaning : statusMeanings)
    if (meaning.status == status) return meaning;
  return {status, 0};
}

void addNumbers(const StatusData& status, const ChannelDefinition& definition, MessageInserts* inserts) {
  auto& [first, second] = inserts->number;
  if (status.code == sequenceNumbersDiffer) {
    first = expectedSequenceNumber;
  } else if (status.code == sequenceWrapRefused) {
    first = definition.Cd.SeqNumberWrap;
  } else if (status.code >= firstProtocolError && status.code <= lastProtocolError) {
    first = status.code;
  } else {
    return;
  }
  second = status.parameter;
}

ResultCode record(Work* work, const StatusData& status) {
  const RSES* session = work->pSess;
  const auto meaning = meaningOf(status.code, *session->Definition);
  if (meaning.message == 0) return 0;

  MessageInserts inserts{.text = {channelNameOf(session)}};
  addNumbers(status, *session->Definition, &inserts);
  PartnerText partner;
  switch (meaning.names) {
    case Names::none: break;
    case Names::partnerAndQMgr:
      partner = describePartner(work);
      inserts.text[1] = partner.text;
      inserts.text[2] = {session->PartnerQMgrName, sizeof session->PartnerQMgrName};
      break;
    case Names::fileAndPartner: inserts.text[1] = configurationFileName(work); [[fallthrough]];
    case Names::partner: inserts.text[2] = session->Conversation->PeerName; break;
  }
  xtr_FNC_data(componentClient, statusReportRemote, "Remote status", &status, sizeof status);
  return rrxError2(&work->Error, resultCode(meaning.message), inserts);
}

// ---- What this end reports ----

// The number for the pending error; 0 when there is none.
std::int32_t statusFor(const RERR& error) {
  switch (static_cast<std::uint32_t>(error.Code)) {
    case 0x20009519: return 1;
    case 0x20009502: return 2;
    case 0x20009508: return 3;
    case 0x20009526: return sequenceNumbersDiffer;
    case 0x10009542: return 5;
    case 0x20009509:
    case 0x20009511:
    case 0x20009565: return notAllProcessed;
    case 0x10009528: return 7;
    case 0x00009545: return 8;
    case 0x20009494:
    case 0x20009504: return error.Numbers[0];
    case 0x20009505: return sequenceWrapRefused;
    case 0x20009489:
    case 0x20009490:
    case 0x20009513:
    case 0x20009514:
    case 0x20009534:
    case 0x20009573:
    case 0x20009777: return 22;
    case 0x20009190:
    case 0x20009536: return 23;
    case 0x20009631:
    case 0x20009635:
    case 0x20009639: return 24;
    case 0x20009636:
    case 0x20009640: return 25;
    case 0x20009637: return 26;
    case 0x20009714: return 28;
    case 0x20009488: return 32;
    case 0x20009296: return 36;
    default: return 0;
  }
}

// Some numbers say more with a parameter.
std::optional<std::int32_t> parameterFor(const RERR& error) {
  switch (static_cast<std::uint32_t>(error.Code)) {
    case 0x20009526:
    case 0x20009494:
    case 0x20009504: return error.Numbers[1];
    case 0x20009505: return error.Numbers[0];
    default: return std::nullopt;
  }
}

}  // namespace

std::int32_t rfpReportRemoteStatus(Work* work, const char* segment, std::uint32_t length,
                                   std::int32_t* statusCode) {
  FunctionTrace trace(componentClient, statusReportRemote);
  const auto status = readStatusData(segment, length);
  if (statusCode != nullptr) *statusCode = status ? status->code : noStatusData;
  return status ? trace.result(record(work, *status)) : 0;
}

void rfpBuildStatusCode(Work* work, char* segment, std::uint32_t* length) {
  FunctionTrace trace(componentClient, statusBuildCode);
  const auto& error = work->Error;
  const auto status = statusFor(error);
  if (status == 0 || !carriesStatusData(readSegmentHeader(segment, *length).Type)) return;
  const auto parameter = parameterFor(error);
  const auto dataLength = parameter ? codeAndParameter : codeOnly;
  SegmentWriter writer(segment + tshLength, dataLength);
  writer.u32(dataLength);
  writer.s32(status);
  if (parameter) writer.s32(*parameter);
  *length += dataLength;
}

PartnerText describePartner(Work* work) {
  CONV* conversation = work->pSess->Conversation;
  PartnerText partner;
  std::memcpy(partner.text, conversation->PeerName, sizeof partner.text);
  if (conversation->TransportType == transportTcp)
    conversation->Transport.GetNameandAddress(work, conversation, partner.text);
  return partner;
}

const char* configurationFileName(const Work* work) {
  return readsClientConfig(work) ? "kxclient.ini" : "qm.ini";
}

}  // namespace kx
