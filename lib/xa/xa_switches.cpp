// The verbs take numbers of 32 bits. The entries of the eight-byte switches narrow what they hand on, and
// widen what comes back.
#include "lib/xa/xa_switches.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "lib/client/connection/transaction_model.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/xa/xa_functions.h"
#include "lib/xa/xa_verbs.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

std::int32_t narrowed(long number) {
  return static_cast<std::int32_t>(number);
}

XID32 narrowed(const XID& wide) {
  XID32 xid{narrowed(wide.formatID), narrowed(wide.gtrid_length), narrowed(wide.bqual_length), {}};
  std::ranges::copy(wide.data, xid.data);
  return xid;
}

XID widened(const XID32& narrow) {
  XID xid{narrow.formatID, narrow.gtrid_length, narrow.bqual_length, {}};
  std::ranges::copy(narrow.data, xid.data);
  return xid;
}

// ---- Dynamic registration: runs inside the get or put that begins a unit of work ----

void traceLines(std::initializer_list<std::string_view> lines) {
  for (const auto line : lines) xtr_text_api(componentClient, xaRelayFunction, line);
}

template <typename Value>
void traceValue(std::string_view title, const Value& value) {
  traceLines({title});
  xtr_data_api(componentClient, xaRelayFunction, &value, sizeof value);
}

template <typename Call>
std::int32_t askForTransaction(std::int32_t rmid, const XID32* xid, std::int32_t flags, const Call& axReg) {
  traceLines({"__________", "ax_reg >>"});
  traceValue("Rmid:", rmid);
  traceLines({"Xid           : Output Parm"});
  traceValue("Flags:", flags);
  const std::int32_t answer = axReg();
  traceLines({"__________", "ax_reg <<", "Rmid          : Input  Parm"});
  traceValue("Xid:", *xid);
  traceLines({"Flags         : Input  Parm"});
  traceValue("Return value:", answer);
  return answer;
}

template <typename Long>
void unregister(std::int32_t rmid, void* axUnreg) {
  traceLines({"__________", "ax_unreg >>"});
  traceValue("Rmid:", rmid);
  traceValue("Flags:", std::int32_t{TMNOFLAGS});
  const std::int32_t answer = reinterpret_cast<int (*)(int, Long)>(axUnreg)(rmid, TMNOFLAGS);
  traceLines({"__________", "ax_unreg <<", "Rmid          : Input  Parm", "Flags         : Input  Parm"});
  traceValue("Return value:", answer);
}

bool isRegistered(std::int32_t answer) {
  return answer == TM_OK || answer == TM_RESUME || answer == TM_JOIN;
}

bool isNull(const XID32& xid) {
  return xid.formatID == -1;
}

std::int32_t startBranch(std::int32_t rmid, XID32* xid, std::int32_t answer) {
  if (isNull(*xid)) return XAER_NOTA;
  traceTransaction(*xid);
  return zstcXAStart(xid, rmid, answer == TM_JOIN ? TMJOIN : answer == TM_RESUME ? TMRESUME : TMNOFLAGS, 0);
}

std::int32_t xaswAxRegRelay(std::int32_t rmid, XID32* xid, std::int32_t flags, void* axReg, void* axUnreg) {
  const auto answer = askForTransaction(rmid, xid, flags, [&] {
    return reinterpret_cast<int (*)(int, XID32*, std::int32_t)>(axReg)(rmid, xid, flags);
  });
  if (!isRegistered(answer)) return answer;
  if (isNull(*xid)) unregister<std::int32_t>(rmid, axUnreg);
  return startBranch(rmid, xid, answer);
}

std::int32_t xasw64AxRegRelay(std::int32_t rmid, XID32* xid, std::int32_t flags, void* axReg, void* axUnreg) {
  const auto answer = askForTransaction(rmid, xid, flags, [&] {
    XID wide = widened(*xid);
    const int result = reinterpret_cast<int (*)(int, XID*, long)>(axReg)(rmid, &wide, flags);
    *xid = narrowed(wide);
    return result;
  });
  if (!isRegistered(answer)) return answer;
  const auto started = startBranch(rmid, xid, answer);
  if (started != XA_OK) unregister<long>(rmid, axUnreg);
  return started;
}

// ---- Four-byte entries, where they are not the verbs themselves ----

constexpr std::int32_t unusedOpenArgument = 8;

int xaswOpen(char* xaInfo, int rmid, std::int32_t flags) {
  return zstcXAOpen(xaInfo, rmid, flags, unusedOpenArgument, nullptr, xaThroughSwitch);
}

int xaswOpenDynamic(char* xaInfo, int rmid, std::int32_t flags) {
  return zstcXAOpen(xaInfo, rmid, flags, unusedOpenArgument, xaswAxRegRelay, xaThroughSwitch);
}

int xaswStart(XID32* xid, int rmid, std::int32_t flags) {
  return zstcXAStart(xid, rmid, flags, xaThroughSwitch);
}

// ---- Eight-byte entries ----

constexpr std::uint32_t wideForm = xaThroughSwitch | xaEightByteFields;

int xasw64Open(char* xaInfo, int rmid, long flags) {
  return zstcXAOpen(xaInfo, rmid, narrowed(flags), unusedOpenArgument, nullptr, wideForm);
}

int xasw64OpenDynamic(char* xaInfo, int rmid, long flags) {
  return zstcXAOpen(xaInfo, rmid, narrowed(flags), unusedOpenArgument, xasw64AxRegRelay, wideForm);
}

int xasw64Close(char* xaInfo, int rmid, long flags) {
  return zstcXAClose(xaInfo, rmid, narrowed(flags));
}

// xa_start, xa_end, xa_prepare, xa_commit, xa_rollback and xa_forget.
template <int (*verb)(XID32*, int, std::int32_t)>
int xasw64Branch(XID* xid, int rmid, long flags) {
  if (xid == nullptr) return verb(nullptr, rmid, narrowed(flags));
  XID32 narrow = narrowed(*xid);
  return verb(&narrow, rmid, narrowed(flags));
}

int xasw64Recover(XID* xids, long count, int rmid, long flags) {
  // What the verb is going to refuse needs no array.
  if (count < 0 || count > mostRecoveredXids) return zstcXARecover(nullptr, -1, rmid, narrowed(flags));
  if (xids == nullptr || count == 0) return zstcXARecover(nullptr, narrowed(count), rmid, narrowed(flags));

  const std::unique_ptr<XID32[], void (*)(void*)> narrow(
      static_cast<XID32*>(std::calloc(static_cast<std::size_t>(count), sizeof(XID32))), std::free);
  if (narrow == nullptr) return XAER_RMERR;
  const int found = zstcXARecover(narrow.get(), narrowed(count), rmid, narrowed(flags));
  for (int i = 0; i < found; ++i) xids[i] = widened(narrow[static_cast<std::size_t>(i)]);
  return found;
}

int xasw64Complete(int* handle, int* retval, int rmid, long flags) {
  return zstcXAComplete(handle, retval, rmid, narrowed(flags));
}

// ---- The switches ----

constexpr xa_switch32_t narrowSwitch(bool dynamic) {
  return {
      .name = "Vorpalin_XA_RMI",
      .flags = static_cast<std::int32_t>(dynamic ? TMREGISTER | TMNOMIGRATE : TMNOMIGRATE),
      .version = 0,
      .xa_open_entry = dynamic ? xaswOpenDynamic : xaswOpen,
      .xa_close_entry = zstcXAClose,
      .xa_start_entry = xaswStart,
      .xa_end_entry = zstcXAEnd,
      .xa_rollback_entry = zstcXARollback,
      .xa_prepare_entry = zstcXAPrepare,
      .xa_commit_entry = zstcXACommit,
      .xa_recover_entry = zstcXARecover,
      .xa_forget_entry = zstcXAForget,
      .xa_complete_entry = zstcXAComplete,
  };
}

constexpr xa_switch_t wideSwitch(bool dynamic) {
  return {
      .name = "Vorpalin_XA_RMI",
      .flags = dynamic ? TMREGISTER | TMNOMIGRATE : TMNOMIGRATE,
      .version = 0,
      .xa_open_entry = dynamic ? xasw64OpenDynamic : xasw64Open,
      .xa_close_entry = xasw64Close,
      .xa_start_entry = xasw64Branch<xaswStart>,
      .xa_end_entry = xasw64Branch<zstcXAEnd>,
      .xa_rollback_entry = xasw64Branch<zstcXARollback>,
      .xa_prepare_entry = xasw64Branch<zstcXAPrepare>,
      .xa_commit_entry = xasw64Branch<zstcXACommit>,
      .xa_recover_entry = xasw64Recover,
      .xa_forget_entry = xasw64Branch<zstcXAForget>,
      .xa_complete_entry = xasw64Complete,
  };
}

}  // namespace

constinit const xa_switch32_t staticSwitch32 = narrowSwitch(false);
constinit const xa_switch32_t dynamicSwitch32 = narrowSwitch(true);
constinit const xa_switch_t staticSwitch = wideSwitch(false);
constinit const xa_switch_t dynamicSwitch = wideSwitch(true);

}  // namespace kx
