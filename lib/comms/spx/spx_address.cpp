/*
 * Turns the text of an IPX address into its binary fields and back. Parsing starts from the
 * listening address with the default socket and overwrites just the parts that the text gives.
 * Numbers are stored with the high byte first, and the width of a field limits its digits.
 */
#include "lib/comms/spx/spx_address.h"

#include <charconv>
#include <cstdio>
#include <span>

#include "platform/common/text.h"

namespace kx {
namespace {

// Fills the field from its last byte backwards: 0x1B in two bytes becomes 00 1B.
void storeNumber(std::span<std::uint8_t> field, std::uint64_t number) {
  for (auto byte = field.rbegin(); byte != field.rend(); ++byte, number >>= 8)
    *byte = static_cast<std::uint8_t>(number);
}

bool parseNumber(std::string_view digits, std::span<std::uint8_t> field) {
  std::uint64_t number = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number, 16);
  // from_chars stops at the first character that is no digit, so the end is checked too, and no
  // digits at all are an error. Leading zeros count: 00001 is too long for two bytes.
  if (error != std::errc() || end != digits.end() || digits.size() > 2 * field.size()) return false;
  storeNumber(field, number);
  return true;
}

std::string_view withoutPrefix(std::string_view number) {
  return number.starts_with("0x") || number.starts_with("0X") ? number.substr(2) : number;
}

std::string_view before(std::string_view text, char end) {
  // Where the character is not found, find gives npos and the whole text is kept. A missing
  // closing bracket is therefore accepted.
  return text.substr(0, text.find(end));
}

void appendDigits(std::string* text, std::span<const std::uint8_t> field) {
  for (const auto byte : field) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", byte);
    *text += digits;
  }
}

}  // namespace

std::optional<IpxAddress> parseSpxAddress(std::string_view text, std::uint16_t defaultSocket) {
  auto address = spxListeningAddress(defaultSocket);
  if (const auto open = text.find('('); open != std::string_view::npos) {
    const auto socket = trimmed(before(text.substr(open + 1), ')'), " ");
    if (!parseNumber(withoutPrefix(socket), address.Socket)) return std::nullopt;
  }
  // For 10.1B(5E86) this leaves 10.1B, which is then split into network 10 and node 1B.
  auto node = before(before(text, '('), ' ');
  if (const auto dot = node.find('.'); dot != std::string_view::npos) {
    if (!parseNumber(withoutPrefix(node.substr(0, dot)), address.Network)) return std::nullopt;
    node.remove_prefix(dot + 1);
  }
  // An empty node keeps the value from spxListeningAddress.
  if (!node.empty() && !parseNumber(node, address.Node)) return std::nullopt;
  return address;
}

IpxAddress spxListeningAddress(std::uint16_t socket) {
  IpxAddress address;
  storeNumber(address.Socket, socket);
  return address;
}

std::string spxAddressText(const IpxAddress& address) {
  std::string text;
  appendDigits(&text, address.Network);
  text += '.';
  appendDigits(&text, address.Node);
  return text;
}

}  // namespace kx
