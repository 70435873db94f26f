/*
 * Checks the name from a certificate against a filter, one attribute of the filter after the
 * other. rsiSslMatchPeerName recognises the attribute at the front, matchAttribute looks up its
 * value in the name, and rsiSslCompareDNAttr takes the filter's value off and compares. Search
 * carries over from round to round which single attributes have been used and where the next OU
 * and DC are looked for. Values stay escaped until PlainValue prepares them for comparison,
 * because separators and wildcards can only be told from escaped characters before that. The first
 * attribute that fails ends the match.
 */
#include "base/src/peername/peer_name_matching.h"

#include <algorithm>
#include <optional>

#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

enum PeerNameFunction : int {
  matchPeerName = 937,
  findAttribute,
  measureAttribute,
  findString,
  compareAttribute
};

struct PeerNameAttribute {
  std::string_view Name;
  NameAttribute Bit;  // synonyms have the same
  // May occur several times, and is then matched in order of occurrence. The others may stand once
  // in the filter and once in the name.
  bool Repeatable = false;
};

// The order of rows is free, because the "=" keeps one name from being the beginning of another:
// "SP=" does not start with "S=". Names are compared exactly, so "cn=" finds no row.
constexpr PeerNameAttribute PeerNameAttrTable[] = {
    {"CN=", attributeCommonName},
    {"L=", attributeLocality},
    {"S=", attributeState},
    {"SP=", attributeState},
    {"ST=", attributeState},
    {"C=", attributeCountry},
    {"O=", attributeOrganisation},
    {"OU=", attributeUnit, true},
    {"T=", attributeTitle},
    {"SERIALNUMBER=", attributeSerialNumber},
    {"MAIL=", attributeMail},
    {"E=", attributeEmail},
    {"USERID=", attributeUserId},
    {"UID=", attributeUserId},
    {"DC=", attributeDomain, true},
    {"STREET=", attributeStreet},
    {"PC=", attributePostalCode},
    {"UNSTRUCTUREDNAME=", attributeUnstructuredName},
    {"UNSTRUCTUREDADDRESS=", attributeUnstructuredAddress},
    {"DNQ=", attributeQualifier},
};

constexpr std::string_view separators = ",;";

// ---- Text ----

const PeerNameAttribute* attributeAt(std::string_view text) {
  const auto* found =
      std::ranges::find_if(PeerNameAttrTable, [&](const auto& row) { return text.starts_with(row.Name); });
  return found == std::end(PeerNameAttrTable) ? nullptr : found;
}

void skip(std::string_view* text, std::string_view characters) {
  // When nothing else is left, the search gives npos and the minimum empties the text.
  text->remove_prefix(std::min(text->find_first_not_of(characters), text->size()));
}

// The length of the text when there is none.
std::size_t findUnescaped(std::string_view text, std::string_view characters) {
  // A backslash is stepped over together with its character: in a\,b,c the search for a comma
  // gives 4, not 2. A backslash at the very end steps one too far, hence the minimum below.
  std::size_t at = 0;
  while (at < text.size() && characters.find(text[at]) == std::string_view::npos)
    at += text[at] == '\\' ? 2 : 1;
  return std::min(at, text.size());
}

bool endsWithUnescaped(std::string_view text, char character) {
  if (!text.ends_with(character)) return false;
  text.remove_suffix(1);
  // Backslashes pair off from the left, so only an odd number escapes the last character: a\* ends
  // with a plain star, a\\* with a wildcard. Where nothing but backslashes precede, npos + 1 is 0
  // and they are counted in full.
  const auto backslashes = text.size() - (text.find_last_not_of('\\') + 1);
  return backslashes % 2 == 0;
}

// The text excludes the quotes. Only a quoted value whose second quote is missing has closed as
// false.
struct Value {
  std::string_view text;  // still escaped
  bool quoted = false;
  bool closed = true;
};

// Takes the value that the text begins with off it.
Value rsiSslMeasureDNAttr(std::string_view* text, bool trim) {
  FunctionTrace trace(componentClient, measureAttribute);
  if (trim) skip(text, " ");
  Value value{.text = {}, .quoted = text->starts_with('"')};
  if (value.quoted) {
    text->remove_prefix(1);
    value.text = text->substr(0, findUnescaped(*text, "\""));
    value.closed = value.text.size() < text->size();
    // Steps over the closing quote too. Without one, the value already reaches to the end, and the
    // minimum keeps the cut within the text.
    text->remove_prefix(std::min(value.text.size() + 1, text->size()));
    return value;
  }
  // The separator stays in front of the remaining text. Trailing blanks are then dropped for a
  // filter value only, except for one that a backslash protects.
  value.text = text->substr(0, findUnescaped(*text, separators));
  text->remove_prefix(value.text.size());
  while (trim && endsWithUnescaped(value.text, ' ')) value.text.remove_suffix(1);
  return value;
}

// Goes from attribute to attribute, so that nothing inside a value is ever taken for one. Afterwards `rest`
// is what follows the value.
std::optional<std::string_view> rsiSslFindDNAttr(std::string_view* rest, const PeerNameAttribute& wanted) {
  FunctionTrace trace(componentClient, findAttribute);
  xtr_parms("Searching for DN attribute '%s' (%s)", wanted.Name.data(), "L2R");
  for (skip(rest, " ,;"); !rest->empty(); skip(rest, " ,;")) {
    // Looked up before the name is cut off, since the rows include the "=".
    const PeerNameAttribute* attribute = attributeAt(*rest);
    const auto endOfName = findUnescaped(*rest, "=,;");
    rest->remove_prefix(endOfName);
    // An entry that reaches a separator or the end without "=" has no value and is passed over.
    if (!rest->starts_with('=')) continue;
    rest->remove_prefix(1);
    const auto value = rsiSslMeasureDNAttr(rest, false);
    rest->remove_prefix(findUnescaped(*rest, separators));  // whatever follows a closing quote
    // Compares the bit and not the name, so S= in the filter finds ST= in the certificate. A value
    // of another attribute has been consumed by now and cannot be searched by mistake.
    if (attribute == nullptr || attribute->Bit != wanted.Bit) continue;
    xtr_parms("This is the correct attribute");
    return value.text;
  }
  xtr_parms("The attribute does not exist in the search string");
  // No value at all, which differs from an attribute that is present with an empty value.
  return {};
}

// ---- Values ----

// Without escapes and in upper case.
class PlainValue {
 public:
  explicit PlainValue(std::string_view text) {
    for (std::size_t at = 0; at < text.size() && length_ < sizeof characters_; ++at) {
      // Drops the backslash and keeps what it protects; a lone one at the end stands for itself.
      if (text[at] == '\\' && at + 1 < text.size()) ++at;
      const char character = text[at];
      characters_[length_++] =
          character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
    }
  }
  std::string_view text() const { return {characters_, length_}; }

 private:
  // No name is long enough to match a value that had to be cut.
  char characters_[longestDistinguishedName];
  std::size_t length_ = 0;
};

bool rsiSslFindString(std::string_view text, std::string_view pattern) {
  FunctionTrace trace(componentClient, findString);
  // An empty value fails even for an empty pattern. The filter value ** therefore wants at least
  // one character, while * takes an empty value as well.
  return !text.empty() && text.find(pattern) != std::string_view::npos;
}

// Takes the filter's value off the filter.
bool rsiSslCompareDNAttr(std::string_view* filter, std::string_view found) {
  FunctionTrace trace(componentClient, compareAttribute);
  // Consumes the filter's value before the outcome is known, so the filter then stands at the next
  // separator.
  auto [wanted, quoted, closed] = rsiSslMeasureDNAttr(filter, true);
  if (!closed) {
    xtr_parms("rsiSslMeasureDNAttr failed");
    return false;
  }
  // CN= with nothing after it accepts whatever value was found, whereas CN="" goes on and matches
  // an empty value only.
  if (wanted.empty() && !quoted) return true;
  if (wanted == "*") {
    xtr_parms("Single wildcard attribute");
    return true;
  }
  // Wildcards are recognised while the text is still escaped: \* begins with a backslash and so
  // remains an ordinary star. After PlainValue the two would look alike.
  const bool anyStart = wanted.starts_with('*');
  if (anyStart) wanted.remove_prefix(1);
  const bool anyEnd = endsWithUnescaped(wanted, '*');
  if (anyEnd) wanted.remove_suffix(1);

  const PlainValue plainWanted(wanted), plainFound(found);
  const auto pattern = plainWanted.text(), value = plainFound.text();
  xtr_FNC_data(componentClient, compareAttribute, "Compare value 1", pattern.data(), pattern.size());
  xtr_FNC_data(componentClient, compareAttribute, "Compare value 2", value.data(), value.size());
  xtr_parms("Buffer sizes are 0x%zX and 0x%zX. Wildcards is 0x%X", pattern.size(), value.size(),
            (anyStart ? 1U : 0U) | (anyEnd ? 2U : 0U));
  // With *lab* the pattern is LAB and is found inside TEST LAB; with *lab the value has to end
  // with it.
  if (anyStart) return anyEnd ? rsiSslFindString(value, pattern) : value.ends_with(pattern);
  return anyEnd ? value.starts_with(pattern) : value == pattern;
}

// ---- The filter ----

struct Search {
  std::string_view name;
  std::string_view afterUnit;  // each OU and DC of the filter stands for the next one of the name
  std::string_view afterDomain;
  std::uint32_t seen = 0;
};

ResultCode matchAttribute(Search* search, const PeerNameAttribute& attribute, std::string_view* filter) {
  std::string_view whole = search->name;
  // A single attribute is searched from the start of the name, through a local copy. OU and DC go
  // on where the last one ended: against OU=A,OU=X,OU=B, the filter OU=A,OU=B compares its B with
  // X and fails.
  std::string_view* rest = !attribute.Repeatable            ? &whole
                           : attribute.Bit == attributeUnit ? &search->afterUnit
                                                            : &search->afterDomain;
  const auto found = rsiSslFindDNAttr(rest, attribute);
  if (!found) return peerNameDiffers;
  if (!attribute.Repeatable) {
    search->seen |= attribute.Bit;
    xtr_parms("Checking this DN attribute does not occur again");
    // The search continues behind the first occurrence. A second one is refused before the values
    // are compared, as it would be open which of them counts.
    if (rsiSslFindDNAttr(rest, attribute)) return peerNameNotCheckable;
  }
  // Only now is the name taken off the filter, which leaves its value in front for the comparison.
  filter->remove_prefix(attribute.Name.size());
  return rsiSslCompareDNAttr(filter, *found) ? rcOk : peerNameDiffers;
}

std::string_view unknownAttributeAt(std::string_view filter) {
  constexpr std::size_t longestShown = 17;
  filter = filter.substr(0, longestShown);
  // The search for "=" starts at the second character, so that text beginning with "=" is not
  // reported as empty.
  return filter.substr(0, filter.find('=', 1));
}

}  // namespace

ResultCode rsiSslMatchPeerName(Work* work, std::string_view filter, std::string_view name,
                               std::string_view* offending) {
  FunctionTrace trace(componentClient, matchPeerName);
  xtr_FNC_data(componentClient, matchPeerName, "pPeer", filter.data(), filter.size());
  xtr_FNC_data(componentClient, matchPeerName, "pCertDN", name.data(), name.size());
  if (name.size() > longestDistinguishedName) {
    xtr_parms("Certificate DN too long for buffer: %zu", name.size());
    if (work != nullptr) rrxError2(&work->Error, peerNameNotCheckable, {.text = {"????"}});
    return trace.result(peerNameNotCheckable);
  }

  Search search{name, name, name};
  for (skip(&filter, " ,;"); !filter.empty(); skip(&filter, " ,;")) {
    const PeerNameAttribute* attribute = attributeAt(filter);
    // Synonyms share a bit, so ST= after S= counts as a repetition. OU and DC never enter the set
    // and may come again.
    if (attribute == nullptr || (search.seen & attribute->Bit) != 0) {
      if (offending != nullptr) *offending = unknownAttributeAt(filter);
      return trace.result(peerFilterNotValid);
    }
    if (const auto result = matchAttribute(&search, *attribute, &filter); result != rcOk)
      return trace.result(result);
  }
  // Also the result for a filter with nothing but blanks and separators, which asks for nothing.
  return rcOk;
}

}  // namespace kx
