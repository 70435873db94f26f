// Interface structures with pointers have another form in flows and in the channel table: a pointer takes
// four bytes there and is 0, so that every field behind it moves. This holds for KXPMO, KXOD, KXSD, KXSTS and
// KXCD. All others are the same in both forms; KXMD and KXGMO are here for fromWire.
//
// A request is built from a copy: change its fields as the flow needs them, then write it with toWire.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

// 0 for a version that does not exist.
template <typename Structure>
std::size_t wireLength(std::int32_t version);

// Fills all `length` bytes: the fields of the structure's version, then zeros.
template <typename Structure>
void toWire(const Structure& structure, void* wire, std::size_t length);

// The structure as it travelled: pointers null, offsets from the start of the wire form.
template <typename Structure>
Structure readWire(const void* wire, std::size_t length);

// Takes what came back into the caller's structure, as far as the caller's version goes. Pointers and
// everything that only the flow had changed stay as the caller gave them: version, offsets, string
// descriptors, of put and get options also options, context handle and message handles. So does the
// identifier, and what says how much memory the caller has: the number of records, and their fields.
template <typename Structure>
void fromWire(const void* wire, std::size_t length, Structure& structure);

}  // namespace kx
