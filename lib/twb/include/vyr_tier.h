/* The structures of a tier: a group of processes that receive the same topics and submit the same messages.
 * No operation starts one. Included by vyr.h. */
#ifndef VYR_TIER_H
#define VYR_TIER_H

#include <stdint.h>

#include "vyr_common.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What a tier's topics ask for in place of a reliability. All members of a duplex topic send. */
enum { VYR_RELIABLE_TIER = 10, VYR_RELIABLE_TIER_DUPLEX = 11 };

/* msg_filter_mode */
enum { VYR_TIER_MSG_FILTER_DISABLE = 0, VYR_TIER_MSG_FILTER_ENABLE = 2 };

/* Parameters. They have defaults, and no operation takes them. */

enum {
  VYR_STRUCT_TIER_PARAMETERS = 8,
  VYR_STRUCT_TIER_RESERVED_A = 11,
  VYR_STRUCT_TIER_RESERVED_B = 12,
  VYR_STRUCT_TIER_MEMBER = 13,
  VYR_STRUCT_TIER_RESERVED_C = 15,
  VYR_STRUCT_TIER_RESERVED_D = 16
};

typedef struct vyrTierParameters {
  vyrStructHeader header;
  uint8_t reserved1[264];
  int32_t general_words[5];
  uint8_t reserved2[156];
  char general_text[256];
  uint8_t reserved3[1024];
  char coordinator_library[1024];
  uint32_t coordinator_words[12];
  uint8_t reserved4[256];
  char control_group[64];
  char control_topic_name[250];
  uint8_t reserved5[6];
  uint32_t control_words[4];
  uint8_t reserved6[300];
} vyrTierParameters;

typedef struct vyrTierMember {
  vyrStructHeader header;
  char member_name[256];
  uint8_t reserved[136];
} vyrTierMember;

typedef struct vyrTierReservedA {
  vyrStructHeader header;
  int32_t words[7];
} vyrTierReservedA;

typedef struct vyrTierReservedB {
  vyrStructHeader header;
  int32_t words[5];
} vyrTierReservedB;

typedef struct vyrTierReservedC {
  vyrStructHeader header;
  int32_t words[38];
} vyrTierReservedC;

typedef struct vyrTierReservedD {
  vyrStructHeader header;
  int32_t words[36];
} vyrTierReservedD;

/* Statistics. Counts run from the last reset. */

typedef struct vyrTierStatistics {
  uint64_t timestamp; /* left 0 */
  uint32_t rx_instance_id;
  uint32_t tx_instance_id;
  uint32_t num_active_members;
  uint32_t num_sync_members;
  uint32_t num_topics_r;
  uint32_t num_topics_t;
  uint32_t num_ctrl_topics;
  uint32_t is_synchronized;
  uint32_t is_to_leader;
  uint32_t is_sync_leader;
  char to_leader[256];
  char sync_leader[256];
  uint32_t order_info_version;
  uint32_t order_info_capacity;
  uint32_t order_info_size;
  uint32_t order_info_max_size;
  uint32_t order_info_msg_sqn;
  uint32_t role;
  const char* paxtInstanceName; /* the tier's own, as are the next two */
  const char* txInstanceName;
  const char* rxInstanceName;
  uint64_t in_band_messages_sent;
  uint64_t in_band_messages_received;
  uint64_t out_of_band_messages_sent;
  uint64_t out_of_band_messages_received;
  uint32_t order_info_last_ack;
  uint32_t order_info_last_conf;
  uint32_t order_info_last_conf_sent;
  uint32_t order_info_delayed_acks;
  uint32_t sync_attempts;
  uint32_t app_msg_ack_tail;
  uint32_t app_msg_ack_size;
  uint32_t app_msg_ack_max_size;
  uint32_t app_msg_ack_capacity;
  uint32_t further_count;
  uint8_t reserved[168];
} vyrTierStatistics;

typedef struct vyrTierTopicStatistics {
  uint64_t first_msg_id;
  uint64_t last_msg_id;
  uint64_t last_delivered_msg_id;
  uint64_t messages_delivered;
  uint32_t pending_messages;
  uint32_t order_info_last_ack;
  uint32_t order_info_size;
  uint32_t order_info_max_size;
  uint32_t order_info_capacity;
  uint32_t order_info_max_capacity;
  uint8_t reserved[256];
} vyrTierTopicStatistics;

#ifdef __cplusplus
}
#endif

#endif
