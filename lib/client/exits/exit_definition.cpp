#include "lib/client/exits/exit_definition.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/exits/exit_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

template <std::size_t size>
bool isSame(const char (&left)[size], const char (&right)[size]) {
  return std::memcmp(left, right, size) == 0;
}

void showExits(ExitList* exits, std::int32_t* count, char** names, char** userData) {
  *count = static_cast<std::int32_t>(exits->Exits.size());
  if (*count == 0) return;
  *names = exits->Names.data();
  *userData = exits->UserData.data();
}

// Without what fills it up, and never longer than its field.
std::string_view longUserId(const char* text, std::int32_t length) {
  if (text == nullptr || length < 1) return {};
  const std::string_view id(text, std::min<std::size_t>(length, longUserIdLength));
  return id.substr(0, id.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

void keepText(const char* text, std::int32_t length, std::size_t limit, std::string* owned) {
  if (text == owned->data() && length == static_cast<std::int32_t>(owned->size())) return;
  const bool given = text != nullptr && length > 0;
  *owned = given ? std::string(text, std::min<std::size_t>(length, limit)) : std::string();
}

}  // namespace

void showDefinition(ChannelDefinition* definition, ChannelExitArea* exits, SeenDefinition* seen) {
  KXCD& cd = seen->Cd;
  cd = definition->Cd;
  setField(seen->LongMCAUserId, definition->LongMCAUserId);
  setField(seen->LongRemoteUserId, definition->LongRemoteUserId);
  cd.LongMCAUserIdPtr = seen->LongMCAUserId;
  cd.LongRemoteUserIdPtr = seen->LongRemoteUserId;
  if (!definition->TlsPeerName.empty()) cd.SSLPeerNamePtr = definition->TlsPeerName.data();
  cd.ClustersDefined = static_cast<std::int32_t>(definition->Clusters.size() / KX_OBJECT_NAME_LENGTH);
  if (cd.ClustersDefined > 0) cd.ClusterPtr = definition->Clusters.data();
  if (exits == nullptr) return;
  showExits(&exits->Message, &cd.MsgExitsDefined, &cd.MsgExitPtr, &cd.MsgUserDataPtr);
  showExits(&exits->Send, &cd.SendExitsDefined, &cd.SendExitPtr, &cd.SendUserDataPtr);
  showExits(&exits->Receive, &cd.ReceiveExitsDefined, &cd.ReceiveExitPtr, &cd.ReceiveUserDataPtr);
}

void keepChanges(const SeenDefinition& seen, ChannelDefinition* definition) {
  const KXCD& cd = seen.Cd;
  definition->Cd = cd;
  definition->Cd.Version = KXCD_LAST_VERSION;
  definition->Cd.StrucLength = sizeof(KXCD);
  keepText(cd.LongMCAUserIdPtr, cd.LongMCAUserIdLength, longUserIdLength, &definition->LongMCAUserId);
  keepText(cd.LongRemoteUserIdPtr, cd.LongRemoteUserIdLength, longUserIdLength,
           &definition->LongRemoteUserId);
  keepText(cd.SSLPeerNamePtr, cd.SSLPeerNameLength, longestTlsPeerName, &definition->TlsPeerName);
  settleOwnedFields(definition);
}

void rexSaveMcaIdentity(const SeenDefinition& definition, McaIdentity* saved) {
  const KXCD& cd = definition.Cd;
  std::ranges::copy(cd.MCAUserIdentifier, saved->MCAUserIdentifier);
  saved->LongMCAUserIdLength = cd.LongMCAUserIdLength;
  saved->LongMCAUserIdPtr = cd.LongMCAUserIdPtr;
  std::ranges::copy(definition.LongMCAUserId, saved->LongMCAUserId);
  std::ranges::copy(cd.MCASecurityId, saved->MCASecurityId);
}

void rexReconcileMcaIdentity(const McaIdentity& saved, SeenDefinition* definition) {
  KXCD& cd = definition->Cd;
  const bool longIsSame = cd.LongMCAUserIdPtr == saved.LongMCAUserIdPtr &&
                          cd.LongMCAUserIdLength == saved.LongMCAUserIdLength &&
                          isSame(definition->LongMCAUserId, saved.LongMCAUserId);
  if (longIsSame && isSame(cd.MCAUserIdentifier, saved.MCAUserIdentifier)) return;

  std::string_view user =
      longIsSame ? fieldText(cd.MCAUserIdentifier) : longUserId(cd.LongMCAUserIdPtr, cd.LongMCAUserIdLength);
  const std::string id(user);  // it may lie where it goes to
  setField(definition->LongMCAUserId, id);
  cd.LongMCAUserIdPtr = definition->LongMCAUserId;
  cd.LongMCAUserIdLength = static_cast<std::int32_t>(id.size());
  // A security identifier that the exit left alone is that of the user before.
  if (std::ranges::equal(cd.MCASecurityId, saved.MCASecurityId)) std::ranges::fill(cd.MCASecurityId, 0);
  if (!longIsSame) setField(cd.MCAUserIdentifier, std::string_view(id).substr(0, id.find('@')));
}

}  // namespace kx
