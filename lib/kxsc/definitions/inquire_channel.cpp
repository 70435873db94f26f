// DISPLAY CHANNEL.
#include "lib/client/channels/exit_lists.h"
#include "lib/kxsc/definitions/channel_attributes.h"
#include "lib/kxsc/definitions/channel_selectors.h"
#include "lib/kxsc/definitions/handlers.h"
#include "lib/kxsc/definitions/inquiry.h"
#include "lib/kxsc/definitions/open_table.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// The internal error for a filter that comes where the channel name is expected.
constexpr std::int32_t errorOfName = 0x1F0005;

// The values that the public structure does not hold.
struct OtherValues {
  // Unpacks the exit lists and formats the time once for each definition. The time is widened to
  // 64 bits before it is multiplied, since even 3000 times 1'000'000 exceeds 32 bits.
  explicit OtherValues(const ChannelDefinition& definition)
      : send(listsOf(definition.Exits.Send, definition.Exits.SpareSendData)),
        receive(listsOf(definition.Exits.Receive, definition.Exits.SpareReceiveData)),
        peerName(definition.TlsPeerName),
        changed(xcsFormatMTimeToDateTime(std::int64_t{definition.AlterationTime} * 1'000'000)) {}

  // Some results refer to members of this object, so it must live until the values have been added
  // to the responses.
  AttributeValue valueOf(std::int32_t id) const {
    switch (id) {
      case idSendExit: return {id, {}, send.Names};
      case idSendData: return {id, {}, send.UserData};
      case idReceiveExit: return {id, {}, receive.Names};
      case idReceiveData: return {id, {}, receive.UserData};
      case idAlterationDate: return {id, {changed.date, sizeof changed.date}};
      case idAlterationTime: return {id, {changed.time, sizeof changed.time}};
      // Whatever has no case above is taken for the peer name. A further attribute marked as
      // elsewhere therefore needs its own case.
      default: return {id, peerName.substr(0, longestTlsPeerName)};
    }
  }

  ExitLists send;
  ExitLists receive;
  std::string_view peerName;
  DateAndTime changed;
};

// An empty list is shown as one blank item.
void traceList(const char* title, std::span<const std::string> items, int itemLength) {
  xtr_parms("%s: COUNT(%zu) LENGTH(%d)", title, std::max<std::size_t>(items.size(), 1), itemLength);
  for (const auto& item : items) xtr_parms("%s", item.c_str());
}

void traceExits(const OtherValues& values) {
  traceList("SndExit", values.send.Names, KX_EXIT_NAME_LENGTH);
  traceList("RcvExit", values.receive.Names, KX_EXIT_NAME_LENGTH);
  traceList("SndExitData", values.send.UserData, KX_EXIT_DATA_LENGTH);
  traceList("RcvExitData", values.receive.UserData, KX_EXIT_DATA_LENGTH);
}

// Collects all attributes in the order of channelAttributes, without regard to what was asked for;
// the selection was given to the ResponseSeries when it was made.
bool show(const ChannelDefinition& definition, ResponseSeries* responses) {
  const OtherValues others(definition);
  if (traceIsOn()) traceExits(others);
  // The attributes with an offset are read as raw bytes from this structure, so the offsets must
  // count from the start of Cd.
  const auto* structure = reinterpret_cast<const char*>(&definition.Cd);
  std::vector<AttributeValue> values;
  values.reserve(channelAttributes().size());
  for (const auto& [id, length, offset] : channelAttributes())
    values.push_back(offset == ChannelAttribute::elsewhere
                         ? others.valueOf(id)
                         : AttributeValue{id, {structure + offset, length}});
  return responses->add(values);
}

bool showNamed(OpenTable& table, std::string_view name, ResponseSeries* responses) {
  char key[KX_CHANNEL_NAME_LENGTH];
  setField(key, name);
  std::unique_ptr<ChannelDefinition> definition;
  const auto result = rcdReadChannelDefByName(table.work(), table.table(), key, &definition);
  // A missing definition is no failure here. Nothing is added, and the caller sees from the empty
  // series that the name is unknown.
  return result == noSuchDefinition || (table.succeeded(result) && show(*definition, responses));
}

// Walks the table from its first definition and relies on ascending names. With the prefix B, A1
// is skipped, B2 is shown and C1 ends the walk.
bool showBeginningWith(OpenTable& table, std::string_view prefix, ResponseSeries* responses) {
  bool allRead = true;
  std::unique_ptr<ChannelDefinition> definition;
  for (auto result = rcdReadFirstChannelDef(table.work(), table.table(), nullptr, &definition);
       result != noFurtherDefinition;
       result = rcdReadNextChannelDef(table.work(), table.table(), &definition)) {
    // A damaged definition still leaves its name in LastName, so it can be judged by the prefix
    // like a readable one.
    const bool hasName = result == rcOk || result == damagedDefinition;
    const TableKey& key = table.table()->LastName;
    // An empty prefix, from a name of just an asterisk, compares no bytes and gives 0, so it
    // matches all names.
    const int order = hasName ? std::memcmp(key.data(), prefix.data(), prefix.size()) : 0;
    // Damage to a definition outside the prefix does not concern this command and must not fail
    // it.
    if (order != 0) table.forgetFailure();
    if (order < 0) continue;
    if (order > 0) break;
    if (result == rcOk) {
      if (!show(*definition, responses)) return false;
      continue;
    }
    // What was shown so far is sent first, so the error response comes after the channels that
    // precede the failure.
    responses->sendWaiting(KXCFC_NOT_LAST);
    allRead = table.succeeded(result);
    // Without a name there is no place to go on from. After a damaged definition the walk
    // continues, and allRead keeps the failure.
    if (!hasName) break;
  }
  return allRead;
}

}  // namespace

// Reads the whole command before it opens the table, so a faulty one is refused without touching
// it.
bool pcfInquireChannel(CommandServerContext* context, std::string_view message) {
  constexpr TakenParameter channelName[] = {{idChannelName, KX_CHANNEL_NAME_LENGTH}};
  constexpr std::int32_t mostParameters = 74;
  const InquiryRules rules{idChannelName, idChannelType, idChannelSelectors, knownChannelSelectors(),
                           channelFilterAttributes};
  PcfReader reader(message);
  CommandValues leading;
  Inquiry inquiry{.type = KXCHT_ALL};
  // The order matters: the reader moves on with each step, and readInquiry begins where the
  // channel name ended.
  const bool isRead =
      checkParameterCount(context, reader, 1, mostParameters) &&
      getLeadingParms(context, &reader, {.taken = channelName, .errorOfFilter = errorOfName}, &leading) &&
      readInquiry(context, reader, rules, &inquiry);
  // Tested before isRead so that a wrong type gets its response even if the reading has failed as
  // well.
  if (inquiry.type != KXCHT_ALL && inquiry.type != KXCHT_CLIENT_CONNECTION)
    return pcfSendErrorResponse(context, reasonChannelType, naming(idChannelType));
  if (!isRead) return false;

  OpenTable table(context);
  table.locateAsConnectsDo();
  if (!table.succeeded(table.open(TableUse::read))) return false;
  const auto name = leading.recorded[0].Data;
  // Ends at the first blank; without one, find gives npos and the whole name is taken.
  const auto firstWord = name.substr(0, name.find(' '));
  ResponseSeries responses(context, inquiry.selected);
  // The asterisk is special only if the command has a selector list: SALES.* then gives the prefix
  // SALES. with its point. Otherwise it is looked up as part of the name.
  const bool allShown = inquiry.hasSelectorList && firstWord.ends_with('*')
                            ? showBeginningWith(table, firstWord.substr(0, firstWord.size() - 1), &responses)
                            : showNamed(table, name, &responses);
  // Sending comes first in the condition, so channels already collected go out even if others
  // could not be read.
  if (!responses.sendWaiting(KXCFC_LAST) || !allShown) return false;
  if (!responses.isEmpty()) return true;

  // The table's own message, if it has left one, also tells where it lies.
  RERR& notFound = table.work()->Error;
  // copy returns the number of characters it wrote, which is the place for the terminating null.
  // Names longer than KX_CHANNEL_NAME_LENGTH are cut.
  notFound.Texts[0][firstWord.copy(notFound.Texts[0], KX_CHANNEL_NAME_LENGTH)] = '\0';
  return pcfSendErrorResponse(context, KXRC_OBJECT_NAME_UNKNOWN, {}, &notFound);
}

}  // namespace kx
