/*
 * Opens the socket of the current session to further conversations. startSharing makes a second
 * record, the primary session, copies the agreed values and the partner's identity into it, and
 * registers the session and a data callback before it starts sharing. That order matters, since
 * data may arrive as soon as sharing runs. The security exit, header mode and conversation limit
 * follow only after success.
 */
#include "lib/client/session/session_sharing.h"

#include <algorithm>
#include <utility>

#include "lib/client/connection/connection_events.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/session/session_attributes.h"
#include "lib/client/session/session_storage.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

std::int32_t startSharing(Work* work) {
  RSES* session = work->pSess;
  RSES* primary = newSession();
  if (primary == nullptr) return rrxError2(&work->Error, channelNoStorage);
  // Hung on the session at once, so that rmsEndSession frees it if the session ends later.
  session->PrimarySession = primary;
  // The receive thread reads them as soon as it runs.
  rmsCopySessionAttrs(primary, session);
  // rmsCopySessionAttrs leaves out these values about the partner, so they are copied separately.
  primary->PartnerProcessId = session->PartnerProcessId;
  primary->PartnerThreadId = session->PartnerThreadId;
  primary->PartnerTraceId = session->PartnerTraceId;
  std::ranges::copy(session->PartnerProductId, primary->PartnerProductId);

  CONV* conversation = session->Conversation;
  ccxSetSession(conversation, session);
  ccxSetDataCallback(conversation, rmaDataReceived);
  if (const auto result =
          ccxStartSharing(work, conversation, session->Definition->Cd.HeartbeatInterval, ccxConnectionEvent);
      result != 0) {
    // The exchange clears the pointer as well; otherwise rmsEndSession would free the record a
    // second time.
    freeSession(std::exchange(session->PrimarySession, nullptr));  // the security exit is still the session's
    return recordCommsError(work, result);
  }
  rexShareSecurityExit(primary, session);
  ccxSetTshmMode(conversation, true);
  ccxSetMaxConvs(conversation, session->ConvPerSocket);
  return 0;
}

}  // namespace kx
