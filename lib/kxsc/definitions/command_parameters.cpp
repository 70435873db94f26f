/*
 * Reads the parameters of a command one after the other and keeps those that the handler's
 * ParameterRules allow. pcfGetParms takes each structure from the reader, finds the Form for its
 * type and lets takeParameter check it and record it in CommandValues; getLeadingParms adds a
 * check of the order. pcfGetAttrSelectors reads a list of selectors instead. The inner steps
 * return a reason, with 0 for success, and the public functions turn it into an error response.
 * They rely on pcfSendErrorResponse giving false, which is why its result is assigned or returned
 * as the verdict.
 */
#include "lib/kxsc/definitions/command_parameters.h"

#include <algorithm>

#include "lib/kxsc/pcf/secret_parameters.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

// Reported in place of an ordinary reason when the data of an integer form is longer than the
// attribute takes.
constexpr std::int32_t errorListTooLong = 0x50007;
constexpr std::int32_t ccsidUtf8 = 1208;
// Size in bytes of the buffer for one converted text. A result that does not fit is refused with
// reasonStringLength.
constexpr std::int32_t longestConverted = 10240;

// What one parameter type demands: the ids it may carry, both ends included, and the reasons for
// refusing it. The same fault thus gets a different reason according to the type it came in.
struct Form {
  std::int32_t type;
  const char* name;
  std::int32_t firstId;
  std::int32_t lastId;
  std::int32_t notTaken;
  std::int32_t wrongStructure;
  std::int32_t givenTwice;
  // Left at 0 by the integer forms. takeParameter reads that as a sign to check the size of the
  // data instead of StringLength.
  std::int32_t wrongLength = 0;
};

// A single value and a list share one range of ids, so the range alone cannot tell whether a list
// is allowed; takesForm decides that.
constexpr Form forms[] = {
    {KXCFT_INTEGER, "KXCFT_INTEGER", 1, lastIntegerId, reasonIntegerNotTaken, reasonIntegerStructure,
     reasonIntegerTwice},
    {KXCFT_INTEGER_LIST, "KXCFT_INTEGER_LIST", 1, lastIntegerId, reasonIntegerListNotTaken,
     reasonIntegerListStructure, reasonIntegerListTwice},
    {KXCFT_STRING, "KXCFT_STRING", lastIntegerId + 1, lastStringId, reasonStringNotTaken,
     reasonStringStructure, reasonStringTwice, reasonStringLength},
    {KXCFT_STRING_LIST, "KXCFT_STRING_LIST", lastIntegerId + 1, lastStringId, reasonStringListNotTaken,
     reasonStringListStructure, reasonStringListTwice, reasonStringListLength},
    {KXCFT_BYTE_STRING, "KXCFT_BYTE_STRING", firstBytesId, lastBytesId, reasonBytesNotTaken,
     reasonBytesStructure, reasonBytesTwice, reasonBytesLength},
};

// Only these ids may come as KXCFT_STRING_LIST. They may also come as a single KXCFT_STRING.
constexpr std::int32_t listsOfTexts[] = {idMessageExit, idSendExit, idReceiveExit, idMessageData, idSendData,
                                         idReceiveData, idNames,    idAddressList, idUserList};
// Texts recorded in UTF-8 whatever character set they arrive in. The others keep the character set
// of the message.
constexpr std::int32_t textsInUtf8[] = {
    idTopicString, idSubscriptionName, idSubscriptionUserData, idSelector, 3163, 3164, 3207};

// Lists of selectors with rules of their own.
constexpr std::int32_t listWithAllAnywhere = 1229;
// This list accepts extraSelector in addition to the known selectors passed by the caller.
constexpr std::int32_t listWithExtraSelector = 1524;
constexpr std::int32_t extraSelector = 1258;

bool isAmong(std::int32_t value, std::span<const std::int32_t> values) {
  return std::ranges::find(values, value) != values.end();
}

// Runs before the parameter is checked, so it must cope with ones that will be refused. That is
// why the values of a list are traced only if the structure is whole.
void traceParameter(const Form& form, const PcfParameter& parameter) {
  if (!traceIsOn()) return;
  const auto id = parameter.Parameter;
  if (form.type == KXCFT_INTEGER)
    return xtr_parms("Parm type %s  Parameter (%d) Value (%d)", form.name, id, parameter.Value);
  if (form.type == KXCFT_STRING) {
    // Copied into a string because %s needs a terminating null, which the data in the message need
    // not have. A secret is replaced by the mask before it reaches the trace.
    const std::string text(isSecretParameter(id) ? secretMask : parameter.Data);
    return xtr_parms("Parm type %s  Parameter (%d) String (%s)", form.name, id, text.c_str());
  }
  xtr_parms("Parm type %s  Parameter (%d) Count (%d)", form.name, id, parameter.Count);
  if (form.type != KXCFT_INTEGER_LIST || !parameter.IsWhole) return;
  for (std::int32_t i = 0; i < parameter.Count; ++i)
    xtr_parms("Value #%d of %d (%d)", i + 1, parameter.Count, parameter.integerAt(i));
}

// ---- One parameter. Each step gives 0, or the reason for refusing it. ----

std::int32_t takeFlag(const PcfParameter& parameter, std::int32_t wrongValue, std::optional<bool>* flag) {
  // The optional tells a flag that was given as 0 from one that was not given. A second one is
  // refused even if it repeats the same value.
  if (*flag) return reasonIntegerTwice;
  if (parameter.Value != 0 && parameter.Value != 1) return wrongValue;
  *flag = parameter.Value == 1;
  return 0;
}

// Replaces the text by its UTF-8 form and lets the parameter refer to the new bytes. They are kept
// in a std::list because its elements stay in place when others are added, so earlier parameters
// still refer to valid text.
std::int32_t convertToUtf8(PcfParameter* parameter, CommandValues* values) {
  auto& text = values->converted.emplace_back(longestConverted, ' ');
  std::int32_t compCode, reason;
  // StringLength goes in as the length of the source and comes back as that of the result.
  vxtConvertCharsFn(ccsidOrProcess(parameter->CodedCharSetId), KXENC_NATIVE, parameter->StringLength,
                    parameter->Data.data(), ccsidUtf8, KXENC_NATIVE, longestConverted, text.data(),
                    &parameter->StringLength, &compCode, &reason);
  switch (reason) {
    case KXRC_NONE: break;
    case KXRC_STORAGE_SHORTAGE: return reasonNoStorageToConvert;
    case KXRC_SOURCE_CCSID_INVALID: return reasonCharacterSet;
    case KXRC_CONVERTED_DATA_TOO_BIG:
    case KXRC_CONVERTED_STRING_TOO_BIG: return reasonStringLength;
    default: return reasonNotConverted;
  }
  // The buffer starts as 10240 blanks, so it is cut to the converted length before Data refers to
  // it.
  text.resize(static_cast<std::size_t>(parameter->StringLength));
  parameter->CodedCharSetId = ccsidUtf8;
  parameter->Data = text;
  return 0;
}

// The length is that of the text, or of each text in a list. A negative one ends here too, since
// hasSoundStructure lets it pass in order to have it refused with wrongLength.
std::int32_t checkLength(const Form& form, std::int32_t longest, PcfParameter* parameter,
                         CommandValues* values) {
  const auto id = parameter->Parameter;
  // A limit of 100 leaves 96 bytes for the topic string.
  if (id == idTopicString) longest -= std::int32_t{sizeof(std::int32_t)};  // its length is kept with it
  // The texts of a list need at least one byte, except those of idNames. A single text may be
  // empty.
  const std::int32_t shortest = form.type == KXCFT_STRING_LIST && id != idNames ? 1 : 0;
  if (parameter->StringLength < shortest || parameter->StringLength > longest) return form.wrongLength;
  if (form.type != KXCFT_STRING || !isAmong(id, textsInUtf8) || parameter->CodedCharSetId == ccsidUtf8)
    return 0;
  if (const auto reason = convertToUtf8(parameter, values); reason != 0) return reason;
  // Checked again because conversion can lengthen a text: an accented letter with one byte in
  // Latin-1 takes two in UTF-8.
  return parameter->StringLength > longest ? form.wrongLength : 0;
}

bool takesForm(const TakenParameter& taken, std::int32_t type) {
  if (type == KXCFT_STRING_LIST) return isAmong(taken.id, listsOfTexts);
  // An attribute of 4 bytes holds one integer and takes no list. One of 64 bytes takes a list of
  // up to 16.
  return type != KXCFT_INTEGER_LIST || taken.longest > std::int32_t{sizeof(std::int32_t)};
}

// Takes its own copy of the parameter, so a conversion changes what is recorded and not what the
// caller holds. The order of the checks decides which reason is reported when several would apply.
std::int32_t takeParameter(const Form& form, PcfParameter parameter, const ParameterRules& rules,
                           CommandValues* values) {
  const auto id = parameter.Parameter;
  if (id < form.firstId || id > form.lastId) return form.notTaken;
  // Must come before the checks that rely on the parameter's lengths and data.
  if (!hasSoundStructure(parameter)) return form.wrongStructure;
  // The flags are handled before the search for duplicates because they are never recorded;
  // takeFlag finds a repetition itself.
  if (form.type == KXCFT_INTEGER && id == idForce && rules.takesForce)
    return takeFlag(parameter, reasonForceValue, &values->force);
  if (form.type == KXCFT_INTEGER && id == idReplace && rules.takesReplace)
    return takeFlag(parameter, reasonReplaceValue, &values->replace);
  // The search goes by id alone, so an integer and an integer list with the same id also count as
  // given twice.
  if (values->find(id) != nullptr) return form.givenTwice;

  const auto* taken = findTaken(rules.taken, id);
  if (taken == nullptr || !takesForm(*taken, form.type)) {
    // Reached both for an unknown id and for a known one in the wrong form. The handler's own
    // reason is preferred if it has one.
    const auto refusal = std::ranges::find(rules.refusals, id, &Refusal::id);
    return refusal == rules.refusals.end() ? form.notTaken : refusal->reason;
  }
  if (form.wrongLength != 0) {
    if (const auto reason = checkLength(form, taken->longest, &parameter, values); reason != 0) return reason;
  } else if (std::ssize(parameter.Data) > taken->longest) {
    // With a limit of 64 bytes, 17 integers make 68 and end here. pcfGetParms turns this value
    // into errorListTooLong and does not send it as a reason.
    return KXRC_UNEXPECTED_ERROR;
  }
  values->recorded.push_back(parameter);
  return 0;
}

// ---- Selectors ----

std::int32_t checkSelectorList(const PcfParameter& list, std::int32_t listId) {
  if (list.Type != KXCFT_INTEGER_LIST) return reasonParameterType;
  if (list.Parameter != listId) return reasonIntegerListNotTaken;
  // Tested before IsWhole so that a negative count gets its own reason.
  if (list.Count < 0) return reasonIntegerListCount;
  return list.IsWhole ? 0 : reasonIntegerListStructure;
}

bool isKnownSelector(std::int32_t selector, std::int32_t listId, std::span<const std::int32_t> known) {
  // Zero is valid only in the two lists of authorities, even if the known selectors should contain
  // it.
  if (selector == 0) return listId == idAuthoritiesToAdd || listId == idAuthoritiesToRemove;
  return isAmong(selector, known) || (listId == listWithExtraSelector && selector == extraSelector);
}

}  // namespace

// Gives a pointer into the caller's array, or null if the id is not there.
const TakenParameter* findTaken(TakenParameters taken, std::int32_t id) {
  const auto found = std::ranges::find(taken, id, &TakenParameter::id);
  return found == taken.end() ? nullptr : &*found;
}

// The pointer holds only until the next parameter is recorded, since push_back may move the
// vector.
const PcfParameter* CommandValues::find(std::int32_t id) const {
  const auto found = std::ranges::find(recorded, id, &PcfParameter::Parameter);
  return found == recorded.end() ? nullptr : &*found;
}

bool hasSoundStructure(const PcfParameter& parameter) {
  const auto length = static_cast<std::size_t>(parameter.StrucLength);
  switch (parameter.Type) {
    case KXCFT_INTEGER: return length == sizeof(KXCFInteger);
    case KXCFT_INTEGER_FILTER: return length == sizeof(KXCFIntegerFilter);
    case KXCFT_INTEGER_LIST:
      // A list with 12 bytes of values must state the size of KXCFIntegerList plus 12.
      return parameter.IsWhole && length == sizeof(KXCFIntegerList) + parameter.Data.size();
    // A negative length has a reason of its own.
    default: return length % sizeof(std::int32_t) == 0 && (parameter.IsWhole || parameter.StringLength < 0);
  }
}

// Looks only at the count stated in the header, with both bounds allowed, and reads no parameter.
bool checkParameterCount(CommandServerContext* context, const PcfReader& reader, std::int32_t least,
                         std::int32_t most) {
  const auto count = reader.header().ParameterCount;
  if (count < least) return pcfSendErrorResponse(context, reasonTooFewParameters);
  return count <= most || pcfSendErrorResponse(context, reasonTooManyParameters);
}

bool checkNothingLeft(CommandServerContext* context, const PcfReader& reader) {
  return reader.left() == 0 || pcfSendErrorResponse(context, reasonMessageLength);
}

// Reads count parameters and reports the wrong ones as it goes, so one command may get several
// error responses. Earlier contents of values are dropped, including converted texts that
// parameters may still refer to.
bool pcfGetParms(CommandServerContext* context, PcfReader* reader, std::int32_t count,
                 const ParameterRules& rules, CommandValues* values) {
  *values = {};
  bool accepted = true;
  std::int32_t internalError = 0;
  for (; count > 0; --count) {
    const auto parameter = reader->next();
    if (!parameter) return pcfSendErrorResponse(context, reasonMessageLength);
    if (parameter->isFilter()) {
      if (rules.errorOfFilter != 0) internalError = rules.errorOfFilter;
      // A filter uses up one of the count but is not recorded, so values may end up with fewer
      // parameters than were read.
      continue;
    }
    const auto form = std::ranges::find(forms, parameter->Type, &Form::type);
    if (form == std::end(forms)) {
      accepted = pcfSendErrorResponse(context, reasonParameterType, naming(parameter->Parameter));
      continue;
    }
    traceParameter(*form, *parameter);
    const auto reason = takeParameter(*form, *parameter, rules, values);
    if (reason == KXRC_UNEXPECTED_ERROR)
      internalError = errorListTooLong;
    else if (reason != 0)
      accepted = pcfSendErrorResponse(context, reason, naming(parameter->Parameter));
    // With a wrong structure the start of the next one is in doubt, so reading on would give false
    // errors.
    if (reason == form->wrongStructure) break;
  }
  // An internal error is answered once, after the loop, and fails the command even if the
  // parameters were otherwise accepted. Of several, the last one counts.
  return internalError == 0 ? accepted : refuseAsInternalError(context, internalError);
}

// Reads exactly as many parameters as the rules name, then compares them place by place. If A and
// B are expected and B and A arrive, both places are wrong and two responses are sent.
bool getLeadingParms(CommandServerContext* context, PcfReader* reader, const ParameterRules& rules,
                     CommandValues* values) {
  if (!pcfGetParms(context, reader, static_cast<std::int32_t>(rules.taken.size()), rules, values))
    return false;
  bool inOrder = true;
  for (std::size_t i = 0; i < rules.taken.size(); ++i)
    if (i >= values->recorded.size() || values->recorded[i].Parameter != rules.taken[i].id)
      inOrder = pcfSendErrorResponse(context, reasonParameterOrder, naming(rules.taken[i].id));
  return inOrder;
}

bool pcfGetAttrSelectors(CommandServerContext* context, PcfReader* reader, std::int32_t all,
                         std::int32_t listId, std::span<const std::int32_t> known,
                         std::vector<std::int32_t>* selectors) {
  const auto list = reader->next();
  if (!list) return pcfSendErrorResponse(context, reasonMessageLength);
  if (const auto reason = checkSelectorList(*list, listId); reason != 0)
    return pcfSendErrorResponse(context, reason, naming(list->Parameter));

  *selectors = integersOf(*list);
  // The value for all counts only if it stands alone, except in listWithAllAnywhere. Beside others
  // it is treated as an ordinary selector and must be a known one.
  if (all != 0 && isAmong(all, *selectors) && (selectors->size() == 1 || listId == listWithAllAnywhere)) {
    selectors->assign(known.begin(), known.end());
    return true;
  }
  bool accepted = true;
  for (auto selector = selectors->begin(); selector != selectors->end(); ++selector) {
    const ErrorDetail detail{idSelectorInError, *selector};
    // Looks only at what follows, so a repetition is reported at its earlier place. In 5, 9, 5 the
    // first 5 is refused; 9 and the last 5 are then no longer checked against the known selectors,
    // because accepted is already false.
    if (isAmong(*selector, {selector + 1, selectors->end()}))
      accepted = pcfSendErrorResponse(context, reasonIntegerListTwice, detail);
    else if (accepted && !isKnownSelector(*selector, listId, known))
      accepted = pcfSendErrorResponse(context, KXRC_SELECTOR_INVALID, detail);
  }
  return accepted;
}

// A count of zero or less gives an empty result. The structure should have been checked before,
// since the items are read by the stated count.
std::vector<std::int32_t> integersOf(const PcfParameter& parameter) {
  if (parameter.Type == KXCFT_INTEGER) return {parameter.Value};
  std::vector<std::int32_t> values;
  for (std::int32_t i = 0; i < parameter.Count; ++i) values.push_back(parameter.integerAt(i));
  return values;
}

std::vector<std::string> textsOf(const PcfParameter& parameter) {
  if (parameter.Type == KXCFT_STRING) return {std::string(parameter.text())};
  std::vector<std::string> texts;
  for (std::int32_t i = 0; i < parameter.Count; ++i) {
    const auto item = parameter.stringAt(i);
    texts.emplace_back(fieldText(item.data(), item.size()));
  }
  return texts;
}

}  // namespace kx
