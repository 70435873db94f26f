// The connect's working copy of the application's options.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

// What an application may ask for when a connection breaks. Without a choice the channel definition decides.
constexpr std::uint32_t reconnects = KXCNO_RECONNECT | KXCNO_RECONNECT_Q_MGR;
constexpr std::uint32_t reconnectChoice = reconnects | KXCNO_RECONNECT_DISABLED;

// The definition in the options is then not connected with: it names the channel to take, or gets the name of
// the one that was taken.
constexpr bool namesChannelOnly(const KXCNO& options) {
  return (options.Options & (KXCNO_DEFINITION_SELECTS_CHANNEL | KXCNO_DEFINITION_FOR_OUTPUT)) != 0;
}

// Brings the copy back to the version that the application gave (0: it gave none), as far as the fields of
// later ones are empty. 0, or the reason.
std::int32_t rcafLowerCnoVersion(KXCNO* copy, std::int32_t givenVersion);

// Refuses choices that contradict each other. What is left open gets its default in `kept`, which holds the
// options that the connection record keeps. 0, or the reason.
std::int32_t checkConnectOptions(std::int32_t options, std::uint32_t* kept);

}  // namespace kx
