// Changes to a running topic, for other parts of the library. Each gives 0 or -1.
#pragma once

#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {

// Takes the fields that are not VYR_VALUE_UNCHANGED, all of them or none.
int vyrTxChangeTopicParameters(vyrTxTopic& topic, const vyrTxTopicParameters* parameters, int* error);

// With 0 the topic waits for nobody. Takes no API mutex.
int set_tx_topic_nackers(const vyrTxTopicHandle& handle, std::int32_t ackers, int* error);

// Gives a failover topic another failover role, from its next pass on.
int request_tx_topic_reliability(vyrTxTopic& topic, std::int32_t reliability, int* error);

}  // namespace kx::twb::tx
