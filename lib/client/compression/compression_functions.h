// Function numbers of compression in traces and failure records, within componentCommunications.
#pragma once

#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {

enum CompressionFunction : int {
  compressionCompressSegment = 591,
  compressionDecompressSegment,
  compressionRleEncode,
  compressionRleDecode,
  compressionZlibCompress,
  compressionZlibUncompress,
};

// Records that a segment could not be coded or decoded, and gives the code back.
inline ResultCode segmentFailure(CompressionFunction function, int probe, ResultCode code,
                                 const char* segment, std::size_t length, std::size_t number1 = 0,
                                 std::size_t number2 = 0) {
  const int direction = function == compressionCompressSegment ? segmentSent : segmentReceived;
  const MessageInserts inserts{
      .number = {static_cast<std::int32_t>(number1), static_cast<std::int32_t>(number2)}};
  xcsFFSTFn({"segment_compression", probe}, componentCommunications, function, probe, code, inserts,
            {{"Segment", segment, tracedLength(direction, segment, static_cast<std::uint32_t>(length))}});
  return code;
}

}  // namespace kx
