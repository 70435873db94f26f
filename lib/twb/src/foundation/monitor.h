// The monitor plug-in: one library for the whole process, which instances of both sides share.
//
// A hook may call any operation: the caller's hold on its side's mutex is given up meanwhile. So after each
// call that takes that hold, the instance or the topic may be gone.
#pragma once

#include <string>
#include <string_view>

#include "lib/twb/include/vyr_monitor.h"
#include "lib/twb/src/foundation/api_mutex.h"

namespace kx::twb {

// Makes an instance a user of the plug-in, and loads it for the first. False, with the reason, when it cannot
// be loaded, lacks a hook, or is not the one in use.
bool load_monitor_library(std::string_view name, std::string& reason);
// Once for each success of the above. The last user calls the destroy hook and unloads the library.
void release_monitor_library(ApiHold& side);

// What the plug-in leaves with an instance.
struct MonitorAnswer {
  vyrLogHandler onLog = nullptr;
  void* word = nullptr;  // the handler's argument, and the word of the stop hook
};

// The first of these after the load calls the load hook before its own.
MonitorAnswer monitorInit(ApiHold& side, const char* monitorConfig, vyrTConfig& copy, int instance);
MonitorAnswer monitorInit(ApiHold& side, const char* monitorConfig, vyrRConfig& copy, int instance);

void monitorCreateTopic(ApiHold& side, vyrTxTopicParameters& copy, vyrMonitorSubject topic);
void monitorCreateTopic(ApiHold& side, vyrRxTopicParameters& copy, vyrMonitorSubject topic);

void monitorTxCloseTopic(ApiHold& side, vyrMonitorSubject topic, void* word);
void monitorRxCloseTopic(ApiHold& side, vyrMonitorSubject topic, void* word);
void monitorTxStop(ApiHold& side, int instance, void* word);
void monitorRxStop(ApiHold& side, int instance, void* word);

}  // namespace kx::twb
