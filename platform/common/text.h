// Small text operations that the readers of outside text share.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>

namespace kx {

// The text without the characters of `unwanted` at its two ends.
constexpr std::string_view trimmed(std::string_view text, std::string_view unwanted = " \t\r\n") {
  const auto first = text.find_first_not_of(unwanted);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(unwanted) - first + 1);
}

// The text of a fixed field, without the NULs or blanks that fill it up.
constexpr std::string_view fieldText(const char* field, std::size_t size) {
  std::string_view text(field, size);
  text = text.substr(0, text.find('\0'));
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

template <std::size_t size>
constexpr std::string_view fieldText(const char (&field)[size]) {
  return fieldText(field, size);
}

// Fills a fixed field with the text, cut to fit, and blanks.
template <std::size_t size>
constexpr void setField(char (&field)[size], std::string_view text) {
  std::fill(field + text.copy(field, size), field + size, ' ');
}

// The address with its user name and password masked: "ftp://***@host/file".
inline std::string withoutUser(std::string_view address) {
  constexpr auto none = std::string_view::npos;
  const auto scheme = address.find("://");
  auto host = scheme == none ? 0 : scheme + 3;
  auto end = address.find('/', host);
  // Where a server is certainly meant, a password may hold a slash, and the scheme may have any number.
  if (address.starts_with("ftp:") || address.starts_with("http:")) {
    host = std::min(address.find_first_not_of('/', address.find(':') + 1), address.size());
    end = none;
  }
  const auto user = address.substr(host, end - host).rfind('@');
  if (user == none) return std::string(address);
  return std::string(address.substr(0, host)) + "***" + std::string(address.substr(host + user));
}

}  // namespace kx
