// Checks of the parameters of the verbs for message handles and properties. Completion code 2 refuses the
// call.
//
// A property name comes out in UTF-8; a text without a character set of its own is in that of the process.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string>

namespace kx {

void zstKXCRTMH_CheckParms(const KXCMHO* options, const KXHMSG* handle, std::int32_t* compCode,
                           std::int32_t* reason);
void zstKXDLTMH_CheckParms(const KXHMSG* handle, const KXDMHO* options, std::int32_t* compCode,
                           std::int32_t* reason);
void zstKXSETMP_CheckParms(const KXSMPO* options, const KXCHARV* name, std::string* normalisedName,
                           const KXPD* descriptor, std::int32_t type, std::int32_t valueLength,
                           const void* value, std::int32_t* valueCcsid, std::int32_t* compCode,
                           std::int32_t* reason);
void zstKXINQMP_CheckParms(const KXIMPO* options, const KXCHARV* name, std::string* normalisedName,
                           const std::int32_t* type, std::int32_t bufferLength, const void* value,
                           const std::int32_t* dataLength, std::int32_t* requestedCcsid,
                           std::int32_t* compCode, std::int32_t* reason);
void zstKXDLTMP_CheckParms(const KXDMPO* options, const KXCHARV* name, std::string* normalisedName,
                           std::int32_t* compCode, std::int32_t* reason);
void zstKXBUFMH_CheckParms(const KXBMHO* options, const KXMD* descriptor, std::int32_t length,
                           const void* buffer, const std::int32_t* dataLength, std::int32_t* compCode,
                           std::int32_t* reason);
void zstKXMHBUF_CheckParms(const KXMHBO* options, const KXCHARV* name, std::string* normalisedName,
                           const KXMD* descriptor, std::int32_t bufferLength, const void* buffer,
                           const std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
