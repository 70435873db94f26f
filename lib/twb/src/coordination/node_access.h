// From a handle to its node, and how a node is kept while the instance lock is released.
#pragma once

#include "lib/twb/src/coordination/records.h"
#include "lib/twb/src/foundation/api_mutex.h"

namespace kx::twb::cm {

// Made without any lock of the client. For a valid handle it holds the instance lock, and else it is false.
class NodeAccess {
 public:
  explicit NodeAccess(const twbCMClientHandle& handle);

  explicit operator bool() const { return node_ != nullptr; }
  twbCMNode& operator*() const { return *node_; }
  twbCMNode* operator->() const { return node_; }

 private:
  std::unique_lock<std::mutex> hold_;
  twbCMNode* node_ = nullptr;
};

// The node's stop waits for it. Made and ended under the instance lock.
class NodeInUse {
 public:
  explicit NodeInUse(twbCMNode& node) : node_(node) { ++node_.calls; }
  ~NodeInUse() {
    if (--node_.calls == 0 && node_.state == State::stopping) node_.client.changed.notify_all();
  }
  NodeInUse(const NodeInUse&) = delete;
  NodeInUse& operator=(const NodeInUse&) = delete;

 private:
  twbCMNode& node_;
};

// Releases the instance lock for a scope. Afterwards this node still exists, but may be stopping; every
// other node, map, record and request must be looked up again.
class Unlocked {
 public:
  explicit Unlocked(twbCMNode& node) : inUse_(node), lock_(node.client.lock) { lock_.unlock(); }
  ~Unlocked() { lock_.lock(); }

 private:
  NodeInUse inUse_;
  std::mutex& lock_;
};

// For the TaskTimer alone. Releases the instance lock while it waits up to 10 ms for the API mutex of the
// node's side. Empty when that is busy or the node is stopping. A tier has no side, and gets an idle hold.
std::optional<ApiHold> holdApiMutexOf(twbCMNode& node);

}  // namespace kx::twb::cm
