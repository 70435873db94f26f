// A channel definition as the client works with it. The stored form has its own reader and writer.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/common/result_codes.h"

namespace kx {

struct Work;

constexpr std::size_t longUserIdLength = 64;
constexpr std::int32_t longestTlsPeerName = 1024;

struct ChannelExit {
  std::string Name;  // "library(entry)"
  std::string UserData;

  bool operator==(const ChannelExit&) const = default;
};

struct ChannelExits {
  std::vector<ChannelExit> Message;
  std::vector<ChannelExit> Send;
  std::vector<ChannelExit> Receive;

  bool operator==(const ChannelExits&) const = default;
};

// A definition leaves no password behind in memory that others get.
void wipePasswords(KXCD* cd);

// The public structure is always of the newest version. Its pointers are null and its single-exit fields
// empty: the exits and the texts stand in the members behind it, which a copy of the definition copies, too.
// The structure's counts and lengths are those of the members.
struct ChannelDefinition {
  KXCD Cd;
  ChannelExits Exits{};
  std::string TlsPeerName{};
  std::string LongMCAUserId{};
  std::string LongRemoteUserId{};

  // The rest of a stored record.
  std::int32_t Reserved = 0;
  std::int32_t ExtensionFlags = 0;
  std::uint32_t AlterationTime = 0;  // seconds since 1970-01-01

  ~ChannelDefinition() { wipePasswords(&Cd); }
};

constexpr bool isReceivingEnd(const KXCD& cd) {
  return cd.ChannelType == KXCHT_RECEIVER || cd.ChannelType == KXCHT_REQUESTER ||
         cd.ChannelType == KXCHT_CLUSTER_RECEIVER;
}

// The interface's default values at the newest version.
ChannelDefinition defaultChannelDefinition();

// Brings the fields of the public structure that stand for the members in line with them.
void settleOwnedFields(ChannelDefinition* definition);

// The value of DefReconnect for definitions that are too old to have one: the configuration's.
std::int32_t defaultReconnectOf(const Work* work);

// A checked copy of what an application or an exit gives, of any version, with all that it leads to. 0, or
// what rcdCheckChannelDef answers.
std::int32_t copyChannelDefinition(Work* work, const KXCD& given, std::unique_ptr<ChannelDefinition>* copy);

// Pads the texts of a definition of the newest version with blanks and checks its fields. 0, or 0x20009498
// with the first wrong field and its value in the error block.
std::int32_t rcdCheckChannelDef(Work* work, KXCD* definition);

constexpr ResultCode wrongDefinitionField = resultCode(0x20009498);
// Makes the field the pending error: wrongDefinitionField.
ResultCode reportWrongField(Work* work, std::string_view field, std::string_view value);

// True when both lead to the same channel in the same way, wherever their texts lie.
bool sameChannelDefinition(const ChannelDefinition& left, const ChannelDefinition& right);

// Into the trace, without the passwords and user identifiers.
void traceChannelDefinition(const char* title, const KXCD& definition);

}  // namespace kx
