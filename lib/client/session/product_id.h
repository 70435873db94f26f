// Which product and version this end is, as the partner is told. 12 characters without a terminator.
#pragma once

namespace kx {

void rmsGetProductId(char productId[12]);
// Another program on top of this library may speak for itself from now on.
void replaceProductId(const char productId[12]);

}  // namespace kx
