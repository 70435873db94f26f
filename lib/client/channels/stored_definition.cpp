#include "lib/client/channels/stored_definition.h"

#include <algorithm>
#include <cstring>
#include <ctime>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/compression_choices.h"
#include "lib/client/channels/exit_lists.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/field_protection.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionConvertRecord = 1111;
constexpr int functionEncodeRecord = 1112;

constexpr ResultCode internalError = resultCode(0x20809700);

// ---- The structure ----

// Records of this length have the newest layout, whatever version they name. Once the structure grows, tables
// hold both lengths, and splitRecord must know them.
static_assert(storedStructureLength == 1940);

constexpr std::size_t peerNameLengthPlace = 1684;
constexpr std::size_t protectedFieldsLength = sizeof(KXCD::UserIdentifier) + sizeof(KXCD::Password);

// ---- The extension ----

struct Extension {
  std::int32_t Reserved;
  std::int32_t FieldsProtected;  // the user identifier and the password are not in clear
  std::int32_t ExitListsLength;
  std::int32_t ExtensionFlags;
  char ExtensionName[48];
  std::uint32_t AlterationTime;
  char LongMCAUserId[64];
};
static_assert(sizeof(Extension) == 132);

// ---- Taking a record apart ----

constexpr std::size_t emptyListsLength = 6;

struct RecordParts {
  std::int32_t version = 0;
  std::string_view structure{};  // the fields that the record has
  std::string_view extension{};  // older ones are shorter
  std::string_view exitLists{};
  std::string_view peerName{};
};

std::int32_t wordAt(std::string_view bytes, std::size_t place) {
  std::int32_t word = 0;
  if (place + sizeof word <= bytes.size()) std::memcpy(&word, bytes.data() + place, sizeof word);
  return word;
}

// Some versions have room for lists without exits even when they hold no lists, one has two bytes more.
std::size_t leastVariableLength(std::int32_t version, std::size_t listsLength, std::size_t nameLength) {
  const bool hasRoomForLists = version == 4 || version == 6 || (version >= 9 && version <= KXCD_LAST_VERSION);
  const auto lists = hasRoomForLists && listsLength == 0 ? emptyListsLength : listsLength;
  return lists + nameLength + (version == 4 ? 2 : 0);
}

std::size_t extensionLength(std::int32_t version, std::size_t afterStructure, std::size_t listsLength) {
  switch (version) {
    case 4: return offsetof(Extension, ExtensionFlags);
    case 5: return afterStructure - std::min(afterStructure, listsLength);
    default: return sizeof(Extension);
  }
}

// False when the record is shorter than it says.
bool splitRecord(std::string_view record, RecordParts* parts) {
  if (record.size() < wireLength<KXCD>(1) || record.size() > largestRecord) return false;
  const std::int32_t version = wordAt(record, offsetof(KXCD, Version));
  if (version < 1) return false;
  parts->version = version;
  std::size_t fieldsEnd = wireLength<KXCD>(std::min(version, KXCD_LAST_VERSION));
  if (version < 4) {
    if (record.size() < fieldsEnd) return false;
    parts->structure = record.substr(0, fieldsEnd);
    parts->extension = record.substr(fieldsEnd);
    return true;
  }

  const auto structureLength =
      static_cast<std::size_t>(std::max(wordAt(record, offsetof(KXCD, StrucLength)), 0));
  const bool newestLayout = structureLength == storedStructureLength;
  if (newestLayout) fieldsEnd = storedStructureLength;
  if (structureLength < fieldsEnd || structureLength > record.size()) return false;
  parts->structure = record.substr(0, fieldsEnd);
  const auto rest = record.substr(structureLength);

  const std::int32_t listsLength = wordAt(rest, offsetof(Extension, ExitListsLength));
  if (listsLength < 0) return false;
  const auto lists = static_cast<std::size_t>(listsLength);
  const auto name = static_cast<std::size_t>(std::max(wordAt(parts->structure, peerNameLengthPlace), 0));
  const auto extension = newestLayout ? sizeof(Extension) : extensionLength(version, rest.size(), lists);
  const auto variable = newestLayout ? lists + name : leastVariableLength(version, lists, name);
  if (extension < offsetof(Extension, ExtensionFlags) || extension + variable > rest.size()) return false;

  parts->extension = rest.substr(0, extension);
  parts->exitLists = rest.substr(extension, lists);
  const bool nameIsLast = version == 7 || version == 8;
  parts->peerName = rest.substr(nameIsLast ? rest.size() - name : extension + lists, name);
  return true;
}

void traceParts(std::string_view record, const RecordParts& parts) {
  if (!traceIsOn()) return;
  const auto lists = static_cast<int>(parts.exitLists.size());
  const auto name = static_cast<int>(parts.peerName.size());
  xtr_parms("CD (len=%d)(actualLen=%d)", static_cast<int>(parts.structure.size()),
            static_cast<int>(record.size()));
  xtr_parms("LenVariable=%d CDVersion=%d ExitListsLength=%d SSLPNL=%d ExtraLen=%d", lists + name,
            parts.version, lists, name, static_cast<int>(parts.extension.size()));
}

// ---- From a record to a definition ----

char* protectedFields(KXCD* cd) {
  return reinterpret_cast<char*>(cd) + offsetof(KXCD, UserIdentifier);
}

// Some writers of version 8 stored the lists in the other byte order. True when the list was changed.
template <std::size_t count, typename IsKnown>
bool repairCompressionList(std::int32_t (&list)[count], const char* name, IsKnown isKnown) {
  bool changed = false;
  for (std::size_t i = 0; i < count; ++i) {
    if (isKnown(list[i])) continue;
    changed = true;
    xtr_parms("Pass 0, %s not a known value, byte-swap", name);
    list[i] = static_cast<std::int32_t>(__builtin_bswap32(static_cast<std::uint32_t>(list[i])));
    if (isKnown(list[i])) continue;
    xtr_parms("Pass 1, %s not a known value, reset to default", name);
    list[i] = i == 0 ? KXCOMPRESS_NONE : KXCOMPRESS_NOT_AVAILABLE;
  }
  return changed;
}

void traceCompression(const KXCD& cd) {
  xtr_FNC_data(componentClient, functionConvertRecord, "Channel Hdr compression fields ", cd.HdrCompList,
               sizeof cd.HdrCompList);
  xtr_FNC_data(componentClient, functionConvertRecord, "Channel Msg compression fields ", cd.MsgCompList,
               sizeof cd.MsgCompList);
}

void repairCompression(KXCD* cd) {
  traceCompression(*cd);
  const bool headerChanged = repairCompressionList(cd->HdrCompList, "HdrCompList", isHeaderCompression);
  const bool messageChanged = repairCompressionList(cd->MsgCompList, "MsgCompList", [&](std::int32_t choice) {
    return isMessageCompression(choice, cd->ChannelType);
  });
  if (!headerChanged && !messageChanged) return;
  xtr_parms("Channel compression fields changed");
  traceCompression(*cd);
}

void addSingleExit(std::vector<ChannelExit>* exits, std::string_view name, std::string_view userData) {
  if (!name.empty()) exits->push_back({std::string(name), std::string(userData)});
}

// What older versions kept elsewhere, or not at all.
void deriveFields(const Work* work, std::int32_t version, ChannelDefinition* definition) {
  KXCD& cd = definition->Cd;
  if (version < 2) std::memcpy(cd.ConnectionName, cd.ShortConnectionName, sizeof cd.ShortConnectionName);
  if (version < 4) {
    addSingleExit(&definition->Exits.Message, fieldText(cd.MsgExit), fieldText(cd.MsgUserData));
    addSingleExit(&definition->Exits.Send, fieldText(cd.SendExit), fieldText(cd.SendUserData));
    addSingleExit(&definition->Exits.Receive, fieldText(cd.ReceiveExit), fieldText(cd.ReceiveUserData));
  }
  if (version < 5) definition->AlterationTime = static_cast<std::uint32_t>(std::time(nullptr));
  if (version < 6) definition->LongMCAUserId = fieldText(cd.MCAUserIdentifier);
  if (version == 8) repairCompression(&cd);
  if (version < 10) cd.DefReconnect = defaultReconnectOf(work);
}

ResultCode readParts(const Work* work, const RecordParts& parts, ChannelDefinition* definition) {
  Extension extension{};
  std::memcpy(&extension, parts.extension.data(), std::min(parts.extension.size(), sizeof extension));
  KXCD& cd = definition->Cd;
  readWire(parts.structure.data(), parts.structure.size(), &cd);
  cd.Version = KXCD_LAST_VERSION;
  cd.StrucLength = sizeof(KXCD);
  if (extension.FieldsProtected != 0 && parts.version >= 2) {
    const auto result = xcsRestoreData(protectedFields(&cd), protectedFieldsLength);
    if (result != rcOk) return result;
  }
  if (!decodeExitLists(parts.exitLists, &definition->Exits)) return damagedDefinition;
  definition->TlsPeerName = parts.peerName;
  const auto userIdLength = static_cast<std::size_t>(std::max(cd.LongMCAUserIdLength, 0));
  definition->LongMCAUserId.assign(extension.LongMCAUserId,
                                   std::min(userIdLength, sizeof extension.LongMCAUserId));
  definition->Reserved = extension.Reserved;
  definition->ExtensionFlags = extension.ExtensionFlags;
  definition->ExtensionName = fieldText(extension.ExtensionName);
  definition->AlterationTime = extension.AlterationTime;
  deriveFields(work, parts.version, definition);
  settleOwnedFields(definition);
  return rcOk;
}

// ---- From a definition to a record ----

// What the fields say in a record, which differs from a definition in use.
void setStoredFields(KXCD* cd) {
  cd->StrucLength = storedStructureLength;
  cd->MsgExitsDefined = cd->SendExitsDefined = cd->ReceiveExitsDefined = 0;
  std::memcpy(cd->ShortConnectionName, cd->ConnectionName, sizeof cd->ShortConnectionName);
  if (cd->ChannelType != KXCHT_CLUSTER_SENDER || !fieldText(cd->XmitQName).empty()) return;
  std::ranges::fill(cd->XmitQName, ' ');
  std::string_view("SYSTEM.CLUSTER.TRANSMIT.QUEUE").copy(cd->XmitQName, sizeof cd->XmitQName);
}

Extension extensionOf(const ChannelDefinition& definition, std::size_t exitListsLength) {
  Extension extension{};
  extension.Reserved = definition.Reserved;
  extension.ExitListsLength = static_cast<std::int32_t>(exitListsLength);
  extension.ExtensionFlags = definition.ExtensionFlags & ~extensionNamesCluster;
  std::ranges::fill(extension.ExtensionName, ' ');
  extension.AlterationTime = static_cast<std::uint32_t>(std::time(nullptr));
  definition.LongMCAUserId.copy(extension.LongMCAUserId, sizeof extension.LongMCAUserId);
  return extension;
}

// Both fields are protected unless both are empty.
ResultCode protectFields(KXCD* cd, Extension* extension) {
  const std::string_view fields(protectedFields(cd), protectedFieldsLength);
  if (fields.find_first_not_of({" \0", 2}) == std::string_view::npos) return rcOk;
  extension->FieldsProtected = 1;
  return xcsSaveData(protectedFields(cd), protectedFieldsLength);
}

}  // namespace

std::array<char, storedStructureLength> storedStructure(const KXCD& cd) {
  std::array<char, storedStructureLength> structure{};
  toWire(cd, structure.data(), structure.size());
  return structure;
}

ResultCode rcdConvertChannelRecord(Work* work, std::string_view record,
                                   std::unique_ptr<ChannelDefinition>* definition) {
  FunctionTrace trace(componentClient, functionConvertRecord);
  definition->reset();
  RecordParts parts;
  auto converted = std::make_unique<ChannelDefinition>(defaultChannelDefinition());
  const bool sound = splitRecord(record, &parts);
  traceParts(record, parts);
  const ResultCode result = sound ? readParts(work, parts, converted.get()) : damagedDefinition;
  if (result != rcOk) {
    // The record may hold a password, so only its name and its length are shown.
    xcsFFSTFn({__FILE__, __LINE__}, componentClient, functionConvertRecord, 0, result,
              {.number = {static_cast<std::int32_t>(record.size()), parts.version},
               .text = {record.substr(0, KX_CHANNEL_NAME_LENGTH)}});
    return trace.result(rrxError2(
        &work->Error, damagedDefinition,
        {.text = {fieldText(record.data(), std::min<std::size_t>(record.size(), KX_CHANNEL_NAME_LENGTH))}}));
  }
  *definition = std::move(converted);
  return rcOk;
}

ResultCode encodeChannelRecord(Work* work, const ChannelDefinition& definition, std::string* record) {
  FunctionTrace trace(componentClient, functionEncodeRecord);
  constexpr std::size_t longestExitLists = 10000;
  const std::string exitLists = encodeExitLists(definition.Exits);
  if (exitLists.size() > longestExitLists) {
    traceChannelDefinition("Channel ExitListsLen too large", definition.Cd);
    xcsFFSTFn({__FILE__, __LINE__}, componentClient, functionEncodeRecord, 0, internalError,
              {.number = {static_cast<std::int32_t>(exitLists.size())}, .text = {}});
    return trace.result(rrxError2(&work->Error, internalError));
  }

  ChannelDefinition stored = definition;
  settleOwnedFields(&stored);
  setStoredFields(&stored.Cd);
  Extension extension = extensionOf(stored, exitLists.size());
  const ResultCode result = protectFields(&stored.Cd, &extension);
  if (result == rcOk) {
    const auto structure = storedStructure(stored.Cd);
    record->assign(structure.data(), structure.size());
    record->append(reinterpret_cast<const char*>(&extension), sizeof extension);
    *record += exitLists + stored.TlsPeerName;
  }
  return trace.result(result);
}

}  // namespace kx
