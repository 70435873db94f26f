#include "lib/comms/arriving_segment.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/comms/transfer_records.h"
#include "lib/comms/transport_reports.h"
#include "lib/wire/protocol.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {

std::int32_t ArrivingSegment::reserve(std::uint32_t length) {
  if (length <= room_) return 0;
  const auto room = length <= smallSegmentRoom ? smallSegmentRoom : conversation_->MaxSize;
  char* larger = nullptr;
  if (const auto result = ccxAllocMem(&conversation_->Memory, MemoryKind::segment, room, &larger);
      result != 0)
    return result;
  std::copy_n(buffer_, held_, larger);
  giveBack();
  buffer_ = larger;
  room_ = room;
  return 0;
}

void ArrivingSegment::add(std::uint32_t count) {
  if (count == 0) return;
  recordTransfer(work_, conversation_, segmentReceived, buffer_, held_ + count, held_);
  held_ += count;
}

std::uint32_t ArrivingSegment::statedLength() const {
  if (held_ < segmentStartLength) return 0;
  std::uint32_t length = 0;
  std::memcpy(&length, buffer_ + tshSegmentLength, sizeof length);
  return __builtin_bswap32(length);
}

std::int32_t ArrivingSegment::reportBad(std::string_view transport, int function, int probe,
                                        std::uint32_t shown) const {
  const MessageInserts inserts{
      .text = {fieldText(conversation_->PeerName), transport, channelOrUnknown(conversation_)}};
  const auto length = tracedLength(segmentReceived, buffer_, std::min(held_, shown));
  xcsFFSTFn({"arriving_segment", __LINE__}, componentCommunications, function, probe, badDataReceived,
            inserts, {{"Dump of Transmission Segment Header", buffer_, length}});
  return cciReportError2(&conversation_->Memory, badDataReceived, inserts);
}

void ArrivingSegment::handOut(std::uint32_t* length, char** segment) {
  *length = held_;
  *segment = std::exchange(buffer_, nullptr);
}

void ArrivingSegment::giveBack() {
  if (buffer_ == nullptr) return;
  buffer_[0] = '?';
  ccxFreeMem(&conversation_->Memory, buffer_);
}

}  // namespace kx
