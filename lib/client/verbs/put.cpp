// Put and put one.
#include <tuple>

#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind putVerb{.function = 77, .history = 0x2D, .byPolicy = true};
constexpr VerbKind put1Verb{.function = 79, .history = 0x2F};

struct PutArguments {
  KXHCONN hconn;
  KXHOBJ hobj;
  KXMD* md;
  KXPMO* pmo;
  std::int32_t length;
  void* data;

  auto addresses() { return std::tuple(&hconn, &hobj, &md, &pmo, &length, &data); }
};

struct Put1Arguments {
  KXHCONN hconn;
  KXOD* od;
  KXMD* md;
  KXPMO* pmo;
  std::int32_t length;
  void* data;

  auto addresses() { return std::tuple(&hconn, &od, &md, &pmo, &length, &data); }
};

// ---- The work ----

// After the exits, which may have brought the data.
bool hasData(VerbFrame& verb, const void* data, std::int32_t length) {
  if (data != nullptr || length <= 0) return true;
  verb.fail(KXRC_BUFFER_MISSING);
  return false;
}

// False when the message cannot go where its options want it.
bool enterSyncpoint(VerbFrame& verb, const KXPMO* pmo, bool* inSyncpoint) {
  if (pmo == nullptr) {
    verb.fail(KXRC_PUT_OPTIONS_INVALID);
    return false;
  }
  *inSyncpoint = isInSyncpoint(verb, *pmo);
  return !*inSyncpoint || (joinUnitOfWork(verb) && settleTransactionModel(verb));
}

void put(VerbFrame& verb, PutArguments& put) {
  if (put.length < 0) return verb.fail(KXRC_BUFFER_LENGTH_INVALID);
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforePut, put.addresses()) ||
      !hookBefore(verb, messageProtectionHooks.skxxPutBefore, put.addresses()))
    return;
  bool inSyncpoint = false;
  if (!hasData(verb, put.data, put.length) || !enterSyncpoint(verb, put.pmo, &inSyncpoint)) return;

  const PutBuffer buffer{put.data, put.length};
  VerbRequest request{.Type = requestPut,
                      .ObjectHandle = &put.hobj,
                      .Md = put.md,
                      .Pmo = put.pmo,
                      .PutBuffers = &buffer,
                      .PutBufferCount = 1};
  bool servedLocally = false;
  exchange(verb, request, &servedLocally);
  if (!servedLocally) concludePut(verb, inSyncpoint, *put.pmo, put.md, &put.hobj);
}

void put1(VerbFrame& verb, Put1Arguments& put) {
  if (put.length < 0) return verb.fail(KXRC_BUFFER_LENGTH_INVALID);
  if (!isAvailable(verb) || !exitsBefore(verb, zutCallApiExitsBeforePut1, put.addresses()) ||
      !hookBefore(verb, messageProtectionHooks.skxxPut1Before, put.addresses()))
    return;
  bool inSyncpoint = false;
  if (!hasData(verb, put.data, put.length) || !enterSyncpoint(verb, put.pmo, &inSyncpoint)) return;

  const PutBuffer buffer{put.data, put.length};
  VerbRequest request{.Type = requestPut1,
                      .Od = put.od,
                      .Md = put.md,
                      .Pmo = put.pmo,
                      .PutBuffers = &buffer,
                      .PutBufferCount = 1};
  exchange(verb, request);
  concludePut(verb, inSyncpoint, *put.pmo, put.md, nullptr);
}

// ---- Trace ----

void traceMessageToPut(const VerbFrame& verb, const KXMD* md, const KXPMO* pmo, const void* data,
                       std::int32_t length) {
  traceStructure(verb, "Msgdesc", md);
  tracePutOptions(verb, pmo);
  traceNumber(verb, "Bufferlength:", length);
  traceData(verb, "Bufferaddress:", &data, sizeof data);
  traceText(verb, "Buffer:");
  traceDataToPut(verb, data, length, length);
  traceOutcomeToCome(verb);
}

void traceStart(const VerbFrame& verb, const PutArguments& put) {
  traceStart(verb, "KXPUT");
  traceNumber(verb, "Hconn:", put.hconn);
  traceNumber(verb, "Hobj:", put.hobj);
  traceMessageToPut(verb, put.md, put.pmo, put.data, put.length);
}

void traceEnd(const VerbFrame& verb, const PutArguments& put) {
  traceEnd(verb, "KXPUT");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", put.hconn);
  traceText(verb, "Hobj          : Input  Parm");
  traceNumber(verb, "Hobj:", put.hobj);
  traceStructure(verb, "Msgdesc", put.md);
  tracePutOptions(verb, put.pmo);
  tracePutResponses(verb, put.pmo);
  traceText(verb, "Bufferlength  : Input  Parm");
  traceText(verb, "Buffer        : Input  Parm");
  traceOutcome(verb);

  const char* syncpoint = "pmo=null";
  if (put.pmo != nullptr) syncpoint = (put.pmo->Options & KXPMO_SYNCPOINT) != 0 ? "YES" : "NO";
  const char* persistent = "md=null";
  if (put.md != nullptr) persistent = (put.md->Persistence & KXPER_PERSISTENT) != 0 ? "YES" : "NO";
  xtr_parms("KXI:KXPUT HConn=%08X HObj=%08X BufLen=%08X rc=%08X SYNCP(%s) PERS(%s)", put.hconn, put.hobj,
            put.length, *verb.reason, syncpoint, persistent);
  if (put.pmo != nullptr && put.md != nullptr && (put.pmo->Options & KXPMO_NO_SYNCPOINT) != 0 &&
      put.md->Persistence == KXPER_PERSISTENT)
    xtr_parms(
        "KXI:KXPERF A persistent message has been written outside syncpoint. This might result in "
        "sub-optimal performance.");
}

void traceStart(const VerbFrame& verb, const Put1Arguments& put) {
  traceStart(verb, "KXPUT1");
  traceNumber(verb, "Hconn:", put.hconn);
  traceObject(verb, put.od, true);
  traceMessageToPut(verb, put.md, put.pmo, put.data, put.length);
}

void traceEnd(const VerbFrame& verb, const Put1Arguments& put) {
  traceEnd(verb, "KXPUT1");
  traceStructure(verb, "Objdesc", put.od);
  traceObjectResponses(verb, put.od);
  traceStructure(verb, "Msgdesc", put.md);
  tracePutOptions(verb, put.pmo);
  tracePutResponses(verb, put.pmo);
  traceOutcome(verb);
  xtr_parms("KXI:KXPUT1 HConn=%08X rc=%08X ObjType=%08X ObjName=%.48s", put.hconn, *verb.reason,
            put.od != nullptr ? put.od->ObjectType : -1, put.od != nullptr ? put.od->ObjectName : "(null)");
}

}  // namespace

// ---- The verbs ----

void rreqKXPUT(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data, void*,
               std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{putVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  PutArguments arguments{hconn, hobj, md, pmo, length, const_cast<void*>(data)};
  lockConnection(verb, hconn, lockEstablished, requestPut, hobj);
  noteStart(verb, hobj, pmo != nullptr ? pmo->Options : 0, length);
  if (traceIsOn()) traceStart(verb, arguments);

  carryOut(verb, [&] { put(verb, arguments); });

  hookAfter(verb, messageProtectionHooks.skxxPutAfter, arguments.addresses());
  exitsAfter(verb, zutCallApiExitsAfterPut, arguments.addresses());
  const auto msgId = endOfMsgId(arguments.md);
  noteEnd(verb, msgId[0], msgId[1]);
  if (traceIsOn()) traceEnd(verb, arguments);
}

void rreqKXPUT1(KXHCONN hconn, KXOD* od, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data, void*,
                std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{put1Verb, compCode, reason};
  if (!enterVerb(verb)) return;
  Put1Arguments arguments{hconn, od, md, pmo, length, const_cast<void*>(data)};
  lockConnection(verb, hconn);
  noteStart(verb, pmo != nullptr ? pmo->Options : 0, length);
  if (od != nullptr) noteObjectName(verb, *od);
  if (traceIsOn()) traceStart(verb, arguments);

  carryOut(verb, [&] { put1(verb, arguments); });

  hookAfter(verb, messageProtectionHooks.skxxPut1After, arguments.addresses());
  exitsAfter(verb, zutCallApiExitsAfterPut1, arguments.addresses());
  const auto msgId = endOfMsgId(arguments.md);
  noteEnd(verb, msgId[0], msgId[1]);
  if (traceIsOn()) traceEnd(verb, arguments);
}

}  // namespace kx
