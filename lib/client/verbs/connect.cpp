// Connect and extended connect.
#include <cstring>
#include <tuple>

#include "lib/client/connection/connect_worker.h"
#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/records/session_record.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "platform/channel/channel_environment.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr VerbKind connectVerb{.function = 131, .endsThreadWork = true};

// Without a place for the handle nobody could end the connection.
bool checkHandle(VerbFrame& verb, const KXHCONN* hconn) {
  if (hconn == nullptr) verb.fail(KXRC_CONNECTION_HANDLE_INVALID);
  return hconn != nullptr;
}

bool checkOptions(VerbFrame& verb, const KXCNO* options) {
  constexpr std::uint32_t notForClients = 0xE0E20418;
  constexpr std::uint32_t refusedByName = 0x00000400;
  if (options == nullptr || std::memcmp(options->StrucId, KXCNO_STRUC_ID, sizeof options->StrucId) != 0 ||
      nativeLength<KXCNO>(options->Version) == 0) {
    verb.fail(KXRC_CONNECT_OPTIONS_INVALID);
  } else if (const std::uint32_t refused = options->Options & notForClients) {
    verb.fail((refused & refusedByName) != 0 ? KXRC_CONNECT_OPTION_REFUSED : KXRC_OPTIONS_INVALID);
  }
  return !verb.failed();
}

// Message protection is on unless the user, the queue manager or the configuration wants none.
void decideProtection(const VerbFrame& verb) {
  constexpr std::uint32_t queueManagerNeedsNone = 0x2;
  const Work* work = verb.work;
  if (work->pSess == nullptr) return;
  const bool isOff = cccIsEnvSet("KXS_DISABLE_ALL_INTERCEPT") ||
                     (work->pSess->CapabilityFlags & queueManagerNeedsNone) != 0 ||
                     work->Configuration.DisableClientZEV == 1;
  verb.connection->bInterceptor = isOff ? 0 : 1;
}

void traceConnection(const VerbFrame& verb) {
  if (!xihProcess.traceDetail) return;
  const RKXC& connection = *verb.connection;
  const RSES* session = verb.work->pSess;
  xtr_parms("pConn:bInterceptor=%d InSplExit=%d Flags=0x%08x", connection.bInterceptor, connection.InSplExit,
            connection.Flags.load());
  xtr_parms("pWork->pSess=%p", static_cast<const void*>(session));
  if (session != nullptr) xtr_parms("pSess->CapabilityFlags=0x%08x", session->CapabilityFlags);
}

void connect(VerbFrame& verb, const char* qmName, KXCNO* options, KXHCONN* hconn, bool application,
             std::int32_t* queueManagerKind) {
  carryOut(verb, [&] {
    const ConnectRequest request{.QMgrName = qmName, .Options = options, .Application = application};
    verb.connection = rcafConnect(verb.work, request, hconn, &verb.token, verb.compCode, verb.reason);
  });
  const RSES* session = verb.work->pSess;
  const std::int32_t kind = isSyncpointDefault(verb.work) ? 1 : 0;
  if (session != nullptr && queueManagerKind != nullptr) *queueManagerKind = kind;
  if (verb.connection == nullptr) return;

  RKXC* connection = verb.connection;
  KXCNO* kept = nullptr;  // the connection's own copy: a reconnection uses what the exits make of it
  if (options != nullptr && connection->SavedOptions != nullptr) kept = &connection->SavedOptions->Options;
  decideProtection(verb);
  traceConnection(verb);
  hookAfter(verb, messageProtectionHooks.skxxConnAfter,
            std::tuple(connection->ConnectName, &kept, &hconn, session != nullptr ? session->PartnerCcsid : 0,
                       kind));
  verb.exitsRan = areExitsDue(*connection, KXAXV_CONN);
  exitsAfter(verb, zutCallApiExitsAfterConn, std::tuple(connection->ConnectName, &kept, hconn));
}

}  // namespace

void rreqKXCONN(const char* qmName, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                std::int32_t application, std::int32_t, std::int32_t, std::int32_t* queueManagerKind) {
  VerbFrame verb{connectVerb, compCode, reason};
  if (enterVerb(verb) && checkHandle(verb, hconn))
    connect(verb, qmName, nullptr, hconn, application != 0, queueManagerKind);
}

void rreqKXCONNX(const char* qmName, KXCNO* cno, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                 std::int32_t application, std::int32_t, std::int32_t, std::int32_t* queueManagerKind) {
  VerbFrame verb{connectVerb, compCode, reason};
  if (enterVerb(verb) && checkHandle(verb, hconn) && checkOptions(verb, cno))
    connect(verb, qmName, cno, hconn, application != 0, queueManagerKind);
}

}  // namespace kx
