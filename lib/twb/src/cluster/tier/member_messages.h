// What a member sends to the others: over the coordinator link, the control topics or the fast control
// channel. A message that cannot be sent is logged, and not kept.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::tier {

enum MessageType : std::uint8_t {
  TIER_MSG_PAUSE_TOPIC_R = 4,
  TIER_MSG_RESUME_TOPIC_R = 5,
  TIER_MSG_QRY_TID_MAP = 6,
  TIER_MSG_SYNC_MEMBER = 8,
  TIER_MSG_SYNC_MEMBER_STATE = 10,
  TIER_MSG_CLOSE_TOPIC_R = 18,
  TIER_MSG_CP_TOPIC_T = 20,
  TIER_MSG_ERROR = 50,
  TIER_MSG_CTRL_STATE = 100,
};

// ---- The header: the type, and the length of the whole message ----

inline constexpr std::size_t messageHeaderLength = 5;

PacketWriter beginMessage(WritableBytes buffer, MessageType type);
Bytes finishMessage(const PacketWriter& out);

// ---- The roads. The two of the link give 0 or the code for the log ----

inline constexpr int linkNotConnected = -99;

int sendToMember(PaxtTier& tier, const TierHold&, const std::string& member, Bytes message);
int sendCheckpointToAll(PaxtTier& tier, const TierHold&, Bytes message);

// 0 or -1. Gives the section up when it has to wait.
int sendOnFastChannel(PaxtTier& tier, TierHold& hold, Bytes message, bool mayBlock, int* error);

// ---- The messages. Those of synchronisation steps 3 and 4 and of a checkpoint stand with their steps ----

void paxt_send_pause_topic_r_msg(PaxtTier& tier, const TierHold& hold, PaxtReceiver& topic);
void paxt_send_resume_topic_r_msg(PaxtTier& tier, const TierHold& hold, const PaxtReceiver& topic);
// True when it was sent, and the topic is closed.
bool paxt_send_close_topic_r_msg(PaxtTier& tier, const TierHold& hold, PaxtReceiver& topic);

// First forgets all that the leader's answer will bring anew.
void paxt_send_query_tid_map_msg(PaxtTier& tier, const TierHold& hold);
void paxt_send_error_msg(PaxtTier& tier, const TierHold& hold, SyncFailure reason, const std::string& member);
void paxt_send_ctrl_state_msg(PaxtTier& tier, const TierHold& hold);

}  // namespace kx::twb::tier
