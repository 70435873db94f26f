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

// Where the address certainly means a server: at its own "ftp:" or "http:", or at one behind a directory, as
// a URL that was taken for the name of a file has it.
constexpr std::size_t findServerScheme(std::string_view address) {
  for (std::size_t at = 0;; ++at) {
    const auto rest = address.substr(at);
    if (rest.starts_with("ftp:") || rest.starts_with("http:")) return at;
    at = address.find('/', at);
    if (at == std::string_view::npos) return at;
  }
}

// The address with its user name and password masked: "ftp://***@host/file".
inline std::string withoutUser(std::string_view address) {
  constexpr auto none = std::string_view::npos;
  const auto scheme = address.find("://");
  auto host = scheme == none ? 0 : scheme + 3;
  auto end = address.find('/', host);
  // There a password may hold a slash, and the scheme may have any number.
  if (const auto server = findServerScheme(address); server != none && server <= scheme) {
    host = std::min(address.find_first_not_of('/', address.find(':', server) + 1), address.size());
    end = none;
  }
  const auto user = address.substr(host, end - host).rfind('@');
  if (user == none) return std::string(address);
  return std::string(address.substr(0, host)) + "***" + std::string(address.substr(host + user));
}

}  // namespace kx
