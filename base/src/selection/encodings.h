// How the text of a selection is encoded, and the few names that the language knows in each encoding.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "platform/common/code_pages.h"
#include "platform/utilities/property_lookup.h"

namespace kx {

enum class LexerEngine : std::int32_t { none = 0, ascii = 1, ebcdic = 2, unicode = 3 };

// Names and strings of a selection stay in this form, and property values are fetched in it.
struct TextEncoding {
  std::int32_t ccsid = 0;
  CcsidClass ccsidClass{};
  LexerEngine lexerEngine = LexerEngine::none;
  NameEncoding nameEncoding = NameEncoding::none;

  bool isWide() const { return lexerEngine == LexerEngine::unicode; }
  bool isUtf8() const { return ccsidClass.encoding == CcsidEncoding::utf8; }
};

// The characters that the language gives a meaning have these places in every EBCDIC code page that it reads
// directly. 0 for any other.
constexpr unsigned char ebcdicOf(char ascii) {
  struct Run {
    std::string_view characters;
    unsigned char first;
  };
  constexpr Run runs[] = {{"ABCDEFGHI", 0xC1}, {"JKLMNOPQR", 0xD1}, {"STUVWXYZ", 0xE2},   {"abcdefghi", 0x81},
                          {"jklmnopqr", 0x91}, {"stuvwxyz", 0xA2},  {"0123456789", 0xF0}, {".<(+", 0x4B},
                          {"*)", 0x5C},        {"-/", 0x60},        {",%_>", 0x6B},       {":", 0x7A},
                          {"'=\"", 0x7D}};
  for (const Run& run : runs) {
    for (std::size_t place = 0; place < run.characters.size(); ++place) {
      if (run.characters[place] == ascii) return static_cast<unsigned char>(run.first + place);
    }
  }
  return 0;
}

class ksiPropName {
 public:
  consteval explicit ksiPropName(std::string_view name) : ascii_(name) {
    for (std::size_t place = 0; place < name.size(); ++place) {
      ebcdic_[place] = static_cast<char>(ebcdicOf(name[place]));
      wide_[2 * place + 1] = name[place];
    }
  }

  constexpr std::string_view in(NameEncoding encoding) const {
    switch (encoding) {
      case NameEncoding::ascii:
      case NameEncoding::utf8: return ascii_;
      case NameEncoding::ebcdic: return {ebcdic_.data(), ascii_.size()};
      case NameEncoding::ucs2Little: return {wide_.data() + 1, 2 * ascii_.size()};
      case NameEncoding::ucs2Big: return {wide_.data(), 2 * ascii_.size()};
      case NameEncoding::none: break;
    }
    return {};
  }

 private:
  static constexpr std::size_t longest = 16;
  std::string_view ascii_;
  std::array<char, longest> ebcdic_{};
  std::array<char, 2 * longest + 1> wide_{};  // a zero before and behind each letter serves both byte orders
};

inline constexpr ksiPropName identifierPrefix{"ID:"};
inline constexpr ksiPropName messageIdName{"JMSMessageID"};
inline constexpr ksiPropName correlationIdName{"JMSCorrelationID"};
inline constexpr ksiPropName groupIdName{"JMSXGroupID"};

// A message, correlation or group identifier.
using MessageIdentifier = std::array<std::uint8_t, 24>;

inline bool hasIdentifierPrefix(std::string_view text, const TextEncoding& encoding) {
  return text.starts_with(identifierPrefix.in(encoding.nameEncoding));
}

// Reads the hexadecimal digits behind the prefix, which the text has.
inline ResultCode readIdentifier(std::string_view text, const TextEncoding& encoding,
                                 MessageIdentifier* identifier, std::size_t* length) {
  text.remove_prefix(identifierPrefix.in(encoding.nameEncoding).size());
  return xcsConvertStringToByteString(KXENC_NATIVE, encoding.ccsid, text.size(), text.data(),
                                      identifier->size(), identifier->data(), length);
}

}  // namespace kx
