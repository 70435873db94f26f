// Messages that the queue manager sends ahead of the gets and the consumers that will take them.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct CONV;
struct ProxyQueue;
struct RKXC;
struct RMOH;
struct RSES;
struct Work;

// The queue that an object's messages wait in, on the thread's current session. None with 2, 2071.
std::int32_t rpqCreateProxyQueue(Work* work, RKXC* connection, std::uint32_t openOptions, ProxyQueue** queue,
                                 std::int32_t* compCode, std::int32_t* reason);
// Gives the queue to the object that the queue manager has opened, and decides whether it reads ahead.
void rpqSetReadAhead(Work* work, ProxyQueue* queue, RMOH* object);
// With its messages and its consumer. The queue has left its object. Accepts none.
void rpqDeleteProxyQueue(Work* work, ProxyQueue* queue);

// False while a queue only stands by for a consumer.
bool rpqIsReadingAhead(const ProxyQueue* queue);
// Whether a consumer has gone without a message that the queue manager no longer has. What came under
// syncpoint goes back there at the end of its unit of work.
bool rpqHoldsLeftMessage(ProxyQueue* queue);
// The options are of whole length, whatever their version. The third word of getData, where given, holds
// options of the library's own callers.
void rpqGet(Work* work, ProxyQueue* queue, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
            std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
            std::int32_t* reason);
// Closes the object itself, with its flow and its record. With 1, 2458 it stays open, to be drained.
void rpqClose(Work* work, RMOH* object, std::int32_t closeOptions, std::int32_t* compCode,
              std::int32_t* reason);

// Before a commit, or a disconnect, which may commit: backs out when a message came under syncpoint that the
// application has not seen. Work of the application's own is lost then. A global transaction's branch fails
// at its end.
void rpqBackOutUnseenMessages(Work* work, RKXC* connection);
// Before a back out: from now on the queue manager sends nothing under syncpoint until it is asked again.
void rpqHoldBackMessages(Work* work, RKXC* connection);
// After it: the queue manager has those messages again that had come before.
void rpqDropUnseenMessages(Work* work, RKXC* connection);

// Wakes every get that waits for a message, since the connection has changed.
void rpqWakeReaders(RKXC* connection);
// The queue manager's handle of the object for which a get of another thread's connection waits. False when
// none waits for messages that are sent ahead.
bool rpqFindWaitingGet(RKXC* connection, std::int32_t* serverHandle);

// Takes what arrives for a member of a shared socket without having been waited for.
std::int32_t rmaDataReceived(Work* work, CONV* member, std::uint32_t requestId, std::uint32_t length,
                             char* segment);
// From now on nothing that arrives on the session reaches a queue.
void rpqEmptyIndex(RSES* session);

}  // namespace kx
