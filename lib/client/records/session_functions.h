// Function numbers of the session layer in traces and failure records.
#pragma once

#include "platform/common/trace.h"

namespace kx {

// Within componentClient.
enum SessionFunction : int {
  sessionStart = 30,
  sessionEnd = 40,
  sessionDefineClusterSender = 408,
  sessionSetConversationType = 480,
  sessionAuthenticate = 501,
  sessionSavePeerField = 512,
  sessionCopyAttributes = 616,
  sessionCopySslOptions = 784,
  statusBuildCode = 876,
  statusReportRemote = 877,
  statusEntryAlloc = 884,
  statusEntryFree = 885,
};

constexpr int componentChannelStatus = 7;  // also passwords on their way
enum ChannelStatusFunction : int { passwordProtect = 107, channelStateChange = 112 };

}  // namespace kx
