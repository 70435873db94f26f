#pragma once

#include <string_view>

#include "lib/client/flows/reply_reader.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/records/object_handle_record.h"

namespace kx {

// The part of an open or subscribe reply that says how a topic can be had over multicast. Length 0: it
// cannot.
struct MulticastPart {
  std::size_t place = 0;
  std::size_t length = 0;
};

MulticastPart skipMulticastPart(ReplyReader& reply, const RSES& session);
// Refuses the reply to a re-open by which the topic's messages would take another road than the application's
// handle: through the queue manager, or a multicast group and port. Neither can change under a handle.
bool acceptRoad(VerbCall& call, const ReplyReader& reply, const MulticastPart& part);
// Gives the definition to the record that the reply has made.
void takeMulticastPart(const ReplyReader& reply, const MulticastPart& part, RMOH* object);

}  // namespace kx
