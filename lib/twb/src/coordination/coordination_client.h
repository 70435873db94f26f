// The door through which transmitter, receiver and the cluster services reach the client of the coordination
// manager.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {
struct ResolvedHost;
}
struct twbCMParameters;
struct vyrRxTopicParameters;
struct vyrStorePosition;
struct vyrTxDestination;
struct vyrTxTopicParameters;

// ---- For both sides ----

namespace kx::twb {

struct twbCMClient;    // an instance's node
struct twbCMTopicMap;  // a topic's map

int setCoordinationStructureParameters(int type, void* structure, int version, int* error);

// 0, -1, or VYR_BUSY while its threads run.
int stopCoordinationClient(twbCMClient& client, std::int32_t timeoutMilli, int* error);
// 1 from event 100 to event 101, else 0.
std::int32_t twbCMClientStatus(const twbCMClient& client);
void twbCMClientPrint(const twbCMClient& client, const VyrLogRecord& record);
int withdrawTopicMap(twbCMTopicMap& map, int* error);

}  // namespace kx::twb

// ---- For the receiver. The caller holds its API mutex ----

namespace kx::twb::rx {

struct VyrRxInstance;
struct vyrRxTopic;
struct MapEntry;

enum class ConfigChange { parameters = 2, logLevel = 64, latencyMonitoring = 128 };

// What the message store is given: the first text to connect, the others to retrieve.
struct StoreLocation {
  std::string connection, source, topic;
};

// The parameters are the caller's: the client copies what it needs later.
std::shared_ptr<twbCMClient> rx_twbcm_client_init(VyrRxInstance& instance, const twbCMParameters& parameters,
                                                  int* error);

// These two wait for the manager's answer. The first may change the parameters.
std::shared_ptr<twbCMTopicMap> rx_twbcm_get_map(twbCMClient& client, std::int32_t slot,
                                                vyrRxTopicParameters& parameters,
                                                std::vector<MapEntry>& entries, int* error);
int resolveStoreLocation(twbCMClient& client, const vyrRxTopicParameters& parameters, StoreLocation& location,
                         int* error);

int twbCMNotifyVyrRxInstanceCreated(twbCMClient& client);
int twbCMNotifyCreateVyrRxTopic(twbCMClient& client, const vyrRxTopic& topic);
int twbCMNotifyCloseVyrRxTopic(twbCMClient& client, const vyrRxTopic& topic);
// Without a topic the change is the instance's.
int twbCMNotifyConfigStatChanged(twbCMClient& client, ConfigChange change, const vyrRxTopic* topic = nullptr);

}  // namespace kx::twb::rx

// ---- For a durable subscription. No API mutex is needed ----

namespace kx::twb {

// A registration. It may outlive its client: every call then fails.
struct twbCMDSHandle;

// Null when the client has stopped. A refused registration is only logged: the calls that use it fail.
std::shared_ptr<twbCMDSHandle> twb_cm_ds_add_topic(const twbCMClient& client, std::string_view objectName,
                                                   std::string_view topicName, std::int32_t qualifier,
                                                   std::int32_t intervalMilli,
                                                   std::int32_t intervalPositions);
// Sends the last positions with it.
void twb_cm_ds_del_topic(twbCMDSHandle& handle);
// Waits for the manager's answer; without positions it has none stored. 0 or -1.
int twb_cm_ds_get_position(const twbCMDSHandle& handle, std::vector<vyrStorePosition>& positions, int* error);
// The position is sent when one of the two intervals has passed. 0 or -1. One that fails for want of a
// manager is kept for the next.
int twb_cm_ds_store_position(const twbCMDSHandle& handle, const vyrStorePosition& position);

}  // namespace kx::twb

// ---- For the transmitter. The caller holds its API mutex, except to tell of destinations ----

namespace kx::twb::tx {

struct VyrTxInstance;
struct vyrTxTopic;
struct Destination;

// Whether a map has its destinations already, or will be told them.
enum class MapKind { none = 0, waiting = 2, resolved = 3 };
enum class ConfigChange { parameters = 1, topicParameters = 8, logLevel = 16, latencyMonitoring = 32 };

std::shared_ptr<twbCMClient> tx_twbcm_client_init(VyrTxInstance& instance, const twbCMParameters& parameters);

// Waits for the manager's answer, and may change the parameters. What they then point to belongs to the map.
std::shared_ptr<twbCMTopicMap> resolve_tx_topic_map(twbCMClient& client, std::int32_t slot,
                                                    vyrTxTopicParameters& parameters, int* error);
MapKind twbcm_map_kind(const twbCMTopicMap& map);
// Of the destinations that the manager named last.
std::size_t twbcm_map_destination_count(const twbCMTopicMap& map);
// The destination points into the map and the topic.
bool twbcm_init_tx_destination(twbCMTopicMap& map, std::size_t index, const vyrTxTopic& topic,
                               vyrTxDestination& destination, const VyrLogRecord& record);

// What the look-up of a mapped destination's name has found. Null for a text that is no such name.
const ResolvedHost* twbcm_resolved_host(const twbCMTopicMap& map, std::string_view name);

int twbCMNotifyVyrTxInstanceCreated(twbCMClient& client);
int twbCMNotifyCreateVyrTxTopic(twbCMClient& client, const vyrTxTopic& topic);
int twbCMNotifyCloseVyrTxTopic(twbCMClient& client, const vyrTxTopic& topic);
int twbCMNotifyTxDestAdded(twbCMClient& client, const vyrTxTopic& topic, const Destination& destination);
int twbCMNotifyTxDestRemoved(twbCMClient& client, const vyrTxTopic& topic, const Destination& destination);
// Without a topic the change is the instance's.
int twbCMNotifyConfigStatChanged(twbCMClient& client, ConfigChange change, const vyrTxTopic* topic = nullptr);

}  // namespace kx::twb::tx

// ---- For a tier ----

namespace kx::twb::cm {

struct twbCMClientHandle;
int twbCMClientGiveUpLeadership(const twbCMClientHandle* handle, int* error);

}  // namespace kx::twb::cm
