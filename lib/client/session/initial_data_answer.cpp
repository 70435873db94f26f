// What the client makes of the partner's initial data.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/remote_status.h"
#include "lib/client/session/initial_data.h"
#include "lib/client/session/session_sharing.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::uint32_t smallestTransmission = 1024;
constexpr std::uint32_t messageHeaderRoom = 476;  // of a message that must fit into one segment
constexpr std::int32_t keyResetCountRefused = 2409;
constexpr std::uint8_t emptyChoice = 0xFF;
constexpr std::string_view placeholderName = "+QMNAME+";

// Bits of Indications.
constexpr std::uint8_t partnerSplitsNoMessages = 0x04;
constexpr std::uint8_t partnerAnswersUserId = 0x40;

// Bits of ErrorFlags1. Those of the other flag bytes belong to the capabilities of the same bits, or are
// named here.
constexpr std::uint8_t dataNotReadable = 0x03;
constexpr std::uint8_t dataNotConvertible = 0x02;
constexpr std::uint8_t transmissionTooLarge = 0x04;
constexpr std::uint8_t levelTooHigh = 0x08;
constexpr std::uint8_t messageTooLong = 0x10;
constexpr std::uint8_t batchTooLarge = 0x20;
constexpr std::uint8_t wrapsDiffer = 0x40;
constexpr std::uint8_t heartbeatDiffers = 0x80;

// Bits of ErrorFlags3 and ErrorFlags4.
constexpr std::uint8_t hdrCompressionDiffers = 0x01;
constexpr std::uint8_t msgCompressionDiffers = 0x02;
constexpr std::uint8_t keyResetRefused = 0x04;
constexpr std::uint8_t algorithmsRefused = 0x10;

// Fields that did not come, or that the protocol level lacks, are zero and absent.
struct Answer {
  InitialData data{};
  std::size_t length = 0;
  std::uint8_t flags = 0;  // of the segment
  std::uint8_t level = 0;  // never above the proposed one

  template <typename Field>
  bool has(Field InitialData::*field) const {
    const auto end = reinterpret_cast<const char*>(&(data.*field) + 1);
    return static_cast<std::size_t>(end - reinterpret_cast<const char*>(&data)) <= length;
  }

  template <std::size_t size>
  void take(char (InitialData::*field)[size], char (&to)[size]) const {
    if (has(field)) std::memcpy(to, data.*field, size);
  }
};

Answer readAnswer(const RSES& session, const char* segment, std::uint32_t length) {
  Answer answer;
  SegmentReader reader(segment, length);
  reader.seek(tshLength + offsetof(InitialData, ProtocolLevel));
  answer.level = std::min(reader.u8(), session.ProtocolLevel);
  answer.flags = readSegmentHeader(segment, length).Flags1;
  reader.seek(tshLength);
  answer.length = std::min(reader.left(), initialDataLength(answer.level));
  reader.raw(&answer.data, answer.length);
  return answer;
}

void takeIdentity(RSES* session, const Answer& answer) {
  RSTE* status = session->StatusEntry;
  if (answer.has(&InitialData::Ccsid)) session->PartnerCcsid = answer.data.Ccsid;
  answer.take(&InitialData::QMgrName, session->PartnerQMgrName);
  answer.take(&InitialData::QMgrName, status->PartnerQMgrName);
  if (answer.has(&InitialData::ProductId)) {
    session->PartnerProcessId = answer.data.ProcessId;
    session->PartnerThreadId = answer.data.ThreadId;
    session->PartnerTraceId = answer.data.TraceId;
  }
  answer.take(&InitialData::ProductId, session->PartnerProductId);
  answer.take(&InitialData::ProductId, status->PartnerProductId);
  answer.take(&InitialData::QMgrId, session->QMgrId);
  if (answer.has(&InitialData::Random)) std::ranges::copy(answer.data.Random, session->PartnerRandom);
}

// ---- Password protection ----

bool isAcceptable(const Work* work, std::uint16_t algorithm, std::uint8_t level) {
  if (algorithm == protectionStandard) return true;
  if (algorithm != protectionNone) return false;
  const auto setting = work->Configuration.PasswordProtection;
  return setting == PasswordProtectionSetting::optional ||
         (setting == PasswordProtectionSetting::compatible && level < levelOfPasswordProtection);
}

std::int32_t settlePasswordProtection(Work* work, const Answer& answer) {
  RSES* session = work->pSess;
  if ((session->Flags & sessionPasswordProtection) == 0) return 0;
  const auto algorithm = answer.data.PasswordProtection[0];
  if (answer.level < levelOfPasswordProtection)
    xtr_parms("Server needs ProtAlg %u (old FAP level %u)", algorithm, answer.level);
  else
    xtr_parms("Server chose ProtAlg %u (FAP level %u)", algorithm, answer.level);
  if (!isAcceptable(work, algorithm, answer.level)) {
    xtr_parms("Unacceptable ProtAlg %u (FAP level %u)", algorithm, answer.level);
    xtr_parms("ProtAlg configuration setting %d", static_cast<int>(work->Configuration.PasswordProtection));
    return reportProtectionFailure(work);
  }
  xtr_parms("ProtAlg %u is acceptable", algorithm);
  session->PasswordProtection = algorithm;
  return 0;
}

// ---- Answers that ask for another proposal ----

std::int32_t refuse(Work* work, ResultCode code, std::uint32_t first = 0, std::uint32_t second = 0) {
  const KXCD& definition = work->pSess->Definition->Cd;
  return rrxError2(&work->Error, code,
                   {.number = {static_cast<std::int32_t>(first), static_cast<std::int32_t>(second)},
                    .text = {{definition.ChannelName, sizeof definition.ChannelName},
                             {definition.ConnectionName, sizeof definition.ConnectionName}}});
}

// The next proposal then fails, since the client converts nothing.
std::int32_t requireConversion(Work* work, const Answer& answer) {
  if (work->Configuration.Convert == 0)
    return refuse(work, startNotAccepted, segmentInitial,
                  (answer.data.ErrorFlags1 & dataNotConvertible) != 0 ? 2 : 1);
  work->pSess->ConversionRequired = 1;
  return 0;
}

std::int32_t checkRefusals(Work* work, const Answer& answer) {
  const auto& data = answer.data;
  if ((data.ErrorFlags1 & transmissionTooLarge) != 0 && data.MaxTransmissionSize < smallestTransmission)
    return refuse(work, stateNotAllowed, wrongTransmissionSize, data.MaxTransmissionSize);
  if ((data.ErrorFlags1 & levelTooHigh) != 0 && answer.level < lowestProtocolLevel)
    return refuse(work, protocolLevelTooLow);
  if ((data.ErrorFlags1 & wrapsDiffer) != 0)
    return refuse(work, sequenceWrapsDiffer,
                  static_cast<std::uint32_t>(work->pSess->Definition->Cd.SeqNumberWrap), data.SeqNumberWrap);
  if ((data.ErrorFlags3 & keyResetRefused) != 0)
    return refuse(work, partnerFoundError, keyResetCountRefused,
                  static_cast<std::uint32_t>(data.SSLResetCount));
  if ((data.ErrorFlags4 & algorithmsRefused) == 0 || answer.level < levelOfPasswordProtection) return 0;
  xtr_parms("ProtAlg list rejected by peer");
  return reportProtectionFailure(work);
}

void limit(std::int32_t* value, std::uint32_t most) {
  if (static_cast<std::uint32_t>(*value) > most) *value = static_cast<std::int32_t>(most);
}

void lowerSizes(RSES* session, const Answer& answer) {
  KXCD& definition = session->Definition->Cd;
  const auto& data = answer.data;
  if ((data.ErrorFlags1 & transmissionTooLarge) != 0) {
    session->MaxSize = std::min(session->MaxSize, data.MaxTransmissionSize);
    xtr_parms("pSess->MaxSize is now: %u", session->MaxSize);
  }
  if ((data.Indications & partnerSplitsNoMessages) != 0) {
    session->CapabilityFlags1 &= ~capability1SplitMessages;
    limit(&definition.MaxMsgLength, std::max(session->MaxSize, messageHeaderRoom) - messageHeaderRoom);
  }
  if ((data.ErrorFlags1 & messageTooLong) != 0) limit(&definition.MaxMsgLength, data.MaxMessageLength);
  if ((data.ErrorFlags1 & batchTooLarge) != 0) limit(&definition.BatchSize, data.BatchSize);
}

// Capabilities that came with later levels.
constexpr std::uint8_t capabilities2At(std::uint8_t level) {
  if (level < levelOfFastMessages) return 0;
  if (level < levelOfHeartbeats) return capability2FastMessages;
  return level < levelOfCompression ? 0x7F : 0xFF;
}

constexpr std::uint8_t capabilities3At(std::uint8_t level) {
  if (level < levelOfMulticast) return 0;
  return level < levelOfDirectGets ? capability3Sharing : 0xFF;
}

// A capability that the partner lacks or refuses is given up.
void dropCapabilities(RSES* session, const Answer& answer) {
  const auto& data = answer.data;
  if (answer.has(&InitialData::CapabilityFlags2))
    session->CapabilityFlags2 &= data.CapabilityFlags2 & ~data.ErrorFlags2;
  session->CapabilityFlags3 &= ~data.ErrorFlags4;
  if ((session->CapabilityFlags2 & capability2FastMessages) == 0)
    session->Definition->Cd.NonPersistentMsgSpeed = KXSPEED_NORMAL;
  if ((data.Indications & partnerAnswersUserId) == 0) return;
  session->CapabilityFlags1 |= capability1PartnerWaits;
  session->AwaitedReplies = 1;
}

void takeHeartbeat(KXCD* definition, const Answer& answer) {
  if ((answer.data.ErrorFlags1 & heartbeatDiffers) == 0 || !answer.has(&InitialData::HeartbeatInterval))
    return;
  const auto interval = static_cast<std::int32_t>(answer.data.HeartbeatInterval);
  if (interval == 0 || interval > definition->HeartbeatInterval) definition->HeartbeatInterval = interval;
}

template <std::size_t size>
void takeChoices(const std::uint8_t (&choices)[size], std::int32_t (&list)[size]) {
  std::ranges::transform(choices, list, [](std::uint8_t choice) {
    return choice == emptyChoice ? KXCOMPRESS_NOT_AVAILABLE : choice;
  });
}

std::int32_t adjustProposal(Work* work, const Answer& answer) {
  if (const auto result = checkRefusals(work, answer); result != 0) return result;
  RSES* session = work->pSess;
  KXCD& definition = session->Definition->Cd;
  const auto& data = answer.data;
  lowerSizes(session, answer);
  if ((data.ErrorFlags1 & levelTooHigh) != 0) {
    session->ProtocolLevel = answer.level;
    keepToLevel(session);
  }
  dropCapabilities(session, answer);
  takeHeartbeat(&definition, answer);
  if ((data.ErrorFlags3 & hdrCompressionDiffers) != 0) takeChoices(data.HdrCompList, definition.HdrCompList);
  if ((data.ErrorFlags3 & msgCompressionDiffers) != 0) takeChoices(data.MsgCompList, definition.MsgCompList);
  return 0;
}

// The first grant starts the sharing, also when the rest is still being negotiated. A later one can lower the
// count, but not undo the sharing.
std::int32_t agreeSharing(Work* work, const Answer& answer) {
  RSES* session = work->pSess;
  const auto agreed = std::min(session->ConvPerSocket, answer.data.ConvPerSocket);
  if (session->PrimarySession == nullptr) {
    session->ConvPerSocket = agreed;
    return agreed == 0 ? 0 : startSharing(work);
  }
  if (agreed == 0) return 0;
  session->ConvPerSocket = agreed;
  ccxSetMaxConvs(session->Conversation, agreed);
  return 0;
}

// Only the first "+" counts.
bool isPlaceholder(const KXCD& definition) {
  const std::string_view name(definition.ChannelName, sizeof definition.ChannelName);
  const auto plus = name.find('+');
  return plus != std::string_view::npos && name.substr(plus).starts_with(placeholderName);
}

}  // namespace

void keepToLevel(RSES* session) {
  const auto level = session->ProtocolLevel;
  KXCD& definition = session->Definition->Cd;
  session->CapabilityFlags2 &= capabilities2At(level);
  session->CapabilityFlags3 &= capabilities3At(level);
  if (level < levelOfPasswordProtection) {
    session->PasswordProtection = protectionNone;
    xtr_parms("ProtAlg not required for backlevel FAP");
  }
  if (level < levelOfSharing) session->ConvPerSocket = 0;
  if (level < levelOfCompression) clearCompressionLists(session->Definition);
  if (level < levelOfHeartbeats) definition.HeartbeatInterval = definition.BatchHeartbeat = 0;
}

std::int32_t applyInitialData(Work* work, const char* segment, std::uint32_t length, NextFlow* next) {
  RSES* session = work->pSess;
  const auto answer = readAnswer(*session, segment, length);
  if (isPlaceholder(session->Definition->Cd)) {
    answer.take(&InitialData::ChannelName, session->PartnerChannelName);
    return placeholderChannel;
  }
  takeIdentity(session, answer);

  std::int32_t result = 0;
  if ((answer.flags & flowError) == 0) {
    *next = NextFlow::none;
    result = settlePasswordProtection(work, answer);
  } else {
    *next = NextFlow::initialData;
    if ((answer.data.ErrorFlags1 & dataNotReadable) != 0) return requireConversion(work, answer);
    result = adjustProposal(work, answer);
  }
  return result != 0 ? result : agreeSharing(work, answer);
}

void settleWithoutAnswer(Work* work) {
  RSES* session = work->pSess;
  if (session->PrimarySession == nullptr) session->ConvPerSocket = 0;
  if ((session->Flags & sessionPasswordProtection) == 0) return;
  session->PasswordProtection =
      isAcceptable(work, protectionNone, session->ProtocolLevel) ? protectionNone : protectionUnsettled;
}

std::int32_t reportProtectionFailure(Work* work) {
  const KXCD& definition = work->pSess->Definition->Cd;
  const auto partner = describePartner(work);
  return rrxError2(&work->Error, passwordProtectionNotAgreed,
                   {.text = {{definition.ChannelName, sizeof definition.ChannelName},
                             configurationFileName(work),
                             partner.text}});
}

}  // namespace kx
