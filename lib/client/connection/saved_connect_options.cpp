/*
 * Makes a deep copy of the connect options for a connection to keep. rcafCopyConnectOptions copies
 * the top structure, then runs one step each for the channel definition, the TLS options, the
 * security parameters and the channel table URL. Where the application gave such a part, its step
 * turns the pointer in the copy to a member of SavedConnectOptions. The first refusal ends the
 * copying and destroys what was made, so the connection gets a complete copy or none.
 */
#include "lib/client/connection/saved_connect_options.h"

#include <string.h>

#include <algorithm>
#include <utility>

#include "lib/client/connection/application_definition.h"
#include "lib/client/connection/connect_options.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// Puts a text of the copy's own in the place of the application's.
template <typename Text>
void own(SavedConnectOptions* saved, Text*& text, std::int32_t length) {
  // A missing text, or a length of zero or less, becomes a null pointer, so the application's
  // address does not stay behind. The new pointer stays valid when Texts grows, because moving a
  // vector hands over its buffer.
  if (text == nullptr || length <= 0)
    text = nullptr;
  else
    text = saved->Texts.emplace_back(text, text + length).data();
}

void ownExits(SavedConnectOptions* saved, std::int32_t count, char*& names, char*& userData) {
  own(saved, names, count * saved->Definition.ExitNameLength);
  own(saved, userData, count * saved->Definition.ExitDataLength);
}

void ownUserId(SavedConnectOptions* saved, char*& userId, std::int32_t& length) {
  // The shortened length goes back into the definition, so that it matches the bytes that are
  // copied.
  length = std::min<std::int32_t>(length, longUserNameLength);
  own(saved, userId, length);
}

std::int32_t copyDefinition(Work* work, SavedConnectOptions* saved) {
  KXCNO& options = saved->Options;
  const KXCD* given = options.ClientConnPtr;
  if (given == nullptr) return 0;
  if (options.ClientConnOffset != 0) return KXRC_CHANNEL_DEFINITION_GIVEN_TWICE;
  if (rccvTraceChannelDef(work, *given) != 0) return KXRC_CHANNEL_DEFINITION_INVALID;

  KXCD& cd = saved->Definition;
  options.ClientConnPtr = &cd;
  if (namesChannelOnly(options)) {
    cd.ChannelType = KXCHT_CLIENT_CONNECTION;
    std::ranges::copy(given->ChannelName, cd.ChannelName);
    return 0;
  }
  xtr_parms("Copying KXCD (%p) v(%d) to KXCD (%p)", static_cast<const void*>(given), given->Version,
            static_cast<void*>(&cd));
  // Until the calls below replace them, the pointers in cd still lead to the application's memory.
  // A failed check returns before that, and the caller then drops the whole copy.
  cd = wholeCopy(*given, cd);
  if (rcdCheckChannelDef(work, &cd) != 0) return KXRC_CHANNEL_DEFINITION_INVALID;
  ownExits(saved, cd.MsgExitsDefined, cd.MsgExitPtr, cd.MsgUserDataPtr);
  ownExits(saved, cd.SendExitsDefined, cd.SendExitPtr, cd.SendUserDataPtr);
  ownExits(saved, cd.ReceiveExitsDefined, cd.ReceiveExitPtr, cd.ReceiveUserDataPtr);
  ownUserId(saved, cd.LongMCAUserIdPtr, cd.LongMCAUserIdLength);
  ownUserId(saved, cd.LongRemoteUserIdPtr, cd.LongRemoteUserIdLength);
  own(saved, cd.SSLPeerNamePtr, cd.SSLPeerNameLength);
  // The clusters are not copied, so the pointer to them must not stay.
  cd.ClusterPtr = nullptr;
  cd.ClustersDefined = 0;
  return 0;
}

std::int32_t copyTlsOptions(SavedConnectOptions* saved) {
  KXCNO& options = saved->Options;
  if (options.TlsConfigPtr == nullptr) return 0;
  if (options.TlsConfigOffset != 0) return KXRC_TLS_OPTIONS_GIVEN_TWICE;
  if (const std::int32_t reason = rccvCopySCO(*options.TlsConfigPtr, &saved->Tls)) return reason;
  options.TlsConfigPtr = &saved->Tls->Options;
  return 0;
}

const char* textAt(const KXCSP* parameters, const char* text, std::int32_t offset) {
  // The offset counts from the start of the application's structure, so it has to be resolved
  // against that one and not against the copy. A null pointer with offset 0 means that there is no
  // text.
  return text != nullptr || offset == 0 ? text : reinterpret_cast<const char*>(parameters) + offset;
}

std::int32_t copySecurityParms(SavedConnectOptions* saved) {
  KXCNO& options = saved->Options;
  const KXCSP* given = options.SecurityParmsPtr;
  if (given == nullptr) return 0;
  if (options.SecurityParmsOffset != 0) return KXRC_CONNECT_OPTIONS_INVALID;
  if (given->Version != 1) return KXRC_SECURITY_PARAMETERS_INVALID;

  KXCSP& copy = saved->SecurityParms = *given;
  copy.UserIdPtr = textAt(given, given->UserIdPtr, given->UserIdOffset);
  copy.PasswordPtr = textAt(given, given->PasswordPtr, given->PasswordOffset);
  copy.UserIdOffset = copy.PasswordOffset = 0;
  own(saved, copy.UserIdPtr, copy.UserIdLength);
  own(saved, copy.PasswordPtr, copy.PasswordLength);
  options.SecurityParmsPtr = &copy;
  return 0;
}

std::int32_t copyChannelTableUrl(SavedConnectOptions* saved) {
  KXCNO& options = saved->Options;
  if (options.ChannelTableUrlPtr == nullptr) return 0;
  if (options.ChannelTableUrlOffset != 0 || options.ChannelTableUrlLength < 1)
    return KXRC_CHANNEL_TABLE_URL_INVALID;
  own(saved, options.ChannelTableUrlPtr, options.ChannelTableUrlLength);
  return 0;
}

}  // namespace

SavedConnectOptions::~SavedConnectOptions() {
  wipePasswords(&Definition);
  // The members are destroyed only after this body, so the buffers are still there to be wiped.
  for (std::vector<char>& text : Texts) explicit_bzero(text.data(), text.size());
}

std::int32_t rcafCopyConnectOptions(Work* work, RKXC* connection, const KXCNO& options) {
  // The earlier copy goes first: options must not refer to it, and a refusal leaves the connection
  // without saved options.
  rcafFreeSavedConnectOptions(connection);
  auto saved = std::make_unique<SavedConnectOptions>(options);
  xtr_parms("Copying CNO (%p) v(%d) to CNO (%p)", static_cast<const void*>(&options), options.Version,
            static_cast<void*>(&saved->Options));
  std::int32_t reason = copyDefinition(work, saved.get());
  if (reason == 0) reason = copyTlsOptions(saved.get());
  if (reason == 0) reason = copySecurityParms(saved.get());
  if (reason == 0) reason = copyChannelTableUrl(saved.get());
  if (reason == 0) connection->SavedOptions = saved.release();
  return reason;
}

void rcafFreeSavedConnectOptions(RKXC* connection) {
  // The connection forgets the copy even when the block itself is kept. With nothing saved, delete
  // gets a null pointer and does nothing.
  const SavedConnectOptions* saved = std::exchange(connection->SavedOptions, nullptr);
  // The variable keeps alive what exits have seen.
  if (!cccIsEnvSet("ZVT_NO_CNO_FREE")) delete saved;
}

}  // namespace kx
