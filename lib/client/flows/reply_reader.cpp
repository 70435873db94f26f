#include "lib/client/flows/reply_reader.h"

#include <algorithm>
#include <new>

#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// No verb has a longer reply: properties and data of the largest message, with everything beside them.
constexpr std::size_t longestReply = 3 * std::size_t{largestMessageLength};

// The probe of each place where a reply can be refused.
constexpr int probeUnexpectedType = 1;
constexpr int probeTransactionHeader = 2;
constexpr int probeVerbHeader = 3;
constexpr int probeContinuation = 5;
constexpr int probeLayout = 6;

bool isTransaction(const VerbCall& call) {
  return call.verb.Type >= requestXaStart;
}

}  // namespace

ReplyReader::ReplyReader(VerbCall& call, ReplyKind kind) : call_(call), kind_(kind) {
  if (receive()) readResult();
}

void ReplyReader::readResult() {
  if ((segment_.header.Flags1 & flowFirst) == 0 || segment_.length < verbHeaderLength) {
    const int probe = isTransaction(call_) ? probeTransactionHeader : probeVerbHeader;
    return breakOff(reportProtocolError(call_, segment_, probe));
  }
  data_.seek(apiCompCode);
  const std::int32_t first = data_.s32();
  const std::int32_t second = data_.s32();
  objectHandle_ = data_.s32();
  if (isTransaction(call_)) {
    *call_.reason = first;
  } else if (first < KXCC_OK || first > KXCC_FAILED) {
    refuse();
  } else {
    *call_.compCode = first;
    *call_.reason = second;
  }
}

// The next segment of the reply. What else the partner wants is done on the way.
bool ReplyReader::receive() {
  for (;;) {
    giveBackSegment(call_, &segment_);
    call_.session->ReceivedLast = 0;
    auto code = receiveSegment(call_, &segment_);
    if (code == rcOk && segment_.header.Type == replyTo(call_.verb.Type)) {
      data_ = SegmentReader(segment_.data, segment_.length);
      return true;
    }
    if (code == rcOk && segment_.header.Type == segmentStatus) {  // the partner gives up
      breakOff(rcOk);
      return false;
    }
    if (code == rcOk) code = answerPartner();
    if (code != rcOk) {
      breakOff(code);
      return false;
    }
  }
}

ResultCode ReplyReader::answerPartner() {
  switch (segment_.header.Type) {
    case segmentHeartbeat: return answerHeartbeat(call_);
    case segmentRenegotiate: return resetSecretKey(call_);
    default: return reportProtocolError(call_, segment_, probeUnexpectedType);
  }
}

bool ReplyReader::nextSegment() {
  if (isLast()) return false;
  if (kind_ == ReplyKind::whole && !keepSegment()) return false;
  earlierBytes_ += segment_.length - dataStart_;
  if (!receive()) return false;
  const bool isEmpty = segment_.length == tshLength && !isLast();
  if ((segment_.header.Flags1 & flowFirst) != 0 || isEmpty || earlierBytes_ > longestReply) {
    breakOff(reportProtocolError(call_, segment_, probeContinuation));
    return false;
  }
  dataStart_ = tshLength;
  return data_.seek(dataStart_);
}

bool ReplyReader::keepSegment() {
  try {
    earlier_.append(segment_.data + dataStart_, segment_.length - dataStart_);
    return true;
  } catch (const std::bad_alloc&) {
    breakOff(rrxError2(&call_.work->Error, channelNoStorage));
    return false;
  }
}

std::size_t ReplyReader::take(char* to, std::size_t length) {
  std::size_t taken = 0;
  while (hasParts() && taken < length) {
    const std::size_t piece = std::min(length - taken, data_.left());
    if (piece == 0) {
      if (!nextSegment()) break;
      continue;
    }
    const char* from = data_.take(piece);
    xtr_parms("TshLeft:%zu TshBit:%zu OutLength:%zu to:%p from:%p", data_.left() + piece, piece, length,
              static_cast<void*>(to), static_cast<const void*>(from));
    if (to != nullptr) std::memcpy(to + taken, from, piece);
    taken += piece;
  }
  return taken;
}

std::size_t ReplyReader::copy(void* to, std::size_t length) {
  const std::size_t start = place();
  if (take(static_cast<char*>(to), length) < length && hasParts()) refuse();
  return start;
}

std::size_t ReplyReader::copyUpTo(void* to, std::size_t length) {
  return take(static_cast<char*>(to), length);
}

std::int32_t ReplyReader::number() {
  std::int32_t value = 0;
  copy(&value, sizeof value);
  return hasParts() ? value : 0;
}

void ReplyReader::skipText(std::size_t length) {
  if (length == 0) return;
  skip(length);
  data_.align4();
}

void ReplyReader::refuse() {
  breakOff(reportProtocolError(call_, segment_, probeLayout));
}

void ReplyReader::breakOff(ResultCode code) {
  state_ = State::brokenOff;
  call_.breakOff(code);
}

bool ReplyReader::finish() {
  while (state_ == State::reading && !isLast()) nextSegment();
  if (state_ != State::reading) return false;
  if (!earlier_.empty() && !keepSegment()) return false;
  state_ = State::complete;
  call_.session->ReceivedLast = 1;
  return !call_.failed();
}

const char* ReplyReader::at(std::size_t place, std::size_t length) const {
  if (state_ != State::complete) return nullptr;
  const char* reply = earlier_.empty() ? segment_.data : earlier_.data();
  return SegmentReader(reply, this->length()).holds(place, length) ? reply + place : nullptr;
}

}  // namespace kx
