// The list of a proxy queue: adding, finding and removing elements. Callers hold the queue's mutex, and
// nothing here gives it up.
#pragma once

#include <cstdint>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

// Links a complete element, and wakes the get or the dispatcher that waits for one. The caller has added a
// message's size to CurrentBytes. Fails when no dispatcher can be started.
std::int32_t AddPhysicalMessage(Work* work, RKXC* connection, ProxyQueue* queue, ProxyMessage* element);
// An element that holds only these codes.
std::int32_t addNotification(Work* work, ProxyQueue* queue, std::int32_t compCode, std::int32_t reason);
void wakeWaitingGet(ProxyQueue* queue);

constexpr std::int32_t anyMessageLength = -1;

// The next element for the present selection, which becomes the top. With `messagesOnly` notifications are
// removed on the way.
ProxyMessage* FindNextMessage(Work* work, ProxyQueue* queue, std::int32_t maxMsgLength, bool messagesOnly);
// The next message, behind whatever events, if it has come under syncpoint. The top stays.
ProxyMessage* FindUnseenMessage(const Work* work, const ProxyQueue& queue);

enum class Removal {
  discard,  // freed, and nothing is asked for in its place
  take,     // freed; a refill may become due
  keep,     // the same, but kept as the message under the browse cursor
};

void RemoveMessage(Work* work, ProxyQueue* queue, ProxyMessage* element, Removal removal);
// Discards what has been passed over for longer than PurgeTime.
void rpqPurge(Work* work, ProxyQueue* queue, std::int64_t now);
// Discards the elements that `goes` names, passed over or not, and the one under the browse cursor.
void rpqFlush(Work* work, ProxyQueue* queue, bool (*goes)(const ProxyMessage&));
void dropMessageInProgress(Work* work, ProxyQueue* queue);

// Whether the unit of work holds a message that is still in the queue.
bool holdsMessageUnderSyncpoint(const ProxyMessage* from);

}  // namespace kx
