// Topics that are published and received over multicast, past the queue manager.
//
// Each function gives 0 or an internal code, and the outcome in completion code and reason.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string_view>

namespace kx {

struct PutBuffer;
struct RKXC;
struct RMOH;
struct VerbRequest;
struct Work;

// After an open and a subscribe whose reply gave the record a definition: the topic goes on over multicast,
// and the kind of the object tells so. After a failure the record is as it came, for the caller to withdraw.
std::int32_t rmcOpenOutput(Work* work, RKXC* connection, RMOH* object, std::string_view topic,
                           std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcSubscribe(Work* work, RKXC* connection, std::int32_t* objectHandle, RMOH* subscription,
                          std::string_view topic, std::int32_t* compCode, std::int32_t* reason);

// The verbs of such an object.
std::int32_t rmcPut(Work* work, RKXC* connection, RMOH* object, const VerbRequest& put,
                    std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcInq(Work* work, RKXC* connection, RMOH* object, const VerbRequest& inquire,
                    std::int32_t* compCode, std::int32_t* reason);
// The record stays, and may be closed again. The queue of a subscription is free to be deleted afterwards.
std::int32_t rmcClose(Work* work, RKXC* connection, RMOH* object, std::int32_t* compCode,
                      std::int32_t* reason);

// Closes the publishers and subscribers of a connection that ends. The first reason that one of them gave.
std::int32_t rmcCloseAll(Work* work, RKXC* connection);

}  // namespace kx
