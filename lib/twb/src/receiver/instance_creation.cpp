#include <unistd.h>

#include <cstring>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/instance_threads.h"
#include "lib/twb/src/receiver/interfaces.h"
#include "lib/twb/src/receiver/life_cycle.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_element.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/print_outs.h"

namespace kx::twb::rx {
namespace {

constexpr std::uint32_t receiverComponent = 100;
constexpr int initIdentifier = 451;
constexpr std::size_t roomForIpv4Header = 28, roomForIpv6Header = 104;
constexpr int groupClockForLatency = 1, groupClockForLogToo = 2;
constexpr int stepsForFirstEvents = 10;

// Each step gives 0 or an error code.

// ---- Configuration ----

int configure(VyrRxInstance& instance) {
  const Logger logger = instance.logger;
  if (const int code = build_config_net_ifs(instance.config, logger)) return code;
  if (!checkBasicConfiguration(instance.config, logger)) {
    vyr_log(logger, message::badBasicConfiguration);
    return VYR_ERR_CONFIG_ENTRY;
  }
  if (!read_rx_config(instance.config.basic, instance.advanced, logger)) return VYR_ERR_CONFIG_ENTRY;
  clampAdvancedConfiguration(instance.advanced, logger);
  instance.logLevel = instance.config.basic.LogLevel;
  instance.suspended = instance.config.basic.suspend_on_startup != 0;
  return VYR_SUCCESS;
}

int loadMonitor(VyrRxInstance& instance) {
  std::string& library = instance.advanced.ExtMonLib;
  if (cfg_keyword(library) == "NONE") {
    library = "None";
    return VYR_SUCCESS;
  }
  std::string reason;
  instance.monitored = load_monitor_library(library, reason);
  if (instance.monitored) return VYR_SUCCESS;
  vyr_log(instance.logger, message::monitorNotLoaded, library, reason);
  return VYR_ERR_LIBRARY_LOAD;
}

// An instance that cannot have the group clock does without.
int openGroupClock(VyrRxInstance& instance) {
  Setting& level = instance.advanced.DWTLevel;
  if (const std::int32_t allowed = std::clamp(level.get(), 0, groupClockForLogToo); allowed != level)
    vyr_log(instance.logger, message::clockLevelAdjusted, level.exchange(allowed), allowed);
  if (level < groupClockForLatency) return VYR_SUCCESS;
  instance.groupClock = twb_dwt_init(InstanceKind::receiver, instance.logger, instance.advanced.DWTCluster);
  if (!instance.groupClock) return VYR_SUCCESS;

  instance.groupClock->ownersTime = &instance.time;
  instance.groupClock->raiseFallback = [&instance](const std::string& text) {
    put_rx_instance_event(instance, VYR_DWT_CLOCK_FALLBACK, {text});
  };
  instance.time.set(twb_dwt_get_time, instance.groupClock.get());
  vyr_log(instance.logger, message::usingGroupClock);
  if (level == groupClockForLogToo) {
    const LogResult result =
        twb_log_init(instance.name, applicationLog, twb_dwt_get_time_ms, instance.groupClock.get());
    vyr_log(instance.logger,
            result == LogResult::ok ? message::loggerUsesGroupClock : message::loggerWithoutGroupClock,
            result);
  }
  return VYR_SUCCESS;
}

int openAdvancedLog(VyrRxInstance& instance) {
  RxAdvanced& advanced = instance.advanced;
  if (advanced.LogFile == "NONE") advanced.LogLevel = advanced.tier.PAXTLogLevel = 0;
  if (advanced.LogLevel == 0 && advanced.tier.PAXTLogLevel == 0) return VYR_SUCCESS;
  int error = 0;
  if (advanced.LogFile != "std") {
    instance.logFile = vyr_fopen_utf8(advanced.LogFile.c_str(), "w", error);
    if (!instance.logFile) {
      vyr_log(instance.logger, message::logFileNotOpened, advanced.LogFile, error);
      return VYR_ERR_CONFIG_ENTRY;
    }
  }
  vyr_logger_create(instance.name, advancedLog, advanced.LogLevel, print_log_to_file,
                    instance.logFile ? instance.logFile.get() : stderr, false, &error);
  return error;
}

// ---- Identity ----

std::array<VyrAddr, 4> addressesOf(const VyrIfInfo& local) {
  return {local.ipv4, local.linkLocal, local.siteLocal, local.global};
}

// The address of the widest scope; of equal ones the first.
VyrAddr bestAddress(const RxConfig& config) {
  VyrAddr best;
  for (const RxInterface& interface : config.interfaces)
    for (const VyrIfInfo& local : interface.local)
      for (const VyrAddr& address : addressesOf(local))
        if (twbGetAddrScope(address) > twbGetAddrScope(best)) best = address;
  return best;
}

// One word for the host, and one for the instance on it.
void make_rx_instance_id(VyrRxInstance& instance) {
  const VyrAddr address = bestAddress(instance.config);
  const double now = vyr_wallclock();
  const std::int32_t processAndSlot[] = {getpid(), instance.slot};
  std::uint32_t words[] = {
      address ? fnv1a_hash(address.bytes.data(), address.length) : fnv1a_hash(&now, sizeof now),
      fnv1a_hash(processAndSlot, sizeof processAndSlot)};
  if (address.length == ipv4Length) std::memcpy(&words[0], address.bytes.data(), ipv4Length);
  instance.id = std::bit_cast<decltype(instance.id)>(words);
}

int findIdentity(VyrRxInstance& instance) {
  char hostName[256] = {};
  gethostname(hostName, sizeof hostName - 1);
  instance.hostName = hostName;
  if (const int code = build_local_ifis(instance)) return code;

  const auto addresses = addressesOf(instance.config.interfaces.front().local.front());
  const auto first =
      std::ranges::find_if(addresses, [](const VyrAddr& address) { return address.length != 0; });
  instance.hostAddress = first != addresses.end() ? vyr_ntop(*first) : "Unknown!";
  make_rx_instance_id(instance);
  return VYR_SUCCESS;
}

// ---- Memory ----

int deriveSizes(VyrRxInstance& instance) {
  const vyrRConfig& basic = instance.config.basic;
  RxAdvanced& advanced = instance.advanced;
  if (!checkMemory(basic, advanced, instance.logger)) {
    vyr_log(instance.logger, message::badAdvancedConfiguration);
    return VYR_ERR_CONFIG_ENTRY;
  }
  const std::size_t ipHeader = basic.IPVersion == VYR_IPver_IPv4 ? roomForIpv4Header : roomForIpv6Header;
  instance.sizes.maxMemoryBytes = std::int64_t{basic.MaxMemoryAllowedKBytes} * 1024;
  instance.sizes.maxPackets = static_cast<std::int32_t>(packetBudget(basic, advanced));
  instance.sizes.receiveSize = advanced.RecvPacketSize + (instance.isRawIp() ? ipHeader : 0);
  if (basic.on_event == nullptr && (advanced.MemoryAlertPctHi > 0 || advanced.NackAlertRateHi > 0))
    vyr_log(instance.logger, message::alertsWithoutListener);
  return VYR_SUCCESS;
}

void warm(VyrBufferPool& pool, std::int32_t count) {
  std::vector<void*> buffers(count);
  for (void*& buffer : buffers) buffer = bpool_get(pool);
  std::erase(buffers, nullptr);
  bpool_put_n(pool, buffers);
}

// True unless one was wanted and could not be had.
bool makeLimiter(std::unique_ptr<VyrRateLimiter>& limiter, std::int32_t rate, const RxAdvanced& advanced) {
  if (rate > 0) limiter = rate_limiter_create(rate, advanced.TaskTimerCycle);
  return rate <= 0 || limiter;
}

int init_recv_data(VyrRxInstance& instance) {
  const RxAdvanced& advanced = instance.advanced;
  const std::int32_t packets = instance.sizes.maxPackets;
  const auto percent = [packets](std::int64_t share) {
    return static_cast<std::int32_t>(packets * share / 100);
  };
  instance.packetPool = bpool_create({.bufferSize = sizeof(vyrRxPacket) + instance.sizes.receiveSize,
                                      .capacity = packets,
                                      .limit = packets,
                                      .highMark = percent(advanced.MemoryAlertPctHi),
                                      .lowMark = percent(advanced.MemoryAlertPctLo)});
  instance.recordPool =
      bpool_create({.bufferSize = sizeof(PacketRecord), .capacity = packets, .limit = packets});
  instance.nakElementPool =
      bpool_create({.bufferSize = sizeof(vyrNakElement), .capacity = advanced.nackQsize});
  const std::int32_t multicastNakRate =
      advanced.EnableMulticastNacks != 0 ? advanced.MaxMulticastNackRate.get() : 0;
  if (!instance.packetPool || !instance.recordPool || !instance.nakElementPool ||
      !makeLimiter(instance.repairLimiter, advanced.MaxRepairRequestRate, advanced) ||
      !makeLimiter(instance.multicastNakLimiter, multicastNakRate, advanced)) {
    logAllocationFailure(instance.logger, "init_recv_data");
    return VYR_ERR_MEMORY;
  }
  warm(*instance.packetPool, std::min(advanced.rsrvQsize.get(), packets));

  instance.announcer = std::make_unique<VyrEventAnnouncer>(advanced.evntStrucQsize, advanced.evntQsize);
  instance.announcer->afterDelivery = [&instance](const vyrEvent& event, const EventListener& listener) {
    ea_after_delivery(instance, event, listener);
  };
  return VYR_SUCCESS;
}

// ---- The start ----

int startThreads(VyrRxInstance& instance) {
  instance.clock = calibratedMilliseconds();
  return start_receiver_threads(instance) ? VYR_SUCCESS : VYR_ERR_THREAD;
}

int startCoordination(VyrRxInstance& instance) {
  const twbCMParameters* parameters = instance.config.basic.twbcm_params;
  if (parameters == nullptr) return VYR_SUCCESS;
  int error = 0;
  std::shared_ptr<twbCMClient> client = rx_twbcm_client_init(instance, *parameters, &error);
  if (!client) {
    vyr_log(instance.logger, message::clientNotStarted, errorText(error), error);
    return VYR_ERR_COORDINATION_CLIENT;
  }
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  instance.coordination = std::move(client);
  // Several topics may be mapped to one group.
  if (instance.advanced.UseJoinRefCount == 0) {
    instance.advanced.UseJoinRefCount = 1;
    vyr_log(instance.logger, message::joinCountEnabled);
  }
  return VYR_SUCCESS;
}

int reportStart(VyrRxInstance& instance) {
  vyr_log(instance.logger, message::threadsRunning);
  print_rx_instance(instance);
  if (instance.coordination) twbCMNotifyVyrRxInstanceCreated(*instance.coordination);
  for (int step = 0; step < stepsForFirstEvents && ea_queued_events(*instance.announcer) > 0; ++step)
    instance.stop.sleep(std::chrono::milliseconds(instance.baseWaitMilli()));
  return VYR_SUCCESS;
}

int _vyrRInit(VyrRxInstance& instance, const vyrRConfig& given) try {
  const OperationTrace trace(initIdentifier);
  instance.config = copyConfiguration(given);
  instance.config.basic.instanceName = instance.name.c_str();
  for (const auto step :
       {configure, loadMonitor, openGroupClock, openAdvancedLog, findIdentity, deriveSizes, init_recv_data,
        openConfiguredPorts, build_send_sockets, startThreads, startCoordination, reportStart})
    if (const int code = step(instance)) return code;

  vyrRConfig& basic = instance.config.basic;
  basic.AncillaryParams = nullptr;
  basic.UdpPorts = nullptr;
  basic.p2pId = nullptr;
  basic.twbcm_params = nullptr;
  basic.networkInterfaces = nullptr;
  return VYR_SUCCESS;
} catch (const std::bad_alloc&) {
  logAllocationFailure(instance.logger, "_vyrRInit");
  return VYR_ERR_MEMORY;
}

void undoCreation(ApiHold& api, VyrRxInstance& instance) {
  stop_receiver_threads(instance, Deadline::max());
  if (instance.coordination) stopCoordinationClient(*instance.coordination, 0, nullptr);
  print_rx_instance_failure(instance);
  vyr_log(instance.logger, message::initialisationFailed);
  free_recv_data(instance);
  if (instance.monitored) release_monitor_library(api);
}

// ---- Round it ----

// The plug-in may put its own listener into the copy. The instance may be stopped while the hook runs.
void showToMonitor(ApiHold& api, VyrRxInstance& instance, vyrRConfig copy) {
  std::array<vyrPort, mostPortEntries> ports;
  const std::vector<PortEntry> entries = instance.config.ports;
  std::ranges::transform(entries, ports.begin(), &PortEntry::view);
  copy.UdpPorts = entries.empty() ? nullptr : ports.data();
  copy.instanceName = instance.name.c_str();
  copy.on_event = nullptr;
  copy.event_user = nullptr;

  const MonitorAnswer answer = monitorInit(api, instance.advanced.ExtMonCfg.c_str(), copy, instance.slot);
  if (instance.state != InstanceState::running) return;
  instance.monitorWord = answer.word;
  if (answer.onLog != nullptr)
    vyr_logger_create(instance.name, monitorLog, highestLogLevel, answer.onLog, answer.word, false, nullptr);
  const std::lock_guard hold(instance.listenerLock);
  instance.monitorListener = {copy.on_event, copy.event_user};
}

std::string nameOf(const vyrRConfig& config) {
  static constinit int unnamed = 0;  // under the API mutex
  return config.instanceName != nullptr ? config.instanceName : formatted("vyrR.%d", ++unnamed);
}

int openLog(VyrRxInstance& instance, std::int32_t level, vyrLogHandler onLog, void* logUser) {
  if (vyr_log_component_create(instance.name, receiverComponent, "VYRR", instance.logger) != LogResult::ok)
    return VYR_ERR_LOG_GENERAL;
  int error = 0;
  vyr_logger_create(instance.name, applicationLog, level, onLog, logUser, false, &error);
  return error;
}

}  // namespace

int _vyrR_init_all(ApiHold& api, const vyrRConfig& config, vyrLogHandler onLog, void* logUser,
                   std::int32_t& handle) {
  const auto instance = std::make_shared<VyrRxInstance>();
  instance->name = nameOf(config);
  if (const int code = openLog(*instance, config.LogLevel, onLog, logUser)) return code;

  const EntryAndExit trace("_vyrR_init_all");
  handle = -1;
  instance->slot = chooseInstanceSlot();
  if (instance->slot == 0) {
    vyr_log(instance->logger, message::noFreeInstance);
    free_recv_data(*instance);
    return VYR_ERR_INTERNAL_LIMIT;
  }
  if (const int code = _vyrRInit(*instance, config)) {
    undoCreation(api, *instance);
    return code;
  }
  instance->state = InstanceState::running;
  enterInstance(instance);
  handle = instance->slot;
  // The instance runs, whatever becomes of this.
  if (instance->monitored) runPass("_vyrR_init_all", [&] { showToMonitor(api, *instance, config); });
  return VYR_SUCCESS;
}

}  // namespace kx::twb::rx
