/*
 * Opens a topic's access to the message store. Opening runs in three steps, each giving a code:
 * load the shared library and register for its log, ask the manager where the topic is stored,
 * define the connection. The loaded library is counted across stores, so the first user loads it
 * and the last one unloads it. Log records come back through one callback, which finds the store
 * by instance name. The destructor undoes whatever steps were reached, so a failed opening needs
 * no clean-up of its own.
 */
#include "lib/twb/src/cluster/latejoin/store_access.h"

#include <cerrno>
#include <charconv>
#include <cstring>
#include <mutex>
#include <utility>

#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/message_store.h"
#include "platform/common/host_services.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

constexpr const char* libraryName = "libtwbi";
constexpr std::uint32_t firstStoreMessageNumber = 40000;
constexpr std::size_t messageIdPrefixLength = 4;

// The entry points are written only while users is 0, and a store reads them only once it has been
// counted, so they do not change under a reader.
struct StoreLibrary {
  std::mutex lock;  // guards all; a user reads the entry points without it
  int users = 0;
  LibraryHandle handle;
  StoreEntryPoints calls;
} constinit library;

// Under a lock of their own, since the store may log while it is loaded and unloaded too.
struct Registrations {
  std::mutex lock;
  // The link lies inside the StoreAccess itself, so a store has to be taken out before its memory
  // goes.
  LinkedQueue<StoreAccess, &StoreAccess::registration> users;
} constinit registrations;

// ---- The store's log ----

std::uint32_t numberIn(const char* messageId) {
  // The digits behind a four-character prefix count, up to the first other character: "ABCD0123E"
  // gives 123, logged as 40123. A null, short or non-numeric id leaves 0, and so does a number too
  // large for 32 bits.
  const std::string_view id = messageId != nullptr ? messageId : "";
  std::uint32_t number = 0;
  if (id.size() > messageIdPrefixLength)
    std::from_chars(id.begin() + messageIdPrefixLength, id.end(), number);
  return number;
}

void mslj_on_store_log(const twbLogRecord* record) {
  if (record == nullptr || record->instance_name == nullptr) return;
  // The record's text is passed as the argument of "{0}" rather than as the pattern itself.
  const LogMessage message{firstStoreMessageNumber + numberIn(record->message_id), Level{record->level},
                           "{0}"};
  const std::lock_guard hold(registrations.lock);
  // The first store with the record's instance name takes it, so two topics of one instance do not
  // log it twice. A record that matches no store is dropped.
  for (const StoreAccess* user = registrations.users.front(); user != nullptr; user = user->registration.next)
    if (user->instanceName == record->instance_name) return vyr_log(user->logger, message, record->text);
}

void register_store_instance(StoreAccess& store) {
  const std::lock_guard hold(registrations.lock);
  registrations.users.push(store);
}

void unregister_store_instance(StoreAccess& store) {
  const std::lock_guard hold(registrations.lock);
  registrations.users.remove(store);
}

// ---- The library ----

template <typename EntryPoint>
bool resolve(const char* name, EntryPoint& entryPoint) {
  void* address = nullptr;
  // On failure the entry point keeps its old value. The type to cast to comes from the member
  // passed in, which follows the declaration in twbi.h.
  if (xcsQueryProcAddr(library.handle, name, &address) != rcOk) return false;
  entryPoint = reinterpret_cast<EntryPoint>(address);
  return true;
}

bool resolveEntryPoints(StoreEntryPoints& calls) {
  return resolve("twb_defineConnection", calls.defineConnection) &&
         resolve("twb_freeConnection", calls.freeConnection) &&
         resolve("twb_getStoredMessagesPos", calls.getStoredMessagesPos) &&
         resolve("twb_getLastError", calls.getLastError) &&
         resolve("twb_setLogHandler", calls.setLogHandler) &&
         resolve("twb_getConnectionTime", calls.getConnectionTime) &&
         resolve("twb_convertTimeToJTime", calls.convertTimeToJTime) &&
         resolve("twb_convertJTimeToTime", calls.convertJTimeToTime) &&
         resolve("twb_getCurrentTime", calls.getCurrentTime);
}

// Null, or the reason of the failure.
const char* load_twbi_library() {
  const std::lock_guard hold(library.lock);
  if (library.users == 0) {
    const ResultCode result = xcsLoadFunction(libraryName, xcsIC_NULL_SUBPOOL, nullptr, &library.handle, 0);
    // The descriptions are static strings, so the pointer stays good after the return.
    if (result != rcOk) return strerrordesc_np(result == rcLibraryNotFound ? ENOENT : ELIBACC);
    if (!resolveEntryPoints(library.calls)) {
      // The count is still 0 here, so the next store tries a fresh load.
      xcsUnloadFunction(library.handle);
      return "An entry point is missing";
    }
    library.calls.setLogHandler(mslj_on_store_log, 0);
  }
  ++library.users;
  return nullptr;
}

void unload_twbi_library() {
  const std::lock_guard hold(library.lock);
  // Each call must match one successful load, or the library would go while another store still
  // uses it.
  if (--library.users == 0) xcsUnloadFunction(library.handle);
}

// ---- The steps of opening. Each gives 0 or a VYR_ERR_ code ----

int useLibrary(StoreAccess& store) {
  if (const char* reason = load_twbi_library()) {
    vyr_log(store.logger, libraryNotLoaded, reason);
    return VYR_ERR_LIBRARY_LOAD;
  }
  // Set only after a successful load, since the destructor takes a non-null pointer to mean that
  // there is a use to give back.
  store.calls = &library.calls;
  register_store_instance(store);
  return VYR_SUCCESS;
}

int resolve_store_location(StoreAccess& store, const VyrRxInstance& instance,
                           const vyrRxTopicParameters& parameters) {
  // The code to report if the call fails without writing one.
  int code = VYR_ERR_TOPIC_MAPPING;
  if (_vyrRxGetStoreLocation(&instance.slot, &parameters, &store.location, &code, false) == VYR_SUCCESS)
    return VYR_SUCCESS;
  vyr_log(store.logger, locationNotResolved, code);
  return code;
}

int define_store_connection(StoreAccess& store) {
  const std::string options = "instance=" + store.instanceName;
  store.connection = store.calls->defineConnection(store.location.connection.c_str(), options.c_str());
  if (store.connection != nullptr) return VYR_SUCCESS;
  // Read at once on the same thread, because the error belongs to that thread's last call.
  const StoreError error = lastStoreError(store);
  vyr_log(store.logger, connectionNotDefined, store.location.connection, error.name, error.code, error.text);
  return VYR_ERR_MESSAGE_STORE;
}

}  // namespace

StoreAccess::~StoreAccess() {
  if (calls == nullptr) return;
  // The order matters: freeing calls into the library, so it precedes the unloading, and the store
  // stays registered meanwhile so that records logged during it still find their logger.
  freeStoreConnection(*this);
  unregister_store_instance(*this);
  unload_twbi_library();
}

std::shared_ptr<StoreAccess> openStore(const VyrRxInstance& instance, const vyrRxTopicParameters& parameters,
                                       int* error) {
  const auto store = std::make_shared<StoreAccess>();
  store->instanceName = instance.name;
  store->logger = instance.logger;
  int code = useLibrary(*store);
  if (code == VYR_SUCCESS) code = resolve_store_location(*store, instance, parameters);
  if (code == VYR_SUCCESS) code = define_store_connection(*store);
  // On any other path the only shared pointer goes out of scope, and the destructor takes back the
  // steps that succeeded.
  if (code == VYR_SUCCESS) return store;
  setError(error, code);
  return nullptr;
}

void freeStoreConnection(StoreAccess& store) {
  // The member is emptied as it is handed over, so a second call, such as the destructor's after
  // an explicit one, does nothing.
  if (store.connection != nullptr) store.calls->freeConnection(std::exchange(store.connection, nullptr), 0);
}

StoreError lastStoreError(const StoreAccess& store) {
  StoreError error;
  error.code = store.calls->getLastError(nullptr, &error.name, &error.text);
  return error;
}

}  // namespace kx::twb::rx
