#pragma once

#include "lib/twb/src/transmitter/settings.h"

namespace kx::twb::tx {

// Prints the configuration and logs all that is wrong with it. Settings that contradict each other are
// mended.
bool check_tx_config(vyrTConfig& config, AdvancedSettings& settings, Logger logger);

}  // namespace kx::twb::tx
