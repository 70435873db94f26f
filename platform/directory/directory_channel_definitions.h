// Channel definitions that a directory service keeps, for clients without a channel table file.
#pragma once

#include <cstdint>

namespace kx {

struct rfiLdapCrlEntry;
struct Work;

// The operations of a directory. Only `available` is called before it has answered 0.
struct DirectoryChannelDefinitions {
  std::int32_t (*available)() = nullptr;
  void (*terminate)() = nullptr;  // after a failed open
  std::int32_t (*open)(std::int32_t mode, const char* queueManager, const char* source, void** directory,
                       Work* work) = nullptr;
  void (*close)(void* directory, Work* work) = nullptr;

  // The reads give records as the channel table holds them. The buffer takes the longest record there is; its
  // length goes in, that of the record comes out.

  // These two give the final codes of the channel-definition operations: 0, 0x20809901 no further definition.
  std::int32_t (*readFirst)(void* directory, const char* after, std::uint16_t* length, void* buffer,
                            Work* work) = nullptr;
  std::int32_t (*readNext)(void* directory, std::uint16_t* length, void* buffer, Work* work) = nullptr;

  // These two give the codes of the table file: 0, 1000 not found, 1002 exists.
  std::int32_t (*readByName)(void* directory, const char name[20], std::uint16_t* length, void* buffer,
                             Work* work) = nullptr;
  std::int32_t (*write)(void* directory, const void* record, Work* work) = nullptr;

  // The LDAP servers that keep revocation lists, into a list with room for ten. 0, or a code of its own.
  std::int32_t (*ldapCrlServers)(void* directory, std::int32_t* count, rfiLdapCrlEntry* list,
                                 Work* work) = nullptr;
};

// The directory in use. By default there is none: its `available` answers 1.
const DirectoryChannelDefinitions& directoryChannelDefinitions() noexcept;

// Puts another one in its place, which must outlive its use; null goes back to none.
void useDirectoryChannelDefinitions(const DirectoryChannelDefinitions* directory) noexcept;

}  // namespace kx
