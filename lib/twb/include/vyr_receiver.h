/* The receiver: its configuration, topics, messages, statistics and operations. Included by vyr.h.
 *
 * Operations return 0, or -1 with a VYR_ERR_ code in *error (which may be null). Those that say so return
 * VYR_BUSY when the call may be repeated. */
#ifndef VYR_RECEIVER_H
#define VYR_RECEIVER_H

#include <stdint.h>

#include "vyr_common.h"

#ifdef __cplusplus
extern "C" {
#endif

struct twbCMParameters;
struct vyrMessageProperty;

/* Interfaces and ports */

enum { VYR_PORT_TYPE_MULTICAST = 1, VYR_PORT_TYPE_UNICAST = 2, VYR_PORT_TYPE_SHM = 3 };
enum { VYR_PORT_PRIORITY_LOW = 1, VYR_PORT_PRIORITY_NORMAL = 2, VYR_PORT_PRIORITY_HIGH = 3 };
enum { VYR_POLL_YIELD = 1, VYR_POLL_BUSY = 2 };
enum { VYR_PORT_THREAD_SHARED = 1, VYR_PORT_THREAD_DEDICATED = 2, VYR_PORT_THREAD_EXCLUSIVE = 3 /* as 2 */ };

typedef struct vyrNetworkIf {
  vyrStructHeader header;
  int32_t net_if_id; /* at least 1 */
  int32_t protocol;
  const char* network_interface;
  int32_t is_bond;
} vyrNetworkIf;

typedef struct vyrShmInfo {
  int32_t is_unicast; /* vyrInitStructure leaves the API version here: clear it for several readers */
  int32_t size;
  char name[256];
  int32_t fault_detection_policy; /* 0 to 2 */
  vyrStructHeader header;
  int32_t single_sender;
} vyrShmInfo;

typedef struct vyrPort {
  int32_t port_number; /* 0: a unicast port takes one of its range */
  int32_t priority;
  int32_t type;
  int32_t port_range_low;
  int32_t port_range_high;
  int32_t assigned_port; /* set by the receiver, in its own copy */
  char networkInterface[64];
  vyrShmInfo* shm_info;
  const char* backupInterface; /* no effect */
  int32_t backup_in_use;
  vyrStructHeader header;
  int32_t port_id; /* set by the receiver, in its own copy */
  int32_t primary_if_id;
  int32_t backup_if_id;
  int32_t poll_micro;         /* from version 2501 */
  int32_t poll_policy;        /* from version 2601 */
  int32_t port_thread_policy; /* from version 2601 */
} vyrPort;

/* Instances */

/* Values of ackFeedback and nackFeedback. A topic's default is its instance's value. */
enum { VYR_RX_FEEDBACK_DEFAULT = 0, VYR_RX_FEEDBACK_ON = 1, VYR_RX_FEEDBACK_OFF = 2 };

typedef struct vyrRConfig {
  vyrStructHeader header;
  int32_t Protocol;
  int32_t IPVersion;
  int32_t DataPort;
  int32_t LogLevel;
  int32_t SocketBufferSizeKBytes;
  int32_t MulticastLoop;
  int32_t MaxMemoryAllowedKBytes; /* must hold 8,192 packets of RecvPacketSize */
  int32_t Nparams;
  const char* const* AncillaryParams; /* "key=value" */
  vyrEventHandler on_event;
  void* event_user;
  vyrPort* UdpPorts;
  int32_t UdpPortsLength;
  char MulticastInterface[64];
  char AdvanceConfigFile[1024];
  int32_t p2pId_length;
  const void* p2pId;
  int32_t ackFeedback;
  int32_t nackFeedback;
  const char* instanceName; /* a second receiver of the same name fails with 201 */
  struct twbCMParameters* twbcm_params;
  vyrNetworkIf* networkInterfaces;
  int32_t networkInterfacesLength;
  int32_t suspend_on_startup;
} vyrRConfig;

/* Streams and messages */

/* Bits of a stream's options. */
enum { VYR_STREAM_ORDER_INFO = 1, VYR_STREAM_IPV6_GROUP = 2, VYR_STREAM_NOT_MULTICAST = 4 };

/* A stream is what one topic of one transmitter sends. Also parameter 1 of VYR_NEW_SOURCE. */
typedef struct vyrStreamInfo {
  uint8_t stream_id[8];
  int32_t port;
  void* user;
  const char* source_address;
  const char* topic_name;
  int32_t brisk_lane_mode;
  int32_t msg_properties_enabled;
  int32_t options;
  int32_t has_msg_numbers;
} vyrStreamInfo;

/* What accept_stream is shown. It is valid during the call only. */
typedef struct vyrStreamOffer {
  uint8_t stream_id[8];
  int32_t port;
  void* user; /* null on entry; when set, the stream's callbacks get it instead of the topic's */
  char source_address[64];
  char topic_name[256];
  int32_t brisk_lane_mode;
  int32_t msg_properties_enabled;
  int32_t options;
  int32_t has_msg_numbers;
  const void* authentication_message;
  int32_t authentication_message_length;
} vyrStreamOffer;

typedef struct vyrMessage {
  uint64_t msg_sqn;
  const void* data;
  uint32_t length;
  uint32_t label; /* of a Brisklane label stream, in host order */
  const vyrStreamInfo* stream_info;
  int32_t selected;
  uint32_t header_length;     /* Brisklane tag and property block, which end where the data begins */
  uint32_t order_info_length; /* of a tier's order information, which then stands between the two */
  uint32_t ack_sqn;           /* by which a tier with acknowledgements knows the message */
} vyrMessage;

enum { VYR_MAX_PACKET_MESSAGES = 256 };

enum {
  VYR_PACKET_POOLED = 0x01,     /* its bytes lie in a buffer of the instance's pool */
  VYR_PACKET_NO_ACK = 0x02,     /* its return acknowledges nothing */
  VYR_PACKET_FROM_STORE = 0x04, /* it belongs to the late join, and is copied before delivery */
  VYR_PACKET_NO_STREAM = 0x08,  /* it came by no live stream */
  VYR_PACKET_DURABLE_ACK = 0x10 /* its return moves the durable subscription's position */
};

/* The messages of one received packet, or one message that came in several. The application only reads it. */
typedef struct vyrPacket {
  uint64_t expiry_time;
  void* receive_packet;
  void* stream;
  const vyrStreamInfo* stream_info;
  uint32_t instance_handle; /* the instance in the low byte, the topic above it */
  uint32_t flags;
  uint32_t first_sqn;
  uint32_t last_sqn;
  int32_t msg_count;
  vyrMessage messages[VYR_MAX_PACKET_MESSAGES];
  double receive_time; /* seconds; 0 unless latency monitoring sampled the packet */
  double submit_time;
} vyrPacket;

/* Topics */

/* reliability_level: VYR_UNRELIABLE, VYR_RELIABLE_NOT_ORDERED, VYR_RELIABLE_ORDERED or VYR_RELIABLE_FAILOVER.
 */

enum {
  VYR_FILTER_BY_STREAM_NONE = 0,
  VYR_FILTER_BY_STREAM_BKL = 1,        /* streams of any Brisklane mode are taken */
  VYR_FILTER_BY_STREAM_PROPERTIES = 2, /* streams with and without properties are taken */
  VYR_FILTER_BY_STREAM_ALL = 9
};
enum { VYR_MSG_SQN_BY_TOPIC = 0, VYR_MSG_SQN_BY_STREAM = 1 };

/* Non-zero accepts the stream. */
typedef int (*vyrAcceptStream)(vyrStreamOffer* stream, void* accept_user);
/* Message and packet are valid during the call only. */
typedef void (*vyrOnMessage)(const vyrMessage* message, void* user);
typedef void (*vyrOnPacket)(vyrPacket* packet, void* user);
/* Packets wait for rx_topic_take_packet, or the topic is closing. */
typedef void (*vyrOnData)(void* user);
typedef void (*vyrOnTierMsgLoss)(uint64_t first_msg_id, uint64_t count, void* user);
typedef uint32_t (*vyrFlowHash)(const void* name, int32_t length, uint32_t seed);

/* What SELECT_BY_FILTER names. The function answers 1 (true), 0 (false) or -1 (unknown). */
typedef struct vyrAppFilter {
  void* user;
  int (*filter)(const struct vyrMessageProperty* property, void* user);
  int32_t filter_id;
} vyrAppFilter;

/* With all_props_filter, which selects by answering other than 0, the selector text is not read. */
typedef struct vyrMsgSelector {
  vyrStructHeader header;
  const char* selector;
  vyrAppFilter* app_filters;
  int (*all_props_filter)(const struct vyrMessageProperty* properties, int32_t count, void* user);
  void* all_props_user;
  int32_t app_filters_length;
} vyrMsgSelector;

enum {
  VYR_STORE_POSITION_STREAM = 1, /* after message `sequence` of the stream */
  VYR_STORE_POSITION_TOPIC = 4   /* after message `sequence` of a failover topic */
};

/* Where a message store begins to replay a topic. Other kinds mean what the store makes of them. */
typedef struct vyrStorePosition {
  int32_t start_position; /* the kind */
  int64_t starttime;      /* nanoseconds since 1970, by the store's clock */
  int64_t endtime;        /* ignored: a replay ends where live reception takes over */
  uint8_t stream_id[8];
  int64_t sequence;
  uint8_t reserved[24];
} vyrStorePosition;

/* Bits of a topic's `durable`. Bits 16 to 18 select the identifiers by which the manager keeps the position;
 * none means all three. */
enum {
  VYR_DURABLE = 1,
  VYR_DURABLE_MAY_START_ANEW = 2, /* without a stored position: from ms_latejoin_position, or else live */
  VYR_DURABLE_QUALIFIER_SHIFT = 16
};

/* Exactly one of on_message, on_packet and on_data is set; a topic's calls of it never overlap.
 *
 * accept_stream, and on_event when the event queue is full, run under the receiver's locks. Of this header
 * they may call only vyrRxReturnPacket, vyrRxGetMessageProperties, the vyr_RxSet and the rx_topic_
 * operations.
 *
 * A topic's close calls on_data once more, and other threads' operations wait meanwhile: it must not wait for
 * them. */
typedef struct vyrRxTopicParameters {
  vyrStructHeader header;
  int32_t reliability_level;
  int32_t brisk_lane_mode;
  char topic_name[256];
  vyrAcceptStream accept_stream;
  void* accept_user;
  vyrEventHandler on_event;
  void* event_user;
  vyrOnMessage on_message;
  vyrOnPacket on_packet;
  vyrOnData on_data;
  void* user;
  vyrMsgSelector* msg_selector;
  int32_t enable_msg_properties;
  int32_t notify_per_packet;
  int32_t goback_time_milli;
  int32_t max_pending_packets;
  int32_t max_queueing_time_milli;
  int32_t stream_join_backtrack;
  int32_t app_level_ack;
  int32_t ackFeedback;
  int32_t nackFeedback;
  int32_t filter_by_stream_mode;
  int32_t mandatory_acker;
  int32_t tmap_level;
  int32_t tmap_unicast_only;
  int32_t msg_sqn_policy;
  int32_t mslj_pos_size;
  int32_t logging_control; /* 1 keeps the topic's streams out of the snapshot report */
  /* From version 2500. */
  vyrStorePosition* ms_latejoin_position; /* mslj_pos_size of them */
  const char* object_name;                /* unique; made up when null */
  int32_t durable;
  int32_t position_update_interval_milli;
  int32_t position_update_interval_packets;
  vyrFlowHash flow_hash; /* null: FNV-1a */
  /* Only a tier reads these. */
  int32_t total_order;
  vyrOnTierMsgLoss on_tier_msg_loss;
} vyrRxTopicParameters;

typedef struct vyrRxTopicHandle {
  int32_t topic; /* -1 once it is closed */
  int32_t instance;
} vyrRxTopicHandle;

/* Statistics. Counts run from the last reset, totals from the start. */

typedef struct vyrRStreamStats {
  uint64_t timestamp;
  uint8_t stream_id[8];
  uint64_t messages_delivered;
  uint64_t bkl_msgs_filtered;
  uint64_t messages_received;
  uint64_t msgs_bytes_received;
  int32_t transport;
  int32_t feedback_mode;
  int32_t reliability;
  int32_t brisk_lane_mode;
  uint32_t txw_trail;
  uint32_t txw_lead;
  uint32_t rxw_tail;
  uint32_t rxw_nak_tail;
  uint32_t rxw_ack_sent;
  uint32_t rxw_head;
  uint32_t packets_processed;
  uint32_t packets_delivered;
  uint32_t packets_dropped;
  uint32_t packets_lost;
  uint32_t packets_duplicate;
  uint32_t naks_created;
  uint32_t nak_packets_sent;
  uint32_t repair_packets_requested;
  uint32_t repair_packets_received;
  int32_t ha_failovers_recorded;
  int32_t ha_repair_requested;
  int32_t src_nak_port;
  char src_addr[64];
  char dest_addr[64];
  char stream_id_str[24];
  char topic_name[256];
  int32_t ackFeedback;
  int32_t nackFeedback;
  int32_t packets_repaired;
  uint64_t total_messages_received;
  uint64_t total_messages_delivered;
  uint64_t total_msgs_bytes_received;
  uint64_t total_repair_packets_received;
  uint64_t total_repair_packets_requested;
} vyrRStreamStats;

typedef struct vyrRxTopicStatistics {
  uint64_t timestamp;
  uint64_t msg_sqn;
  int32_t instance_id;
  int32_t reliability;
  int32_t brisk_lane_mode;
  int32_t bkl_labels_accepted;
  int32_t ha_messages_lost;
  int32_t num_streams;
  int32_t ready_packets;
  int32_t trimmed_packets;
  int32_t streams_written;
  vyrRStreamStats* streams; /* set by the caller, or null */
  int32_t streams_capacity; /* set by the caller */
  char topic_name[256];
  int32_t ackFeedback;
  int32_t nackFeedback;
  int32_t packets_lost;
  uint64_t messages_received;
  uint64_t messages_delivered;
  void* tier_statistics;                    /* not written */
  const vyrRxTopicParameters* topic_params; /* the topic's own copy, valid until it is closed */
} vyrRxTopicStatistics;

typedef struct vyrRxStatistics {
  uint64_t timestamp;
  uint8_t global_id[8];
  uint64_t msgs_received;
  uint64_t bytes_received;
  int32_t instance_id;
  int32_t num_topics;
  int32_t num_streams;
  int32_t num_rejected;
  int32_t memory_alert;
  int32_t packets_received;
  int32_t packets_processed;
  int32_t packets_dropped;
  int32_t packets_lost;
  int32_t packets_duplicate;
  int32_t packet_rate;
  int32_t rate_kbps;
  int32_t nack_rate;
  int32_t repair_req_rate;
  int32_t nak_packets_sent;
  int32_t repair_packets_received;
  int32_t num_buffers;
  int32_t buffers_in_use; /* each thread that waits at a port holds one */
  int32_t streams_written;
  vyrRStreamStats* streams; /* set by the caller, or null */
  int32_t streams_capacity; /* set by the caller */
  char local_address[64];
  int32_t ackFeedback;
  int32_t nackFeedback;
  const char* instance_name;
  int32_t twbcm_client_status;
  int32_t repair_packets_requested;
  int32_t packets_repaired;
  int32_t out_of_order_packets;
  int32_t maximal_packet_rate;
  int32_t maximal_rate_kbps;
  uint64_t total_msgs_received;
  uint64_t total_bytes_received;
  uint64_t total_packets_received;
  uint64_t total_packets_processed;
  uint64_t total_packets_lost;
  uint64_t total_repair_packets_requested;
  uint64_t total_repair_packets_received;
  int32_t packets_in_app;
  int32_t is_suspended;
  int32_t num_pp_threads;
  int32_t num_ma_threads;
} vyrRxStatistics;

/* The caller provides the reports that it wants. */
typedef struct vyrRxLatencyInfo {
  VyrLatencyReport* hist_packetQ;
  VyrLatencyReport* hist_receive2process;
  VyrLatencyReport* hist_appQ2process;
  VyrLatencyReport* hist_sent2receive;
} vyrRxLatencyInfo;

typedef struct vyrRConfigStatistics {
  int32_t instance_id;
  int32_t Protocol;
  int32_t IPVersion;
  int32_t DataPort;
  vyrPort UdpPorts[16]; /* with their assigned_port and port_id */
  int32_t UdpPortsLength;
  int32_t LogLevel;
  int32_t SocketBufferSizeKBytes;
  int32_t MulticastLoop;
  int32_t MaxMemoryAllowedKBytes;
  int32_t NumExthreads;
  int32_t ThreadPriority;
  int32_t RecvPacketSize;
  int32_t recvBuffsQsize; /* always 0 */
  int32_t nackQsize;
  int32_t recvQsize; /* always 0 */
  int32_t rsrvQsize;
  int32_t fragQsize;
  int32_t packQsize;
  int32_t SocketBufferSize;
  int32_t HeartbeatTimeoutMilli;
  int32_t BaseWaitMili;
  int32_t LongWaitMili;
  int32_t BaseWaitNano;
  int32_t LongWaitNano;
  int32_t SnapshotCycleMilli_rx;
  int32_t PrintStreamInfo_rx;
  int32_t MemoryCrisisCycle;
  int32_t MemoryAlertPctLow;
  int32_t MemoryAlertPctHigh;
  int32_t NackAlertRateLow;
  int32_t NackAlertRateHigh;
  int32_t NackGenerCycle;
  int32_t TaskTimerCycle;
  int32_t NackTimeoutBOF;
  int32_t NackTimeoutNCF;
  int32_t NackTimeoutData;
  int32_t NackTimeoutEvent;
  int32_t NackRetriesNCF;
  int32_t NackRetriesData;
  int32_t MaxNacksPerCycle;
  int32_t MaxSqnPerNack;
  int32_t MaxRepairRequestRate;
  int32_t MaxNackRetries;
  int32_t NackRetryIntervalMilli;
  int32_t NackTimeoutMilli;
  int32_t MaxNackGap;
  int32_t LatencyMonSampleRate;
  int32_t RecvPacketNpoll;
  int32_t evntStrucQsize;
  int32_t evntQsize;
  char LogFile[1024];
  char MulticastInterface[64];
  char AdvanceConfigFile[1024];
  char HostInformation[256];
  char OsInformation[256];
  char VyrVersion[64];
  uint64_t ThreadAffinity;
  int32_t ThreadStackSize;
  int32_t MbuFilterMcastAddr;
  const char* instanceName;
  int32_t SyncEventLevel;
  int32_t DWTLevel;
  const char* DWTCluster;
  const void* tier_config; /* always null */
  int32_t RejectedStreamTimeout;
  int32_t IbSendSocketBufferSizeKbyte;
  int32_t TcpSendSocketBufferSizeKbyte;
  int32_t UdpRecvSocketBufferSizeKbyte;
  int32_t IbRecvSocketBufferSizeKbyte;
  int32_t TcpRecvSocketBufferSizeKbyte;
  int32_t TcpReuseAddress;
  int32_t TcpBindRetryTime;
  int32_t RecvPacketPollMicro;
  int32_t UseNoMA;
  int32_t NumMAthreads;
  int32_t ThreadTerminationTimeoutMilli;
} vyrRConfigStatistics;

/* Operations */

/* Creates an instance and starts its threads. A process can have ten. */
int vyrRxInit(int32_t* instance, const vyrRConfig* config, vyrLogHandler on_log, void* log_user, int* error);

/* Closes the topics and frees the instance; no callback runs afterwards. When a callback does not return, or
 * is the caller, or another stop is under way, it fails with 133 and may be repeated. */
int vyrRxStop(int32_t* instance, int* error);

int vyrRxJoinGroup(const int32_t* instance, const char* group, int* error);
int vyrRxLeaveGroup(const int32_t* instance, const char* group, int* error);

int vyrRxCreateTopic(const int32_t* instance, const vyrRxTopicParameters* topic_params,
                     vyrRxTopicHandle* topic_r, int* error);

/* No callback of the topic runs after this has returned 0, but for a get_time that serves the instance.
 * VYR_BUSY while one is still at work, and inside one: the topic then delivers no more, and the call is to be
 * repeated. */
int vyrRxCloseTopic(vyrRxTopicHandle* topic, int* error);

/* Takes the next packet of an on_data topic, waiting for at most wait_milli. With none, *packet is null and
 * the result 0. A closing topic gives 153. May be called inside on_data. */
int rx_topic_take_packet(const vyrRxTopicHandle* topic, vyrPacket** packet, int32_t wait_milli, int* error);

/* Gives back a packet that was taken, and acknowledges it on a topic with app_level_ack. A packet stays valid
 * until then, even when its topic or instance has gone. Does nothing to the packet of on_packet. */
int vyrRxReturnPacket(vyrPacket* packet, int* error);

/* *count becomes the number of properties that the message carries. At most `length` records are filled;
 * names and byte strings point into the message. */
int vyrRxGetMessageProperties(const vyrMessage* message, int32_t* count,
                              struct vyrMessageProperty* properties, int32_t length, int* error);

/* A Brisklane topic delivers only what one of these has let in. They wait for a delivery to end, so inside
 * the topic's own message callback they give VYR_BUSY. In a pattern % is any run of characters, _ is one
 * character, and a backslash takes the meaning from the next. */
int rx_topic_add_label(const vyrRxTopicHandle* topic, uint32_t label, int* error);
int rx_topic_add_bitmap_test(const vyrRxTopicHandle* topic, int32_t byte_index, uint8_t mask, int* error);
int rx_topic_add_flow_pattern(const vyrRxTopicHandle* topic, const char* pattern, int* error);

/* Sets the number of the next message that a failover topic expects. May give VYR_BUSY. */
int vyr_RxSetMsgSqn(const vyrRxTopicHandle* topic, uint64_t msg_sqn, int* error);

int vyrRxChangeConfigurationParameters(const int32_t* instance, int32_t count,
                                       const char* const* config_params, int* error);
int vyrRxChangeLogLevel(const int32_t* instance, int32_t log_level, int* error);

int vyrRxGetStatistics(const int32_t* instance, vyrRxStatistics* report, int with_streams, int* error);
int vyrRxGetTopicStatistics(const vyrRxTopicHandle* topic, vyrRxTopicStatistics* report, int* error);
int vyr_RxGetConfigurationStatistics(const int32_t* instance, vyrRConfigStatistics* config, int* error);
int vyrRxResetStatistics(const int32_t* instance, int* error);
int vyrRxResetTopicStatistics(const vyrRxTopicHandle* topic, int* error);

int vyrRxSetLatencyMonitoringParams(const vyrRxTopicHandle* topic, const vyrLatencyMonParams* mon_params,
                                    int* error);
/* May give VYR_BUSY. */
int vyrRxGetLatencyMonitoringParams(const vyrRxTopicHandle* topic, vyrLatencyMonParams* mon_params,
                                    int* error);
int vyrRxGetLatencyInfo(const vyrRxTopicHandle* topic, vyrRxLatencyInfo* latency_info, int* error);
/* Records that the application has now processed a packet that it took. */
int vyr_RxSetR2ProcTime(const vyrRxTopicHandle* topic, const vyrPacket* packet, int* error);

#ifdef __cplusplus
}
#endif

#endif
