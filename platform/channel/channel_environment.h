// Settings that channels take from the environment.
#pragma once

#include <cstddef>

namespace kx {

// Copies the value, cut to fit, and gives the buffer back; null when the variable is not set. A variable that
// names a file or a library is read with secure_getenv instead.
const char* cccGetEnv(const char* name, char* buffer, std::size_t size);
// True also for a variable that is set to the empty text.
bool cccIsEnvSet(const char* name);

// Change the case of the ASCII letters in place.
void cccUpper(char* text, std::size_t length);
void cccLower(char* text, std::size_t length);

}  // namespace kx
