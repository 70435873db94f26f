// The requests that await an answer, and their end.
#pragma once

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {

twbCMRequest* twbcm_cli_find_request(twbCMClientInstance& client, SequenceNumber msg_sqn);

// Every request ends here, once. It frees the notification slot, wakes the waiter and settles the map:
//
//   resolve         answered: left to the handler. Else on_map_resolved is told, and the map is cleared
//   restore         restoring becomes resolved
//   remove          a map that is being removed is cleared
//   store location  its slot is cleared
//
// The request is gone afterwards. It releases the lock for on_map_resolved and on_leadership, and so never
// for a request that was answered or not handed over.
void endRequest(twbCMClientInstance& client, twbCMRequest& request, Ending ending, std::int32_t status = 0);

// The same for a message that never became outstanding.
void settleRequest(twbCMClientInstance& client, const twbCMRequest& request, Ending ending,
                   std::int32_t status = 0);

// Free for a request that is not about one map.
MapStatus mapStatusAwaiting(MessageType request);
// True for a request about a map that has since left the status in which it awaits the answer.
bool hasLostItsMap(twbCMClientInstance& client, const twbCMRequest& request);

// Discards the node's requests: all, or the chosen ones. It may release the lock, as endRequest does.
void twbcm_cli_flush_requests(twbCMNode& node, const std::function<bool(const twbCMRequest&)>& chosen = {});
// Takes the node's messages, or with null all, out of the transmitter queue. Requests stay outstanding.
// A node's disconnect and its positions still go out.
void twbcm_cli_flush_tx_queue(twbCMClientInstance& client, const twbCMNode* node);

// ---- Buffers ----

inline constexpr std::size_t roomInRequestBuffer = requestBufferSize - sizeof(twbCMRequest);

// A copy of `head` with these bytes, or null.
twbCMRequest* makeRequest(twbCMClientInstance& client, twbCMRequest&& head, Bytes wire) noexcept;
Bytes wireOf(const twbCMRequest& request);
void releaseRequest(twbCMClientInstance& client, twbCMRequest& request) noexcept;
// For a message that was taken from the transmitter queue. False when nothing else held it, and it is gone.
bool leaveQueue(twbCMClientInstance& client, twbCMRequest& message) noexcept;

}  // namespace kx::twb::cm
