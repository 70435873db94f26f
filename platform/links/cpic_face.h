// The CPI-C calls over local links. A conversation is half-duplex, and one thread at a time uses it.
//
// An identifier has cpicIdLength bytes. Each call leaves its return code in its last argument.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

constexpr std::size_t cpicIdLength = 8;
constexpr std::size_t symbolicDestinationLength = 8;

enum CpicReturnCode : std::int32_t {
  CM_OK = 0,
  CM_ALLOCATE_FAILURE_NO_RETRY = 1,
  CM_ALLOCATE_FAILURE_RETRY = 2,
  CM_CONVERSATION_TYPE_MISMATCH = 3,
  CM_SECURITY_NOT_VALID = 6,
  CM_TPN_NOT_RECOGNIZED = 9,
  CM_TP_NOT_AVAILABLE_NO_RETRY = 10,
  CM_TP_NOT_AVAILABLE_RETRY = 11,
  CM_DEALLOCATED_ABEND = 17,
  CM_DEALLOCATED_NORMAL = 18,
  CM_PARAMETER_ERROR = 19,
  CM_PRODUCT_SPECIFIC_ERROR = 20,  // errno tells more
  CM_PROGRAM_ERROR_NO_TRUNC = 21,
  CM_PROGRAM_ERROR_PURGING = 22,
  CM_PROGRAM_ERROR_TRUNC = 23,
  CM_PROGRAM_PARAMETER_CHECK = 24,
  CM_PROGRAM_STATE_CHECK = 25,
  CM_RESOURCE_FAILURE_RETRY = 27,
  CM_OPERATION_INCOMPLETE = 35,
};

constexpr std::int32_t CM_NO_DATA_RECEIVED = 0;
constexpr std::int32_t CM_COMPLETE_DATA_RECEIVED = 2;
constexpr std::int32_t CM_INCOMPLETE_DATA_RECEIVED = 3;

constexpr std::int32_t CM_NO_STATUS_RECEIVED = 0;
constexpr std::int32_t CM_SEND_RECEIVED = 1;

constexpr std::int32_t CM_DEALLOCATE_FLUSH = 1;
constexpr std::int32_t CM_DEALLOCATE_ABEND = 3;

constexpr std::int32_t XC_SECURITY_NONE = 0;
constexpr std::int32_t XC_SECURITY_PROGRAM = 2;

namespace cpic {

int WinCPICStartup(std::uint16_t version, void* data);

// ---- The calling side ----

// A destination of blanks leaves partner, mode and TP name to the calls that follow.
void cminit(char* id, const char* symbolicDestination, std::int32_t* code);
void cmspln(const char* id, const char* partnerLu, const std::int32_t* length, std::int32_t* code);
void cmsmn(const char* id, const char* mode, const std::int32_t* length, std::int32_t* code);
void cmstpn(const char* id, const char* tpName, const std::int32_t* length, std::int32_t* code);
void xcscst(const char* id, const std::int32_t* securityType, std::int32_t* code);
void xcscsu(const char* id, const char* user, const std::int32_t* length, std::int32_t* code);
void xcscsp(const char* id, const char* password, const std::int32_t* length, std::int32_t* code);
void cmallc(const char* id, std::int32_t* code);

// ---- The accepting side ----

void cmsltp(const char* tpName, const std::int32_t* length, std::int32_t* code);
// Waits for a caller of the name that was specified last. It checks neither user nor password.
void cmaccp(char* id, std::int32_t* code);
// No call here is ever incomplete, so there is nothing to wait for.
void cmwait(char* id, std::int32_t* conversationCode, std::int32_t* code);

// ---- Both ----

void cmepln(const char* id, char* partnerLu, std::int32_t* length, std::int32_t* code);
void cmsend(const char* id, const char* data, const std::int32_t* length, std::int32_t* requestToSend,
            std::int32_t* code);
// Passes the turn first, if this end has it. The turn comes back as a status, without data.
void cmrcv(const char* id, char* buffer, const std::int32_t* room, std::int32_t* dataReceived,
           std::int32_t* length, std::int32_t* status, std::int32_t* requestToSend, std::int32_t* code);
void cmflus(const char* id, std::int32_t* code);
void cmsdt(const char* id, const std::int32_t* deallocateType, std::int32_t* code);
void cmdeal(const char* id, std::int32_t* code);

}  // namespace cpic
}  // namespace kx
