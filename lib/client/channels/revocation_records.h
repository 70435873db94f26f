// Where the revocation of certificates is looked up: two special records of the channel table.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "lib/client/channels/table_file.h"

namespace kx {

constexpr std::int32_t tableListTooSmall = 1007;  // the caller's list has no room for all entries

// Texts are padded with NULs and have no terminator when they fill their field.
struct rfiLdapCrlEntry {
  char ConnectionName[264];
  std::int32_t AuthInfoType;
  char LdapUserName[1024];
  char LdapPassword[32];
};

using OcspUrl = std::array<char, 256>;

struct RevocationNotes {
  char Description[64];             // padded with blanks
  std::int64_t AlterationTime = 0;  // microseconds since 1970-01-01
};

// A table without the record has no entries. The notes are optional.
std::int32_t rfiGetCRLData(rfiFILE* file, std::span<rfiLdapCrlEntry> entries, std::size_t* count,
                           RevocationNotes* notes = nullptr);
std::int32_t rfiGetOCSPData(rfiFILE* file, std::span<OcspUrl> urls, std::size_t* count,
                            RevocationNotes* notes = nullptr);

// Replaces the record; no entries remove it. The description has 64 characters or is none.
std::int32_t rfiPutCRLData(rfiFILE* file, std::span<const rfiLdapCrlEntry> entries, const char* description);
// A URL ends at its first blank.
std::int32_t rfiPutOCSPData(rfiFILE* file, std::span<const OcspUrl> urls, const char* description);

}  // namespace kx
