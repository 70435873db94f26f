// The toolkit's four libraries, which are loaded with the first TLS conversation. Only the thread that sets
// the environment up or ends it calls this.
#pragma once

#include <cstdint>

#include "platform/common/host_services.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

struct Work;

struct ToolkitEntries {
  decltype(&::htv_start_trace_ext) htv_start_trace_ext;
  decltype(&::htv_stop_trace) htv_stop_trace;
  decltype(&::htv_environment_open) htv_environment_open;
  decltype(&::htv_environment_close) htv_environment_close;
  decltype(&::htv_environment_init) htv_environment_init;
  decltype(&::htv_secure_soc_open) htv_secure_soc_open;
  decltype(&::htv_secure_soc_init) htv_secure_soc_init;
  decltype(&::htv_secure_soc_close) htv_secure_soc_close;
  decltype(&::htv_secure_soc_read) htv_secure_soc_read;
  decltype(&::htv_secure_soc_write) htv_secure_soc_write;
  decltype(&::htv_secure_soc_misc) htv_secure_soc_misc;
  decltype(&::htv_attribute_set_buffer) htv_attribute_set_buffer;
  decltype(&::htv_attribute_get_buffer) htv_attribute_get_buffer;
  decltype(&::htv_attribute_set_numeric_value) htv_attribute_set_numeric_value;
  decltype(&::htv_attribute_get_numeric_value) htv_attribute_get_numeric_value;
  decltype(&::htv_attribute_set_enum) htv_attribute_set_enum;
  decltype(&::htv_attribute_get_enum) htv_attribute_get_enum;
  decltype(&::htv_attribute_get_cert_info) htv_attribute_get_cert_info;
  decltype(&::htv_attribute_set_callback) htv_attribute_set_callback;
  decltype(&::htv_get_cert_by_label) htv_get_cert_by_label;
  decltype(&::htv_environment_misc) htv_environment_misc;
  decltype(&::htv_secure_soc_peek) htv_secure_soc_peek;
  decltype(&::htv_strerror) htv_strerror;
};

// Bits of LoadedToolkit::Flags. The middle ones show in a dump how far the version check has got.
constexpr std::uint32_t toolkitUsable = 0x1;
constexpr std::uint32_t toolkitCheckOpens = 0x2;
constexpr std::uint32_t toolkitCheckAsks = 0x4;
constexpr std::uint32_t toolkitCheckCloses = 0x8;
constexpr std::uint32_t toolkitReused = 0x10;  // it was in the process already

struct LoadedToolkit {
  char Eye[4];  // "HTVF" from the start of a load, "HTVX" after the unload
  std::uint32_t Flags;
  std::int32_t TotalLoadCalls;
  std::int32_t LoadedCount;
  LibraryHandle hHTVitModule[4];
  LibraryHandle hReusedModule;  // keeps a reused toolkit in the process
  std::int64_t LoadTime;
  std::int64_t UnloadTime;
  char HTVitVersion[16];  // without a terminator when it fills the field
  char HTVitLocation[261];
  ToolkitEntries Entries;
};

extern constinit LoadedToolkit HTVFn;

bool toolkitIsUsable();
void noteToolkitVersion(const char* version);

// 0 also when it is loaded already. A failure is the work area's pending error.
std::int32_t cciHtvLoad(Work* work);
std::int32_t cciHtvUnload();

}  // namespace kx
