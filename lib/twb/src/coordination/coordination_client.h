// The door through which transmitter and receiver reach the client of the coordination manager. It does not
// exist yet, so each function here refuses.
#pragma once

#include <memory>
#include <vector>

#include "lib/twb/src/foundation/operation.h"

// ---- For the receiver ----
//
// rx_twbcm_client_init refuses, so neither a client nor a map comes to exist.

struct twbCMParameters;
struct vyrRxTopicParameters;

namespace kx::twb::rx {

struct VyrRxInstance;
struct vyrRxTopic;
struct MapEntry;
struct StoreLocation;
struct twbCMClient;
struct twbCMTopicMap;

enum class ConfigChange { parameters = 2, logLevel = 64, latencyMonitoring = 128 };

// The parameters are the caller's: the client copies what it needs later.
inline std::shared_ptr<twbCMClient> rx_twbcm_client_init(VyrRxInstance&, const twbCMParameters&, int* error) {
  setError(error, VYR_ERR_COORDINATION_CLIENT);
  return nullptr;
}
// 0, -1, or VYR_BUSY while its threads run.
inline int twbCMClientStop(twbCMClient&, std::int32_t /*timeoutMilli*/, int* error) {
  return fail(error, VYR_ERR_COORDINATION_CLIENT);
}
inline std::int32_t twbCMClientStatus(twbCMClient&) {
  return -1;
}
inline void twbCMClientPrint(twbCMClient&, const VyrLogRecord&) {}

// May change the parameters.
inline std::shared_ptr<twbCMTopicMap> rx_twbcm_get_map(twbCMClient&, std::int32_t /*slot*/,
                                                       vyrRxTopicParameters&,
                                                       std::vector<MapEntry>& /*entries*/, int* error) {
  setError(error, VYR_ERR_TOPIC_MAPPING);
  return nullptr;
}
inline int twbCMClientRemoveMap(twbCMTopicMap&, int* error) {
  return fail(error, VYR_ERR_TOPIC_MAPPING);
}
inline int twbCMClientResolveStoreLocation(twbCMClient&, const vyrRxTopicParameters&, StoreLocation&,
                                           int* error) {
  return fail(error, VYR_ERR_TOPIC_MAPPING);
}

inline void twbCMNotifyVyrRxInstanceCreated(twbCMClient&, VyrRxInstance&) {}
inline void twbCMNotifyCreateVyrRxTopic(twbCMClient&, vyrRxTopic&) {}
inline void twbCMNotifyCloseVyrRxTopic(twbCMClient&, vyrRxTopic&) {}
// Without a topic the change is the instance's.
inline void twbCMNotifyConfigStatChanged(twbCMClient&, ConfigChange, vyrRxTopic* = nullptr) {}

}  // namespace kx::twb::rx

// ---- For both ----

namespace kx::twb {

inline int setCoordinationStructureParameters(int /*type*/, void* /*structure*/, int /*version*/,
                                              int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

}  // namespace kx::twb

// ---- For the transmitter ----
//
// tx_twbcm_client_init refuses, so neither a client nor a map comes to exist.

struct twbCMParameters;
struct vyrTxTopicParameters;
struct vyrTxDestination;

namespace kx::twb::tx {

struct VyrTxInstance;
struct vyrTxTopic;
struct Destination;
struct twbCMClient;
struct twbCMTopicMap;

// Whether a map has its destinations already, or will be told them.
enum class MapKind { none = 0, waiting = 2, resolved = 3 };
enum class ConfigChange { parameters = 1, topicParameters = 8, logLevel = 16, latencyMonitoring = 32 };

inline twbCMClient* tx_twbcm_client_init(VyrTxInstance&, const twbCMParameters&) {
  return nullptr;
}
// 0, -1, or VYR_BUSY while its threads run.
inline int twbCMClientStop(twbCMClient&, std::int32_t /*timeoutMilli*/, int* error) {
  return fail(error, VYR_ERR_COORDINATION_CLIENT);
}
inline std::int32_t twbCMClientStatus(twbCMClient&) {
  return -1;
}
inline void twbCMClientPrint(twbCMClient&, const VyrLogRecord&) {}

// May change the parameters. What they then point to belongs to the map.
inline twbCMTopicMap* resolve_tx_topic_map(twbCMClient&, std::int32_t /*slot*/, vyrTxTopicParameters&,
                                           int* error) {
  setError(error, VYR_ERR_TOPIC_MAPPING);
  return nullptr;
}
inline MapKind twbcm_map_kind(const twbCMTopicMap&) {
  return MapKind::none;
}
inline std::size_t twbcm_map_destination_count(const twbCMTopicMap&) {
  return 0;
}
inline bool twbcm_init_tx_destination(const twbCMTopicMap&, std::size_t /*index*/, vyrTxTopic&,
                                      vyrTxDestination&, const VyrLogRecord&) {
  return false;
}
inline int twbCMClientRemoveMap(twbCMTopicMap&, int* error) {
  return fail(error, VYR_ERR_TOPIC_MAPPING);
}

inline void twbCMNotifyVyrTxInstanceCreated(twbCMClient&, VyrTxInstance&) {}
inline void twbCMNotifyCreateVyrTxTopic(twbCMClient&, vyrTxTopic&) {}
inline void twbCMNotifyCloseVyrTxTopic(twbCMClient&, vyrTxTopic&) {}
inline void twbCMNotifyTxDestAdded(twbCMClient&, vyrTxTopic&, const Destination&) {}
inline void twbCMNotifyTxDestRemoved(twbCMClient&, vyrTxTopic&, const Destination&) {}
// Without a topic the change is the instance's.
inline void twbCMNotifyConfigStatChanged(twbCMClient&, ConfigChange, vyrTxTopic* = nullptr) {}

}  // namespace kx::twb::tx
