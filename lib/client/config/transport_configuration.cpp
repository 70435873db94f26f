#include <kxclient/kxi.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <new>

#include "lib/client/config/configuration.h"
#include "lib/client/config/stanza_cache.h"
#include "lib/client/config/stanza_search.h"
#include "lib/client/config/stanza_settings.h"
#include "platform/channel/console_trace.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionReadTransportConfig = 1102;

constexpr ResultCode unknownTransport = resultCode(0x20009223);
constexpr ResultCode noNetbiosName = resultCode(0x20009227);

constexpr std::int32_t smallestTransmission = 4000;

constinit StanzaCache<TcpSettings> tcpCache;

// Used by every channel that has none of its own.
constinit std::atomic<const char*> processLocalAddress{nullptr};

void keepLocalAddress(std::string_view address) {
  processLocalAddress = keepText(address.substr(0, sizeof TransportConfig::LocalAddress));
}

// ---- TCP ----

std::int32_t ipVersionIn(std::string_view value) {
  return value == "KXIPADDR_IPV6" ? 1 : 0;
}

// The mode that stands before the number, or 0.
char takeTimeoutMode(std::string_view* value) {
  if (value->empty() || std::string_view("xX+").find(value->front()) == std::string_view::npos) return 0;
  const char mode = value->front();
  value->remove_prefix(1);
  return mode;
}

Setting storeReceiveTimeout(const SettingLine& line) {
  TcpSettings& tcp = line.context.transport->Tcp;
  std::string_view value = line.value;
  tcp.BlockingReceive.prefix = takeTimeoutMode(&value);
  cprParseNumber(&tcp.BlockingReceive.seconds, value);
  return Setting::stored;
}

Setting storeLookupOnError(const SettingLine& line) {
  return isClient(line.context) ? bitOff<&TcpSettings::Flags, tcpLookupOnError, 'n'>(line) : Setting::stored;
}

constexpr SettingKey tcpKeys[] = {
    {"Library1", shortText<&TcpSettings::Library1>},
    {"CommsTraceBufferSize", number<&TcpSettings::CommsTraceBufferSize>},
    {"KXCommLibrary", shortText<&TcpSettings::KXCommLibrary>},
    {"Port", number<&TcpSettings::Port>},
    {"ListenerBacklog", number<&TcpSettings::ListenerBacklog>},
    {"MaxTranSize", number<&TcpSettings::MaxTranSize>},
    {"KeepAlive", switchOn<&TcpSettings::KeepAlive>},
    {"Blocking", yesOrNo<&TcpSettings::Blocking>},
    {"RcvTimeOut", yesOrNo<&TcpSettings::ReadsExpire>},
    {"StrPort", number<&TcpSettings::StrPort>},
    {"EndPort", number<&TcpSettings::EndPort>},
    {"SndBuffSize", number<&TcpSettings::SndBuffSize>},
    {"RcvBuffSize", number<&TcpSettings::RcvBuffSize>},
    {"RcvSndBuffSize", number<&TcpSettings::RcvSndBuffSize>},
    {"RcvRcvBuffSize", number<&TcpSettings::RcvRcvBuffSize>},
    {"ClntSndBuffSize", number<&TcpSettings::ClntSndBuffSize>},
    {"ClntRcvBuffSize", number<&TcpSettings::ClntRcvBuffSize>},
    {"SvrSndBuffSize", number<&TcpSettings::SvrSndBuffSize>},
    {"SvrRcvBuffSize", number<&TcpSettings::SvrRcvBuffSize>},
    {"Connect_Timeout", number<&TcpSettings::Connect_Timeout>},
    {"ListenerExclusive", bitOn<&TcpSettings::Flags, tcpListenerExclusive, 'y'>},
    {"DNSLookupOnError", storeLookupOnError},

    {"IPAddressVersion",
     [](auto& line) {
       line.context.transport->Tcp.IPAddressVersion = ipVersionIn(line.value);
       return Setting::stored;
     },
     clientOnly},
    {"BlockingReceiveTimeout", storeReceiveTimeout, clientOnly},
    {"MinBlockingReceiveTimeout", number<&BlockingReceiveSettings::least>, clientOnly},
    {"Linger", bitOn<&TcpSettings::OptionFlags, tcpLinger, 'y'>, clientOnly},
    {"PeekCheck", bitOn<&TcpSettings::OptionFlags, tcpPeekCheck, 'y'>, clientOnly},
    {"LocalAddress",
     [](auto& line) {
       keepLocalAddress(line.value);
       return Setting::stored;
     },
     clientOnly},
};

void setTcpStartValues(const cprBrowseContext& context) {
  TcpSettings& tcp = context.transport->Tcp;
  tcp.KeepAlive = 0;
  tcp.Blocking = 0;
  tcp.ReadsExpire = 1;
  tcp.OptionFlags = 0;
  tcp.Flags = isClient(context) ? tcpLookupOnError : 0;
}

void defaultNumber(std::int32_t* field, std::int32_t value) {
  if (*field == -1) *field = value;
}

void defaultTransmission(std::int32_t* field, std::int32_t value) {
  defaultNumber(field, value);
  *field = std::max(*field, smallestTransmission);
}

void applyTcpDefaults(TcpSettings* tcp) {
  cprCopyString(tcp->Library1, "wsock32");
  defaultTransmission(&tcp->MaxTranSize, 32756);
  defaultNumber(&tcp->SndBuffSize, tcp->MaxTranSize);
  defaultNumber(&tcp->RcvBuffSize, 2048);
  defaultNumber(&tcp->StrPort, 0);
  defaultNumber(&tcp->EndPort, 0);
  defaultNumber(&tcp->Connect_Timeout, 0);
  defaultNumber(&tcp->ListenerBacklog, 100);
}

std::uint32_t socketOptionsIn(std::string_view value) {
  const auto names = [&](std::string_view word) { return value.find(word) != std::string_view::npos; };
  std::uint32_t options = 0;
  if (names("nokeepalive")) {
    options |= tcpNoKeepAlive;
  } else if (names("keepalive")) {
    options |= tcpKeepAlive;
  }
  if (names("linger")) options |= tcpLinger;
  if (names("peekcheck")) options |= tcpPeekCheck;
  return options;
}

// Wins over the file.
void applyTcpEnvironment(TcpSettings* tcp) {
  if (const auto value = environmentText("KXIPADDRV")) tcp->IPAddressVersion = ipVersionIn(*value);
  defaultNumber(&tcp->IPAddressVersion, 0);
  if (const auto value = environmentText("KX_LCLADDR")) keepLocalAddress(*value);
  if (const auto value = environmentText("KXRCVBLKTO")) {
    std::string_view number = *value;
    tcp->BlockingReceive.prefix = takeTimeoutMode(&number);
    tcp->BlockingReceive.seconds = leadingNumber(number);
  }
  if (const auto value = environmentText("KXRCVBLKMIN")) {
    tcp->BlockingReceive.least = leadingNumber(*value);
  }
  if (const auto value = environmentText("KX_COMM")) tcp->OptionFlags = socketOptionsIn(*value);
}

// ---- LU 6.2 ----

constexpr SettingKey lu62Keys[] = {
    {"Library1", shortText<&Lu62Settings::Library1>},
    {"Library2", shortText<&Lu62Settings::Library2>},
    {"CommsTraceBufferSize", number<&Lu62Settings::CommsTraceBufferSize>},
    {"MaxTranSize", number<&Lu62Settings::MaxTranSize>},
    {"KXCommLibrary", shortText<&Lu62Settings::KXCommLibrary>},
    {"TPName", paddedText<&Lu62Settings::TpName>},
    {"LocalLU", paddedText<&Lu62Settings::LocalLU>},
};

void applyLu62Defaults(Lu62Settings* lu62) {
  defaultTransmission(&lu62->MaxTranSize, 32762);
  cprCopyString(lu62->Library1, "wcpic32");
}

// ---- NetBIOS ----

constexpr SettingKey netbiosKeys[] = {
    {"Library1", shortText<&NetbiosSettings::Library1>},
    {"CommsTraceBufferSize", number<&NetbiosSettings::CommsTraceBufferSize>},
    {"MaxTranSize", number<&NetbiosSettings::MaxTranSize>},
    {"KXCommLibrary", shortText<&NetbiosSettings::KXCommLibrary>},
    {"LocalName", paddedText<&NetbiosSettings::LocalName>},
    {"AdapterNum", number<&NetbiosSettings::AdapterNum>},
    {"NumNames", number<&NetbiosSettings::NumNames>},
    {"NumSess", number<&NetbiosSettings::NumSess>},
    {"NumCmds", number<&NetbiosSettings::NumCmds>},
};

void applyNetbiosDefaults(NetbiosSettings* netbios, RERR* error) {
  if (netbios->LocalName[0] == textUnset) rrxError2(error, noNetbiosName, {.text = {"NETBIOS"}});
  defaultNumber(&netbios->AdapterNum, 0);
  defaultNumber(&netbios->NumNames, 1);
  defaultNumber(&netbios->NumSess, 3);
  defaultNumber(&netbios->NumCmds, 3);
  defaultTransmission(&netbios->MaxTranSize, 65518);
  cprCopyString(netbios->Library1, "netapi32");
}

// ---- SPX ----

// Written in hexadecimal, with "0x" or without.
Setting storeSpxSocket(const SettingLine& line) {
  std::string_view digits = line.value;
  if (digits.starts_with("0x") || digits.starts_with("0X")) digits.remove_prefix(2);
  std::uint16_t socket = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), socket, 16);
  std::int32_t& field = line.context.transport->Spx.Socket;
  if (field == -1 && error == std::errc() && end == digits.end()) field = socket;
  return Setting::stored;
}

constexpr SettingKey spxKeys[] = {
    {"Library1", shortText<&SpxSettings::Library1>},
    {"Library2", shortText<&SpxSettings::Library2>},
    {"CommsTraceBufferSize", number<&SpxSettings::CommsTraceBufferSize>},
    {"MaxTranSize", number<&SpxSettings::MaxTranSize>},
    {"KXCommLibrary", shortText<&SpxSettings::KXCommLibrary>},
    {"Socket", storeSpxSocket},
    {"BoardNum", number<&SpxSettings::BoardNum>},
    {"KeepAlive", switchOn<&SpxSettings::KeepAlive>},
};

void applySpxDefaults(SpxSettings* spx) {
  defaultNumber(&spx->Socket, 0x5E86);
  defaultNumber(&spx->ListenerBacklog, 5);
  defaultNumber(&spx->BoardNum, 0);
  defaultNumber(&spx->KeepAlive, 0);
  defaultTransmission(&spx->MaxTranSize, 65534);
  cprCopyString(spx->Library1, "wsock32");
}

// ---- The stanza of a transport ----

template <const auto& keys>
int storeTransportSettings(void* context, void*, Stanza& stanza) {
  return cprStoreSettings(*static_cast<cprBrowseContext*>(context), stanza, keys);
}

// Offered every stanza of the file, since this one has two names.
int cprLu62Handler(void* context, void* reserved, Stanza& stanza) {
  if (!xcsCompareKeyStrings(stanza.name, "LU6.2") && !xcsCompareKeyStrings(stanza.name, "LU62")) {
    return stanzaNext;
  }
  return storeTransportSettings<lu62Keys>(context, reserved, stanza);
}

ResultCode browse(cprBrowseContext& context, const char* title, const char* stanzaName,
                  StanzaHandler handler) {
  traceWithEcho(context.work, consoleConfiguration, "QM.INI %s:", title);
  const char* const qmName = context.transport->QMgrName;
  const ResultCode result =
      cprBrowseStanza(context.work, qmName, context.error, &context.fileName, stanzaName, handler, &context);
  if (result == rcOk) return rcOk;
  if (result == rcNoSuchStanza || (result == rcNoSuchFile && *qmName == '*')) {
    xtr_parms("QM.INI stanza not found");
    return rcOk;
  }
  return context.error->Code == 0 ? rrxError2(context.error, result) : result;
}

ResultCode readTcp(cprBrowseContext& context) {
  TcpSettings& tcp = context.transport->Tcp;
  if (tcpCache.take(&tcp)) return rcOk;
  setTcpStartValues(context);
  const ResultCode result = browse(context, "TCP", "TCP", storeTransportSettings<tcpKeys>);
  if (result != rcOk) return result;
  applyTcpDefaults(&tcp);
  applyTcpEnvironment(&tcp);
  tcpCache.fill(tcp);
  return rcOk;
}

ResultCode readLu62(cprBrowseContext& context) {
  const ResultCode result = browse(context, "LU62", nullptr, cprLu62Handler);
  if (result == rcOk) applyLu62Defaults(&context.transport->Lu62);
  return result;
}

ResultCode readNetbios(cprBrowseContext& context) {
  NetbiosSettings& netbios = context.transport->Netbios;
  if (const auto name = environmentText("KXNAME")) cprCopyPadded(netbios.LocalName, *name);
  const ResultCode result = browse(context, "NETBIOS", "NETBIOS", storeTransportSettings<netbiosKeys>);
  if (result == rcOk) applyNetbiosDefaults(&netbios, context.error);
  return result;
}

ResultCode readSpx(cprBrowseContext& context) {
  const ResultCode result = browse(context, "SPX", "SPX", storeTransportSettings<spxKeys>);
  if (result == rcOk) applySpxDefaults(&context.transport->Spx);
  return result;
}

ResultCode readTransport(cprBrowseContext& context) {
  switch (context.transport->TransportType) {
    case transportTcp: return readTcp(context);
    case transportLu62: return readLu62(context);
    case transportNetbios: return readNetbios(context);
    case transportSpx: return readSpx(context);
  }
  return rrxError2(context.error, unknownTransport);
}

void settleLocalAddress(TransportConfig* config) {
  auto& address = config->LocalAddress;
  if (address[0] != textUnset && address[0] != ' ' && address[0] != '\0') return;
  std::ranges::fill(address, '\0');
  const char* const shared = processLocalAddress;
  if (shared != nullptr) std::string_view(shared).copy(address, sizeof address);
}

void traceTransportConfig(const TransportConfig& config) {
  if (!traceIsOn()) return;
  TransportConfig shown = config;
  std::ranges::fill(shown.Lu62.UserIdentifier, '*');
  std::ranges::fill(shown.Lu62.Password, '*');
  xtr_FNC_data(componentClient, functionReadTransportConfig, "Transport Parameter Block", &shown,
               sizeof shown);
}

}  // namespace

std::int32_t cprReadTransportConfig(Work* work, TransportConfig* config, RERR* error) {
  FunctionTrace trace(componentClient, functionReadTransportConfig);
  ResultCode result;
  try {
    cprBrowseContext context{.work = work, .error = error, .transport = config};
    result = readTransport(context);
  } catch (const std::bad_alloc&) {
    result = rrxError2(error, channelNoStorage);
  }
  if (result == rcOk) result = error->Code;
  if (result == rcOk) settleLocalAddress(config);
  traceTransportConfig(*config);
  trace.result(result);
  return result;
}

}  // namespace kx
