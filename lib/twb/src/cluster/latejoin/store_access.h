// A topic's use of the message store's interface library, and its connection to a store.
#pragma once

#include <memory>
#include <string>

#include "lib/twb/include/twbi.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/linked_queue.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb::rx {

struct StoreEntryPoints {
  decltype(&twb_defineConnection) defineConnection = nullptr;
  decltype(&twb_freeConnection) freeConnection = nullptr;
  decltype(&twb_getStoredMessagesPos) getStoredMessagesPos = nullptr;
  decltype(&twb_getLastError) getLastError = nullptr;
  decltype(&twb_setLogHandler) setLogHandler = nullptr;
  decltype(&twb_getConnectionTime) getConnectionTime = nullptr;
  decltype(&twb_convertTimeToJTime) convertTimeToJTime = nullptr;
  decltype(&twb_convertJTimeToTime) convertJTimeToTime = nullptr;
  decltype(&twb_getCurrentTime) getCurrentTime = nullptr;
};

// While one lives the library is loaded, and the store's log records reach the instance's log.
struct StoreAccess {
  ~StoreAccess();

  // Constant once it is open.
  std::string instanceName;
  Logger logger = nullptr;
  const StoreEntryPoints* calls = nullptr;
  StoreLocation location;

  twbConnection* connection = nullptr;  // the retrieve thread's, once that runs
  QueueLink<StoreAccess> registration;
};

// Loads the library, asks the manager where the topic is stored, and defines the connection. Null, with the
// error set and logged, when one of them fails.
std::shared_ptr<StoreAccess> openStore(const VyrRxInstance& instance, const vyrRxTopicParameters& parameters,
                                       int* error);

void freeStoreConnection(StoreAccess& store);

struct StoreError {
  int code = 0;
  const char* name = "";
  const char* text = "";
};

// Of this thread's last call; the texts are valid until its next.
StoreError lastStoreError(const StoreAccess& store);

}  // namespace kx::twb::rx
