// Receive exits and decompression on the receive thread. Both have a memory, so they must see the segments of
// a conversation in the order of their arrival.
#pragma once

#include <cstdint>

#include "lib/client/sharing/received_segments.h"

namespace kx {

// Whether a segment is as its sender built it, so that opening it calls no exit and takes no lock.
bool isOpenedAlready(const RSES& session, const char* segment, std::uint32_t length);

// A segment of the thread's current session as its sender built it. Valid while this exists.
class OpenedSegment {
 public:
  OpenedSegment(Work* work, char* received, std::uint32_t length);
  ~OpenedSegment();
  OpenedSegment(const OpenedSegment&) = delete;
  OpenedSegment& operator=(const OpenedSegment&) = delete;

  std::int32_t result() const { return result_; }  // a failure is pending in the work area
  const char* data() const { return data_; }
  std::uint32_t length() const { return length_; }

 private:
  std::int32_t open();

  Work* work_;
  char* const received_;
  char* copy_;  // that the exits worked in
  char* data_;
  std::uint32_t length_;
  std::int32_t result_;
};

// rcmDecompressSegment for the thread's current session. A failure is pending in the work area, with the
// channel.
std::int32_t decompressSegment(Work* work, char** segment, std::uint32_t* length);

// Once messages may come unasked, the next one could overtake a reply that waits for its thread. From then on
// the receive thread opens the replies, too, and hands on a marked copy. Fails when the member cannot go on.
std::int32_t openReplyInOrder(Work* work, CONV* member, ReceivedSegment* reply);
// Whether that has happened to this reply. Takes the mark off.
bool takeOpenedMark(const RSES& session, char* reply);

}  // namespace kx
