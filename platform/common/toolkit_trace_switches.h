// What the trace of the process asks of the TLS toolkit, which writes files of its own.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx {

inline constinit std::atomic<bool> traceToolkit{false};             // the word "tls" of ZVT_TRACE
inline constinit std::atomic<std::uint64_t> traceFileSizeLimit{0};  // bytes; 0 = the usual

}  // namespace kx
