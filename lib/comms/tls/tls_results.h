// Failures and warnings that the TLS layer finds itself. Those of the toolkit are in tls_reports.cpp.
#pragma once

#include "lib/client/records/conversation_results.h"

namespace kx {

// Named result codes, with which the TLS layer tells one cause from another in its reports and
// return values.
constexpr ResultCode suiteBNotMet = resultCode(0x20009282);
constexpr ResultCode cipherSpecLimitReached = resultCode(0x20009288);
constexpr ResultCode tlsStillInUse = resultCode(0x20009514);
// The loader reports this with the toolkit's own status as the number, and the channel and the
// name of the call as texts.
constexpr ResultCode toolkitCallFailed = resultCode(0x20009620);
constexpr ResultCode toolkitTraceFailed = resultCode(0x10009621);
constexpr ResultCode tlsSetUpUnderWay = resultCode(0x20009626);
constexpr ResultCode cryptoHardwareNotValid = resultCode(0x20009629);
constexpr ResultCode cipherSpecDiffers = resultCode(0x20009631);
constexpr ResultCode noCertificatePresented = resultCode(0x20009637);
constexpr ResultCode certificateMissing = resultCode(0x20809632);  // returned where that one is reported
constexpr ResultCode labelNotFound = resultCode(0x20009645);
constexpr ResultCode toolkitTraceDirectoryUnknown = resultCode(0x10009653);
constexpr ResultCode otherLabelNeeded = resultCode(0x20009673);
constexpr ResultCode cipherSpecTooWeak = resultCode(0x20009674);
// Covers a version that differs in release, is too old or cannot be read, and also a version check
// that ends in an exception. The report carries the toolkit's name, the version found and the
// least one accepted.
constexpr ResultCode toolkitVersionRefused = resultCode(0x20009707);
constexpr ResultCode noTlsEnvironment = resultCode(0x20009714);
constexpr ResultCode revocationUnknown = resultCode(0x20009716);
constexpr ResultCode revocationUnknownWarning = resultCode(0x10009717);
constexpr ResultCode fipsNotMet = resultCode(0x20009719);

// Answers of cciSslCheckUnknownRevocation.
constexpr ResultCode unknownStatusIsGenuine = resultCode(0x00809283);
constexpr ResultCode unknownStatusNotTold = resultCode(0x10809284);

}  // namespace kx
