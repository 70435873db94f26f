/*
 * Works out which characters may begin a property name and which may follow, for the code pages
 * that can be read directly. roleOf judges one UTF-16 unit by a list of exceptions and then by
 * ICU's character data. The make functions apply it to 65536 code points, or to the 256 bytes of a
 * single-byte page after converting them. classesOf finds the slot of a CCSID, and madeOnce fills
 * it at first use; from then on threads share the result.
 */
#include "base/src/selection/character_classes.h"

#include <kxclient/kxi.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "base/src/selection/tracing.h"
#include "platform/common/code_pages.h"

namespace kx {
namespace {

// These share one table, indexed by the 16-bit unit.
constexpr std::int32_t unicodeCcsids[] = {1208, 1200, 13488, 17584};
// Must stay in ascending order, because classesOf searches it by halves. The position found is
// also the index of the slot that keeps the classes.
constexpr std::int32_t singleByteCcsids[] = {
    37,   273,  277,  278,  280,  284,  285,  290,  297,  420,  424,  425,  437,  500,  720,
    737,  775,  806,  813,  819,  833,  836,  838,  850,  852,  855,  856,  857,  860,  863,
    864,  865,  866,  867,  868,  869,  870,  871,  874,  875,  878,  880,  891,  897,  903,
    904,  912,  913,  915,  916,  918,  921,  923,  924,  1006, 1025, 1026, 1027, 1040, 1041,
    1042, 1043, 1046, 1047, 1051, 1089, 1097, 1098, 1112, 1115, 1129, 1130, 1132, 1133, 1137,
    1140, 1250, 1251, 1252, 1253, 1255, 1256, 1257, 1258, 1275, 1280, 1281, 1282, 1283, 4899,
    4909, 4971, 5346, 5347, 5348, 5349, 5350, 5351, 5352, 5353, 5354, 8612, 9048, 9061, 12712};

enum class Role { none, following, first };  // a first character may also follow

// Names are what Unicode 4.0 made them, so that a selection means the same with every version of the tables.
struct ChangedSince {
  char16_t from, to;
  Role role;
};
// These rows take precedence over the character data, whatever version of ICU supplies it.
constexpr ChangedSince changedSince[] = {
    {0x30FB, 0x30FB, Role::first},     {0xFF65, 0xFF65, Role::first}, {0x1885, 0x1886, Role::first},
    {0x1369, 0x1371, Role::following}, {0x02EC, 0x02EC, Role::none},  {0x0374, 0x0374, Role::none},
    {0x180E, 0x180E, Role::none},      {0x200B, 0x200B, Role::none},  {0x2132, 0x2132, Role::none},
};

bool isInUnicode4(char16_t character) {
  UVersionInfo age;
  u_charAge(character, age);
  // A character from 3.2 or 4.0 passes, one from 4.1 does not. An unassigned one has the age 0.0
  // and passes too, but its category then gives it no role.
  return age[0] < 4 || (age[0] == 4 && age[1] == 0);
}

bool isIgnorableControl(char16_t character) {
  // Leaves out 0x09 to 0x0D, which are tab and the line ends, and 0x1C to 0x1F.
  return character <= 0x08 || (character >= 0x0E && character <= 0x1B) ||
         (character >= 0x7F && character <= 0x9F);
}

Role roleOf(char16_t character) {
  for (const ChangedSince& change : changedSince) {
    if (character >= change.from && character <= change.to) return change.role;
  }
  if (character == u'.' || isIgnorableControl(character)) return Role::following;
  if (!isInUnicode4(character)) return Role::none;
  // The category becomes a single bit, so one test covers several. Currency signs and connecting
  // punctuation count with the letters, which lets $ and _ begin a name.
  const std::uint32_t category = U_MASK(u_charType(character));
  if (category & (U_GC_L_MASK | U_GC_NL_MASK | U_GC_SC_MASK | U_GC_PC_MASK)) return Role::first;
  if (category & (U_GC_ND_MASK | U_GC_MN_MASK | U_GC_MC_MASK | U_GC_CF_MASK)) return Role::following;
  return Role::none;
}

// Keeps the rule that a character in first is also in following.
void enter(IdentifierClasses& classes, std::size_t index, Role role) {
  classes.first[index] = role == Role::first;
  classes.following[index] = role != Role::none;
}

std::unique_ptr<IdentifierClasses> makeUnicodeClasses() {
  auto classes = std::make_unique<IdentifierClasses>();
  // The counter is wider than 16 bits because a char16_t would wrap from 0xFFFF to 0 and the loop
  // would not end.
  for (std::size_t point = 0; point <= 0xFFFF; ++point) {
    enter(*classes, point, roleOf(static_cast<char16_t>(point)));
  }
  return classes;
}

// Null for a code page that cannot be converted.
std::unique_ptr<IdentifierClasses> makeSingleByteClasses(std::int32_t ccsid) {
  auto classes = std::make_unique<IdentifierClasses>();
  for (std::size_t byte = 0; byte <= 0xFF; ++byte) {
    const char text = static_cast<char>(byte);
    char16_t character = 0;
    std::size_t length = sizeof character;
    const ResultCode code =
        xcsConvertString(ccsid, ccsidUtf16, &text, 1, reinterpret_cast<char*>(&character), &length);
    // Thrown and not returned as null, since null says that the code page cannot be converted.
    if (code == rcNoStorage) throw std::bad_alloc();
    if (code == rcUnknownCcsid) return nullptr;
    // A byte that does not give exactly one UTF-16 unit keeps false in both sets, as they were
    // created.
    if (code == rcOk && length == sizeof character) enter(*classes, byte, roleOf(character));
  }
  return classes;
}

// Threads that meet here each make their own, and the first to finish wins: nobody waits.
template <typename Make>
const IdentifierClasses* madeOnce(std::atomic<const IdentifierClasses*>& kept, Make make) {
  const IdentifierClasses* present = kept.load(std::memory_order_acquire);
  if (present != nullptr) return present;
  std::unique_ptr<IdentifierClasses> made = make();
  // On failure the exchange puts the winner's pointer into present, and the own copy is freed on
  // return. If make gave null, the slot still holds null and the next call tries again.
  return kept.compare_exchange_strong(present, made.get()) ? made.release() : present;
}

const IdentifierClasses* classesOf(std::int32_t ccsid) {
  static std::atomic<const IdentifierClasses*> unicode;
  static std::atomic<const IdentifierClasses*> singleByte[std::size(singleByteCcsids)];
  if (std::ranges::count(unicodeCcsids, ccsid) > 0) return madeOnce(unicode, makeUnicodeClasses);
  const auto* place = std::ranges::lower_bound(singleByteCcsids, ccsid);
  // The search gives the first CCSID that is not smaller, so one missing from the list lands on
  // its neighbour: 274 would stop at 277.
  if (place == std::end(singleByteCcsids) || *place != ccsid) return nullptr;
  return madeOnce(singleByte[place - singleByteCcsids], [&] { return makeSingleByteClasses(ccsid); });
}

}  // namespace

ResultCode ksiCheckCCSID(std::int32_t ccsid, const IdentifierClasses** entry) {
  // Only records the failure. No table holds so large a number, so the lookup below gives null and
  // the error code.
  if (ccsid > 0xFFFF) {
    recordSelectionFailure({"character_classes", __LINE__}, selectionFunctionCheckCcsid, 5,
                           KXRC_SOURCE_CCSID_INVALID, "Error detected in CCSID", ccsid);
  }
  *entry = classesOf(ccsid);
  return *entry != nullptr ? rcOk : KXRC_SOURCE_CCSID_INVALID;
}

}  // namespace kx
