// Texts beside the structures of a flow.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "lib/client/flows/reply_reader.h"

namespace kx {

// The descriptor of a text that is sent: it lies at the offset from its structure. The next text's offset.
std::int32_t describeSentText(const Work* work, std::string_view text, std::int32_t offset,
                              KXCHARV* descriptor);

// The text that a complete reply returns; empty when it does not lie in the reply. `structure` is the place
// of the structure that holds the descriptor.
std::string_view returnedText(const ReplyReader& reply, std::size_t structure, const KXCHARV& returned);

// Gives it to the application: the end of a text that is too long for the buffer, and always the full length.
void takeReturnedText(const ReplyReader& reply, std::size_t structure, const KXCHARV& returned,
                      const void* applicationStructure, KXCHARV* text);

}  // namespace kx
