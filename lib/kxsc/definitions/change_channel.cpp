// DEFINE, ALTER and DELETE CHANNEL.
#include <limits>

#include "lib/kxsc/definitions/channel_attributes.h"
#include "lib/kxsc/definitions/handlers.h"
#include "lib/kxsc/definitions/open_table.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// A probe's number is added to each.
constexpr std::int32_t errorsOfChange = 0x1B0000;
constexpr std::int32_t errorsOfCreate = 0x1D0000;
constexpr std::int32_t errorsOfDelete = 0x1E0000;

// DELETE takes only the first element; the other commands need both, in this order.
constexpr TakenParameter nameAndType[] = {{idChannelName, KX_CHANNEL_NAME_LENGTH}, {idChannelType}};

// Looked up both among the leading parameters and among the rest, so that an attribute of another
// channel type is answered with its own reason wherever it stands.
constexpr Refusal attributesOfOtherTypes[] = {
    {idTransmissionQueue, 4052},       {idMcaName, 4053},
    {idDisconnectInterval, 4054},      {idShortRetryCount, 4055},
    {idShortRetryInterval, 4056},      {idLongRetryCount, 4057},
    {idLongRetryInterval, 4058},       {idPutAuthority, 4059},
    {idMessageRetryExit, 4072},        {idMessageRetryCount, 4070},
    {idMessageRetryInterval, 4074},    {idHeartbeatInterval, 4078},
    {idNonPersistentSpeed, 4076},      {idBatchInterval, 4087},
    {idNetworkPriority, 4089},         {idKeepAliveInterval, 4060},
    {idSslClientAuthentication, 4041}, {idSharingConversations, 3302},
    {idCertificateLabel, 4041},
};

// One path serves DEFINE and ALTER. The flag decides about the error numbers, the limit on
// parameters, REPLACE, the definition to start from and the check for an existing name.
struct ChannelCommand {
  bool creates;
  char name[KX_CHANNEL_NAME_LENGTH]{};
  CommandValues attributes{};
};

bool readCommand(CommandServerContext* context, std::string_view message, ChannelCommand* command) {
  constexpr std::int32_t mostOfCreate = 31;
  constexpr std::int32_t any = std::numeric_limits<std::int32_t>::max();
  const auto errors = command->creates ? errorsOfCreate : errorsOfChange;
  PcfReader reader(message);
  CommandValues leading;
  // Only the lower limit is checked here, as two parameters are about to be read. The upper one
  // waits until the type is known to be right, so a wrong type is reported ahead of too many
  // parameters.
  if (!checkParameterCount(context, reader, 2, any) ||
      !getLeadingParms(
          context, &reader,
          {.taken = nameAndType, .refusals = attributesOfOtherTypes, .errorOfFilter = errors + 2}, &leading))
    return false;
  setField(command->name, leading.recorded[0].Data);
  // The table is one of client connections, so the type must be given and can have only this
  // value.
  if (leading.recorded[1].Value != KXCHT_CLIENT_CONNECTION)
    return pcfSendErrorResponse(context, reasonChannelType, naming(idChannelType));

  const ParameterRules rules{.taken = settableChannelAttributes(),
                             .refusals = attributesOfOtherTypes,
                             .takesReplace = command->creates,
                             .errorOfFilter = errors + 4};
  return checkParameterCount(context, reader, 2, command->creates ? mostOfCreate : any) &&
         pcfGetParms(context, &reader, reader.header().ParameterCount - 2, rules, &command->attributes) &&
         checkNothingLeft(context, reader);
}

// A definition that is not there is no failure, and leaves the pointer null.
bool readIfThere(OpenTable& table, std::string_view name, std::unique_ptr<ChannelDefinition>* definition) {
  // The search wants a key of the full field length, while names such as the default channel's are
  // shorter.
  char key[KX_CHANNEL_NAME_LENGTH];
  setField(key, name);
  const auto result = rcdReadChannelDefByName(table.work(), table.table(), key, definition);
  if (result != noSuchDefinition) return table.succeeded(result);
  // The failed search has left its mark in the table object. It is taken back, since a missing
  // definition is an expected answer here.
  table.forgetFailure();
  return true;
}

bool isOfClient(const ChannelDefinition& definition) {
  return definition.Cd.ChannelType == KXCHT_CLIENT_CONNECTION;
}

bool readBase(CommandServerContext* context, OpenTable& table, const ChannelCommand& command,
              std::unique_ptr<ChannelDefinition>* base) {
  // DEFINE starts from the default channel, which may be missing. ALTER starts from the channel
  // itself, and there a missing one is an error.
  const bool isRead =
      command.creates
          ? readIfThere(table, defaultChannelName, base)
          : table.succeeded(rcdReadChannelDefByName(table.work(), table.table(), command.name, base));
  if (!isRead) return false;
  // The pointer can be null only in a DEFINE for which the table has no default channel.
  if (*base == nullptr) *base = std::make_unique<ChannelDefinition>(builtInChannelDefinition());
  // A default channel in the table is checked like any other: one of another type cannot be the
  // start of a client connection.
  return isOfClient(**base) || pcfSendErrorResponse(context, reasonChannelType);
}

// A definition that may be replaced is now the one read last, as the write needs it.
bool checkNameIsFree(CommandServerContext* context, OpenTable& table, const ChannelCommand& command) {
  const auto name = fieldText(command.name);
  std::unique_ptr<ChannelDefinition> existing;
  if (!readIfThere(table, name, &existing)) return false;
  if (existing == nullptr) return true;
  // REPLACE that is left out counts as no. Only with it does an existing channel go on to the
  // check of its type.
  if (!command.attributes.replace.value_or(false)) return refuseWithTexts(context, reasonChannelExists, name);
  return isOfClient(*existing) || refuseWithTexts(context, reasonChannelType, {}, name);
}

bool pcfSetChannelAttrs(CommandServerContext* context, const ChannelCommand& command) {
  OpenTable table(context);
  std::unique_ptr<ChannelDefinition> definition;
  // The default is read before the name is checked. In the other order the default would be the
  // definition read last, and not the one that the write is to replace.
  if (!table.succeeded(table.open(TableUse::update)) || !readBase(context, table, command, &definition) ||
      (command.creates && !checkNameIsFree(context, table, command)))
    return false;
  // After a DEFINE the start still bears the name of the default or none. The new name has to
  // stand before the attributes are applied, because whether a connection name may be blank
  // depends on it.
  std::ranges::copy(command.name, definition->Cd.ChannelName);
  // One refused value is enough to keep the whole definition from being written.
  return applyChannelAttributes(context, command.attributes, definition.get()) &&
         table.succeeded(rcdWriteChannelDef(table.work(), table.table(), *definition));
}

// The keys of the table's special records begin with a brace, and a walk begins behind the key of zeros.
bool canBeFoundAgain(std::string_view name) {
  return !name.starts_with('{') && name.find('\0') == std::string_view::npos;
}

// Without reading it as a definition, so that a damaged one goes, too.
std::int32_t deleteRecord(rfiFILE* file, const TableKey& key) {
  if (file == nullptr) return tableNotForUpdate;
  std::string_view record;
  const auto code = rfiReadRecord(file, key, RecordChoice::withKey, &record);
  // Deleting a channel that does not exist succeeds. The read serves only to tell this case from
  // real failures.
  if (code == tableNoRecord) return 0;
  return code != 0 ? code : rfiDeleteRecord(file, key);
}

}  // namespace

bool pcfCreateChannel(CommandServerContext* context, std::string_view message) {
  ChannelCommand command{.creates = true};
  if (!readCommand(context, message, &command)) return false;
  // Checks the whole field with its fill, before the table is opened. ALTER does without this, as
  // its channel has to be found in the table anyway.
  if (!canBeFoundAgain({command.name, sizeof command.name}))
    return pcfSendErrorResponse(context, reasonObjectName, naming(idChannelName));
  return pcfSetChannelAttrs(context, command);
}

bool pcfChangeChannel(CommandServerContext* context, std::string_view message) {
  ChannelCommand command{.creates = false};
  return readCommand(context, message, &command) && pcfSetChannelAttrs(context, command);
}

bool pcfDeleteChannel(CommandServerContext* context, std::string_view message) {
  constexpr std::int32_t clientTable = 2;
  constexpr TakenParameter whichTable[] = {{idChannelTable}};
  PcfReader reader(message);
  CommandValues name, rest;
  if (!checkParameterCount(context, reader, 1, 2) ||
      !getLeadingParms(context, &reader, {.taken = {nameAndType, 1}, .errorOfFilter = errorsOfDelete + 4},
                       &name) ||
      !pcfGetParms(context, &reader, reader.header().ParameterCount - 1,
                   {.taken = whichTable, .errorOfFilter = errorsOfDelete + 5}, &rest))
    return false;
  // The table may be left out. If it is given, it has to be the clients' one, as there is no other
  // here.
  if (!rest.recorded.empty() && rest.recorded[0].Value != clientTable)
    return pcfSendErrorResponse(context, reasonChannelTable, naming(idChannelTable));

  OpenTable table(context);
  // The message is checked to its end before the table is opened, so a malformed command changes
  // nothing.
  return checkNothingLeft(context, reader) && table.succeeded(table.open(TableUse::update)) &&
         table.fileSucceeded(deleteRecord(table.file(), tableKey(name.recorded[0].Data)));
}

}  // namespace kx
