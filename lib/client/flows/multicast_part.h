#pragma once

#include <string_view>

#include "lib/client/flows/reply_reader.h"
#include "lib/client/multicast/multicast.h"

namespace kx {

// The part of an open or subscribe reply that says how a topic can be had over multicast. Length 0: it
// cannot.
struct MulticastPart {
  std::size_t place = 0;
  std::size_t length = 0;
};

MulticastPart skipMulticastPart(ReplyReader& reply, const RSES& session);
MulticastInformation multicastInformation(const ReplyReader& reply, const MulticastPart& part);

}  // namespace kx
