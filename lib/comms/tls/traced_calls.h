// The calls into the toolkit. Each traces what goes in and what comes back, never a password, and answers the
// toolkit's code.
#pragma once

#include <cstdint>

#include "platform/common/result_codes.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

struct CONV;
struct Work;

// From the open of an environment and the calls for the trace, while no toolkit is loaded.
constexpr std::int32_t toolkitNotUsable = resultCode(0xBADC0FFE);

struct TracedCalls {
  char EyeCatcher[4];  // "CHTV" while the toolkit is loaded, "CHTX" afterwards
  std::int32_t (*EnvironmentOpen)(Work*, htv::Handle*);
  std::int32_t (*AttributeSetBuffer)(Work*, htv::Handle, std::int32_t, const char*, std::int32_t length);
  std::int32_t (*AttributeGetBuffer)(Work*, htv::Handle, std::int32_t, const char**, std::int32_t* length);
  std::int32_t (*AttributeGetNumericValue)(Work*, htv::Handle, std::int32_t, std::int32_t*);
  std::int32_t (*AttributeSetNumericValue)(Work*, htv::Handle, std::int32_t, std::int32_t);
  std::int32_t (*AttributeSetEnum)(Work*, htv::Handle, std::int32_t, std::int32_t);
  std::int32_t (*AttributeGetEnum)(Work*, htv::Handle, std::int32_t, std::int32_t*);
  std::int32_t (*GetCertByLabel)(Work*, htv::Handle, const char*, const htv::CertificateElement**,
                                 std::int32_t* count);
  std::int32_t (*EnvironmentInit)(Work*, htv::Handle);
  std::int32_t (*SecureSocOpen)(Work*, htv::Handle environment, htv::Handle*);
  std::int32_t (*AttributeSetCallback)(Work*, htv::Handle, std::int32_t, const void*);
  std::int32_t (*SecureSocInit)(Work*, htv::Handle);
  std::int32_t (*AttributeGetCertInfo)(Work*, htv::Handle, std::int32_t, const htv::CertificateElement**,
                                       std::int32_t* count);
  // The data begin with a segment's header.
  std::int32_t (*SecureSocWrite)(Work*, CONV*, const char*, std::int32_t length, std::int32_t* written);
  // So does the buffer, behind whose `held` bytes it reads. Counts them towards the next key reset.
  std::int32_t (*SecureSocRead)(Work*, CONV*, char* buffer, std::int32_t held, std::int32_t size,
                                std::int32_t* received);
  std::int32_t (*SecureSocClose)(Work*, htv::Handle*);
  std::int32_t (*StartTrace)(Work*, const char* file, std::uint32_t options, std::uint32_t components,
                             std::uint32_t events, std::int32_t fileSize, std::int32_t fileCount);
  std::int32_t (*StopTrace)(Work*);
  std::int32_t (*EnvironmentClose)(Work*, htv::Handle*);
  std::int32_t (*SecureSocMisc)(Work*, htv::Handle, std::int32_t);
  std::int32_t (*EnvironmentMisc)(Work*, htv::Handle*, std::int32_t);
  std::int32_t (*SecureSocPeek)(Work*, CONV*, char*, std::int32_t size, std::int32_t* received);
};

// Written only while no secure socket exists, so read without a lock.
extern constinit TracedCalls cciHtvFuncs;

// Leaves the eye-catcher as it is.
void fillTracedCalls();

}  // namespace kx
