// Byte strings. One that is too short for its form is not shown.
#include <algorithm>

#include "lib/kxsc/responses/attribute_texts.h"

namespace kx {
namespace {

using namespace std::string_view_literals;

constexpr std::int32_t destinationManaged = 1;

// A connection's identifier is its extension and then the part that commands name it by.
constexpr std::size_t extensionLength = 16;
// The 16 bytes of the extension and 8 more.
constexpr std::size_t connectionIdLength = 24;

// Formats of transaction identifiers that are meant to be read, in both byte orders.
constexpr std::string_view readableFormats[] = {"KXM\0"sv, "\0KXM"sv, "JELT"sv, "TLEJ"sv};

// The four bytes are compared as they came, so "KXM\0" is shown as "KXM ". Any other format is
// shown as an unsigned number, -1 as 4294967295, and 0 as nothing.
std::string formatText(std::string_view bytes, std::int32_t format) {
  if (std::ranges::find(readableFormats, bytes) == std::end(readableFormats))
    return format == 0 ? "" : unsignedText(format);
  std::string text(bytes);
  std::ranges::replace(text, '\0', ' ');
  return text;
}

void showTransactionId(std::string_view bytes, ResponseText* text) {
  SegmentReader reader(bytes.data(), bytes.size());
  const auto format = reader.s32();
  const auto globalLength = reader.u32();
  const auto branchLength = reader.u32();
  const char* const global = reader.take(globalLength);
  const char* const branch = reader.take(branchLength);
  // Both lengths come from the message, so the two pointers are not used before the reader has
  // confirmed that everything was there.
  if (!reader.complete()) return;
  text->place(spellingOf(text->command == commandInquireQueueStatus ? kwURID : kwEXTURID),
              "XA_FORMATID[" + formatText(bytes.substr(0, sizeof format), format) + "] XA_GTRID[" +
                  uscHexString({global, globalLength}) + "] XA_BQUAL[" +
                  uscHexString({branch, branchLength}) + "]");
}

void showConnectionId(std::string_view bytes, ResponseText* text) {
  if (text->context.NoHeading != 0) return;
  // This is the command being run, while showTransactionId goes by the command that is answered.
  // The two status commands show the identifier in one piece, whatever its length.
  const auto running = text->context.Command;
  if (running == commandInquireSubscriptionStatus || running == commandInquireTopicStatus)
    return text->place(spellingOf(kwACTCONN), uscHexString(bytes));
  if (bytes.size() < connectionIdLength) return;
  // Of 24 bytes, the last 8 give the 16 digits of CONN and the first 16 give the 32 digits of
  // EXTCONN. Anything behind them is dropped.
  text->placeOnOwnLine(spellingOf(kwCONN),
                       uscHexString(bytes.substr(0, connectionIdLength).substr(extensionLength)));
  text->placeOnOwnLine(spellingOf(kwEXTCONN), uscHexString(bytes.substr(0, extensionLength)));
}

void showUnitOfWork(std::string_view bytes, ResponseText* text) {
  SegmentReader reader(bytes.data(), bytes.size());
  const auto high = reader.s32();
  const auto low = reader.s32();
  // Both halves are shown unsigned with a dot between them: 0 and 1234 give 0.1234.
  if (reader.complete()) text->place(spellingOf(kwQMURID), unsignedText(high) + '.' + unsignedText(low));
}

}  // namespace

std::string uscHexString(std::string_view bytes) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string text;
  // The byte must be unsigned: with a signed char, 0xFF would shift to a negative index. 0x0A
  // gives "0A".
  for (const unsigned char byte : bytes) text += {digits[byte >> 4], digits[byte & 0xF]};
  return text;
}

void showBytes(const PcfParameter& parameter, ResponseText* text) {
  const auto id = parameter.Parameter;
  const auto bytes = parameter.Data;
  switch (id) {
    case idUnshownToken: return;
    case idExternalUnitOfWork: return showTransactionId(bytes, text);
    case idConnectionId:
    case idGenericConnectionId: return showConnectionId(bytes, text);
    case idQueueManagerUnitOfWork: return showUnitOfWork(bytes, text);
    case idAccountingToken:
    case idDestinationCorrelationId:
    case idSubscriptionId: {
      // The class is known only if showInteger has met it earlier in the same response; until then
      // it is -1 and the identifier is an ordinary attribute.
      const bool isComment = id == idDestinationCorrelationId && text->destinationClass == destinationManaged;
      // The attribute is used without a test for null, so these three identifiers must stay in the
      // attribute table.
      return text->place(spellingOf(findAttribute(id)->keyword), uscHexString(bytes),
                         isComment ? commentPrefix : attributePrefix);
    }
    // Shown under its number. A value that is empty or begins with NUL gives empty parentheses,
    // where shownText would give a blank.
    default: return text->place(unsignedText(id), bytes.empty() || bytes[0] == '\0' ? "" : shownText(bytes));
  }
}

}  // namespace kx
