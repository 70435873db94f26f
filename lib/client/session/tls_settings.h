// The TLS settings of a connect: from its channel definition, its TLS options, the configuration and the
// channel table, in this order.
#pragma once

#include <cstdint>

namespace kx {

struct CONV;
struct Work;

// Chooses the conversation's certificate label. A caller that has been told at the gate that no environment
// exists sets it up here with everything else, and so ends its turn there.
std::int32_t rssSetupSsl(Work* work, CONV* conversation, std::int32_t environmentExists);

}  // namespace kx
