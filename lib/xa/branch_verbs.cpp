// The verbs about branches. Their order and their outcome are the queue manager's business.
#include <algorithm>
#include <utility>

#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/verbs/verb_trace.h"
#include "lib/xa/xa_call.h"
#include "lib/xa/xa_verbs.h"

namespace kx {
namespace {

// The flags at the end are those that the verb accepts; prepare and forget name none.
constexpr XaVerb startVerb{{xaStartFunction}, "xa_start", requestXaStart, TMJOIN | TMRESUME | TMNOWAIT};
constexpr XaVerb endVerb{{xaEndFunction}, "xa_end", requestXaEnd, TMSUSPEND | TMSUCCESS | TMFAIL};
constexpr XaVerb prepareVerb{{xaPrepareFunction}, "xa_prepare", requestXaPrepare};
constexpr XaVerb forgetVerb{{xaForgetFunction}, "xa_forget", requestXaForget};
// To a transaction manager, XAER_RMFAIL means that the resource manager is unavailable, not that
// the branch is settled.
constexpr XaVerb commitVerb{.kind = {xaCommitFunction},
                            .name = "xa_commit",
                            .request = requestXaCommit,
                            .acceptedFlags = TMONEPHASE | TMNOWAIT,
                            .failure = XAER_RMFAIL};
constexpr XaVerb rollbackVerb{.kind = {xaRollbackFunction},
                              .name = "xa_rollback",
                              .request = requestXaRollback,
                              .failure = XAER_RMFAIL};
// XA defines no TMASYNC for xa_recover, nor for xa_complete below; hence knowsAsync is false for
// both.
constexpr XaVerb recoverVerb{.kind = {xaRecoverFunction},
                             .name = "xa_recover",
                             .request = requestXaRecover,
                             .acceptedFlags = TMSTARTRSCAN | TMENDRSCAN,
                             .knowsAsync = false};
constexpr XaVerb completeVerb{.kind = {xaCompleteFunction},
                              .name = "xa_complete",
                              .request = requestXaComplete,
                              .acceptedFlags = TMMULTIPLE | TMNOWAIT,
                              .knowsAsync = false,
                              .failure = XAER_PROTO};

// The exchanges of all verbs here go through this form, which adds the rmid. After true, callers
// find the verb's outcome in call.result.
bool exchange(XaCall& call, const VerbRequest& request) {
  return exchange(call, request, {.number = {call.rmid}});
}

// ---- One branch ----

bool checkXid(XaCall& call, const XID32* xid) {
  // In XA a formatID of -1 marks the null XID, so its lengths are not looked at.
  constexpr std::int32_t noTransaction = -1;
  // XIDDATASIZE is 128 in XA: each part may have 0 to 64 bytes, so that both together fit the data
  // field.
  const auto fits = [](std::int32_t length) { return length >= 0 && length <= XIDDATASIZE / 2; };
  if (xid == nullptr) return call.refuse(XAER_INVAL);
  return xid->formatID == noTransaction || (fits(xid->gtrid_length) && fits(xid->bqual_length)) ||
         call.refuse(XAER_INVAL);
}

// Outside of a branch, every get and put in syncpoint has to ask whose unit of work it is in.
void noteBranch(const XaCall& call) {
  std::uint32_t& flags = call.frame.connection->TransactionFlags;
  // XA_RBBASE to XA_RBEND are the codes of a branch that is marked for rollback. After any other
  // error of xa_end the connection may still be in the branch, so the flags stay as they are.
  const bool isOver = call.result == XA_OK || call.result == XAER_NOTA ||
                      (call.result >= XA_RBBASE && call.result <= XA_RBEND);
  // The flags change before the wake-up, so that a consumer finds the branch already noted.
  // Prepare, commit, rollback and forget come through here too, but change nothing.
  if (call.verb.request == requestXaStart && call.result == XA_OK) {
    flags = (flags | transactionModelSettled) & ~transactionBranchMustFail;
    rpqWakeDispatcher(call.frame.work, call.frame.connection);  // consumers may be waiting for a branch
  }
  if (call.verb.request != requestXaEnd || !isOver) return;
  flags &= ~transactionModelSettled;
  if (call.result != XAER_NOTA) flags &= ~transactionBranchMustFail;  // else it may have named another branch
}

// A commit would lose a message that has come for the branch and that the application has not seen.
void endBranch(XaCall& call, XID32* xid) {
  RKXC* connection = call.frame.connection;
  // Comes before the flag is read, so that a mark set during the back-out still counts.
  rpqBackOutUnseenMessages(call.frame.work, connection);
  const bool mustFail = (connection->TransactionFlags & transactionBranchMustFail) != 0;
  // The queue manager gets TMFAIL if the branch must fail; `asked` keeps the application's flags
  // for the comparison and for restoring them.
  const std::int32_t asked = std::exchange(call.flags, mustFail ? TMFAIL : call.flags);
  if (exchange(call, {.Type = requestXaEnd, .Xid = xid})) noteBranch(call);
  // If TMSUCCESS was asked and TMFAIL sent, XA_OK would let the transaction manager go on to
  // commit, so it becomes XA_RBROLLBACK. Whoever asked for TMFAIL still gets XA_OK.
  if (call.result == XA_OK && call.flags != asked) call.result = XA_RBROLLBACK;
  // The exits that follow work on the same call and must find the flags that the application gave.
  call.flags = asked;
}

void traceXid(const XID32* xid) {
  if (xid == nullptr) return xtr_parms("XID: [NULL]");
  traceTransaction(*xid);
}

// The common course of the six verbs that take one XID; their entry points differ only in the
// XaVerb and the exits they hand in. A failure to enter returns at once, without any exit.
template <typename ExitsBefore, typename ExitsAfter>
int callOnBranch(const XaVerb& verb, const ExitsBefore& before, const ExitsAfter& after, XID32* xid, int rmid,
                 std::int32_t flags, std::uint32_t form = xaThroughSwitch) {
  XaCall call{verb, rmid, flags};
  if (!enterXaVerb(call)) return XAER_RMERR;
  traceXid(xid);
  // Decided once, so that start and end of the trace match even if tracing is switched in between.
  const bool isTraced = traceIsOn() && (form & xaThroughSwitch) != 0;
  if (isTraced) {
    traceStart(call.frame, verb.name);
    traceIfGiven(call.frame, "Xid", xid, sizeof *xid);
    traceCommonArguments(call);
  }

  carryOut(call, [&] {
    if (!checkFlags(call) || !checkXid(call, xid) || !holdConnection(call)) return;
    // An exit gets the address of the pointer and may put another XID there, so the check is
    // repeated.
    if (!exitsBefore(call, before, &xid) || !checkXid(call, xid)) return;
    if (verb.request == requestXaEnd) return endBranch(call, xid);
    if (exchange(call, {.Type = verb.request, .Xid = xid})) noteBranch(call);
  });

  // Stands outside of carryOut, so it is also reached when a check has refused the call.
  exitsAfter(call, after, &xid);
  if (isTraced) {
    traceEnd(call.frame, verb.name);
    traceText(call.frame, "Xid           : Input  Parm");
    traceResult(call);
  }
  return call.result;
}

// ---- Recovery ----

struct XidArray {
  // The count is the room in the array, in entries. Exits get the addresses of both members and
  // may replace them.
  XID32* xids;
  std::int32_t count;
};

bool checkArray(XaCall& call, const XidArray& array) {
  // With a count of 0 the array may be null; a negative count is refused.
  const bool isUsable =
      array.count == 0 || (array.count > 0 && array.count <= mostRecoveredXids && array.xids != nullptr);
  return isUsable || call.refuse(XAER_INVAL);
}

void recover(XaCall& call, XidArray& array) {
  const XidArray given = array;
  if (!checkFlags(call) || !checkArray(call, array) || !holdConnection(call)) return;
  if (!exitsBefore(call, zutCallApiExitsBeforeXARecover, &array.xids, &array.count) ||
      !checkArray(call, array))
    return;
  // In the application's own array an exit cannot claim more room than there is: 10 given and 50
  // set by the exit makes 10. For an array that the exit supplies, its count holds. The variable
  // goes in as room and comes back as the number of XIDs.
  std::int32_t found = array.xids == given.xids ? std::min(array.count, given.count) : array.count;
  if (!exchange(call, {.Type = requestXaRecover, .RecoveredXids = array.xids, .RecoveredCount = &found}))
    return;
  if (call.result > 0) {
    call.refuse(XAER_RMERR, xaCallFailed, {.number = {call.rmid}});  // it would read as a count
  } else if (call.result == XA_OK) {
    call.result = found;
    std::for_each_n(array.xids, found, traceTransaction);
  }
}

void traceRecovered(const XaCall& call, const XidArray& given) {
  // Shows the application's array, even if an exit has put another in its place. An error is
  // negative, so nothing is listed and the trace says None.
  const std::int32_t count = given.xids != nullptr ? std::min(call.result, given.count) : 0;
  traceEnd(call.frame, recoverVerb.name);
  traceText(call.frame, "Xids:");
  for (std::int32_t i = 0; i < count; ++i)
    xtr_data_api(componentClient, xaRecoverFunction, &given.xids[i], sizeof(XID32));
  if (count <= 0) traceText(call.frame, "None");
  traceText(call.frame, "Count         : Input  Parm");
  traceResult(call);
}

}  // namespace
}  // namespace kx

using namespace kx;

// Start alone takes a form from its caller: without the xaThroughSwitch bit, the entry and exit
// blocks of the trace are left out.
int zstcXAStart(XID32* xid, int rmid, std::int32_t flags, std::uint32_t form) {
  return callOnBranch(startVerb, zutCallApiExitsBeforeXAStart, zutCallApiExitsAfterXAStart, xid, rmid, flags,
                      form);
}

int zstcXAEnd(XID32* xid, int rmid, std::int32_t flags) {
  return callOnBranch(endVerb, zutCallApiExitsBeforeXAEnd, zutCallApiExitsAfterXAEnd, xid, rmid, flags);
}

int zstcXAPrepare(XID32* xid, int rmid, std::int32_t flags) {
  return callOnBranch(prepareVerb, zutCallApiExitsBeforeXAPrepare, zutCallApiExitsAfterXAPrepare, xid, rmid,
                      flags);
}

int zstcXACommit(XID32* xid, int rmid, std::int32_t flags) {
  return callOnBranch(commitVerb, zutCallApiExitsBeforeXACommit, zutCallApiExitsAfterXACommit, xid, rmid,
                      flags);
}

int zstcXARollback(XID32* xid, int rmid, std::int32_t flags) {
  return callOnBranch(rollbackVerb, zutCallApiExitsBeforeXARollback, zutCallApiExitsAfterXARollback, xid,
                      rmid, flags);
}

int zstcXAForget(XID32* xid, int rmid, std::int32_t flags) {
  return callOnBranch(forgetVerb, zutCallApiExitsBeforeXAForget, zutCallApiExitsAfterXAForget, xid, rmid,
                      flags);
}

int zstcXARecover(XID32* xids, std::int32_t count, int rmid, std::int32_t flags) {
  XaCall call{recoverVerb, rmid, flags};
  if (!enterXaVerb(call)) return XAER_RMERR;
  if (traceIsOn()) {
    traceStart(call.frame, recoverVerb.name);
    traceText(call.frame, "Xids          : Output Parm");
    traceNumber(call.frame, "Count:", count);
    traceCommonArguments(call);
  }

  // Exits may change this copy, while `xids` and `count` still tell below what the application
  // gave.
  XidArray array{xids, count};
  carryOut(call, [&] { recover(call, array); });

  exitsAfter(call, zutCallApiExitsAfterXARecover, &array.xids, &array.count);
  // The application has room for `count` entries: with 5 and a result of 8 after the exits, it is
  // told 5. Errors are negative and pass unchanged.
  if (call.result > 0) call.result = std::min(call.result, count);  // whatever an exit says
  if (traceIsOn()) traceRecovered(call, {xids, count});
  return call.result;
}

// No verb takes TMASYNC, so nothing is ever outstanding. It is for the queue manager to say so.
int zstcXAComplete(int* handle, int* retval, int rmid, std::int32_t flags) {
  XaCall call{completeVerb, rmid, flags};
  if (!enterXaVerb(call)) return XAER_RMERR;
  if (traceIsOn()) {
    traceStart(call.frame, completeVerb.name);
    traceIfGiven(call.frame, "Handle", handle, sizeof *handle);
    traceText(call.frame, "Retval        : Output Parm");
    traceCommonArguments(call);
  }

  carryOut(call, [&] {
    // A refusal yields false and so ends the chain before the connection is held. Exits get both
    // pointers by value here and cannot replace them, so no second check follows as it does for an
    // XID.
    if (checkFlags(call) && ((handle != nullptr && retval != nullptr) || call.refuse(XAER_INVAL)) &&
        holdConnection(call) && exitsBefore(call, zutCallApiExitsBeforeXAComplete, handle, retval))
      exchange(call, {.Type = requestXaComplete, .XaHandle = handle, .XaReturnValue = retval});
  });

  exitsAfter(call, zutCallApiExitsAfterXAComplete, handle, retval);
  if (traceIsOn()) {
    traceEnd(call.frame, completeVerb.name);
    // Traced again, because exits and the exchange may have written through both pointers.
    traceIfGiven(call.frame, "Handle", handle, sizeof *handle);
    traceIfGiven(call.frame, "Return value", retval, sizeof *retval);
    traceResult(call);
  }
  return call.result;
}
