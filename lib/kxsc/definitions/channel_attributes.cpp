/*
 * Turns the parameters of a channel command into a channel definition. One table ties each
 * parameter's id to a length and, where it has one, a place in the public structure; the list of
 * settable attributes is derived from it, and storing works through it without code for single
 * fields. applyChannelAttributes handles the exits first, as their names and data belong together,
 * then the other values one by one, and finally looks at the connection name of the result. It
 * works on the definition in place, so the caller must have set the channel name beforehand.
 */
#include "lib/kxsc/definitions/channel_attributes.h"

#include <algorithm>
#include <array>

#include "lib/client/channels/exit_lists.h"
#include "lib/kxsc/definitions/value_checks.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Gives the length and then the offset, in the order of the members of ChannelAttribute.
#define KX_FIELD(member) sizeof(KXCD::member), offsetof(KXCD, member)
// An entry without KX_FIELD keeps the offset "elsewhere": the times of change, the send and
// receive exits with their data, and the peer name. The generic storing must not touch these.
constexpr ChannelAttribute attributes[] = {
    {idChannelName, KX_FIELD(ChannelName)},
    {idChannelType, KX_FIELD(ChannelType)},
    {idConnectionAffinity, KX_FIELD(ConnectionAffinity)},
    {idAlterationDate, 12},
    {idAlterationTime, 8},
    {idCertificateLabel, KX_FIELD(CertificateLabel)},
    {idClientWeight, KX_FIELD(ClientChannelWeight)},
    {idHeaderCompression, KX_FIELD(HdrCompList)},
    {idMessageCompression, KX_FIELD(MsgCompList)},
    {idConnectionName, KX_FIELD(ConnectionName)},
    {idDefaultReconnect, KX_FIELD(DefReconnect)},
    {idChannelDescription, KX_FIELD(Desc)},
    {idHeartbeatInterval, KX_FIELD(HeartbeatInterval)},
    {idKeepAliveInterval, KX_FIELD(KeepAliveInterval)},
    {idLocalAddress, KX_FIELD(LocalAddress)},
    {idChannelMaxMessageLength, KX_FIELD(MaxMsgLength)},
    {idModeName, KX_FIELD(ModeName)},
    {idPassword, KX_FIELD(Password)},
    {idQueueManagerName, KX_FIELD(QMgrName)},
    {idReceiveData, KX_EXIT_DATA_LENGTH},
    {idReceiveExit, KX_EXIT_NAME_LENGTH},
    {idSecurityData, KX_FIELD(SecurityUserData)},
    {idSecurityExit, KX_FIELD(SecurityExit)},
    {idSendData, KX_EXIT_DATA_LENGTH},
    {idSendExit, KX_EXIT_NAME_LENGTH},
    {idSharingConversations, KX_FIELD(SharingConversations)},
    {idCipherSpec, KX_FIELD(SSLCipherSpec)},
    {idPeerName, longestTlsPeerName},
    {idTpName, KX_FIELD(TpName)},
    {idTransportType, KX_FIELD(TransportType)},
    {idUserId, KX_FIELD(UserIdentifier)},
};
#undef KX_FIELD

// Worked out during compilation: 31 attributes less the 4 fixed ones leave 27. Each fixed id has
// to stand in the table exactly once, or the array's size no longer fits.
constexpr auto settable = [] {
  constexpr std::int32_t fixed[] = {idChannelName, idChannelType, idAlterationDate, idAlterationTime};
  std::array<TakenParameter, std::size(attributes) - std::size(fixed)> taken{};
  auto next = taken.begin();
  for (const auto& attribute : attributes)
    if (std::ranges::count(fixed, attribute.id) == 0)
      *next++ = {attribute.id, static_cast<std::int32_t>(attribute.length)};
  return taken;
}();

// The others are as the language has checked them.
constexpr struct Range {
  std::int32_t id;
  std::int32_t least;
  std::int32_t most;
  std::int32_t reason;
} ranges[] = {
    {idTransportType, KXTRANSPORT_LU62, KXTRANSPORT_SPX, reasonTransportType},
    {idChannelMaxMessageLength, 0, 104'857'600, reasonMaxMessageLength},
    {idHeartbeatInterval, 0, 999'999, reasonHeartbeatInterval},
    {idKeepAliveInterval, -1, 99'999, reasonWrongValue},
};

// ---- Exits ----

std::int32_t checkExitList(std::span<const std::string> items) {
  // The limit is for the texts of all items together, without separators: 999 characters pass,
  // 1000 do not.
  constexpr std::size_t longestList = 999;
  std::size_t length = 0;
  for (const auto& item : items) {
    if (!canStandInExitList(item)) return reasonWrongValue;
    length += item.size();
  }
  return length > longestList ? reasonListTooLong : 0;
}

bool replaceList(CommandServerContext* context, const PcfParameter* given, std::vector<std::string>* items) {
  // A parameter that was not given leaves the list as the definition has it. One that is given
  // replaces the whole list, not single items.
  if (given == nullptr) return true;
  *items = textsOf(*given);
  const auto reason = checkExitList(*items);
  return reason == 0 || pcfSendErrorResponse(context, reason, naming(given->Parameter));
}

bool applyExits(CommandServerContext* context, const PcfParameter* names, const PcfParameter* userData,
                std::vector<ChannelExit>* exits, std::vector<std::string>* spareData) {
  // Names and data are taken apart, so that a command can replace one and keep the other. They are
  // paired anew only when both are accepted; until then the exits are unchanged.
  auto lists = listsOf(*exits, *spareData);
  if (!replaceList(context, names, &lists.Names) || !replaceList(context, userData, &lists.UserData))
    return false;
  pairExits(std::move(lists), exits, spareData);
  return true;
}

// ---- The others. Each gives 0, or why the value is refused. ----

bool needsConnectionName(const KXCD& cd) {
  // The default channel is only a pattern for others, so it alone may go without a connection
  // name.
  return fieldText(cd.ChannelName) != defaultChannelName;
}

std::int32_t applyPeerName(std::string_view value, ChannelDefinition* definition) {
  // It is stored with two more characters of its blank-filled field.
  const auto room = value.find_last_not_of(" \t\n\v\f\r") + 1 + 2;
  // "CN=a" with any number of blanks behind it has room for 4 + 2 = 6 characters. For a value of
  // blanks only, the search gives npos, which wraps to 0 with the added 1, and 2 blanks remain.
  std::string name(value);
  name.resize(room, ' ');
  bool isEmpty;
  if (!pcfCheckDN(name, &isEmpty)) return reasonPeerName;
  // An empty name is stored as no name instead of as blanks. A long one is cut only after the
  // whole of it has been checked.
  definition->TlsPeerName = isEmpty ? "" : name.substr(0, longestTlsPeerName);
  return 0;
}

std::int32_t checkValue(const PcfParameter& given, const KXCD& cd) {
  if (given.Parameter == idCipherSpec) return pcfCheckCipherSpec(given.Data, {}) ? 0 : reasonCipherSpec;
  if (given.Parameter == idConnectionName) {
    // The test for an empty text comes first, as front() needs at least one character.
    const bool beginsBlank = given.text().empty() || given.Data.front() == ' ';
    return beginsBlank && needsConnectionName(cd) ? reasonConnectionNameBlank : 0;
  }
  const auto range = std::ranges::find(ranges, given.Parameter, &Range::id);
  // An id without a range is accepted as it is.
  if (range == std::end(ranges)) return 0;
  // Both ends belong to the range: a message length of 104857600 passes and 104857601 is refused,
  // while a keep-alive interval may be -1.
  return given.Value < range->least || given.Value > range->most ? range->reason : 0;
}

void store(const PcfParameter& given, const ChannelAttribute& attribute, KXCD* cd) {
  char* const field = reinterpret_cast<char*>(cd) + attribute.offset;
  if (given.Type == KXCFT_STRING) {
    // copy cuts the value to the field and returns how many characters it took; the fill begins
    // behind them. "ABC" in a field of 20 is followed by 17 blanks. A value that fills the field
    // has no terminator.
    std::fill(field + given.Data.copy(field, attribute.length), field + attribute.length, ' ');
    return;
  }
  auto values = integersOf(given);
  // Single integers and lists share this path. A field of 4 bytes holds one value, so nothing is
  // filled in. An empty compression list becomes "none" first, and its remaining places become
  // "not available"; surplus values are cut off.
  if (values.empty()) values.push_back(KXCOMPRESS_NONE);
  values.resize(attribute.length / sizeof(std::int32_t), KXCOMPRESS_NOT_AVAILABLE);
  std::memcpy(field, values.data(), attribute.length);
}

std::int32_t applyAttribute(const PcfParameter& given, ChannelDefinition* definition) {
  if (given.Parameter == idPeerName) return applyPeerName(given.Data, definition);
  // Dereferenced without a test for the end. This relies on recorded values having ids from
  // settableChannelAttributes, which is made from the same table.
  const auto& attribute = *std::ranges::find(attributes, given.Parameter, &ChannelAttribute::id);
  // The send and receive exits come by here as well, but applyExits has dealt with them already.
  if (attribute.offset == ChannelAttribute::elsewhere) return 0;
  const auto reason = checkValue(given, definition->Cd);
  if (reason == 0) store(given, attribute, &definition->Cd);
  return reason;
}

void blank(auto&... fields) {
  (setField(fields, ""), ...);
}

}  // namespace

std::span<const ChannelAttribute> channelAttributes() {
  return attributes;
}

TakenParameters settableChannelAttributes() {
  return settable;
}

ChannelDefinition builtInChannelDefinition() {
  constexpr std::int32_t asQueueManager = -3;
  ChannelDefinition definition = defaultChannelDefinition();
  KXCD& cd = definition.Cd;
  cd.ChannelType = KXCHT_CLIENT_CONNECTION;
  cd.TransportType = KXTRANSPORT_TCP;
  cd.CLWLChannelWeight = 1;
  cd.ChannelMonitoring = cd.ChannelStatistics = asQueueManager;
  // Text fields are filled with blanks, the form in which store leaves them, so built-in and
  // stored definitions can be read alike.
  blank(cd.ChannelName, cd.Desc, cd.QMgrName, cd.XmitQName, cd.MCAName, cd.ModeName, cd.TpName,
        cd.SecurityExit, cd.SecurityUserData, cd.UserIdentifier, cd.Password, cd.MCAUserIdentifier,
        cd.ConnectionName, cd.RemoteUserIdentifier, cd.RemotePassword, cd.MsgRetryExit, cd.MsgRetryUserData,
        cd.SSLCipherSpec, cd.LocalAddress, cd.CertificateLabel);
  return definition;
}

bool applyChannelAttributes(CommandServerContext* context, const CommandValues& values,
                            ChannelDefinition* definition) {
  ChannelExits& exits = definition->Exits;
  // A refused exit list ends the work at once, before other values are looked at.
  if (!applyExits(context, values.find(idSendExit), values.find(idSendData), &exits.Send,
                  &exits.SpareSendData) ||
      !applyExits(context, values.find(idReceiveExit), values.find(idReceiveData), &exits.Receive,
                  &exits.SpareReceiveData))
    return false;

  bool accepted = true;
  // The loop goes on after a refusal, so that the user learns of all wrong values at once.
  // accepted is not set back to true by a later good value.
  for (const auto& given : values.recorded)
    if (const auto reason = applyAttribute(given, definition); reason != 0)
      accepted = pcfSendErrorResponse(context, reason, naming(given.Parameter));

  const KXCD& cd = definition->Cd;
  // Looks at the finished definition, since the blank may come from the start: a DEFINE from the
  // default channel that gives no connection name ends here. If the command gave a blank one,
  // checkValue has refused it already, and a second response is avoided.
  const bool isUnreachable = needsConnectionName(cd) && fieldText(cd.ConnectionName).empty();
  if (isUnreachable && values.find(idConnectionName) == nullptr)
    return pcfSendErrorResponse(context, reasonConnectionNameMissing);
  return accepted;
}

}  // namespace kx
