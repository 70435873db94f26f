#include "lib/twb/src/foundation/log_config.h"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>
#include <new>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {

struct VyrLogComponent {
  std::string instanceName;
  std::uint32_t id;
  std::string name;
  int references;
};

namespace {

constexpr std::size_t mostEntries = 64;  // of a set, and of each list in a configuration
constexpr std::size_t longestComponentName = 63;

using ConfigSet = std::vector<VyrLogConfig>;

struct Registry {
  std::list<VyrLogComponent> components;
  std::map<std::string, ConfigSet, std::less<>> sets;  // by instance name; none is empty
};

constinit std::mutex logMutex;  // guards the registry; the last of all locks

// Kept until the process ends: library threads may still log then.
Registry& registry() {
  static auto& all = *new Registry;
  return all;
}

template <typename Change>
LogResult underLogMutex(Change change) {
  const std::lock_guard hold(logMutex);
  try {
    return change();
  } catch (const std::bad_alloc&) {
    return LogResult::noMemory;
  }
}

// Compares addresses only, so the component may have been released.
auto findComponent(Logger component) {
  return std::ranges::find_if(registry().components, [&](const auto& known) { return &known == component; });
}

ConfigSet* findSet(std::string_view instanceName) {
  const auto found = registry().sets.find(instanceName);
  return found != registry().sets.end() ? &found->second : nullptr;
}

VyrLogConfig* findConfig(std::string_view instanceName, std::uint32_t id) {
  ConfigSet* set = findSet(instanceName);
  if (set == nullptr) return nullptr;
  const auto found = std::ranges::find(*set, id, &VyrLogConfig::id);
  return found != set->end() ? &*found : nullptr;
}

bool letsPass(const VyrLogConfig& config, std::uint32_t component, Level level, std::uint32_t number) {
  const auto own = std::ranges::find(config.componentLevels, component, &ComponentLevel::component);
  const std::int32_t limit = own != config.componentLevels.end() ? own->level : config.level;
  const auto lists = [&](const auto& numbers) { return std::ranges::find(numbers, number) != numbers.end(); };
  return limit >= static_cast<std::int32_t>(level) ? !lists(config.suppressed) : lists(config.enabled);
}

LogResult store(VyrLogConfig config, bool replace) {
  std::erase_if(config.componentLevels, [](const ComponentLevel& own) { return own.level == -1; });
  if (config.componentLevels.size() > mostEntries) return LogResult::tooManyComponents;
  if (config.enabled.size() > mostEntries || config.suppressed.size() > mostEntries)
    return LogResult::badParameter;

  VyrLogConfig* existing = findConfig(config.instanceName, config.id);
  if (replace) {
    if (existing == nullptr) return LogResult::notConfigured;
    *existing = std::move(config);
  } else if (existing != nullptr) {
    return LogResult::alreadyConfigured;
  } else if (ConfigSet* set = findSet(config.instanceName)) {
    if (set->size() == mostEntries) return LogResult::tooManyConfigurations;
    set->push_back(std::move(config));
  } else {
    registry().sets.emplace(config.instanceName, ConfigSet{config});
  }
  return LogResult::ok;
}

int libraryError(LogResult result) {
  switch (result) {
    case LogResult::alreadyConfigured: return VYR_ERR_LOG_ALREADY_CONFIGURED;
    case LogResult::notConfigured: return VYR_ERR_LOG_NOT_CONFIGURED;
    case LogResult::badParameter: return VYR_ERR_LOG_BAD_PARAMETER;
    case LogResult::tooManyComponents: return VYR_ERR_LOG_TOO_MANY_COMPONENTS;
    case LogResult::componentReleased: return VYR_ERR_LOG_COMPONENT_UNKNOWN;
    case LogResult::tooManyConfigurations: return VYR_ERR_LOG_TOO_MANY_FILTERS;
    case LogResult::noMemory: return VYR_ERR_MEMORY;
    case LogResult::ok: break;
  }
  return VYR_ERR_LOG_GENERAL;
}

}  // namespace

void vyr_log_lib_init() {
  xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr);
  xtrEstablishTraceStatus();
}

bool logFilterPasses(Logger logger, Level level, std::uint32_t number) noexcept {
  if (logger == nullptr) return false;
  const std::lock_guard hold(logMutex);
  if (findComponent(logger) == registry().components.end()) return false;
  const ConfigSet* set = findSet(logger->instanceName);
  if (set == nullptr) set = findSet("");
  return set != nullptr && std::ranges::any_of(*set, [&](const VyrLogConfig& config) {
           return letsPass(config, logger->id, level, number);
         });
}

// ---- Components ----

LogResult vyr_log_component_create(std::string_view instanceName, std::uint32_t id, std::string_view name,
                                   Logger& component) {
  return underLogMutex([&] {
    auto& components = registry().components;
    auto found = std::ranges::find_if(
        components, [&](const auto& known) { return known.id == id && known.instanceName == instanceName; });
    if (found == components.end()) {
      auto shown = name.empty() ? "Component." + std::to_string(id)
                                : std::string(name.substr(0, longestComponentName));
      found = components.insert(components.begin(), {std::string(instanceName), id, std::move(shown), 0});
    }
    ++found->references;
    component = &*found;
    return LogResult::ok;
  });
}

LogResult vyr_log_component_release(Logger component) {
  if (component == nullptr) return LogResult::badParameter;
  return underLogMutex([&] {
    const auto found = findComponent(component);
    if (found == registry().components.end()) return LogResult::componentReleased;
    if (--found->references == 0) registry().components.erase(found);
    return LogResult::ok;
  });
}

void vyr_logger_release(Logger& component) {
  vyr_log_component_release(component);
  component = nullptr;
}

const std::string& first_field(const VyrLogComponent& component) {
  return component.instanceName;
}

// ---- Configurations ----

LogResult vyr_log_config_set(const VyrLogConfig& config, bool replace) {
  return underLogMutex([&] { return store(config, replace); });
}

LogResult vyr_log_config_remove(std::string_view instanceName, std::uint32_t id) {
  return underLogMutex([&] {
    const auto set = registry().sets.find(instanceName);
    if (set == registry().sets.end()) return LogResult::notConfigured;
    if (std::erase_if(set->second, [&](const auto& config) { return config.id == id; }) == 0)
      return LogResult::notConfigured;
    if (set->second.empty()) registry().sets.erase(set);
    return LogResult::ok;
  });
}

LogResult vyr_log_get_config(VyrLogConfig& config) {
  return underLogMutex([&] {
    const VyrLogConfig* stored = findConfig(config.instanceName, config.id);
    if (stored == nullptr) return LogResult::notConfigured;
    config = *stored;
    return LogResult::ok;
  });
}

int vyr_logger_create(std::string_view instanceName, std::uint32_t id, std::int32_t level,
                      vyrLogHandler handler, void* handlerArgument, bool replace, int* error) {
  const LogResult result = underLogMutex([&] {
    return store({.instanceName = std::string(instanceName),
                  .id = id,
                  .handler = handler,
                  .handlerArgument = handlerArgument,
                  .level = level},
                 replace);
  });
  return result == LogResult::ok ? VYR_SUCCESS : fail(error, libraryError(result));
}

LogResult twb_log_init(std::string_view instanceName, std::uint32_t id, LogTimeSource timeSource,
                       void* argument) {
  return underLogMutex([&] {
    VyrLogConfig* stored = findConfig(instanceName, id);
    if (stored == nullptr) return LogResult::notConfigured;
    stored->timeSource = timeSource;
    stored->timeArgument = argument;
    return LogResult::ok;
  });
}

// ---- Log files ----

std::string vyr_format_log_record(const vyrLogEvent& event) {
  const std::uint32_t family = event.message_number / 10000;
  const char* tag = family == 2 ? "WUF" : family == 5 ? "ZOK" : "VYR";
  const auto orEmpty = [](const char* text) { return text != nullptr ? text : ""; };
  return formatted("%s| %s.%s %u %s%s", format_timestamp().c_str(), tag, orEmpty(event.component_name),
                   event.message_number, orEmpty(event.text), event.nlines > 0 ? ": " : "\n")
      .substr(0, logTextSize - 1);
}

void print_log_to_file(const vyrLogEvent* event, void* stream) {
  auto* file = static_cast<std::FILE*>(stream);
  if (event == nullptr || file == nullptr) return;
  std::fputs(vyr_format_log_record(*event).c_str(), file);
  if (event->nlines > 0) std::fprintf(file, "%s\n", event->lines[0]);
  std::fflush(file);
}

}  // namespace kx::twb
