#include "lib/client/compression/segment_compression.h"

#include <algorithm>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/conversation/conversation_results.h"
#include "lib/client/session/session_record.h"

namespace kx {

// Every segment goes out as it is: the client proposes no compression, whatever the definition asks for, so
// no partner compresses either, and the operations on segments are never reached.
void rcmSettleChoices(const Work*, RSES* session) {
  clearCompressionLists(session->Definition);
}

void clearCompressionLists(ChannelDefinition* definition) {
  KXCD& cd = definition->Cd;
  std::ranges::fill(cd.HdrCompList, KXCOMPRESS_NOT_AVAILABLE);
  std::ranges::fill(cd.MsgCompList, KXCOMPRESS_NOT_AVAILABLE);
  cd.HdrCompList[0] = cd.MsgCompList[0] = KXCOMPRESS_NONE;
}

std::int32_t rcmCompressSegment(Work*, char*, std::uint32_t*) {
  return operationNotSupported;
}

std::int32_t rcmDecompressSegment(Work*, char**, std::uint32_t*) {
  return operationNotSupported;
}

void freeCompression(RSES*) {}

}  // namespace kx
