// How the lines of a configuration stanza reach the fields that they set: each stanza has a table of its
// keys.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "lib/client/config/setting_values.h"
#include "lib/client/records/transport_config.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/stanza_file.h"

namespace kx {

constexpr ResultCode badConfigurationLine = resultCode(0x20009224);

// One read of the configuration; the handlers get it as their context.
struct cprBrowseContext {
  Work* work;
  RERR* error;
  std::string fileName{};  // of the file that the stanza stands in
  ConfigurationBlock* configuration = nullptr;
  TransportConfig* transport = nullptr;
  std::vector<ApiExitDefinition> apiExits{};
  std::int32_t apiExitResult = 0;
};

// Only a work area of the client takes the settings that are the client's alone.
inline bool isClient(const cprBrowseContext& context) {
  return readsClientConfig(context.work);
}

enum class Setting {
  stored,
  refused,  // a bad line
  failed    // reported already; ends the stanza
};

struct SettingLine {
  cprBrowseContext& context;
  const Stanza& stanza;
  const StanzaLine& line;
  std::string_view value;
};

enum KeyKind {
  ordinary,
  clientOnly,  // a bad line for a queue manager
  secret       // the value stays out of the trace
};

struct SettingKey {
  std::string_view name;
  Setting (*store)(const SettingLine& line);
  KeyKind kind = ordinary;
};

// Stores the lines that have a value, in file order, and answers as a stanza handler does. A client passes
// over bad lines unless the stanza is strict; for a queue manager they are errors that end the stanza.
int cprStoreSettings(cprBrowseContext& context, const Stanza& stanza, std::span<const SettingKey> keys,
                     bool strict = false);

// Makes the bad line the pending error.
ResultCode reportBadLine(RERR* error, const SettingLine& line);

// True when the value begins with the letter, in either case.
bool startsWith(std::string_view value, char lowerCaseLetter);

// ---- Ways to store a value, for the tables ----

template <typename Field>
struct MemberPointer;
template <typename Record, typename Field>
struct MemberPointer<Field Record::*> {
  using RecordType = Record;
};

// The record that a field belongs to.
template <auto field>
auto& recordOf(const SettingLine& line) {
  using Record = typename MemberPointer<decltype(field)>::RecordType;
  if constexpr (std::is_same_v<Record, ConfigurationBlock>) {
    return *line.context.configuration;
  } else if constexpr (std::is_same_v<Record, TcpSettings>) {
    return line.context.transport->Tcp;
  } else if constexpr (std::is_same_v<Record, BlockingReceiveSettings>) {
    return line.context.transport->Tcp.BlockingReceive;
  } else if constexpr (std::is_same_v<Record, Lu62Settings>) {
    return line.context.transport->Lu62;
  } else if constexpr (std::is_same_v<Record, NetbiosSettings>) {
    return line.context.transport->Netbios;
  } else {
    return line.context.transport->Spx;
  }
}

template <auto field>
Setting number(const SettingLine& line) {
  cprParseNumber(&(recordOf<field>(line).*field), line.value);
  return Setting::stored;
}

template <auto field>
Setting keptText(const SettingLine& line) {
  recordOf<field>(line).*field = keepText(line.value);
  return Setting::stored;
}

template <auto field>
Setting shortText(const SettingLine& line) {
  cprCopyString(recordOf<field>(line).*field, line.value);
  return Setting::stored;
}

template <auto field>
Setting paddedText(const SettingLine& line) {
  cprCopyPadded(recordOf<field>(line).*field, line.value);
  return Setting::stored;
}

// 1 for a value that begins with the letter; any other value changes nothing.
template <auto field, char letter = 'y'>
Setting switchOn(const SettingLine& line) {
  if (startsWith(line.value, letter)) recordOf<field>(line).*field = 1;
  return Setting::stored;
}

// 1 for a value that begins with "y", else 0.
template <auto field>
Setting yesOrNo(const SettingLine& line) {
  recordOf<field>(line).*field = startsWith(line.value, 'y') ? 1 : 0;
  return Setting::stored;
}

template <auto field, std::uint32_t bit>
void setBit(const SettingLine& line, bool on) {
  auto& flags = recordOf<field>(line).*field;
  flags = on ? flags | bit : flags & ~bit;
}

// These two change the bit only for a value that begins with the letter.
template <auto field, std::uint32_t bit, char letter>
Setting bitOn(const SettingLine& line) {
  if (startsWith(line.value, letter)) setBit<field, bit>(line, true);
  return Setting::stored;
}

template <auto field, std::uint32_t bit, char letter>
Setting bitOff(const SettingLine& line) {
  if (startsWith(line.value, letter)) setBit<field, bit>(line, false);
  return Setting::stored;
}

// These two set the bit for a value that begins with "y", or for any but one that begins with "n", and clear
// it for all others.
template <auto field, std::uint32_t bit>
Setting bitIfYes(const SettingLine& line) {
  setBit<field, bit>(line, startsWith(line.value, 'y'));
  return Setting::stored;
}

template <auto field, std::uint32_t bit>
Setting bitUnlessNo(const SettingLine& line) {
  setBit<field, bit>(line, !startsWith(line.value, 'n'));
  return Setting::stored;
}

template <typename Value>
struct SettingKeyword {
  std::string_view name;
  Value value;
};

// The value of a keyword; other words leave the field alone.
template <typename Value, std::size_t count>
bool storeKeyword(std::string_view word, const SettingKeyword<Value> (&keywords)[count], Value* field) {
  for (const auto& keyword : keywords) {
    if (!xcsCompareKeyStrings(word, keyword.name)) continue;
    *field = keyword.value;
    return true;
  }
  return false;
}

}  // namespace kx
