// From the text of a selection to its handle.
#include <memory>
#include <new>

#include "base/src/selection/character_classes.h"
#include "base/src/selection/grammar_actions.h"
#include "base/src/selection/tracing.h"

namespace kx {
namespace {

constexpr std::int32_t ccsidKatakana =
    290;  // its small letters are not where the other EBCDIC pages have them
// Describes text that was UTF-8 from the start as well as text that convertToUtf8 has made.
constexpr TextEncoding utf8{
    ccsidUtf8, {CcsidEncoding::utf8, CcsidType::utf8}, LexerEngine::ascii, NameEncoding::utf8};

ResultCode because(const char* reason, ResultCode code) {
  xtr_parms("%s", reason);
  return code;
}

// Sorts out what needs no parsing. Null with length 0 means no selection, null with another length
// is an error, and so is a pointer with length 0. A negative length counts as no selection, so the
// view below gets a positive one.
ResultCode checkText(const KXCHARV& text, Precedence precedence) {
  if (text.StringPtr == nullptr) {
    return text.StringLength == 0 ? because("NULL selector discovered", KSI_RC_NO_SELECTION)
                                  : rcSelectionStringInvalid;
  }
  if (text.StringLength == 0) {
    xtr_parms("Invalid length/ptr combination: ptr %p", text.StringPtr);
    return rcSelectionStringInvalid;
  }
  if (text.StringLength < 0) return KSI_RC_NO_SELECTION;

  const std::string_view bytes(static_cast<const char*>(text.StringPtr), text.StringLength);
  xtr_data_detail(componentSelection, selectionFunctionParse, "Selection Data", bytes.data(), bytes.size());
  xtr_parms("Selector: Length (%d) CCSID (%d) Precedence(%d)", text.StringLength, text.CodedCharSetId,
            static_cast<int>(precedence));
  // Blank means zero bytes here. A text of spaces passes, and is recognised in parse.
  if (bytes.find_first_not_of('\0') == bytes.npos)
    return because("Blank selector discovered", KSI_RC_NO_SELECTION);
  // Comes last, so that a missing or malformed text gets its own code even when only the extended
  // provider is in use.
  if (precedence == Precedence::extendedOnly) {
    return because(
        "Standard selection has been disabled. Passing to the extended message selection provider.",
        KSI_RC_EXTENDED_SELECTION);
  }
  return rcOk;
}

TextEncoding encodingOf(std::int32_t ccsid, CcsidClass kind) {
  const IdentifierClasses* classes = nullptr;
  // Asks only whether classes exist; the pointer is not used further. The first question for a
  // CCSID also builds them, and may throw std::bad_alloc, which compile catches.
  const auto isReadable = [&] { return ccsid != ccsidKatakana && ksiCheckCCSID(ccsid, &classes) == rcOk; };
  switch (kind.encoding) {
    case CcsidEncoding::utf16:
    case CcsidEncoding::ucs2: return {ccsid, kind, LexerEngine::unicode, NameEncoding::ucs2Little};
    case CcsidEncoding::utf8:
      // Returns the constant and not the given CCSID, so the text counts as ccsidUtf8 from here
      // on.
      if (isReadable()) return utf8;
      break;
    case CcsidEncoding::ascii:
      if (isReadable()) return {ccsid, kind, LexerEngine::ascii, NameEncoding::ascii};
      break;
    case CcsidEncoding::ebcdic:
      if (isReadable()) return {ccsid, kind, LexerEngine::ebcdic, NameEncoding::ebcdic};
      break;
    case CcsidEncoding::mixedEbcdic:
    // Pages of mixed width have no engine and go the way of those that are not readable:
    // LexerEngine::none, which makes takeText convert them.
    case CcsidEncoding::mixedAscii: break;
  }
  return {ccsid, kind, LexerEngine::none, NameEncoding::utf8};
}

// Without an engine the text must be converted first.
ResultCode ksiChooseLexer(std::int32_t ccsid, TextEncoding* encoding) {
  FunctionTrace trace(componentSelection, selectionFunctionChooseLexer);
  CcsidClass kind{};
  // A non-zero code is a failure. Only an unknown CCSID is blamed on the caller's text.
  if (const ResultCode code = xcsQueryCCSIDType(ccsid, &kind)) {
    return trace.result(code == rcUnknownCcsid ? rcSelectionCcsidInvalid : rcSelectionUnexpected);
  }
  *encoding = encodingOf(ccsid, kind);
  xtr_parms("conv: %d, parsefunc: %d, type: %d, encoding: %d, zrftype: %u",
            encoding->lexerEngine == LexerEngine::none, static_cast<int>(encoding->lexerEngine),
            static_cast<int>(kind.type), static_cast<int>(kind.encoding),
            static_cast<unsigned>(encoding->nameEncoding));
  return rcOk;
}

ResultCode convertToUtf8(ksiSelection& selection) {
  // Room for four bytes of UTF-8 per byte of input, the most that one character takes: 10 bytes
  // get 40. The call then sets length to what was used.
  std::string converted(4 * selection.textCopy.size(), '\0');
  std::size_t length = converted.size();
  const ResultCode code = xcsConvertString(selection.encoding.ccsid, ccsidUtf8, selection.textCopy.data(),
                                           selection.textCopy.size(), converted.data(), &length);
  // Both codes mean that the text does not suit its CCSID. Others, such as a lack of storage, are
  // reported as unexpected.
  if (code == rcNotConvertible || code == rcUnknownCcsid) return rcSelectionCcsidInvalid;
  if (code != rcOk) return rcSelectionUnexpected;
  selection.textCopy.assign(converted, 0, length);
  // Has to change together with the text, since the engine is chosen by it.
  selection.encoding = utf8;
  return rcOk;
}

// The handle gets a copy of the text, in an encoding that an engine reads.
ResultCode takeText(ksiSelection& selection, const KXCHARV& text) {
  std::int32_t ccsid = text.CodedCharSetId;
  // These two values name no code page themselves, so they are replaced before the type is looked
  // up.
  if (ccsid == KXCCSID_PROCESS || ccsid == KXCCSID_DEFAULT) xcsGetQMCCSID(&ccsid);
  if (const ResultCode code = ksiChooseLexer(ccsid, &selection.encoding)) return code;

  selection.textCopy.assign(static_cast<const char*>(text.StringPtr), text.StringLength);
  if (selection.encoding.lexerEngine == LexerEngine::none) {
    if (const ResultCode code = convertToUtf8(selection)) return code;
  }
  // textLength counts units and not bytes: 12 bytes of wide text make 6. An odd number of bytes
  // would leave half a unit at the end and is refused.
  const std::size_t unit = selection.encoding.isWide() ? sizeof(char16_t) : 1;
  if (selection.textCopy.size() % unit != 0) {
    xtr_parms("UCS2 selection string has an odd number of chars: %d", text.StringLength);
    return rcSelectionStringInvalid;
  }
  selection.textLength = selection.textCopy.size() / unit;
  return rcOk;
}

ResultCode parse(ksiSelection& selection, Precedence precedence) {
  xtr_FNC_data(componentSelection, selectionFunctionParse, "Selection string to be parsed",
               selection.textCopy.data(), selection.textCopy.size());
  const int result = yyparse(selection);
  if (result == 0) return rcOk;
  // The grammar fails on pure whitespace as well, so this is asked before the failure is called a
  // syntax error.
  if (!selection.hasContent) return because("Parser saw only whitespace.", KSI_RC_NO_SELECTION);
  xtr_parms("Parsing error, rc from yyparse: %d", result);
  // A selection that refers to the message body may be valid for the extended provider though this
  // parser fails on it. It is passed on, unless the caller allows standard selection only.
  if (!selection.refersToBody) return rcSelectionSyntaxError;
  if (precedence != Precedence::standardOnly) return KSI_RC_EXTENDED_SELECTION;
  return because("Selector references body, but extended message selection disabled.",
                 rcSelectionNeedsProvider);
}

ResultCode refuseNeverTrue(const ksiSelector& root) {
  // The root is a literal when the whole selection has come down to one value. Only a truth of yes
  // can select messages; no and unknown are both refused, with different trace texts.
  if (root.kind != NodeKind::literal || root.tokInfo->value.truth == Truth::yes) return rcOk;
  return because(ksiIsBoolean(root.tokInfo->value) ? "Selector always false because tree resolved to FALSE"
                                                   : "Selector always false because no properties exist",
                 rcSelectionAlwaysFalse);
}

// Whether the selection is: the one name that the lexer noted, "=", and an identifier as text.
ResultCode ksiGetMatchOption(ksiSelection& selection) {
  // Every way out before the last returns rcOk: a selection that does not fit the pattern is no
  // error, only without a match option.
  const FunctionTrace trace(componentSelection, selectionFunctionGetMatchOption);
  const ksiSelector& root = *selection.root;
  if (selection.matchOption == matchNone || root.identifierCount != 1 || root.op != OP_EQ) return rcOk;
  // Checked before the children are read, because the code below takes one of them for a literal
  // with a token.
  if (root.height > 2) return because("JMS match option but string too complex", rcOk);

  // The name may stand on either side of "=", and the literal is then the other child.
  const ksiValue& literal = root.child[root.child[0]->kind == NodeKind::identifier ? 1 : 0]->tokInfo->value;
  if (!ksiIsString(literal)) return because("Unexpected combination of types", rcOk);
  if (!hasIdentifierPrefix(literal.bytes, selection.encoding))
    return because("value did not begin with ID:", rcOk);
  MessageIdentifier identifier{};
  std::size_t length = 0;
  if (readIdentifier(literal.bytes, selection.encoding, &identifier, &length) != rcOk) {
    return because("Problem with the selector value", rcOk);
  }
  // Stored only after the identifier was read in full, so a failed attempt leaves no partial
  // value.
  selection.matchValue = identifier;
  xtr_parms("JMS match option %d detected", selection.matchOption);
  return KSI_RC_MATCH_OPTION;
}

// The order matters: parse needs the copied text and its encoding, and the last two steps need the
// root that parse leaves. Because of noexcept, an exception other than std::bad_alloc would end
// the program.
ResultCode compile(ksiSelection& selection, const KXCHARV& text, Precedence precedence) noexcept {
  try {
    if (const ResultCode code = takeText(selection, text)) return code;
    if (const ResultCode code = parse(selection, precedence)) return code;
    if (const ResultCode code = refuseNeverTrue(*selection.root)) return code;
    const ResultCode code = ksiGetMatchOption(selection);
    // The lexer notes a name before it is known whether the whole selection fits. The note is
    // withdrawn here unless ksiGetMatchOption has confirmed it.
    if (code != KSI_RC_MATCH_OPTION) selection.matchOption = matchNone;
    return code;
  } catch (const std::bad_alloc&) {
    recordSelectionFailure({"compile", __LINE__}, selectionFunctionParse, 78, rcNoStorage, textNoMemory);
    return rcSelectionUnexpected;
  }
}

}  // namespace

// The caller owns the handle that is returned. Otherwise the result is null and reason says why,
// which includes the codes for no selection and for extended selection.
ksiSelection* ksiParseSelector(const KXCHARV& selectionString, bool stringOrdering, Precedence precedence,
                               ResultCode* reason) noexcept {
  FunctionTrace trace(componentSelection, selectionFunctionParse);
  *reason = trace.result(checkText(selectionString, precedence));
  if (*reason != rcOk) return nullptr;

  std::unique_ptr<ksiSelection> selection(ksiAllocSelection());
  // Set before compile runs, so that the handle already carries it while the text is parsed.
  if (selection) selection->stringOrdering = stringOrdering;
  *reason =
      trace.result(selection ? compile(*selection, selectionString, precedence) : rcSelectionUnexpected);
  // KSI_RC_MATCH_OPTION is a success that carries extra news, so the handle goes out with it. With
  // other codes the unique_ptr frees it.
  return *reason == rcOk || *reason == KSI_RC_MATCH_OPTION ? selection.release() : nullptr;
}

}  // namespace kx
