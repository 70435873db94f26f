/*
 * Converts text between character sets through ICU, tells the class of a character set and settles
 * the CCSID of the process. convertText takes one converter for each side from a small cache that
 * hangs on the thread's control block, so repeated conversions need no new opening; convert then
 * runs the text through a UTF-16 pivot. The hexadecimal reader first brings its digits to UTF-8
 * that way. The process CCSID and its class share one atomic value, xihProcess.codePage, where a
 * type of 0 means that the class is not known yet.
 */
#include "platform/common/code_pages.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstdlib>
#include <new>
#include <string>
#include <string_view>

#include "platform/common/thread_context.h"

namespace kx {

namespace {

// The last few converters used in one direction.
class ConverterSlots {
 public:
  ConverterSlots() = default;
  ~ConverterSlots() {
    for (const Slot& slot : slots_) ucnv_close(slot.converter);
  }
  ConverterSlots(const ConverterSlots&) = delete;
  ConverterSlots& operator=(const ConverterSlots&) = delete;

  // Null for a character set that is not known.
  UConverter* get(std::int32_t ccsid, bool littleEndian);

 private:
  struct Slot {
    std::int32_t ccsid = 0;
    bool littleEndian = false;
    UConverter* converter = nullptr;
  };
  std::array<Slot, 4> slots_;
  // Place that the next new converter takes. A hit does not move it, so converters leave in the
  // order they were opened, however often they are used.
  std::size_t oldest_ = 0;
};

// Apart, since a conversion must not close or reset its one converter while it fetches the other.
struct ThreadConverters {
  ConverterSlots sources;
  ConverterSlots targets;
};

bool isLittleEndian(ByteOrder order) {
  if (order == ByteOrder::ofThisMachine) return std::endian::native == std::endian::little;
  return order == ByteOrder::littleEndian;
}

// Numbers for which the tables hold something else than the character set meant.
bool isUnknown(std::int32_t ccsid) {
  // Keep these in ascending order, since binary_search relies on it.
  constexpr std::int32_t unknown[] = {425,  806,  833,  836,  880,  891,  897,  903,  904,  924,
                                      1027, 1040, 1041, 1042, 1043, 1046, 1115, 8612, 9048, 9061};
  return ccsid <= 0 || std::ranges::binary_search(unknown, ccsid);
}

// Character sets that the tables know by name only.
const char* converterName(std::int32_t ccsid, bool littleEndian) {
  if (isUtf16(ccsid)) return littleEndian ? "UTF-16LE" : "UTF-16BE";
  switch (ccsid) {
    case 1275: return "macintosh";
    case 1280: return "x-mac-greek";
    case 1281: return "x-mac-turkish";
    case 1282: return "x-mac-centraleurroman";
    case 1283: return "x-mac-cyrillic";
    default: return nullptr;
  }
}

UConverter* openConverter(std::int32_t ccsid, bool littleEndian) {
  if (isUnknown(ccsid)) return nullptr;
  UErrorCode status = U_ZERO_ERROR;
  const char* name = converterName(ccsid, littleEndian);
  UConverter* converter = name != nullptr
                              ? ucnv_open(name, &status)
                              : ucnv_openCCSID(ccsid, static_cast<UConverterPlatform>(0), &status);
  // By default, what cannot be converted would be replaced and reported as success.
  ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
  ucnv_setFromUCallBack(converter, UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
  return converter;
}

UConverter* ConverterSlots::get(std::int32_t ccsid, bool littleEndian) {
  for (const Slot& slot : slots_) {
    // The byte order counts for every character set, so one that is not UTF-16 can take two
    // places. CCSID 0 may match an empty place, which gives null just as openConverter would.
    if (slot.ccsid == ccsid && slot.littleEndian == littleEndian) return slot.converter;
  }
  UConverter* converter = openConverter(ccsid, littleEndian);
  if (converter == nullptr) return nullptr;
  Slot& slot = slots_[oldest_];
  oldest_ = (oldest_ + 1) % slots_.size();
  // The old converter goes only now that the new one is open, so an unknown character set pushes
  // nothing out. Closing the null of an empty place does nothing.
  ucnv_close(slot.converter);
  slot = {ccsid, littleEndian, converter};
  return converter;
}

// Null on a thread that never used the services, or without storage.
ThreadConverters* convertersOfThread() {
  ThreadControlBlock* thread = xihQueryThreadEntry2();
  if (thread == nullptr) return nullptr;
  if (thread->codePageConverters == nullptr) {
    thread->codePageConverters = new (std::nothrow) ThreadConverters;
    thread->releaseCodePageConverters = [](void* converters) {
      delete static_cast<ThreadConverters*>(converters);
    };
  }
  return static_cast<ThreadConverters*>(thread->codePageConverters);
}

ResultCode resultOf(UErrorCode status) {
  if (U_SUCCESS(status)) return rcOk;
  return status == U_MEMORY_ALLOCATION_ERROR ? rcNoStorage : rcNotConvertible;
}

ResultCode convert(UConverter* from, UConverter* to, std::string_view text, char* out,
                   std::size_t* outLength) {
  const std::size_t room = *outLength;
  std::array<UChar, 1024> pivot;
  UChar* pivotSource = pivot.data();
  UChar* pivotTarget = pivot.data();
  // ICU refuses a null source pointer even when there is nothing to read, and an empty view may
  // hold one.
  const char* source = text.empty() ? "" : text.data();
  const char* const sourceEnd = source + text.size();

  // What does not fit goes into a spare area, only to be counted.
  std::array<char, 1024> spare;
  // With no room, out is never touched, so a caller may pass null to ask for the size.
  char* target = room == 0 ? spare.data() : out;
  char* targetEnd = room == 0 ? spare.data() + spare.size() : out + room;
  std::size_t length = 0;
  bool first = true;
  UErrorCode status;
  // Each pass continues where the last one ran out of space; the converters and the pivot pointers
  // carry what is pending, and first resets them only once. With room for 10 bytes and 1500 needed
  // in a single-byte set, the passes yield 10, 1024 and 466, so *outLength becomes 1500 and the
  // result is rcOutputTooSmall.
  do {
    status = U_ZERO_ERROR;
    char* const start = target;
    ucnv_convertEx(to, from, &target, targetEnd, &source, sourceEnd, pivot.data(), &pivotSource, &pivotTarget,
                   pivot.data() + pivot.size(), first, true, &status);
    length += static_cast<std::size_t>(target - start);
    first = false;
    target = spare.data();
    targetEnd = target + spare.size();
  } while (status == U_BUFFER_OVERFLOW_ERROR);

  // On malformed text *outLength keeps the room it came with, though out may already hold the
  // beginning of the result.
  if (U_FAILURE(status)) return resultOf(status);
  *outLength = length;
  return length <= room ? rcOk : rcOutputTooSmall;
}

CcsidClass classOf(std::int32_t ccsid, UConverter* converter) {
  if (ccsid == ccsidUtf8) return {CcsidEncoding::utf8, CcsidType::utf8};
  if (isUtf16(ccsid)) {
    return {ccsid == ccsidUtf16 ? CcsidEncoding::utf16 : CcsidEncoding::ucs2, CcsidType::multiByte};
  }
  const UConverterType type = ucnv_getType(converter);
  if (type == UCNV_EBCDIC_STATEFUL) return {CcsidEncoding::mixedEbcdic, CcsidType::multiByte};
  if (type != UCNV_SBCS && type != UCNV_LATIN_1 && type != UCNV_US_ASCII) {
    return {CcsidEncoding::mixedAscii, CcsidType::multiByte};
  }
  const char ebcdicBlank = 0x40;
  const char* next = &ebcdicBlank;
  UErrorCode status = U_ZERO_ERROR;
  // Byte 0x40 is the blank in EBCDIC but '@' in ASCII, so what it converts to tells the two
  // families apart.
  const bool isEbcdic = ucnv_getNextUChar(converter, &next, next + 1, &status) == U' ';
  return {isEbcdic ? CcsidEncoding::ebcdic : CcsidEncoding::ascii, CcsidType::singleByte};
}

// The code set of a locale such as "de_DE.UTF-8@euro"; 0 when it names none.
std::int32_t ccsidOfLocale(std::string_view locale) {
  const auto dot = locale.find('.');
  if (dot == std::string_view::npos) return 0;
  // For "de_DE.UTF-8@euro" the dot is at 5 and the '@' at 11, which leaves 11 - 5 - 1 = 5
  // characters, "UTF-8". Without an '@' the count becomes huge and substr cuts it at the end.
  const std::string_view codeSet = locale.substr(dot + 1, locale.find('@', dot) - dot - 1);
  std::array<char, UCNV_MAX_CONVERTER_NAME_LENGTH> name{};
  if (codeSet.empty() || codeSet.size() >= name.size()) return 0;
  std::ranges::copy(codeSet, name.begin());

  UErrorCode status = U_ZERO_ERROR;
  UConverter* converter = ucnv_open(name.data(), &status);
  const std::int32_t ccsid = ucnv_getCCSID(converter, &status);
  ucnv_close(converter);
  return U_SUCCESS(status) ? std::max(ccsid, 0) : 0;
}

std::int32_t ccsidOfEnvironment() {
  for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char* locale = std::getenv(variable);
    // The first variable that is set and not empty decides, even if it names no code set: LC_ALL=C
    // gives 0 whatever LANG says.
    if (locale != nullptr && *locale != '\0') return ccsidOfLocale(locale);
  }
  return 0;
}

}  // namespace

ResultCode convertText(std::int32_t from, ByteOrder fromOrder, std::int32_t to, ByteOrder toOrder,
                       const char* text, std::size_t length, char* out, std::size_t* outLength) noexcept {
  ThreadConverters ownedHere;
  ThreadConverters* kept = convertersOfThread();
  ThreadConverters& converters = kept != nullptr ? *kept : ownedHere;
  UConverter* source = converters.sources.get(from, isLittleEndian(fromOrder));
  UConverter* target = converters.targets.get(to, isLittleEndian(toOrder));
  if (source == nullptr || target == nullptr) return rcUnknownCcsid;
  return convert(source, target, {text, length}, out, outLength);
}

ResultCode xcsConvertStringToByteString(std::int32_t encoding, std::int32_t ccsid, std::size_t length,
                                        const char* hexText, std::size_t maximum, std::uint8_t* out,
                                        std::size_t* outLength) noexcept {
  std::array<char, 256> converted;
  if (ccsid != ccsidUtf8) {
    std::size_t room = converted.size();
    const ResultCode code = convertText(ccsid, byteOrderOf(encoding), ccsidUtf8, ByteOrder::ofThisMachine,
                                        hexText, length, converted.data(), &room);
    // The digits must fit the 256 bytes of converted, so outside UTF-8 300 digits are refused even
    // when maximum is 200.
    if (code != rcOk) return code == rcOutputTooSmall ? rcNotConvertible : code;
    hexText = converted.data();
    length = room;
  }
  if (length % 2 != 0 || length / 2 > maximum) return rcNotConvertible;
  for (std::size_t place = 0; place < length / 2; ++place) {
    const char* pair = hexText + 2 * place;
    // A pair such as "4G" stops the reading after one character and is refused. The bytes before
    // it are already in out, but *outLength is set only on success.
    if (std::from_chars(pair, pair + 2, out[place], 16).ptr != pair + 2) return rcNotConvertible;
  }
  *outLength = length / 2;
  return rcOk;
}

ResultCode xcsQueryCCSIDTypeFn(std::int32_t ccsid, CcsidClass* answer) noexcept {
  UConverter* converter = openConverter(ccsid, true);
  if (converter == nullptr) return rcUnknownCcsid;
  *answer = classOf(ccsid, converter);
  ucnv_close(converter);
  return rcOk;
}

ResultCode xcsQueryCCSIDType(std::int32_t ccsid, CcsidClass* answer) noexcept {
  if (ccsid == ccsidUtf8) {
    *answer = {CcsidEncoding::utf8, CcsidType::utf8};
    return rcOk;
  }
  // The class of the process's own CCSID is kept from the first time that somebody asks.
  ProcessCodePage own = xihProcess.codePage.load();
  if (own.ccsid == ccsid && own.type != 0) {
    *answer = {CcsidEncoding{own.encoding}, CcsidType{own.type}};
    return rcOk;
  }
  const ResultCode code = xcsQueryCCSIDTypeFn(ccsid, answer);
  if (code == rcOk && own.ccsid == ccsid) {
    // If somebody settled another CCSID since the load above, the exchange fails and leaves that
    // one alone.
    xihProcess.codePage.compare_exchange_strong(
        own, {ccsid, static_cast<std::int16_t>(answer->encoding), static_cast<std::int16_t>(answer->type)});
  }
  return code;
}

std::int32_t processCcsid() noexcept {
  const std::int32_t ccsid = xihProcess.codePage.load().ccsid;
  return ccsid == 0 ? ccsidDefault : ccsid;
}

void settleProcessCcsid(std::int32_t configured) noexcept {
  if (configured > 0) {
    // A type of 0 discards the class kept so far, which belonged to the previous CCSID.
    xihProcess.codePage = {configured, 0, 0};
  } else if (xihProcess.codePage.load().ccsid == 0) {
    // This may store 0 again; processCcsid then answers 850, and a later call looks at the
    // environment once more.
    xihProcess.codePage = {ccsidOfEnvironment(), 0, 0};
  }
}

}  // namespace kx
