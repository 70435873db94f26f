/*
 * Checks the form of values that a plain length or range cannot judge: connection names, OCSP
 * URLs, CipherSpecs and distinguished names. The checks work on views and keep no state between
 * calls. Those for revocation settings send the error response themselves, while the other two
 * only return false and leave the answer to the caller. Names are not looked up on any network.
 */
#include "lib/kxsc/definitions/value_checks.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "lib/comms/tls/cipher_specs.h"
#include "lib/kxsc/definitions/responses.h"
#include "lib/kxsc/vocabulary/keywords.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr auto nothing = std::string_view::npos;

bool isBlank(std::string_view value) {
  // The length is given because a plain literal would end at its NUL, and fields may be padded
  // with either character.
  return value.find_first_not_of({" \0", 2}) == nothing;
}

// ---- Numbers ----

bool pcfIsDigits(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == nothing;
}

bool pcfIsDecimalNumber(std::string_view text) {
  return pcfIsDigits(trimmed(text, " "));
}

bool pcfIsHexNumber(std::string_view text) {
  text = trimmed(text, " ");
  // More than two characters, so that a digit follows the prefix: 0x2F passes and 0x alone does
  // not.
  return text.size() > 2 && (text.starts_with("0x") || text.starts_with("0X")) &&
         text.find_first_not_of("0123456789abcdefABCDEF", 2) == nothing;
}

bool hasHostAndPort(std::string_view value, std::size_t open) {
  constexpr std::size_t longestPort = 5;
  const auto close = value.find(')', open);
  // open is the position of the parenthesis, so 0 means that no host stands before it.
  if (open == 0 || close == nothing) return false;
  const auto port = value.substr(open + 1, close - open - 1);
  // In host(8080) open is 4 and close is 9, which leaves the four digits between them. Blanks
  // inside the parentheses fail, as nothing is trimmed here.
  return port.size() <= longestPort && pcfIsDigits(port);
}

// ---- CipherSpecs ----

std::vector<std::string_view> itemsOf(std::string_view list) {
  std::vector<std::string_view> items;
  for (auto comma = list.find(','); comma != nothing; comma = list.find(',')) {
    items.push_back(list.substr(0, comma));
    list.remove_prefix(comma + 1);
  }
  // What follows the last comma is an item too, so an empty list gives one empty item and not
  // none.
  items.push_back(list);
  return items;
}

bool isEnabled(std::string_view name, std::string_view weak) {
  return weak.starts_with("ALL") || std::ranges::any_of(itemsOf(weak), [&](std::string_view item) {
           return fieldText(item.data(), item.size()) == name;
         });
}

bool isNumericCipherSpec(std::string_view value) {
  const auto items = itemsOf(value);
  // Hexadecimal, decimal, hexadecimal, each with blanks allowed around it, as in "0x2F, 128,
  // 0x01".
  return items.size() == 3 && pcfIsHexNumber(items[0]) && pcfIsDecimalNumber(items[1]) &&
         pcfIsHexNumber(items[2]);
}

// ---- Distinguished names ----

constexpr std::string_view nameSeparators = ";,";

// Rows of one group are names of one attribute, which may stand once. Without a group it may repeat.
constexpr struct {
  // The equals sign is part of the prefix, so S= does not match ST=, and the order of the rows
  // does not matter.
  std::string_view prefix;
  // A bit for the mask of attributes already seen. 0 never collides with the mask, which lets OU
  // and DC repeat.
  std::uint32_t group;
} nameAttributes[] = {
    {"CN=", 0x10},
    {"L=", 0x400},
    {"S=", 0x800},
    {"SP=", 0x800},
    {"ST=", 0x800},
    {"C=", 0x2000},
    {"O=", 0x100},
    {"OU=", 0},
    {"T=", 0x20},
    {"SERIALNUMBER=", 0x1},
    {"MAIL=", 0x4},
    {"E=", 0x8},
    {"USERID=", 0x2},
    {"UID=", 0x2},
    {"DC=", 0},
    {"STREET=", 0x200},
    {"PC=", 0x1000},
    {"UNSTRUCTUREDNAME=", 0x4000},
    {"UNSTRUCTUREDADDRESS=", 0x8000},
    {"DNQ=", 0x10000},
};

// Passes over each hit that has a backslash right before it: in a\;b;c the search for a semicolon
// gives position 4, not 2. npos if none is left.
std::size_t findUnescaped(std::string_view text, std::string_view wanted, std::size_t from) {
  auto at = text.find_first_of(wanted, from);
  while (at != nothing && at > 0 && text[at - 1] == '\\') at = text.find_first_of(wanted, at + 1);
  return at;
}

// The length of the attribute's value that the text begins with.
std::optional<std::size_t> pcfParseDNAttr(std::string_view text) {
  const auto start = text.find_first_not_of(' ');
  if (start == nothing || nameSeparators.find(text[start]) != nothing) {
    xtr_parms("unescaped separator at start of attribute");
    return std::nullopt;
  }
  // An unquoted value runs to the next separator or, where npos comes back, to the end of the
  // text. Leading blanks count in the length, since the caller removes it from the start of text.
  if (text[start] != '"') return std::min(text.size(), findUnescaped(text, nameSeparators, start));
  // Separators between the quotes belong to the value: "a,b",O=x gives 5, the position behind the
  // closing quote.
  if (const auto quote = findUnescaped(text, "\"", start + 1); quote != nothing) return quote + 1;
  xtr_parms("unmatched double-quote");
  return std::nullopt;
}

}  // namespace

bool pcfCheckConnName(CommandServerContext* context, std::string_view value, bool required) {
  const auto open = value.find('(');
  // A value with a parenthesis must have the full form even where it is optional. Without one,
  // only a blank value that is required fails.
  const bool valid = open == nothing ? !required || !isBlank(value) : hasHostAndPort(value, open);
  return valid || refuseWithTexts(context, reasonMalformedAddress, spellingOf(kwCONNAME));
}

bool pcfCheckOCSPUrl(CommandServerContext* context, std::string_view value, bool required) {
  const auto colon = value.find(':');
  const bool valid = isBlank(value) ? !required : colon != nothing && value.substr(colon).starts_with("://");
  return valid || refuseWithTexts(context, reasonMalformedAddress, spellingOf(kwOCSPURL));
}

bool pcfCheckCipherSpec(std::string_view value, const CipherPermissions& permissions) {
  if (isBlank(value)) return true;
  const CipherSpec* spec = findCipherSpec(value);
  // A value that is no known name may still be the numeric form.
  if (spec == nullptr) return isNumericCipherSpec(value);
  const std::uint32_t flags = spec->Flags;
  // An SSL 3.0 spec goes by ssl30 and then by the last test, whatever its weak flag says. For
  // other protocols the list of weak names alone decides on a weak spec, and the last test is
  // skipped.
  if (spec->Protocol == protocolSsl30) {
    if (!permissions.ssl30) return false;
  } else if ((flags & CIPHERSPEC_WEAK) != 0) {
    return isEnabled(spec->Name, permissions.weak);
  }
  return permissions.restricted || (flags & CIPHERSPEC_UNLISTED) == 0;
}

bool pcfCheckDN(std::string_view value, bool* isEmpty) {
  *isEmpty = true;
  // Each turn removes separators, one prefix and one value, so the text shrinks until only
  // separators are left or something does not fit.
  for (std::uint32_t taken = 0;;) {
    const auto start = value.find_first_not_of(" ;,");
    if (start == nothing) return true;
    value.remove_prefix(start);
    // A repeated attribute finds no row and fails like an unknown one: in S=a,ST=b the first sets
    // 0x800 and the second is refused. The comparison is case-sensitive and allows no blank before
    // the equals sign.
    const auto attribute = std::ranges::find_if(nameAttributes, [&](const auto& row) {
      return value.starts_with(row.prefix) && (row.group & taken) == 0;
    });
    if (attribute == std::end(nameAttributes)) {
      xtr_parms("unknown DN attribute");
      return false;
    }
    *isEmpty = false;
    taken |= attribute->group;
    value.remove_prefix(attribute->prefix.size());
    const auto length = pcfParseDNAttr(value);
    // By now isEmpty is false, so it has a meaning for the caller only when the result is true.
    if (!length) return false;
    value.remove_prefix(*length);
  }
}

}  // namespace kx
