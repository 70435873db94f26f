#include <cstring>
#include <new>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"

namespace kx {

std::int32_t cciSetChannelPeerName(Work* work, const char* name, std::size_t length,
                                   ChannelDefinition* definition, bool showInStatus) {
  FunctionTrace trace(componentCommunications, tcpSetChannelPeerName);
  xtr_parms("pDN = %p", static_cast<const void*>(name));
  xtr_parms("Original SSLPeerNameLength = %zu", definition->TlsPeerName.size());
  xtr_parms("Changing to match lDN: SSLPeerNameLength = %zu", length);
  try {
    definition->TlsPeerName.assign(name, length);
  } catch (const std::bad_alloc&) {
    return trace.result(rrxError2(&work->Error, channelNoStorage));
  }
  definition->Cd.SSLPeerNameLength = static_cast<std::int32_t>(length);
  if (!showInStatus || work->pSess == nullptr || work->pSess->StatusEntry == nullptr) return 0;
  auto& shown = work->pSess->StatusEntry->PartnerSubjectName;
  std::memset(shown, ' ', sizeof shown);
  std::memcpy(shown, name, std::min(length, sizeof shown));
  return 0;
}

}  // namespace kx
