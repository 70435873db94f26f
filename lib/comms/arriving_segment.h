// A segment on its way into a buffer of its own, for the transports that read one segment at a time.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/comms/segment_framing.h"

namespace kx {

// Eye-catcher and length: enough to know what follows.
constexpr std::uint32_t segmentStartLength = 8;
// The conversation keeps every buffer that it was asked for, so there are two sizes only: this and MaxSize.
constexpr std::uint32_t smallSegmentRoom = 4094;
// Of a transport that counts in 16 bits.
constexpr std::int32_t largestShortCount = 65535;

// The buffer goes back to the conversation unless it is handed out.
class ArrivingSegment {
 public:
  ArrivingSegment(Work* work, CONV* conversation) : work_(work), conversation_(conversation) {}
  ~ArrivingSegment() { giveBack(); }
  ArrivingSegment(const ArrivingSegment&) = delete;
  ArrivingSegment& operator=(const ArrivingSegment&) = delete;

  // Makes room for so many bytes in all, at most MaxSize. What is held stays.
  std::int32_t reserve(std::uint32_t length);

  // Where the next bytes go; `add` takes them in and records them.
  char* end() const { return buffer_ + held_; }
  void add(std::uint32_t count);
  std::uint32_t held() const { return held_; }

  // What the header says, whatever its eye-catcher; 0 while it is not there.
  std::uint32_t statedLength() const;
  SegmentFrame frame() const { return frameSegment(buffer_, held_, conversation_->MaxSize); }

  // 0x20009207, with a failure record that shows at most `shown` of the bytes.
  std::int32_t reportBad(std::string_view transport, int function, int probe,
                         std::uint32_t shown = UINT32_MAX) const;

  void handOut(std::uint32_t* length, char** segment);

 private:
  void giveBack();

  Work* work_;
  CONV* conversation_;
  char* buffer_ = nullptr;
  std::uint32_t room_ = 0;
  std::uint32_t held_ = 0;
};

}  // namespace kx
