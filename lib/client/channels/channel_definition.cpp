/*
 * Turns a definition that a caller hands in, of an older version or the newest, into one that owns
 * its exits, its peer name and its long user identifiers. copyChannelDefinition lays the given
 * fields over the defaults, has them checked, copies what their addresses lead to, and ends with
 * settleOwnedFields, which clears the addresses and derives the counts from the copies. That order
 * is fixed, because the copying needs both the outcome of the check and the addresses that the
 * last step wipes.
 */
#include "lib/client/channels/channel_definition.h"

#include <string.h>

#include <algorithm>

#include "lib/client/channels/stored_definition.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {

namespace {

constexpr int functionTraceChannelDefinition = 1110;

// Null or a length of 0 or less gives an empty text, so a negative length never turns into a huge
// unsigned one. With a limit of 64, a length of 70 copies 64 characters.
std::string ownedText(const char* text, std::int32_t length, std::size_t limit) {
  if (text == nullptr || length <= 0) return {};
  return {text, std::min<std::size_t>(length, limit)};
}

// An exit whose name begins with a blank is none.
void addExit(std::vector<ChannelExit>* exits, std::string_view name, std::string_view userData) {
  if (name.empty() || name.front() == ' ') return;
  exits->push_back({std::string(name), std::string(userData)});
}

struct ExitFields {
  std::int32_t count;
  const char* names;
  const char* userData;
  std::string_view singleName;
  std::string_view singleUserData;
};

// User data may be any bytes. Blanks at their end come back when they fill their field again.
std::string_view fieldBytes(const char* field, std::size_t size) {
  const std::string_view bytes(field, size);
  // For a field of blanks alone the search gives npos, and npos + 1 wraps to 0, an empty view.
  // Zero bytes are kept.
  return bytes.substr(0, bytes.find_last_not_of(' ') + 1);
}

// The exits of the arrays, or the single one where these hold none.
std::vector<ChannelExit> exitsIn(const KXCD& cd, const ExitFields& fields) {
  std::vector<ChannelExit> exits;
  // The count decides, not the names: with a count of 2 and two blank names the list stays empty,
  // and the single name is not looked at.
  if (fields.count == 0) addExit(&exits, fields.singleName, fields.singleUserData);
  for (std::int32_t i = 0; i < fields.count; ++i) {
    // The fields lie end to end without separators. With a name length of 128 the third name
    // starts at byte 256.
    addExit(&exits, fieldText(fields.names + i * cd.ExitNameLength, cd.ExitNameLength),
            fieldBytes(fields.userData + i * cd.ExitDataLength, cd.ExitDataLength));
  }
  return exits;
}

ChannelExits rcdPackExitLists(const KXCD& cd) {
  return {
      exitsIn(cd, {cd.MsgExitsDefined, cd.MsgExitPtr, cd.MsgUserDataPtr, fieldText(cd.MsgExit),
                   fieldText(cd.MsgUserData)}),
      exitsIn(cd, {cd.SendExitsDefined, cd.SendExitPtr, cd.SendUserDataPtr, fieldText(cd.SendExit),
                   fieldBytes(cd.SendUserData, KX_EXIT_DATA_LENGTH)}),
      exitsIn(cd, {cd.ReceiveExitsDefined, cd.ReceiveExitPtr, cd.ReceiveUserDataPtr,
                   fieldText(cd.ReceiveExit), fieldBytes(cd.ReceiveUserData, KX_EXIT_DATA_LENGTH)}),
  };
}

}  // namespace

std::int32_t defaultReconnectOf(const Work* work) {
  switch (work->Configuration.DefRecon) {
    case KXCNO_RECONNECT: return KXDEFRECONNECT_YES;
    case KXCNO_RECONNECT_Q_MGR: return KXDEFRECONNECT_QUEUE_MANAGER;
    case KXCNO_RECONNECT_DISABLED: return KXDEFRECONNECT_DISABLED;
    default: return KXDEFRECONNECT_NO;
  }
}

ChannelDefinition defaultChannelDefinition() {
  ChannelDefinition definition{.Cd = KXCD_DEFAULT};
  definition.Cd.Version = KXCD_LAST_VERSION;
  return definition;
}

void settleOwnedFields(ChannelDefinition* definition) {
  KXCD& cd = definition->Cd;
  for (char* exit : {cd.MsgExit, cd.SendExit, cd.ReceiveExit}) std::fill_n(exit, sizeof cd.MsgExit, '\0');
  for (char* data : {cd.MsgUserData, cd.SendUserData, cd.ReceiveUserData}) {
    std::fill_n(data, sizeof cd.MsgUserData, '\0');
  }
  cd.ExitNameLength = KX_EXIT_NAME_LENGTH;
  cd.ExitDataLength = KX_EXIT_DATA_LENGTH;
  cd.MsgExitsDefined = static_cast<std::int32_t>(definition->Exits.Message.size());
  cd.SendExitsDefined = static_cast<std::int32_t>(definition->Exits.Send.size());
  cd.ReceiveExitsDefined = static_cast<std::int32_t>(definition->Exits.Receive.size());
  cd.SSLPeerNameLength = static_cast<std::int32_t>(definition->TlsPeerName.size());
  cd.LongMCAUserIdLength = static_cast<std::int32_t>(definition->LongMCAUserId.size());
  cd.LongRemoteUserIdLength = static_cast<std::int32_t>(definition->LongRemoteUserId.size());
  cd.MsgExitPtr = cd.MsgUserDataPtr = cd.SendExitPtr = cd.SendUserDataPtr = nullptr;
  cd.ReceiveExitPtr = cd.ReceiveUserDataPtr = nullptr;
  cd.LongMCAUserIdPtr = cd.LongRemoteUserIdPtr = cd.SSLPeerNamePtr = nullptr;
  // Clusters are not copied, so address and count are cleared together; a count alone would
  // promise names that are not there.
  cd.ClusterPtr = nullptr;
  cd.ClustersDefined = 0;
}

// *copy is null unless the result is rcOk: it is emptied first and filled only at the very end.
std::int32_t copyChannelDefinition(Work* work, const KXCD& given, std::unique_ptr<ChannelDefinition>* copy) {
  copy->reset();
  if (nativeLength<KXCD>(given.Version) == 0) {
    return reportWrongField(work, "Version", std::to_string(given.Version));
  }
  auto definition = std::make_unique<ChannelDefinition>(defaultChannelDefinition());
  KXCD& cd = definition->Cd;
  // The structure given may be shorter than the newest KXCD, so a plain assignment could read past
  // its end.
  cd = wholeCopy(given, cd);
  cd.Version = KXCD_LAST_VERSION;
  cd.StrucLength = sizeof(KXCD);
  // Version 1 has its connection name in the short field. The test must look at given, as cd
  // already says the newest version.
  if (given.Version < 2) std::ranges::copy(cd.ShortConnectionName, cd.ConnectionName);
  if (given.Version < 10) cd.DefReconnect = defaultReconnectOf(work);
  // Must run before the addresses are followed: it holds the exit counts to 0 to 100 and refuses a
  // null array with a positive count.
  if (const auto result = rcdCheckChannelDef(work, &cd); result != rcOk) return result;

  definition->Exits = rcdPackExitLists(cd);
  // The peer name is taken whole, its length having passed the check. The lengths of the long user
  // identifiers are not among the checks, so those texts are cut at longUserIdLength.
  definition->TlsPeerName = ownedText(cd.SSLPeerNamePtr, cd.SSLPeerNameLength, cd.SSLPeerNameLength);
  definition->LongMCAUserId = ownedText(cd.LongMCAUserIdPtr, cd.LongMCAUserIdLength, longUserIdLength);
  definition->LongRemoteUserId =
      ownedText(cd.LongRemoteUserIdPtr, cd.LongRemoteUserIdLength, longUserIdLength);
  settleOwnedFields(definition.get());
  *copy = std::move(definition);
  return rcOk;
}

bool sameChannelDefinition(const ChannelDefinition& left, const ChannelDefinition& right) {
  return storedStructure(left.Cd) == storedStructure(right.Cd) && left.Exits.Message == right.Exits.Message &&
         left.Exits.Send == right.Exits.Send && left.Exits.Receive == right.Exits.Receive &&
         left.TlsPeerName == right.TlsPeerName && left.LongMCAUserId == right.LongMCAUserId &&
         left.LongRemoteUserId == right.LongRemoteUserId;
}

void traceChannelDefinition(const char* title, const KXCD& definition) {
  if (!traceIsOn()) return;
  // A copy is masked, since the caller's definition must keep its values. Whole fields are filled,
  // which hides the lengths of the texts too.
  KXCD shown = definition;
  std::ranges::fill(shown.UserIdentifier, '*');
  std::ranges::fill(shown.Password, '*');
  std::ranges::fill(shown.RemotePassword, '*');
  xtr_FNC_data(componentClient, functionTraceChannelDefinition, title, &shown, sizeof shown);
}

}  // namespace kx
