// Hooks of message protection that do nothing but answer, for every verb that waits for their answer.
#pragma once

#include <tuple>

#include "platform/utilities/message_protection_hooks.h"

template <std::int32_t compCode>
constexpr auto answerWith = [](auto... arguments) {
  const std::tuple all(arguments...);
  *std::get<sizeof...(arguments) - 2>(all) = compCode;
  *std::get<sizeof...(arguments) - 1>(all) = KXRC_RESOURCE_UNAVAILABLE;
};

template <std::int32_t compCode>
void answerBeforeVerbs() {
  auto& hooks = kx::messageProtectionHooks;
  hooks.skxxOpenBefore = answerWith<compCode>;
  hooks.skxxPutBefore = answerWith<compCode>;
  hooks.skxxPut1Before = answerWith<compCode>;
  hooks.skxxGetBefore = answerWith<compCode>;
  hooks.skxxSubBefore = answerWith<compCode>;
}
