// The door through which the receiver reaches message-store late join and durable subscriptions.
#pragma once

#include <memory>

#include "lib/twb/src/foundation/operation.h"

struct vyrRxTopicParameters;

namespace kx::twb::rx {

struct VyrRxInstance;
struct vyrRxTopic;
struct twbDurableSubscription;
struct twbLateJoin;

// Both creators take the callbacks of the parameters over, and put their own in their place. The stops give
// false while the retrieval is still at work.
inline std::shared_ptr<twbDurableSubscription> twb_ds_create(VyrRxInstance&, vyrRxTopic&,
                                                             vyrRxTopicParameters&, bool /*queued*/,
                                                             int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
inline bool twb_ds_start(twbDurableSubscription&) {
  return false;
}
inline bool twb_ds_stop(twbDurableSubscription&, std::int32_t /*timeoutMilli*/) {
  return true;
}
inline void twb_ds_update_position(twbDurableSubscription&, std::uint64_t /*stream*/,
                                   std::uint64_t /*message*/) {}

inline std::shared_ptr<twbLateJoin> twb_mslj_create(VyrRxInstance&, vyrRxTopic&, vyrRxTopicParameters&,
                                                    bool /*queued*/, int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
inline bool twb_mslj_start(twbLateJoin&) {
  return false;
}
inline bool twb_mslj_stop(twbLateJoin&, std::int32_t /*timeoutMilli*/) {
  return true;
}

}  // namespace kx::twb::rx
