// Interface structures with pointers have another form in flows and in the channel table: a pointer takes
// four bytes there and is 0, so that every field behind it moves. This holds for KXPMO, KXOD, KXSD, KXSTS and
// KXCD. All others are the same in both forms; KXMD and KXGMO are here for their lengths and fromWire.
//
// A request is built from a copy: change its fields as the flow needs them, then write it with toWire.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace kx {

// How many bytes each version of a structure takes there.
template <typename Structure>
inline constexpr std::size_t wireLengths[] = {0};

template <>
inline constexpr std::size_t wireLengths<KXMD>[] = {324, 364};
template <>
inline constexpr std::size_t wireLengths<KXGMO>[] = {72, 80, 100, 112};
template <>
inline constexpr std::size_t wireLengths<KXPMO>[] = {128, 152, 176};
template <>
inline constexpr std::size_t wireLengths<KXOD>[] = {168, 200, 336, 400};
template <>
inline constexpr std::size_t wireLengths<KXSD>[] = {312};
template <>
inline constexpr std::size_t wireLengths<KXSTS>[] = {224, 272};
template <>
inline constexpr std::size_t wireLengths<KXCD>[] = {984,  1312, 1480, 1540, 1552, 1648,
                                                    1748, 1840, 1864, 1876, 1940};

// 0 for a version that does not exist.
template <typename Structure>
constexpr std::size_t wireLength(std::int32_t version) {
  constexpr auto& lengths = wireLengths<Structure>;
  return version >= 1 && static_cast<std::size_t>(version) <= std::size(lengths) ? lengths[version - 1] : 0;
}

// For buffers that take any version.
template <typename Structure>
inline constexpr std::size_t longestWireLength = std::end(wireLengths<Structure>)[-1];

// Fills all `length` bytes: the fields of the structure's version, then zeros.
template <typename Structure>
void toWire(const Structure& structure, void* wire, std::size_t length);

// The structure as it travelled: pointers null, offsets from the start of the wire form.
template <typename Structure>
Structure readWire(const void* wire, std::size_t length);

// The same over a structure, which keeps its pointers, and the fields that did not travel.
template <typename Structure>
void readWire(const void* wire, std::size_t length, Structure* structure);

// Takes what came back into the caller's structure, as far as the caller's version goes. Pointers and
// everything that only the flow had changed stay as the caller gave them: version, offsets, string
// descriptors, of put and get options also options, context handle and message handles. So does the
// identifier, and what says how much memory the caller has: the number of records, and their fields.
template <typename Structure>
void fromWire(const void* wire, std::size_t length, Structure& structure);

}  // namespace kx
