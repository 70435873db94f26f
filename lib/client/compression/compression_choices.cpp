/*
 * Turns the first header and message entries of a definition's compression lists into the one-byte
 * codes held in a session's slots. One function sets every slot alike, another replaces a single
 * slot under the session's lock, and a third resets the lists themselves.
 */
#include <algorithm>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

void rcmSettleChoices(RSES* session) {
  KXCD& cd = session->Definition->Cd;
  // Raised before the narrowing to 8 bits, which would turn -1 into 255.
  for (std::int32_t* first : {&cd.HdrCompList[0], &cd.MsgCompList[0]})
    *first = std::max(*first, KXCOMPRESS_NONE);
  const CompressionSlot choices{static_cast<std::uint8_t>(cd.HdrCompList[0]),
                                static_cast<std::uint8_t>(cd.MsgCompList[0])};
  std::ranges::fill(session->Compression, choices);
  session->AgreedMessageCode = choices.MessageCode;
}

void rcmTakeChoices(const Work* work, RSES* session, const KXCD& definition) {
  CompressionSlot& slot = session->Compression[(work->Flags & workCompressionSlot) != 0 ? 1 : 0];
  const auto header = static_cast<std::uint8_t>(std::max(definition.HdrCompList[0], KXCOMPRESS_NONE));
  const auto message = static_cast<std::uint8_t>(std::max(definition.MsgCompList[0], KXCOMPRESS_NONE));
  // Unchanged codes return without taking the lock. A change leaves the other slot and
  // AgreedMessageCode as they were.
  if (header == slot.HeaderCode && message == slot.MessageCode) return;
  xcsCreateThreadMutexSemX(&session->CompressionLock, 0, 0);
  const MutexHold hold(session->CompressionLock);
  slot = {header, message};
}

void clearCompressionLists(ChannelDefinition* definition) {
  KXCD& cd = definition->Cd;
  std::ranges::fill(cd.HdrCompList, KXCOMPRESS_NOT_AVAILABLE);
  std::ranges::fill(cd.MsgCompList, KXCOMPRESS_NOT_AVAILABLE);
  // Has to come after the fills, which would overwrite these first entries.
  cd.HdrCompList[0] = cd.MsgCompList[0] = KXCOMPRESS_NONE;
}

}  // namespace kx
