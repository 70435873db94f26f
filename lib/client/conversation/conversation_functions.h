// Function numbers of the conversation layer in traces and failure records, within componentCommunications.
#pragma once

#include "platform/common/trace.h"

namespace kx {

enum ConversationFunction : int {
  conversationBindTransport = 501,
  conversationBindSecure,
  conversationEndTransports,
  conversationEndSecure,
  conversationAlloc,
  conversationInitiate,
  conversationAccept,
  conversationFree,
  conversationFreeSavedSslOptions,
  conversationSetMonitoring,
  conversationSend,
  conversationReceive,
  conversationSetReceiveTimeout,
  conversationRequestKeyReset,
  conversationSslBind,
  conversationSslDispatch,
  conversationDumpCommsTrace,
};

}  // namespace kx
