/*
 * Decides whether the options and the selection of a get fit the proxy queue, and records them
 * there. CheckGetMsgOptions must come before CheckSelectionCriteria: the first treats a queue
 * without queueOptionsFixed as used for the first time, and the second sets that mark. From then
 * on a streaming queue accepts only options that suit the messages already under way. A changed
 * selection gets a new SelectionIndex, by which arriving messages are matched to it.
 * restoreConsumerOptions runs both checks again with the consumer's saved structures.
 */
#include "lib/client/readahead/get_checks.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <source_location>
#include <utility>

#include "lib/client/properties/message_properties.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/session_record.h"
#include "platform/common/code_pages.h"
#include "platform/utilities/message_handles.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::int32_t syncpointOptions = KXGMO_SYNCPOINT | KXGMO_SYNCPOINT_IF_PERSISTENT;
constexpr std::int32_t markOptions = KXGMO_MARK_BROWSE_HANDLE | KXGMO_MARK_BROWSE_COOP;
constexpr std::int32_t unmarkOptions = KXGMO_UNMARK_BROWSE_HANDLE | KXGMO_UNMARK_BROWSE_COOP;
constexpr std::int32_t markingOptions = markOptions | unmarkOptions | KXGMO_UNMARKED_BROWSE_MSG;
constexpr std::int32_t groupOptions =
    KXGMO_LOGICAL_ORDER | KXGMO_COMPLETE_MSG | KXGMO_ALL_MSGS_AVAILABLE | KXGMO_ALL_SEGMENTS_AVAILABLE;
constexpr std::int32_t propertyOptions = KXGMO_PROPERTIES_FORCE_RFH2 | KXGMO_NO_PROPERTIES |
                                         KXGMO_PROPERTIES_IN_HANDLE | KXGMO_PROPERTIES_COMPATIBLE;
constexpr std::int32_t cursorOptions = KXGMO_MSG_UNDER_CURSOR | KXGMO_LOCK | KXGMO_UNLOCK;

// These may not change while the queue streams: recordFirstUse stores them and checkAgainstStream
// compares. KXGMO_SYNCPOINT is missing because canStream rules it out anyway; KXGMO_WAIT may
// differ from call to call.
constexpr std::int32_t fixedOptions = KXGMO_NO_SYNCPOINT | KXGMO_ACCEPT_TRUNCATED |
                                      KXGMO_SYNCPOINT_IF_PERSISTENT | KXGMO_CONVERT | groupOptions |
                                      markingOptions | propertyOptions;
// Pins the bits that are compared, so a changed constant stops the build instead of changing the
// rules unnoticed.
static_assert(fixedOptions == 0x1FF7D044);
constexpr std::int32_t knownOptions =
    fixedOptions | KXGMO_WAIT | KXGMO_SYNCPOINT | browseOptions | cursorOptions | KXGMO_FAIL_IF_QUIESCING;
static_assert(static_cast<std::uint32_t>(~knownOptions) == 0xE0080088);
constexpr std::int32_t multicastOptions = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_ACCEPT_TRUNCATED |
                                          KXGMO_FAIL_IF_QUIESCING | KXGMO_CONVERT | KXGMO_ALL_MSGS_AVAILABLE |
                                          KXGMO_ALL_SEGMENTS_AVAILABLE | propertyOptions;
constexpr std::int32_t knownMatchOptions =
    KXMO_MSG_ID | KXMO_CORREL_ID | KXMO_GROUP_ID | KXMO_MSG_SEQ_NUMBER | KXMO_OFFSET | KXMO_MSG_TOKEN;

struct Options {
  std::int32_t word;

  bool any(std::int32_t bits) const { return (word & bits) != 0; }
  bool all(std::int32_t bits) const { return (word & bits) == bits; }
  bool several(std::int32_t bits) const { return std::popcount(static_cast<std::uint32_t>(word & bits)) > 1; }
};

// The trace tells the checks apart by their place.
int line(std::source_location place = std::source_location::current()) {
  // The default argument is evaluated where line() is called, so this gives the caller's line. A
  // helper that called it for others would give its own.
  return static_cast<int>(place.line());
}

// ---- The options by themselves ----

bool contradictInBrowsing(Options options, Reader reader) {
  if (options.any(browseOptions) ? options.any(KXGMO_MSG_UNDER_CURSOR | syncpointOptions)
                                 : options.any(KXGMO_LOCK | markOptions | unmarkOptions))
    return true;
  // A consumer may begin with the first message and go on with the next ones.
  constexpr std::int32_t firstAndNext = KXGMO_BROWSE_FIRST | KXGMO_BROWSE_NEXT;
  // Exactly KXGMO_BROWSE_FIRST with KXGMO_BROWSE_NEXT passes for a consumer, as long as it marks
  // nothing. For a single get the same two bits count as several and are refused.
  const bool goesOn = reader == Reader::consumer && (options.word & browseOptions) == firstAndNext;
  return goesOn ? options.any(markOptions) : options.several(browseOptions);
}

bool contradictInMarking(Options options, std::uint32_t openOptions) {
  const bool cooperates = (openOptions & KXOO_BROWSE_COOPERATIVE) != 0;
  // True means a contradiction. Marking and unmarking exclude each other only within the same
  // scope, so marking for the handle while unmarking for the cooperating browsers passes here.
  return (options.any(markingOptions) && options.any(KXGMO_LOCK | groupOptions)) ||
         (options.any(KXGMO_MARK_BROWSE_COOP | KXGMO_UNMARK_BROWSE_COOP) && !cooperates) ||
         (options.any(unmarkOptions) && options.any(KXGMO_UNMARKED_BROWSE_MSG)) ||
         options.all(KXGMO_UNMARK_BROWSE_HANDLE | KXGMO_MARK_BROWSE_HANDLE) ||
         options.all(KXGMO_UNMARK_BROWSE_COOP | KXGMO_MARK_BROWSE_COOP);
}

bool contradict(Options options, std::uint32_t openOptions, Reader reader) {
  // At most one of the three syncpoint options may be given, and KXGMO_UNLOCK bears no company but
  // KXGMO_NO_SYNCPOINT.
  return options.several(syncpointOptions | KXGMO_NO_SYNCPOINT) ||
         options.all(KXGMO_SYNCPOINT_IF_PERSISTENT | KXGMO_COMPLETE_MSG) ||
         (options.any(KXGMO_UNLOCK) && options.any(~(KXGMO_UNLOCK | KXGMO_NO_SYNCPOINT))) ||
         contradictInBrowsing(options, reader) || contradictInMarking(options, openOptions);
}

// The first check that fails decides which reason the application gets, so moving one changes the
// answer for options that are wrong in more than one way.
std::int32_t rpqValidateGmo(const KXGMO& gmo, std::uint32_t openOptions, Reader reader,
                            std::int32_t mdVersion) {
  if (std::memcmp(gmo.StrucId, KXGMO_STRUC_ID, sizeof gmo.StrucId) != 0 ||
      nativeLength<KXGMO>(gmo.Version) == 0)
    return KXRC_GET_OPTIONS_INVALID;
  const Options options{gmo.Options};
  const Options match{gmo.Version >= 2 ? gmo.MatchOptions : KXMO_NONE};
  if (options.any(~knownOptions)) return KXRC_OPTIONS_INVALID;
  if (match.any(~knownMatchOptions)) return KXRC_MATCH_OPTIONS_INVALID;
  if (match.any(KXMO_MSG_TOKEN) && gmo.Version == 2) return KXRC_GET_OPTIONS_VERSION_INVALID;
  if (contradict(options, openOptions, reader)) return KXRC_OPTIONS_INVALID;
  if (options.any(KXGMO_LOGICAL_ORDER) && gmo.Version == 1) return KXRC_GET_OPTIONS_VERSION_INVALID;
  if (options.any(KXGMO_LOGICAL_ORDER) && mdVersion == 1) return KXRC_MESSAGE_DESCRIPTOR_VERSION_INVALID;
  if (options.any(KXGMO_WAIT | KXGMO_UNLOCK) && match.any(KXMO_MSG_TOKEN))
    return KXRC_TOKEN_MATCH_NOT_ALLOWED;
  if (options.several(propertyOptions)) return KXRC_OPTIONS_INVALID;
  if (options.any(KXGMO_PROPERTIES_IN_HANDLE) && gmo.Version < 4) return KXRC_GET_OPTIONS_VERSION_INVALID;
  if (gmo.WaitInterval < KX_UNLIMITED) return KXRC_WAIT_INTERVAL_INVALID;
  if (gmo.Version >= 4 && gmo.MsgHandle == KXHMSG_UNUSABLE &&
      !options.any(propertyOptions & ~KXGMO_PROPERTIES_IN_HANDLE))
    return KXRC_MESSAGE_HANDLE_INVALID;
  return KXRC_NONE;
}

// ---- The options against the queue ----

bool isReconnectable(const RKXC& connection) {
  return (connection.ReconnectStatus & reconnectPossible) != 0;
}

std::int32_t checkObject(const Work* work, const ProxyQueue& queue, Options options) {
  constexpr std::uint32_t input = KXOO_INPUT_AS_Q_DEF | KXOO_INPUT_SHARED | KXOO_INPUT_EXCLUSIVE;
  if (options.any(KXGMO_LOGICAL_ORDER) && isReconnectable(*queue.pConn)) {
    traceQueue(work, "Line %d: Invalid get message options(%d)", line(), options.word);
    return KXRC_OPTION_NOT_RECONNECTABLE;
  }
  if (options.any(browseOptions) && (queue.OpenOptions & KXOO_BROWSE) == 0) {
    traceQueue(work, "Line %d: Not open for browse(%d)", line(), queue.OpenOptions);
    return KXRC_NOT_OPEN_FOR_BROWSE;
  }
  if (!options.any(browseOptions) && (queue.OpenOptions & input) == 0) {
    traceQueue(work, "Line %d: Not open for input(%d)", line(), queue.OpenOptions);
    return KXRC_NOT_OPEN_FOR_INPUT;
  }
  if (queue.Multicast && options.any(~multicastOptions)) {
    traceQueue(work, "Line %d: Options error(%d)", line(), options.word);
    return KXRC_OPTIONS_INVALID;
  }
  return KXRC_NONE;
}

bool canStream(const ProxyQueue& queue, Options options) {
  return hasStatus(queue, queueReadAheadEnabled) && !options.any(KXGMO_SYNCPOINT | cursorOptions);
}

// Such a consumer is given the first message again and again.
bool browsesOnce(Options options, Reader reader) {
  return reader == Reader::consumer && options.any(KXGMO_BROWSE_FIRST) &&
         !options.any(KXGMO_BROWSE_NEXT | markOptions | KXGMO_UNMARKED_BROWSE_MSG);
}

bool isSameCcsid(const Work* work, std::int32_t one, std::int32_t other) {
  if (one == other) return true;
  // KXCCSID_PROCESS stands for the client's own CCSID. If that is 1208, it equals 1208 but not
  // 819; without a session the process value is taken.
  const std::int32_t own = work->pSess != nullptr ? work->pSess->LocalCcsid : processCcsid();
  return (one == KXCCSID_PROCESS && other == own) || (one == own && other == KXCCSID_PROCESS);
}

// The messages that are on their way must be good for these options, too.
std::int32_t checkAgainstStream(const Work* work, const ProxyQueue& queue, const KXMD& md, const KXGMO& gmo) {
  // A queue that could no longer stream gets KXRC_OPTIONS_INVALID; a mere difference from the
  // recorded options falls through to KXRC_GET_OPTIONS_CHANGED. Of the message handle only its
  // presence counts: one handle may replace another, but a get with a handle cannot follow one
  // without.
  const Options options{gmo.Options};
  if (!canStream(queue, options)) {
    traceQueue(work, "Line %d: Can no longer stream. Proxy queue status (%d) Get message options(%d)", line(),
               queue.Status, options.word);
    return KXRC_OPTIONS_INVALID;
  }
  if (options.any(browseOptions) != hasStatus(queue, queueBrowseMode)) {
    traceQueue(work, "Line %d: Option error. Proxy queue status(%d) Get message options(%d)", line(),
               queue.Status, options.word);
  } else if ((options.word & fixedOptions) != queue.ImmutableGmoOpts) {
    traceQueue(work, "Line %d: Option error. Proxy queue Immutable options(%d) Get message options(%d)",
               line(), queue.ImmutableGmoOpts, options.word);
  } else if (options.any(KXGMO_CONVERT) &&
             (md.Encoding != queue.Encoding || !isSameCcsid(work, md.CodedCharSetId, queue.CodedCharSetId))) {
    traceQueue(
        work,
        "Line %d: Conversion options changed. Proxy queue encoding(%d) Proxy Queue CCSID(%d), MD CCSID(%d)",
        line(), queue.Encoding, queue.CodedCharSetId, md.CodedCharSetId);
  } else if (gmo.Version >= 4 &&
             (messageHandleOf(gmo) == KXHMSG_NONE) != (queue.GetMsgHandle == KXHMSG_NONE)) {
    traceQueue(work, "Line %d: Msg Handle has changed. Proxy queue hdl(%ld) Get message hdl(%ld)", line(),
               queue.GetMsgHandle, gmo.MsgHandle);
  } else {
    return KXRC_NONE;
  }
  return KXRC_GET_OPTIONS_CHANGED;
}

std::int32_t rpqSetGetMsgHandle(ProxyQueue* queue, Reader reader, const KXGMO& gmo) {
  const KXHMSG handle = messageHandleOf(gmo);
  if (reader == Reader::consumer && handle != queue->ConsumerMsgHandle) {
    if (handle != KXHMSG_NONE) {
      std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
      // The new handle is acquired and counted before the old one is released, so a failure leaves
      // the consumer with what it had. held is gone again before releaseConsumerHandle acquires
      // the old handle.
      const auto held = zstAcquireMessageHandle(handle, &queue->pConn->MessageHandles, &compCode, &reason);
      if (!held) return reason;
      ++held->Consumers;
    }
    releaseConsumerHandle(queue);
    queue->ConsumerMsgHandle = handle;
  }
  queue->GetMsgHandle = handle;
  return KXRC_NONE;
}

void recordModeAndTarget(ProxyQueue* queue, Options options, const KXMD& md) {
  setStatus(queue, queueBrowseMode, options.any(browseOptions));
  setStatus(queue, queueConsumeMode, !options.any(browseOptions));
  // Compared before the new values overwrite the old ones. Without KXGMO_CONVERT a difference
  // counts only once the options are fixed, so a first use does not raise the mark by it.
  const bool differs = md.Encoding != queue->Encoding || md.CodedCharSetId != queue->CodedCharSetId;
  if (differs && (options.any(KXGMO_CONVERT) || hasStatus(*queue, queueOptionsFixed)))
    queue->Status |= queueSelectionChanged;
  queue->Encoding = md.Encoding;
  queue->CodedCharSetId = md.CodedCharSetId;
}

void recordFirstUse(const Work* work, ProxyQueue* queue, Options options) {
  const bool streams = canStream(*queue, options);
  setStatus(queue, queueStreaming, streams);
  queue->ImmutableGmoOpts = options.word & fixedOptions;
  traceQueue(work, "CanStream=%d,ImmutableGmoOpts=0x%.8x,Encoding=0x%x,CCSID=%d", streams,
             queue->ImmutableGmoOpts, queue->Encoding, queue->CodedCharSetId);
  if (hasStatus(*queue, queueReadAheadEnabled))
    queue->QueueStatus |= streams ? streamPossible : streamPrevented;
}

// Refused options leave the queue as it was.
std::int32_t takeOptions(Work* work, ProxyQueue* queue, Reader reader, const KXMD& md, const KXGMO& gmo) {
  const Options options{gmo.Options};
  const bool isFixed = hasStatus(*queue, queueOptionsFixed);
  const bool streams = isFixed && hasStatus(*queue, queueStreaming);
  if (const auto why = rpqValidateGmo(gmo, queue->OpenOptions, reader, md.Version)) return why;
  if (const auto why = checkObject(work, *queue, options)) return why;
  if (const auto why = streams ? checkAgainstStream(work, *queue, md, gmo) : KXRC_NONE) return why;
  // The last step that can fail. It comes after the plain checks because it already changes the
  // queue when it succeeds; what follows cannot be refused.
  if (const auto why = rpqSetGetMsgHandle(queue, reader, gmo)) return why;

  // Options that name neither browsing nor KXGMO_NO_SYNCPOINT count as transactional, so a word of
  // 0 does too.
  setStatus(queue, queueTransactionalGet, !options.any(browseOptions | KXGMO_NO_SYNCPOINT));
  // A streaming queue has passed checkAgainstStream, so its mode already agrees, and its recorded
  // target stays that of the messages under way.
  if (!streams) recordModeAndTarget(queue, options, md);
  if (!isFixed) recordFirstUse(work, queue, options);
  // recordFirstUse may just have set queueStreaming, so this has to come after it.
  if (browsesOnce(options, reader)) queue->Status &= ~queueStreaming;
  queue->GetMsgOptions = options.word;
  return KXRC_NONE;
}

// ---- The selection ----

template <std::size_t length>
bool isNull(const std::uint8_t (&value)[length]) {
  static constexpr std::uint8_t null[length]{};
  return std::memcmp(value, null, length) == 0;
}

std::int32_t matchOptionsOf(const KXMD& md, const KXGMO& gmo) {
  // Version 1 has no match options of its own; there a non-null MsgId or CorrelId asks for the
  // match. With only CorrelId filled in, the result is KXMO_CORREL_ID.
  if (gmo.Version >= 2) return gmo.MatchOptions;
  return (isNull(md.CorrelId) ? 0 : KXMO_CORREL_ID) | (isNull(md.MsgId) ? 0 : KXMO_MSG_ID);
}

// Records the values of a selection, and tells whether one of them is new.
struct SelectionRecorder {
  Options match;
  bool hasChanged = false;

  void number(std::int32_t* recorded, std::int32_t value) {
    hasChanged |= std::exchange(*recorded, value) != value;
  }

  template <std::size_t length>
  void identifier(std::int32_t option, SelectedIdentifier<length>* recorded,
                  const std::uint8_t (&value)[length]) {
    // IsSet needs both the option and a non-null value. Without the option the recorded value
    // stays as it was and is not taken for a change; number() on MatchOptions notices if the
    // option has come or gone.
    recorded->IsSet = match.any(option) && !isNull(value);
    if (!match.any(option) || std::memcmp(recorded->Value, value, length) == 0) return;
    std::memcpy(recorded->Value, value, length);
    hasChanged = true;
  }
};

bool recordSelection(const Work* work, ProxyQueue* queue, const KXMD& md, const KXGMO& gmo) {
  SelectionRecorder record{{matchOptionsOf(md, gmo)}};
  record.number(&queue->KXMDVersion, md.Version);
  record.number(&queue->MatchOptions, record.match.word);
  if ((gmo.Options & KXGMO_CONVERT) != 0) {
    // Compared before it is overwritten, and by meaning: going from KXCCSID_PROCESS to the same
    // CCSID as a number is no change.
    record.hasChanged |= !isSameCcsid(work, md.CodedCharSetId, queue->CodedCharSetId);
    queue->CodedCharSetId = md.CodedCharSetId;
    record.number(&queue->Encoding, md.Encoding);
  }
  record.identifier(KXMO_CORREL_ID, &queue->CurrentCorrelId, md.CorrelId);
  record.identifier(KXMO_MSG_ID, &queue->CurrentMsgId, md.MsgId);
  record.identifier(KXMO_MSG_TOKEN, &queue->CurrentMsgToken, gmo.MsgToken);
  if (md.Version < 2) {
    // A descriptor of version 1 has no GroupId, so a fresh empty identifier is recorded in its
    // place and the other fields of version 2 are left alone.
    record.identifier(KXMO_GROUP_ID, &queue->CurrentGroupId, SelectedIdentifier<24>{}.Value);
    return record.hasChanged;
  }
  record.identifier(KXMO_GROUP_ID, &queue->CurrentGroupId, md.GroupId);
  if (record.match.any(KXMO_MSG_SEQ_NUMBER)) record.number(&queue->MsgSeqNumber, md.MsgSeqNumber);
  if (record.match.any(KXMO_OFFSET)) record.number(&queue->Offset, md.Offset);
  return record.hasChanged;
}

std::uint16_t wayOfTaking(Options options) {
  // Each kind of browse is reduced to KXGMO_BROWSE_NEXT, which isBrowsed asks for when a message
  // arrives. Otherwise the syncpoint bits remain, and 0 says that none was given.
  if (options.any(browseOptions)) return KXGMO_BROWSE_NEXT;
  return static_cast<std::uint16_t>(options.word & (syncpointOptions | KXGMO_NO_SYNCPOINT));
}

}  // namespace

std::int32_t CheckGetMsgOptions(Work* work, ProxyQueue* queue, Reader reader, const KXMD& md,
                                const KXGMO& gmo) {
  const auto why = takeOptions(work, queue, reader, md, gmo);
  traceQueue(work, "ppq(%p): CheckGetMsgOptions Status(0x%x)", queue, queue->Status);
  return why;
}

std::int32_t CheckSelectionCriteria(Work* work, ProxyQueue* queue, const KXMD& md, const KXGMO& gmo,
                                    std::int32_t maxMsgLength) {
  const bool isFixed = hasStatus(*queue, queueOptionsFixed);
  if (md.Version != queue->KXMDVersion && isFixed && hasStatus(*queue, queueStreaming))
    return KXRC_MESSAGE_DESCRIPTOR_INVALID;
  if ((matchOptionsOf(md, gmo) & KXMO_MSG_TOKEN) != 0 && isReconnectable(*queue->pConn) &&
      (queue->pConn->ConnectOptions & KXCNO_RECONNECT_Q_MGR) == 0)
    return KXRC_NEEDS_SAME_QUEUE_MANAGER;

  // Its index is all that tells whether a message that comes was browsed, or taken under syncpoint.
  const std::uint16_t way = wayOfTaking(Options{gmo.Options});
  // recordSelection must stay the first operand, as it stores the new values even when nothing
  // else has changed; behind the || it could be left out.
  if (recordSelection(work, queue, md, gmo) ||
      (isFixed && wayOfTaking(queue, queue->SelectionIndex) != way)) {
    // If index 4 was for KXGMO_NO_SYNCPOINT and the get now asks for KXGMO_SYNCPOINT, index 5
    // begins. Messages that still arrive with 4 keep the way recorded for it and no longer go to
    // the waiting get. The search starts again at the oldest message, since one passed over before
    // may suit the new selection.
    ++queue->SelectionIndex;
    queue->Status |= queueSelectionChanged;
    queue->pQueueTop = queue->pQueueOldest;
    queue->BackLog = 0;
  }
  // Written after the index has moved on, so the entry of the previous selection is not
  // overwritten.
  wayOfTaking(queue, queue->SelectionIndex) = way;
  queue->Status |= queueOptionsFixed;
  queue->MaxMsgLength = maxMsgLength;
  traceQueue(work, "ppq(%p): CheckSelectionCriteria Status(0x%x)", queue, queue->Status);
  return KXRC_NONE;
}

std::int32_t restoreConsumerOptions(Work* work, ProxyQueue* queue) {
  // Nothing is to be done unless a get has put its options in place or the selection has moved on
  // since the consumer's was recorded.
  if (!hasStatus(*queue, queueGetOptionsSet) && queue->AsyncSelectionIndex == queue->SelectionIndex)
    return KXRC_NONE;
  const KXMD& md = queue->ConsumerMd;
  const KXGMO& gmo = queue->ConsumerGmo;
  if (const auto why = CheckGetMsgOptions(work, queue, Reader::consumer, md, gmo)) return why;
  if (const auto why = CheckSelectionCriteria(work, queue, md, gmo, queue->ConsumerCbd.MaxMsgLength))
    return why;
  queue->AsyncSelectionIndex = queue->SelectionIndex;
  // A refusal returns before this line and leaves the mark as it was, so the next call tries
  // again.
  queue->Status = (queue->Status & ~queueGetOptionsSet) | queueRequestNeeded;
  return KXRC_NONE;
}

void releaseConsumerHandle(ProxyQueue* queue) {
  // The exchange forgets the handle first, so a second call does not lower the count twice. A
  // handle that can no longer be acquired is passed over.
  const KXHMSG handle = std::exchange(queue->ConsumerMsgHandle, KXHMSG_NONE);
  if (handle == KXHMSG_NONE) return;
  std::int32_t compCode, reason;
  const auto held = zstAcquireMessageHandle(handle, &queue->pConn->MessageHandles, &compCode, &reason);
  if (held) --held->Consumers;
}

}  // namespace kx
