// Handlers of the stanzas that fill a work area's configuration block. The context is a cprBrowseContext.
#pragma once

#include "platform/common/stanza_file.h"

namespace kx {

int cprChannelsHandler(void* context, void* reserved, Stanza& stanza);
int cprSslHandler(void* context, void* reserved, Stanza& stanza);
int cprMessageBufferHandler(void* context, void* reserved, Stanza& stanza);
int cprSecurityHandler(void* context, void* reserved, Stanza& stanza);
// Stores in the process record; the caller guards it.
int cprClientExitPathHandler(void* context, void* reserved, Stanza& stanza);

// Each stanza describes one API exit, which joins the context's list. A faulty one ends that list.
int cprApiExitLocalHandler(void* context, void* reserved, Stanza& stanza);

}  // namespace kx
