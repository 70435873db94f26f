/*
 * Fills the application's status structure, either from what the client has recorded about a
 * reconnection or by asking the queue manager. rreqKXSTAT locks the connection and lets
 * reportStatus do the work between the trace and the exits. reportStatus runs the exits before it
 * checks the structure, then decides by the type: the two reconnection types are answered here,
 * even on a broken connection, and the others go to askQueueManager. The local answers first reset
 * the structure and then add what is known, so a field without news stays blank or zero.
 */
#include <algorithm>
#include <cstring>
#include <tuple>

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr VerbKind statusVerb{.function = 563, .history = 0x1B};

struct StatusArguments {
  KXHCONN hconn;
  std::int32_t type;
  KXSTS* status;

  // The exits get the addresses of these members and can replace the type or the structure. Code
  // that runs after them has to read the members again.
  auto addresses() { return std::tuple(&hconn, &type, &status); }
};

// ---- What the client knows itself ----

// The application's pointers and the room behind them stay.
void rreqResetStatusFields(KXSTS* status) {
  status->CompCode = status->Reason = 0;
  status->Counter1 = status->Counter2 = status->Counter3 = 0;
  status->ObjectType = 0;
  for (auto* name :
       {&status->ObjectName, &status->ObjectQMgrName, &status->ResolvedObjectName, &status->ResolvedQMgrName})
    std::ranges::fill(*name, ' ');
  // A structure of version 1 ends before these fields, so writing them would overwrite the
  // application's memory behind it.
  if (status->Version < 2) return;
  status->ObjectString.StringLength = status->SubName.StringLength = 0;
  status->OpenOptions = status->SubOptions = 0;
}

void reportReconnection(const RKXC& connection, KXSTS* status) {
  // Relies on the reset before it: without a cause the completion code stays at zero.
  status->Reason = connection.ReconnectCause;
  if (status->Reason != KXRC_NONE) status->CompCode = KXCC_FAILED;
  status->ObjectType = KXOT_QUEUE_MANAGER;
  std::ranges::copy(connection.AcceptedQMgrName, status->ObjectName);
}

// A reconnection that has failed for good changes nothing in the connection any more.
bool hasReconnectionFailed(RKXC* connection) {
  // The mutex keeps the reading apart from a reconnection that is still at work on another thread.
  bool locked = false;
  rccLockSessionMutex(connection, &locked);
  const bool failed = connection->Reconnect.Reason == KXRC_RECONNECT_FAILED;
  rccUnlockSessionMutex(connection, &locked);
  return failed;
}

void copyNames(const char* objectName, const char* qmName, KXSTS* status) {
  // strncpy fills the rest of a short name with zeros, which replace the blanks of the reset. A
  // name as long as the field gets no terminator.
  std::strncpy(status->ObjectName, objectName, sizeof status->ObjectName);
  std::strncpy(status->ObjectQMgrName, qmName, sizeof status->ObjectQMgrName);
}

void copyText(const void* descriptor, const KXCHARV& text, KXSTS* status, KXCHARV* to) {
  // If the application gave no buffer, or there is no text, the length stays zero from the reset.
  char* buffer = stringAddress(status, *to);
  if (buffer == nullptr || stringAddress(descriptor, text) == nullptr) return;
  const std::string_view whole = stringText(descriptor, text);
  // Copies no more than the buffer holds and reports the length copied, not the full one. A text
  // of 50 characters in a buffer of 20 gives a StringLength of 20. A negative buffer size counts
  // as zero, and no terminator is added.
  to->StringLength = static_cast<std::int32_t>(whole.copy(buffer, std::max(to->BufferSize, 0)));
  to->CodedCharSetId = text.CodedCharSetId;
}

void reportFailedOpen(const RMOH& object, KXSTS* status) {
  if (status->Version >= 2) status->OpenOptions = static_cast<std::int32_t>(object.OpenOptions);
  const KXOD* descriptor = object.ObjectDescriptor;
  if (descriptor == nullptr) return;
  // The version is tested first, as the record pointers exist from version 2 on. A descriptor with
  // just one of the two pointers is treated as a single object.
  const bool isList = descriptor->Version >= 2 && descriptor->ObjectRecPtr != nullptr &&
                      descriptor->ResponseRecPtr != nullptr;
  if (!isList) {
    if (status->Version >= 2 && descriptor->Version >= 4)
      copyText(descriptor, descriptor->ObjectString, status, &status->ObjectString);
    return copyNames(descriptor->ObjectName, descriptor->ObjectQMgrName, status);
  }

  // The first record with a failure gives the names. With the outcomes good, failed, failed it is
  // the second one; without any failure the names stay blank.
  for (std::int32_t i = 0; i < descriptor->RecsPresent; ++i) {
    if (descriptor->ResponseRecPtr[i].CompCode != KXCC_FAILED) continue;
    const KXObjectRecord& failed = descriptor->ObjectRecPtr[i];
    return copyNames(failed.ObjectName, failed.ObjectQMgrName, status);
  }
}

void reportFailedSubscribe(const RMOH& subscription, KXSTS* status) {
  const KXSD* descriptor = subscription.SubscriptionDescriptor;
  if (descriptor == nullptr) return;
  // The name exists in each version of the status structure, so it is set before the version test;
  // the options and texts below need version 2.
  std::strncpy(status->ObjectName, descriptor->ObjectName, sizeof status->ObjectName);
  if (status->Version < 2) return;
  status->SubOptions = descriptor->Options;
  copyText(descriptor, descriptor->ObjectString, status, &status->ObjectString);
  copyText(descriptor, descriptor->SubName, status, &status->SubName);
}

void reportFailedReconnection(RKXC* connection, KXSTS* status) {
  // Has to come first: once the failure is final the fields below no longer change, and so they
  // can be read without the mutex.
  if (!hasReconnectionFailed(connection)) return;
  status->CompCode = connection->FailedReopenOutcome.CompCode;
  status->Reason = connection->FailedReopenOutcome.Reason;
  const RMOH* object = connection->FailedReopen;
  // The outcome is reported even if no object was recorded; just the details are missing then.
  if (object == nullptr) return;
  if (connection->FailedReopenRequest == requestOpen) reportFailedOpen(*object, status);
  if (connection->FailedReopenRequest == requestSubscribe) reportFailedSubscribe(*object, status);
}

// ---- The work ----

void askQueueManager(VerbFrame& verb, const StatusArguments& arguments) {
  VerbRequest request{.Type = requestStatus, .StatusType = arguments.type, .Sts = arguments.status};
  // fetch_and clears the flag and returns its old value in one step, so two calls cannot both
  // report the same reconnection. It does not run after a warning or failure, so the news then
  // waits for a later call.
  exchangeNewerVerb(verb, request);
  // The application learns of each reconnection once.
  if (*verb.compCode == KXCC_OK &&
      (verb.connection->Flags.fetch_and(~connReconnected) & connReconnected) != 0)
    verb.answer(KXCC_WARNING, KXRC_RECONNECTED);
}

bool isStatusStructure(const KXSTS* status) {
  // The null test has to precede the comparison, and the identifier is compared before the version
  // is believed.
  return status != nullptr && std::memcmp(status->StrucId, KXSTS_STRUC_ID, sizeof status->StrucId) == 0 &&
         status->Version >= 0 && status->Version <= KXSTS_LAST_VERSION;
}

void reportStatus(VerbFrame& verb, StatusArguments& arguments) {
  // Kept at the start, because the codes behind verb can change before the reason is needed again.
  const std::int32_t brokenWith = verb.failed() ? *verb.reason : KXRC_NONE;
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforeStat, arguments.addresses())) return;
  // Comes after the exits, so a structure that they put in place is checked too, and before the
  // reset, so that nothing is written into memory that is not a status structure.
  if (!isStatusStructure(arguments.status)) return verb.fail(KXRC_STATUS_STRUCTURE_INVALID);

  const bool isKnownHere =
      arguments.type == KXSTAT_RECONNECTION || arguments.type == KXSTAT_RECONNECTION_ERROR;
  if (!isKnownHere) return brokenWith != KXRC_NONE ? verb.fail(brokenWith) : askQueueManager(verb, arguments);

  // Clears the failure of a broken connection. The verb itself succeeds, and the reason for the
  // break is told in the fields of the structure.
  verb.succeed();
  rreqResetStatusFields(arguments.status);
  if (arguments.type == KXSTAT_RECONNECTION)
    reportReconnection(*verb.connection, arguments.status);
  else
    reportFailedReconnection(verb.connection, arguments.status);
}

// ---- Trace ----

void traceStructureWithTexts(const VerbFrame& verb, const KXSTS* status) {
  // The trace also runs before the structure is checked, so it must cope with null. Below version
  // 2 the length of version 1 is used and the texts are not touched.
  const bool hasTexts = status != nullptr && status->Version >= 2;
  traceIfGiven(verb, "StatusData", status, nativeLength<KXSTS>(hasTexts ? 2 : 1));
  if (!hasTexts || !xihProcess.traceDetail) return;
  traceString(verb, "ObjectString:", status, status->ObjectString);
  traceString(verb, "SubName:", status, status->SubName);
}

void traceStart(const VerbFrame& verb, const StatusArguments& arguments) {
  traceStart(verb, "KXSTAT");
  traceNumber(verb, "Hconn:", arguments.hconn);
  traceNumber(verb, "Type:", arguments.type);
  traceStructureWithTexts(verb, arguments.status);
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const StatusArguments& arguments) {
  traceEnd(verb, "KXSTAT");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", arguments.hconn);
  traceNumber(verb, "Type:", arguments.type);
  traceStructureWithTexts(verb, arguments.status);
  traceOutcome(verb);
}

}  // namespace

void rreqKXSTAT(KXHCONN hconn, std::int32_t type, KXSTS* status, std::int32_t* compCode,
                std::int32_t* reason) {
  VerbFrame verb{statusVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  StatusArguments arguments{hconn, type, status};
  lockConnection(verb, hconn);
  noteStart(verb, type);
  if (traceIsOn()) traceStart(verb, arguments);

  // Also on a broken connection: that is what the application may want to ask about.
  if (verb.connection != nullptr) catchExceptions(verb, [&] { reportStatus(verb, arguments); });

  // Runs even if no connection was found and reportStatus was skipped; the exits then see the
  // codes that were set before.
  exitsAfter(verb, zutCallApiExitsAfterStat, arguments.addresses());
  noteEnd(verb);
  if (traceIsOn()) traceEnd(verb, arguments);
}

}  // namespace kx
