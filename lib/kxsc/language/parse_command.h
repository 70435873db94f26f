// The text of one command becomes a command message.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// Why a parse fails: numbers of catalogue messages.
constexpr std::uint32_t parseSyntaxError = 0x8405;
constexpr std::uint32_t parseTooMuch = 0x8410;
constexpr std::uint32_t parseGivenTwice = 0x8411;
constexpr std::uint32_t parseOutOfRange = 0x8412;
constexpr std::uint32_t parseWrongLength = 0x8413;
constexpr std::uint32_t parseNoTransmissionQueue = 0x8421;
constexpr std::uint32_t parseBlankName = 0x8424;
constexpr std::uint32_t parseTypeGivenTwice = 0x8428;
constexpr std::uint32_t parseWrongConnectionId = 0x8460;
constexpr std::uint32_t parseWrongHexadecimal = 0x8467;
constexpr std::uint32_t parseTooManyItems = 0x8554;
constexpr std::uint32_t parseItemTooLong = 0x8555;
constexpr std::uint32_t parseWrongFilter = 0x8569;
constexpr std::uint32_t parseStorageDamaged = 0x20008101;
constexpr std::uint32_t parseNoStorage = 0x20008103;
constexpr std::uint32_t parseNoProfile = 0x20008868;
constexpr std::uint32_t parseNoObjectType = 0x20008889;

enum VerbCode : std::uint32_t {
  verbNone,
  verbDelete,
  verbDefine,
  verbAlter,
  verbClear,
  verbPing,
  verbStart,
  verbReset,
  verbStop,
  verbDisplay,
  verbResolve,
  verbResume,
  verbSuspend,
  verbRefresh,
  verbSet,
  verbPurge,
  verbEnd,
};

// The object codes and the channel type that have a help of their own.
constexpr std::uint32_t objectChannel = 8;
constexpr std::uint32_t objectAuthInfo = 15;
constexpr std::uint32_t objectWhereClause = 27;
constexpr std::uint32_t objectCrlLdap = 41;
constexpr std::uint32_t objectOcsp = 42;
constexpr std::uint32_t objectIdPwOs = 43;
constexpr std::uint32_t objectIdPwLdap = 44;
constexpr std::uint32_t channelTypeClientConnection = 5;

// How far a parse got; 0 for what it has not met.
struct UpyErrorRecord {
  std::uint32_t Position = 0;  // characters up to the end of the last token that was read
  std::uint32_t Verb = verbNone;
  std::uint32_t Object = 0;
  std::uint32_t ChannelType = 0;
  std::uint32_t ChannelAuthType = 0;

  bool operator==(const UpyErrorRecord&) const = default;
};

// 0, or why it fails. *length is written only on success, the record always. END leaves the command code in
// the buffer as it was.
std::uint32_t upyParseCommand(std::string_view text, std::span<char> message, std::uint32_t* length,
                              UpyErrorRecord* record);

// The same into the context's CommandMessage.
std::uint32_t parseIntoContext(CommandServerContext* context, std::string_view text, UpyErrorRecord* record);

}  // namespace kx
