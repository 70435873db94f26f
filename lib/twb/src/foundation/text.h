// Checksum, hash and small operations on texts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

namespace kx::twb {

// RFC 1071, to be stored in memory order. Bytes that hold their own checksum give 0.
std::uint16_t inet_checksum(const void* bytes, std::size_t length) noexcept;
// 32 bits.
std::uint32_t fnv1a_hash(const void* bytes, std::size_t length) noexcept;

// ---- Fixed fields ----

// Cuts the text to fit, and terminates it.
inline void copyText(char* field, std::size_t size, std::string_view text) noexcept {
  if (size > 0) field[text.copy(field, size - 1)] = '\0';
}
template <std::size_t size>
void copyText(char (&field)[size], std::string_view text) noexcept {
  copyText(field, size, text);
}

// The text of a caller's field, which may lack its terminator.
template <std::size_t size>
std::string_view textOf(const char (&field)[size]) noexcept {
  return {field, strnlen(field, size - 1)};
}

// ---- Formatting ----

[[gnu::format(printf, 1, 2)]] std::string formatted(const char* format, ...);

// Lower case, two digits a byte.
std::string to_hex_string(const void* bytes, std::size_t count);
std::string u64_to_hex(std::uint64_t value);
// 0 for anything but exactly 16 hexadecimal digits.
std::uint64_t hex_to_u64(std::string_view text) noexcept;
// The bytes in hexadecimal between two title lines, cut to `longest` characters.
std::string dump_buffer(std::string_view title, const void* bytes, std::size_t count, std::size_t longest);

// With decodeUtf8 a character is escaped, U+FFFD for a malformed one; without it each byte.
std::string xml_escape(std::string_view text, bool decodeUtf8);

// "EAGAIN", or "Unrecognized (4711)".
std::string errno_name(int error);

// ---- Files and the system ----

struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

// Null with the errno value, else the error is 0. The descriptor closes on exec.
File vyr_fopen_utf8(const char* path, const char* mode, int& error);

// System name, release and machine, found once.
const char* vyr_os_description();

}  // namespace kx::twb
