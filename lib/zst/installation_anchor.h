// The record through which the copies of the client in one process find each other.
#pragma once

namespace kx {

// Enters this copy, once in the process. A failure leaves a record and nothing else.
void zswEnterLibrary();

}  // namespace kx
