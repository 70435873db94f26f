/*
 * Takes the working copy of a connect's options back to the lowest version that loses no field,
 * and picks out the sharing and definition options that the connection record keeps.
 */
#include "lib/client/connection/connect_options.h"

#include <algorithm>
#include <bit>

#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::uint32_t handleSharing =
    KXCNO_HANDLE_SHARE_NONE | KXCNO_HANDLE_SHARE_BLOCK | KXCNO_HANDLE_SHARE_NO_BLOCK;
constexpr std::uint32_t socketSharing = KXCNO_NO_CONVERSATION_SHARING | KXCNO_ALL_CONVERSATIONS_SHARE;
constexpr std::uint32_t definitionUse = KXCNO_DEFINITION_FOR_OUTPUT | KXCNO_DEFINITION_SELECTS_CHANNEL;

bool hasFieldsOf(const KXCNO& options, std::int32_t version) {
  const char* bytes = reinterpret_cast<const char*>(&options);
  return std::any_of(bytes + nativeLength<KXCNO>(version - 1), bytes + nativeLength<KXCNO>(version),
                     [](char byte) { return byte != 0; });
}

}  // namespace

std::int32_t rcafLowerCnoVersion(KXCNO* copy, std::int32_t givenVersion) {
  // A version without a known length is refused first, since the loop measures by it. With 2
  // given, a copy at version 5 whose last filled field belongs to version 4 stops at 4.
  if (nativeLength<KXCNO>(copy->Version) == 0) return KXRC_CONNECT_OPTIONS_INVALID;
  while (copy->Version > std::max(givenVersion, 1) && !hasFieldsOf(*copy, copy->Version)) --copy->Version;
  return 0;
}

std::int32_t checkConnectOptions(std::int32_t options, std::uint32_t* kept) {
  const auto given = static_cast<std::uint32_t>(options);
  // Each group may have one bit set: KXCNO_RECONNECT with KXCNO_RECONNECT_DISABLED counts two and
  // is refused. The reconnect choice is checked here, but does not go into `kept`.
  for (const std::uint32_t choice : {handleSharing, socketSharing, definitionUse, reconnectChoice})
    if (std::popcount(given & choice) > 1) return KXRC_OPTIONS_INVALID;

  *kept = given & (handleSharing | socketSharing | definitionUse);
  if ((given & handleSharing) == 0) *kept |= KXCNO_HANDLE_SHARE_NONE;
  if ((given & socketSharing) == 0) *kept |= KXCNO_ALL_CONVERSATIONS_SHARE;
  return 0;
}

}  // namespace kx
