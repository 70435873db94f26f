#include <algorithm>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"

namespace kx {

void rcmSettleChoices(RSES* session) {
  KXCD& cd = session->Definition->Cd;
  for (std::int32_t* first : {&cd.HdrCompList[0], &cd.MsgCompList[0]})
    *first = std::max(*first, KXCOMPRESS_NONE);
  const CompressionSlot choices{static_cast<std::uint8_t>(cd.HdrCompList[0]),
                                static_cast<std::uint8_t>(cd.MsgCompList[0])};
  std::ranges::fill(session->Compression, choices);
}

void clearCompressionLists(ChannelDefinition* definition) {
  KXCD& cd = definition->Cd;
  std::ranges::fill(cd.HdrCompList, KXCOMPRESS_NOT_AVAILABLE);
  std::ranges::fill(cd.MsgCompList, KXCOMPRESS_NOT_AVAILABLE);
  cd.HdrCompList[0] = cd.MsgCompList[0] = KXCOMPRESS_NONE;
}

}  // namespace kx
