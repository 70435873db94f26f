// The API exits of one connection. Verbs test the block before every call; zutLoadApiExits fills it.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx {

struct ApiExitChain;

constexpr std::uint8_t apiExitConvertsData = 0x80;  // bit of ApiExitBlock::Configuration

struct ApiExitBlock {
  std::int32_t Count = 0;
  std::atomic<std::int32_t> Gate{0};  // above 0 while exits run; their own verbs call none
  std::uint32_t Registered = 0;       // KXAXV_ bits of the verbs that have a function
  std::uint8_t Configuration = 0;
  ApiExitChain* Chain = nullptr;
};

}  // namespace kx
