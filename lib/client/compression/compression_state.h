// What a session keeps for the compression of its segments.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/client/compression/segment_layout.h"
#include "platform/common/synchronisation.h"

namespace kx {

struct CompressionSlot;
struct RSES;
struct Work;

// A buffer that coded or decoded segments are built in.
struct StagingBuffer {
  char* data = nullptr;
  std::size_t size = 0;
};

struct CompressionState {
  SavedStructures Saved;
  std::uint8_t Samples = 0;  // segments counted for the statistics
  // The receive thread has its own: it decodes messages that come unasked, while the application's thread
  // still reads the reply that it got last.
  StagingBuffer Staging[3];
};

// One compression or decompression. Holds the session's state until its end.
class CompressionTurn {
 public:
  explicit CompressionTurn(Work* work);
  CompressionTurn(const CompressionTurn&) = delete;
  CompressionTurn& operator=(const CompressionTurn&) = delete;

  ResultCode result() const { return result_; }
  CompressionState& state() const { return *state_; }
  const StagingBuffer& staging() const { return *staging_; }
  const CompressionSlot& choices() const { return *choices_; }
  std::uint8_t partnersMessageCode() const;

 private:
  MutexHold hold_;
  CompressionState* state_ = nullptr;
  StagingBuffer* staging_ = nullptr;
  const CompressionSlot* choices_;
  std::uint8_t agreedMessageCode_;
  ResultCode result_ = rcOk;
};

}  // namespace kx
