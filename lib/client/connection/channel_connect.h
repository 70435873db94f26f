#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

struct ChannelDefinition;
struct rcafCHANNELLIST;

// What stays the same for every channel that a connect tries.
struct ChannelConnect {
  KXCNO* Options;                                  // the working copy
  const rcafCHANNELLIST& Candidates;               // all that it may try
  const KXSCO* TlsOptions = nullptr;               // none: those of the configuration
  const ChannelDefinition* Application = nullptr;  // the whole definition that the application gave
  bool TransactionOpen = false;
};

// Connects over this channel. With completion code 2 the connection is left without a session.
void rcafConnectChannel(Work* work, RKXC* connection, const ChannelDefinition& definition,
                        const ChannelConnect& connect, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
