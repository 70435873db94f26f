#include "lib/comms/tcp/address_texts.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/common/text.h"

namespace kx {
namespace {

constexpr std::int32_t highestPort = 65535;

// The number that the text begins with, 0 when it begins with none.
std::int32_t leadingNumber(std::string_view text) {
  const auto value = std::strtol(std::string(text).c_str(), nullptr, 10);
  return static_cast<std::int32_t>(std::clamp<long>(value, INT32_MIN, INT32_MAX));
}

// Cuts the text at the first such character and gives what followed it.
std::optional<std::string_view> cutAt(std::string_view* text, char end) {
  const auto place = text->find(end);
  if (place == std::string_view::npos) return std::nullopt;
  const auto rest = text->substr(place + 1);
  *text = text->substr(0, place);
  return rest;
}

std::string_view upToTerminator(std::string_view text) {
  return text.substr(0, text.find('\0'));
}

}  // namespace

PartnerEndpoint parseConnectionName(std::string_view text) {
  PartnerEndpoint partner;
  const auto whole = fieldText(text.data(), text.size());
  auto host = whole;
  const auto port = cutAt(&host, '(');
  const bool cutBefore = host.find_first_of(" %") != std::string_view::npos;
  cutAt(&host, ' ');
  cutAt(&host, '%');
  partner.host = host;
  partner.shown = cutBefore ? host : whole;
  if (port) partner.port = leadingNumber(*port);
  return partner;
}

LocalEndpoint parseLocalEndpoint(std::string_view element) {
  LocalEndpoint local;
  auto address = element;
  if (auto ports = cutAt(&address, '(')) {
    const auto high = cutAt(&*ports, ',');
    local.ports = {leadingNumber(*ports), high ? leadingNumber(*high) : 0};
  }
  cutAt(&address, ' ');
  if (const auto scope = cutAt(&address, '%'))
    local.scope = static_cast<std::uint32_t>(leadingNumber(*scope));
  local.address = address;
  return local;
}

std::vector<std::string_view> splitLocalAddresses(std::string_view list) {
  std::vector<std::string_view> elements;
  list = upToTerminator(list);
  int depth = 0;
  std::size_t start = 0;
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (list[i] == '(') ++depth;
    if (list[i] == ')') --depth;
    if (list[i] != ',' || depth != 0) continue;
    elements.push_back(list.substr(start, i - start));
    start = std::min(list.find_first_not_of(' ', i + 1), list.size());
  }
  elements.push_back(list.substr(start));
  return elements;
}

PortRange normalised(PortRange range) {
  auto [low, high] = range;
  low = std::clamp(low, 0, highestPort);
  high = std::clamp(high, 0, highestPort);
  if (low > high) std::swap(low, high);
  if (low == 0) low = high;
  return {low, high};
}

std::string rangeText(const LocalEndpoint& local) {
  const auto low = std::to_string(local.ports.low);
  if (local.ports.low != local.ports.high)
    return local.address + "(" + low + "," + std::to_string(local.ports.high) + ")";
  return local.address.empty() ? low : local.address + "(" + low + ")";
}

}  // namespace kx
