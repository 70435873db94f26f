/* What the late join expects of a message store's interface library, which it loads as "libtwbi".
 *
 * Times are nanoseconds since 1970. A record, and all that it points to, belongs to the store and is valid
 * during the callback only. Compiles as C. */
#ifndef TWBI_H
#define TWBI_H

#include <stdint.h>

#include "vyr_receiver.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct twbConnection twbConnection;

/* ---- Records ---- */

typedef struct twbStoredMessage {
  const void* data; /* the body; the Brisklane tag and the property block end where it begins */
  int32_t length;
  const char* topic_name;
  uint64_t msg_sqn;
  int64_t store_time;
  const char* source_address;
  uint32_t label;       /* of a Brisklane label stream, in host order */
  uint8_t stream_id[8]; /* as in vyrStreamInfo */
  uint16_t port;
  int8_t brisk_lane_mode;
  int8_t msg_properties_enabled;
  int32_t header_length;
  uint32_t packet_sqn; /* of a message that came in several packets: the first */
} twbStoredMessage;

/* Exactly this kind is the keep-alive. Of any other the low 16 bits are a VYR_ event type, so the end of a
 * stream is TWB_STREAM_EVENT | VYR_CLOSED_TRANS. */
enum { TWB_KEEPALIVE = 5, TWB_STREAM_EVENT = 0x10000, TWB_EVENT_TYPE_BITS = 0xFFFF };

/* The one event type that needs no stream. */
enum { TWB_EVENT_OF_STORE = 94 };

typedef struct twbStoreEvent {
  int32_t kind;
  int32_t value;           /* becomes the port of the application's event */
  int32_t second_value;    /* of VYR_RELIABILITY_CHANGED: the new reliability */
  const char* description; /* parameter 0 of the application's event */
  const char* topic_name;
  const char* source_address;
  int32_t further_value;     /* of VYR_STREAM_SUSPEND_NACK: the duration */
  uint8_t stream_id[8];      /* all zero: none */
  uint8_t further_param[64]; /* of TWB_EVENT_OF_STORE; the application gets its address */
} twbStoreEvent;

typedef struct twbLogRecord {
  const char* message_id; /* four characters, then a decimal number */
  const char* text;
  const char* instance_name; /* as the connection's options gave it */
  int32_t level;
} twbLogRecord;

/* ---- Callbacks ---- */

enum { TWB_CONTINUE = 0, TWB_END_RETRIEVAL = -126 };

typedef int (*twbMessageHandler)(const twbStoredMessage* message, void* user);
typedef int (*twbEventHandler)(twbConnection* connection, const twbStoreEvent* event, void* user);
/* May be called from within any entry point. */
typedef void (*twbLogHandler)(const twbLogRecord* record);

/* ---- Entry points ---- */

/* The options are "instance=" and the name of the receiver instance. Null on failure. */
twbConnection* twb_defineConnection(const char* location, const char* options);
int twb_freeConnection(twbConnection* connection, int flags);

/* Calls back on the caller's thread until the retrieval ends or a callback answers TWB_END_RETRIEVAL.
 * `source` may be null, and the options are "keepalive". 0 for success.
 *
 * - A position of kind 1 asks for its stream's messages behind `sequence`, whatever their time, and one of
 *   kind 4 for the topic's. Of all other streams comes what was stored from the smallest `starttime` on.
 * - All streams come together, in the order of `store_time`. Stream by stream, a topic that is closed in the
 *   middle would lose messages.
 * - The end of a stream comes behind its last message. A receiver of this library may hear VYR_CLOSED_TRANS
 *   before that, so a store that records with one holds the event back for a moment.
 * - A keep-alive says that nothing more is stored at present. It comes again and again while that is so, and
 *   never between the messages of one packet. */
int twb_getStoredMessagesPos(twbConnection* connection, const char* source, const char* topic_name,
                             const char* options, twbMessageHandler on_message, twbEventHandler on_event,
                             void* user, const vyrStorePosition* positions, int32_t count);

/* With a null connection: the code of the calling thread's last failure. The texts stay the store's, and are
 * valid until that thread's next call. */
int twb_getLastError(twbConnection* connection, const char** name, const char** text);
int twb_setLogHandler(twbLogHandler handler, int flags);

/* The store's clock; 0 on failure. */
int64_t twb_getConnectionTime(twbConnection* connection);
/* To and from milliseconds since 1970. */
int64_t twb_convertTimeToJTime(int64_t time);
int64_t twb_convertJTimeToTime(int64_t jtime);
/* This machine's clock. */
int64_t twb_getCurrentTime(void);

#ifdef __cplusplus
}
#endif

#endif
