// Log configurations, kept in a set for each instance name, and the components that are bound to them.
// vyr_log writes every line while the trace is on: levels and filters decide only over records of several
// lines and dumps.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb {

enum class LogResult {
  ok = 0,
  alreadyConfigured = 1,
  notConfigured = 2,
  badParameter = 3,
  tooManyComponents = 4,
  componentReleased = 5,
  tooManyConfigurations = 6,
  noMemory = 7,
};

// Milliseconds since 1970.
using LogTimeSource = std::uint64_t (*)(void* argument);

struct ComponentLevel {
  std::uint32_t component;
  std::int32_t level;  // -1: none of its own
};

// Each of the three lists holds up to 64 entries.
struct VyrLogConfig {
  std::string instanceName;  // empty: the default set, for instances without one
  std::uint32_t id = 0;
  vyrLogHandler handler = nullptr;
  void* handlerArgument = nullptr;
  std::int32_t level = 0;
  std::vector<std::uint32_t> enabled{};     // pass although their level is too high
  std::vector<std::uint32_t> suppressed{};  // do not pass although their level is low enough
  std::vector<ComponentLevel> componentLevels{};
  LogTimeSource timeSource = nullptr;  // null: the system's time
  void* timeArgument = nullptr;
};

// What every instance creation does first, so that its messages reach the trace. Acts once for each thread.
void vyr_log_lib_init();

// ---- Components ----

// A second call with the same instance name and id gives the same component, which then needs two releases.
LogResult vyr_log_component_create(std::string_view instanceName, std::uint32_t id, std::string_view name,
                                   Logger& component);
LogResult vyr_log_component_release(Logger component);
// Releases the component, if any, and clears the pointer.
void vyr_logger_release(Logger& component);
// The instance name of a component.
const std::string& first_field(const VyrLogComponent& component);

// ---- Configurations ----

LogResult vyr_log_config_set(const VyrLogConfig& config, bool replace);
LogResult vyr_log_config_remove(std::string_view instanceName, std::uint32_t id);
// Finds the configuration by the instance name and the id that are filled in.
LogResult vyr_log_get_config(VyrLogConfig& config);

// 0, or -1 with a VYR_ERR_LOG_ code or VYR_ERR_MEMORY.
int vyr_logger_create(std::string_view instanceName, std::uint32_t id, std::int32_t level,
                      vyrLogHandler handler, void* handlerArgument, bool replace, int* error);
// Gives an existing configuration another time source.
LogResult twb_log_init(std::string_view instanceName, std::uint32_t id, LogTimeSource timeSource,
                       void* argument);

// ---- Log files ----

// "Mon Feb  3 04:05:06.789| VYR.VYRT 11102 text", ended by a newline, or by ": " when lines follow.
std::string vyr_format_log_record(const vyrLogEvent& event);
// The output handler for a log file. Its argument is the std::FILE.
void print_log_to_file(const vyrLogEvent* event, void* stream);

}  // namespace kx::twb
