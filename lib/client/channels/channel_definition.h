// A channel definition as the client works with it. The stored form has its own reader and writer.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string>
#include <vector>

namespace kx {

struct ChannelExit {
  std::string Name;  // "library(entry)"
  std::string UserData;
};

struct ChannelExits {
  std::vector<ChannelExit> Message;
  std::vector<ChannelExit> Send;
  std::vector<ChannelExit> Receive;
};

// The public structure is always of the newest version. Its pointers are null: the exits and the texts that
// they would lead to stand in the members behind it, which a copy of the definition copies, too.
struct ChannelDefinition {
  KXCD Cd;
  ChannelExits Exits;
  std::string TlsPeerName;
  std::string LongMCAUserId;
  std::string LongRemoteUserId;

  // The rest of a stored record.
  std::int32_t Reserved = 0;
  std::int32_t ExtensionFlags = 0;
  char ExtensionName[48]{};
  std::uint32_t AlterationTime = 0;  // seconds since 1970-01-01
};

}  // namespace kx
