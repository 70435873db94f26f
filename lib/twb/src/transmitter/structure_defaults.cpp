/*
 * Fills the transmitter's public structures with their defaults. vyrTxSetStructureParameters picks
 * the structure by its type number, and `fill` builds a zeroed one, lets the matching setDefaults
 * overload change it, sets the marker and copies it to the caller. A field that an overload does
 * not name is therefore zero.
 */
#include "lib/twb/src/transmitter/structure_defaults.h"

#include <cstring>

#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

void setDefaults(vyrTConfig& config) {
  config.Protocol = VYR_PGM_UDP;
  config.IPVersion = VYR_IPver_IPv4;
  config.DataPort = 34343;
  config.LogLevel = 5;
  config.TransRateLimitKbps = 100000;
  config.PacketSizeBytes = 8000;
  config.McastSocketTTL = 1;
  config.HeartbeatTimeoutMilli = 20000;
  config.MaxMemoryAllowedKBytes = 200000;
  config.MinimalHistoryKBytes = 120000;
  copyText(config.AdvanceConfigFile, "NONE");
  copyText(config.MulticastInterface, "NONE");
  config.LBLayerMaxMemoryKBytes = 20000;
  config.LBLayerBuffersSizeBytes = 512;
}

void setDefaults(vyrTxTopicParameters& topic) {
  topic.transport = VYR_TRANSPORT_MULTICAST;
  topic.feedback_mode = VYR_FEEDBACK_NAK;
  topic.reliability = VYR_RELIABLE;
  // Ten heartbeat intervals of 2000 ms fit into this timeout, as do ten ACK intervals of 500 ms
  // into the ACK timeout below.
  topic.heartbeat_timeout_milli = 20000;
  topic.heartbeat_interval_milli = 2000;
  topic.dest_data_port = -1;
  topic.dest_repair_port = -1;
  topic.ack_timeout_milli = 5000;
  topic.ack_interval_milli = 500;
  topic.ack_probe_milli = 2000;
  topic.handshake_timeout_milli = 10000;
  topic.mbu_ipver = VYR_IPver_IPv4;
  topic.num_ackers = 1;
}

// Zero suits every field here, but `fill` needs an overload for each structure it is used with.
void setDefaults(vyrTxMessage&) {}

void setDefaults(vyrLatencyMonParams& monitoring) {
  monitoring.latency_histogram_unit = 0.000001;
  monitoring.latency_histogram_size = 5000;
  monitoring.queue_histogram_size = 500;
}

void setDefaults(vyrTxReservedParams& reserved) {
  // Replaces the whole structure, header included, so the marker has to be set after this, as
  // `fill` does.
  reserved = {{}, {0, 100, 10, 10000, 0, 1000, 5000, 10000}};
}

void setDefaults(vyrMessageProperty& property) {
  property.type = VYR_PROPERTY_INT32;
}

void setDefaults(vyrTxDestination& destination) {
  destination.dest_data_port = -1;
  destination.dest_repair_port = -1;
}

void setDefaults(vyrBKLName& name) {
  name.offset = -1;
}

template <typename Structure>
int fill(void* structure, std::size_t size = sizeof(Structure)) {
  Structure defaults;
  std::memset(&defaults, 0, sizeof defaults);
  setDefaults(defaults);
  defaults.header.marker = VYR_STRUCT_MARKER;
  // `size` may be less than the structure: an older caller has a shorter one, and a full copy
  // would write past its end.
  std::memcpy(structure, &defaults, size);
  return VYR_SUCCESS;
}

}  // namespace

std::size_t txTopicParametersSize(std::int32_t version) {
  // For version 2399 the structure ends where unacked_data_kbytes begins; from 2400 on it has its
  // full size.
  return version < versionWithHistoryPolicy ? offsetof(vyrTxTopicParameters, unacked_data_kbytes)
                                            : sizeof(vyrTxTopicParameters);
}

int vyrTxSetStructureParameters(int type, void* structure, int version, int* error) {
  if (structure == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  // The pointer has no type, so `type` and `version` alone decide how many bytes are written. They
  // must fit the memory behind it.
  switch (type) {
    case VYR_STRUCT_TX_CONFIG: return fill<vyrTConfig>(structure);
    case VYR_STRUCT_TX_TOPIC_PARAMETERS:
      return fill<vyrTxTopicParameters>(structure, txTopicParametersSize(version));
    case VYR_STRUCT_TX_MESSAGE: return fill<vyrTxMessage>(structure);
    case VYR_STRUCT_LATENCY_MON_PARAMS: return fill<vyrLatencyMonParams>(structure);
    case VYR_STRUCT_TX_RESERVED_PARAMS: return fill<vyrTxReservedParams>(structure);
    case VYR_STRUCT_MESSAGE_PROPERTY: return fill<vyrMessageProperty>(structure);
    case VYR_STRUCT_TX_DESTINATION:
      // Refused before `fill` touches the memory: 2199 fails, 2200 gets the defaults.
      return version < versionWithDestinations ? fail(error, VYR_ERR_API_VERSION)
                                               : fill<vyrTxDestination>(structure);
    case VYR_STRUCT_BKL_NAME: return fill<vyrBKLName>(structure);
    default: return fail(error, VYR_ERR_BAD_PARAMETER);
  }
}

}  // namespace kx::twb
