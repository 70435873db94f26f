/*
 * Pads the texts of a definition with blanks and then runs it through a table of checks, which
 * ends at the first wrong field. A row joins a field's name, the channel types it matters for and
 * a function that gives nothing for a good value and the value as text for a wrong one.
 * rcdCheckChannelDef hands that text to reportWrongField, so where several fields are wrong the
 * order of the rows decides which one the caller hears of.
 */
#include <algorithm>
#include <cstdio>
#include <iterator>
#include <optional>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/channels/compression_choices.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {

namespace {

// ---- What a field may hold. Each gives the text of a wrong value. ----

using WrongValue = std::optional<std::string>;

WrongValue valueUnless(bool good, std::int32_t value) {
  return good ? std::nullopt : WrongValue(std::to_string(value));
}

WrongValue addressUnless(bool good, const void* address) {
  if (good) return std::nullopt;
  char text[32];
  std::snprintf(text, sizeof text, "%p", address);
  return text;
}

// Both limits are allowed: range<&KXCD::BatchSize, 1, 9999> accepts 9999 and gives "10000" for
// 10000. Field and limits are template arguments so that an instance is a plain function which
// fits the wrongValue column.
template <auto field, std::int32_t lowest, std::int32_t highest>
WrongValue range(const KXCD& cd) {
  return valueUnless(cd.*field >= lowest && cd.*field <= highest, cd.*field);
}

constexpr std::int32_t largestCount = 999999999;
constexpr std::int32_t largestMessage = 104857600;

// Null is wrong only with a positive count: 2 exits and null fail, 0 exits and null pass. A
// negative count passes here because the range rows have already refused it.
template <auto address, auto count>
WrongValue presentFor(const KXCD& cd) {
  return addressUnless(cd.*address != nullptr || cd.*count <= 0, cd.*address);
}

template <auto field>
WrongValue monitoringLevel(const KXCD& cd) {
  // A set, not a range: 33 passes, 34 does not.
  constexpr std::int32_t levels[] = {0, -3, 17, 33, 65};
  return valueUnless(std::ranges::find(levels, cd.*field) != std::end(levels), cd.*field);
}

// A positive length needs an address, and without one it is the length that gets reported: 12 with
// null gives "12". Length 0 passes here whatever the address; peerNameAddress then refuses one
// that is not null.
WrongValue peerNameLength(const KXCD& cd) {
  const auto length = cd.SSLPeerNameLength;
  return valueUnless(
      length == 0 || (length > 0 && length <= longestTlsPeerName && cd.SSLPeerNamePtr != nullptr), length);
}

WrongValue peerNameAddress(const KXCD& cd) {
  return addressUnless(cd.SSLPeerNameLength != 0 || cd.SSLPeerNamePtr == nullptr, cd.SSLPeerNamePtr);
}

WrongValue channelName(const KXCD& cd) {
  // The first character alone decides. There is no number to show for a missing name, so the error
  // carries 0.
  return valueUnless(cd.ChannelName[0] != '\0' && cd.ChannelName[0] != ' ', 0);
}

// The whole array is tested, so entries that are not in use must also hold a value that
// isHeaderCompression accepts.
WrongValue headerCompression(const KXCD& cd) {
  for (const std::int32_t entry : cd.HdrCompList) {
    if (!isHeaderCompression(entry)) return std::to_string(entry);
  }
  return std::nullopt;
}

WrongValue messageCompression(const KXCD& cd) {
  for (const std::int32_t entry : cd.MsgCompList) {
    if (!isMessageCompression(entry, cd.ChannelType)) return std::to_string(entry);
  }
  return std::nullopt;
}

// ---- The checks, in their order ----

enum ChannelTypes : std::uint32_t {
  // Bit n stands for the channel type with the value n. Bit 31 stands for types that appliesTo
  // does not know; all and allButClientAndServer include it, the narrower sets do not.
  all = ~0U,
  allButClientAndServer = ~(1U << KXCHT_CLIENT_CONNECTION | 1U << KXCHT_SERVER_CONNECTION),
  receivers = 1U << KXCHT_RECEIVER | 1U << KXCHT_CLUSTER_RECEIVER,
  clusterSender = 1U << KXCHT_CLUSTER_SENDER,
  cluster = 1U << KXCHT_CLUSTER_RECEIVER | clusterSender,
};

// Rows run from top to bottom. The range rows of the exit counts must stay above the presentFor
// rows that rely on them. NonPersistentMsgSpeed has two rows with the same limits, one for
// receivers and one for clusterSender, as no single set joins just these types.
constexpr struct {
  const char* field;
  ChannelTypes types;
  WrongValue (*wrongValue)(const KXCD& cd);
} checks[] = {
    {"SSLPeerNameLength", all, peerNameLength},
    {"SSLPeerNamePtr", all, peerNameAddress},
    {"SSLClientAuth", all, range<&KXCD::SSLClientAuth, 0, 1>},
    {"TransportType", all, range<&KXCD::TransportType, 0, 6>},
    {"ChannelName", all, channelName},
    {"SeqNumberWrap", allButClientAndServer, range<&KXCD::SeqNumberWrap, 100, largestCount>},
    {"BatchSize", allButClientAndServer, range<&KXCD::BatchSize, 1, 9999>},
    {"MaxMsgLength", all, range<&KXCD::MaxMsgLength, 0, largestMessage>},
    {"PutAuthority", receivers, range<&KXCD::PutAuthority, 1, 2>},
    {"NonPersistentMsgSpeed", receivers, range<&KXCD::NonPersistentMsgSpeed, 1, 2>},
    {"MsgRetryCount", receivers, range<&KXCD::MsgRetryCount, 0, largestCount>},
    {"MsgRetryInterval", receivers, range<&KXCD::MsgRetryInterval, 0, largestCount>},
    {"DataConversion", clusterSender, range<&KXCD::DataConversion, 0, 1>},
    {"ShortRetryCount", clusterSender, range<&KXCD::ShortRetryCount, 0, largestCount>},
    {"ShortRetryInterval", clusterSender, range<&KXCD::ShortRetryInterval, 0, largestCount>},
    {"LongRetryCount", clusterSender, range<&KXCD::LongRetryCount, 0, largestCount>},
    {"LongRetryInterval", clusterSender, range<&KXCD::LongRetryInterval, 0, largestCount>},
    {"DiscInterval", clusterSender, range<&KXCD::DiscInterval, 0, 999999>},
    {"MCAType", clusterSender, range<&KXCD::MCAType, 1, 2>},
    {"NonPersistentMsgSpeed", clusterSender, range<&KXCD::NonPersistentMsgSpeed, 1, 2>},
    {"BatchInterval", clusterSender, range<&KXCD::BatchInterval, 0, largestCount>},
    {"NetworkPriority", cluster, range<&KXCD::NetworkPriority, 0, 9>},
    {"HeartbeatInterval", all, range<&KXCD::HeartbeatInterval, 0, 999999>},
    {"ExitNameLength", all, range<&KXCD::ExitNameLength, 0, KX_EXIT_NAME_LENGTH>},
    {"ExitDataLength", all, range<&KXCD::ExitDataLength, 0, KX_EXIT_DATA_LENGTH>},
    {"MsgExitsDefined", all, range<&KXCD::MsgExitsDefined, 0, 100>},
    {"SendExitsDefined", all, range<&KXCD::SendExitsDefined, 0, 100>},
    {"ReceiveExitsDefined", all, range<&KXCD::ReceiveExitsDefined, 0, 100>},
    {"CLWLChannelRank", all, range<&KXCD::CLWLChannelRank, 0, 9>},
    {"CLWLChannelPriority", all, range<&KXCD::CLWLChannelPriority, 0, 9>},
    {"CLWLChannelWeight", all, range<&KXCD::CLWLChannelWeight, 1, 99>},
    {"SharingConversations", all, range<&KXCD::SharingConversations, 0, largestCount>},
    {"MaxInstances", all, range<&KXCD::MaxInstances, 0, largestCount>},
    {"MaxInstancesPerClient", all, range<&KXCD::MaxInstancesPerClient, 0, largestCount>},
    {"ClientChannelWeight", all, range<&KXCD::ClientChannelWeight, 0, 99>},
    {"MsgExitPtr", all, presentFor<&KXCD::MsgExitPtr, &KXCD::MsgExitsDefined>},
    {"MsgUserDataPtr", all, presentFor<&KXCD::MsgUserDataPtr, &KXCD::MsgExitsDefined>},
    {"SendExitPtr", all, presentFor<&KXCD::SendExitPtr, &KXCD::SendExitsDefined>},
    {"SendUserDataPtr", all, presentFor<&KXCD::SendUserDataPtr, &KXCD::SendExitsDefined>},
    {"ReceiveExitPtr", all, presentFor<&KXCD::ReceiveExitPtr, &KXCD::ReceiveExitsDefined>},
    {"ReceiveUserDataPtr", all, presentFor<&KXCD::ReceiveUserDataPtr, &KXCD::ReceiveExitsDefined>},
    {"ChannelMonitoring", all, monitoringLevel<&KXCD::ChannelMonitoring>},
    {"ChannelStatistics", all, monitoringLevel<&KXCD::ChannelStatistics>},
    {"HdrCompList", all, headerCompression},
    {"MsgCompList", all, messageCompression},
    {"PropertyControl", all, range<&KXCD::PropertyControl, 0, 2>},
    {"ConnectionAffinity", all, range<&KXCD::ConnectionAffinity, 0, 1>},
};

bool appliesTo(ChannelTypes types, std::int32_t channelType) {
  constexpr std::int32_t unknownType = 31;
  // Shifting by a negative number or by 32 and more is undefined, so types outside 0 to 30 share
  // bit 31. Type 40 thus gets the rows for all, but none for receivers.
  const auto type = channelType >= 0 && channelType < unknownType ? channelType : unknownType;
  return (types >> type & 1U) != 0;
}

template <std::size_t... sizes>
void blankPad(char (&... fields)[sizes]) {
  (xcsBlankPad(fields, sizes), ...);
}

}  // namespace

std::int32_t rcdCheckChannelDef(Work* work, KXCD* cd) {
  // Padding comes before the checks and stays even if one of them fails, so the caller's structure
  // is changed either way.
  blankPad(cd->ChannelName, cd->Desc, cd->QMgrName, cd->XmitQName, cd->MCAName, cd->ModeName, cd->TpName,
           cd->ShortConnectionName, cd->SecurityExit, cd->SecurityUserData, cd->UserIdentifier, cd->Password,
           cd->MCAUserIdentifier, cd->ConnectionName, cd->RemoteUserIdentifier, cd->RemotePassword,
           cd->MsgRetryExit, cd->MsgRetryUserData, cd->SSLCipherSpec);
  for (const auto& check : checks) {
    if (!appliesTo(check.types, cd->ChannelType)) continue;
    if (const WrongValue value = check.wrongValue(*cd)) return reportWrongField(work, check.field, *value);
  }
  return rcOk;
}

ResultCode reportWrongField(Work* work, std::string_view field, std::string_view value) {
  // The field comes first and its value second. copyChannelDefinition also comes here, for a
  // version it cannot read, before a row of the table has run.
  return rrxError2(&work->Error, wrongDefinitionField, {.text = {field, value}});
}

}  // namespace kx
