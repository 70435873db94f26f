/*
 * Copies settings out of the environment and changes the case of ASCII letters without regard to
 * the locale.
 */
#include "platform/channel/channel_environment.h"

#include <cstdlib>
#include <string_view>

#include "platform/common/host_services.h"

namespace kx {

const char* cccGetEnv(const char* name, char* buffer, std::size_t size) {
  const char* value = std::getenv(name);
  if (value == nullptr) return nullptr;
  // copy returns how many characters it took, which is where the NUL belongs: size 4 makes "abc"
  // of "abcdef". The size must be at least 1.
  buffer[std::string_view(value).copy(buffer, size - 1)] = '\0';
  return buffer;
}

bool cccIsEnvSet(const char* name) {
  return xcsIsEnvironment(name);
}

void cccUpper(char* text, std::size_t length) {
  for (std::size_t i = 0; i < length; ++i)
    if (text[i] >= 'a' && text[i] <= 'z') text[i] = static_cast<char>(text[i] - 'a' + 'A');
}

void cccLower(char* text, std::size_t length) {
  for (std::size_t i = 0; i < length; ++i)
    if (text[i] >= 'A' && text[i] <= 'Z') text[i] = static_cast<char>(text[i] - 'A' + 'a');
}

}  // namespace kx
