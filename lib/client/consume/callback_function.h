// The function that a callback descriptor names.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/consumption_record.h"

namespace kx {

// Puts it in place of the present one, which stays where the descriptor names none, and after a failure.
// Answers the reason of that failure, or 0.
std::int32_t resolveCallback(const Work* work, const KXCBD& cbd, KXCallback* function,
                             CallbackLibrary* library);

}  // namespace kx
