// What the files of the SPX transport do alike with their sockets.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/transport_config.h"
#include "lib/comms/transport_reports.h"
#include "platform/common/socket_errors.h"
#include "platform/sockets/socket_table.h"

namespace kx {

// Function numbers within componentCommunications.
enum SpxFunction : int {
  spxInitialize = 921,
  spxInitiateConversation,
  spxAcceptConversation,
  spxFreeConversation,
  spxSend,
  spxReceive,
  spxNotSupported,
  spxListen,
  spxStartResponder,
  spxStartListener,
};

inline constexpr std::string_view spxName = "SPX";

// Starts the socket functions, once in the process. 0 or 0x20009546.
std::int32_t startSpx(CONV* conversation);

int newSpxSocket();
void lingerAtClose(int socket);

// Any signal can interrupt a call that waits.
template <typename Call>
int repeatInterrupted(const Call& call) {
  int result = call();
  while (result < 0 && winsock.WSAGetLastError() == socketInterrupted) result = call();
  return result;
}

// Reports the thread's last socket error as a failure of the communications.
std::int32_t reportSocketCall(CONV* conversation, std::string_view call);

}  // namespace kx
