/*
 * Enters proxy queues in a session's index by server handle, takes them out, and finds them for
 * QueueHold. Where both mutexes are taken, the index's comes before the queue's; QueueHold keeps
 * the two together until it is released or asked for another handle.
 */
#include "lib/client/readahead/queue_index.h"

#include <utility>

#include "lib/client/readahead/queue_trace.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/session_record.h"

namespace kx {

void enterIndex(RSES* session, ProxyQueue* queue, std::int32_t serverHandle) {
  const std::lock_guard hold(session->QueueIndexMutex);
  // Comes first because it may throw, and the queue's own fields are then still unchanged.
  session->QueueIndex[serverHandle] = queue->Self;
  const ShortLock lock(queue->Mutex);
  queue->ServerHandle = serverHandle;
  queue->hConv = session->Conversation;
}

void leaveIndex(RSES* session, ProxyQueue* queue) {
  if (session == nullptr) return;
  const std::lock_guard hold(session->QueueIndexMutex);
  const ShortLock lock(queue->Mutex);
  const auto place = session->QueueIndex.find(queue->ServerHandle);
  // The handle may by now name another queue, whose entry has to stay.
  if (place == session->QueueIndex.end() || place->second.get() != queue) return;
  if (hasStatus(*queue, queueTransactionPaused)) --session->TxnPausedCount;
  session->QueueIndex.erase(place);
}

void rpqEmptyIndex(RSES* session) {
  const std::lock_guard hold(session->QueueIndexMutex);
  session->QueueIndex.clear();
}

QueueHold::QueueHold(RSES* session) : session_(session), index_(session->QueueIndexMutex, std::defer_lock) {}

ProxyQueue* QueueHold::of(std::int32_t serverHandle) {
  if (queue_ != nullptr && serverHandle_ == serverHandle) return queue_;
  // Must come before the lock below: the index's mutex may still be held for the last queue, and
  // it is not recursive.
  release();
  index_.lock();
  const auto place = session_->QueueIndex.find(serverHandle);
  if (place == session_->QueueIndex.end()) {
    index_.unlock();
    return nullptr;
  }
  serverHandle_ = serverHandle;
  queue_ = place->second.get();
  lock_.emplace(queue_->Mutex);
  return queue_;
}

void QueueHold::release() {
  if (std::exchange(queue_, nullptr) == nullptr) return;
  lock_.reset();
  index_.unlock();
}

void setTransactionPaused(const Work* work, RSES* session, ProxyQueue* queue, bool isPaused) {
  // Only a change counts, so a repeated call leaves TxnPausedCount right.
  if (hasStatus(*queue, queueTransactionPaused) == isPaused) return;
  setStatus(queue, queueTransactionPaused, isPaused);
  const std::int32_t count = session->TxnPausedCount += isPaused ? 1 : -1;
  traceQueue(work, "%s TxnPausedCount(%d)\n", isPaused ? "Increased" : "Decreased", count);
}

}  // namespace kx
