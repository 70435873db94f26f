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

constexpr std::size_t multicastInformationLength = 432;

// What the queue manager says about a topic that can be had over multicast, as it travels.
struct MulticastInformation {
  char bytes[multicastInformationLength];
};

// After an open and a subscribe: the topic goes on over multicast, and the kind of the object tells so.
// Without multicast the queue manager goes on serving the topic itself.
std::int32_t rmcOpenOutput(Work* work, RKXC* connection, RMOH* object,
                           const MulticastInformation& information, std::string_view topic,
                           std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcSubscribe(Work* work, RKXC* connection, const KXSD& descriptor, std::int32_t* objectHandle,
                          RMOH* subscription, const MulticastInformation& information, std::string_view topic,
                          std::int32_t* compCode, std::int32_t* reason);

// The verbs of such an object.
std::int32_t rmcPut(Work* work, RKXC* connection, RMOH* object, const VerbRequest& put,
                    std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcInq(Work* work, RKXC* connection, RMOH* object, const VerbRequest& inquire,
                    std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcClose(Work* work, RKXC* connection, RMOH* object, std::int32_t* compCode,
                      std::int32_t* reason);

}  // namespace kx
