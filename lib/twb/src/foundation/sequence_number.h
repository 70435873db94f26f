#pragma once

#include <cstdint>

namespace kx::twb {

// A 32-bit serial number. It wraps, so there is no "<": of two numbers the earlier is the one from which the
// other is less than half the circle away.
struct SequenceNumber {
  std::uint32_t value = 0;

  constexpr bool operator==(const SequenceNumber&) const = default;

  constexpr std::int32_t operator-(SequenceNumber other) const {
    return static_cast<std::int32_t>(value - other.value);
  }
  constexpr SequenceNumber operator+(std::int64_t steps) const {
    return {value + static_cast<std::uint32_t>(steps)};
  }
  constexpr SequenceNumber operator-(std::int64_t steps) const {
    return {value - static_cast<std::uint32_t>(steps)};
  }
  constexpr SequenceNumber& operator+=(std::int64_t steps) { return *this = *this + steps; }
  constexpr SequenceNumber& operator++() { return *this += 1; }
  constexpr SequenceNumber operator++(int) { return {value++}; }

  constexpr bool before(SequenceNumber other) const { return *this - other < 0; }
  constexpr bool after(SequenceNumber other) const { return *this - other > 0; }
  constexpr bool atOrBefore(SequenceNumber other) const { return !after(other); }
  constexpr bool atOrAfter(SequenceNumber other) const { return !before(other); }
};

constexpr SequenceNumber earlierOf(SequenceNumber a, SequenceNumber b) {
  return a.before(b) ? a : b;
}
constexpr SequenceNumber laterOf(SequenceNumber a, SequenceNumber b) {
  return a.after(b) ? a : b;
}

}  // namespace kx::twb
