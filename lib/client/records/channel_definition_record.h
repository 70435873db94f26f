// A channel definition as the client works with it. The stored form has its own reader and writer.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "platform/common/text.h"

namespace kx {

constexpr std::size_t longUserIdLength = 64;
constexpr std::int32_t longestTlsPeerName = 1024;
constexpr std::int32_t extensionNamesCluster = 0x1;  // bit of ChannelDefinition::ExtensionFlags

struct ChannelExit {
  std::string Name;  // "library(entry)"
  std::string UserData;

  bool operator==(const ChannelExit&) const = default;
};

struct ChannelExits {
  std::vector<ChannelExit> Message;
  std::vector<ChannelExit> Send;
  std::vector<ChannelExit> Receive;

  // User data behind that of the last exit. It waits in the table for an exit; connects ignore it.
  std::vector<std::string> SpareMessageData{};
  std::vector<std::string> SpareSendData{};
  std::vector<std::string> SpareReceiveData{};

  bool operator==(const ChannelExits&) const = default;
};

// A definition leaves no password behind in memory that others get.
inline void wipePasswords(KXCD* cd) {
  explicit_bzero(cd->Password, sizeof cd->Password);
  explicit_bzero(cd->RemotePassword, sizeof cd->RemotePassword);
}

// The public structure is always of the newest version. Its pointers are null and its single-exit fields
// empty: the exits and the texts stand in the members behind it, which a copy of the definition copies, too.
// The structure's counts and lengths are those of the members.
struct ChannelDefinition {
  KXCD Cd;
  ChannelExits Exits{};
  std::string TlsPeerName{};  // the filter before the handshake, the partner's name after it
  std::string LongMCAUserId{};
  std::string LongRemoteUserId{};
  std::string Clusters{};  // names of 48 characters each, once a session has looked for them

  // The rest of a stored record.
  std::int32_t Reserved = 0;
  std::int32_t ExtensionFlags = 0;
  std::string ExtensionName{};       // of a cluster, or of a namelist of clusters
  std::uint32_t AlterationTime = 0;  // seconds since 1970-01-01

  ~ChannelDefinition() { wipePasswords(&Cd); }
};

// Such a channel runs under TLS or not at all, also when no CipherSpec has the name.
constexpr bool namesCipherSpec(const KXCD& cd) {
  return !fieldText(cd.SSLCipherSpec).empty();
}

constexpr bool isReceivingEnd(const KXCD& cd) {
  return cd.ChannelType == KXCHT_RECEIVER || cd.ChannelType == KXCHT_REQUESTER ||
         cd.ChannelType == KXCHT_CLUSTER_RECEIVER;
}

}  // namespace kx
