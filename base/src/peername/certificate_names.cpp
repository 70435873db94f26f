// No general decoder: two counters tell which field of the certificate the walk is in.
#include "base/src/peername/certificate_names.h"

#include <algorithm>
#include <cstdint>
#include <new>
#include <optional>
#include <ranges>
#include <utility>
#include <vector>

#include "base/src/peername/peer_name_matching.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

using namespace std::string_view_literals;

enum CertificateFunction : int { parseDer = 997, getCertificateNames = 999 };

// ---- What is collected ----

struct CertDNAttribute {
  // Ties the row to the entries: textOf compares it with their Attribute.
  NameAttribute Bit;
  std::string_view Name;
  std::string_view Identifier = {};  // its content octets; none for what stands in no distinguished name
};

// In the order of the texts.
constexpr CertDNAttribute attributes[] = {
    {attributeSerialNumber, "SERIALNUMBER="},
    {attributeMail, "MAIL="},
    {attributeEmail, "E=", "\x2A\x86\x48\x86\xF7\x0D\x01\x09\x01"},         // 1.2.840.113549.1.9.1
    {attributeUserId, "UID=", "\x09\x92\x26\x89\x93\xF2\x2C\x64\x01\x01"},  // 0.9.2342.19200300.100.1.1
    {attributeCommonName, "CN=", "\x55\x04\x03"},                           // 2.5.4.3
    {attributeTitle, "T=", "\x55\x04\x0C"},
    {attributeUnit, "OU=", "\x55\x04\x0B"},
    {attributeDomain, "DC=", "\x09\x92\x26\x89\x93\xF2\x2C\x64\x01\x19"},
    {attributeOrganisation, "O=", "\x55\x04\x0A"},
    {attributeStreet, "STREET=", "\x55\x04\x09"},
    {attributeLocality, "L=", "\x55\x04\x07"},
    {attributeState, "ST=", "\x55\x04\x08"},
    {attributePostalCode, "PC=", "\x55\x04\x11"},
    {attributeCountry, "C=", "\x55\x04\x06"},
    {attributeUnstructuredName, "UNSTRUCTUREDNAME="},
    {attributeUnstructuredAddress, "UNSTRUCTUREDADDRESS="},
    {attributeQualifier, "DNQ=", "\x55\x04\x2E"},
};
// Content octets only, without tag and length. The first one packs two numbers: 0x55 is 85, or 2 *
// 40 + 5; then 0x1D is 29 and 0x11 is 17.
constexpr auto alternativeNamesIdentifier = "\x55\x1D\x11"sv;  // 2.5.29.17

struct CertDNEntry {
  NameAttribute Attribute;
  std::string Value;  // as the text has it
};
using Entries = std::vector<CertDNEntry>;

// Values of the subsection count within the part that is signed.
enum Field : std::uint32_t {
  // The number that count() has reached when the walk stands on that field. With the version field
  // as 1 and the serial number as 2, the signature algorithm is 3, the validity 5 and the public
  // key 7, so the names fall on 4 and 6. takeVersion adjusts the count where the version field is
  // absent.
  fieldVersion = 1,
  fieldSerialNumber = 2,
  fieldIssuer = 4,
  fieldSubject = 6,
  firstOptionalField = 8,
  lastField = 10
};

// Levels: the certificate, its three sections, the fields of the first. In a name, a set, a sequence, and
// then an attribute's identifier and value.
constexpr std::uint32_t sectionLevel = 1, fieldLevel = 2, attributeLevel = 5, deepestLevel = 32;
constexpr std::uint32_t lastSection = 3;
// The encoded number is one below the usual name: 2 stands for V3, which is why the trace adds 1.
constexpr std::uint8_t version3 = 2;

// Shared by the whole recursion of one call. Section and Subsection stay 0 until the first
// INTEGER, and Failed is never cleared once it is set.
struct CertDNWalkState {
  bool Failed = false;
  bool Started = false;  // by the first INTEGER
  // Decided anew at each element of the field level, and valid for what lies inside that element.
  bool InVersionField = false;
  // The version as read, held back until takeSerialNumber has checked its range and copies it to
  // Version.
  std::uint8_t SavedOctet = 0;
  std::uint8_t Version = 0;
  std::uint32_t Section = 0;
  std::uint32_t Subsection = 0;
  NameAttribute Pending = attributeNone;  // what the next value of a name is
  // Set by the extension's identifier and kept over a "critical" mark, until the octet string with
  // the list arrives.
  bool AlternativeNamesFollow = false;
  std::uint32_t AlternativeNameLevel = 0;  // of the list's own elements, while it is walked
  Entries Issuer;
  Entries Subject;
};

// Only raises the flag. The loops of rriParseDER see it on their way back, so the caller must
// still return at once.
void stop(CertDNWalkState* state, const char* why) {
  xtr_parms("%s", why);
  state->Failed = true;
}

// ---- Values ----

// No value can pass for a shorter one, nor for several attributes. `valueText` in the TLS toolkit's
// cms/certificates.cpp must quote alike.
std::string textValue(std::string_view octets) {
  // A zero octet would end the text early for a reader of C strings, such as the %s traces below.
  // The whole value becomes blanks of the same length: four octets with a zero among them give
  // four blanks.
  if (octets.find('\0') != std::string_view::npos) return std::string(octets.size(), ' ');
  // Nothing here could end the value or open a quotation, so it stands unquoted. An empty value
  // also leaves here, as an empty text.
  if (octets.find_first_of(",;\"\\") == std::string_view::npos) return std::string(octets);
  // The quotes protect commas and semicolons, a backslash protects quotes and backslashes: the
  // octets a,"b become "a,\"b" in the text.
  std::string quoted = "\"";
  for (const char octet : octets) {
    if (octet == '"' || octet == '\\') quoted += '\\';
    quoted += octet;
  }
  return quoted += '"';
}

std::string serialNumberValue(std::string_view octets) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string text;
  // Unsigned, because a negative char would shift to a negative index into the digits. Leading
  // zero octets are kept, as the number is shown octet by octet and not computed.
  for (const unsigned char octet : octets) {
    if (!text.empty()) text += ':';
    text += {digits[octet >> 4], digits[octet & 0xF]};
  }
  return text;
}

std::string addressValue(std::string_view octets) {
  std::string text;
  // The octets C0 00 02 01 give 192.0.2.1. The length is not checked, so sixteen octets give
  // sixteen decimal numbers with dots between them.
  for (const unsigned char octet : octets) text.append(text.empty() ? "" : ".").append(std::to_string(octet));
  return text;
}

void rriSTOREDNATTR(Entries* list, NameAttribute attribute, std::string value) {
  list->push_back({attribute, std::move(value)});
}

// ---- Elements ----

constexpr std::uint8_t tagBits = 0x1F, constructedBit = 0x20;
// Numbers from the low five bits of an identifier. The class bits are dropped, so a comparison
// with these does not tell a context-specific element from a universal one.
enum Tag : std::uint8_t {
  tagInteger = 2,
  tagOctetString = 4,
  tagObjectIdentifier = 6,
  tagSequence = 16,
  tagSet = 17,
  tagBmpString = 30
};
// Whole identifier octets, class included: 0xA0 is context-specific 0x80, constructed 0x20 and
// number 0, while 0x82 is 0x80 with number 2.
enum Identifier : std::uint8_t { versionField = 0xA0, mailName = 0x81, dnsName = 0x82, addressName = 0x87 };

// The content is a view into the caller's certificate bytes, not a copy. What is to be kept has to
// be turned into a string first.
struct Element {
  std::uint8_t identifier;
  std::string_view content;

  std::uint8_t tag() const { return identifier & tagBits; }
};

// Takes the element off the bytes. None when it does not end within them, or has no definite length.
std::optional<Element> takeElement(std::string_view* bytes, std::uint32_t* length) {
  // A length octet below this is the length itself. From here up, its low bits count the length
  // octets that follow: 82 01 0A means two octets, and 1 * 256 + 10 gives 266.
  constexpr std::uint8_t longForm = 0x80;
  if (bytes->size() < 2) return {};
  const auto identifier = static_cast<std::uint8_t>((*bytes)[0]);
  *length = static_cast<std::uint8_t>((*bytes)[1]);
  bytes->remove_prefix(2);
  if (*length >= longForm) {
    const std::size_t octets = *length - longForm;
    // 0x80 alone announces an indefinite length and leaves no octets to read, so it is refused
    // together with a length that is cut off.
    if (octets == 0 || octets > bytes->size()) return {};
    *length = 0;
    for (const unsigned char octet : bytes->substr(0, octets)) *length = *length << 8 | octet;
    bytes->remove_prefix(octets);
  }
  // The bytes are the content of the enclosing element, so this also keeps a child from reaching
  // beyond its parent.
  if (*length > bytes->size()) return {};
  const Element element{identifier, bytes->substr(0, *length)};
  // Leaves the caller at the next element of the same level.
  bytes->remove_prefix(*length);
  return element;
}

// The tag is the index. A null entry means that no type is traced: 6, 16 and 17 are handled by
// dispatch before a primitive gets this far.
const char* typeName(std::uint8_t tag) {
  constexpr const char* names[] = {nullptr,        "BOOLEAN",      "INTEGER",        "BIT STRING",
                                   "OCTET STRING", "NULL",         nullptr,          "OBJECT DESCRIPTOR",
                                   "EXTERNAL",     "REAL (float)", "ENUMERATED",     "EMBEDDED PDV",
                                   "UTF8 STRING",  "RELATIVE OID", nullptr,          nullptr,
                                   nullptr,        nullptr,        "NUMERIC STRING", "PRINTABLE STRING"};
  constexpr std::uint8_t utcTime = 23, generalizedTime = 24;
  // Tags from 20 on have no row. Of these, 23 and 24 are times, 31 gets no name, and the rest are
  // reported as strings.
  if (tag < std::size(names)) return names[tag];
  if (tag == utcTime || tag == generalizedTime) return "UTC/GENERALIZED TIME";
  return tag == tagBits ? nullptr : "OTHER STRING";
}

void tracePrimitive(const CertDNWalkState& state, const Element& element, std::uint32_t level) {
  if (!traceIsOn()) return;
  xtr_parms("LEVEL(%u) CERTSEC(%u) CERTSUBSEC(%u) DER ENCODED ID/TAG(%u/%u) LEN(%zu)", level, state.Section,
            state.Subsection, element.identifier, element.tag(), element.content.size());
  if (const char* name = typeName(element.tag())) xtr_parms("%s type", name);
  xtr_data_detail(componentClient, parseDer, {}, element.content.data(), element.content.size());
}

// ---- Fields ----

bool isInName(const CertDNWalkState& state) {
  return state.Section == 1 && (state.Subsection == fieldIssuer || state.Subsection == fieldSubject);
}

// Without a version field, the first number is the serial number.
void takeVersion(CertDNWalkState* state, const Element& element) {
  // The first INTEGER led here, but a further primitive inside the version field comes here too,
  // since the count moves on only at the field level.
  if (element.tag() != tagInteger) return stop(state, "First certificate value is not an integer type");
  // The first INTEGER stands directly among the fields. Setting the count to 2 at once makes the
  // next field 3, so that issuer and subject are still met at 4 and 6.
  if (!state->InVersionField) {
    xtr_parms("The certificate is implicitly a V1 certificate");
    state->Subsection = fieldSerialNumber;
    return rriSTOREDNATTR(&state->Subject, attributeSerialNumber, serialNumberValue(element.content));
  }
  if (element.content.size() != 1) return stop(state, "The certificate version unknown !");
  state->SavedOctet = static_cast<std::uint8_t>(element.content[0]);
}

void takeSerialNumber(CertDNWalkState* state, const Element& element) {
  if (element.tag() != tagInteger) return stop(state, "First certificate value is not an integer type");
  // SavedOctet is still 0 when the version field was read as V1; 2 is the highest number taken.
  // Only after this check does Version change, and with it the way count() treats sections.
  if (state->SavedOctet > version3) return stop(state, "The certificate version unknown !");
  state->Version = state->SavedOctet;
  xtr_parms("The certificate is a V%d certificate", state->Version + 1);
  rriSTOREDNATTR(&state->Subject, attributeSerialNumber, serialNumberValue(element.content));
}

// What lies deeper is inside a value, and must not pass for an attribute.
void takeNameValue(CertDNWalkState* state, const Element& element, std::uint32_t level) {
  // Emptied even when the value is then turned down, so one identifier can name one value at most.
  const auto attribute = std::exchange(state->Pending, attributeNone);
  if (attribute == attributeNone || level != attributeLevel) return xtr_parms("Unknown value !");
  // The octets of wide characters may spell somebody else's name.
  const bool wide = element.tag() == tagBmpString;
  // The wide value becomes blanks of its own length, so the attribute is still listed and still
  // counts as present.
  rriSTOREDNATTR(state->Subsection == fieldIssuer ? &state->Issuer : &state->Subject, attribute,
                 wide ? std::string(element.content.size(), ' ') : textValue(element.content));
}

void takeIdentifier(CertDNWalkState* state, std::string_view identifier, std::uint32_t level) {
  // Extensions come after the seven fixed fields. The same identifier inside a name or the public
  // key does not start a list of alternative names.
  if (state->Subsection >= firstOptionalField && identifier == alternativeNamesIdentifier) {
    xtr_parms("Next Value may be MAIL=, UNSTRUCTURENAME= or UNSTRUCTUREDADDRESS=");
    state->AlternativeNamesFollow = true;
  }
  if (!isInName(*state)) return;
  const auto* found = std::ranges::find(attributes, identifier, &CertDNAttribute::Identifier);
  // The rows without an identifier hold an empty one. An empty identifier from the certificate
  // would find the first of them, SERIALNUMBER=, if it were not excluded here.
  const bool known = level == attributeLevel && !identifier.empty() && found != std::end(attributes);
  // An unknown identifier also clears what an earlier one left, so its value cannot go under the
  // earlier name.
  state->Pending = known ? found->Bit : attributeNone;
  if (known)
    xtr_parms("Next Value is %s", found->Name.data());
  else
    xtr_parms("Unknown OID...");
}

void takeAlternativeName(CertDNWalkState* state, const Element& element, std::uint32_t level) {
  xtr_parms("Parsing SubjectAlternativeName ID(%u)", element.tag());
  // A directory name in the list is constructed, and the walk goes down into it. Its parts arrive
  // here one or more levels deeper and are not alternative names themselves.
  if (level != state->AlternativeNameLevel) return;
  switch (element.identifier) {
    case mailName: return rriSTOREDNATTR(&state->Subject, attributeMail, textValue(element.content));
    case dnsName:
      return rriSTOREDNATTR(&state->Subject, attributeUnstructuredName, textValue(element.content));
    case addressName:
      return rriSTOREDNATTR(&state->Subject, attributeUnstructuredAddress, addressValue(element.content));
    default: return;
  }
}

// Gets what dispatch has not used elsewhere. The first INTEGER starts the counting; after that the
// counters alone decide whether a value is version, serial number, part of a name or of no
// interest.
void takePrimitive(CertDNWalkState* state, const Element& element, std::uint32_t level) {
  tracePrimitive(*state, element, level);
  if (!state->Started && element.tag() == tagInteger) {
    // The first INTEGER is either the serial number at level 2 or the version at level 3, inside
    // its field. Nearer to the root it cannot belong to a certificate.
    if (level < fieldLevel) return stop(state, "Unexpected location of first integer value !");
    state->Started = true;
    state->Section = 1;
    state->Subsection = fieldVersion;
  }
  // Holds back what comes before the first INTEGER as well as the sections with the signature.
  if (state->Section != 1) return;
  if (state->Subsection == fieldVersion) return takeVersion(state, element);
  if (state->Subsection == fieldSerialNumber) return takeSerialNumber(state, element);
  if (isInName(*state)) takeNameValue(state, element, level);
}

// ---- The walk ----

void rriParseDER(std::string_view bytes, std::uint32_t level, CertDNWalkState* state);

// What stands before the extension's value, which is its mark "critical", is passed over.
void walkAlternativeNames(CertDNWalkState* state, const Element& element, std::uint32_t level) {
  if (element.tag() != tagOctetString) return;
  // Cleared before going down, or dispatch would send the list's own elements back to this
  // function.
  state->AlternativeNamesFollow = false;
  // The octet string holds one sequence, and the names are that sequence's elements: found at
  // level 5, it has the sequence at 6 and the names at 7.
  state->AlternativeNameLevel = level + 2;
  rriParseDER(element.content, level + 1, state);
  // Zero means that no list is being walked; without it, primitives of later extensions would be
  // taken for alternative names.
  state->AlternativeNameLevel = 0;
}

void dispatch(CertDNWalkState* state, const Element& element, std::uint32_t level) {
  if (level == fieldLevel) state->InVersionField = element.identifier == versionField;
  // Comes before the constructed test, so that what precedes the octet string is passed over
  // without going into it.
  if (state->AlternativeNamesFollow) return walkAlternativeNames(state, element, level);
  // Goes before the test for alternative names, because the list's sequence must be opened to
  // reach them.
  if ((element.identifier & constructedBit) != 0) return rriParseDER(element.content, level + 1, state);
  if (state->AlternativeNameLevel != 0) return takeAlternativeName(state, element, level);
  // A sequence or set is opened even when its identifier lacks the constructed bit.
  if (element.tag() == tagSequence || element.tag() == tagSet)
    return rriParseDER(element.content, level + 1, state);
  if (element.tag() == tagObjectIdentifier) return takeIdentifier(state, element.content, level);
  takePrimitive(state, element, level);
}

// Sections are told apart only in a certificate of version 3.
void count(CertDNWalkState* state, std::uint32_t level) {
  if (!state->Started) return;
  // takePrimitive has set Section to 1, so the signature algorithm makes it 2, the signature 3,
  // and a fourth element stops the walk. Subsection goes back to 0 so that identifiers there do
  // not pass for extensions.
  if (state->Version == version3 && level == sectionLevel) {
    ++state->Section;
    state->Subsection = 0;
  } else if (state->Section == 1 && level == fieldLevel) {
    ++state->Subsection;
  }
  if (state->Section > lastSection) stop(state, "Too many certificate sections");
  if (state->Subsection > lastField) stop(state, "Too many certificate subsections");
}

// Walks the elements of one level and reaches the deeper ones through dispatch, which calls back
// with level + 1. The certificate itself is level 0.
void rriParseDER(std::string_view bytes, std::uint32_t level, CertDNWalkState* state) {
  FunctionTrace trace(componentClient, parseDer);
  xtr_data_detail(componentClient, parseDer, {}, bytes.data(), bytes.size());
  const auto given = bytes.size();
  while (!bytes.empty() && !state->Failed) {
    // Counts before the element is taken, so that the handlers find the counters already on its
    // field.
    count(state, level);
    if (state->Failed) return;
    std::uint32_t length = 0;
    const auto element = takeElement(&bytes, &length);
    // The level limit bounds the recursion, however the input is nested. An element that is too
    // deep fails like one with a bad length.
    if (element && level <= deepestLevel) {
      dispatch(state, *element, level);
    } else {
      xtr_parms("Invalid Encoded Length (%u) > (%zu/%zu)", length, given - 1, given);
      state->Failed = true;
    }
  }
}

std::string textOf(const Entries& entries) {
  constexpr std::size_t longestText = 1022;
  std::string text;
  // The table gives the order of kinds, the reversed entries the order within a kind: units stored
  // as Lab, then Team come out as OU=Team,OU=Lab.
  for (const auto& attribute : attributes) {
    for (const auto& entry : entries | std::views::reverse) {
      if (entry.Attribute != attribute.Bit) continue;
      // Leaves out this value and the remaining ones of its kind, while later kinds may still fit.
      // The text's size includes its last comma, which is removed below, so 1022 holds for the
      // result.
      if (text.size() + attribute.Name.size() + entry.Value.size() > longestText) break;
      text.append(attribute.Name).append(entry.Value).append(",");
    }
  }
  // Removing from an empty text is undefined, and a certificate may have given no entries.
  if (!text.empty()) text.pop_back();
  return text;
}

}  // namespace

ResultCode rriGetCertDNs(std::string_view der, CertificateNames* names) {
  FunctionTrace trace(componentClient, getCertificateNames);
  try {
    CertDNWalkState state;
    rriParseDER(der, 0, &state);
    // Returns before the names are touched. Both texts are then built in full before the
    // assignment, so running out of memory in one of them also leaves the old names.
    if (state.Failed) return trace.result(certificateNotReadable);
    *names = {textOf(state.Issuer), textOf(state.Subject)};
  } catch (const std::bad_alloc&) {
    xtr_parms("Out of memory in rriSTOREDNATTR");
    return trace.result(certificateNotReadable);
  }
  xtr_parms("SSLCERTI('%s')", names->SSLCERTI.c_str());
  xtr_parms("SSLPEER('%s')", names->SSLPEER.c_str());
  return rcOk;
}

}  // namespace kx
