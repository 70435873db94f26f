#include "platform/common/reason_names.h"

#include <kxclient/kxi.h>

namespace kx {

const char* xtrFormatRC(std::int32_t reason) {
  static constexpr struct {
    std::int32_t reason;
    const char* name;
  } names[] = {
#include <reason_names.inc>
  };
  for (const auto& known : names)
    if (known.reason == reason) return known.name;
  return "";
}

}  // namespace kx
