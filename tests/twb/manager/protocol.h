// The manager's end of the wire: it reads what a client sends, strictly, and writes what a manager sends.
// Whatever reads throws harness::Malformed at the first byte that it cannot account for.
#pragma once

#include <optional>
#include <vector>

#include "tests/twb/manager/records.h"

namespace manager {

// The answer to a type is the type one above it.
// clang-format off
enum Message : int {
  Heartbeat = 1, Connect = 3, Disconnect = 5, ConnectNode = 7, DisconnectNode = 9,
  ResolveTxMap = 11, ResolveRxMap = 13, RemoveMap = 15, GetMapUpdate = 17, MapUpdate = 19,
  RestoreTxMap = 20, RestoreRxMap = 22, RxStoreLocation = 24, TxStoreLocation = 26,
  TxTopicCreated = 28, RxTopicCreated = 30, TxDestAdded = 32, TxTopicClosed = 34, RxTopicClosed = 36,
  TxDestRemoved = 38, PositionUpdate = 54, GetPosition = 56, AddDurable = 58, DeleteDurable = 60,
  RestoreTxTopic = 62, RestoreTxDest = 64, RestoreRxTopic = 76, RestoreDurable = 78,
  RxInstanceCreated = 80, TxInstanceCreated = 82,
  LeadershipRequest = 150, LeadershipRelease = 152, LeadershipStatus = 154, LeadershipProbe = 155,
  // Uploads
  TxConfig = 200, TxAckStatistics = 202, TxStatistics = 204, TxStreamStatistics = 206, RxStatistics = 208,
  RxConfig = 210, RxStreamStatistics = 212, RxTopicStatistics = 214, RxTopicConfig = 216, TxTopicConfig = 218,
  RxLatency = 220, TxLatency = 222, RxLatencyConfig = 236, TxLatencyConfig = 238, RxTierStatistics = 240,
  // Requests of the manager
  SetRxLogLevel = 224, SetTxLogLevel = 226, SetRxConfig = 228, SetTxConfig = 230, SetRxLatency = 232,
  SetTxLatency = 234, SetTierLogLevel = 246, ResetTxStatistics = 248, ResetRxStatistics = 250,
  ResetTxTopicStatistics = 252, ResetRxTopicStatistics = 254, ResetRxLatency = 256, ResetTxLatency = 258,
  ResetTierStatistics = 260,
};
// clang-format on
constexpr int answerTo(int type) {
  return type + 1;
}
bool isRequestOfManager(int type);

enum Status : int { Success = 0, NoMatch = 3, UnknownNode = 6, VersionTooHigh = 10 };
enum Kind : int { MulticastKind = 1, UnicastKind = 2, SharedMemoryKind = 3 };  // of ports and destinations
enum NodeType : int { ReceiverNode = 1, TransmitterNode = 2, TierNode = 3 };
inline constexpr int NewestVersion = 2603;
inline constexpr int FieldsFollow = 2;  // as the marker of a map's block

struct Packet {
  int version = NewestVersion;
  int service = 10;
  std::uint64_t source = 0, destination = 0;
  std::uint32_t sequence = 0;
  std::vector<Bytes> messages{};  // each from its type on
};
Packet decodePacket(std::string_view bytes);
Bytes encode(const Packet& packet);

struct Port {
  int number = 0, kind = 0;
  std::string interface {};
  Record fields{};
};

// What a node tells of itself when it connects.
struct Identity {
  int type = 0;
  std::string application{}, client{}, unicastAddress{}, instanceName{}, hostName{};
  std::vector<Port> ports{};
  std::vector<Record> interfaces{};
};

struct SharedMemory {
  int isUnicast = 0, size = 0;
  std::string name{};
  int faultDetection = 0, singleSender = 0;
};

// Of a topic map.
struct Destination {
  std::string address{};
  int port = 0, repairPort = 0;
  int kind = UnicastKind;
  int partition = 0;
  bool hasFields = true;  // those that version 2400 brought
  int protocol = 1, standby = 1, probeTimeoutMilli = 60000, priority = 2;
  int primaryInterface = 0, backupInterface = 0;
  std::optional<SharedMemory> sharedMemory{};
  int pollMicro = -1, pollPolicy = 1, threadPolicy = 1;
};

struct Balancing {
  struct Partition {
    int id = 0;
    std::string topic{};
    int type = 0, window = 0;
  };
  int pending = 0, history = 0, cleaningPolicy = 0;
  std::vector<Partition> partitions{};
};

struct Map {
  std::string topic{};
  bool ofTransmitter = false;
  Record parameters{};  // with "marker_2400", "marker_2500" and "marker_2603"
  std::optional<Balancing> balancing{};
  std::vector<Destination> destinations{};

  // Whether it is a transmitter's whose destinations are the topic's receivers.
  bool followsReceivers() const;
};

struct Position {
  std::int32_t kind = 1;
  std::int64_t startTime = 0, endTime = 0;
  std::uint64_t stream = 0;  // its 8 bytes, the first as the lowest
  std::int64_t sequence = 0;

  bool operator==(const Position&) const = default;
};

// A message of a client. Only the fields of its type are set.
struct Received {
  int type = 0;
  std::uint32_t sequence = 0;
  std::uint64_t client = 0;
  std::uint64_t node = 0;  // in 247 the tier
  std::uint32_t slot = 0;
  std::string topic{}, object{};
  int topicHandle = 0, instance = 0;
  int qualifier = 7;

  // The record of an upload, with "streams" and "stream_index" in 206 and 212. Else whatever has no field
  // here: "port" and "heartbeat_timeout_milli" (3), "update" (17), "append_active_receivers" (20),
  // "destination" (32, 38, 64), "tier" and "leads" (150, 152), "request" and "result" (answers).
  Record fields{};
  std::vector<std::uint64_t> nodes{};  // 1
  Identity identity{};                 // 7
  Map map{};                           // 11, 13, 20, 22, 24, 26
  std::vector<Record> destinations{};  // 32, 64
  std::vector<Position> positions{};   // 54, 60
};
int typeOf(std::string_view message);
enum class Uploads { checked, kept };
Received decodeMessage(std::string_view message, int version, Uploads uploads = Uploads::kept);

// A request of the manager. Each type takes the fields that it needs.
struct Request {
  int type = 0;
  std::uint64_t node = 0;  // in 246 and 260 the tier
  int level = 0;
  int topicHandle = 0;
  std::string topic{};
  std::string text{};
};

// Bodies, from behind the header of the message and that of the response.
Bytes bodyOf(const Request& request);
Bytes bodyOf(const std::vector<Position>& positions);
// For 12, 14, 18, 19, 21 and 23.
Bytes mapBody(int type, int version, std::uint64_t node, std::uint32_t slot, const Map& map,
              std::uint32_t update = 0);

}  // namespace manager
