/*
 * Codes bytes by runs or through zlib and undoes it, and forms differences between structures. The
 * run encoder takes eight bytes at a time as long as they hold neither escapes nor equal
 * neighbours, and looks at single runs otherwise. Differences of similar structures are mostly
 * zero bytes, which is what makes the run code pay after them. The coders keep to the room they
 * are given, so a caller can use a small room as the limit of what is still a gain.
 */
#include "lib/client/compression/data_codes.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "lib/client/compression/compression_functions.h"
#include "lib/client/records/conversation_results.h"

namespace kx {
namespace {

// The escape stands for itself when doubled; otherwise the byte and the length of a run follow.
constexpr unsigned char escape = 0xAB;
// A coded run takes three bytes, so four equal bytes are the first that gain; its length has one
// byte, hence the limit of 255.
constexpr std::size_t shortestRun = 4;
constexpr std::size_t longestRun = 255;
constexpr std::size_t codedRun = 3;

constexpr std::uint64_t eachByte = 0x0101010101010101;

std::uint64_t load(const unsigned char* from) {
  std::uint64_t word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

// May also find a zero byte behind the first one that there is.
constexpr bool hasZeroByte(std::uint64_t word) {
  // Subtracting 1 turns a zero byte into 0xFF and so sets its top bit; `~word` drops the bytes
  // that had that bit before.
  return ((word - eachByte) & ~word & (eachByte << 7)) != 0;
}

// How many bytes from here on are certainly no escapes and no parts of runs.
std::size_t plainBytes(const unsigned char* from, const unsigned char* end) {
  const unsigned char* at = from;
  // More than eight bytes must be left, because the load at `at + 1` reaches one byte further. It
  // sets each byte against its neighbour, also the eighth against the ninth, so no run is cut at
  // the end of a word.
  while (end - at > static_cast<std::ptrdiff_t>(sizeof(std::uint64_t))) {
    const std::uint64_t word = load(at);
    if (hasZeroByte(word ^ load(at + 1)) || hasZeroByte(word ^ eachByte * escape)) break;
    at += sizeof word;
  }
  return static_cast<std::size_t>(at - from);
}

std::size_t runLength(const unsigned char* from, const unsigned char* end) {
  // 300 equal bytes make one run of 255 and one of 45.
  end = std::min(end, from + longestRun);
  const unsigned char* at = from + 1;
  const std::uint64_t run = eachByte * *from;
  while (end - at >= static_cast<std::ptrdiff_t>(sizeof run) && load(at) == run) at += sizeof run;
  while (at < end && *at == *from) ++at;
  return static_cast<std::size_t>(at - from);
}

}  // namespace

std::int32_t rcmRLEEncode(const char* input, char* output, std::size_t inputLength,
                          std::size_t* outputLength) {
  FunctionTrace trace(componentCommunications, compressionRleEncode);
  const auto* from = reinterpret_cast<const unsigned char*>(input);
  const auto* const end = from + inputLength;
  auto* to = reinterpret_cast<unsigned char*>(output);
  const auto* const limit = to + *outputLength;
  while (from < end) {
    const std::size_t plain = plainBytes(from, end);
    const std::size_t run = plain > 0 ? plain : runLength(from, end);
    const bool isEscape = plain == 0 && *from == escape;
    const bool isCoded = plain == 0 && !isEscape && run >= shortestRun;
    // Escapes are doubled however many there are, since an escape behind an escape already means a
    // single one: three become six bytes. Five times 0x41 become AB 41 05.
    const std::size_t length = isCoded ? codedRun : isEscape ? 2 * run : run;
    if (static_cast<std::size_t>(limit - to) < length) return trace.result(outputTooLong);
    if (isCoded) {
      to[0] = escape;
      to[1] = *from;
      to[2] = static_cast<unsigned char>(run);
    } else if (isEscape) {
      std::memset(to, escape, length);
    } else {
      std::memcpy(to, from, length);
    }
    from += run;
    to += length;
  }
  *outputLength = static_cast<std::size_t>(to - reinterpret_cast<unsigned char*>(output));
  return rcOk;
}

std::int32_t rcmRLEDecode(const char* input, char* output, std::size_t inputLength,
                          std::size_t* outputLength) {
  FunctionTrace trace(componentCommunications, compressionRleDecode);
  const char* from = input;
  const char* const end = input + inputLength;
  char* to = output;
  const char* const limit = output + *outputLength;
  while (from < end) {
    const auto* next =
        static_cast<const char*>(std::memchr(from, escape, static_cast<std::size_t>(end - from)));
    const auto plain = (next != nullptr ? next : end) - from;
    if (limit - to < plain) return trace.result(outputTooLong);
    to = std::copy_n(from, plain, to);
    from += plain;
    if (from == end) break;

    // An escape needs one byte behind it, and a run needs two; without them the input was cut off.
    if (end - from < 2) return trace.result(badDataReceived);
    const bool isEscape = from[1] == from[0];
    if (!isEscape && end - from < static_cast<std::ptrdiff_t>(codedRun)) return trace.result(badDataReceived);
    // Unsigned, or counts above 127 could come out negative. A count of 0 writes nothing.
    const std::ptrdiff_t run = isEscape ? 1 : static_cast<unsigned char>(from[2]);
    if (limit - to < run) return trace.result(outputTooLong);
    to = std::fill_n(to, run, from[1]);
    from += isEscape ? 2 : codedRun;
  }
  *outputLength = static_cast<std::size_t>(to - output);
  return rcOk;
}

int rcmZlibCompress(const char* input, char* output, std::size_t inputLength, std::size_t* outputLength,
                    int level) {
  FunctionTrace trace(componentCommunications, compressionZlibCompress);
  // Too little room gives Z_BUF_ERROR, which is not 0, so codeMessage keeps the plain message.
  return trace.result(compress2(reinterpret_cast<Bytef*>(output), outputLength,
                                reinterpret_cast<const Bytef*>(input), inputLength, level));
}

int rcmZlibUncompress(const char* input, char* output, std::size_t inputLength, std::size_t* outputLength) {
  FunctionTrace trace(componentCommunications, compressionZlibUncompress);
  return trace.result(uncompress(reinterpret_cast<Bytef*>(output), outputLength,
                                 reinterpret_cast<const Bytef*>(input), inputLength));
}

void rcmXorDelta(char* region, const char* saved, std::size_t length, std::size_t start) {
  // The same call makes a difference and undoes it: 0x35 ^ 0x31 = 0x04, and 0x04 ^ 0x31 = 0x35.
  // Bytes before `start` stay as they are, and `length` counts from the region's beginning.
  for (std::size_t i = start; i < length; ++i) region[i] = static_cast<char>(region[i] ^ saved[i]);
}

}  // namespace kx
