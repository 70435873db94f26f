#include "lib/client/channels/server_connection.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/client/channels/channel_table.h"
#include "lib/client/config/setting_values.h"
#include "lib/client/records/transport_config.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/stanza_file.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionParseServerConnection = 1113;

constexpr ResultCode incompleteValue = resultCode(0x20009566);
constexpr ResultCode unknownTransportName = resultCode(0x20009221);

constexpr struct {
  std::string_view name;
  TransportKind type;
} transports[] = {
    {"TCP", transportTcp}, {"NETBIOS", transportNetbios}, {"LU62", transportLu62}, {"SPX", transportSpx}};

// An empty value is none.
std::optional<std::string> serverConnection(const Work* work) {
  xtr_parms("Looking for ServerConnectionParms / KXSERVER value");
  if (auto value = environmentText("KXSERVER"); value && !value->empty()) {
    xtr_parms("Using KXSERVER value of %s", value->c_str());
    return value;
  }
  const char* const configured = work->Configuration.ServerConnectionParms;
  if (configured == nullptr || *configured == '\0') return std::nullopt;
  xtr_parms("Using ServerConnectionParms value of %s", configured);
  return configured;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  for (;;) {
    const auto end = text.find(separator);
    parts.push_back(text.substr(0, end));
    if (end == std::string_view::npos) return parts;
    text.remove_prefix(end + 1);
  }
}

std::optional<TransportKind> transportNamed(std::string_view name) {
  for (const auto& transport : transports) {
    if (xcsCompareKeyStrings(transport.name, name)) return transport.type;
  }
  return std::nullopt;
}

// What may follow the address of an LU 6.2 partner: "/mode/program" and "/*" to send the user identifier.
bool setLu62Fields(const std::vector<std::string_view>& parts, KXCD* cd) {
  if (parts.size() == 3 || (parts.size() == 4 && parts[3].empty())) return true;
  if (parts.size() == 4) return false;
  setField(cd->ModeName, parts[3]);
  setField(cd->TpName, parts[4]);
  if (parts.size() == 5) return true;
  setField(cd->UserIdentifier, "*");
  return parts[5].starts_with('*');
}

ChannelDefinition baseDefinition(const Work* work) {
  ChannelDefinition definition = defaultChannelDefinition();
  KXCD& cd = definition.Cd;
  cd.ChannelType = KXCHT_CLIENT_CONNECTION;
  cd.QMgrName[0] = '*';  // serves any queue manager
  cd.HeartbeatInterval = 1;
  cd.MaxMsgLength = 104857600;
  cd.DefReconnect = defaultReconnectOf(work);
  return definition;
}

}  // namespace

bool isServerConnectionGiven(const Work* work) {
  return serverConnection(work).has_value();
}

ResultCode rcdParseServerConnParms(Work* work, std::int32_t index,
                                   std::unique_ptr<ChannelDefinition>* definition) {
  FunctionTrace trace(componentClient, functionParseServerConnection);
  definition->reset();
  const auto value = serverConnection(work);
  if (!value) return trace.result(noFurtherDefinition);
  const auto incomplete = [&] {
    return trace.result(rrxError2(&work->Error, incompleteValue, {.text = {*value}}));
  };

  const auto parts = split(*value, '/');
  if (parts.size() < 3) return incomplete();
  const auto transport = transportNamed(parts[1]);
  if (!transport) return trace.result(rrxError2(&work->Error, unknownTransportName, {.text = {parts[1]}}));
  const auto addresses = split(parts[2], ',');
  if (static_cast<std::size_t>(index) >= addresses.size()) return trace.result(noFurtherDefinition);
  const std::string_view address = addresses[index];

  auto result = std::make_unique<ChannelDefinition>(baseDefinition(work));
  KXCD& cd = result->Cd;
  if (address.size() > sizeof cd.ConnectionName) return incomplete();
  setField(cd.ChannelName, parts[0]);
  setField(cd.ConnectionName, address);
  cd.TransportType = *transport;
  if (*transport == transportLu62 && !setLu62Fields(parts, &cd)) return incomplete();
  *definition = std::move(result);
  return rcOk;
}

}  // namespace kx
