/*
 * Gives commands to NetBIOS through an entry point that is looked up at run time, and turns its
 * return codes into the result codes of the communications. Each command fills a control block and
 * passes through issue, which adds the command and the adapter and returns the raw code. A reset
 * and the adding of the local name have to come before calls and listens, and prepareAdapterOnce
 * runs such steps under a lock that the process shares. Later sends, receives and hang-ups need
 * only the adapter and the session number.
 */
#include "lib/comms/netbios/netbios_commands.h"

#include <mutex>

#include "platform/common/text.h"
#include "platform/sockets/platform_libraries.h"

namespace kx {
namespace {

constinit std::mutex adapterLock;
constinit bool NetbiosAdapterReady = false;  // with adapterLock

// The configuration has no say in which library this is.
auto findNetbios() {
  PlatformLibrary library;
  void* address = nullptr;
  // The address stays null if either the library or the function is not found. The library is not
  // unloaded, since the pointer into it is kept for good.
  if (platformLoadLibrary("netapi32", &library) == 0) platformFindFunction(library, "Netbios", &address);
  return reinterpret_cast<decltype(&Netbios)>(address);
}

std::uint8_t issue(NCB* ncb, NetbiosCommand command, std::int32_t adapter) {
  // The search runs once per process, and a failed one is remembered too: from then on each
  // command returns netbiosNotInstalled without touching the block.
  static const auto netbios = findNetbios();
  if (netbios == nullptr) return netbiosNotInstalled;
  ncb->Command = command;
  ncb->AdapterNumber = static_cast<std::uint8_t>(adapter);
  netbios(ncb);
  return ncb->ReturnCode;
}

// The block is cleared first, so a caller may use the same one again for another attempt, as
// callPartner does.
std::uint8_t openSession(NCB* ncb, NetbiosCommand command, const NetbiosSettings& settings,
                         std::string_view partner) {
  *ncb = {};
  setField(ncb->CallName, partner);
  setField(ncb->Name, fieldText(settings.LocalName));
  return issue(ncb, command, settings.AdapterNum);
}

}  // namespace

std::uint8_t cciNetbiosReset(const NetbiosSettings& settings) {
  NCB ncb;
  // A reset carries its numbers in single bytes of the call name. Only the low eight bits survive,
  // so a configured 300 would arrive as 44.
  ncb.CallName[resetSessionsByte] = static_cast<char>(settings.NumSess);
  ncb.CallName[resetNamesByte] = static_cast<char>(settings.NumNames);
  return issue(&ncb, NetbiosCommand::reset, settings.AdapterNum);
}

std::uint8_t cciNetbiosAddName(const NetbiosSettings& settings) {
  NCB ncb;
  setField(ncb.Name, fieldText(settings.LocalName));
  return issue(&ncb, NetbiosCommand::addName, settings.AdapterNum);
}

std::uint8_t cciNetbiosCall(NCB* ncb, const NetbiosSettings& settings, std::string_view partner) {
  return openSession(ncb, NetbiosCommand::call, settings, partner);
}

std::uint8_t cciNetbiosListenNcb(NCB* ncb, const NetbiosSettings& settings) {
  // In NetBIOS an asterisk as the partner's name accepts a caller of any name.
  return openSession(ncb, NetbiosCommand::listen, settings, "*");
}

std::uint8_t cciNetbiosSendNcb(const CONV* conversation, const char* message, std::uint32_t length) {
  // The block has one buffer pointer for both directions, hence the cast; a send only reads from
  // it. The length has 16 bits, so it must not exceed 65535.
  NCB ncb{.SessionNumber = conversation->SessionNumber,
          .Buffer = const_cast<char*>(message),
          .Length = static_cast<std::uint16_t>(length)};
  return issue(&ncb, NetbiosCommand::send, conversation->AdapterNumber);
}

std::uint8_t cciNetbiosReceiveNcb(const CONV* conversation, char* buffer, std::uint32_t* count) {
  NCB ncb{.SessionNumber = conversation->SessionNumber,
          .Buffer = buffer,
          .Length = static_cast<std::uint16_t>(*count)};
  // NetBIOS leaves the number of bytes received in Length, and *count takes it over whatever the
  // return code.
  const auto returnCode = issue(&ncb, NetbiosCommand::receive, conversation->AdapterNumber);
  *count = ncb.Length;
  return returnCode;
}

std::uint8_t cciNetbiosHangUp(std::int32_t adapter, std::uint8_t session) {
  NCB ncb{.SessionNumber = session};
  return issue(&ncb, NetbiosCommand::hangUp, adapter);
}

// This expects a failure: success has no case here and would come out as communicationsFailed, as
// does any code not listed. The direction matters for one group only: 0x18 is sendFailed when
// sending and receiveFailed otherwise, while 0x05 is hostNotAvailable both ways.
ResultCode cciNetbiosMapRc(std::uint8_t returnCode, bool sending) {
  const auto isOneOf = [returnCode](std::initializer_list<std::uint8_t> codes) {
    return std::ranges::find(codes, returnCode) != codes.end();
  };
  if (returnCode == 0x01) return internalError;
  if (isOneOf({0x03, 0x08, 0x0B, 0x0F, 0x17, 0x36, 0x37})) return hostUnreachable;
  if (isOneOf({0x05, 0x09, 0x12, 0x14, 0x21, 0x22})) return hostNotAvailable;
  if (isOneOf({0x06, 0x07, 0x18})) return sending ? sendFailed : receiveFailed;
  if (isOneOf({0x0D, 0x0E, 0x11, 0x15, 0x16, 0x30})) return addressNotValid;
  return returnCode == netbiosNotInstalled ? adapterNotPrepared : communicationsFailed;
}

ResultCode expectedFailure(std::uint8_t returnCode, bool sending, ResultCode expected) {
  // If addressNotValid is expected, 0x15 keeps it, while 0x05 maps to hostNotAvailable and so
  // becomes communicationsFailed.
  return cciNetbiosMapRc(returnCode, sending) == expected ? expected : communicationsFailed;
}

std::int32_t checkLocalName(CONV* conversation, const NetbiosSettings& settings) {
  if (settings.LocalName[0] != textUnset) return 0;
  return cciReportError2(&conversation->Memory, localNameMissing, {.text = {netbiosName}});
}

std::int32_t addLocalName(CONV* conversation, const NetbiosSettings& settings, std::string_view transport) {
  const auto code = cciNetbiosAddName(settings);
  if (code == netbiosOk || code == netbiosNameThereAlready || code == netbiosNameOfOtherEnvironment) return 0;
  return reportCall(conversation, expectedFailure(code, true, addressNotValid),
                    {transport, " (AddName)", code, conversation->PeerName});
}

std::int32_t prepareAdapterOnce(const std::function<std::int32_t()>& steps) {
  // The lock is held while the steps run, so they must not call this function again: the mutex is
  // not recursive. A failure leaves the flag false, and the next caller runs all the steps anew.
  const std::lock_guard hold(adapterLock);
  if (NetbiosAdapterReady) return 0;
  const auto result = steps();
  NetbiosAdapterReady = result == 0;
  return result;
}

}  // namespace kx
