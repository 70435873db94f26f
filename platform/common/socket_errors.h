// Socket errors in the 10000 numbering that the transports test, report and put into messages.
#pragma once

#include <cstdint>

namespace kx {

constexpr std::int32_t socketInterrupted = 10004;
constexpr std::int32_t socketAccessDenied = 10013;
constexpr std::int32_t socketInvalidArgument = 10022;
constexpr std::int32_t socketTooManyOpen = 10024;
constexpr std::int32_t socketWouldBlock = 10035;
constexpr std::int32_t socketInProgress = 10036;
constexpr std::int32_t socketAlready = 10037;
constexpr std::int32_t socketNotASocket = 10038;
constexpr std::int32_t socketMessageTooLong = 10040;
constexpr std::int32_t socketNoProtocolOption = 10042;
constexpr std::int32_t socketProtocolUnsupported = 10043;
constexpr std::int32_t socketOperationUnsupported = 10045;
constexpr std::int32_t socketFamilyUnsupported = 10047;
constexpr std::int32_t socketAddressInUse = 10048;
constexpr std::int32_t socketAddressNotAvailable = 10049;
constexpr std::int32_t socketNetworkDown = 10050;
constexpr std::int32_t socketNetworkUnreachable = 10051;
constexpr std::int32_t socketNetworkReset = 10052;
constexpr std::int32_t socketConnectionAborted = 10053;
constexpr std::int32_t socketConnectionReset = 10054;
constexpr std::int32_t socketNoBuffers = 10055;
constexpr std::int32_t socketIsConnected = 10056;
constexpr std::int32_t socketNotConnected = 10057;
constexpr std::int32_t socketShutDown = 10058;
constexpr std::int32_t socketTimedOut = 10060;
constexpr std::int32_t socketConnectionRefused = 10061;
constexpr std::int32_t socketHostDown = 10064;
constexpr std::int32_t socketHostUnreachable = 10065;
constexpr std::int32_t socketHostNotFound = 11001;  // from here on by the resolver
constexpr std::int32_t socketTryAgain = 11002;
constexpr std::int32_t socketNoRecovery = 11003;
constexpr std::int32_t socketNoAddress = 11004;

// The number for an errno value; 10022 for one that has none of its own.
std::int32_t socketErrorFromSystem(int systemError);
// The same for what getaddrinfo answers.
std::int32_t socketErrorFromResolver(int resolverError);
// What the system calls the error: "Connection refused". Null for any other number.
const char* socketErrorWords(std::int32_t number);

}  // namespace kx
