// The fields that each monitoring upload carries, in their order on the wire.
#pragma once

#include "lib/twb/src/coordination/record_codec.h"

namespace kx::twb::cm {

extern const FieldTable transmitterConfigTable;       // of vyrTConfigStatistics
extern const FieldTable transmitterTable;             // of vyrTxStatistics
extern const FieldTable transmitterTopicConfigTable;  // of vyrTxTopicParameters
extern const FieldTable transmitterStreamTable;       // of vyrTxTopicStatistics
extern const FieldTable transmitterAckTable;          // of vyrTxTopicAckStatistics
extern const FieldTable transmitterLatencyTable;      // of vyrTxLatencyInfo
extern const FieldTable receiverConfigTable;          // of vyrRConfigStatistics
extern const FieldTable receiverTable;                // of vyrRxStatistics
extern const FieldTable receiverTopicConfigTable;     // of vyrRxTopicParameters
extern const FieldTable receiverTopicTable;           // of vyrRxTopicStatistics
extern const FieldTable receiverStreamTable;          // of vyrRStreamStats
extern const FieldTable receiverLatencyTable;         // of vyrRxLatencyInfo
extern const FieldTable receiverTierTable;            // of vyrTierTopicStatistics
extern const FieldTable latencyConfigTable;           // of vyrLatencyMonParams

}  // namespace kx::twb::cm
