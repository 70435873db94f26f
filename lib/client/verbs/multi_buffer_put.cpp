// Put and put one of a message whose data lie in several buffers. They are called directly, and neither exits
// nor message protection take part.
#include <algorithm>
#include <vector>

#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_trace.h"
#include "lib/kxi/exported_verbs.h"

namespace kx {
namespace {

constexpr VerbKind putVerb{.function = 870, .history = 0x31};
constexpr VerbKind put1Verb{.function = 871, .history = 0x33};

struct Buffers {
  Buffers(std::int32_t bufferCount, const void* const* bufferAddresses, const std::int32_t* bufferLengths)
      : count(bufferAddresses != nullptr && bufferLengths != nullptr ? std::max(bufferCount, 0) : 0),
        addresses(bufferAddresses),
        lengths(bufferLengths) {}

  std::int32_t count;  // 0 also when one of the arrays is missing
  const void* const* addresses;
  const std::int32_t* lengths;
};

// ---- The work ----

// Empty when the buffers are no message; the verb has failed then.
std::vector<PutBuffer> gatherMessage(VerbFrame& verb, const Buffers& buffers) {
  std::vector<PutBuffer> message(static_cast<std::size_t>(buffers.count));
  for (std::int32_t i = 0; i < buffers.count; ++i) {
    message[i] = {buffers.addresses[i], buffers.lengths[i]};
    if (message[i].Length < 0) verb.fail(KXRC_BUFFER_LENGTH_INVALID);
    if (message[i].Length > 0 && message[i].Data == nullptr) verb.fail(KXRC_BUFFER_MISSING);
    if (verb.failed()) return {};
  }
  if (message.empty()) verb.fail(KXRC_BUFFER_LENGTH_INVALID);
  return message;
}

void put(VerbFrame& verb, VerbRequest& request, const Buffers& buffers) {
  const std::vector<PutBuffer> message = gatherMessage(verb, buffers);
  if (verb.failed() || !isAvailable(verb)) return;
  if (request.Pmo == nullptr) return verb.fail(KXRC_PUT_OPTIONS_INVALID);
  const bool inSyncpoint = isInSyncpoint(verb, *request.Pmo);
  if (inSyncpoint && !joinUnitOfWork(verb)) return;
  // A put that is in syncpoint only because its queue manager has it so leaves the transaction model open.
  if ((request.Pmo->Options & KXPMO_SYNCPOINT) != 0 && !settleTransactionModel(verb)) return;

  request.PutBuffers = message.data();
  request.PutBufferCount = buffers.count;
  bool servedLocally = false;
  exchange(verb, request, &servedLocally);
  if (!servedLocally) concludePut(verb, inSyncpoint, *request.Pmo, request.Md, request.ObjectHandle);
}

// ---- Trace ----

void traceMessageToPut(const VerbFrame& verb, const KXMD* md, const KXPMO* pmo, const Buffers& buffers) {
  traceStructure(verb, "Msgdesc", md);
  tracePutOptions(verb, pmo);
  std::int64_t whole = 0;
  for (std::int32_t i = 0; i < buffers.count && whole >= 0; ++i)
    whole = buffers.lengths[i] < 0 ? -1 : whole + buffers.lengths[i];
  for (std::int32_t i = 0; i < buffers.count; ++i) {
    traceNumber(verb, "Bufferlength:", buffers.lengths[i]);
    traceText(verb, "Buffer:");
    traceDataToPut(verb, buffers.addresses[i], buffers.lengths[i], whole);
  }
  traceOutcomeToCome(verb);
}

void traceMessagePut(const VerbFrame& verb, const KXMD* md, const KXPMO* pmo) {
  traceStructure(verb, "Msgdesc", md);
  tracePutOptions(verb, pmo);
  tracePutResponses(verb, pmo);
}

// ---- The verbs ----

void putBuffers(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXPMO* pmo, const Buffers& buffers,
                std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{putVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  lockConnection(verb, hconn, lockEstablished, requestPut, hobj);
  for (std::int32_t i = 0; i < buffers.count; ++i) noteStart(verb, hobj, pmo != nullptr ? pmo->Options : 0);
  if (traceIsOn() && buffers.count > 0) {
    traceStart(verb, "MultiBufKXPUT");
    traceNumber(verb, "Hconn:", hconn);
    traceNumber(verb, "Hobj:", hobj);
    traceMessageToPut(verb, md, pmo, buffers);
  }

  VerbRequest request{.Type = requestPut, .ObjectHandle = &hobj, .Md = md, .Pmo = pmo};
  carryOut(verb, [&] { put(verb, request, buffers); });

  noteEnd(verb);
  if (!traceIsOn()) return;
  traceEnd(verb, "MultiBufKXPUT");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", hconn);
  traceText(verb, "Hobj          : Input  Parm");
  traceNumber(verb, "Hobj:", hobj);
  traceMessagePut(verb, md, pmo);
  traceText(verb, "NumBuffers    : Input  Parm");
  traceText(verb, "Buffers       : Input  Parm");
  traceOutcome(verb);
  xtr_parms("KXI:MultiBufKXPUT HConn=%08X HObj=%08X NumBufs=%08X rc=%08X", hconn, hobj, buffers.count,
            *reason);
}

void put1Buffers(KXHCONN hconn, KXOD* od, KXMD* md, KXPMO* pmo, const Buffers& buffers,
                 std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{put1Verb, compCode, reason};
  if (!enterVerb(verb)) return;
  lockConnection(verb, hconn);
  for (std::int32_t i = 0; i < buffers.count; ++i) noteStart(verb, pmo != nullptr ? pmo->Options : 0);
  if (traceIsOn() && buffers.count > 0) {
    traceStart(verb, "MultiBufKXPUT1");
    traceNumber(verb, "Hconn:", hconn);
    traceObject(verb, od, true);
    traceMessageToPut(verb, md, pmo, buffers);
  }

  VerbRequest request{.Type = requestPut1, .Od = od, .Md = md, .Pmo = pmo};
  carryOut(verb, [&] { put(verb, request, buffers); });

  noteEnd(verb);
  if (!traceIsOn()) return;
  traceEnd(verb, "MultiBufKXPUT1");
  traceStructure(verb, "Objdesc", od);
  traceObjectResponses(verb, od);
  traceMessagePut(verb, md, pmo);
  traceOutcome(verb);
  xtr_parms("KXI:MultiBufKXPUT1 HConn=%08X rc=%08X ObjType=%08X ObjName=%.48s", hconn, *reason,
            od != nullptr ? od->ObjectType : -1, od != nullptr ? od->ObjectName : "(null)");
}

}  // namespace
}  // namespace kx

void reqMultiBufKXPUT(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXPMO* pmo, std::int32_t bufferCount,
                      const void* const* buffers, const std::int32_t* lengths, std::int32_t* compCode,
                      std::int32_t* reason) {
  kx::putBuffers(hconn, hobj, md, pmo, {bufferCount, buffers, lengths}, compCode, reason);
}

void reqMultiBufKXPUT1(KXHCONN hconn, KXOD* od, KXMD* md, KXPMO* pmo, std::int32_t bufferCount,
                       const void* const* buffers, const std::int32_t* lengths, std::int32_t* compCode,
                       std::int32_t* reason) {
  kx::put1Buffers(hconn, od, md, pmo, {bufferCount, buffers, lengths}, compCode, reason);
}
