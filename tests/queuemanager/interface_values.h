/*
 * Names the numbers that clients send in their options and get back as results, so none may be
 * renumbered. The enums are unscoped so that their values combine and compare directly with the
 * plain integers of the requests.
 */
#pragma once

#include <cstdint>

#include "tests/queuemanager/fault.h"

// Options and reasons of the verbs, as far as this queue manager acts on them.
namespace standin {

enum OpenOption : std::int32_t {
  // Covers three bits, among them OpenInputExclusive. Testing with & is true if any of them is
  // set, so it doesn't tell shared from exclusive.
  OpenInputAnyWay = 0x7,  // as the queue says, shared or exclusive
  OpenInputExclusive = 0x4,
  OpenBrowse = 0x8,
  OpenOutput = 0x10,
  OpenInquire = 0x20,
  OpenSet = 0x40,
  OpenSaveContext = 0x80,
};

enum CloseOption : std::int32_t { CloseDelete = 0x1, CloseQuiesce = 0x20 };

enum PutOption : std::int32_t {
  PutSyncpoint = 0x2,
  PutNoSyncpoint = 0x4,
  PutNewMessageId = 0x40,
  PutNewCorrelationId = 0x80,
  PutPassIdentityContext = 0x100,
  PutPassAllContext = 0x200,
  PutSetIdentityContext = 0x400,
  PutSetAllContext = 0x800,
  PutNoContext = 0x4000,
  PutAsynchronous = 0x10000,
  PutRetain = 0x200000,
};

enum PutRecordField : std::int32_t {
  RecordMessageId = 0x1,
  RecordCorrelationId = 0x2,
  RecordGroupId = 0x4,
  RecordFeedback = 0x8,
  RecordAccountingToken = 0x10,
};

// Bits to be combined. Neither GetSyncpoint nor GetNoSyncpoint need be set, so code must not take
// the absence of one for the other.
enum GetOption : std::int32_t {
  GetWait = 0x1,
  GetSyncpoint = 0x2,
  GetNoSyncpoint = 0x4,
  GetBrowseFirst = 0x10,
  GetBrowseNext = 0x20,
  GetAcceptTruncated = 0x40,
  GetUnderCursor = 0x100,
  GetBrowseUnderCursor = 0x800,
  GetSyncpointIfPersistent = 0x1000,
  GetFailIfQuiescing = 0x2000,
  // 0x830. GetUnderCursor is left out because it removes the message, while these three leave it
  // in the queue.
  GetAnyBrowse = GetBrowseFirst | GetBrowseNext | GetBrowseUnderCursor,
};

// What a get compares. Identifiers of zeros are ignored even when their bit is set.
enum MatchOption : std::int32_t {
  MatchMessageId = 0x1,
  MatchCorrelationId = 0x2,
  MatchGroupId = 0x4,
  MatchSequenceNumber = 0x8,
  MatchOffset = 0x10,
  MatchToken = 0x20,
};

enum SubscribeOption : std::int32_t {
  SubscribeAlter = 0x1,
  SubscribeCreate = 0x2,
  SubscribeResume = 0x4,
  SubscribeDurable = 0x8,
  SubscribeManaged = 0x20,
  SubscribeKeepEmptyCorrelationId = 0x400000,
};

// Plain values, not bits: 5 shares a bit with 1, so compare them with ==.
enum ObjectType : std::int32_t {
  ObjectQueue = 1,
  ObjectNamelist = 2,
  ObjectQueueManager = 5,
  ObjectTopic = 8
};

// The first number is the completion code: 0 done, 1 warning, 2 failure. A get throws or ends its
// wait on 2, but sends the message along with a warning.
constexpr Result Done{0, 0};
constexpr Result warning(std::int32_t reason) {
  return {1, reason};
}
constexpr Result failure(std::int32_t reason) {
  return {2, reason};
}

// The second number of a result. The two truncation reasons differ in effect: after 2079 a get has
// gone through, after 2080 the message is still in the queue.
enum Reason : std::int32_t {
  ReasonCharacterLength = 2006,
  ReasonGetsInhibited = 2016,
  ReasonObjectHandle = 2019,
  ReasonIntegerCount = 2021,
  ReasonTooFewIntegers = 2022,
  ReasonMessageDescriptor = 2026,
  ReasonNoMessage = 2033,
  ReasonNoMessageUnderCursor = 2034,
  ReasonNotAuthorised = 2035,
  ReasonNotOpenForBrowse = 2036,
  ReasonNotOpenForInput = 2037,
  ReasonNotOpenForInquire = 2038,
  ReasonNotOpenForOutput = 2039,
  ReasonNotOpenForSet = 2040,
  ReasonObjectInUse = 2042,
  ReasonObjectDescriptor = 2044,
  ReasonOptions = 2046,
  ReasonSelector = 2067,
  ReasonTruncated = 2079,
  ReasonTruncatedNotAccepted = 2080,
  ReasonUnknownObject = 2085,
  ReasonUnknownQueueManager = 2087,
  ReasonContextHandle = 2097,
  ReasonObjectExists = 2100,
  ReasonSeeRecords = 2136,
  ReasonQuiescing = 2161,
  ReasonPutOptions = 2173,
  ReasonGetOptions = 2186,
  ReasonNotSupported = 2298,
  ReasonGetsAllowed = 2494,
};

}  // namespace standin
