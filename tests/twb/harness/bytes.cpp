/*
 * Converts network addresses between text and their raw bytes, and turns hexadecimal text into the
 * bytes it spells.
 */
#include "tests/twb/harness/bytes.h"

#include <arpa/inet.h>

namespace harness {

Bytes addressBytes(const std::string& text) {
  char bytes[16];
  if (inet_pton(AF_INET, text.c_str(), bytes) == 1) return Bytes(bytes, 4);
  if (inet_pton(AF_INET6, text.c_str(), bytes) == 1) return Bytes(bytes, 16);
  throw Malformed("\"" + text + "\" is no address");
}

std::string addressText(std::string_view bytes) {
  // inet_ntop takes no length for its input and reads what the family needs, so the size is
  // checked before the pointer is handed over.
  if (bytes.size() != 4 && bytes.size() != 16) throw Malformed("an address has 4 or 16 bytes");
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(bytes.size() == 4 ? AF_INET : AF_INET6, bytes.data(), text, sizeof text);
}

Bytes fromHex(std::string_view digits) {
  Bytes bytes;
  for (Reader text(digits); !text.rest().empty();) {
    if (text.rest().front() == ' ') {
      text.take(1);
    } else {
      bytes += u8(std::stoi(text.bytes(2), nullptr, 16));
    }
  }
  return bytes;
}

}  // namespace harness
