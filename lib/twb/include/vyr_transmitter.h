// The transmitter: an instance publishes topics, and a topic carries messages of any size.
//
// Every structure with a header is first filled by vyrInitStructure. Operations answer 0, or -1 with a code
// in *error (which may be null), and may be called from any thread. The library copies whatever a structure
// points to before the call returns.
//
// Event callbacks run on a thread of the instance. When its event queue is full, and for send failures with
// SYNCEVENTLEVEL=2, they run on the thread that raised the event. A callback may read statistics. A blocking
// submit there may wait for its own thread: use non_blocking.
#pragma once

#include <stdint.h>

#include "vyr_common.h"
#include "vyr_coordination.h"
#include "vyr_receiver.h"

#ifdef __cplusplus
extern "C" {
#endif

#define VYR_HOSTNAME_STR_LEN 256

// vyrTConfig.LimitTransRate. A dynamic limit gives way while receivers ask for repairs.
#define VYR_RATE_DISABLED 0
#define VYR_RATE_STATIC 1
#define VYR_RATE_DYNAMIC 2

// history_cleaning_policy: history_size_packets and history_time_milli are upper bounds, or lower ones.
#define VYR_HISTORY_MAXIMAL_LIMIT 0
#define VYR_HISTORY_MINIMAL_LIMIT 1

// tx_message_number
#define VYR_TX_SQN_NONE 0
#define VYR_TX_SQN_SEND 1

// vyrMessageProperty.type
#define VYR_PROPERTY_INT32 1
#define VYR_PROPERTY_INT64 2
#define VYR_PROPERTY_DOUBLE 3
#define VYR_PROPERTY_BYTES 4

// In a change of topic parameters: leave this field as it is.
#define VYR_VALUE_UNCHANGED (-10101)

// After its topic is closed, a handle may come to name the next topic in the same slot.
typedef struct vyrTxTopicHandle {
  int32_t slot;
  int32_t instance;
} vyrTxTopicHandle;

// ---- Parameters ----

typedef struct vyrTConfig {
  vyrStructHeader header;
  int32_t Protocol;
  int32_t IPVersion;
  int32_t DataPort;  // of topics that name none
  int32_t LogLevel;
  int32_t LimitTransRate;
  int32_t TransRateLimitKbps;
  int32_t PacketSizeBytes;  // 300 to 65,000
  int32_t McastSocketTTL;
  int32_t MulticastLoop;  // receivers on this host hear what is sent to a group
  int32_t HeartbeatTimeoutMilli;
  int32_t MaxMemoryAllowedKBytes;  // at least 1.2 x (MinimalHistoryKBytes + MAXPENDINGQUEUEKBYTES)
  int32_t MinimalHistoryKBytes;
  vyrEventHandler on_event;
  void* event_user;
  const char* const* AncillaryParams;  // "key=value"; they override the advanced file
  int32_t Nparams;
  char AdvanceConfigFile[1024];  // "NONE": vyrTadvanced.cfg in the working directory, if there is one
  char MulticastInterface[64];   // without networkInterfaces: the first interface
  const char* const* supplementalInterfaces;
  int32_t supplementalInterfacesLength;
  int32_t networkInterfacesLength;
  const char* instanceName;
  const struct twbCMParameters* twbcm_params;
  const vyrNetworkIf* networkInterfaces;
  int32_t direct_send_sockets;  // 1: topics may have use_direct_send
  int32_t LBLayerMaxMemoryKBytes;
  int32_t LBLayerBuffersSizeBytes;
} vyrTConfig;

typedef struct vyrTxDestination {
  vyrStructHeader header;
  char dest_address[VYR_HOSTNAME_STR_LEN];
  int32_t dest_data_port;    // below 1: the instance's DataPort
  int32_t dest_repair_port;  // below 1: the data port
  int32_t use_shared_memory;
  int32_t enable_standby;       // gets no data until it answers, nor after it has missed its probes
  int32_t is_active;            // written by the transmitter
  int32_t probe_timeout_milli;  // 0: all others wait for a TCP destination that hangs, without a limit
  char network_interface[64];
  vyrShmInfo* shm_info;
  const char* backup_network_interface;  // no effect
  int32_t backup_in_use;
  int32_t primary_if_id;  // a net_if_id, on an instance with networkInterfaces
  int32_t backup_if_id;
  int32_t lb_partition_id;
} vyrTxDestination;

// A message goes to one destination of a load-balanced partition, and to all of a broadcast partition.
enum { VYR_LB_PART_LOADBALANCED = 0, VYR_LB_PART_BROADCAST = 1 };

#define VYR_STRUCT_LB_PARTITION 23
typedef struct vyrLBPartition {
  vyrStructHeader header;
  char topic_name[256];  // under which its receivers get the messages; 1 to 249 characters
  int32_t partition_id;  // from 1; a destination names it in lb_partition_id
  int32_t type;
  int32_t window_size;  // the most unacknowledged messages of one destination; 1 to 32,000
} vyrLBPartition;

// A message leaves the history when its receivers have acknowledged it, or when the application has.
enum { VYR_LB_HISTCLEAN_AUTOMATIC = 0, VYR_LB_HISTCLEAN_MANUAL = 1 };

#define VYR_STRUCT_LB_PARAMS 22
typedef struct vyrLBParams {
  vyrStructHeader header;
  int32_t pending_qsize;  // messages that may wait for a destination
  int32_t history_qsize;  // above 0: what a failed receiver has not acknowledged goes to another
  int32_t histclean_policy;
  int32_t partitions_length;  // up to 64; 0: one load-balanced partition with id 0 and the topic's name
  const vyrLBPartition* partitions;
} vyrLBParams;

// It has defaults, and no operation takes it.
#define VYR_STRUCT_LB_RESERVED_PARAMS 24
typedef struct vyrLBReservedParams {
  vyrStructHeader header;
  int32_t words[36];
} vyrLBReservedParams;

// Below API version 2400 it ends before unacked_data_kbytes.
typedef struct vyrTxTopicParameters {
  vyrStructHeader header;
  int32_t transport;
  int32_t feedback_mode;
  int32_t reliability;
  int32_t brisk_lane_mode;
  int32_t enable_msg_properties;
  int32_t is_late_join;  // a receiver that comes late asks for the whole history
  char dest_address[VYR_HOSTNAME_STR_LEN];
  char topic_name[256];  // 1 to 250 characters
  vyrEventHandler on_event;
  void* event_user;
  int32_t heartbeat_timeout_milli;
  int32_t heartbeat_interval_milli;
  int32_t dest_data_port;
  int32_t dest_repair_port;
  int32_t ack_timeout_milli;
  int32_t ack_interval_milli;
  int32_t ack_probe_milli;
  int32_t max_ack_retries;  // above 0: then drop what nobody acknowledges
  int32_t history_size_packets;
  int32_t history_time_milli;
  int32_t handshake_timeout_milli;
  int32_t single_source_tier_topic;
  const char* network_interface;
  const char* backup_network_interface;  // no effect
  const void* authentication_message;    // sent in the clear
  int32_t authentication_message_length;
  int32_t p2pId_length;
  const void* p2pId;
  int32_t app_controlled_batch;  // a packet leaves only when it is full, or with fast_ack
  int32_t mbu_ipver;
  int32_t mbu_repair_policy;       // 0: repairs go to who asked; 1: to all
  int32_t mbu_destination_policy;  // 1: a destination stays until it was removed as often as added
  int32_t num_ackers;
  int32_t num_mandatory_ackers;
  vyrShmInfo* shm_info;
  int32_t fast_ack_notification;
  int32_t tmap_level;
  int32_t history_cleaning_policy;
  int32_t tx_message_number;
  const vyrTxDestination* destination_info;  // in place of the address, ports, interfaces and shm_info above
  const char* display_name;
  int32_t use_direct_send;       // the submitting thread sends
  int32_t logging_control;       // 1: left out of the snapshot report
  const vyrLBParams* lb_params;  // with VYR_TRANSPORT_MBU_LB
  int32_t unacked_data_kbytes;
  int32_t tier_filter;  // only a tier reads it: receivers may filter this topic
} vyrTxTopicParameters;

// It has defaults, and no operation takes it.
#define VYR_STRUCT_TX_RESERVED_PARAMS 7
typedef struct vyrTxReservedParams {
  vyrStructHeader header;
  int32_t words[8];
} vyrTxReservedParams;

// ---- Messages ----

typedef struct vyrMessageProperty {
  vyrStructHeader header;
  int32_t type;
  int32_t value_length;  // of bytes
  union {
    int32_t int32;
    int64_t int64;
    double float64;
    const void* bytes;
  } value;
  const char* name;  // not terminated
  int16_t name_length;
  int16_t id;         // 0: known by its name; -149 to -100 and -1499 to -1000: predefined
  int32_t type_code;  // the application's own; its low byte travels
} vyrMessageProperty;

typedef struct vyrBKLName {
  vyrStructHeader header;
  int16_t length;  // 1 to 2,000
  int16_t offset;  // of the name within the message; negative: it is at `name`
  const char* name;
} vyrBKLName;

typedef struct vyrTxMessage {
  vyrStructHeader header;
  uint64_t* msg_sqn;  // if not null, receives the message's number
  const void* data;
  int32_t data_length;
  int32_t bitmap_length;  // 1 to 254
  const uint8_t* bitmap;
  const uint32_t* label;
  uint8_t fast_ack;        // the packet leaves at once, and asks for an acknowledgement
  int32_t fragment_count;  // above 0: the message is these fragments, not `data`
  const void* const* fragments;
  const int32_t* fragment_lengths;
  const vyrMessageProperty* properties;
  int32_t property_count;
  uint32_t packet_sqn;   // out: the sequence number of the message's last packet
  int32_t non_blocking;  // error 161 in place of waiting for room, 162 when there can never be enough
  uint32_t pacing_rate;  // packets a second for the pieces of a large message; 0: as fast as they go
  const vyrBKLName* name;
} vyrTxMessage;

// ---- Statistics ----

// Counts run since the last reset, unless they are totals.
typedef struct vyrTxTopicStatistics {
  uint64_t timestamp;
  uint8_t stream_id[8];
  uint64_t messages_sent;
  uint64_t bytes_sent;
  uint64_t repair_bytes;
  uint64_t msg_sqn;  // of the next message
  int32_t transport;
  int32_t feedback_mode;
  int32_t reliability;
  int32_t brisk_lane_mode;
  int32_t txw_trail;
  int32_t txw_lead;
  int32_t last_ack_sqn;
  int32_t spm_sqn;
  int32_t spm_size;
  int32_t late_join_mark;
  int32_t naks_received;  // sequence numbers that were asked for
  int32_t repair_packets;
  int32_t history_packets;
  int32_t pending_packets;  // 0: all has left but a batch that waits for the application
  int32_t packet_rate;
  int32_t rate_kbps;
  int32_t batch_time_micro;
  int32_t heartbeat_timeout_milli;
  int32_t dest_data_port;
  int32_t dest_repair_port;
  char dest_addr[64];
  char stream_id_str[24];
  char topic_name[256];
  int32_t num_destinations;        // of an MBU topic
  int32_t destinations_capacity;   // in
  vyrTxDestination* destinations;  // in; each shm_info is null or has room for a description
  int32_t destinations_copied;
  int32_t acks_received;
  int32_t active_ackers;
  int32_t total_repair_packets;
  const vyrTxTopicParameters* topic_params;  // the topic's own, until it is closed
  uint64_t packets_sent;
  uint64_t total_packets_sent;
  uint64_t total_messages_sent;
  uint64_t total_bytes_sent;
  uint64_t lb_last_ack_msg;
} vyrTxTopicStatistics;

typedef struct vyrTxStatistics {
  uint64_t timestamp;
  uint8_t global_id[8];
  uint64_t msgs_sent;
  uint64_t bytes_sent;
  int32_t instance_id;
  int32_t nak_port;
  int32_t data_port;
  int32_t num_streams;
  int32_t memory_alert;
  int32_t packet_rate;
  int32_t rate_kbps;
  int32_t token_bucket_rate;  // kbps
  int32_t packets_sent;
  int32_t repair_packets;
  int32_t naks_received;
  int32_t num_buffers;
  int32_t buffers_in_use;
  int32_t topics_copied;
  vyrTxTopicStatistics* topics;  // in, for with_topics
  int32_t topics_capacity;       // in
  char local_address[64];
  int32_t acks_received;
  const char* instanceName;  // the instance's own, until it is stopped; so is DWTCluster
  const char* DWTCluster;
  int32_t DWTLevel;
  int32_t twbcm_client_status;
  int32_t maximal_packet_rate;
  int32_t maximal_rate_kbps;
  uint64_t total_msgs_sent;
  uint64_t total_bytes_sent;
  uint64_t total_packets_sent;
  uint64_t total_repair_packets;
} vyrTxStatistics;

typedef struct vyrTxTopicAckStatistics {
  int32_t txw_lead;
  int32_t last_ack_sqn;
  int32_t acks_received;
  int32_t ack_alert_on;
  uint64_t lb_last_ack_msg;
} vyrTxTopicAckStatistics;

// Reports that the caller provides; any may be null.
typedef struct vyrTxLatencyInfo {
  VyrLatencyReport* hist_msgQ;         // messages in a packet
  VyrLatencyReport* hist_packetQ;      // packets that waited before it
  VyrLatencyReport* hist_submit2sent;  // from monitor level 2
  VyrLatencyReport* hist_submit2pack;  // from monitor level 3
} vyrTxLatencyInfo;

typedef struct vyrTConfigStatistics {
  int32_t instance_id;
  int32_t Protocol;
  int32_t IPVersion;
  int32_t DataPort;
  int32_t LogLevel;
  int32_t LimitTransRate;
  int32_t TransRateLimitKbps;
  int32_t PacketSizeBytes;
  int32_t McastSocketTTL;
  int32_t MulticastLoop;
  int32_t HeartbeatTimeoutMilli;
  int32_t MaxMemoryAllowedKBytes;
  int32_t MinimalHistoryKBytes;
  int32_t RecvSocketBufferSizeKbyte;
  int32_t SendSocketBufferSizeKbyte;
  int32_t MaxPendingQueueKBytes;
  int32_t MaxStreamsPerTransmitter;
  int32_t ThreadPriority;
  int32_t MaxFireOutThreads;
  int32_t StreamsPerFireout;
  int32_t PacketsPerRound;
  int32_t PacketsPerRoundWhenCleaning;
  int32_t RdataSendPercent;
  int32_t CleaningMarkPercent;
  int32_t MinTrimSize;
  int32_t MaintenanceLoop;
  int32_t InterHeartbeatAmbientMilli;
  int32_t InterHeartbeatMinMilli;
  int32_t InterHeartbeatMaxMilli;
  int32_t SnapshotCycleMilli_tx;
  int32_t PrintStreamInfo_tx;
  int32_t RepairAlertRateHigh;
  int32_t RepairAlertRateLow;
  int32_t BatchingMode;
  int32_t MinBatchingMicro;
  int32_t MaxBatchingMicro;
  int32_t BatchYield;
  int32_t evntStrucQsize;
  int32_t evntQsize;
  int32_t FireoutPollMicro;
  int32_t FixedRepairPort;
  int32_t DefaultLogLevel;
  char LogFile[1024];
  char MulticastInterface[64];
  char AdvanceConfigFile[1024];
  char HostInformation[256];
  char OsInformation[256];
  char VyrVersion[64];
  uint64_t ThreadAffinity;
  const char* instanceName;
  int32_t SyncEventLevel;
  int32_t DWTLevel;
  const char* DWTCluster;
  const char* StreamIdManagementPath;  // null when stream identifiers are not managed
  int32_t direct_send_sockets;
  int32_t IbSendSocketBufferSizeKbyte;
  int32_t TcpSendSocketBufferSizeKbyte;
  int32_t UdpRecvSocketBufferSizeKbyte;
  int32_t IbRecvSocketBufferSizeKbyte;
  int32_t TcpRecvSocketBufferSizeKbyte;
  int32_t RepairSuppressionMicro;  // not filled
  int32_t MaxFireOutQueues;
  int32_t LBThreadPollMicro;
  int32_t LBThreadPriority;
  uint64_t LBThreadAffinity;
  int32_t LatencyMonSampleRate;
  int32_t HistoryTrimmingIntervalMilli;
  int32_t ThreadTerminationTimeoutMilli;
} vyrTConfigStatistics;

// ---- Operations ----

// A process may have ten instances.
int vyrTxInit(int32_t* instance, const vyrTConfig* config, vyrLogHandler on_log, void* log_user, int* error);
// Sends and repairs for drain_milli more, at least 500. What is still pending then is dropped, and a submit
// that still waits fails with 121. Error 133: a thread is held up, as in an event callback; call it again.
// From the first moment a new topic is refused with 151, and a second stop with 133. All other operations go
// on while it drains, and then fail with 151.
int vyrTxStop(const int32_t* instance, int32_t drain_milli, int* error);

int vyrTxCreateTopic(const int32_t* instance, const vyrTxTopicParameters* parameters, vyrTxTopicHandle* topic,
                     int* error);
// Returns at once. The topic sends and repairs for linger_milli more, at least 250. What is still pending
// then is dropped, and a submit that still waits fails with 121. Events that were raised before the close may
// come until vyrTxStop has returned 0, so event_user lives as long.
int vyrTxCloseTopic(const vyrTxTopicHandle* topic, int32_t linger_milli, int* error);

// 0 means accepted, not yet sent. Both wait while the topic's share of the pending queue is full.
int vyrTxSubmitMessage(const vyrTxTopicHandle* topic, vyrTxMessage* message, int* error);
int vyrTxSubmitMsg(const vyrTxTopicHandle* topic, const void* data, int32_t length, int* error);

// Texts are "key=value". Threads, pools, queues, log file and plug-in stay as they were made.
int vyrTxChangeConfigurationParameters(const int32_t* instance, int32_t count, const char* const* texts,
                                       int* error);
int vyrTxChangeLogLevel(const int32_t* instance, int32_t level, int* error);

int vyrTxGetStatistics(const int32_t* instance, vyrTxStatistics* report, int with_topics, int* error);
int vyrTxGetTopicStatistics(const vyrTxTopicHandle* topic, vyrTxTopicStatistics* report, int* error);
int vyrTxGetTopicAckStatistics(const vyrTxTopicHandle* topic, vyrTxTopicAckStatistics* report, int* error);
int vyrTxResetStatistics(const int32_t* instance, int* error);
int vyrTxResetTopicStatistics(const vyrTxTopicHandle* topic, int* error);

int vyrTxSetLatencyMonitoringParams(const vyrTxTopicHandle* topic, const vyrLatencyMonParams* mon_params,
                                    int* error);
int vyrTxGetLatencyMonitoringParams(const vyrTxTopicHandle* topic, vyrLatencyMonParams* mon_params,
                                    int* error);
int vyrTxGetLatencyInfo(const vyrTxTopicHandle* topic, vyrTxLatencyInfo* latency_info, int* error);

#ifdef __cplusplus
}
#endif
