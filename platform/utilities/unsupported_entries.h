// Answers of the entries behind which a client has nothing.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <cstddef>
#include <cstdint>
#include <tuple>
#include <utility>

namespace kx {

// Completion code and reason are the last two arguments, whatever stands before them.
template <typename Result, typename... Arguments>
Result rspNotSupported(Arguments... arguments) {
  const auto all = std::tie(arguments...);
  *std::get<sizeof...(Arguments) - 2>(all) = KXCC_FAILED;
  *std::get<sizeof...(Arguments) - 1>(all) = KXRC_NOT_SUPPORTED;
  return Result();
}

template <typename... Arguments>
int rspProtoError(Arguments...) {
  return XAER_PROTO;
}

// rspNotSupported in the form of another function.
template <typename Function>
inline constexpr Function* notSupportedAs = rspNotSupported;

template <std::size_t>
using AnyArgument = std::intptr_t;  // an integer or an address

template <std::size_t... Index>
constexpr auto notSupportedAfter(std::index_sequence<Index...>) {
  return notSupportedAs<void(AnyArgument<Index>..., std::int32_t*, std::int32_t*)>;
}

// rspNotSupported with `Leading` arguments before completion code and reason.
template <std::size_t Leading>
inline constexpr auto notSupported = notSupportedAfter(std::make_index_sequence<Leading>{});

}  // namespace kx
