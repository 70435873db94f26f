// Typed requests of other programs to the queue manager, over a connection that is there.
#include <cstring>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/product_id.h"
#include "lib/client/verbs/service_request.h"
#include "lib/client/verbs/unit_of_work.h"
#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"

namespace kx {
namespace {

constexpr VerbKind serviceVerb{.function = 855, .history = 0x37};
// Differs from serviceVerb by the policy flag alone; rzstSPINewHObj chooses it for put and get.
constexpr VerbKind messageServiceVerb{.function = 855, .history = 0x37, .byPolicy = true};

// ---- Checks ----

bool offersService(VerbFrame& verb) {
  // The session is looked at only after the connection has proved available, and its capability
  // flags only after the session has proved present.
  if (!isAvailable(verb)) return false;
  const RSES* session = verb.work->pSess;
  if (session == nullptr)
    verb.fail(KXRC_CONNECTION_BROKEN);
  else if ((session->CapabilityFlags2 & capability2ServiceProvider) == 0)
    verb.fail(KXRC_NOT_SUPPORTED);
  return !verb.failed();
}

// A structure's name is made of S, P, the letter of its type and its direction. Type 1 has the
// letter Q, so its structures must be named SPQU, SPQI and SPQO. Types 9 and 10 have no letter and
// are refused as not supported.
bool checkStructures(VerbFrame& verb, const ServiceRequest& request) {
  constexpr char none = '-';
  constexpr std::string_view letters = "QPGASRBU--NODC";  // of the types from 1 on
  // Type 0 or a negative type wraps around to a huge index, so the single comparison with the
  // number of letters refuses it as well.
  const std::size_t index = static_cast<std::size_t>(request.type) - 1;
  // Reads letters[index] without a check of its own and dereferences the structure, so it may be
  // called only after the tests for null and for the range.
  const auto isNamed = [&](const void* structure, char direction) {
    const char name[]{'S', 'P', letters[index], direction};
    return std::memcmp(structure, name, sizeof name) == 0;
  };
  if (request.inOut == nullptr || request.in == nullptr || request.out == nullptr) {
    verb.fail(KXRC_SPI_STRUCTURE_MISSING);
  } else if (index >= letters.size() || letters[index] == none) {
    verb.fail(KXRC_NOT_SUPPORTED);
  } else if (!isNamed(request.inOut, 'U') || !isNamed(request.in, 'I') || !isNamed(request.out, 'O')) {
    verb.fail(KXRC_SPI_STRUCTURE_MISMATCH);
  }
  return !verb.failed();
}

// ---- Requests that the client answers itself ----

struct ProductIdsIn {
  SpiHeader header;
  char newClientId[12];  // or zeros
};
// Laid over the caller's bytes by a cast, so the order and sizes of the fields are the format
// itself.
struct ProductIdsOut {
  SpiHeader header;
  char clientId[12];
  char queueManagerId[12];
};
struct SharingOut {
  SpiHeader header;
  std::uint32_t conversations;
};

void answerProductIds(const VerbFrame& verb, const ServiceRequest& request) {
  const auto* in = static_cast<const ProductIdsIn*>(request.in);
  auto* out = static_cast<ProductIdsOut*>(request.out);
  // The identifier is fetched before a new one is set, so the caller gets the one that was in
  // force until now. A first byte of zero means that there is no new one.
  rmsGetProductId(out->clientId);
  if (in->newClientId[0] != '\0') replaceProductId(in->newClientId);
  // This request may run without a connection. The field for the queue manager then stays as the
  // caller passed it.
  const RSES* session = verb.connection != nullptr ? verb.work->pSess : nullptr;
  if (session != nullptr)
    std::memcpy(out->queueManagerId, session->PartnerProductId, sizeof out->queueManagerId);
}

// ---- Requests to the queue manager ----

void endUnitOfWork(VerbFrame& verb, ServiceRequest& request) {
  // Just a commit takes the path through commitUnitOfWork; any other action is an ordinary
  // exchange.
  if (spiBlockAt(request.inOut).number(spiUnitOfWorkAction) != spiCommit)
    return exchangeRepeatedly(verb, request);
  VerbRequest flow = request.flow();
  commitUnitOfWork(verb, flow);
}

// A connection that another thread may be using. It stays for as long as this one uses it, too.
class OtherConnection {
 public:
  // When no connection is found, get() returns null and there is nothing to release later. The
  // verb's codes go into the search, so cancelGet can return without setting a reason.
  OtherConnection(VerbFrame& verb, const unsigned char identifier[24])
      : connection_(rccFindSpiConnection(identifier, verb.compCode, verb.reason)) {}
  ~OtherConnection() {
    if (connection_ != nullptr) rccEndSharingConnect(connection_);
  }
  // A copy would end the same sharing a second time in its destructor.
  OtherConnection(const OtherConnection&) = delete;
  OtherConnection& operator=(const OtherConnection&) = delete;

  RKXC* get() const { return connection_; }
  // Needs a connection that was found. The mutex keeps a reconnection on another thread from
  // changing the identifier halfway through the copy.
  void copyIdentifier(unsigned char identifier[24]) const {
    const MutexHold hold(connection_->ConnectionMutex);
    std::memcpy(identifier, connection_->ConnectionIds[0], sizeof connection_->ConnectionIds[0]);
  }
  // The flag and the pointer are read under one lock so that they belong together. Null means that
  // there is no session at the moment, for instance during a reconnection.
  RSES* session() const {
    bool locked = false;
    rccLockSessionMutex(connection_, &locked);
    RSES* session = (connection_->Flags & connReconnecting) == 0 ? connection_->pSess : nullptr;
    rccUnlockSessionMutex(connection_, &locked);
    return session;
  }

 private:
  RKXC* connection_;
};

struct CancelIn {
  SpiHeader header;
  std::int32_t options;
  std::int32_t reason;  // that the get ends with
  unsigned char connectionId[24];
};

// Over its own socket, where its thread waits for a reply or for messages that are sent ahead.
void cancelOver(const OtherConnection& other, bool waitsForMessagesAhead, VerbFrame& verb,
                VerbRequest& flow) {
  // Without messages sent ahead the request goes out with no object handle. Otherwise the handle
  // is that of the waiting get, and if none waits there is nothing to cancel and nothing is sent.
  KXHOBJ handle = KXHOBJ_NONE;
  if (waitsForMessagesAhead && !rpqFindWaitingGet(other.get(), &handle)) return;
  flow.ObjectHandle = &handle;
  // The flow works with the session in verb.work, so the other connection's session is lent to it
  // for this one call. The verb's own session must be back before anything else uses the verb.
  RSES* own = std::exchange(verb.work->pSess, other.session());
  verb.exchangeResult = rcafSPIFlow(verb.work, other.get(), flow, verb.compCode, verb.reason);
  verb.work->pSess = own;
}

void cancelGet(VerbFrame& verb, ServiceRequest& request) {
  const SpiBlock given = spiBlockAt(request.in);
  CancelIn cancel;
  // The copy below reads the whole of CancelIn, so a shorter block has to be refused first.
  if (given.lengthFrom(0) < sizeof cancel) return verb.fail(KXRC_BUFFER_LENGTH_INVALID);
  std::memcpy(&cancel, given.data, sizeof cancel);
  // Held in an optional so that the sharing can be given up before the function ends, which the
  // path over the verb's own connection needs.
  std::optional<OtherConnection> other(std::in_place, verb, cancel.connectionId);
  if (other->get() == nullptr || !isNewEnough(verb)) return;

  // The caller may know the connection by the identifier that it had before a reconnection.
  other->copyIdentifier(cancel.connectionId);
  // A caller that names no reason gets the general one; any other reason travels unchanged.
  if (cancel.reason == KXRC_NONE) cancel.reason = KXRC_GET_CANCELLED;
  // The caller's structure is const, so the new identifier and reason go into a copy. Bytes behind
  // CancelIn are kept. The copy ends with this function, so request.in must not be read after it.
  std::vector<char> in(given.data, given.data + given.length);
  std::memcpy(in.data(), &cancel, sizeof cancel);
  request.in = in.data();
  const RSES* session = other->session();
  if (session == nullptr)
    return verb.fail(KXRC_CONNECTION_ID_UNKNOWN);  // it has just been queued for reconnection
  // The cancel travels over the other connection's session only if both sessions have a
  // conversation count other than zero. If either count is zero, it is sent over the verb's own
  // connection.
  const bool bothShare = verb.work->pSess->ConvPerSocket != 0 && session->ConvPerSocket != 0;
  if (!bothShare) {
    other.reset();  // it may be the verb's own, whose session cannot end while it is in use
    return exchangeRepeatedly(verb, request);
  }
  VerbRequest flow = request.flow();
  constexpr std::int32_t waitingForMessagesAhead = 0x1;
  cancelOver(*other, (cancel.options & waitingForMessagesAhead) != 0, verb, flow);
}

void serve(VerbFrame& verb, ServiceRequest& request) {
  // Product identifiers are exempt from the check of the connection, but not from that of the
  // structures. The casts in the answers rely on both the null test and the name test.
  if ((request.type != spiProductIds && !offersService(verb)) || !checkStructures(verb, request)) return;
  switch (request.type) {
    case spiPut: return servePut(verb, request);
    case spiGet: return serveGet(verb, request);
    case spiEndUnitOfWork: return endUnitOfWork(verb, request);
    case spiSubscribe: return serveSubscribe(verb, request);
    case spiCancelGet: return cancelGet(verb, request);
    case spiOpen: return serveOpen(verb, request);
    case spiProductIds: return answerProductIds(verb, request);
    case spiSharing:
      // The session is not null here, because offersService has already refused a verb without
      // one.
      static_cast<SharingOut*>(request.out)->conversations = verb.work->pSess->ConvPerSocket;
      return;
    default: return exchangeRepeatedly(verb, request);
  }
}

// ---- Trace ----

void traceHead(const VerbFrame& verb, const char* title, const void* structure) {
  // The start is traced before checkStructures has run, so a null structure can still arrive here.
  // No more than the header is traced, not the content behind it.
  if (structure != nullptr) traceData(verb, title, structure, sizeof(SpiHeader));
}

void traceStart(const VerbFrame& verb, const ServiceRequest& request) {
  traceText(verb, "______________");
  traceText(verb, "SPINewHObj >>");
  traceNumber(verb, "Hconn:", request.hconn);
  traceNumber(verb, "Type:", request.type);
  traceHead(verb, "Spi In/Out", request.inOut);
  traceHead(verb, "Spi In", request.in);
  traceText(verb, "Spi Out       : Output Parm");
  traceText(verb, "Hobj          : Output Parm");
  traceOutcomeToCome(verb);
}

void traceEnd(const VerbFrame& verb, const ServiceRequest& request, const KXHOBJ* hobj) {
  traceText(verb, "______________");
  traceText(verb, "SPINewHObj <<");
  traceText(verb, "Hconn         : Input  Parm");
  traceHead(verb, "Spi In/Out", request.inOut);
  traceText(verb, "Spi In        : Input  Parm");
  traceHead(verb, "Spi Out", request.out);
  traceStructure(verb, "Hobj", hobj);
  traceOutcome(verb);
}

}  // namespace

void exchangeRepeatedly(VerbFrame& verb, const ServiceRequest& request) {
  // The flow holds addresses and not copies, so a repetition works on the structures as they stand
  // by then.
  VerbRequest flow = request.flow();
  do exchange(verb, flow);
  while (isReconnected(verb));
}

std::int32_t rzstSPINewHObj(KXHCONN hconn, std::int32_t type, KXHOBJ* hobj, void* inOut, void* in, void* out,
                            std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{type == spiPut || type == spiGet ? messageServiceVerb : serviceVerb, compCode, reason};
  if (!enterVerb(verb)) return rcOk;
  // Stands in for a missing handle, so that ServiceRequest keeps its promise of a handle that is
  // never null. The trace and noteEnd still go by the caller's own pointer.
  KXHOBJ noObject = 0;
  ServiceRequest request{hconn, type, hobj != nullptr ? hobj : &noObject, in, inOut, out};
  // Product identifiers can be asked for before there is a connection: with a handle of 0 or
  // KXHCONN_NONE no connection is locked. Every other type needs one.
  const bool needsConnection = type != spiProductIds || (hconn != 0 && hconn != KXHCONN_NONE);
  if (needsConnection)
    lockConnection(verb, hconn);
  else
    beginWithoutConnection(verb);
  if (traceIsOn()) traceStart(verb, request);

  carryOut(verb, [&] { serve(verb, request); });

  noteEnd(verb, type, hobj != nullptr ? *hobj : KXHOBJ_NONE);
  if (traceIsOn()) traceEnd(verb, request, hobj);
  return verb.exchangeResult;
}

}  // namespace kx
