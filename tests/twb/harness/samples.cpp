#include "tests/twb/harness/samples.h"

#include <algorithm>
#include <cstring>

namespace harness {
namespace {

// The generator SplitMix64.
std::uint64_t nextRandom(std::uint64_t& state) {
  std::uint64_t value = state += 0x9E3779B97F4A7C15;
  value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
  value = (value ^ value >> 27) * 0x94D049BB133111EB;
  return value ^ value >> 31;
}

Bytes randomBytes(std::uint64_t& state, std::size_t size) {
  Bytes bytes(size + 7, '\0');
  char* const start = bytes.data();
  for (std::size_t place = 0; place < size; place += 8) {
    const std::uint64_t word = nextRandom(state);
    std::memcpy(start + place, &word, 8);
  }
  bytes.resize(size);
  return bytes;
}

}  // namespace

Bytes numberedMessage(std::uint64_t number, std::size_t size) {
  std::uint64_t state = number << 32 ^ number >> 32 ^ size;
  Bytes message = randomBytes(state, size);
  if (size >= 8) message.replace(0, 8, u64(number));
  return message;
}

std::optional<std::uint64_t> numberOf(std::string_view message) {
  if (message.size() < 8) return std::nullopt;
  const std::uint64_t number = Reader(message).u64();
  if (message != numberedMessage(number, message.size())) return std::nullopt;
  return number;
}

std::uint64_t Garbage::below(std::uint64_t limit) {
  return nextRandom(state_) % limit;
}

Bytes Garbage::bytes(std::size_t size) {
  return randomBytes(state_, size);
}

Bytes Garbage::mutated(Bytes sample, std::size_t keep) {
  constexpr std::uint8_t Extremes[] = {0x00, 0x01, 0x02, 0x03, 0x04, 0x7F, 0x80, 0xFF};
  constexpr std::size_t Headers = 120;  // lengths and counts lie near the front
  for (std::uint64_t changes = 1 + below(4); changes > 0 && sample.size() > keep; --changes) {
    const std::size_t open = sample.size() - keep;
    const std::size_t place = keep + below(below(2) == 0 ? open : std::min(open, Headers));
    switch (below(10)) {
      case 0: sample.resize(place); break;
      case 1: sample += bytes(1 + below(40)); break;
      case 2: sample[place] = static_cast<char>(sample[place] + (below(2) == 0 ? 1 : -1)); break;
      case 3:
      case 4:
      case 5: sample[place] = static_cast<char>(Extremes[below(std::size(Extremes))]); break;
      default: sample[place] = static_cast<char>(below(256));
    }
  }
  return sample;
}

}  // namespace harness
