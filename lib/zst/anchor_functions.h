// Function numbers of the installation anchor in traces and failure records.
#pragma once

#include "platform/common/trace.h"

namespace kx {

// Within componentEntry.
enum AnchorFunction : int {
  anchorFunctionInitialize = 653,
  anchorFunctionLock = 654,
  anchorFunctionUnlock = 655,
  anchorFunctionSaveInstallation = 662,
  anchorFunctionGetXaSwitch = 749,
};

}  // namespace kx
