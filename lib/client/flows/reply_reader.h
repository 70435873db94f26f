// Reads the reply to a verb, however many segments it comes in.
//
//   ReplyReader reply(call);
//   reply.skip(sizeof(std::int32_t));
//   const std::size_t options = reply.skip(sizeof(KXSRO));
//   if (!reply.finish()) return;
//   std::memcpy(&returned, reply.at(options, sizeof returned), sizeof returned);
//
// The verb ends with 2, 2009 when the reply breaks off or ends too early, whatever it had said so far. When
// the verb failed, there are no parts: nothing is copied, and numbers are 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "lib/client/flows/flow_segments.h"

namespace kx {

enum class ReplyKind {
  whole,     // every part can be looked at once the reply is complete
  streamed,  // parts are only copied as they come
};

class ReplyReader {
 public:
  // Waits for the reply.
  explicit ReplyReader(VerbCall& call, ReplyKind kind = ReplyKind::whole);
  ~ReplyReader() { giveBackSegment(call_, &segment_); }
  ReplyReader(const ReplyReader&) = delete;
  ReplyReader& operator=(const ReplyReader&) = delete;

  std::int32_t objectHandle() const { return objectHandle_; }

  // The parts in their order. Each gives its place, for `at`.
  std::size_t skip(std::size_t length) { return copy(nullptr, length); }
  std::size_t copy(void* to, std::size_t length);
  void skipText(std::size_t length);  // with its fill
  std::int32_t number();
  // For data that may be shorter than announced: how many bytes came.
  std::size_t copyUpTo(void* to, std::size_t length);

  // Breaks the exchange off, since the reply says what cannot be.
  void refuse();

  // Reads over the rest. True when the reply is complete and the verb did not fail.
  bool finish();

  // A piece of the complete reply, or null when that has no such piece. Places count from the start of the
  // reply, without the headers of further segments.
  const char* at(std::size_t place, std::size_t length) const;
  std::size_t length() const { return earlier_.empty() ? segment_.length : earlier_.size(); }

 private:
  enum class State { reading, complete, brokenOff };

  bool hasParts() const { return state_ == State::reading && !call_.failed(); }
  bool isLast() const { return (segment_.header.Flags1 & flowLast) != 0; }
  std::size_t place() const { return earlierBytes_ + data_.position() - dataStart_; }

  void readResult();
  bool receive();
  ResultCode answerPartner();
  bool nextSegment();
  bool keepSegment();
  std::size_t take(char* to, std::size_t length);
  void breakOff(ResultCode code);

  VerbCall& call_;
  const ReplyKind kind_;
  State state_ = State::reading;
  std::int32_t objectHandle_ = 0;

  IncomingSegment segment_;
  SegmentReader data_{nullptr, 0};
  std::size_t dataStart_ = 0;     // what lies in front of it does not count as part of the reply
  std::size_t earlierBytes_ = 0;  // of the reply, in the segments before this one
  std::string earlier_;           // the same bytes, when a whole reply has several segments
};

}  // namespace kx
