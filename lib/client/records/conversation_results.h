// Failures of conversations and their transports.
#pragma once

#include "platform/channel/channel_error_block.h"

namespace kx {

// Names the result codes with which conversations and their transports report failures, as
// compile-time constants without any shared state. The mutex and event wrappers show how they are
// used: the code of the failing platform call goes into the error block as a number, while one of
// these constants tells the kind of failure.
constexpr ResultCode hostUnreachable = resultCode(0x20009201);
constexpr ResultCode hostNotAvailable = resultCode(0x20009202);
constexpr ResultCode addressNotValid = resultCode(0x20009203);
constexpr ResultCode securityRefused = resultCode(0x20009204);
constexpr ResultCode sendFailed = resultCode(0x20009206);
constexpr ResultCode badDataReceived = resultCode(0x20009207);
constexpr ResultCode receiveFailed = resultCode(0x20009208);
constexpr ResultCode connectionClosed = resultCode(0x20009209);
constexpr ResultCode cpicListenerFailed = resultCode(0x20009210);
constexpr ResultCode socketNotAvailable = resultCode(0x20009212);
// Another name for conversationBroken, so no comparison can tell the two apart, and a switch
// cannot have a case for each.
constexpr ResultCode communicationsFailed = conversationBroken;
constexpr ResultCode transportUnknown = resultCode(0x20009214);
constexpr ResultCode adapterNotPrepared = resultCode(0x20009215);
constexpr ResultCode listenerNotStarted = resultCode(0x20009217);
constexpr ResultCode listenerAddressNotUsable = resultCode(0x20009218);
constexpr ResultCode acceptFailed = resultCode(0x20009219);
constexpr ResultCode softwareNotLoaded = resultCode(0x20009220);
constexpr ResultCode localNameMissing = resultCode(0x20009227);
constexpr ResultCode partnerNameUnknown = resultCode(0x20009231);
constexpr ResultCode tpNameMissing = resultCode(0x20009232);
constexpr ResultCode threadNotStarted = resultCode(0x20009233);
constexpr ResultCode localAddressUnknown = resultCode(0x20009235);
constexpr ResultCode cpicNotPrepared = resultCode(0x20009237);
constexpr ResultCode cpicSystemError = resultCode(0x20009238);
constexpr ResultCode noFreeSockets = resultCode(0x20009242);
constexpr ResultCode localPortsInUse = resultCode(0x20009248);
constexpr ResultCode listenerRunsAlready = resultCode(0x20009255);
constexpr ResultCode dataWaitTimedOut = resultCode(0x20009259);
constexpr ResultCode conversationRefused = resultCode(0x20009270);
// Not only for receiving: takeSendersMutex reports it when the wait for a send or key reset mutex
// runs out of time.
constexpr ResultCode receiveTimedOut = resultCode(0x20009271);
// Covers failed requests and failed releases alike; the call's name in the error block tells which
// it was. A sender's timed-out request gives receiveTimedOut instead.
constexpr ResultCode mutexFailed = resultCode(0x20009272);
// Comes from resetEvent and waitForEvent. A wait that merely times out does not lead here, since
// waitForEvent returns 0 for it.
constexpr ResultCode eventFailed = resultCode(0x20009273);
constexpr ResultCode stateNotAllowed = resultCode(0x20009504);
constexpr ResultCode softwareNotStarted = resultCode(0x20009546);
constexpr ResultCode operationNotSupported = resultCode(0x20009553);
constexpr ResultCode cipherSpecNotUsable = resultCode(0x20009635);
constexpr ResultCode hostWithoutName = resultCode(0x20009778);
// Starts with 0x1 where most codes here start with 0x2, so the first digit matters when values are
// compared or copied.
constexpr ResultCode slowNameLookup = resultCode(0x10009788);
constexpr ResultCode addressFamiliesDiffer = resultCode(0x20009914);
constexpr ResultCode addressFamilyMissing = resultCode(0x20009915);
constexpr ResultCode internalError = resultCode(0x20809700);
constexpr ResultCode wouldBlock = resultCode(0x0080928A);  // only for the TLS layer

}  // namespace kx
