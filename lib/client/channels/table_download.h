// Channel tables that a URL names, fetched through libcurl, which is loaded at the first need.
#pragma once

#include <cstdint>
#include <string>

namespace kx {

struct rfiFILE;

std::int32_t fetchTable(const std::string& url, std::int32_t warnInterval, bool quiet, rfiFILE* file);

// When the table at the URL was changed last, in seconds since 1970-01-01: -1 when the server does not say, 0
// when it cannot be asked. Works once a table was fetched.
std::int64_t rfiGetUrlFileTime(const std::string& url);

}  // namespace kx
