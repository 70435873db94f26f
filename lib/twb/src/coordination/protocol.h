// The names of what travels between client and manager. Fields are big-endian.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx::twb::cm {

// ---- Versions ----

inline constexpr std::int32_t oldestVersion = 100;
inline constexpr std::int32_t clientVersion = 2603;

// Whether a manager of that version knows what came with 2400, 2500, 2501 and 2603.
constexpr bool speaks2400(std::int32_t version) {
  return version > oldestVersion;
}
constexpr bool speaks2500(std::int32_t version) {
  return version > 2400;
}
constexpr bool speaks2501(std::int32_t version) {
  return version > 2500;
}
constexpr bool speaks2603(std::int32_t version) {
  return version > 2600;
}

// ---- Packets ----

inline constexpr std::uint32_t packetSignature = 0x0A442081;
inline constexpr std::size_t packetHeaderLength = 36;
inline constexpr std::size_t packetBufferSize = 32768;  // a packet that the client sends is shorter
inline constexpr std::size_t longestMessage = packetBufferSize - 1 - packetHeaderLength;

// ---- Messages ----

// The answer to a request has the next number.
enum MessageType : std::uint16_t {
  TWBCM_MSG_HEARTBEAT = 1,
  TWBCM_MSG_HEARTBEAT_RESP = 2,
  TWBCM_MSG_CONNECT = 3,
  TWBCM_MSG_CONNECT_RESP = 4,
  TWBCM_MSG_DISCONNECT = 5,
  TWBCM_MSG_DISCONNECT_RESP = 6,
  TWBCM_MSG_CONNECT_NODE = 7,
  TWBCM_MSG_CONNECT_NODE_RESP = 8,
  TWBCM_MSG_DISCONNECT_NODE = 9,
  TWBCM_MSG_DISCONNECT_NODE_RESP = 10,

  TWBCM_MSG_RESOLVE_TX_MAP = 11,
  TWBCM_MSG_RESOLVE_TX_MAP_RESP = 12,
  TWBCM_MSG_RESOLVE_RX_MAP = 13,
  TWBCM_MSG_RESOLVE_RX_MAP_RESP = 14,
  TWBCM_MSG_REMOVE_MAP = 15,
  TWBCM_MSG_REMOVE_MAP_RESP = 16,
  TWBCM_MSG_GET_MAP_UPDATE = 17,
  TWBCM_MSG_GET_MAP_UPDATE_RESP = 18,
  TWBCM_MSG_MAP_UPDATE = 19,
  TWBCM_MSG_RESTORE_TX_MAP = 20,
  TWBCM_MSG_RESTORE_TX_MAP_RESP = 21,
  TWBCM_MSG_RESTORE_RX_MAP = 22,
  TWBCM_MSG_RESTORE_RX_MAP_RESP = 23,
  TWBCM_MSG_RX_STORE_LOCATION = 24,
  TWBCM_MSG_RX_STORE_LOCATION_RESP = 25,
  TWBCM_MSG_TX_STORE_LOCATION = 26,
  TWBCM_MSG_TX_STORE_LOCATION_RESP = 27,

  TWBCM_MSG_NOTIFY_TX_TOPIC_CREATED = 28,
  TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED = 30,
  TWBCM_MSG_NOTIFY_TX_DEST_ADDED = 32,
  TWBCM_MSG_NOTIFY_TX_TOPIC_CLOSED = 34,
  TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED = 36,
  TWBCM_MSG_NOTIFY_TX_DEST_REMOVED = 38,
  TWBCM_MSG_DS_POSITION_UPDATE = 54,
  TWBCM_MSG_DS_GET_POSITION = 56,
  TWBCM_MSG_DS_GET_POSITION_ACK = 57,
  TWBCM_MSG_DS_ADD_TOPIC = 58,
  TWBCM_MSG_DS_DEL_TOPIC = 60,
  TWBCM_MSG_RESTORE_TX_TOPIC = 62,
  TWBCM_MSG_RESTORE_TX_DEST = 64,
  TWBCM_MSG_RESTORE_RX_TOPIC = 76,
  TWBCM_MSG_RESTORE_DS_TOPIC = 78,
  TWBCM_MSG_NOTIFY_RX_INSTANCE_CREATED = 80,
  TWBCM_MSG_NOTIFY_TX_INSTANCE_CREATED = 82,

  TWBCM_MSG_TIER_LEADERSHIP_REQUEST = 150,
  TWBCM_MSG_TIER_LEADERSHIP_REQUEST_RESP = 151,
  TWBCM_MSG_TIER_LEADERSHIP_RELEASE = 152,
  TWBCM_MSG_TIER_LEADERSHIP_RELEASE_RESP = 153,
  TWBCM_MSG_TIER_LEADERSHIP_STATUS = 154,
  TWBCM_MSG_TIER_LEADERSHIP_PROBE = 155,

  TWBCM_MSG_MON_TX_CONFIG_STATS = 200,
  TWBCM_MSG_MON_TX_STREAM_ACK_STATS = 202,
  TWBCM_MSG_MON_TX_STATS = 204,
  TWBCM_MSG_MON_TX_TOPIC_STREAM_STATS = 206,
  TWBCM_MSG_MON_RX_STATS = 208,
  TWBCM_MSG_MON_RX_CONFIG_STATS = 210,
  TWBCM_MSG_MON_RX_TOPIC_STREAM_STATS = 212,
  TWBCM_MSG_MON_RX_TOPIC_STATS = 214,
  TWBCM_MSG_MON_RX_TOPIC_CONFIG = 216,
  TWBCM_MSG_MON_TX_TOPIC_CONFIG = 218,
  TWBCM_MSG_MON_RX_TOPIC_LATENCY_INFO = 220,
  TWBCM_MSG_MON_TX_TOPIC_LATENCY_INFO = 222,
  TWBCM_MSG_MON_RX_TOPIC_LATENCY_CONFIG = 236,
  TWBCM_MSG_MON_TX_TOPIC_LATENCY_CONFIG = 238,
  TWBCM_MSG_MON_RX_TOPIC_TIER_STATS = 240,

  // The manager's requests.
  TWBCM_MSG_SET_RX_LOG_LEVEL = 224,
  TWBCM_MSG_SET_TX_LOG_LEVEL = 226,
  TWBCM_MSG_SET_RX_CONFIG = 228,
  TWBCM_MSG_SET_TX_CONFIG = 230,
  TWBCM_MSG_SET_RX_LATENCY = 232,
  TWBCM_MSG_SET_TX_LATENCY = 234,
  TWBCM_MSG_SET_TIER_LOG_LEVEL = 246,
  TWBCM_MSG_RESET_TX_STATS = 248,
  TWBCM_MSG_RESET_RX_STATS = 250,
  TWBCM_MSG_RESET_TX_TOPIC_STATS = 252,
  TWBCM_MSG_RESET_RX_TOPIC_STATS = 254,
  TWBCM_MSG_RESET_RX_LATENCY_INFO = 256,
  TWBCM_MSG_RESET_TX_LATENCY_INFO = 258,
  TWBCM_MSG_RESET_TIER_STATS = 260,
};

constexpr MessageType answerTo(MessageType request) {
  return static_cast<MessageType>(request + 1);
}

constexpr bool isManagerRequest(int type) {
  return type % 2 == 0 && ((type >= TWBCM_MSG_SET_RX_LOG_LEVEL && type <= TWBCM_MSG_SET_TX_LATENCY) ||
                           (type >= TWBCM_MSG_SET_TIER_LOG_LEVEL && type <= TWBCM_MSG_RESET_TIER_STATS));
}
constexpr bool isAnswerToManager(int type) {
  return isManagerRequest(type - 1);
}

constexpr bool isStoreLocationRequest(MessageType type) {
  return type == TWBCM_MSG_RX_STORE_LOCATION || type == TWBCM_MSG_TX_STORE_LOCATION;
}

constexpr bool isRestore(MessageType type) {
  return type == TWBCM_MSG_RESTORE_TX_MAP || type == TWBCM_MSG_RESTORE_RX_MAP ||
         type == TWBCM_MSG_RESTORE_TX_TOPIC || type == TWBCM_MSG_RESTORE_TX_DEST ||
         type == TWBCM_MSG_RESTORE_RX_TOPIC || type == TWBCM_MSG_RESTORE_DS_TOPIC;
}

// Of a notification or an upload. The ranges have room for types that this client never sends.
constexpr bool isAcknowledgement(int type) {
  return type % 2 == 1 &&
         ((type >= 29 && type <= 91) || (type >= 201 && type <= 223) || (type >= 237 && type <= 245));
}

// Such a message is sent once. Any other is sent again until it is answered.
constexpr bool expectsNoAnswer(MessageType type) {
  return type == TWBCM_MSG_HEARTBEAT || type == TWBCM_MSG_DISCONNECT || type == TWBCM_MSG_DISCONNECT_NODE ||
         type == TWBCM_MSG_DS_POSITION_UPDATE || isAnswerToManager(type);
}

// Its topic_id is a notification slot.
constexpr bool takesNotificationSlot(MessageType type) {
  return isAcknowledgement(answerTo(type)) && !expectsNoAnswer(type);
}

// ---- Status of an answer; also the reason with which a map request ends ----

inline constexpr std::int32_t statusSuccess = 0;
inline constexpr std::int32_t statusNotConnected = 1;
inline constexpr std::int32_t statusUnknownNode = 6;
inline constexpr std::int32_t statusTimedOut = 9;
inline constexpr std::int32_t statusVersionTooHigh = 10;

}  // namespace kx::twb::cm
