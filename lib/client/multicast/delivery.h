// The last step of a publication: into the queue of one subscription.
#pragma once

#include "lib/client/multicast/requests.h"

namespace kx {

// The message function of every subscription.
void rmcOnSubMessage(Work* work, std::string_view data, const cumRxDelivery& delivery);

}  // namespace kx
