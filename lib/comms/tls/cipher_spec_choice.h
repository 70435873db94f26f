// Which protocols and CipherSpecs a toolkit handle gets.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/comms/tls/cipher_specs.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

// The row of a CipherSpec that this thread may use. cipherSpecNotUsable; cipherSpecTooWeak, which an
// application is never told. Nothing is reported.
std::int32_t cciSslResolveCipherSpec(const Work* work, std::string_view cipherSpec, const CipherSpec** row);

// A socket gets exactly its channel's CipherSpec. Without one the handle is the environment, which gets all
// that the requirements allow, for inbound conversations to choose from.
std::int32_t cciSslSetCipherSpecs(Work* work, CONV* conversation, std::optional<std::string_view> cipherSpec,
                                  htv::Handle handle);

void traceCipherSpecRequirements(const Work* work);

}  // namespace kx
