// How an instance would reach a coordination manager. There is no client yet: these parameters are checked,
// and then creation fails with error 222.
#pragma once

#include <stdint.h>

#include "vyr_common.h"

// tmap_level of a topic
#define TWBCM_TMAP_DISABLED 0
#define TWBCM_TMAP_BASIC 1
#define TWBCM_TMAP_FULL 2

typedef struct twbCMServerAddress {
  vyrStructHeader header;
  char ip_address[256];
  int32_t port_number;
} twbCMServerAddress;

typedef struct twbCMParameters {
  vyrStructHeader header;
  int32_t ip_version;
  int32_t request_timeout_milli;
  int32_t heartbeat_timeout_milli;
  int32_t heartbeat_interval_milli;
  char application_id[64];
  char client_id[64];
  char local_unicast_addr[256];
  const twbCMServerAddress* twbcm_addrs;  // the manager, then those that stand by
  int32_t twbcm_addrs_length;
  struct twbCMPort* local_unicast_port;
} twbCMParameters;
