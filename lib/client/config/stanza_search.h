// Finding the configuration file that holds a stanza.
#pragma once

#include <cstdint>
#include <string>

#include "platform/channel/channel_error_block.h"
#include "platform/common/stanza_file.h"

namespace kx {

struct Work;

// Offers the stanzas called `stanzaName` (null: all) of the first configuration file there is, whose path
// goes into *fileName before the handler runs. 0, rcNoSuchStanza, or rcNoSuchFile when no file can be read. A
// work area that is not the client's uses the file of the named queue manager; without one the error is
// recorded.
ResultCode cprBrowseStanza(Work* work, const char* qmName, RERR* error, std::string* fileName,
                           const char* stanzaName, StanzaHandler handler, void* context);

}  // namespace kx
