// What a transmitter, a receiver or a tier asks of the client. Each of them is a node of a client instance,
// which is one connection to a manager. The operations give 0, or -1 with the reason in the error word.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/twb/include/vyr_coordination.h"
#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/coordination/topic_map_entry.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb::cm {

// ---- Handles ----

// The generation tells a slot's holder from earlier and later ones.
struct twbCMClientHandle {
  std::int32_t client = -1;
  std::int32_t node = -1;
  std::uint32_t generation = 0;
};

struct twbCMMapHandle {
  twbCMClientHandle node;
  std::int32_t slot = -1;
  std::uint32_t generation = 0;
};

// ---- Configuration ----

inline constexpr std::int32_t topicService = 10;
inline constexpr std::int32_t tierService = 20;

enum class NodeType : std::int32_t { receiver = 1, transmitter = 2, tier = 3 };

struct twbCMInterface {
  std::int32_t net_if_id = 0;
  std::int32_t protocol = 0;
  std::string name;     // as it was configured
  std::string address;  // for messages
};

struct twbCMNodeParameters {
  std::uint64_t node_id = 0;
  char application_id[64] = {};
  char client_id[64] = {};
  char local_unicast_addr[256] = {};
  NodeType node_type = {};
  std::int32_t receiver_ports_length = 0;
  const vyrPort* receiver_ports = nullptr;
  std::vector<twbCMInterface> interfaces;
  std::string instance_name;
  std::int32_t instance_handle = 0;  // of the transmitter or receiver
  std::uint64_t tier_id = 0;
};

// No callback runs under a lock of the client. One that answers VYR_BUSY is called again.
struct twbCMListener {
  void* user = nullptr;

  // These three and on_dest_added run in order on the TaskTimer, which holds the API mutex of the node's
  // side. A destination with a name comes once that has been looked up.
  int (*on_connected)(void* user, const twbCMServerAddress* manager, std::int32_t version) = nullptr;
  int (*on_disconnected)(void* user) = nullptr;
  int (*on_reconnected)(void* user, const twbCMServerAddress* manager) = nullptr;

  // Runs on the thread that ends the request, and must take no lock that topic creation holds while it waits.
  // The entry is null unless the reason is 0.
  int (*on_map_resolved)(const twbCMTmapEntry* entry, std::int32_t reason, void* userPointer) = nullptr;
  int (*on_dest_added)(const twbCMTmapDest* dests, std::int32_t count, std::int32_t userValue) = nullptr;

  int (*on_leadership)(std::int32_t status, void* user) = nullptr;
  int (*on_leadership_lost)(void* user) = nullptr;
};

// The client copies what it needs. The logger must live until the node is stopped.
struct twbCMClientConfig {
  std::int32_t service_id = topicService;
  const twbCMParameters* parameters = nullptr;
  const twbCMNodeParameters* node = nullptr;
  const twbCMListener* listener = nullptr;
  Logger logger = nullptr;
};

// The texts stand in the order of the manager's answer. All are empty when it knows no store.
struct twbCMStoreLocation {
  std::int32_t version = 0;
  std::string connection;
  std::string source;
  std::string topic;
};

// ---- Operations ----

int twbCMClientInitStructure(int type, void* structure, int version, int* error);

// Success means that the node exists; on_connected tells that a manager has answered.
int twbCMClientInit(twbCMClientHandle* handle, const twbCMClientConfig* config, int* error);
// VYR_BUSY while a callback or a thread outlasts the limit (below 1: 2 s): the call may then be repeated.
int twbCMClientStop(twbCMClientHandle* handle, std::int32_t waitLimitMilli, int* error);

// After success on_map_resolved is called once, unless the map is removed or the node stopped before.
int twbCMClientResolveMap(const twbCMClientHandle* handle, twbCMMapHandle* map, const twbCMTmapEntry* entry,
                          void* userPointer, std::int32_t userValue, int* error);
int twbCMClientRemoveMap(twbCMMapHandle* map, int* error);

// Waits for the answer. It leaves no map behind.
int twbCMClientResolveStoreLocation(const twbCMClientHandle* handle, twbCMStoreLocation* location,
                                    const twbCMTmapEntry* entry, int* error);

int twbCMClientGiveUpLeadership(const twbCMClientHandle* handle, int* error);

int twbCMClientPrint(const twbCMClientHandle* handle, const VyrLogRecord* report, int* error);

// The text for a reason of on_map_resolved, cut to the buffer. -1 for an unknown reason.
int twbcm_map_error_string(std::int32_t reason, char* buffer, int size);

}  // namespace kx::twb::cm
