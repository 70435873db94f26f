// A command is read in one pass: verb, object, name, type, attributes. Then the name finds its place, which
// depends on whether LIKE was among them.
#include "lib/kxsc/language/parse_command.h"

#include <algorithm>
#include <new>

#include "lib/kxsc/language/attribute_parsing.h"
#include "lib/kxsc/language/display_parsing.h"
#include "lib/kxsc/language/special_forms.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int typeSlot = 2;  // behind the two names of a copy
constexpr std::int32_t longestCopyTarget = 48;

// Texts and numbers carry no word, so they cannot start an attribute.
bool isKeyword(const CommandToken& token) {
  return token.word != noWord;
}

// ---- Up to the name ----

void chooseCommand(UpyParseState* parse, const Command* command) {
  parse->Row = command;
  // placeName and completeSelectors use this copy, not the row's id, so a change made to it during
  // the parse reaches both.
  parse->NameId = command->name.id;
}

bool readObjectAndName(UpyParseState* parse, VerbCode verb) {
  if (!takeToken(parse, TK_SEPARATOR)) return false;
  const CommandToken object = nextToken(parse);
  const auto* command = findCommand(verb, object.word);
  if (command == nullptr) return false;
  chooseCommand(parse, command);
  // Set before the name is read, so that a mistake in the name is already reported with its
  // object.
  parse->Record.Object = objectCodeOf(object.word);
  if (command->readName != nullptr) return command->readName(parse, object);
  // An id of 0 means that the command has no name, and nothing more is read here.
  return command->name.id == 0 || (takeOpening(parse, object) && readText(parse, &parse->Name));
}

bool readSourceAndTarget(UpyParseState* parse, const CopyVerb& verb) {
  // The object of every copy verb needs a DEFINE row, because chooseCommand dereferences the
  // result untested.
  chooseCommand(parse, findCommand(verbDefine, verb.object));
  CommandToken keyword;
  return takeSeparatedKeyword(parse, verb.source, &keyword) && readSource(parse, keyword) &&
         takeSeparatedKeyword(parse, verb.target, &keyword) && takeOpening(parse, keyword) &&
         readText(parse, &parse->Name);
}

// ---- Behind it ----

bool readType(UpyParseState* parse, const TypeChoice& choice) {
  CommandToken keyword;
  if (!takeSeparatedKeyword(parse, choice.keyword, &keyword)) {
    // Without the keyword the default type applies, and its value is not added to the message.
    // Where there is no default the command fails, except for the bare copy, which goes on with
    // Type left null.
    parse->Type = choice.whenLeftOut;
    // A copy of authentication information needs none, if nothing else follows.
    const bool isBareCopy =
        parse->IsCopy && choice.id == idAuthInfoType && peekToken(parse).kind != TK_SEPARATOR;
    return parse->Type != nullptr || isBareCopy;
  }
  if (!takeOpening(parse, keyword)) return false;
  const auto type = std::ranges::find(choice.variants, nextToken(parse).word, &Variant::word);
  if (type == choice.variants.end() || !takeToken(parse, TK_RPAREN)) return false;
  parse->Type = &*type;
  // Zero means that the variant has no object code of its own, and the one from readObjectAndName
  // stays.
  if (type->codes.Object != 0) parse->Record.Object = type->codes.Object;
  parse->Record.ChannelType = type->codes.ChannelType;
  parse->Record.ChannelAuthType = type->codes.ChannelAuthType;
  return upyAddInt(parse, choice.id, type->value, anyInteger, typeSlot);
}

bool readAttributes(UpyParseState* parse) {
  const Command& command = *parse->Row;
  if (command.takes == Takes::nothing) return true;
  // At least one attribute must follow, and each begins with a separator, so looking at the next
  // token is enough.
  if (command.takes == Takes::someAttributes && peekToken(parse).kind != TK_SEPARATOR) return false;
  const auto read = command.verb == verbDisplay ? readDisplayAttribute : readAttribute;
  // The loop stops at the first token that is no separator. Whatever else is left over is refused
  // by upyparse, which demands the end.
  while (takeToken(parse, TK_SEPARATOR)) {
    const CommandToken keyword = nextToken(parse);
    if (!isKeyword(keyword) || !read(parse, keyword)) return false;
  }
  return true;
}

// ---- The action of the whole command ----

bool placeName(UpyParseState* parse) {
  const Command& command = *parse->Row;
  if (command.name.id == 0 || !parse->Name) return true;
  if (command.verb == verbDefine && !checkNameNotBlank(parse)) return false;
  TextPlace place = command.name;
  place.id = parse->NameId;
  if (parse->IsCopy) {
    place.id = command.copy.targetId;
    // The target of a copy is held to 48 characters even where the object's own names may be
    // longer; a shorter limit, say 20, stays 20.
    place.longest = std::min(place.longest, longestCopyTarget);
    place.slot = 1;
  }
  return upyAddString(parse, place, *parse->Name);
}

bool placeImplied(UpyParseState* parse, const Implied& implied) {
  // With unlessGiven the user's value wins. Without it, a value that was already given makes
  // upyAddInt fail as given twice.
  if (implied.id == 0 || (implied.unlessGiven && givenInteger(*parse, implied.id))) return true;
  return upyAddInt(parse, implied.id, implied.value, anyInteger, implied.slot);
}

bool completeCommand(UpyParseState* parse) {
  const Command& command = *parse->Row;
  parse->CommandCode = parse->IsCopy ? command.copy.code : command.code;
  // The name goes first, so that the row's check and the selectors find it in the register. A
  // listId of 0 marks a command that has no selector list.
  return placeName(parse) && placeImplied(parse, command.implied) &&
         (command.check == nullptr || command.check(parse)) &&
         (command.display.listId == 0 || completeSelectors(parse));
}

bool upyparse(UpyParseState* parse) {
  const CommandToken first = nextToken(parse);
  const auto verb = first.kind == TK_KEYWORD ? verbCodeOf(first.word) : verbNone;
  parse->Record.Verb = verb;
  // This verb stands alone. It leaves CommandCode unset, and assemble then keeps the command that
  // is in the message buffer.
  if (verb == verbEnd) return takeToken(parse, TK_END);

  const auto* copyVerb = findCopyVerb(first.word);
  if (verb == verbNone && copyVerb == nullptr) return false;
  // The steps depend on this order: the first one sets Row, which all others read. Each stops the
  // chain when it returns false.
  return (copyVerb != nullptr ? readSourceAndTarget(parse, *copyVerb) : readObjectAndName(parse, verb)) &&
         (parse->Row->type == nullptr || readType(parse, *parse->Row->type)) && readAttributes(parse) &&
         completeCommand(parse) && takeToken(parse, TK_END);
}

// ---- The message ----

bool assemble(UpyParseState* parse, std::span<char> message, std::size_t* length) {
  const std::string_view rest(parse->WorkArea.data(), parse->WorkAreaUsed);
  *length = sizeof(KXPCF) + rest.size();
  for (const auto slot : parse->Slots) *length += slot.size();
  // Tested before anything is written, so a message that does not fit leaves the buffer as it was.
  // Slots of 20 and 16 bytes with 40 in the work area need 76 besides the header.
  if (*length > message.size()) return fail(parse, parseTooMuch);

  KXPCF header;
  // The old header is read for its command, which is used when the parse has set none. Copying
  // avoids any demand on the alignment of the buffer.
  std::memcpy(&header, message.data(), sizeof header);
  header = commandHeader(parse->CommandCode.value_or(header.Command));
  header.ParameterCount = parse->ParameterCount;
  std::memcpy(message.data(), &header, sizeof header);
  auto end = message.begin() + sizeof header;
  // Slots go out in ascending order, so a copy has its names before its type, and the work area
  // follows. An empty slot adds nothing.
  for (const auto slot : parse->Slots) end = std::ranges::copy(slot, end).out;
  std::ranges::copy(rest, end);
  return true;
}

void upyerror(const UpyParseState& parse) {
  xtr_parms("Runkxsc parser error message: %s", "syntax error");
  xtr_parms("Error occurred at token beginning at character: %u", parse.Scanner.charPosition);
}

}  // namespace

std::uint32_t upyParseCommand(std::string_view text, std::span<char> message, std::uint32_t* length,
                              UpyErrorRecord* record) {
  *record = {};
  try {
    UpyParseState parse{upySetInput(text)};
    parse.WorkArea = parse.Storage.upyAlloc(workAreaSize);
    std::size_t assembled = 0;
    const bool accepted = upyparse(&parse) && assemble(&parse, message, &assembled);
    if (!accepted && (parse.ErrorCode == parseSyntaxError || parse.ErrorCode == parseWrongFilter))
      upyerror(parse);
    *record = parse.Record;
    // The position is filled in on success as well, and then tells where the scanner stopped.
    record->Position = parse.Scanner.charPosition;
    // By now assemble has copied everything out of the storage. Damage found here overrides even
    // an accepted command, and the caller's length stays unset.
    if (!parse.Storage.upyFreeAll()) return parseStorageDamaged;
    if (!accepted) return parse.ErrorCode;
    *length = static_cast<std::uint32_t>(assembled);
    return 0;
  } catch (const std::bad_alloc&) {
    // When memory runs out while parsing, the record is still in its cleared state, because it is
    // copied only afterwards.
    return parseNoStorage;
  }
}

std::uint32_t parseIntoContext(CommandServerContext* context, std::string_view text, UpyErrorRecord* record) {
  // The full size is the room that the message may take, and the zeros give assemble a defined
  // header to read.
  context->CommandMessage.assign(commandBufferLength, 0);
  std::uint32_t length = 0;
  const auto result = upyParseCommand(text, context->CommandMessage, &length, record);
  // On failure the length is still 0, so the context is left with an empty message and not with a
  // partial one.
  context->CommandMessage.resize(length);
  return result;
}

}  // namespace kx
