/*
 * Turns lines of text, from a file or from the ancillary parameters of a vyrTConfig, into
 * AdvancedSettings. Both sources go through vyr_tx_parse_config_line, which looks a key up first
 * in a table of bounded numbers and then in a table of setter functions. A refused line is logged
 * by its key and reading goes on. Lines are applied as they come, so for most keys the last one
 * stands. The heartbeat intervals are derived from the configuration before the file is read,
 * which lets the file replace them.
 */
#include "lib/twb/src/transmitter/settings.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/transmitter/messages.h"

namespace kx::twb::tx {
namespace {

using S = AdvancedSettings;

constexpr std::int32_t lowest = std::numeric_limits<std::int32_t>::min();
constexpr std::int32_t highest = std::numeric_limits<std::int32_t>::max();
constexpr std::size_t longestName = 1023;
constexpr std::size_t longestBatchMode = 13;
constexpr const char* defaultFile = "vyrTadvanced.cfg";

// A bound, and what stands for a value beyond it. Without that the setting stays as it is.
struct Bound {
  // The limit itself is still allowed; only values past it are replaced or dropped.
  std::int32_t limit;
  std::optional<std::int32_t> instead;
};
// As an upper bound, clampedAt(99) turns 120 into 99.
constexpr Bound clampedAt(std::int32_t limit) {
  return {limit, limit};
}
// As a lower bound, ignoredBeyond(0) drops -1 and keeps what was set before.
constexpr Bound ignoredBeyond(std::int32_t limit) {
  return {limit, std::nullopt};
}

// Unused places in names are empty views, which an empty key would match. vyr_tx_parse_config_line
// therefore has to refuse such a key before it searches.
struct NumberKey {
  std::array<std::string_view, 4> names;
  Setting S::*setting;
  // The defaults are the ends of the 32-bit range, which no value can pass, so a bound left out
  // does not restrict.
  Bound low = clampedAt(lowest);
  Bound high = clampedAt(highest);
};

// In a pair such as {1, 20} the second number replaces a value past the first: PACKETSPERROUND=0
// gives 20, not 1. RDATASENDPERCENT=150 gives 90, while 0 is within bounds and stays. Each key is
// checked on its own; a low and a high setting are not compared with each other. Keys must be
// written in capitals here, as they are compared exactly.
constexpr NumberKey numberKeys[] = {
    {{"RECVSOCKETBUFFERSIZEKBYTE", "RECVSOCKETBUFFERSIZEKBYTES", "IPRECVSOCKETBUFFERSIZEKBYTES",
      "UDPRECVSOCKETBUFFERSIZEKBYTES"},
     &S::UdpRecvSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"IBRECVSOCKETBUFFERSIZEKBYTES", "IBRECVSOCKETBUFFERSIZEKBYTE"},
     &S::IbRecvSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"TCPRECVSOCKETBUFFERSIZEKBYTES", "TCPRECVSOCKETBUFFERSIZEKBYTE"},
     &S::TcpRecvSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"SENDSOCKETBUFFERSIZEKBYTE", "SENDSOCKETBUFFERSIZEKBYTES", "IPSENDSOCKETBUFFERSIZEKBYTES",
      "UDPSENDSOCKETBUFFERSIZEKBYTES"},
     &S::UdpSendSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"IBSENDSOCKETBUFFERSIZEKBYTES", "IBSENDSOCKETBUFFERSIZEKBYTE"},
     &S::IbSendSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"TCPSENDSOCKETBUFFERSIZEKBYTES", "TCPSENDSOCKETBUFFERSIZEKBYTE"},
     &S::TcpSendSocketBufferSizeKbyte,
     ignoredBeyond(0)},
    {{"MAXPENDINGQUEUEKBYTES"}, &S::MaxPendingQueueKBytes, {0, 20000}, clampedAt(largestMemoryKBytes)},
    {{"MAXSTREAMSPERTRANSMITTER"}, &S::MaxStreamsPerTransmitter, {1, 819}, clampedAt(topicSlots)},
    {{"MAXFIREOUTTHREADS"}, &S::MaxFireOutThreads, clampedAt(1), clampedAt(99)},
    {{"MAXFIREOUTQUEUES"}, &S::MaxFireOutQueues, clampedAt(1), clampedAt(64)},
    {{"STREAMSPERFIREOUT"}, &S::StreamsPerFireout, clampedAt(1)},
    {{"FIREOUTPOLLMICRO"}, &S::FireoutPollMicro, clampedAt(0)},
    {{"THREADPRIORITY"}, &S::ThreadPriority, clampedAt(0), clampedAt(100)},
    {{"PACKETSPERROUND"}, &S::PacketsPerRound, {1, 20}},
    {{"PACKETSPERROUNDWHENCLEANING"}, &S::PacketsPerRoundWhenCleaning, {1, 5}},
    {{"RDATASENDPERCENT"}, &S::RdataSendPercent, {0, 90}, {100, 90}},
    {{"CLEANINGMARKPERCENT"}, &S::CleaningMarkPercent, {0, 80}, {100, 80}},
    {{"MINTRIMSIZE"}, &S::MinTrimSize, clampedAt(0)},
    {{"MAINTENANCELOOP"}, &S::MaintenanceLoop, {0, 100}},
    {{"INTERHEARTBEATAMBIENTMILLI"}, &S::InterHeartbeatAmbientMilli, clampedAt(10000)},
    {{"INTERHEARTBEATMINMILLI"}, &S::InterHeartbeatMinMilli, clampedAt(5)},
    {{"INTERHEARTBEATMAXMILLI"}, &S::InterHeartbeatMaxMilli, clampedAt(50)},
    {{"SNAPSHOTCYCLEMILLI", "SNAPSHOTCYCLEMILLI_TX", "SNAPSHOTCYCLEMILLITX", "SNAPSHOTCYCLE"},
     &S::SnapshotCycleMilli,
     clampedAt(0)},
    {{"PRINTSTREAMINFO_TX", "PRINTSTREAMINFOTX"}, &S::PrintStreamInfo_tx, {0, 1}, clampedAt(1)},
    {{"REPAIRALERTRATEHIGH"}, &S::RepairAlertRateHigh},
    {{"REPAIRALERTRATELOW"}, &S::RepairAlertRateLow},
    {{"FIXEDREPAIRPORT"}, &S::FixedRepairPort},
    {{"MINBATCHINGMICRO"}, &S::MinBatchingMicro, clampedAt(1)},
    {{"MAXBATCHINGMICRO"}, &S::MaxBatchingMicro, clampedAt(1)},
    {{"LATENCYMONSAMPLERATE"}, &S::LatencyMonSampleRate, clampedAt(0)},
    {{"HISTORYTRIMMINGINTERVALMILLI"}, &S::HistoryTrimmingIntervalMilli, {1, 100}},
    {{"EVNTSTRUCQSIZE"}, &S::evntStrucQsize, clampedAt(4)},
    {{"EVNTQSIZE"}, &S::evntQsize, clampedAt(4)},
    {{"RDATARATELIMIT"}, &S::RdataRateLimit, clampedAt(0)},
    {{"REPAIRPORTRANGELOW"}, &S::RepairPortRangeLow},
    {{"REPAIRPORTRANGEHIGH"}, &S::RepairPortRangeHigh},
    {{"REPAIRSUPPRESSIONMICRO"}, &S::RepairSuppressionMicro},
    {{"SYNCEVENTLEVEL"}, &S::SyncEventLevel, ignoredBeyond(0), ignoredBeyond(2)},
    {{"DWTLEVEL"}, &S::DWTLevel, clampedAt(0)},
    {{"LBTHREADPOLLMICRO"}, &S::LBThreadPollMicro, clampedAt(0)},
    {{"LBTHREADPRIORITY"}, &S::LBThreadPriority, clampedAt(0), clampedAt(100)},
    {{"THREADTERMINATIONTIMEOUTMILLI"}, &S::ThreadTerminationTimeoutMilli, clampedAt(0)},
};

void setNumber(S& settings, const NumberKey& key, std::int32_t value) {
  const std::optional<std::int32_t> taken = value < key.low.limit    ? key.low.instead
                                            : value > key.high.limit ? key.high.instead
                                                                     : value;
  // An empty result means that the value was out of bounds and is to be ignored. The line still
  // counts as accepted.
  if (taken) settings.*key.setting = *taken;
}

// ---- Keys with a rule of their own ----

bool setBatchMode(S& settings, std::string_view value) {
  // The three numbers go to AdaptivePacketRate, AdaptiveFeedback and AdaptiveGlobal. RXSMOOTH, for
  // one, gives adaptToReceivers, 0 and 0.
  struct Mode {
    std::string_view name, alias;
    std::int32_t side, feedback, global;
  };
  static constexpr Mode modes[] = {
      {"TX_FEEDBACK", "TXFEEDBACK", adaptToTransmitter, 1, 0},
      {"TX_SMOOTH", "TXSMOOTH", adaptToTransmitter, 0, 0},
      {"RX_FEEDBACK", "RXFEEDBACK", adaptToReceivers, 1, 0},
      {"RX_SMOOTH", "RXSMOOTH", adaptToReceivers, 0, 0},
      {"GLOBAL", "GLOBAL", adaptToTransmitter, 1, 1},
      {"DISABLED", "DISABLED", 0, 1, 0},
  };
  const std::string name = cfg_to_upper(value);
  // Only the stored text is cut to 13 characters; the search below uses the full name, so a longer
  // one cannot match by its beginning.
  settings.batchMode = name.substr(0, longestBatchMode);
  const auto* mode =
      std::ranges::find_if(modes, [&](const Mode& m) { return name == m.name || name == m.alias; });
  const bool known = mode != std::end(modes);
  // An unknown mode still sets feedback to 1 and global to 0, but leaves AdaptivePacketRate alone.
  // The false returned at the end gets the line logged.
  settings.AdaptiveFeedback = known ? mode->feedback : 1;
  settings.AdaptiveGlobal = known ? mode->global : 0;
  if (known) settings.AdaptivePacketRate = mode->side;
  return known;
}

// A name that was cut would name something else.
bool setName(std::string& setting, std::string_view value) {
  // 1023 characters are still taken; 1024 are refused and the old name stays.
  if (value.size() > longestName) return false;
  setting = value;
  return true;
}

bool setLogFile(S& settings, std::string_view value) {
  const std::string keyword = keywordOf(value);
  // The two keywords are stored in the form keywordOf gives them, and other names as written. The
  // view passed on may point into keyword, which is why that is a local.
  return setName(settings.LogFile, keyword == "NONE" || keyword == "STD" ? keyword : value);
}

bool setMonitorLibrary(S& settings, std::string_view value) {
  const bool none = keywordOf(value) == "NONE";
  // A refused name returns before monitorConfigured changes, so flag and name keep matching.
  if (!setName(settings.ExternalMonitorLibrary, none ? "None" : value)) return false;
  settings.monitorConfigured = !none;
  return true;
}

bool setSnapshotSeconds(S& settings, std::string_view value) {
  // Multiplied in 64 bits: 3000000 seconds are 3000000000 ms, beyond the 32-bit range, and are
  // clamped to its highest value.
  const std::int64_t milliseconds = std::int64_t{cfg_int_value(value)} * 1000;
  // The key in milliseconds has precedence in either order: a nonzero value is not touched here,
  // and one that comes later overwrites this. A second line in seconds is also without effect,
  // though accepted.
  if (settings.SnapshotCycleMilli == 0)
    settings.SnapshotCycleMilli =
        static_cast<std::int32_t>(std::clamp<std::int64_t>(milliseconds, 0, highest));
  return true;
}

bool setLogLevel(S& settings, std::string_view value) {
  // Clamped at both ends, so that the number stays between 0 and Level::trace.
  settings.DefaultLogLevel = std::clamp(cfg_log_level(value), 0, static_cast<std::int32_t>(Level::trace));
  return true;
}

// The member is a template argument, so each use is a plain function that fits the pointer in
// OtherKey.
template <std::atomic<std::uint64_t> S::*mask>
bool setMask(S& settings, std::string_view value) {
  settings.*mask = cfg_mask_value(value);
  return true;
}

// A setter that returns false has its line logged as refused.
struct OtherKey {
  std::string_view name;
  bool (*set)(S& settings, std::string_view value);
};

constexpr OtherKey otherKeys[] = {
    {"ADAPTIVEPACKETRATE", setBatchMode},
    {"MONITORPRINTINTERVALSEC", setSnapshotSeconds},
    {"THREADAFFINITY", setMask<&S::ThreadAffinity>},
    {"LBTHREADAFFINITY", setMask<&S::LBThreadAffinity>},
    {"DEFAULTLOGLEVEL", setLogLevel},
    {"LOGLEVEL", setLogLevel},
    {"LOGFILE", setLogFile},
    {"EXTERNALMONITORLIBRARY", setMonitorLibrary},
    {"EXTERNALMONITORCONFIG",
     [](S& s, std::string_view value) {
       return setName(s.ExternalMonitorConfig, keywordOf(value) == "NONE" ? "None" : value);
     }},
    {"STREAMIDMANAGEMENTPATH",
     [](S& s, std::string_view value) { return setName(s.StreamIdManagementPath, value); }},
    {"DWTCLUSTER", [](S& s, std::string_view value) { return setName(s.DWTCluster, value); }},
    {"MULTICASTLOOP", [](S&, std::string_view) { return true; }},  // only vyrTConfig decides it
};

// ---- Sources of texts ----

ConfigLineHandler applyingTo(S& settings, Logger logger, const LogMessage& refusal) {
  // The handler keeps references to settings and refusal, so both must outlive it; the callers
  // below use it up within the same call.
  return [&settings, logger, &refusal](std::string_view line) {
    if (!vyr_tx_parse_config_line(line, settings)) vyr_log(logger, refusal, splitConfigLine(line).key);
  };
}

// An empty name opens nothing, NONE opens the default file, and any other name opens that file. A
// file that cannot be opened is only logged, and the null result leaves the settings as they are.
File openAdvancedFile(vyrTConfig& config, Logger logger) {
  const std::string name(textOf(config.AdvanceConfigFile));
  int error = 0;
  if (name.empty()) {
    vyr_log(logger, says::defaultSettingsUsed);
    return nullptr;
  }
  if (keywordOf(name) == "NONE") {
    // Writes the keyword back into the caller's configuration, whichever spelling was given.
    copyText(config.AdvanceConfigFile, "NONE");
    File file = vyr_fopen_utf8(defaultFile, "r", error);
    vyr_log(logger, file ? says::defaultFileUsed : says::defaultFileMissing, defaultFile);
    return file;
  }
  File file = vyr_fopen_utf8(name.c_str(), "r", error);
  vyr_log(logger, file ? says::namedFileUsed : says::namedFileNotOpened, name, error);
  return file;
}

}  // namespace

// Only the first 7 characters count. A shorter name is no problem, as substr stops at its end.
std::string keywordOf(std::string_view name) {
  return cfg_keyword(name.substr(0, 7));
}

// True also for lines that hold no setting, so that they are not logged. False means an empty or
// unknown key, or a value that its setter refused.
bool vyr_tx_parse_config_line(std::string_view line, AdvancedSettings& settings) {
  const ConfigLine parts = splitConfigLine(line);
  if (parts.kind != ConfigLine::Kind::setting) return true;
  if (parts.key.empty()) return false;
  // The number table is searched first, so a name that stood in both tables would never reach its
  // setter.
  for (const NumberKey& key : numberKeys) {
    if (std::ranges::find(key.names, parts.key) == key.names.end()) continue;
    setNumber(settings, key, cfg_int_value(parts.value));
    return true;
  }
  const auto* key = std::ranges::find(otherKeys, parts.key, &OtherKey::name);
  return key != std::end(otherKeys) && key->set(settings, parts.value);
}

void read_tx_advanced_config(vyrTConfig& config, AdvancedSettings& settings, Logger logger) {
  // A time-out of 10000 ms gives 500 and 2000; one of 80 ms gives 4 and 16, raised to 5 and 50.
  // The minimum thus never exceeds the maximum at this point.
  settings.InterHeartbeatMinMilli = std::max(config.HeartbeatTimeoutMilli / 20, 5);
  settings.InterHeartbeatMaxMilli = std::max(config.HeartbeatTimeoutMilli / 5, 50);
  if (const File file = openAdvancedFile(config, logger))
    forEachConfigLine(*file, applyingTo(settings, logger, says::fileLineRefused));
}

// Has to run after read_tx_advanced_config if these parameters are to win: that function sets both
// heartbeat intervals anew, and its file may replace other values given here.
void apply_tx_ancillary_params(const vyrTConfig& config, AdvancedSettings& settings, Logger logger) {
  forEachAncillaryParameter(config.AncillaryParams, config.Nparams,
                            applyingTo(settings, logger, says::ancillaryRefused));
}

}  // namespace kx::twb::tx
