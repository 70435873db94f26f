// Messages that the queue manager sends ahead of the gets that will ask for them.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct CONV;
struct ProxyQueue;
struct RKXC;
struct RMOH;
struct Work;

// The queue that an object's messages are kept in. None when the object has no read-ahead.
void rpqCreateProxyQueue(Work* work, RKXC* connection, std::uint32_t openOptions, ProxyQueue** queue,
                         std::int32_t* compCode, std::int32_t* reason);
void rpqDeleteProxyQueue(Work* work, ProxyQueue* queue);
// Wakes a get that waits for a message, since its connection has changed.
void rpqWakeReader(ProxyQueue* queue);
// The queue of an object that is opened again goes on with the new session's conversation.
void rpqMoveProxyQueue(ProxyQueue* queue, CONV* conversation);
// The queue manager's handle of the object for which a get of another thread's connection waits. False when
// none waits for messages that are sent ahead.
bool rpqFindWaitingGet(RKXC* connection, std::int32_t* serverHandle);
void rpqSetReadAhead(Work* work, ProxyQueue* queue, RMOH* object);
// False while a queue only stands by: gets then ask the queue manager.
bool rpqIsReadingAhead(const ProxyQueue* queue);
// The third word of getData, where given, holds options of the library's own callers.
void rpqGet(Work* work, ProxyQueue* queue, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
            std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
            std::int32_t* reason);
// Closes the object itself, with its flow and its record.
void rpqClose(Work* work, RMOH* object, std::int32_t closeOptions, std::int32_t* compCode,
              std::int32_t* reason);

// Takes what arrives for a member of a shared socket without having been waited for.
std::int32_t rmaDataReceived(Work* work, CONV* member, std::uint32_t requestId, std::uint32_t length,
                             char* segment);

}  // namespace kx
