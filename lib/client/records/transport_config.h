// The settings of one conversation's transport: session start names the partner, the configuration adds the
// rest. A number is -1 and a text begins with the byte 0xFF while nothing has set it.
#pragma once

#include <kxclient/kxi_constants.h>

#include <array>
#include <cstdint>

#include "platform/common/thread_context.h"

namespace kx {

// For a new one, the compiler names the switches that lack it. It does not know the tables: `transports` in
// server_connection.cpp, `checks` in channel_definition_checks.cpp, `readChannel` in xa_info.cpp and message
// 0x20009221; in lib/kxsc/ `trptypeWords`, `ofAllWithWords`, `listenerVariants`, syntax_help.cpp and the rows
// of `idTransportType` in definitions/. Comparisons with a single transport take it for one of the others.
enum TransportKind : std::uint16_t {
  transportLu62 = KXTRANSPORT_LU62,
  transportTcp = KXTRANSPORT_TCP,
  transportNetbios = KXTRANSPORT_NETBIOS,
  transportSpx = KXTRANSPORT_SPX,
};

constexpr char textUnset = '\xFF';

// Bits of TcpSettings::OptionFlags.
constexpr std::uint32_t tcpLinger = 0x10;
constexpr std::uint32_t tcpKeepAlive = 0x20;
constexpr std::uint32_t tcpNoKeepAlive = 0x40;
constexpr std::uint32_t tcpPeekCheck = 0x20000;

// Bits of TcpSettings::Flags.
constexpr std::uint32_t tcpListenerExclusive = 0x1;
constexpr std::uint32_t tcpLookupOnError = 0x2;

// How long a blocking read waits, beside what the heartbeat interval gives. Numbers are -1 while unset.
struct BlockingReceiveSettings {
  char prefix = 0;  // 'x' or 'X': times the heartbeat interval; '+': more than it; 0: just so long
  std::int32_t seconds = -1;
  std::int32_t least = -1;
};

struct TcpSettings {
  char Library1[16]{textUnset};
  std::int32_t CommsTraceBufferSize = -1;
  char KXCommLibrary[16]{textUnset};
  std::int32_t Port = -1;
  std::int32_t ListenerBacklog = -1;
  std::int32_t MaxTranSize = -1;
  std::int32_t KeepAlive = 0;
  std::int32_t Blocking = 0;
  std::int32_t ReadsExpire = 1;  // 1 when a read of a blocking socket ends by itself: see RcvWaitSlice
  std::int32_t StrPort = -1;
  std::int32_t EndPort = -1;
  std::int32_t SndBuffSize = -1;
  std::int32_t RcvBuffSize = -1;
  std::int32_t RcvSndBuffSize = -1;
  std::int32_t RcvRcvBuffSize = -1;
  std::int32_t ClntSndBuffSize = -1;
  std::int32_t ClntRcvBuffSize = -1;
  std::int32_t SvrSndBuffSize = -1;
  std::int32_t SvrRcvBuffSize = -1;
  std::int32_t Connect_Timeout = -1;   // seconds
  std::int32_t IPAddressVersion = -1;  // 1 prefers IPv6
  BlockingReceiveSettings BlockingReceive;
  std::uint32_t OptionFlags = 0;
  std::uint32_t Flags = 0;
};

using CpicId = std::array<char, 8>;
constexpr CpicId noCpicConversation{textUnset, textUnset, textUnset, textUnset,
                                    textUnset, textUnset, textUnset, textUnset};

struct Lu62Settings {
  char Library1[16]{textUnset};
  char Library2[16]{textUnset};
  std::int32_t CommsTraceBufferSize = -1;
  std::int32_t MaxTranSize = -1;
  char KXCommLibrary[16]{textUnset};
  char ModeName[8]{textUnset};
  char TpName[64]{textUnset};
  char UserIdentifier[12]{textUnset};
  char Password[12]{textUnset};
  char LocalLU[264]{textUnset};
  CpicId AcceptedConversationId = noCpicConversation;  // until a conversation takes it over
};

struct NetbiosSettings {
  char Library1[16]{textUnset};
  std::int32_t CommsTraceBufferSize = -1;
  std::int32_t MaxTranSize = -1;
  char KXCommLibrary[16]{textUnset};
  char LocalName[264]{textUnset};
  std::int32_t AdapterNum = -1;
  std::int32_t NumNames = -1;
  std::int32_t NumSess = -1;
  std::int32_t NumCmds = -1;
};

struct SpxSettings {
  char Library1[16]{textUnset};
  char Library2[16]{textUnset};
  std::int32_t CommsTraceBufferSize = -1;
  std::int32_t MaxTranSize = -1;
  char KXCommLibrary[16]{textUnset};
  std::int32_t Socket = -1;
  std::int32_t ListenerBacklog = -1;
  std::int32_t BoardNum = -1;
  std::int32_t KeepAlive = -1;
};

// Values of TransportConfig::ListenFamily. Names of listeners hold them, too.
constexpr std::int32_t listenOnV4 = 2;
constexpr std::int32_t listenOnV6 = 23;

struct TransportConfig {
  char EyeCatcher[4]{'C', 'C', 'X', 'P'};
  TransportKind TransportType{};
  char QMgrName[48]{};  // "*" when the work area names none
  char ConnectionName[264]{};
  char LocalAddress[48]{};
  std::int32_t AcceptedHandle = -1;  // inbound socket or session, until a conversation takes it over
  std::int32_t ListenSocket = -1;    // made by the first Listen
  std::int32_t ListenFamily = listenOnV4;
  std::int32_t ListenerEvent = -1;  // descriptor; nobody else listens on the address while it is open
  SubPool Pool{};
  SubPool AlternatePool{};
  TcpSettings Tcp;
  Lu62Settings Lu62;
  NetbiosSettings Netbios;
  SpxSettings Spx;
};

}  // namespace kx
