// The commands that the transport gives to NetBIOS. Each returns the command's return code.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "lib/client/records/transport_config.h"
#include "lib/comms/transport_reports.h"
#include "platform/links/netbios_face.h"

namespace kx {

// Function numbers within componentCommunications.
enum NetbiosFunction : int {
  netbiosInitiateConversation = 901,
  netbiosAcceptConversation,
  netbiosFreeConversation,
  netbiosSend,
  netbiosReceive,
  netbiosSetBuffers,
  netbiosGetUniversalAddress,
  netbiosListen,
  netbiosStartResponder,
  netbiosStartListener,
};

inline constexpr std::string_view netbiosName = "NetBIOS";

std::uint8_t cciNetbiosReset(const NetbiosSettings& settings);
std::uint8_t cciNetbiosAddName(const NetbiosSettings& settings);
// These two leave the session's number in the block, and the second the caller's name.
std::uint8_t cciNetbiosCall(NCB* ncb, const NetbiosSettings& settings, std::string_view partner);
std::uint8_t cciNetbiosListenNcb(NCB* ncb, const NetbiosSettings& settings);

std::uint8_t cciNetbiosSendNcb(const CONV* conversation, const char* message, std::uint32_t length);
// *count: room in, bytes out.
std::uint8_t cciNetbiosReceiveNcb(const CONV* conversation, char* buffer, std::uint32_t* count);
std::uint8_t cciNetbiosHangUp(std::int32_t adapter, std::uint8_t session);

// `sending` holds for every command but a receive.
ResultCode cciNetbiosMapRc(std::uint8_t returnCode, bool sending);

// The return code's own failure where the caller expects just that one, else a failure of the communications.
ResultCode expectedFailure(std::uint8_t returnCode, bool sending, ResultCode expected);

// 0, or 0x20009227 when no local name is configured.
std::int32_t checkLocalName(CONV* conversation, const NetbiosSettings& settings);

// Adds the local name; one that is there already will do.
std::int32_t addLocalName(CONV* conversation, const NetbiosSettings& settings, std::string_view transport);

// Runs the steps until they have succeeded once in the process, and never on two threads at a time: their
// reset would drop the sessions of others.
std::int32_t prepareAdapterOnce(const std::function<std::int32_t()>& steps);

}  // namespace kx
