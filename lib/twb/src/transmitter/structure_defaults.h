// The defaults of the transmitter's public structures.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx::twb {

// Versions of the interface with which something came.
inline constexpr std::int32_t versionWithDestinations = 2200;
inline constexpr std::int32_t versionWithFaultPolicy = 2301;
inline constexpr std::int32_t versionWithHistoryPolicy = 2400;
inline constexpr std::int32_t versionWithSingleSender = 2601;
inline constexpr std::int32_t versionWithMoreTopicChanges = 2601;

// 0, or -1 with the structure left as it was. vyrInitStructure writes the version afterwards.
int vyrTxSetStructureParameters(int type, void* structure, int version, int* error);

// How much of a vyrTxTopicParameters a caller of that version has.
std::size_t txTopicParametersSize(std::int32_t version);

}  // namespace kx::twb
