// The other ends of the sample exits "sealing" and "unsealing", for the stand-in.
#pragma once

#include <algorithm>
#include <string_view>

#include "tests/queuemanager/segments.h"

constexpr std::size_t headerLength = 28;
constexpr std::string_view seal = "seal";

inline void scramble(standin::Bytes& segment) {
  for (std::size_t i = headerLength; i < segment.size(); ++i) segment[i] ^= 0x5A;
}

inline void unsealSegment(standin::Bytes& segment) {
  standin::expect(segment.size() >= headerLength + seal.size() &&
                      std::equal(seal.rbegin(), seal.rend(), segment.rbegin()),
                  "a segment has no seal");
  segment.resize(segment.size() - seal.size());
  scramble(segment);
}

inline void sealSegment(standin::Bytes& segment) {
  segment.resize((segment.size() + 3) & ~std::size_t{3});
  scramble(segment);
  segment.insert(segment.end(), seal.begin(), seal.end());
}
