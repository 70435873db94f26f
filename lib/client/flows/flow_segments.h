// Single segments of a verb's flow, with what stands between the flow and the line: channel exits,
// compression, counters. Every function gives 0, or the code that is pending in the work area's error block.
#pragma once

#include <cstdint>

#include "lib/client/flows/verb_call.h"
#include "lib/wire/segment_header.h"

namespace kx {

struct ConversationMemory;

constexpr int engineFunction = 496;  // the exchange engine in traces and failure records

// A segment that came in. Exits and compression may have put its data elsewhere.
struct IncomingSegment {
  char* received = nullptr;  // to be given back
  char* data = nullptr;
  std::uint32_t length = 0;
  SegmentHeader header;
};

// A buffer of the conversation to build segments in. Exits may lead to another one. Null without storage.
class SegmentBuffer {
 public:
  SegmentBuffer(const VerbCall& call, std::uint32_t room);
  ~SegmentBuffer();
  SegmentBuffer(const SegmentBuffer&) = delete;
  SegmentBuffer& operator=(const SegmentBuffer&) = delete;

  char* data = nullptr;
  const std::uint32_t size;

 private:
  ConversationMemory* memory_;
};

// The segment lacks only its length.
ResultCode sendSegment(const VerbCall& call, SegmentBuffer& segment, std::uint32_t length);
// The exits' part of it.
ResultCode runSendExits(const VerbCall& call, SegmentBuffer& segment, std::uint32_t* length);

// Waits for the next segment. Give it back in any case.
ResultCode receiveSegment(const VerbCall& call, IncomingSegment* segment);
void giveBackSegment(const VerbCall& call, IncomingSegment* segment);

// Counts a segment that came in, and runs exits and decompression over it. Afterwards it has a whole header.
ResultCode openSegment(const VerbCall& call, IncomingSegment* segment);

// What the partner may ask for while a verb waits for its reply.
ResultCode answerHeartbeat(const VerbCall& call);
ResultCode resetSecretKey(const VerbCall& call);

// Records that the partner sent something else than the protocol has at this place.
ResultCode reportProtocolError(const VerbCall& call, const IncomingSegment& segment, int probe);

}  // namespace kx
