// A tier node's leadership, as the manager's arbitrator grants and withdraws it.
#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// Both callbacks have to be there, since takeArbitratorsView calls on_leadership_lost without
// testing it. A listener with just one of them makes its node count as unknown in every leadership
// message.
bool canLead(const twbCMNode& node) {
  return node.params.node_type == NodeType::tier && node.listener.on_leadership &&
         node.listener.on_leadership_lost && !isStopping(node);
}

// Null, and logged, when the message names no tier node, or an answer not the one that asked.
twbCMNode* tierNodeOf(twbCMClientInstance& client, const ReceivedMessage& message, std::uint64_t nodeId) {
  twbCMNode* node = twbcm_cli_find_node(client, nodeId);
  // A message without a request, such as a probe, may name whichever tier node can lead. An answer
  // has to name the node whose request it answers.
  if (node != nullptr && canLead(*node) && (message.request == nullptr || node == message.requester))
    return node;
  logToNodes(client, says::unknownNodeInMessage, Hex{nodeId}, message.msg_sqn, message.req_sqn, message.type,
             client.id(), client.serverId());
  return nullptr;
}

// The listener hears of one change here, from held to not held. A status that grants leadership to
// a node without it sets the field and makes no call.
void takeArbitratorsView(twbCMNode& node, std::uint8_t leadership) {
  if (node.leadership != 0 && leadership == 0) {
    vyr_log(node.logger, says::leadershipCancelled, node.id());
    // The lock is free during the callback and is held again when this block ends, before the
    // field is written. Until then other threads still see the old, nonzero leadership.
    const Unlocked unlocked(node);
    node.listener.on_leadership_lost(node.listener.user);
  }
  node.leadership = leadership;
}

}  // namespace

bool handleLeadershipMessage(twbCMClientInstance& client, ReceivedMessage& message) {
  PacketReader& in = message.body;
  const std::uint64_t nodeId = in.u64();
  const std::uint64_t tierId = in.u64();
  // The status message alone carries this byte. For the other types the 0 is a filler that no
  // branch reads.
  const std::uint8_t leadership = message.type == TWBCM_MSG_TIER_LEADERSHIP_STATUS ? in.u8() : 0;
  twbCMNode* node = in.ok() ? tierNodeOf(client, message, nodeId) : nullptr;
  if (node == nullptr) return false;
  // A node that has come to belong to another tier must not take over this message's leadership.
  // Giving false leaves the request of such an answer outstanding.
  if (tierId != node->params.tier_id) {
    vyr_log(node->logger, says::wrongTier, Hex{tierId}, node->id(), message.msg_sqn, message.req_sqn,
            message.type, Hex{node->params.tier_id}, client.id(), client.serverId());
    return false;
  }

  if (message.type == TWBCM_MSG_TIER_LEADERSHIP_STATUS) {
    takeArbitratorsView(*node, leadership);
  } else if (message.type == TWBCM_MSG_TIER_LEADERSHIP_RELEASE_RESP) {
    node->leadership = 0;
  } else {
    // This branch needs an answer, as it dereferences the request. The request is ended and the
    // field set before tellLeadership releases the lock, so the callback already finds the node
    // leading.
    endRequest(client, *message.request, Ending::answered);
    node->leadership = 1;
    tellLeadership(*node, statusSuccess);
  }
  return true;
}

bool handleLeadershipProbe(twbCMClientInstance& client, ReceivedMessage& message) {
  const std::uint64_t nodeId = message.body.u64();
  twbCMNode* node = message.body.ok() ? tierNodeOf(client, message, nodeId) : nullptr;
  if (node == nullptr) return false;
  // The reply shows what this side believes. A holder lets the whole client send a heartbeat,
  // while a node without leadership sends a release in its own name, so that the arbitrator need
  // not go on counting it as leader.
  if (node->leadership != 0)
    twbcm_cli_send_message(client, {.type = TWBCM_MSG_HEARTBEAT});
  else
    twbcm_cli_send_message(client, {.type = TWBCM_MSG_TIER_LEADERSHIP_RELEASE, .node = node});
  return true;
}

int twbCMClientGiveUpLeadership(const twbCMClientHandle* handle, int* error) {
  if (handle == nullptr) return fail(error, VYR_ERR_FATAL);
  setError(error, 0);
  const NodeAccess node(*handle);
  if (!node || node->params.node_type != NodeType::tier) return fail(error, VYR_ERR_FATAL);

  const Hex tier{node->params.tier_id};
  // This is tested before the connection, so giving up twice succeeds even while the node is
  // disconnected.
  if (node->leadership == 0) {
    vyr_log(node->logger, says::leadershipNotHeld, node->id(), tier);
    return VYR_SUCCESS;
  }
  if (node->conn_status != State::connected) {
    vyr_log(node->logger, says::leadershipNotConnected, node->id(), tier);
    return fail(error, TWBCM_ERR_NOT_CONNECTED);
  }
  if (!twbcm_cli_send_message(node->client, {.type = TWBCM_MSG_TIER_LEADERSHIP_RELEASE, .node = &*node}))
    return fail(error, VYR_ERR_FATAL);
  vyr_log(node->logger, says::givingUpLeadership, node->id(), tier, node->client.id());
  // The field is cleared after the release has gone out, so a failed send leaves the node leading
  // and the caller can try again. With the field at 0, a later status of 0 does not call
  // on_leadership_lost.
  node->leadership = 0;
  return VYR_SUCCESS;
}

}  // namespace kx::twb::cm
