// Function numbers of the inbound side in traces and failure records, within componentCommunications.
#pragma once

#include "platform/common/trace.h"

namespace kx {

enum RemoteFunction : int {
  remoteCreateListenerEvent = 581,
  remoteInboundThread,
  remoteRunResponder,
  remoteStartResponder,
};

}  // namespace kx
