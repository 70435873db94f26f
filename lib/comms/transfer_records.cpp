/*
 * Hands one transfer to the process-wide trace and then to the conversation's own trace buffer.
 */
#include "lib/comms/transfer_records.h"

#include <cstring>

#include "platform/channel/communications_trace_buffer.h"

namespace kx {

void writeTransfer(Work* work, const CONV* conversation, int direction, const char* segment,
                   std::uint32_t end, std::uint32_t from) {
  // One byte longer than the field and zeroed, so a name that fills the field still ends in a
  // null.
  char channel[sizeof conversation->ChannelName + 1]{};
  std::memcpy(channel, conversation->ChannelName, sizeof conversation->ChannelName);
  xtr_comm2(direction, segment + from, tracedLength(direction, segment, end, from), channel,
            conversation->TraceRemoteAddress, conversation->TraceLocalAddress);
  cciCommsTrace(work, &conversation->Memory, direction, segment, end, from);
}

}  // namespace kx
