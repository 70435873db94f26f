// Inquire and set.
#include <algorithm>
#include <tuple>

#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind inquireVerb{.function = 82, .history = 0x21};
constexpr VerbKind setVerb{.function = 83, .history = 0x35};

constexpr std::int32_t mostAttributes = 256;
constexpr std::int32_t longestCharAttrs = 65536;

struct AttributeArguments {
  KXHCONN hconn;
  KXHOBJ hobj;
  std::int32_t selectorCount;
  std::int32_t* selectors;
  std::int32_t intAttrCount;
  std::int32_t* intAttrs;
  std::int32_t charAttrLength;
  char* charAttrs;

  auto addresses() {
    return std::tuple(&hconn, &hobj, &selectorCount, &selectors, &intAttrCount, &intAttrs, &charAttrLength,
                      &charAttrs);
  }
};

// ---- The work ----

bool checkArguments(VerbFrame& verb, const AttributeArguments& attributes) {
  if (attributes.selectorCount < 0) {
    verb.fail(KXRC_SELECTOR_COUNT_NEGATIVE);
  } else if (attributes.selectorCount > mostAttributes) {
    verb.fail(KXRC_SELECTOR_COUNT_TOO_LARGE);
  } else if (attributes.selectorCount > 0 && attributes.selectors == nullptr) {
    verb.fail(KXRC_SELECTOR_INVALID);
  } else if (attributes.intAttrCount < 0 || attributes.intAttrCount > mostAttributes) {
    verb.fail(KXRC_INT_ATTR_COUNT_INVALID);
  } else if (attributes.charAttrLength < 0) {
    verb.fail(KXRC_CHAR_ATTRS_LENGTH_INVALID);
  }
  return !verb.failed();
}

void exchangeAttributes(VerbFrame& verb, SegmentType type, AttributeArguments& attributes) {
  // An array that is not there has no room, whatever its count says.
  VerbRequest request{.Type = type,
                      .ObjectHandle = &attributes.hobj,
                      .Selectors = attributes.selectors,
                      .SelectorCount = attributes.selectorCount,
                      .IntAttrs = attributes.intAttrs,
                      .IntAttrCount = attributes.intAttrs != nullptr ? attributes.intAttrCount : 0,
                      .CharAttrs = attributes.charAttrs,
                      .CharAttrLength = attributes.charAttrs != nullptr ? attributes.charAttrLength : 0};
  do exchange(verb, request);
  while (isReconnected(verb));
}

void inquire(VerbFrame& verb, AttributeArguments& attributes) {
  if (!exitsBefore(verb, zutCallApiExitsBeforeInq, attributes.addresses()) ||
      !checkArguments(verb, attributes))
    return;
  const auto integers = std::count_if(attributes.selectors, attributes.selectors + attributes.selectorCount,
                                      [](std::int32_t selector) { return selector <= KXIA_LAST; });
  attributes.intAttrCount = std::min(attributes.intAttrCount, static_cast<std::int32_t>(integers));
  if (isAvailable(verb)) exchangeAttributes(verb, requestInquire, attributes);
}

void set(VerbFrame& verb, AttributeArguments& attributes) {
  if (!exitsBefore(verb, zutCallApiExitsBeforeSet, attributes.addresses()) ||
      !checkArguments(verb, attributes))
    return;
  const std::int32_t length = attributes.charAttrLength;
  if (length > longestCharAttrs || (length > 0 && attributes.charAttrs == nullptr))
    return verb.fail(KXRC_CHAR_ATTRS_INVALID);
  if (isAvailable(verb)) exchangeAttributes(verb, requestSet, attributes);
}

// ---- Trace ----

void traceNumbers(const VerbFrame& verb, std::string_view title, const std::int32_t* numbers,
                  std::int32_t count) {
  constexpr auto size = static_cast<std::int64_t>(sizeof *numbers);
  traceArray(verb, title, numbers, count * size, mostAttributes * size);
}

void traceObjectAndSelectors(const VerbFrame& verb, const AttributeArguments& attributes) {
  traceNumber(verb, "Hconn:", attributes.hconn);
  traceNumber(verb, "Hobj:", attributes.hobj);
  traceNumber(verb, "Selectorcount:", attributes.selectorCount);
  traceNumbers(verb, "Selectors:", attributes.selectors, attributes.selectorCount);
  traceNumber(verb, "Intattrcount:", attributes.intAttrCount);
}

void traceInquireStart(const VerbFrame& verb, const AttributeArguments& attributes) {
  traceStart(verb, "KXINQ");
  traceObjectAndSelectors(verb, attributes);
  traceText(verb, "Intattrs      : Output Parm");
  traceNumber(verb, "Charattrlength:", attributes.charAttrLength);
  traceText(verb, "Charattrs     : Output Parm");
  traceOutcomeToCome(verb);
}

void traceInquireEnd(const VerbFrame& verb, const AttributeArguments& attributes) {
  traceEnd(verb, "KXINQ");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", attributes.hconn);
  traceText(verb, "Hobj          : Input  Parm");
  traceNumber(verb, "Hobj:", attributes.hobj);
  traceText(verb, "Selectorcount : Input  Parm");
  traceText(verb, "Selectors     : Input  Parm");
  traceText(verb, "Intattrcount  : Input  Parm");
  traceNumbers(verb, "Intattrs:", attributes.intAttrs, attributes.intAttrCount);
  traceText(verb, "Charattrlength: Input  Parm");
  traceArray(verb, "Charattrs:", attributes.charAttrs, attributes.charAttrLength, longestCharAttrs);
  traceOutcome(verb);
  xtr_parms("KXI:KXINQ HConn=%08X HObj=%08X rc=%08X", attributes.hconn, attributes.hobj, *verb.reason);
}

void traceSetStart(const VerbFrame& verb, const AttributeArguments& attributes) {
  traceStart(verb, "KXSET");
  traceObjectAndSelectors(verb, attributes);
  traceNumbers(verb, "Intattrs:", attributes.intAttrs, attributes.intAttrCount);
  traceNumber(verb, "Charattrlength:", attributes.charAttrLength);
  traceArray(verb, "Charattrs:", attributes.charAttrs, attributes.charAttrLength, longestCharAttrs);
  traceOutcomeToCome(verb);
}

void traceSetEnd(const VerbFrame& verb, const AttributeArguments& attributes) {
  traceEnd(verb, "KXSET");
  traceOutcome(verb);
  xtr_parms("KXI:KXSET HConn=%08X HObj=%08X rc=%08X", attributes.hconn, attributes.hobj, *verb.reason);
}

}  // namespace

// ---- The verbs ----

void rreqKXINQ(KXHCONN hconn, KXHOBJ hobj, std::int32_t selectorCount, const std::int32_t* selectors,
               std::int32_t intAttrCount, std::int32_t* intAttrs, std::int32_t charAttrLength,
               char* charAttrs, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{inquireVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  AttributeArguments attributes{hconn,        hobj,     selectorCount,  const_cast<std::int32_t*>(selectors),
                                intAttrCount, intAttrs, charAttrLength, charAttrs};
  lockConnection(verb, hconn);
  noteStart(verb, hobj, selectorCount);
  if (traceIsOn()) traceInquireStart(verb, attributes);

  carryOut(verb, [&] { inquire(verb, attributes); });

  exitsAfter(verb, zutCallApiExitsAfterInq, attributes.addresses());
  noteEnd(verb);
  if (traceIsOn()) traceInquireEnd(verb, attributes);
}

void rreqKXSET(KXHCONN hconn, KXHOBJ hobj, std::int32_t selectorCount, const std::int32_t* selectors,
               std::int32_t intAttrCount, const std::int32_t* intAttrs, std::int32_t charAttrLength,
               const char* charAttrs, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{setVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  AttributeArguments attributes{hconn,          hobj,
                                selectorCount,  const_cast<std::int32_t*>(selectors),
                                intAttrCount,   const_cast<std::int32_t*>(intAttrs),
                                charAttrLength, const_cast<char*>(charAttrs)};
  lockConnection(verb, hconn);
  noteStart(verb, hobj, selectorCount);
  if (traceIsOn()) traceSetStart(verb, attributes);

  carryOut(verb, [&] { set(verb, attributes); });

  exitsAfter(verb, zutCallApiExitsAfterSet, attributes.addresses());
  noteEnd(verb);
  if (traceIsOn()) traceSetEnd(verb, attributes);
}

}  // namespace kx
