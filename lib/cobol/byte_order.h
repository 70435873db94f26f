// Turns the integers of a caller whose byte order is big-endian, where they lie.
//
// All of them are turned before the verb and again behind it, so what the verb leaves alone is afterwards as
// it was. Null stands for nothing to turn.
#pragma once

#include <kxclient/kxi.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "lib/cobol/structure_integers.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {

struct ByteTurn {
  bool back = false;                // to the caller's order, behind the verb
  std::int32_t reason = KXRC_NONE;  // of the verb; it tells which records the verb has filled
};
constexpr ByteTurn toLibrary{};

template <typename Integer>
Integer turned(Integer value) {
  auto* bytes = reinterpret_cast<unsigned char*>(&value);
  std::reverse(bytes, bytes + sizeof value);
  return value;
}

// Those integers that lie within the first `length` bytes.
void zsbSwapIntegers(void* structure, std::span<const Integers> integers, std::size_t length);

// As far as the structure reaches. One of an unknown version is as long as the last or the first known one.
template <typename Structure>
std::size_t lengthInUse(std::int32_t version) {
  constexpr auto last = static_cast<std::int32_t>(versionEnds<Structure>.size());
  return nativeLength<Structure>(std::clamp(version, 1, last));
}

template <typename Structure>
void zsbSwap(Structure* structure, ByteTurn turn) {
  static_assert(endsAt<Structure>(knownEnd<Structure>), "A new field needs a look at structure_integers.h");
  if (structure == nullptr) return;
  const std::int32_t version = turn.back ? structure->Version : turned(structure->Version);
  zsbSwapIntegers(structure, integersOf<Structure>, lengthInUse<Structure>(version));
}

// Structures that lead to others, or to records
void zsbSwap(KXCNO* options, ByteTurn turn);
void zsbSwap(KXSCO* options, ByteTurn turn);
void zsbSwap(KXOD* descriptor, ByteTurn turn);
void zsbSwap(KXPMO* options, ByteTurn turn);

void zsbSwap(KXCHARV* string, ByteTurn turn);
void zsbSwap(std::int32_t* word, ByteTurn turn);
void zsbSwap(KXHMSG* message, ByteTurn turn);
void zsbSwap(std::span<std::int32_t> words, ByteTurn turn);

// A number of the given type in as many bytes as there are. Other values stay as they are.
void zsbSwapPropertyValue(std::int32_t type, void* value, std::int32_t length);

}  // namespace kx
