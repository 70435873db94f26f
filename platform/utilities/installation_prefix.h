// Where the installation keeps its files.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

constexpr std::size_t installationPrefixSize = 261;

// Fills in the default prefix of the installation. Non-zero when there is none; a client needs no file there.
std::int32_t lpiObtainQMDetails(char prefix[installationPrefixSize]);

}  // namespace kx
