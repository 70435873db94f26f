/*
 * Collects helpers for bytes, text and the system: a checksum and a hash, formatting and hex, XML
 * escaping, error names, file opening and a system description. Most text goes through formatted,
 * which sizes its own buffer. The UTF-8 decoder and the byte reader both shorten the view they are
 * given, which is what moves the escaping loop forward.
 */
#include "lib/twb/src/foundation/text.h"

#include <sys/utsname.h>

#include <array>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstdlib>
#include <new>
#include <span>

namespace kx::twb {
namespace {

std::span<const std::uint8_t> asBytes(const void* bytes, std::size_t count) {
  return {static_cast<const std::uint8_t*>(bytes), count};
}

std::uint8_t takeByte(std::string_view& text) {
  // The text must not be empty; callers check first.
  const auto byte = static_cast<std::uint8_t>(text.front());
  text.remove_prefix(1);
  return byte;
}

// A malformed sequence is taken up to and with the first byte that breaks it.
char32_t takeUtf8(std::string_view& text) {
  constexpr char32_t malformed = 0xFFFD;
  const std::uint8_t lead = takeByte(text);
  if (lead < 0x80) return lead;
  // Continuation bytes cannot lead, and leads above 0xF4 would pass U+10FFFF.
  if (lead < 0xC0 || lead > 0xF4) return malformed;

  // The second byte's range keeps out overlong forms, surrogates and all above U+10FFFF.
  const int following = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  std::uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  std::uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  // Keeps the lead's payload: five, four or three bits for one, two or three following bytes. E2
  // 82 AC starts with 2, grows to 0x82 and ends as 0x20AC.
  char32_t character = lead & (0x3F >> following);
  // The narrowed range holds for the second byte only, so each step resets it.
  for (int count = 0; count < following; ++count, lowest = 0x80, highest = 0xBF) {
    if (text.empty()) return malformed;
    const std::uint8_t byte = takeByte(text);
    if (byte < lowest || byte > highest) return malformed;
    character = character << 6 | (byte & 0x3F);
  }
  // Catches the overlong leads 0xC0 and 0xC1, whose results all lie below 0x80.
  return character < 0x80 ? malformed : character;
}

}  // namespace

std::uint16_t inet_checksum(const void* bytes, std::size_t length) noexcept {
  // Wider words add up to the same once the carries are folded in.
  std::uint64_t sum = 0;
  auto rest = asBytes(bytes, length);
  for (std::uint32_t word; rest.size() >= sizeof word; rest = rest.subspan(sizeof word)) {
    // Copying works at any alignment. The words are read in the machine's byte order, so the
    // result is in that order too and can be stored without a swap.
    std::memcpy(&word, rest.data(), sizeof word);
    sum += word;
  }
  std::uint32_t last = 0;
  // A short tail is padded with zero bytes at its end.
  if (!rest.empty()) std::memcpy(&last, rest.data(), rest.size());
  // One fold can leave a carry, so it repeats: 0x1FFFE becomes 0xFFFF.
  for (sum += last; sum > 0xFFFF;) sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<std::uint16_t>(~sum);
}

std::uint32_t fnv1a_hash(const void* bytes, std::size_t length) noexcept {
  std::uint32_t hash = 2166136261;
  // The product wraps modulo 2^32, as FNV-1a requires. Empty input gives the starting value.
  for (const std::uint8_t byte : asBytes(bytes, length)) hash = (hash ^ byte) * 16777619;
  return hash;
}

// ---- Formatting ----

std::string formatted(const char* format, ...) {
  va_list values;
  va_start(values, format);
  char* text = nullptr;
  const int length = vasprintf(&text, format, values);
  va_end(values);
  // After a failure the pointer is not to be used, so this check precedes taking ownership.
  if (length < 0) throw std::bad_alloc();
  // Frees the buffer even if building the string throws.
  const std::unique_ptr<char, void (*)(void*)> owned(text, std::free);
  return {text, static_cast<std::size_t>(length)};
}

std::string to_hex_string(const void* bytes, std::size_t count) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  for (const std::uint8_t byte : asBytes(bytes, count)) text += {digits[byte >> 4], digits[byte & 15]};
  return text;
}

std::string u64_to_hex(std::uint64_t value) {
  return formatted("%016llx", static_cast<unsigned long long>(value));
}

std::uint64_t hex_to_u64(std::string_view text) noexcept {
  std::uint64_t value = 0;
  const char* const end = text.data() + text.size();
  // Takes exactly 16 digits, without a prefix. Other input gives 0, which cannot be told from
  // sixteen zeros.
  return text.size() == 16 && std::from_chars(text.data(), end, value, 16).ptr == end ? value : 0;
}

std::string dump_buffer(std::string_view title, const void* bytes, std::size_t count, std::size_t longest) {
  constexpr std::size_t bytesInALine = 32;
  const auto titleLine = [&](const char* which) {
    return formatted("\n_______ %.*s: %s Buffer Dump ______\n", static_cast<int>(title.size()), title.data(),
                     which);
  };
  std::string text = titleLine("Start");
  for (std::size_t index = 0; index < count && text.size() < longest; ++index) {
    text += to_hex_string(&asBytes(bytes, count)[index], 1);
    text += (index + 1) % bytesInALine == 0 ? " \n" : " ";
  }
  // The limit covers the title lines as well, so a long dump loses its end line.
  return (text + titleLine("End  ")).substr(0, longest);
}

std::string xml_escape(std::string_view text, bool decodeUtf8) {
  std::string escaped;
  while (!text.empty()) {
    // With decoding, C3 A9 becomes one reference, &#xE9; without it, each byte gets its own.
    switch (const char32_t character = decodeUtf8 ? takeUtf8(text) : takeByte(text)) {
      case '"': escaped += "&quot;"; break;
      case '&': escaped += "&amp;"; break;
      case '\'': escaped += "&apos;"; break;
      case '<': escaped += "&lt;"; break;
      case '>': escaped += "&gt;"; break;
      default:
        if (character >= ' ' && character <= '~')
          escaped += static_cast<char>(character);
        else
          escaped += formatted("&#x%X;", static_cast<unsigned>(character));
    }
  }
  return escaped;
}

std::string errno_name(int error) {
  // The name function is glibc's and gives null for numbers it does not know.
  const char* name = error > 0 ? strerrorname_np(error) : nullptr;
  return name != nullptr ? name : formatted("Unrecognized (%d)", error);
}

// ---- Files and the system ----

File vyr_fopen_utf8(const char* path, const char* mode, int& error) {
  // The added "e" makes glibc open the file close-on-exec, so programs started later do not
  // inherit it.
  File file(std::fopen(path, (std::string(mode) + "e").c_str()));
  error = file != nullptr ? 0 : errno;
  return file;
}

const char* vyr_os_description() {
  // Built once, on the first call, even with several threads. The pointer returned stays valid
  // because the array is static.
  static const auto description = [] {
    utsname system{};
    uname(&system);
    std::array<char, 256> text;
    std::snprintf(text.data(), text.size(), "%s %s %s", system.sysname, system.release, system.machine);
    return text;
  }();
  return description.data();
}

}  // namespace kx::twb
