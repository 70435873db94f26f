#pragma once

#include "tests/queuemanager/conversation.h"

namespace standin {

// Serves a client until its socket closes.
void serveClient(Core& core, ClientSocket& socket);

}  // namespace standin
