// Whether a get or a consumer may use a proxy queue with its options, and what it selects. Callers hold the
// queue's mutex. Each check answers the reason for which it fails, or 0.
#pragma once

#include <cstdint>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

constexpr std::int32_t browseOptions = KXGMO_BROWSE_FIRST | KXGMO_BROWSE_NEXT | KXGMO_BROWSE_UNDER_CURSOR;

enum class Reader { get, consumer };

// Records the options. The first ones that stream are fixed for good, since messages come under them.
std::int32_t CheckGetMsgOptions(Work* work, ProxyQueue* queue, Reader reader, const KXMD& md,
                                const KXGMO& gmo);
// Records the selection. After a change the search begins again with the oldest message.
std::int32_t CheckSelectionCriteria(Work* work, ProxyQueue* queue, const KXMD& md, const KXGMO& gmo,
                                    std::int32_t maxMsgLength);
// Brings back the consumer's options and selection, where a get has replaced them.
std::int32_t restoreConsumerOptions(Work* work, ProxyQueue* queue);
// The consumer's message handle may be deleted again.
void releaseConsumerHandle(ProxyQueue* queue);

}  // namespace kx
