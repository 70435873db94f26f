// What is done with a message from the manager.
//
// A handler decodes the whole body before it changes anything, and gives false for a message that it drops.
// The request of a dropped answer stays outstanding. That of any other is ended after the handler, unless
// the handler has done so itself, as it must before it releases the lock.
#pragma once

#include "lib/twb/src/coordination/records.h"
#include "lib/twb/src/packets/packet_reader.h"

namespace kx::twb::cm {

struct ReceivedMessage {
  MessageType type = {};
  std::uint32_t msg_sqn = 0;
  std::uint64_t source_id = 0;  // of its packet
  std::int32_t version = 0;     // likewise

  // Of an answer. Its status is 0, and its request is of the type before its own.
  std::uint32_t req_sqn = 0;
  twbCMRequest* request = nullptr;
  twbCMNode* requester = nullptr;  // the request's node, which is not stopping

  PacketReader body{{}};  // behind the headers
};

using Handler = bool(twbCMClientInstance& client, ReceivedMessage& message);

Handler handleHeartbeatResponse, handleConnectResponse, handleConnectNodeResponse;
Handler handleLeadershipMessage, handleLeadershipProbe;

Handler handleMapMessage;  // the answers to a resolve, a restore and an update request, and a pushed update
Handler handleMapRemoved, handleStoreLocation;
Handler handleAcknowledgement;
Handler handleManagerRequest;

// Frees the slot of a map that the manager no longer has.
void clearRemovedMap(twbCMNode& node, std::int32_t slot);

// ---- Deferred work of a node that is registered again ----

void twbcm_cli_restore_maps(twbCMNode& node);
void twbcm_cli_restore_topic_records(twbCMNode& node);

// ---- A task of the TaskTimer ----

// Gives the milliseconds until its next run.
std::int32_t twbcm_cli_check_monitoring(twbCMClientInstance& client);

}  // namespace kx::twb::cm
