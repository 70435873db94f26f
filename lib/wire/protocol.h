// What both ends of a conversation agree on: headers, segment types and their marks.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

// Transmission segment header ("TSH "). A shared socket's "TSHM" header has 8 bytes more after the length.
constexpr std::size_t tshLength = 28;
constexpr std::size_t tshmLength = 36;
constexpr std::size_t apiHeaderLength = 16;
constexpr std::size_t verbHeaderLength = tshLength + apiHeaderLength;

constexpr std::size_t tshSegmentLength = 4;  // always big-endian
constexpr std::size_t tshByteOrder = 8;
constexpr std::size_t tshSegmentType = 9;
constexpr std::size_t tshFlags1 = 10;
constexpr std::size_t tshFlags2 = 11;
constexpr std::size_t tshUnitOfWork = 12;
constexpr std::size_t tshEncoding = 20;
constexpr std::size_t tshCcsid = 24;

constexpr std::size_t apiCallLength = 28;  // always big-endian
constexpr std::size_t apiCompCode = 32;
constexpr std::size_t apiReason = 36;
constexpr std::size_t apiObjectHandle = 40;

constexpr std::uint8_t byteOrderBigEndian = 1;
constexpr std::uint8_t byteOrderLittleEndian = 2;
constexpr std::int32_t nativeEncoding = 546;

// First flag byte.
constexpr std::uint8_t flowAnswerExpected = 0x01;
constexpr std::uint8_t flowError = 0x02;
constexpr std::uint8_t flowClose = 0x08;
constexpr std::uint8_t flowFirst = 0x10;
constexpr std::uint8_t flowLast = 0x20;
constexpr std::uint8_t flowKeyResetDone = 0x40;
constexpr std::uint8_t flowSingle = flowFirst | flowLast;

// Second flag byte.
constexpr std::uint8_t flowHeaderCompressed = 0x01;
constexpr std::uint8_t flowDataCompressed = 0x02;
constexpr std::uint8_t flowCompressionHeader = 0x04;  // precedes the header data of a first segment
constexpr std::uint8_t flowCompressed = flowHeaderCompressed | flowDataCompressed | flowCompressionHeader;

enum SegmentType : std::uint8_t {
  segmentInitial = 1,
  segmentResync = 2,
  segmentReset = 3,
  segmentMessage = 4,
  segmentStatus = 5,
  segmentSecurity = 6,
  segmentPing = 7,
  segmentUserId = 8,
  segmentHeartbeat = 9,
  segmentConnectionAuthentication = 10,
  segmentRenegotiate = 11,
  segmentSocketAction = 12,
  segmentAsyncMessage = 13,
  segmentRequestMessages = 14,
  segmentNotify = 15,
  segmentMulticastStatus = 16,

  requestConnect = 0x81,
  requestDisconnect = 0x82,
  requestOpen = 0x83,
  requestClose = 0x84,
  requestGet = 0x85,
  requestPut = 0x86,
  requestPut1 = 0x87,
  requestSet = 0x88,
  requestInquire = 0x89,
  requestCommit = 0x8A,
  requestBackout = 0x8B,
  requestSpi = 0x8C,
  requestStatus = 0x8D,
  requestSubscribe = 0x8E,
  requestSubscriptionRequest = 0x8F,

  requestXaStart = 0xA1,
  requestXaEnd = 0xA2,
  requestXaOpen = 0xA3,
  requestXaClose = 0xA4,
  requestXaPrepare = 0xA5,
  requestXaCommit = 0xA6,
  requestXaRollback = 0xA7,
  requestXaForget = 0xA8,
  requestXaRecover = 0xA9,
  requestXaComplete = 0xAA,
};

constexpr std::uint8_t replyTo(std::uint8_t request) {
  return static_cast<std::uint8_t>(request + 0x10);
}

constexpr std::uint8_t lowestProtocolLevel = 2;
constexpr std::uint8_t proposedProtocolLevel = 13;

// What each protocol level brings. A session keeps to the lower level of its two ends.
enum : std::uint8_t {
  levelOfFastMessages = 3,
  levelOfLaterVersions = 3,  // of the structures that verbs send, and the options of a connect

  levelOfDisconnect = 4,
  levelOfHeartbeats = 4,

  levelOfLongUserIds = 5,

  levelOfResolvedNames = 6,  // in an object descriptor

  levelOfAuthentication = 8,
  levelOfCompression = 8,
  levelOfConnectionIds = 8,
  levelOfKeyResets = 8,  // that partners count

  levelOfAsynchronousPuts = 9,
  levelOfCallbacks = 9,
  levelOfOpenParameters = 9,
  levelOfPropertyParts = 9,
  levelOfReadAhead = 9,
  levelOfReversedHeartbeats = 9,  // and no other
  levelOfSharing = 9,             // of sockets
  levelOfSubscriptions = 9,       // and of KXSTAT

  levelOfAcknowledgedEnds = 10,
  levelOfReconnection = 10,

  levelOfMulticast = 11,
  levelOfNewerOption = 11,  // of a connect
  levelOfResolvedStrings = 11,

  levelOfCapabilities = 12,  // that a queue manager names at the connect
  levelOfReturnedNames = 12,

  levelOfDirectGets = 13,
  levelOfPasswordProtection = 13,
};

constexpr std::int32_t largestMessageLength = 104857600;

// Capability flags that the initial data agree, as far as the client looks at them.
constexpr std::uint8_t capability1SplitMessages = 0x04;  // messages may be longer than a segment
constexpr std::uint8_t capability1PartnerWaits = 0x40;
constexpr std::uint8_t capability1Application = 0x80;
constexpr std::uint8_t capability2FastMessages = 0x02;
constexpr std::uint8_t capability2ServiceProvider = 0x40;
constexpr std::uint8_t capability3Sharing = 0x02;
constexpr std::uint8_t capability3DirectGet = 0x08;

}  // namespace kx
