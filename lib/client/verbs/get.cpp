#include <algorithm>
#include <cstring>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "lib/client/verbs/get_call.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"
#include "lib/client/verbs/wait_interval.h"

namespace kx {
namespace {

constexpr VerbKind getVerb{.function = 78, .history = 0x1D, .byPolicy = true};

// ---- Before the first attempt ----

bool checkArguments(VerbFrame& verb, const GetCall& get) {
  if (get.bufferLength < 0) {
    verb.fail(KXRC_BUFFER_LENGTH_INVALID);
  } else if (get.bufferLength > 0 && get.buffer == nullptr) {
    verb.fail(KXRC_BUFFER_MISSING);
  } else if (get.dataLength == nullptr) {
    verb.fail(KXRC_DATA_LENGTH_INVALID);
  } else if (isAvailable(verb) && (get.gmo == nullptr || nativeLength<KXGMO>(get.gmo->Version) == 0)) {
    verb.fail(KXRC_GET_OPTIONS_INVALID);
  }
  return !verb.failed();
}

// A wrong handle must be noticed before a message is got. An application may leave the descriptor in it.
bool findDescriptor(VerbFrame& verb, GetCall& get, KXMD* ofHandle) {
  const KXHMSG handle = messageHandleOf(*get.gmo);
  if (handle == KXHMSG_NONE) {
    if (get.md == nullptr) verb.fail(KXRC_MESSAGE_DESCRIPTOR_INVALID);
  } else if (get.md != nullptr) {
    rmpCheckGetHandle(verb.connection, handle, verb.compCode, verb.reason);
  } else {
    rmpCopyHandleMD(verb.connection, handle, ofHandle, verb.compCode, verb.reason);
    if (!verb.failed()) get.md = ofHandle;
  }
  return !verb.failed();
}

// ---- Attempts ----

// Where the message comes from: the queue with those that were sent ahead, or none for the queue manager.
struct Source {
  ProxyQueue* ahead = nullptr;
  bool isMulticast = false;
};

bool takesLeftMessage(const VerbFrame& verb, const GetCall& get, ProxyQueue* queue) {
  constexpr std::int32_t asksForAnother = KXGMO_BROWSE_FIRST | KXGMO_BROWSE_NEXT | KXGMO_BROWSE_UNDER_CURSOR |
                                          KXGMO_MSG_UNDER_CURSOR | KXGMO_UNLOCK;
  return !isInSyncpoint(verb, *get.gmo) && (get.gmo->Options & asksForAnother) == 0 &&
         rpqHoldsLeftMessage(queue);
}

bool findSource(VerbFrame& verb, const GetCall& get, Source* source) {
  *source = {};
  const RSES& session = *verb.work->pSess;
  const RMOH* object = rccFindObjectHandle(verb.work, verb.connection, &get.hobj, verb.compCode, verb.reason);
  if (object == nullptr) return false;
  source->isMulticast = isMulticast(*object);
  if (!source->isMulticast && session.ConvPerSocket == 0) return true;
  if (object->Proxy == nullptr) {
    const bool isSubscription =
        object->Kind == ObjectKind::subscription || object->Kind == ObjectKind::multicastSubscription;
    verb.fail(isSubscription ? KXRC_OBJECT_HANDLE_INVALID : KXRC_NOT_OPEN_FOR_INPUT);
    return false;
  }
  const bool asksDirectly = (session.CapabilityFlags3 & capability3DirectGet) != 0 &&
                            !rpqIsReadingAhead(object->Proxy) && !takesLeftMessage(verb, get, object->Proxy);
  if (source->isMulticast || !asksDirectly) source->ahead = object->Proxy;
  return true;
}

void askQueueManager(VerbFrame& verb, GetCall& get, KXGMO* options) {
  if (get.getData != nullptr) xtr_parms("Ignoring \"GetData\" unsupported option");
  if (get.convertsHere) options->Options &= ~KXGMO_CONVERT;
  VerbRequest request{.Type = requestGet,
                      .ObjectHandle = &get.hobj,
                      .Md = get.md,
                      .Gmo = options,
                      .Buffer = get.buffer,
                      .BufferLength = get.bufferLength,
                      .DataLength = get.dataLength};
  exchange(verb, request);
}

void attempt(VerbFrame& verb, GetCall& get, std::int32_t waitInterval, Source* source) {
  const RSES* session = verb.work->pSess;
  if (session == nullptr) return verb.fail(KXRC_CONNECTION_BROKEN);
  if (isInSyncpoint(verb, *get.gmo) && !checkUnitOfWork(verb)) return;
  if (get.bufferLength > session->Definition->Cd.MaxMsgLength) return verb.fail(KXRC_DATA_LENGTH_INVALID);
  if (!findSource(verb, get, source)) return;
  if (source->isMulticast && !barVisits(verb.work, verb.connection)) return verb.fail(KXRC_CALL_IN_PROGRESS);

  // The application's options change only by what the get returns.
  KXGMO options = wholeCopy(*get.gmo, KXGMO{});
  options.WaitInterval = waitInterval;
  if (source->ahead != nullptr)
    rpqGet(verb.work, source->ahead, get.md, &options, get.bufferLength, get.buffer, get.dataLength,
           get.getData, verb.compCode, verb.reason);
  else
    askQueueManager(verb, get, &options);
  options.Options = get.gmo->Options;
  options.WaitInterval = get.gmo->WaitInterval;
  std::memcpy(get.gmo, &options, nativeLength<KXGMO>(get.gmo->Version));
}

void getMessage(VerbFrame& verb, GetCall& get, KXMD* ofHandle) {
  if (!exitsBefore(verb, zutCallApiExitsBeforeGet, get.addresses())) return;
  const bool isProtected = areHooksDue(verb);
  if (!hookBefore(verb, messageProtectionHooks.skxxGetBefore, get.addresses())) return;
  if (!checkArguments(verb, get)) return;

  WaitInterval wait(*verb.connection, *get.gmo);
  if (isInSyncpoint(verb, *get.gmo) && !settleTransactionModel(verb)) return;
  if (!findDescriptor(verb, get, ofHandle)) return;
  get.encoding = get.md->Encoding;
  get.ccsid = get.md->CodedCharSetId;
  get.convertsHere = isProtected || (verb.connection->Flags & connClientConversion) != 0;

  Source source;
  attempt(verb, get, wait.left(), &source);
  while (!source.isMulticast && isReconnected(verb)) {
    wait.shorten();
    attempt(verb, get, wait.left(), &source);
  }
  if (!verb.failed()) noteMessageTaken(verb, *get.gmo, *get.md);
  if (source.isMulticast) get.convertsHere = true;
}

// ---- Trace ----

void traceStart(const VerbFrame& verb, const GetCall& get) {
  traceStart(verb, "KXGET");
  traceNumber(verb, "Hconn:", get.hconn);
  traceNumber(verb, "Hobj:", get.hobj);
  traceStructure(verb, "Msgdesc", get.md);
  traceStructure(verb, "Getmsgopts", get.gmo);
  traceNumber(verb, "Bufferlength:", get.bufferLength);
  traceData(verb, "Bufferaddress:", &get.buffer, sizeof get.buffer);
  traceText(verb, "Datalength    : Output Parm");
  traceOutcomeToCome(verb);
}

void traceActivity(const VerbFrame& verb, const GetCall& get) {
  const char* syncpoint = "gmo=null";
  if (get.gmo != nullptr) syncpoint = (get.gmo->Options & KXGMO_SYNCPOINT) != 0 ? "YES" : "NO";
  const char* persistent = "md=null";
  if (get.md != nullptr) persistent = (get.md->Persistence & KXPER_PERSISTENT) != 0 ? "YES" : "NO";
  xtr_parms("KXI:KXGET HConn=%08X HObj=%08X DataLen=%08X rc=%08X SYNCP(%s) PERS(%s)", get.hconn, get.hobj,
            get.dataLength != nullptr ? *get.dataLength : noValue, *verb.reason, syncpoint, persistent);

  if (get.gmo == nullptr) return;
  if (get.md != nullptr && (get.gmo->Options & KXGMO_NO_SYNCPOINT) != 0 &&
      get.md->Persistence == KXPER_PERSISTENT)
    xtr_parms(
        "KXI:KXPERF A persistent message has been retrieved outside syncpoint. This might result in "
        "sub-optimal performance.");
  constexpr std::int32_t smallInterval = 1000;
  if ((get.gmo->Options & KXGMO_WAIT) != 0 && get.gmo->WaitInterval <= smallInterval &&
      get.gmo->WaitInterval != KX_UNLIMITED)
    xtr_parms(
        "KXI:KXPERF A message has been retrieved with a small KXGMO_WAIT interval value. Repeated use of "
        "this "
        "operation can result in sub-optimal performance.");
}

void traceEnd(const VerbFrame& verb, const GetCall& get) {
  traceEnd(verb, "KXGET");
  traceText(verb, "Hconn         : Input  Parm");
  traceNumber(verb, "Hconn:", get.hconn);
  traceText(verb, "Hobj          : Input  Parm");
  traceNumber(verb, "Hobj:", get.hobj);
  traceStructure(verb, "Msgdesc", get.md);
  traceStructure(verb, "Getmsgopts", get.gmo);
  traceNumber(verb, "Bufferlength:", get.bufferLength);
  if (!verb.failed() && get.bufferLength != 0 && get.dataLength != nullptr) {
    traceText(verb, "Buffer:");
    traceMessage(verb, get.buffer, std::min(*get.dataLength, get.bufferLength));
  }
  traceStructure(verb, "Datalength", get.dataLength);
  traceOutcome(verb);
  traceActivity(verb, get);
}

}  // namespace

void rreqKXGET(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
               std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
               std::int32_t* reason) {
  VerbFrame verb{getVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  GetCall get{hconn, hobj, md, gmo, bufferLength, buffer, dataLength, getData};
  lockConnection(verb, hconn, lockEstablished, requestGet, hobj);
  noteStart(verb, hobj, gmo != nullptr ? gmo->Options : 0, bufferLength);
  if (traceIsOn()) traceStart(verb, get);

  KXMD descriptorOfHandle;
  carryOut(verb, [&] { getMessage(verb, get, &descriptorOfHandle); });

  rreqGetAfter(verb, get);
  const auto msgId = endOfMsgId(get.md);
  noteEnd(verb, get.dataLength != nullptr ? *get.dataLength : 0, msgId[0], msgId[1]);
  if (traceIsOn()) traceEnd(verb, get);
}

}  // namespace kx
