#include "tests/client/verbs/reply_damage.h"

#include <algorithm>
#include <cstring>
#include <random>

namespace {

using standin::Bytes;

std::mt19937& randomness() {
  static std::mt19937 random(20240101);
  return random;
}
std::size_t below(std::size_t limit) {
  return randomness()() % limit;
}
void fillAtRandom(Bytes& bytes, std::size_t from) {
  std::generate(bytes.begin() + static_cast<std::ptrdiff_t>(from), bytes.end(),
                [] { return static_cast<std::uint8_t>(randomness()()); });
}
std::int32_t numberThatHurts() {
  constexpr std::int32_t numbers[] = {-1, 0, 1, 2, 20, 5000, 0x10000, 0x7FFFFFFF, -0x7FFFFFFF};
  return numbers[below(std::size(numbers))];
}

// ---- Places in a segment ----

// Eye-catcher and length, on a shared socket also who the segment is for. Without them it would reach no
// verb.
std::size_t frameLength(const Bytes& segment) {
  return segment[3] == 'M' ? 16 : 8;
}
std::size_t typePlace(const Bytes& segment) {
  return frameLength(segment) + 1;
}
std::size_t flagsPlace(const Bytes& segment) {
  return frameLength(segment) + 2;
}
std::size_t headerLength(const Bytes& segment) {
  return frameLength(segment) + 20;
}
std::size_t contentsPlace(const Bytes& segment) {  // behind the completion code and what belongs to it
  return std::min(headerLength(segment) + 16, segment.size());
}

constexpr std::uint8_t isFirst = 0x10, isLast = 0x20;

// It stays a segment, for which the client looks at the length, and at that of socket actions once more.
void frame(Bytes& segment) {
  constexpr std::uint8_t socketAction = 12;
  const std::uint32_t length = __builtin_bswap32(static_cast<std::uint32_t>(segment.size()));
  std::memcpy(&segment[4], &length, sizeof length);
  if (segment[typePlace(segment)] == socketAction) segment[typePlace(segment)] = 0;
}

// ---- Damages ----

std::size_t replaceAll(Bytes& reply) {
  reply.resize(headerLength(reply) + below(2 * reply.size()));
  fillAtRandom(reply, frameLength(reply));
  frame(reply);
  return everything;
}

std::size_t replaceContents(Bytes& reply) {
  fillAtRandom(reply, contentsPlace(reply));
  return 0;
}

std::size_t changeSome(Bytes& reply) {
  const std::size_t start = frameLength(reply);
  for (std::size_t changes = 1 + below(4); changes > 0; --changes) {
    const std::size_t at = start + below(reply.size() - start);
    const std::int32_t number = numberThatHurts();
    if (below(2) == 0 && at + sizeof number <= reply.size())
      std::memcpy(&reply[at & ~std::size_t{3}], &number, sizeof number);
    else
      reply[at] = static_cast<std::uint8_t>(randomness()());
  }
  frame(reply);
  return 0;
}

std::size_t changeNothingElse(Bytes&) {
  return 0;
}

std::size_t changeType(Bytes& reply) {
  reply[typePlace(reply)] += static_cast<std::uint8_t>(1 + below(255));
  frame(reply);
  return everything;
}

// As if that were all.
std::size_t endEarly(Bytes& reply) {
  const std::size_t header = headerLength(reply), whole = reply.size();
  reply.resize(header + below(whole - header + 1));
  frame(reply);
  return whole - reply.size();
}

std::size_t breakOff(Bytes& reply) {
  reply.resize(below(reply.size()));
  return everything;
}

// The second segment begins anew, belongs to something else, is not the last, or is empty.
std::size_t goOnWrongly(Bytes& reply) {
  const std::size_t header = headerLength(reply), contents = contentsPlace(reply);
  const std::size_t cut = contents + (below(reply.size() - contents + 1) & ~std::size_t{3});
  Bytes next(reply.begin(), reply.begin() + static_cast<std::ptrdiff_t>(header));
  next.insert(next.end(), reply.begin() + static_cast<std::ptrdiff_t>(cut), reply.end());
  next[flagsPlace(next)] = isLast;
  switch (below(4)) {
    case 0: next[flagsPlace(next)] |= isFirst; break;
    case 1: changeType(next); break;
    case 2: next[flagsPlace(next)] = 0; break;
    default: next.resize(header); next[flagsPlace(next)] = 0;
  }
  frame(next);
  reply.resize(cut);
  reply[flagsPlace(reply)] = isFirst;
  frame(reply);
  reply.insert(reply.end(), next.begin(), next.end());
  return everything;
}

std::size_t goOnForTooLong(Bytes& reply) {
  Bytes next = reply;
  if (below(2) == 0) changeSome(next);
  reply.insert(reply.end(), next.begin(), next.end());
  return 0;
}

constexpr ReplyDamage damages[] = {
    {"random bytes", replaceAll},       {"random contents", replaceContents},
    {"some changes", changeSome},       {"wrong numbers", changeNothingElse, true},
    {"another type", changeType},       {"early end", endEarly},
    {"broken off", breakOff},           {"a wrong second segment", goOnWrongly},
    {"a second reply", goOnForTooLong},
};

}  // namespace

std::span<const ReplyDamage> replyDamages() {
  return damages;
}

std::map<standin::Field, std::int32_t> wrongNumbers() {
  std::map<standin::Field, std::int32_t> numbers;
  for (int field = 0; field <= static_cast<int>(standin::Field::globalIdentifierLength); ++field)
    if (below(2) == 0) numbers[static_cast<standin::Field>(field)] = numberThatHurts();
  return numbers;
}
