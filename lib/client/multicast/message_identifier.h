// The identifiers of messages where no queue manager gives them: over multicast, and when its answer to a put
// never came.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/flows/structure_records.h"

namespace kx {

struct Work;

// "CM", machine, process and thread, the time at which the thread's count last began, and that count. Fails
// only when the machine cannot be told.
std::int32_t rmcMakeMsgId(Work* work, unsigned char identifier[24]);

// Those that the queue manager would choose by these put options. The reason why that is not possible, or 0.
std::int32_t giveIdentifiers(Work* work, std::int32_t putOptions, KXMD* descriptor);

// The same for the messages to a distribution list, whose descriptor has its identifiers already.
std::int32_t giveIdentifiers(Work* work, const KXPMO& options, const KXMD& descriptor,
                             const PutMsgRecords& records);

}  // namespace kx
