/* How a transmitter or a receiver reaches a coordination manager. */
#ifndef VYR_COORDINATION_H
#define VYR_COORDINATION_H

#include <stdint.h>

#include "vyr_common.h"

/* tmap_level of a topic */
#define TWBCM_TMAP_DISABLED 0
#define TWBCM_TMAP_BASIC 1 /* the manager gives the addresses */
#define TWBCM_TMAP_FULL 2  /* and its parameters replace the topic's */

/* Errors of a question to the manager. They have no text. */
enum {
  TWBCM_ERR_NOT_CONNECTED = 1,
  TWBCM_ERR_MANAGER_TOO_OLD = 10,
  TWBCM_ERR_REQUEST_FAILED = 223, /* it timed out, or the manager refused to tell a position */
  TWBCM_ERR_NO_ANSWER = 224       /* the manager was lost, or refused to name a store */
};

#define VYR_STRUCT_CM_SERVER_ADDRESS 17
typedef struct twbCMServerAddress {
  vyrStructHeader header;
  char ip_address[256]; /* numeric, or a host name */
  int32_t port_number;
} twbCMServerAddress;

/* The local UDP port to which the manager answers. Without a number or a range: one of 30000 to 60000. */
#define VYR_STRUCT_CM_PORT 25
typedef struct twbCMPort {
  vyrStructHeader header;
  int32_t port_number; /* 0: one of the range */
  int32_t port_range_low;
  int32_t port_range_high; /* 0: no range */
  int32_t bound_port;      /* written when the instance is created */
} twbCMPort;

/* VYR_STRUCT_CM_PARAMETERS. Instances with the same addresses, heartbeat and port share one connection. */
typedef struct twbCMParameters {
  vyrStructHeader header;
  int32_t ip_version;
  int32_t request_timeout_milli;    /* below 1: none */
  int32_t heartbeat_timeout_milli;  /* at least 100 */
  int32_t heartbeat_interval_milli; /* from 25 up to the time-out */
  char application_id[64];
  char client_id[64];
  char local_unicast_addr[256];          /* where a receiver is reached; empty: found from its ports */
  const twbCMServerAddress* twbcm_addrs; /* the manager, then those that stand by */
  int32_t twbcm_addrs_length;
  twbCMPort* local_unicast_port; /* from version 2601; may be null */
} twbCMParameters;

#endif
