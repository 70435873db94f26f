// What the receiver's and the transmitter's bindings to the client have in common.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/coordination/notifications.h"

namespace kx::twb {

// It is the `user` of its node's listener.
struct twbCMClient {
  cm::twbCMNotifyContext context;
  std::int32_t protocol = 0;  // of the instance
  std::atomic<bool> connected{false};
};

enum class MapRequestStatus {
  timedOut = -2,
  failed = -1,
  waiting = 1,
  withoutDestinations = 2,
  withDestinations = 3,
};

// It is the user pointer of its request.
struct twbCMTopicMap {
  cm::twbCMMapHandle handle;
  Logger logger = nullptr;
  std::int32_t instance = 0;
  std::string topicName;  // as it was asked for

  // While the request waits, it guards the next three; afterwards the API mutex does.
  std::mutex lock;
  MapRequestStatus status = MapRequestStatus::waiting;
  bool registered = false;  // the manager has it, and must be told when it goes
  cm::twbCMTmapEntry answer;
  std::condition_variable ended;

  // What the parameters of a transmitter topic point to.
  vyrLBParams balancing{};
  std::vector<vyrLBPartition> partitions;
};

namespace cm {

// ---- Nodes ----

// All but the ports and interfaces.
twbCMNodeParameters nodeParametersOf(const twbCMClient& client, NodeType type,
                                     const std::array<std::uint8_t, 8>& identity,
                                     const twbCMParameters& parameters);
bool startNode(twbCMClient& client, const twbCMParameters& parameters, const twbCMNodeParameters& node,
               twbCMListener listener, int* error);

// What event 100 tells of the manager.
struct ManagerAddress {
  explicit ManagerAddress(const twbCMServerAddress* manager);

  std::string text;
  std::int32_t port;
};
inline constexpr const char* connectedEventText = "TWB-CM Client Connected";
inline constexpr const char* disconnectedEventText = "TWB-CM Client Disconnected";

// ---- Maps ----

// A topic's creation owns its map through this, until it can no longer fail without removing it.
class MapInCreation {
 public:
  MapInCreation() = default;
  MapInCreation(const MapInCreation&) = delete;
  ~MapInCreation();

  // Asks the manager and waits. 0 or an error code.
  int resolve(const twbCMClient& client, const twbCMTmapEntry& request, std::int32_t userValue);
  twbCMTopicMap* operator->() const { return map_.get(); }
  twbCMTopicMap& operator*() const { return *map_; }
  std::shared_ptr<twbCMTopicMap> release() { return std::move(map_); }

 private:
  std::shared_ptr<twbCMTopicMap> map_ = std::make_shared<twbCMTopicMap>();
};

// The end of on_map_resolved: it wakes the creation, which may free the map at once. 0 or -1.
int endMapRequest(twbCMTopicMap& map, const twbCMTmapEntry* entry, std::int32_t reason,
                  const LogMessage& notWaiting);

// A parameter that a topic sends with its request, and takes back from the answer with TWBCM_TMAP_FULL.
template <typename Parameters>
struct MappedField {
  std::int32_t Parameters::*ofTopic;
  std::int32_t twbCMTmapParams::*ofEntry;
  bool TmapBlocks::*block = nullptr;  // in which it travels; null: in every answer
};

template <typename Fields, typename Parameters>
void putFields(const Fields& fields, const Parameters& parameters, twbCMTmapEntry& entry) {
  for (const auto& field : fields) entry.params.*field.ofEntry = parameters.*field.ofTopic;
}

// What the manager has not sent stays the topic's own.
template <typename Fields, typename Parameters>
void takeFields(const Fields& fields, const twbCMTmapEntry& entry, Parameters& parameters) {
  for (const auto& field : fields)
    if (field.block == nullptr || entry.received.*field.block)
      parameters.*field.ofTopic = entry.params.*field.ofEntry;
}

// ---- Small things ----

std::string errorText(int code);
std::string reasonText(std::int32_t reason);

}  // namespace cm

// For a restore, under the side's API mutex: a mapped topic as it is now. False when it has gone.
namespace rx {
bool describeMappedTopic(std::int32_t userValue, cm::twbCMTmapEntry& entry);
}
namespace tx {
bool describeMappedTopic(std::int32_t userValue, cm::twbCMTmapEntry& entry);
}

}  // namespace kx::twb
