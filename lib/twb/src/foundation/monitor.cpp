#include "lib/twb/src/foundation/monitor.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/twb/src/foundation/text.h"
#include "platform/common/host_services.h"

namespace kx::twb {
namespace {

// Guarded by the library's API mutex. While it has users, the rest of it changes only in a hook's turn.
struct PlugIn {
  int users = 0;  // instances, and calls under way: a hook may stop the last instance
  char name[1024]{};
  LibraryHandle library;
  bool greeted = false;  // the load hook has been called
  void* context = nullptr;

  decltype(&vyr_monitor_on_load) onLoad = nullptr;
  decltype(&vyr_monitor_on_destroy) onDestroy = nullptr;
  decltype(&vyr_monitor_on_vyrTxInit) onTxInit = nullptr;
  decltype(&vyr_monitor_on_vyrRxInit) onRxInit = nullptr;
  decltype(&vyr_monitor_on_vyrTxStop) onTxStop = nullptr;
  decltype(&vyr_monitor_on_vyrRxStop) onRxStop = nullptr;
  decltype(&vyr_monitor_on_vyrTxCreateTopic) onTxCreateTopic = nullptr;
  decltype(&vyr_monitor_on_vyrRxCreateTopic) onRxCreateTopic = nullptr;
  decltype(&vyr_monitor_on_vyrTxCloseTopic) onTxCloseTopic = nullptr;
  decltype(&vyr_monitor_on_vyrRxCloseTopic) onRxCloseTopic = nullptr;
} constinit plugIn;

template <typename Hook>
bool findHook(const char* name, Hook& hook) {
  void* address = nullptr;
  if (xcsQueryProcAddr(plugIn.library, name, &address) != rcOk) return false;
  hook = reinterpret_cast<Hook>(address);
  return true;
}

bool findHooks() {
  return findHook("vyr_monitor_on_load", plugIn.onLoad) &&
         findHook("vyr_monitor_on_destroy", plugIn.onDestroy) &&
         findHook("vyr_monitor_on_vyrTxInit", plugIn.onTxInit) &&
         findHook("vyr_monitor_on_vyrRxInit", plugIn.onRxInit) &&
         findHook("vyr_monitor_on_vyrTxStop", plugIn.onTxStop) &&
         findHook("vyr_monitor_on_vyrRxStop", plugIn.onRxStop) &&
         findHook("vyr_monitor_on_vyrTxCreateTopic", plugIn.onTxCreateTopic) &&
         findHook("vyr_monitor_on_vyrRxCreateTopic", plugIn.onRxCreateTopic) &&
         findHook("vyr_monitor_on_vyrTxCloseTopic", plugIn.onTxCloseTopic) &&
         findHook("vyr_monitor_on_vyrRxCloseTopic", plugIn.onRxCloseTopic);
}

// Hooks run one at a time, in the order of the operations that they follow. An operation gives its hold on an
// API mutex up while it waits, so a hook may call others; a hook which that leads to runs inside the first
// one's turn.
constinit std::atomic<std::uint32_t> lastInLine{0}, finishedTurns{0};
constinit thread_local int hooksOnThisThread = 0;

void awaitTurn(std::uint32_t place) {
  for (std::uint32_t finished; (finished = finishedTurns) + 1 != place;) finishedTurns.wait(finished);
}

void endTurn() {
  ++finishedTurns;
  finishedTurns.notify_all();
}

// Null, or the reason of the failure.
const char* load(const std::string& name) {
  if (name.size() >= sizeof plugIn.name) return strerrordesc_np(ENAMETOOLONG);
  const ResultCode result = xcsLoadFunction(name.c_str(), xcsIC_NULL_SUBPOOL, nullptr, &plugIn.library, 0);
  if (result != rcOk) return strerrordesc_np(result == rcLibraryNotFound ? ENOENT : ELIBACC);
  copyText(plugIn.name, name);
  if (findHooks()) return nullptr;
  xcsUnloadFunction(std::exchange(plugIn, {}).library);
  return "error resolving VYR symbol";
}

bool beginUse() {
  const ApiHold hold = vyr_api_lock();
  if (plugIn.users == 0) return false;
  ++plugIn.users;
  return true;
}

// In a hook's turn. The destroy hook finds no plug-in in use.
void endUse() {
  ApiHold hold = vyr_api_lock();
  if (--plugIn.users > 0) return;
  const PlugIn last = std::exchange(plugIn, {});
  hold.unlock();
  if (last.greeted) last.onDestroy(last.context);
  xcsUnloadFunction(last.library);
}

// Changes a hold on a side's mutex for a hook's turn, and back at the end of the scope.
class PlugInCall {
 public:
  explicit PlugInCall(ApiHold& side) : loaded_(beginUse()), side_(side), sideWasHeld_(side.owns_lock()) {
    const bool isOutermost = hooksOnThisThread++ == 0;
    const std::uint32_t place = isOutermost ? ++lastInLine : 0;
    if (sideWasHeld_) side_.unlock();
    if (isOutermost) awaitTurn(place);
  }
  ~PlugInCall() {
    if (loaded_) endUse();
    if (--hooksOnThisThread == 0) endTurn();
    if (sideWasHeld_) side_.lock();
  }
  PlugInCall(const PlugInCall&) = delete;
  PlugInCall& operator=(const PlugInCall&) = delete;

  bool loaded() const { return loaded_; }

 private:
  bool loaded_;
  ApiHold& side_;
  bool sideWasHeld_;
};

constexpr vyrMonitorSubject instanceItself(int instance) {
  return {.instance = instance, .topic = -1};
}

template <typename Hook, typename... Arguments>
void callHook(ApiHold& side, Hook PlugIn::*hook, Arguments... arguments) {
  const PlugInCall call(side);
  if (call.loaded() && plugIn.greeted) (plugIn.*hook)(arguments..., plugIn.context);
}

template <typename Hook, typename Config>
MonitorAnswer callInitHook(ApiHold& side, Hook PlugIn::*hook, const char* monitorConfig, Config& copy,
                           int instance) {
  MonitorAnswer answer;
  const PlugInCall call(side);
  if (!call.loaded()) return answer;
  if (!std::exchange(plugIn.greeted, true)) plugIn.onLoad(monitorConfig, &plugIn.context);
  const vyrMonitorSubject subject = instanceItself(instance);
  (plugIn.*hook)(monitorConfig, &copy, &answer.onLog, &answer.word, &subject, plugIn.context);
  return answer;
}

}  // namespace

bool load_monitor_library(std::string_view name, std::string& reason) {
  const std::string wanted(name);
  const ApiHold hold = vyr_api_lock();
  if (plugIn.users == 0) {
    if (const char* failure = load(wanted)) {
      reason = failure;
      return false;
    }
  } else if (wanted != plugIn.name) {
    reason = formatted(
        "Given library name (%s) is different than a library already loaded by previous VYR instance (%s)",
        wanted.c_str(), plugIn.name);
    return false;
  }
  ++plugIn.users;
  return true;
}

void release_monitor_library(ApiHold& side) {
  const PlugInCall call(side);
  if (!call.loaded()) return;
  const ApiHold hold = vyr_api_lock();
  --plugIn.users;
}

MonitorAnswer monitorInit(ApiHold& side, const char* monitorConfig, vyrTConfig& copy, int instance) {
  return callInitHook(side, &PlugIn::onTxInit, monitorConfig, copy, instance);
}

MonitorAnswer monitorInit(ApiHold& side, const char* monitorConfig, vyrRConfig& copy, int instance) {
  return callInitHook(side, &PlugIn::onRxInit, monitorConfig, copy, instance);
}

void monitorCreateTopic(ApiHold& side, vyrTxTopicParameters& copy, vyrMonitorSubject topic) {
  const vyrMonitorSubject instance = instanceItself(topic.instance);
  callHook(side, &PlugIn::onTxCreateTopic, &instance, &copy, &topic);
}

void monitorCreateTopic(ApiHold& side, vyrRxTopicParameters& copy, vyrMonitorSubject topic) {
  const vyrMonitorSubject instance = instanceItself(topic.instance);
  callHook(side, &PlugIn::onRxCreateTopic, &instance, &copy, &topic);
}

void monitorTxCloseTopic(ApiHold& side, vyrMonitorSubject topic, void* word) {
  callHook(side, &PlugIn::onTxCloseTopic, &topic, word);
}

void monitorRxCloseTopic(ApiHold& side, vyrMonitorSubject topic, void* word) {
  callHook(side, &PlugIn::onRxCloseTopic, &topic, word);
}

void monitorTxStop(ApiHold& side, int instance, void* word) {
  const vyrMonitorSubject subject = instanceItself(instance);
  callHook(side, &PlugIn::onTxStop, &subject, word);
}

void monitorRxStop(ApiHold& side, int instance, void* word) {
  const vyrMonitorSubject subject = instanceItself(instance);
  callHook(side, &PlugIn::onRxStop, &subject, word);
}

}  // namespace kx::twb
