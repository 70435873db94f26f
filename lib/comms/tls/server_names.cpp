#include "lib/comms/tls/server_names.h"

#include <charconv>

#include "lib/comms/tls/tls_reports.h"

namespace kx {
namespace {

constexpr std::string_view suffix = ".kxchan.invalid";
constexpr std::size_t longestChannel = 20, escapeLength = 3;

bool isDigit(char character) {
  return character >= '0' && character <= '9';
}

std::optional<char> escapeAt(std::string_view text) {
  unsigned char byte = 0;
  if (text.size() < escapeLength || text[2] != '-' ||
      std::from_chars(text.data(), &text[2], byte, 16).ptr != &text[2])
    return {};
  return static_cast<char>(byte);
}

// 0, or the number of the rule that the name breaks.
int checkSuffix(std::string_view name) {
  const auto point = name.find('.');
  if (point == std::string_view::npos) return 1;
  if (name.size() - point < suffix.size()) return 2;
  return name.substr(point).starts_with(suffix) ? 0 : 3;
}

std::string decode(const Work* work, std::string_view text) {
  std::string channel;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const char character = text[at];
    if (const auto byte = escapeAt(text.substr(at))) {
      channel += *byte;
      at += escapeLength - 1;
    } else if (character >= 'a' && character <= 'z') {
      channel += static_cast<char>(character - 'a' + 'A');
    } else if (isDigit(character)) {
      channel += character;
    } else {
      traceWithEcho(work, consoleTls, "CHL2SNI: Bad char @ %zu %2.2x length %zu", at,
                    static_cast<unsigned char>(character), text.size());
      return {};
    }
  }
  return channel.size() <= longestChannel ? channel : "";
}

}  // namespace

std::string serverNameOf(std::string_view channel) {
  constexpr char digits[] = "0123456789abcdef";
  std::string name;
  for (const char character : channel.substr(0, longestChannel)) {
    const auto byte = static_cast<unsigned char>(character);
    if (character == ' ' || character == '\0') break;
    if (character >= 'A' && character <= 'Z')
      name += static_cast<char>(character - 'A' + 'a');
    else if (isDigit(character))
      name += character;
    else
      name += {digits[byte >> 4], digits[byte & 0xF], '-'};
  }
  return name.append(suffix);
}

std::optional<std::string> channelOfServerName(const Work* work, std::string_view name) {
  if (name.ends_with('\0')) name.remove_suffix(1);
  traceWithEcho(work, consoleTls, "SNI name from handshake '%s' length %zu",
                name.empty() ? "<NULL>" : std::string(name).c_str(), name.size());
  if (name.size() < suffix.size()) return {};
  if (name.size() == suffix.size() || name.size() > longestChannel * escapeLength + suffix.size()) {
    traceWithEcho(work, consoleTls, "CHL2SNI: Bad pSNIName %p length %zu", address(name.data()), name.size());
    return "";
  }
  if (const int rule = checkSuffix(name); rule != 0) {
    traceWithEcho(work, consoleTls, "CHL2SNI: Bad suffix %p pSNIName %p length %zu rule %d",
                  address(name.data() + std::min(name.find('.'), name.size())), address(name.data()),
                  name.size(), rule);
    return "";
  }
  return decode(work, name.substr(0, name.size() - suffix.size()));
}

}  // namespace kx
