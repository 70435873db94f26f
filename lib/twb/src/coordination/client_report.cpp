// What statistics and the snapshot report show of a node.
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {

int twbCMClientPrint(const twbCMClientHandle* handle, const VyrLogRecord* report, int* error) {
  if (!handle || !report) return fail(error, VYR_ERR_BAD_PARAMETER);
  setError(error, 0);
  const NodeAccess node(*handle);
  if (!node) return fail(error, VYR_ERR_INSTANCE_INVALID);

  const twbCMClientInstance& client = node->client;
  const TrafficCounts& counts = client.counts;
  const PoolCounts pool = bpool_counts(*client.pool);
  vyr_log_text(*report,
               "TWBCMClient=[instance={0}.{1}, clientID={2}, nodeID={3}, nodeType={4}, status=[{5} {6} {7}], "
               "numNodes={8}, numTmapRecs={9}",
               client.index, node->index, client.id(), node->id(), node->params.node_type, client.state,
               node->state, node->conn_status, nodeCount(client), node->numTmapRecs);
  vyr_log_text(*report,
               ", updateSqn={0}, txQueue={1}, reqQueue={2}, checkTimeInt={3}, numConnFailures={4}, "
               "buffPool=[allocated={5}, idle={6}, inUse={7}, buffSize={8}, max={9}]",
               node->update_sqn, client.tx_queue.size(), client.requests.size(), client.check_period_milli,
               client.connect_failures, pool.inExistence, pool.idle, pool.inUse, requestBufferSize,
               pool.limit);
  vyr_log_text(*report,
               ", heartbeat=[received={0}, sent={1}], threads=[messageProcessor={2}, messageTransmitter={3}]",
               client.last_received_milli, client.last_heartbeat_milli, counts.processorLoops,
               counts.transmitterLoops);
  vyr_log_text(*report,
               ", numPackets=[received={0}, dropped={1}, sent={2}], numMsgs=[received={3}, dropped={4}, "
               "sent={5}, resent={6}]]\n",
               counts.packetsReceived, counts.packetsDropped, counts.packetsSent, counts.messagesReceived,
               counts.messagesDropped, counts.messagesSent, counts.messagesResent);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::cm
