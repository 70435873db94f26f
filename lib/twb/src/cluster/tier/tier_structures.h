// The defaults of the tier's public structures.
#pragma once

namespace kx::twb {

// 0, or -1 with the structure left as it was. vyrInitStructure writes the version afterwards.
int paxtInitStructure(int type, void* structure, int version, int* error);

}  // namespace kx::twb
