// vyrTxInit.
#include <algorithm>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/config_check.h"
#include "lib/twb/src/transmitter/instance_threads.h"
#include "lib/twb/src/transmitter/local_interfaces.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/packet.h"

namespace kx::twb::tx {
namespace {

constexpr std::uint32_t logComponent = 200;
constexpr int errorStreamIdFile = 163;  // has no text
constexpr std::size_t controlPacketSize = 512;
constexpr int bucketPacketSize = 9;  // gives the bucket a depth of 38 ms
constexpr std::int32_t clockLevelWithLog = 2;

// Under the transmitter API mutex.
constinit std::int32_t slotHint = 0;
constinit int unnamedInstances = 0;

// ---- Steps. Each gives 0 or an error code ----

template <typename... Arguments>
int refuse(const VyrTxInstance& instance, int error, const LogMessage& message,
           const Arguments&... arguments) {
  vyr_log(instance.logger(), message, arguments...);
  return error;
}

int addLogConfiguration(InstanceLog& log, std::uint32_t id, std::int32_t level, vyrLogHandler handler,
                        void* argument) {
  log.configurations.reserve(3);
  int error = 0;
  if (vyr_logger_create(log.name, id, level, handler, argument, false, &error) != VYR_SUCCESS) return error;
  log.configurations.push_back(id);
  return 0;
}

int openLog(VyrTxInstance& instance, vyrLogHandler handler, void* argument) {
  InstanceLog& log = instance.log;
  const char* given = instance.config.instanceName;
  log.name = given != nullptr ? given : formatted("vyrT.%d", unnamedInstances++);
  if (const int error = addLogConfiguration(log, applicationLog, instance.config.LogLevel, handler, argument))
    return error;
  return vyr_log_component_create(log.name, logComponent, "VYRT", log.logger) == LogResult::ok
             ? 0
             : VYR_ERR_MEMORY;
}

int chooseNumber(VyrTxInstance& instance) {
  for (std::int32_t i = 0; i < mostInstances; ++i) {
    instance.number = (slotHint + i) % mostInstances + 1;
    if (findInstance(instance.number) == nullptr) return 0;
  }
  return refuse(instance, VYR_ERR_TOO_MANY_INSTANCES, says::noFreeInstance);
}

int openLogFile(VyrTxInstance& instance) {
  AdvancedSettings& settings = instance.settings;
  if (settings.LogFile == "NONE") settings.DefaultLogLevel = 0;
  if (settings.DefaultLogLevel == 0) return 0;
  std::FILE* stream = stdout;
  if (settings.LogFile != "STD") {
    int error = 0;
    instance.log.file = vyr_fopen_utf8(settings.LogFile.c_str(), "w", error);
    stream = instance.log.file.get();
    if (stream == nullptr)
      return refuse(instance, VYR_ERR_CONFIG_ENTRY, says::logFileNotOpened, settings.LogFile, error);
  }
  return addLogConfiguration(instance.log, fileLog, settings.DefaultLogLevel, print_log_to_file, stream) == 0
             ? 0
             : VYR_ERR_CONFIG_ENTRY;
}

int configure(VyrTxInstance& instance) {
  read_tx_advanced_config(instance.config, instance.settings, instance.logger());
  apply_tx_ancillary_params(instance.config, instance.settings, instance.logger());
  if (const int error = openLogFile(instance)) return error;
  if (check_tx_config(instance.config, instance.settings, instance.logger())) return 0;
  return refuse(instance, VYR_ERR_CONFIG_ENTRY, says::configurationNotValid);
}

int openNetwork(VyrTxInstance& instance) {
  if (!resolveInterfaces(instance)) return VYR_ERR_LOCAL_INTERFACE;
  if (!createReceiveSockets(instance)) return refuse(instance, VYR_ERR_SOCKET, says::noRepairPort);
  if (instance.config.direct_send_sockets > 0 && !fireout_init(instance, false, instance.directSockets))
    return refuse(instance, VYR_ERR_SOCKET, says::noDirectSockets);
  setIdentity(instance);
  return 0;
}

int openStreamIdFile(VyrTxInstance& instance) {
  instance.streamIdPath = instance.settings.StreamIdManagementPath;
  if (instance.streamIdPath.empty()) return 0;
  instance.topics.streamIds = std::make_unique<VyrUidTable>();
  instance.topics.streamIds->logger = instance.logger();
  if (vyr_uid_init(*instance.topics.streamIds, instance.streamIdPath, instance.repairPort, "TWB_SID_MGM",
                   vyr_wallclock()))
    return 0;
  return refuse(instance, errorStreamIdFile, says::streamIdFileNotOpened);
}

int makePools(VyrTxInstance& instance) {
  PacketMemory& memory = instance.memory;
  memory.bufferSize = (instance.config.PacketSizeBytes + 11 + 7) / 8 * 8;
  const auto buffersIn = [&](std::int64_t kilobytes) {
    return static_cast<std::int32_t>(kilobytes * 1024 / memory.bufferSize);
  };
  const std::int32_t total = memory.MaxPacketsAllowed = buffersIn(instance.config.MaxMemoryAllowedKBytes);
  const std::int32_t history = memory.MinHistoryPackets = buffersIn(instance.config.MinimalHistoryKBytes);
  const std::int32_t pending = memory.MaxPendingPackets = buffersIn(instance.settings.MaxPendingQueueKBytes);
  memory.cleaningMark = static_cast<std::int32_t>(std::int64_t{total - pending - history} *
                                                  instance.settings.CleaningMarkPercent / 100) +
                        history;
  memory.HistorySizePackets = history;
  memory.MaxPendingStreamPackets = std::max(pending, 1);

  memory.packets = bpool_create({.bufferSize = sizeof(Packet) + static_cast<std::size_t>(memory.bufferSize),
                                 .capacity = total + 100,
                                 .limit = total,
                                 .highMark = std::max(memory.cleaningMark, 1),
                                 .lowMark = (history + memory.cleaningMark) / 2});
  const std::int32_t controlBuffers = std::max(total / 10, 1000) + 100;
  memory.control = bpool_create({.bufferSize = sizeof(Packet) + controlPacketSize,
                                 .capacity = controlBuffers,
                                 .limit = controlBuffers});
  if (memory.packets != nullptr && memory.control != nullptr) return 0;
  logAllocationFailure(instance.logger(), "vyr_transmitter_init");
  return VYR_ERR_MEMORY;
}

int makeBucket(VyrTxInstance& instance) {
  if (instance.config.LimitTransRate == VYR_RATE_DISABLED) return 0;
  instance.bucket =
      init_bucket(static_cast<std::uint64_t>(instance.config.TransRateLimitKbps) * 128, bucketPacketSize);
  instance.counters.bucketRateKbps = instance.config.TransRateLimitKbps;
  return instance.bucket != nullptr ? 0 : refuse(instance, VYR_ERR_INTERNAL, says::noTokenBucket);
}

int makeAnnouncer(VyrTxInstance& instance) {
  instance.announcer =
      std::make_unique<VyrEventAnnouncer>(instance.settings.evntStrucQsize, instance.settings.evntQsize);
  return 0;
}

int loadMonitor(VyrTxInstance& instance) {
  if (!instance.settings.monitorConfigured) return 0;
  std::string reason;
  instance.usesMonitor = load_monitor_library(instance.settings.ExternalMonitorLibrary, reason);
  return instance.usesMonitor ? 0
                              : refuse(instance, VYR_ERR_LIBRARY_LOAD, says::monitorNotLoaded,
                                       instance.settings.ExternalMonitorLibrary + ": " + reason);
}

// A clock that cannot be opened leaves the default one in use.
int openGroupClock(VyrTxInstance& instance) {
  Setting& level = instance.settings.DWTLevel;
  if (level > clockLevelWithLog)
    vyr_log(instance.logger(), says::clockLevelAdjusted, level.exchange(clockLevelWithLog),
            clockLevelWithLog);
  instance.clockCluster = instance.settings.DWTCluster;
  if (level > 0)
    instance.groupClock = twb_dwt_init(InstanceKind::transmitter, instance.logger(), instance.clockCluster);
  GroupClock* clock = instance.groupClock.get();
  if (clock == nullptr) return 0;

  clock->ownersTime = &instance.time;
  clock->raiseFallback = [&instance](const std::string& text) {
    put_app_event(*instance.announcer, {instance.config.on_event, instance.config.event_user},
                  VYR_DWT_CLOCK_FALLBACK, {text});
  };
  if (level == clockLevelWithLog) {
    const LogResult result = twb_log_init(instance.log.name, applicationLog, twb_dwt_get_time_ms, clock);
    vyr_log(instance.logger(), result == LogResult::ok ? says::logClockSet : says::logClockNotSet, result);
  }
  instance.time.set(twb_dwt_get_time, clock);
  vyr_log(instance.logger(), says::groupClockSet);
  return 0;
}

int startThreads(VyrTxInstance& instance) {
  instance.clock = calibratedMilliseconds();
  return start_transmitter_threads(instance) ? 0 : refuse(instance, VYR_ERR_THREAD, says::threadsNotStarted);
}

int startCoordination(VyrTxInstance& instance) {
  if (instance.config.twbcm_params == nullptr) return 0;
  instance.coordinationOwner = tx_twbcm_client_init(instance, *instance.config.twbcm_params);
  twbCMClient* client = instance.coordination = instance.coordinationOwner.get();
  if (client == nullptr) return refuse(instance, VYR_ERR_COORDINATION_CLIENT, says::coordinationNotStarted);
  twbCMNotifyVyrTxInstanceCreated(*client);
  return 0;
}

// ---- The whole ----

int vyr_transmitter_init(VyrTxInstance& instance) {
  instance.osDescription =
      formatted("%s, mode: %dbit, Using %s %s", vyr_os_description(), 64, "poll()", "mutexlock");
  int error = 0;
  for (const auto step : {configure, openNetwork, openStreamIdFile, makePools, makeBucket, makeAnnouncer,
                          loadMonitor, openGroupClock, startThreads, startCoordination})
    if (error = step(instance); error != 0) break;
  vyr_log(instance.logger(), error == 0 ? says::instanceCreated : says::instanceNotCreated, instance.number,
          buildIdentifier, KX_VERSION, "Linux", instance.osDescription);
  return error;
}

// Undoes what the instance's destructor cannot, unless the instance was entered in the table.
struct InstanceCreation {
  ApiHold& hold;
  std::shared_ptr<VyrTxInstance> instance = std::make_shared<VyrTxInstance>();
  bool entered = false;

  ~InstanceCreation() {
    if (entered) return;
    {
      const WithoutApiMutex callbacks(hold);
      if (instance->announcer != nullptr) stop_transmitter_threads(*instance, INT32_MAX);
      if (twbCMClient* client = instance->coordination) stopCoordinationClient(*client, INT32_MAX, nullptr);
    }
    const bool usedMonitor = instance->usesMonitor;
    instance = nullptr;
    if (usedMonitor) release_monitor_library(hold);
  }
};

void forgetCallersPointers(VyrTxInstance& instance) {
  vyrTConfig& config = instance.config;
  config.AncillaryParams = nullptr;
  config.supplementalInterfaces = nullptr;
  config.networkInterfaces = nullptr;
  config.twbcm_params = nullptr;
  config.instanceName = instance.log.name.c_str();
}

void introduceToMonitor(ApiHold& hold, VyrTxInstance& instance, const vyrTConfig& given) {
  vyrTConfig copy = given;
  const std::string monitorConfig = instance.settings.ExternalMonitorConfig;
  const MonitorAnswer answer = monitorInit(hold, monitorConfig.c_str(), copy, instance.number);
  if (!instance.running()) return;
  instance.monitorWord = answer.word;
  if (copy.on_event != given.on_event) instance.monitorListener.set({copy.on_event, copy.event_user});
  if (answer.onLog != nullptr)
    addLogConfiguration(instance.log, monitorLog, static_cast<std::int32_t>(Level::trace), answer.onLog,
                        answer.word);
}

int vyr_TxInit(std::int32_t* number, const vyrTConfig* config, vyrLogHandler onLog, void* logUser,
               int* error) {
  if (number == nullptr || config == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  if (!checkInitialised(config->header, "vyrTConfig", "vyrTxInit", nullptr, error)) return VYR_FAILURE;
  ApiHold hold = vyr_tx_api_lock();
  vyr_clock_calibrate();
  *number = -1;

  InstanceCreation creation{hold};
  VyrTxInstance& instance = *creation.instance;
  instance.config = *config;
  if (const int code = openLog(instance, onLog, logUser)) return fail(error, code);
  if (const int code = chooseNumber(instance)) return fail(error, code);
  if (const int code = vyr_transmitter_init(instance)) return fail(error, code);

  forgetCallersPointers(instance);
  instance.state = InstanceState::running;
  setInstance(instance.number, creation.instance);
  creation.entered = true;
  slotHint = std::min(slotHint + 1, mostInstances);
  *number = instance.number;
  if (instance.usesMonitor) introduceToMonitor(hold, instance, *config);
  setError(error, 0);
  return VYR_SUCCESS;
}

}  // namespace
}  // namespace kx::twb::tx

int vyrTxInit(int32_t* instance, const vyrTConfig* config, vyrLogHandler on_log, void* log_user, int* error) {
  return kx::twb::runOperation(__func__, error, [&] {
    kx::twb::vyr_log_lib_init();
    return kx::twb::tx::vyr_TxInit(instance, config, on_log, log_user, error);
  });
}
