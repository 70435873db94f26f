#pragma once

#include <cstddef>
#include <cstdint>

namespace kx::twb {

// The receiver's share of vyrInitStructure: the type codes 2, 4, 10, 19, 20 and 26.
int rx_init_structure(int type, void* structure, int apiVersion, int* error);

// How much of vyrRxTopicParameters a caller of this version has.
std::size_t rxTopicParametersSize(std::int32_t apiVersion);

}  // namespace kx::twb
