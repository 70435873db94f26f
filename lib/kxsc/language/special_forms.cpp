/*
 * Reads the names and makes the final checks for commands that differ from the common form. The
 * read functions take tokens and fill Name, NameExtension and NameId; the others run once all is
 * read, look at the parameters given so far and add those that are implied. A plain false leaves
 * ErrorCode as it is, while fail puts a more exact number there.
 */
#include "lib/kxsc/language/special_forms.h"

#include "lib/kxsc/language/commands.h"

namespace kx {
namespace {

constexpr TextValue ownProfile{"SELF"};

bool hasValue(const UpyParseState& parse, std::int32_t id, Word word) {
  // An integer that was not given equals no value, so the answer is then false. The attribute must
  // exist and know the word, as both lookups are dereferenced.
  return givenInteger(parse, id) == findWord(findAttribute(id)->values, word)->value;
}

std::string_view specificText(const std::optional<TextValue>& value) {
  // A missing text and a lone asterisk both become empty, so callers that care must test for the
  // asterisk themselves.
  return value && !value->isLoneAsterisk ? value->text : "";
}

bool upyImplySelfProfile(UpyParseState* parse) {
  // All three must hold: the type is the queue manager, the match is exact, and no profile was
  // typed. Otherwise nothing is added, which is no failure.
  if (!hasValue(*parse, idObjectType, kwQMGR) ||
      givenInteger(*parse, idAuthorityOptions) != matchExactProfile ||
      !upyStringAbsent(*parse, idProfileName))
    return true;
  return upyAddString(parse, {.id = idProfileName, .slot = workArea}, ownProfile);
}

}  // namespace

bool readOptionalName(UpyParseState* parse, const CommandToken& object) {
  return !takeOpening(parse, object) || readText(parse, &parse->Name);
}

bool readOptionalAsterisk(UpyParseState* parse, const CommandToken& object) {
  return !takeOpening(parse, object) || (takeToken(parse, TK_ASTERISK) && takeToken(parse, TK_RPAREN));
}

bool readClusterOrNamelist(UpyParseState* parse, const CommandToken&) {
  CommandToken keyword;
  // If the first attempt fails, the separator it took waits again, so the second attempt finds it.
  if (!takeSeparatedKeyword(parse, kwCLUSTER, &keyword) && !takeSeparatedKeyword(parse, kwCLUSNL, &keyword))
    return false;
  parse->Record.Object = objectCodeOf(keyword.word);
  if (keyword.word == kwCLUSNL) parse->NameId = idClusterNamelist;
  return takeOpening(parse, keyword) && readText(parse, &parse->Name);
}

bool readConnection(UpyParseState* parse, const CommandToken& object) {
  if (!takeOpening(parse, object) || !readText(parse, &parse->Name)) return false;
  CommandToken keyword;
  return !takeSeparatedKeyword(parse, kwEXTCONN, &keyword) ||
         (takeOpening(parse, keyword) && readText(parse, &parse->NameExtension));
}

bool checkNameNotBlank(UpyParseState* parse) {
  const bool isBlank =
      parse->Row->name.isTopicText ? parse->Name->wasEmpty : parse->Name->text.starts_with(' ');
  return !isBlank || fail(parse, parseBlankName);
}

bool checkTransmissionQueue(UpyParseState* parse) {
  const bool sends = hasValue(*parse, idChannelType, kwSDR) || hasValue(*parse, idChannelType, kwSVR);
  return !sends || !upyStringAbsent(*parse, idTransmissionQueue) || fail(parse, parseNoTransmissionQueue);
}

bool checkTopicString(UpyParseState* parse) {
  return !upyStringAbsent(*parse, idTopicString);
}

bool checkSubscriptionNamed(UpyParseState* parse) {
  if (parse->Name) return true;
  parse->NameId = idSubscriptionId;
  // Without a name the identifier has to tell which subscription is meant.
  return !upyStringAbsent(*parse, idSubscriptionId);
}

bool placeConnectionToStop(UpyParseState* parse) {
  const auto& extension = parse->NameExtension;
  // With an extension, neither part may be a pattern, not even a lone asterisk.
  if (extension && (parse->Name->isGeneric || extension->isGeneric)) return false;
  return upyAddConnId(parse, idConnectionId, parse->Name->text, specificText(extension));
}

// The asterisk alone stands for all connections, or for the usual extension. No other pattern is taken.
bool placeConnectionToDisplay(UpyParseState* parse) {
  const TextValue& connection = *parse->Name;
  const auto& extension = parse->NameExtension;
  // The flags differ for a pattern such as AB*, and also for '*' in quotes, which textOf does not
  // mark as a lone asterisk.
  if (connection.isGeneric != connection.isLoneAsterisk) return false;
  if (extension && extension->isGeneric != extension->isLoneAsterisk) return false;
  if (!upyAddConnId(parse, connection.isGeneric ? idGenericConnectionId : idConnectionId,
                    specificText(connection), specificText(extension)))
    return false;
  // Everything is implied only for one specific connection without attributes.
  if (parse->HasAttributes || connection.isGeneric || (extension && extension->isGeneric)) return true;
  return implySelector(parse, idConnectionInfoAll) && selectAll(parse);
}

// Only the queue manager itself needs no profile.
bool upyAuthRecCommand(UpyParseState* parse) {
  const bool hasType = givenInteger(*parse, idObjectType).has_value();
  if (!upyStringAbsent(*parse, idProfileName)) return hasType || fail(parse, parseNoObjectType);
  // With neither type nor profile it stays a plain false; a type alone gets the more exact number
  // below.
  if (!hasType) return false;
  if (!hasValue(*parse, idObjectType, kwQMGR)) return fail(parse, parseNoProfile);
  return upyAddString(parse, {idProfileName}, ownProfile);
}

bool completeAuthorityDisplay(UpyParseState* parse) {
  // Has to come before upyImplySelfProfile, which reads this option.
  if (!givenInteger(*parse, idAuthorityOptions) &&
      !upyAddInt(parse, idAuthorityOptions, matchProfiles, anyInteger, 0))
    return false;
  return upyImplySelfProfile(parse) && (!parse->Selectors.empty() || selectAll(parse));
}

}  // namespace kx
