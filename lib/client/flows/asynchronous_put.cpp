/*
 * Decides whether a put may go to the queue manager without waiting for a reply, and fills in on
 * the client what such a put needs. rcffCheckAsyncPut settles the response options first; only a
 * put that goes asynchronously then gets message and correlation identifiers, through
 * rcffReserveTags. The tags come from a range kept in the connection, and an empty range is
 * refilled by a nested verb through rcafCallQMgr, whose outcome lands in the put's own codes.
 * rcffEmulatePutContext works apart from this and writes the origin fields of the message
 * descriptor as the context options ask.
 */
#include "lib/client/flows/asynchronous_put.h"

#include <algorithm>
#include <cstring>

#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int functionCheck = 566;
constexpr int functionReserve = 568;
constexpr int functionContext = 569;

// With neither bit set the default decides; both together contradict each other.
constexpr std::int32_t responseOptions = KXPMO_ASYNC_RESPONSE | KXPMO_SYNC_RESPONSE;

// ---- May the put go without a reply? ----

struct PutDefaults {
  std::int32_t persistence;
  bool asynchronous;
};

// An open object brings its own defaults. Without one the configuration decides about the reply,
// and the persistence counts as persistent because no queue default is at hand, so a message with
// KXPER_AS_Q_DEF then goes asynchronously only under syncpoint.
PutDefaults defaultsOf(const VerbCall& put) {
  constexpr std::int32_t asynchronousResponse = 2;
  if (put.object != nullptr)
    return {put.object->DefPersistence, put.object->DefPutResponseType == asynchronousResponse};
  const PutOneMode mode = put.work->Configuration.PutOne;
  const bool inUnitOfWork = (put.verb.Pmo->Options & KXPMO_SYNCPOINT) != 0;
  return {KXPER_PERSISTENT,
          mode == PutOneMode::asynchronous || (mode == PutOneMode::asynchronousInUnitOfWork && inUnitOfWork)};
}

// A persistent message outside a unit of work must be known to have arrived, and groups must stay in order.
bool mayBeAsynchronous(const VerbCall& put, const PutDefaults& defaults) {
  const std::int32_t persistence = put.verb.Md->Persistence;
  // With KXPER_AS_Q_DEF, any default other than KXPER_NOT_PERSISTENT counts as persistent, so a
  // doubtful case waits for its reply.
  const bool isPersistent = persistence == KXPER_PERSISTENT ||
                            (persistence == KXPER_AS_Q_DEF && defaults.persistence != KXPER_NOT_PERSISTENT);
  if (isPersistent && (put.verb.Pmo->Options & KXPMO_SYNCPOINT) == 0) {
    xtr_parms("Async Delivery Is Not Allowed\nPersistence <%d> DefPersistence <%d>", persistence,
              defaults.persistence);
    return false;
  }
  if ((put.verb.Pmo->Options & KXPMO_LOGICAL_ORDER) != 0) {
    xtr_parms("Async Delivery Is Not Allowed\nLogical Order");
    return false;
  }
  return true;
}

// The options with the asynchronous response exactly when the put goes that way.
std::int32_t settleResponse(const VerbCall& put) {
  const std::int32_t options = put.verb.Pmo->Options;
  const PutDefaults defaults = defaultsOf(put);
  // The option is dropped without an error, even when the application asked for it.
  if (!mayBeAsynchronous(put, defaults)) return options & ~KXPMO_ASYNC_RESPONSE;
  // The default counts only while neither response option is set, so an explicit
  // KXPMO_SYNC_RESPONSE beats an asynchronous default.
  const bool byDefault = (options & responseOptions) == 0 && defaults.asynchronous;
  return byDefault ? options | KXPMO_ASYNC_RESPONSE : options;
}

// ---- Identifiers ----

bool isZero(const unsigned char identifier[KX_MSG_ID_LENGTH]) {
  return std::all_of(identifier, identifier + KX_MSG_ID_LENGTH, [](unsigned char byte) { return byte == 0; });
}

// Each message gets a tag of its own, in the descriptor or, for a list, in the fields that
// forEachField visits. Without KXPMO_NEW_MSG_ID only identifiers of all zeros are replaced, so
// those chosen by the application stay. The option is cleared afterwards, or it would still ask
// for new identifiers in place of the ones given here.
std::int32_t giveMessageIdentifiers(VerbCall& put, const PutMsgRecords& records, bool toList,
                                    std::int32_t options) {
  const bool always = (options & KXPMO_NEW_MSG_ID) != 0;
  const auto give = [&](unsigned char* identifier) {
    // After one failed reservation the remaining records are passed over.
    if (!put.failed() && (always || isZero(identifier))) rcffReserveTags(put, identifier);
  };
  if (!toList) {
    give(put.verb.Md->MsgId);
  } else if (!forEachField(*put.verb.Pmo, records, KXPMRF_MSG_ID, give)) {
    return options;
  }
  return options & ~KXPMO_NEW_MSG_ID;
}

// Unlike message identifiers, one new correlation identifier serves the whole put: it goes into
// the descriptor and is copied from there to the records of a list. Without the option nothing is
// given, not even in place of zeros.
std::int32_t giveCorrelationIdentifier(VerbCall& put, const PutMsgRecords& records, bool toList,
                                       std::int32_t options) {
  if ((options & KXPMO_NEW_CORREL_ID) == 0 || put.failed()) return options;
  unsigned char* given = put.verb.Md->CorrelId;
  rcffReserveTags(put, given);
  if (toList)
    forEachField(*put.verb.Pmo, records, KXPMRF_CORREL_ID,
                 [&](unsigned char* identifier) { std::memcpy(identifier, given, KX_MSG_ID_LENGTH); });
  return options & ~KXPMO_NEW_CORREL_ID;
}

// ---- Reserved tags ----

// The structures of the reservation, as they travel.
struct TagUser {
  char eyeCatcher[4]{'S', 'P', 'R', 'U'};
  std::int32_t version = 1;
  std::int32_t length = sizeof(TagUser);
};
struct TagRequest {
  char eyeCatcher[4]{'S', 'P', 'R', 'I'};
  std::int32_t version = 1;
  std::int32_t length = sizeof(TagRequest);
  std::int32_t tagLength = KX_MSG_ID_LENGTH;
  std::int32_t count = 255;
};
struct TagRange {
  char eyeCatcher[4]{'S', 'P', 'R', 'O'};
  std::int32_t version = 1;
  std::int32_t length = sizeof(TagRange);
  std::int32_t count = 0;
  std::int32_t incrementOffset = 0;  // counted from 1
  unsigned char firstTag[KX_MSG_ID_LENGTH]{};
  std::int32_t reserved = 0;
};
// The structures are handed over as raw memory, so padding or a wider field would shift what the
// other side reads. TagRange, for instance, is six fields of 4 bytes and a tag of 24, which makes
// 48.
static_assert(sizeof(TagUser) == 12 && sizeof(TagRequest) == 20 && sizeof(TagRange) == 48);

// One byte tells the tags of a range apart, so more would repeat themselves.
constexpr std::int32_t largestRange = 256;

// Refills the connection's range with one exchange. It overwrites the old range, so it is called
// only when no tag is left.
void reserveRange(VerbCall& put) {
  std::int32_t noObject = -1;
  TagUser user;
  const TagRequest request;
  TagRange range;
  VerbRequest reserve{.Type = requestSpi, .ObjectHandle = &noObject};
  reserve.SpiVerb = spiReserveTags;
  reserve.SpiInOut = &user;
  reserve.SpiIn = &request;
  reserve.SpiOut = &range;

  // The raised count keeps the session for the put when the reservation fails.
  put.connection->UseCount.fetch_add(1);
  // failConnection looks at this count before it releases a broken session. The call also resets
  // the put's completion and reason codes before it stores its own outcome there.
  rcafCallQMgr(put.work, put.connection, nullptr, reserve, put.compCode, put.reason);
  put.connection->UseCount.fetch_sub(1);
  // Even a warning refuses the put, since the range may not have been filled.
  if (*put.compCode != KXCC_OK) return put.refuse(*put.reason);
  // The offset less one becomes an index into the tag, and the caller takes a tag at once, so
  // neither an offset outside the tag nor an empty range may pass.
  if (range.count < 1 || range.incrementOffset < 1 || range.incrementOffset > KX_MSG_ID_LENGTH)
    return put.refuse(KXRC_UNEXPECTED_ERROR);

  ReservedTags& tags = put.connection->Tags;
  // A count of 255 is kept as it is; 1000 would be cut to 256.
  tags.Left = std::min(range.count, largestRange);
  tags.IncrementOffset = range.incrementOffset;
  std::memcpy(tags.Tag, range.firstTag, sizeof tags.Tag);
  xtr_parms("pConn->TagsLeft: <%d>   pConn->TagIncrementOffset: <%d>", tags.Left, tags.IncrementOffset);
  xtr_FNC_data(componentClient, functionReserve, "pConn->ReservedTag", tags.Tag, sizeof tags.Tag);
}

// ---- Context ----

constexpr std::int32_t otherContexts = KXPMO_PASS_IDENTITY_CONTEXT | KXPMO_PASS_ALL_CONTEXT |
                                       KXPMO_SET_IDENTITY_CONTEXT | KXPMO_SET_ALL_CONTEXT | KXPMO_NO_CONTEXT;

template <std::size_t Width>
void blank(char (&field)[Width]) {
  std::memset(field, ' ', Width);
}

// The context of a message that starts with this client. The copy takes the full width of
// PutApplName, so ApplicationName must be at least as wide.
MessageContext contextOf(const RKXC& connection) {
  MessageContext context;
  blank(context.ApplIdentityData);
  context.PutApplType = KXAT_CLIENT;
  std::memcpy(context.PutApplName, connection.ApplicationName, sizeof context.PutApplName);
  blank(context.ApplOriginData);
  return context;
}

MessageContext noContext() {
  MessageContext context;
  blank(context.ApplIdentityData);
  context.PutApplType = KXAT_NONE;
  blank(context.PutApplName);
  blank(context.ApplOriginData);
  return context;
}

// The origin only goes to the trace; the four fields are overwritten whatever they held.
void setContext(KXMD* descriptor, const MessageContext& context, const char* origin) {
  xtr_FNC_text(componentClient, functionContext, origin);
  std::memcpy(descriptor->ApplIdentityData, context.ApplIdentityData, sizeof context.ApplIdentityData);
  descriptor->PutApplType = context.PutApplType;
  std::memcpy(descriptor->PutApplName, context.PutApplName, sizeof context.PutApplName);
  std::memcpy(descriptor->ApplOriginData, context.ApplOriginData, sizeof context.ApplOriginData);
}

// The context that was kept with a handle when a message was got.
void passContext(const VerbCall& put) {
  const KXPMO& options = *put.verb.Pmo;
  // Codes of its own keep a failed lookup from failing the put: it is only traced, and the
  // descriptor keeps the context it had.
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const RMOH* source =
      rccFindObjectHandle(put.work, put.connection, &options.ContextHandle, &compCode, &reason);
  if (source == nullptr)
    return xtr_parms("WARNING: Couldn't emulate KXPMO context <%d> based off HOBJ <%d>", options.Options,
                     options.ContextHandle);
  // When both pass options are set, passing all wins.
  if ((options.Options & KXPMO_PASS_ALL_CONTEXT) != 0)
    return setContext(put.verb.Md, source->LastContext, "KXPMO Specified Pass ALL Context");
  // Only the identity data comes from the handle; type, name and origin data are those of this
  // client.
  MessageContext context = contextOf(*put.connection);
  std::memcpy(context.ApplIdentityData, source->LastContext.ApplIdentityData,
              sizeof context.ApplIdentityData);
  setContext(put.verb.Md, context, "KXPMO Specified Pass Identity Context");
}

}  // namespace

std::int32_t rcffCheckAsyncPut(VerbCall& put, const PutMsgRecords& records, bool* asynchronous) {
  FunctionTrace trace(componentClient, functionCheck);
  *asynchronous = false;
  std::int32_t options = put.verb.Pmo->Options;
  xtr_parms("KXPMO.Options In: <%d>", options);

  const std::uint8_t level = put.session->ProtocolLevel;
  // A lower level gets neither bit, and even a contradictory pair is removed rather than refused.
  if (level < levelOfAsynchronousPuts) {
    xtr_parms("FAP <%d> Queue Manager. Disallowing any sync/async options", level);
    options &= ~responseOptions;
  } else if ((options & responseOptions) == responseOptions) {
    put.refuse(KXRC_OPTIONS_INVALID);
    return options;
  } else {
    options = settleResponse(put);
  }
  *asynchronous = (options & KXPMO_ASYNC_RESPONSE) != 0;
  if (*asynchronous) {
    // An open object tells whether the put goes to a list; without one, the count of the records
    // given with the call does.
    const bool toList = (put.object != nullptr ? put.object->RecsPresent : records.Count) > 0;
    // Each step removes its own request bit, so the second must start from the result of the
    // first.
    options = giveMessageIdentifiers(put, records, toList, options);
    options = giveCorrelationIdentifier(put, records, toList, options);
  }
  xtr_parms("KXPMO.Options Out: <%d>", options);
  return options;
}

void rcffReserveTags(VerbCall& put, unsigned char identifier[KX_MSG_ID_LENGTH]) {
  FunctionTrace trace(componentClient, functionReserve);
  ReservedTags& tags = put.connection->Tags;
  if (put.session->ProtocolLevel < levelOfAsynchronousPuts) return put.refuse(KXRC_NOT_SUPPORTED);
  // Many puts share one reservation; only a used-up range costs another exchange.
  if (tags.Left == 0) reserveRange(put);
  // Must come before the count is touched: after a failed refill Left is still 0 and would become
  // negative.
  if (put.failed()) return;

  --tags.Left;
  std::memcpy(identifier, tags.Tag, sizeof tags.Tag);
  // The stored tag is the next one to give, so it is copied out before it changes. Only this byte
  // differs between tags, and it wraps: a range of 256 that starts at 250 gives 250 to 255, then 0
  // to 249, without a repeat.
  ++tags.Tag[tags.IncrementOffset - 1];
  xtr_parms("Allocated A Tag\npConn->TagsLeft: <%d>\nMsgId Used:\n", tags.Left);
  xtr_FNC_data(componentClient, functionReserve, "", identifier, sizeof tags.Tag);
}

void rcffEmulatePutContext(VerbCall& put, const PutMsgRecords& records) {
  FunctionTrace trace(componentClient, functionContext);
  KXMD* descriptor = put.verb.Md;
  const auto isAsked = [&](std::int32_t options) { return (put.verb.Pmo->Options & options) != 0; };
  // The order of the branches settles options that are set together. The default context beats the
  // others, and also applies when no context option is set.
  if (isAsked(KXPMO_DEFAULT_CONTEXT) || !isAsked(otherContexts)) {
    setContext(descriptor, contextOf(*put.connection), "KXPMO Specified Default Context");
  } else if (isAsked(KXPMO_NO_CONTEXT)) {
    setContext(descriptor, noContext(), "KXPMO Specified No Context");
  } else if (isAsked(KXPMO_SET_ALL_CONTEXT)) {
    // The application has filled in the context itself, so the descriptor stays as it is.
    return xtr_FNC_text(componentClient, functionContext, "KXPMO Specified Set ALL Context");
  } else if (isAsked(KXPMO_PASS_ALL_CONTEXT | KXPMO_PASS_IDENTITY_CONTEXT)) {
    passContext(put);
  } else {
    // setContext writes all four fields, so the application's identity data is first carried over
    // into the client's own context.
    MessageContext context = contextOf(*put.connection);
    std::memcpy(context.ApplIdentityData, descriptor->ApplIdentityData, sizeof context.ApplIdentityData);
    setContext(descriptor, context, "KXPMO Specified Set Identity Context");
  }
  if (records.Responses != nullptr)
    std::memset(records.Responses, 0, records.Count * sizeof(KXResponseRecord));
}

}  // namespace kx
