// How many bytes of an interface structure a session's flows carry, by the structure's version. 0 for a
// version that the session cannot take, with completion code 2 and the reason of the structure.
//
// These are lengths on the wire: nativeLength gives those of the application's structures.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

struct RSES;

std::size_t GetGMOLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                         std::int32_t* reason);
std::size_t GetMDLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                        std::int32_t* reason);
std::size_t GetODLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                        std::int32_t* reason);
std::size_t GetPMOLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                         std::int32_t* reason);
std::size_t GetSDLength(std::int32_t version, std::int32_t* compCode, std::int32_t* reason);
std::size_t GetSTSLength(std::int32_t version, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
