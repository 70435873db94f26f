#include <algorithm>
#include <string>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/flows/flow_segments.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t roundedUp(std::size_t length) {
  return (length + 3) & ~std::size_t{3};
}

// Only requests with structures or messages are worth it.
bool isCompressible(SegmentType type) {
  switch (type) {
    case requestConnect:
    case requestOpen:
    case requestGet:
    case requestPut:
    case requestPut1:
    case requestStatus:
    case requestSubscribe: return true;
    default: return false;
  }
}

bool isToBeCompressed(const VerbCall& call) {
  // Both directions code a get's descriptor by the last one. A message may be crossing this request.
  if (call.verb.Type == requestGet && call.session->AskedForMessages) return false;
  const int direction = (call.work->Flags & workCompressionSlot) != 0 ? 1 : 0;
  const CompressionSlot& slot = call.session->Compression[direction];
  return (slot.HeaderCode != KXCOMPRESS_NONE || slot.MessageCode != KXCOMPRESS_NONE) &&
         isCompressible(call.verb.Type);
}

// Builds the segments of one request, one after another in the same buffer. A full segment goes out only when
// there is more to come, so that the last one is known when it does.
class RequestSegments {
 public:
  explicit RequestSegments(VerbCall& call)
      : call_(call),
        segment_(call, call.session->MaxSize),
        isShared_(call.session->ConvPerSocket != 0),
        end_(call.session->MaxSize - call.session->ExitSpace),
        isCompressed_(isToBeCompressed(call)) {
    // Segments on a shared socket are filled up to a multiple of 4. No fill may land in the middle of a part.
    if (isShared_) end_ &= ~std::size_t{3};
  }

  bool hasStorage() const { return segment_.data != nullptr; }
  bool holds(std::size_t structure) const { return tshLength + structure <= end_; }

  void begin(std::size_t requestLength, std::size_t replyLength) {
    if (isShared_) requestLength = roundedUp(requestLength);
    const std::size_t callLength = std::max(requestLength, replyLength);
    xtr_parms("CallSize(%zu) ReplySize(%zu) CallLength(%zu)", requestLength, replyLength, callLength);
    const bool isTransaction = call_.verb.Type >= requestXaStart;
    SegmentWriter header(segment_.data + tshLength, apiHeaderLength);
    header.u32BigEndian(static_cast<std::uint32_t>(callLength));
    header.u32(call_.verb.LastReceivedIndex);
    header.s32(isTransaction ? call_.verb.XaFlags : 0);
    header.s32(isTransaction ? call_.verb.Rmid : call_.serverHandle);
    used_ = verbHeaderLength;
  }

  void add(const RequestPart& part) {
    using Kind = RequestPart::Kind;
    if (part.length == 0) return;  // and gets no fill
    switch (part.kind) {
      case Kind::value: return addBytes(&part.value, part.length);
      case Kind::bytes: return addBytes(part.data, part.length);
      case Kind::structure: return addStructure(part);
      case Kind::text: addBytes(part.data, part.length); return fill(std::min(roundedUp(used_), end_));
      case Kind::message: {
        const auto* buffers = static_cast<const PutBuffer*>(part.data);
        for (std::int32_t i = 0; i < part.value; ++i)
          addBytes(buffers[i].Data, static_cast<std::size_t>(buffers[i].Length));
      }
    }
  }

  bool finish() {
    flags_ |= flowLast;
    send();
    return call_.failure == rcOk;
  }

  void wipe() { explicit_bzero(segment_.data, segment_.size); }

 private:
  void addBytes(const void* data, std::size_t length) {
    const char* from = static_cast<const char*>(data);
    while (length > 0 && call_.failure == rcOk) {
      if (used_ == end_) send();
      const std::size_t piece = std::min(length, end_ - used_);
      std::memcpy(segment_.data + used_, from, piece);
      used_ += piece;
      from += piece;
      length -= piece;
    }
  }

  void addStructure(const RequestPart& part) {
    if (part.length > end_ - used_) send();
    if (call_.failure != rcOk) return;
    part.write(part.data, segment_.data + used_, part.length);
    used_ += part.length;
  }

  void fill(std::size_t end) {
    std::memset(segment_.data + used_, 0, end - used_);
    used_ = end;
  }

  // Sends what there is, and begins the next segment.
  void send() {
    if (call_.failure != rcOk) return;
    if (isShared_) fill(roundedUp(used_));
    SegmentWriter header(segment_.data, tshLength);
    writeSegmentHeader(header, call_.verb.Type, flags_, call_.session->LocalCcsid);

    auto length = static_cast<std::uint32_t>(used_);
    if (const auto code = compress(&length); code != rcOk) return call_.breakOff(code);
    if (const auto code = sendSegment(call_, segment_, length); code != rcOk) return call_.breakOff(code);
    used_ = tshLength;
    flags_ = 0;
  }

  ResultCode compress(std::uint32_t* length) {
    if (!isCompressed_) return rcOk;
    const auto code = rcmCompressSegment(call_.work, segment_.data, length);
    if (code != rcOk) return code;
    // The other segments follow the first one: its mark says whether the data of the flow are compressed.
    const auto flags = readSegmentHeader(segment_.data, *length).Flags2;
    if ((flags_ & flowFirst) != 0) isCompressed_ = (flags & flowCompressionHeader) != 0;
    return rcOk;
  }

  VerbCall& call_;
  SegmentBuffer segment_;
  const bool isShared_;
  std::size_t end_;  // of the room in every segment
  bool isCompressed_;
  std::size_t used_ = 0;
  std::uint8_t flags_ = flowFirst;
};

void tracePartSizes(const RequestParts& request, std::size_t replyLength) {
  std::string sizes = std::to_string(verbHeaderLength);
  constexpr std::size_t alwaysShown = 12;
  for (std::size_t i = 0; i < std::max(alwaysShown, request.parts().size()); ++i)
    sizes.append(":").append(std::to_string(i < request.parts().size() ? request.parts()[i].length : 0));
  xtr_parms("CallSize(%zu) ReplySize(%zu) %s", request.length(), replyLength, sizes.c_str());
}

}  // namespace

bool sendRequest(VerbCall& call, const RequestParts& parts, std::size_t replyLength) {
  RequestSegments segments(call);
  if (!segments.holds(parts.longestStructure())) call.refuse(KXRC_BUFFER_LENGTH_INVALID);
  if (!segments.hasStorage()) call.refuse(KXRC_STORAGE_SHORTAGE, channelNoStorage);
  if (call.failed()) return false;

  segments.begin(parts.length(), replyLength);
  if (call.verb.Type == requestPut1 && traceIsOn()) tracePartSizes(parts, replyLength);
  for (const RequestPart& part : parts.parts()) segments.add(part);
  const bool isSent = segments.finish();
  if (parts.isSecret) segments.wipe();
  return isSent;
}

}  // namespace kx
