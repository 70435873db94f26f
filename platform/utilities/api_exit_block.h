// The API exits of one connection. Verbs test the block before every call; zutLoadApiExits fills it.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx {

struct LoadedApiExit;

// Bits of ApiExitBlock::Registered: the verbs that an exit registered a function for.
constexpr std::uint32_t apiExitConnect = 0x1;
constexpr std::uint32_t apiExitDisconnect = 0x2;
constexpr std::uint32_t apiExitOpen = 0x4;
constexpr std::uint32_t apiExitClose = 0x8;
constexpr std::uint32_t apiExitPut1 = 0x10;
constexpr std::uint32_t apiExitPut = 0x20;
constexpr std::uint32_t apiExitGet = 0x40;
constexpr std::uint32_t apiExitDataConversion = 0x80;
constexpr std::uint32_t apiExitInquire = 0x100;
constexpr std::uint32_t apiExitSet = 0x200;
constexpr std::uint32_t apiExitBegin = 0x400;
constexpr std::uint32_t apiExitCommit = 0x800;
constexpr std::uint32_t apiExitBackout = 0x1000;
constexpr std::uint32_t apiExitStatus = 0x2000;
constexpr std::uint32_t apiExitRegisterCallback = 0x4000;
constexpr std::uint32_t apiExitControl = 0x8000;
constexpr std::uint32_t apiExitCallback = 0x10000;
constexpr std::uint32_t apiExitSubscribe = 0x20000;
constexpr std::uint32_t apiExitSubscriptionRequest = 0x40000;

constexpr std::uint8_t apiExitConvertsData = 0x80;  // bit of ApiExitBlock::Configuration

struct ApiExitBlock {
  std::int32_t Count = 0;
  std::atomic<std::int32_t> Gate{0};  // above 0 while exits run; their own verbs call none
  std::uint32_t Registered = 0;
  std::uint8_t Configuration = 0;
  LoadedApiExit* Exits = nullptr;
};

}  // namespace kx
