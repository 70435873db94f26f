/*
 * Ends the connection that the thread still has for its task, and answers 0 whatever comes of it.
 * The codes go to local variables, and the end of the frame releases the work area as
 * endsThreadWork asks.
 */
#include "lib/client/connection/connections.h"
#include "lib/client/verbs/verb_frame.h"
#include "lib/kxi/exported_verbs.h"

namespace kx {
namespace {

constexpr VerbKind taskDetach{.function = 495, .endsThreadWork = true};

// A connection that a verb holds stays as it is.
void endTaskConnection(VerbFrame& verb) {
  RKXC* connection = rccFindTaskConnection(verb.work, verb.compCode, verb.reason);
  if (connection == nullptr) return;
  if (*verb.reason == KXRC_CONNECTION_BROKEN) return rccDeleteIdleConnection(verb.work, connection);
  if (verb.failed() || (connection->Flags & connEstablished) == 0) return;
  // The disconnect gets a copy of the handle, since it may write through that pointer.
  KXHCONN hconn = connection->Hconn;
  reqKXDISC(&hconn, nullptr, verb.compCode, verb.reason);
}

}  // namespace
}  // namespace kx

std::int32_t req2PHASETaskDetach() {
  std::int32_t compCode, reason;
  kx::VerbFrame verb{kx::taskDetach, &compCode, &reason};
  if (!kx::enterVerb(verb)) return 0;
  // With the depth above 0, a verb that ends inside this one cannot release the work area.
  ++verb.thread->verbDepth;
  verb.trace.emplace(kx::componentClient, verb.kind.function);
  kx::catchExceptions(verb, [&] { kx::endTaskConnection(verb); });
  return 0;
}
