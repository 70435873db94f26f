/* What transmitter and receiver share: structure headers, error codes, constants and events. */
#ifndef VYR_COMMON_H
#define VYR_COMMON_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Parameter structures ---- */

#define VYR_API_VERSION 2603
#define VYR_OLDEST_API_VERSION 2100

#define VYR_STRUCT_MARKER 0x55555555u          /* "UUUU": the structure went through vyrInitStructure */
#define VYR_STRUCT_MARKER_INTERNAL 0x55555556u /* "VUUU": the library made the structure itself */

/* Begins every parameter structure but vyrPort and vyrShmInfo, which have it further in. The version decides
 * how much of the structure exists. */
typedef struct vyrStructHeader {
  int32_t api_version;
  uint32_t marker;
} vyrStructHeader;

/* Type codes. Those without a name belong to the cluster services and the coordination-manager client. */
enum {
  VYR_STRUCT_TX_CONFIG = 1,
  VYR_STRUCT_RX_CONFIG = 2,
  VYR_STRUCT_TX_TOPIC_PARAMETERS = 3,
  VYR_STRUCT_RX_TOPIC_PARAMETERS = 4,
  VYR_STRUCT_TX_MESSAGE = 5,
  VYR_STRUCT_LATENCY_MON_PARAMS = 6,
  VYR_STRUCT_MESSAGE_PROPERTY = 9,
  VYR_STRUCT_TX_DESTINATION = 14,
  VYR_STRUCT_CM_PARAMETERS = 18,
  VYR_STRUCT_PORT = 19,
  VYR_STRUCT_NETWORK_IF = 20,
  VYR_STRUCT_BKL_NAME = 21,
  VYR_STRUCT_SHM_INFO = 26
};

/* Fills a structure with its defaults. Pass VYR_API_VERSION. A refused structure stays as it was. */
int vyrInitStructure(int type, void* structure, int api_version, int* error);

/* ---- Results ---- */

#define VYR_SUCCESS 0
#define VYR_FAILURE (-1)
#define VYR_BUSY (-11) /* the object is in use; the call may be repeated */

enum {
  VYR_ERR_FATAL = 100,
  VYR_ERR_GENERAL = 101,
  VYR_ERR_INTERNAL = 102,
  VYR_ERR_MEMORY = 110,
  VYR_ERR_SOCKET = 111,
  VYR_ERR_SOCKET_CREATE = 112,
  VYR_ERR_QUEUE = 113,
  VYR_ERR_PACKET_SEND = 114,
  VYR_ERR_FILE_NOT_FOUND = 115,
  VYR_ERR_CONFIG_ENTRY = 116,
  VYR_ERR_BAD_PARAMETER = 117,
  VYR_ERR_INTERFACE = 118,
  VYR_ERR_TTL = 119,
  VYR_ERR_LOCAL_INTERFACE = 120,
  VYR_ERR_INTERRUPTED = 121,
  VYR_ERR_BAD_CONTROL_MESSAGE = 122,
  VYR_ERR_CONTROL_MESSAGE_CREATE = 123,
  VYR_ERR_INTERNAL_LIMIT = 124,
  VYR_ERR_THREAD = 125,
  VYR_ERR_STRUCTURE_INIT = 126,
  VYR_ERR_BAD_ADDRESS = 127,
  VYR_ERR_LIBRARY_LOAD = 128,
  VYR_ERR_HAC_INIT = 129,
  VYR_ERR_SUSPEND_IN_PROGRESS = 130,
  VYR_ERR_ARBITRATOR_INIT = 131,
  VYR_ERR_ARBITRATOR_TIMEOUT = 132,
  VYR_ERR_THREADS_ACTIVE = 133,
  VYR_ERR_SHARED_MEMORY = 141,
  VYR_ERR_INSTANCE_INVALID = 150,
  VYR_ERR_INSTANCE_CLOSED = 151,
  VYR_ERR_TOPIC_INVALID = 152,
  VYR_ERR_TOPIC_CLOSED = 153,
  VYR_ERR_TOO_MANY_INSTANCES = 154,
  VYR_ERR_TOO_MANY_STREAMS = 155,
  VYR_ERR_HAC_NAME_EXISTS = 156,
  VYR_ERR_BAD_PROPERTY = 157,
  VYR_ERR_API_VERSION = 158,
  VYR_ERR_GROUP_NOT_JOINED = 159,
  VYR_ERR_ACK_NOT_RECEIVED = 160,
  VYR_ERR_WOULD_BLOCK = 161,
  VYR_ERR_MESSAGE_TOO_LARGE = 162,
  VYR_ERR_LOG_GENERAL = 200,
  VYR_ERR_LOG_ALREADY_CONFIGURED = 201,
  VYR_ERR_LOG_NOT_CONFIGURED = 202,
  VYR_ERR_LOG_BAD_PARAMETER = 203,
  VYR_ERR_LOG_TOO_MANY_COMPONENTS = 204,
  VYR_ERR_LOG_COMPONENT_UNKNOWN = 205,
  VYR_ERR_LOG_TOO_MANY_FILTERS = 206,
  VYR_ERR_TOPIC_MAPPING = 220,
  VYR_ERR_TOPIC_MAPPING_TIMEOUT = 221,
  VYR_ERR_COORDINATION_CLIENT = 222,
  VYR_ERR_MESSAGE_STORE = 230 /* it has no text */
};

/* Writes the text of a code, cut to the buffer and terminated. -1 for a code that does not exist. */
int vyr_error_text(int code, char* buffer, int length);

/* ---- Constants of configurations and topics ---- */

enum {
  VYR_PGM_IP = 0,
  VYR_PGM_UDP = 1,
  VYR_PGM_IB = 2, /* the three InfiniBand protocols are refused */
  VYR_PGM_IB_IP = 4,
  VYR_TCP = 8,
  VYR_TCP_IB = 16,
  VYR_MULTI_PROTOCOL = 99999 /* each network interface names its own */
};

enum {
  VYR_IPver_IPv4 = 1,
  VYR_IPver_IPv6 = 2,
  VYR_IPver_ANY = 3, /* at least one family must work */
  VYR_IPver_BOTH = 4
};

enum {
  VYR_TRANSPORT_MULTICAST = 1,
  VYR_TRANSPORT_UDP_UNICAST = 2,
  VYR_TRANSPORT_MBU = 3,
  VYR_TRANSPORT_SHM = 4,
  VYR_TRANSPORT_MBU_LB = 5
};

enum {
  VYR_UNRELIABLE = 0,
  VYR_RELIABLE = 1,
  VYR_RELIABLE_NOT_ORDERED = 2,
  VYR_RELIABLE_ORDERED = 3,
  VYR_RELIABLE_FAILOVER = 4, /* a receiver's topic; transmitters take one of the next three */
  VYR_RELIABLE_FAILOVER_PRIM = 5,
  VYR_RELIABLE_FAILOVER_BU = 6,
  VYR_RELIABLE_FAILOVER_BU_RPLY = 7
};

enum { VYR_FEEDBACK_ACK = 1, VYR_FEEDBACK_NAK = 2, VYR_FEEDBACK_WAIT1_ACK = 3 };

enum { VYR_BKL_MODE_DISABLED = 0, VYR_BKL_MODE_LABEL = 1, VYR_BKL_MODE_BITMAP = 2, VYR_BKL_MODE_NAME = 3 };

/* ---- Events ---- */

/* Parameter 0 of every event is a text. Behind each type: its further parameters. */
enum {
  VYR_PACKET_LOSS = 1, /* int32 packets */
  VYR_HEARTBEAT_TIMEOUT = 2,
  VYR_VERSION_CONFLICT = 3, /* int32, int32 */
  VYR_RELIABILITY = 4,
  VYR_CLOSED_TRANS = 5,
  VYR_STREAM_ERROR = 6,
  VYR_NEW_SOURCE = 10,              /* the stream's information block */
  VYR_RECEIVE_QUEUE_TRIMMED = 11,   /* int32 packets */
  VYR_PACKET_LOSS_NACK_EXPIRE = 12, /* int32 packets */
  VYR_ACK_RETRIES_EXCEEDED = 13,    /* int32 */
  VYR_STREAM_SUSPEND_NACK = 14,     /* uint64 receiver, int32 duration */
  VYR_STREAM_RESUME_NACK = 15,      /* uint64 receiver */
  VYR_STREAM_EXPELLED = 16,         /* uint64 receiver */
  VYR_FIRST_MESSAGE = 20,           /* uint64 */
  VYR_LATE_JOIN_FAILURE = 21,
  VYR_MESSAGE_LOSS = 22, /* int32 messages */
  VYR_SEND_PACKET_FAILURE = 23,
  VYR_REPAIR_DELAY = 24,     /* int32[3]: count, delay in milliseconds, 0 */
  VYR_MEMORY_ALERT_ON = 25,  /* int32 */
  VYR_MEMORY_ALERT_OFF = 26, /* int32 */
  VYR_NACK_ALERT_ON = 27,    /* int32 */
  VYR_NACK_ALERT_OFF = 28,   /* int32 */
  VYR_REPAIR_ALERT_ON = 29,
  VYR_REPAIR_ALERT_OFF = 30,
  VYR_RELIABILITY_CHANGED = 31,         /* int32 */
  VYR_HANDSHAKE_ESTABLISH_SUCCESS = 50, /* int32, int32 */
  VYR_HANDSHAKE_ESTABLISH_FAILURE = 51, /* int32, int32 */
  VYR_HANDSHAKE_TIMEOUT = 52,
  VYR_ACK_TIMEOUT_ALERT_ON = 53,
  VYR_ACK_TIMEOUT_ALERT_OFF = 54,
  VYR_TOPIC_SEND_SUSPENDED = 55,
  VYR_TOPIC_SEND_RESUMED = 56,
  VYR_STREAM_REJECTED_AT_DESTINATION = 60, /* int32, int32 */
  VYR_MBU_DEST_SEND_FAILURE = 70,          /* vyrTxDestination, as in the next five */
  VYR_MBU_DEST_PROBE_TIMEOUT = 71,
  VYR_MBU_DEST_ACTIVE = 72,
  VYR_MBU_DEST_STANDBY = 73,
  VYR_DEST_REMOVED = 74,
  VYR_TX_SHM_UNUSABLE = 80,
  VYR_RX_SHM_UNUSABLE = 81, /* vyrPort, as in the next two */
  VYR_PORT_REMOVED = 82,
  VYR_PORT_ADDED = 83,
  VYR_TIER_CHECKPOINT_FAILED = 91, /* uint64 message, uint32 own checksum, uint32 the leader's */
  VYR_TIER_TOPIC_RESTARTED = 94,   /* uint64 last processed message */
  VYR_TWBCM_CONNECTED = 100,       /* text, int32, int32 */
  VYR_TWBCM_DISCONNECTED = 101,
  VYR_DWT_CLOCK_FALLBACK = 110,
  VYR_MSLJ_GOING_LIVE = 130 /* uint64 first live message, uint32 its packet, int32 result of the retrieval */
};

#define VYR_MAX_EVENT_PARAMS 8

/* The event and all that it points to are valid during the callback only. */
typedef struct vyrEvent {
  uint64_t stream_id; /* 0 for an event of the instance */
  void** event_params;
  int32_t nparams;
  int32_t type;
  int32_t port; /* the stream's source port */
  char source_addr[64];
  char topic_name[296];
} vyrEvent;

/* Called on the instance's event thread. When its queue is full, the thread that raised the event calls at
 * once, ahead of the queued events. */
typedef void (*vyrEventHandler)(const vyrEvent* event, void* user);

/* ---- Log ---- */

typedef struct vyrLogEvent {
  uint32_t message_number;
  const char* component_name;
  const char* text;
  int32_t nlines; /* lines that go on after the text */
  const char* const* lines;
} vyrLogEvent;

/* Kept with a log configuration and never called: log lines go to the trace only. */
typedef void (*vyrLogHandler)(const vyrLogEvent* event, void* user);

/* ---- Latency monitoring ---- */

/* Seconds since 1970. The first one that an instance is given serves all its topics until it has stopped, and
 * later ones are passed over. So function and argument must live as long. */
typedef double (*vyrGetTime)(void* user);

typedef struct vyrLatencyMonParams {
  vyrStructHeader header;
  double latency_histogram_unit; /* seconds */
  vyrGetTime get_time;
  int32_t monitor_level; /* 0 to 3 */
  int32_t latency_histogram_size;
  int32_t queue_histogram_size;
  int32_t deliver_timestamp;
  void* get_time_user;
} vyrLatencyMonParams;

/* The caller sets buckets, bucket_capacity and reset; the rest is filled. */
typedef struct VyrLatencyReport {
  double elapsed; /* seconds since the histogram was last reset */
  double mean;
  double maximum;
  double minimum;
  double percentile_50;
  double percentile_90;
  double percentile_95;
  double percentile_99;
  double bucket_width;
  uint32_t* buckets; /* may be null */
  int32_t bucket_capacity;
  uint32_t samples;
  uint32_t out_of_range;
  uint32_t messages;
  int32_t buckets_copied;
  int32_t reset; /* not 0: the histogram starts anew after the report */
} VyrLatencyReport;

#ifdef __cplusplus
}
#endif

#endif
