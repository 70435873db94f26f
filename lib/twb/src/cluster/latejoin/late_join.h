// The door through which the receiver reaches message-store late join and durable subscriptions. The caller
// holds the receiver's API mutex, except to update a position.
#pragma once

#include <cstdint>
#include <memory>

struct vyrRxTopicParameters;

namespace kx::twb::rx {

struct VyrRxInstance;
struct vyrRxTopic;
struct twbDurableSubscription;
struct twbLateJoin;

// Takes the callbacks of the parameters over, and puts its own in their place. `queued`: the application uses
// on_data, so whoever is handed a live packet must return it. What it gives is freed by letting go of it,
// once it has stopped and the receiver calls it no more.
std::shared_ptr<twbLateJoin> twb_mslj_create(VyrRxInstance& instance, vyrRxTopic& topic,
                                             vyrRxTopicParameters& parameters, bool queued, int* error);
// Starts the retrieve thread, which asks the store only after twb_mslj_proceed.
bool twb_mslj_start(twbLateJoin& context);
// The topic's handle works and its streams are accepted.
void twb_mslj_proceed(twbLateJoin& context);
// Nothing more is delivered. False while the thread is still at work; it may be repeated. A time from 0 to
// 1,000 counts as 1,000, the largest as no limit, and a negative one as 0.
bool twb_mslj_stop(twbLateJoin& context, std::int32_t timeoutMilli);

// The same for a durable topic, whose late join begins at the positions that the manager holds.
std::shared_ptr<twbDurableSubscription> twb_ds_create(VyrRxInstance& instance, vyrRxTopic& topic,
                                                      vyrRxTopicParameters& parameters, bool queued,
                                                      int* error);
bool twb_ds_start(twbDurableSubscription& subscription);
void twb_ds_proceed(twbDurableSubscription& subscription);
bool twb_ds_stop(twbDurableSubscription& subscription, std::int32_t timeoutMilli);
// The stream has sent its first data.
void twb_ds_note_stream(twbDurableSubscription& subscription, std::uint64_t stream);
// The topic's filters have dropped a whole packet of an ordered stream, which ends with this message.
void twb_ds_note_unwanted(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message);
// The application has returned the packet that ends with this message.
void twb_ds_update_position(twbDurableSubscription& subscription, std::uint64_t stream,
                            std::uint64_t message);

}  // namespace kx::twb::rx
