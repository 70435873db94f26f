// The advanced keys: their names, how their values are read, and their ranges.
#include <algorithm>
#include <cstdlib>

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/settings.h"

namespace kx::twb::rx {
namespace {

using A = RxAdvanced;
using T = TierSettings;

constexpr const char* defaultAdvancedFile = "vyrRadvanced.cfg";
constexpr std::size_t longestName = 1023;
constexpr std::int32_t smallestValue = std::numeric_limits<std::int32_t>::min();

// ---- Values ----

std::int32_t saturated(double value) {
  // Both tests come before the cast, because converting a double that the integer cannot hold is
  // undefined. The comparison is negated because one with NaN is false, which sends NaN into this
  // branch.
  if (!(value > smallestValue)) return smallestValue;  // also what is not a number
  return value < largestValue ? static_cast<std::int32_t>(value) : largestValue;
}

std::int32_t millisecondsOfSeconds(std::string_view text) {
  // strtod needs a terminating zero, which a string_view does not promise, hence the copy. "2.5"
  // gives 2500, text without a number gives 0, and a fraction of a millisecond is cut off.
  return saturated(std::strtod(std::string(text).c_str(), nullptr) * 1000);
}
std::int32_t nanosecondsOfMilliseconds(std::string_view text) {
  // 1e6 makes the product a double, so it cannot overflow before saturated() sees it: 5 gives
  // 5000000, while 3000 gives 3e9, which is beyond 32 bits and becomes largestValue.
  return saturated(cfg_int_value(text) * 1e6);
}
std::int32_t topicLimit(std::string_view text) {
  // Cut here, a value above mostTopics never reaches clamp() and is lowered without a log entry.
  // One below 1 is left for clamp(), which raises and logs it.
  return std::min(cfg_int_value(text), mostTopics);
}
std::int32_t timeOrNever(std::string_view text) {
  const std::int32_t time = cfg_int_value(text);
  return time < 1 ? largestValue : time;
}

// ---- Keys ----

constexpr KeySet fixed = KeySet::atCreation, running = KeySet::atRunTime;

// One row ties a key to one field. `when` tells whether the key also counts at run time, and
// `read` turns the text into the number. The range, where there is one, is applied later by
// clamp().
struct NumberKey {
  std::string_view name;
  Setting A::*field;
  KeySet when;
  std::int32_t (*read)(std::string_view) = cfg_int_value;
};

// A key that sets two fields has two rows.
constexpr NumberKey numberKeys[] = {
    {"NUMEXTHREADS", &A::NumExthreads, fixed},
    {"NUMMATHREADS", &A::NumMAthreads, fixed},
    {"USENOMA", &A::UseNoMA, fixed},
    {"THREADPRIORITY", &A::ThreadPriority, fixed},
    {"THREADSTACKSIZE", &A::ThreadStackSize, fixed},
    {"RECVPACKETSIZE", &A::RecvPacketSize, fixed},
    {"EVNTSTRUCQSIZE", &A::evntStrucQsize, fixed},
    {"NACKQSIZE", &A::nackQsize, fixed},
    {"EVNTQSIZE", &A::evntQsize, fixed},
    {"RSRVQSIZE", &A::rsrvQsize, fixed},
    {"FRAGQSIZE", &A::fragQsize, fixed},
    {"PACKQSIZE", &A::packQsize, fixed},
    {"IPRECVSOCKETBUFFERSIZEKBYTES", &A::UdpRecvSocketBufferSizeKbyte, fixed},
    {"UDPRECVSOCKETBUFFERSIZEKBYTES", &A::UdpRecvSocketBufferSizeKbyte, fixed},
    {"IBRECVSOCKETBUFFERSIZEKBYTES", &A::IbRecvSocketBufferSizeKbyte, fixed},
    {"IBRECVSOCKETBUFFERSIZEKBYTE", &A::IbRecvSocketBufferSizeKbyte, fixed},
    {"TCPRECVSOCKETBUFFERSIZEKBYTES", &A::TcpRecvSocketBufferSizeKbyte, fixed},
    {"TCPRECVSOCKETBUFFERSIZEKBYTE", &A::TcpRecvSocketBufferSizeKbyte, fixed},
    {"SOCKETBUFFERSIZE", &A::UdpSendSocketBufferSizeKbyte, fixed},
    {"SENDSOCKETBUFFERSIZEKBYTES", &A::UdpSendSocketBufferSizeKbyte, fixed},
    {"IPSENDSOCKETBUFFERSIZEKBYTES", &A::UdpSendSocketBufferSizeKbyte, fixed},
    {"UDPSENDSOCKETBUFFERSIZEKBYTES", &A::UdpSendSocketBufferSizeKbyte, fixed},
    {"IBSENDSOCKETBUFFERSIZEKBYTES", &A::IbSendSocketBufferSizeKbyte, fixed},
    {"IBSENDSOCKETBUFFERSIZEKBYTE", &A::IbSendSocketBufferSizeKbyte, fixed},
    {"TCPSENDSOCKETBUFFERSIZEKBYTES", &A::TcpSendSocketBufferSizeKbyte, fixed},
    {"TCPSENDSOCKETBUFFERSIZEKBYTE", &A::TcpSendSocketBufferSizeKbyte, fixed},
    {"HEARTBEATTIMEOUTSEC", &A::HeartbeatTimeout, running, millisecondsOfSeconds},
    {"REJECTEDSTREAMTIMEOUT", &A::RejectedStreamTimeout, running},
    {"BASEWAITMILI", &A::BaseWaitMili, running},
    {"BASEWAITMILI", &A::BaseWaitNano, running, nanosecondsOfMilliseconds},
    {"LONGWAITMILI", &A::LongWaitMili, running},
    {"LONGWAITMILI", &A::LongWaitNano, running, nanosecondsOfMilliseconds},
    {"SNAPSHOTCYCLE", &A::SnapShotCycle, running},
    {"PRINTSTREAMINFO_RX", &A::PrintStreamInfo_rx, running},
    {"MEMORYCRISISCYCLE", &A::MemoryCrisisCycle, running},
    {"MEMORYALERTPCTHIGH", &A::MemoryAlertPctHi, fixed},
    {"MEMORYALERTPCTLOW", &A::MemoryAlertPctLo, fixed},
    {"NACKGENERCYCLE", &A::NackGenerCycle, running},
    {"TASKTIMERCYCLE", &A::TaskTimerCycle, fixed},
    {"NACKTIMEOUTBOF", &A::NackTimeoutBOF, running},
    {"NACKTIMEOUTNCF", &A::NackTimeoutNCF, running},
    {"NACKTIMEOUTDATA", &A::NackTimeoutData, running},
    {"REPAIRDELAYEVENTTIMEMILLI", &A::NackTimeoutEvent, running, timeOrNever},
    {"NACKRETRIESNCF", &A::NackRetriesNCF, running},
    {"NACKRETRIESDATA", &A::NackRetriesData, running},
    {"MAXNACKSPERCYCLE", &A::MaxNacksPerCycle, running},
    {"MAXSQNPERNACK", &A::MaxSqnPerNack, fixed},
    {"MAXNACKRETRIES", &A::MaxNackRetries, running},
    {"NACKRETRYINTERVALMILLI", &A::NackRetryInterval, running},
    {"NACKTIMEOUTMILLI", &A::MaxNackTime, running},
    {"MAXNACKGAP", &A::MaxNackGap, running},
    {"MAXREPAIRREQUESTRATE", &A::MaxRepairRequestRate, running},
    {"NACKALERTRATEHIGH", &A::NackAlertRateHi, fixed},
    {"NACKALERTRATELOW", &A::NackAlertRateLo, fixed},
    {"ENABLEMULTICASTNACKS", &A::EnableMulticastNacks, fixed},
    {"MAXMULTICASTNACKRATE", &A::MaxMulticastNackRate, fixed},
    {"RECVPACKETNPOLL", &A::RecvPacketNpoll, fixed},
    {"RECVPACKETPOLLMICRO", &A::RecvPacketPollMicro, fixed},
    {"USEJOINREFCOUNT", &A::UseJoinRefCount, fixed},
    {"MBUFILTERMCASTADDR", &A::MbuFilterMcastAddr, running},
    {"SYNCEVENTLEVEL", &A::SyncEventLevel, running},
    {"TCPREUSEADDRESS", &A::TcpReuseAddress, running},
    {"TCPBINDRETRYTIME", &A::TcpBindRetryTime, running},
    {"THREADTERMINATIONTIMEOUTMILLI", &A::ThreadTerminationTimeoutMilli, running},
    {"LATENCYMONSAMPLERATE", &A::MonSampleRate, running},
    {"MAXTOPICSPERINSTANCE", &A::MaxTopicsPerInstance, fixed, topicLimit},
    {"LOGLEVEL", &A::LogLevel, running, cfg_log_level},
    {"DEFAULTLOGLEVEL", &A::LogLevel, running, cfg_log_level},
    {"DWTLEVEL", &A::DWTLevel, fixed},
};

constexpr std::pair<std::string_view, std::string A::*> nameKeys[] = {
    {"EXTERNALMONITORLIBRARY", &A::ExtMonLib},
    {"EXTERNALMONITORCONFIG", &A::ExtMonCfg},
    {"LOGFILE", &A::LogFile},
    {"DWTCLUSTER", &A::DWTCluster},
};

// A value outside its range is passed over without a word.
struct TierKey {
  std::string_view name;
  std::int32_t T::*field;
  std::int32_t lowest;
  std::int32_t highest = largestValue;
  std::int32_t (*read)(std::string_view) = cfg_int_value;
};

// No key occurs twice, as setTierNumber stops at the first match. SNAPSHOTCYCLEMILLI and
// SNAPSHOT_CYCLE_MILLI are two spellings for the same field; if both are given with valid values,
// the later line wins.
constexpr TierKey tierKeys[] = {
    {"PAXTTHREADPRIORITY", &T::PAXTThreadPriority, 0, 100},
    {"PAXTTHREADSTACKSIZE", &T::PAXTThreadStackSize, 0},
    {"PAXTRECVPACKETSPERROUND", &T::PAXTRecvPacketsPerRound, 1},
    {"PAXTRECVPACKETNPOLL", &T::PAXTRecvPacketNPoll, 0},
    {"PAXTORDERINFOCONFINTERVALMILLI", &T::PAXTOrderInfoConfIntervalMilli, 1},
    {"PAXTCTRLSTATEINTERVALMILLI", &T::PAXTCtrlStateIntervalMilli, 1},
    {"PAXTMAXAPPMSGACKENTRIES", &T::PAXTMaxAppMsgAckEntries, 8192},
    {"PAXTLOGLEVEL", &T::PAXTLogLevel, 0, highestLogLevel, cfg_log_level},
    {"PAXTCHECKPOINTINTERVALMILLI", &T::PAXTCheckpointIntervalMilli, 0},
    {"PAXTSTREAMTIMEOUTMILLI", &T::PAXTStreamTimeoutMilli, 0},
    {"PAXTSYNCWINDOWSIZEKB", &T::PAXTSyncWindowSizeKB, 1},
    {"PAXTSYNCTIMEOUTMILLI", &T::PAXTSyncTimeoutMilli, 1},
    {"PAXTRECVPACKETPOLLMICRO", &T::PAXTRecvPacketPollMicro, 0},
    {"PAXTINTRATIERMSGSIZEBYTES", &T::PAXTIntraTierMsgSizeBytes, 1},
    {"PAXTINTRATIERMAXMEMORYKB", &T::PAXTIntraTierMaxMemoryKB, 1},
    {"PAXTLOGGINGCONTROL", &T::PAXTLoggingControl, smallestValue},
    {"PAXTTHREADTERMINATIONTIMEOUTMILLI", &T::PAXTThreadTerminationTimeoutMilli, smallestValue},
    {"SNAPSHOTCYCLEMILLI", &T::SnapshotCycleMilli, 0},
    {"SNAPSHOT_CYCLE_MILLI", &T::SnapshotCycleMilli, 0},
};

// Each of the next four is true when the key is one of its own and the line is accepted.

bool setNumber(KeySet keys, A& advanced, const ConfigLine& line) {
  bool known = false;
  // Goes through all rows without stopping, because a key can have several: BASEWAITMILI=5 sets
  // BaseWaitMili to 5 and BaseWaitNano to 5000000.
  for (const NumberKey& key : numberKeys) {
    // At run time a key that is fixed at creation is treated like an unknown one, so the line is
    // refused and the field keeps its value.
    if (key.name != line.key || (keys == KeySet::atRunTime && key.when != running)) continue;
    advanced.*key.field = key.read(line.value);
    known = true;
  }
  return known;
}

// A name that is too long is refused: cut, it would name something else.
bool setName(A& advanced, const ConfigLine& line) {
  for (const auto& [name, field] : nameKeys) {
    // A name over the limit leaves the loop without a match. No other table knows the key, so the
    // whole line is refused and the field keeps its old value.
    if (name != line.key || line.value.size() > longestName) continue;
    advanced.*field = field == &A::LogFile && cfg_to_upper(line.value) == "NONE" ? "NONE" : line.value;
    return true;
  }
  return false;
}

bool setMask(A& advanced, const ConfigLine& line) {
  std::uint64_t* mask = line.key == "THREADAFFINITY"       ? &advanced.ThreadAffinity
                        : line.key == "PAXTTHREADAFFINITY" ? &advanced.tier.PAXTThreadAffinity
                                                           : nullptr;
  if (mask != nullptr) *mask = cfg_mask_value(line.value);
  return mask != nullptr;
}

bool setTierNumber(T& tier, const ConfigLine& line) {
  for (const TierKey& key : tierKeys) {
    if (key.name != line.key) continue;
    // An out-of-range value leaves the field as it was, yet the line counts as accepted:
    // PAXTMAXAPPMSGACKENTRIES=4096 is below 8192 and changes nothing. This differs from clamp(),
    // which moves a value to a limit and logs it.
    if (const std::int32_t value = key.read(line.value); value >= key.lowest && value <= key.highest)
      tier.*key.field = value;
    return true;
  }
  return false;
}

// Both sizes follow from the memory limit.
bool isIgnored(const ConfigLine& line) {
  // Accepted without effect, so that a line which sets one of them is not logged as a bad one.
  return line.key == "RECVBUFFSQSIZE" || line.key == "RECVQSIZE";
}

// ---- Ranges ----

constexpr bool withoutSign = true;  // a negative value counts as a huge one

struct Range {
  const char* name;
  Setting A::*field;
  std::int32_t lowest;
  std::int32_t highest;
  bool isUnsigned = false;
  Setting A::*highMark = nullptr;  // a low mark stays within four fifths of this
};

// Order matters: each high mark stands before its low mark, so the low mark is measured against a
// high mark that is already in range. BaseWait and LongWait have the same limits in milliseconds
// and nanoseconds, which keeps the two fields of a pair in step: BASEWAITMILI=50 ends as 30 and
// 30000000. nackQsize and packQsize are absent because their upper limit depends on the memory
// limit; checkMemory clamps them.
constexpr Range ranges[] = {
    {"NumExthreads", &A::NumExthreads, -4, 4},
    {"NumMAthreads", &A::NumMAthreads, 1, 16},
    {"UseNoMA", &A::UseNoMA, 0, 1},
    {"ThreadPriority", &A::ThreadPriority, 0, 100},
    {"ThreadStackSize", &A::ThreadStackSize, 0, largestValue},
    {"RecvPacketSize", &A::RecvPacketSize, 512, 65536},
    {"evntStrucQsize", &A::evntStrucQsize, 128, 65536, withoutSign},
    {"evntQsize", &A::evntQsize, 128, 65536, withoutSign},
    {"rsrvQsize", &A::rsrvQsize, 32, largestValue, withoutSign},
    {"fragQsize", &A::fragQsize, 16, 2048, withoutSign},
    {"SendSocketBufferSizeKbytes[0]", &A::UdpSendSocketBufferSizeKbyte, 0, 16384},
    {"SendSocketBufferSizeKbytes[1]", &A::IbSendSocketBufferSizeKbyte, 0, 16384},
    {"SendSocketBufferSizeKbytes[2]", &A::TcpSendSocketBufferSizeKbyte, 0, 16384},
    {"RecvSocketBufferSizeKbytes[0]", &A::UdpRecvSocketBufferSizeKbyte, 0, 65536},
    {"RecvSocketBufferSizeKbytes[1]", &A::IbRecvSocketBufferSizeKbyte, 0, 65536},
    {"RecvSocketBufferSizeKbytes[2]", &A::TcpRecvSocketBufferSizeKbyte, 0, 65536},
    {"HeartbeatTimeout", &A::HeartbeatTimeout, 0, 3600000},
    {"BaseWaitMili", &A::BaseWaitMili, 1, 30},
    {"LongWaitMili", &A::LongWaitMili, 10, 100},
    {"BaseWaitNano", &A::BaseWaitNano, 1000000, 30000000},
    {"LongWaitNano", &A::LongWaitNano, 10000000, 100000000},
    {"SnapShotCycle", &A::SnapShotCycle, 0, 60000},
    {"PrintStreamInfo_rx", &A::PrintStreamInfo_rx, 0, 1},
    {"MemoryCrisisCycle", &A::MemoryCrisisCycle, 10, 1000},
    {"MemoryAlertPctHi", &A::MemoryAlertPctHi, 0, 100},
    {"MemoryAlertPctLo", &A::MemoryAlertPctLo, 0, 0, false, &A::MemoryAlertPctHi},
    {"NackGenerCycle", &A::NackGenerCycle, 1, 100},
    {"TaskTimerCycle", &A::TaskTimerCycle, 1, 50},
    {"NackTimeoutBOF", &A::NackTimeoutBOF, 0, 200},
    {"NackTimeoutNCF", &A::NackTimeoutNCF, 20, 1000},
    {"NackTimeoutData", &A::NackTimeoutData, 30, 1500},
    {"NackTimeoutEvent", &A::NackTimeoutEvent, 0, largestValue},
    {"NackRetriesNCF", &A::NackRetriesNCF, 0, 5000},
    {"NackRetriesData", &A::NackRetriesData, 0, 5000},
    {"MaxNacksPerCycle", &A::MaxNacksPerCycle, 100, 20000},
    {"MaxSqnPerNack", &A::MaxSqnPerNack, 1, 62},
    {"MaxNackRetries", &A::MaxNackRetries, 0, 5000},
    {"NackRetryInterval", &A::NackRetryInterval, 0, 2000},
    {"MaxNackTime", &A::MaxNackTime, 0, 10000},
    {"MaxNackGap", &A::MaxNackGap, 0, 50000},
    {"MaxRepairRequestRate", &A::MaxRepairRequestRate, 0, 15000},
    {"NackAlertRateHi", &A::NackAlertRateHi, 0, 10000},
    {"NackAlertRateLo", &A::NackAlertRateLo, 0, 0, false, &A::NackAlertRateHi},
    {"EnableMulticastNacks", &A::EnableMulticastNacks, 0, 1},
    {"MaxMulticastNackRate", &A::MaxMulticastNackRate, 0, 5000},
    {"RecvPacketNpoll", &A::RecvPacketNpoll, 1, largestValue},
    {"SyncEventLevel", &A::SyncEventLevel, 0, 2},
    {"TcpReuseAddress", &A::TcpReuseAddress, 0, 2},
    {"TcpBindRetryTime", &A::TcpBindRetryTime, 1, 100000},
    {"hbtoRejected", &A::RejectedStreamTimeout, 0, largestValue},
    {"ThreadTerminationTimeoutMilli", &A::ThreadTerminationTimeoutMilli, 0, largestValue},
    {"MonSampleRate", &A::MonSampleRate, 0, largestValue},
    {"MaxTopicsPerInstance", &A::MaxTopicsPerInstance, 1, mostTopics},
    {"LogLevel", &A::LogLevel, 0, highestLogLevel},
};

void clamp(A& advanced, const Range& range, Logger logger) {
  Setting& field = advanced.*range.field;
  const std::int32_t requested = field;
  // Multiplied before dividing, so little is lost: a high mark of 90 gives 90 * 4 / 5 = 72, and a
  // low mark of 80 becomes 72. The high mark is in range by then, so the product stays small.
  const std::int32_t highest = range.highMark != nullptr ? advanced.*range.highMark * 4 / 5 : range.highest;
  // For an unsigned field a negative value is huge, so -1 for evntQsize becomes 65536. For a
  // signed one such as NumMAthreads, -1 falls to the branch below and becomes 1.
  if (requested > highest || (range.isUnsigned && requested < 0)) {
    vyr_log(logger, message::loweredToMaximum, range.name, highest, requested);
    field = highest;
  } else if (requested < range.lowest) {
    vyr_log(logger, message::raisedToMinimum, range.name, range.lowest, requested);
    field = range.lowest;
  }
}

// ---- The file ----

// Without a file, and true, when none is wanted or the default one does not exist.
bool openAdvancedFile(const vyrRConfig& basic, File& file, Logger logger) {
  const std::string name(textOf(basic.AdvanceConfigFile));
  if (name.empty()) return true;
  int error = 0;
  // The word NONE asks for the default file, and its absence is no error: the caller goes on with
  // `file` empty.
  if (cfg_keyword(name) == "NONE") {
    file = vyr_fopen_utf8(defaultAdvancedFile, "r", error);
    vyr_log(logger, file ? message::usingDefaultFile : message::noDefaultFile, defaultAdvancedFile);
    return true;
  }
  // A file that was named must open; otherwise read_rx_config fails before it has changed
  // `advanced`.
  file = vyr_fopen_utf8(name.c_str(), "r", error);
  vyr_log(logger, file ? message::usingAdvancedFile : message::advancedFileNotOpened, name, error);
  return file != nullptr;
}

ConfigLineHandler lineApplier(A& advanced, const LogMessage& refusal, Logger logger) {
  // Holds `advanced` and `refusal` by reference, so both must outlive the handler. A refused line
  // is logged by its key alone, and as the handler gives nothing back, it cannot stop the reading.
  return [&advanced, &refusal, logger](std::string_view line) {
    if (!vyr_rx_parse_config_line(KeySet::atCreation, advanced, line))
      vyr_log(logger, refusal, splitConfigLine(line).key);
  };
}

}  // namespace

bool vyr_rx_parse_config_line(KeySet keys, RxAdvanced& advanced, std::string_view text) {
  const ConfigLine line = splitConfigLine(text);
  if (line.kind != ConfigLine::Kind::setting) return line.kind != ConfigLine::Kind::noEquals;
  if (setNumber(keys, advanced, line)) return true;
  // The first step that takes the key ends the chain. Names, masks and tier keys are tried only at
  // creation, so at run time they are refused like unknown keys, and so are the ignored ones.
  return keys == KeySet::atCreation && (setName(advanced, line) || setMask(advanced, line) ||
                                        setTierNumber(advanced.tier, line) || isIgnored(line));
}

bool read_rx_config(const vyrRConfig& basic, RxAdvanced& advanced, Logger logger) {
  File file;
  if (!openAdvancedFile(basic, file, logger)) return false;
  // Starts from the defaults, but only after the file has been dealt with, so a failed call leaves
  // the old settings in place.
  advanced = {};
  // Set before any line is read, so that the file or an ancillary entry can replace it. The TCP
  // buffer does not follow the basic configuration and keeps its default unless a key sets it.
  advanced.UdpRecvSocketBufferSizeKbyte = basic.SocketBufferSizeKBytes;
  advanced.IbRecvSocketBufferSizeKbyte = basic.SocketBufferSizeKBytes;
  if (file) forEachConfigLine(*file, lineApplier(advanced, message::badFileLine, logger));
  // Comes after the file, so an ancillary entry overrides the same key there. Refused lines are
  // logged but do not make the call fail, and `ranges` is not applied yet:
  // clampAdvancedConfiguration does that.
  forEachAncillaryParameter(basic.AncillaryParams, basic.Nparams,
                            lineApplier(advanced, message::badAncillaryEntry, logger));
  return true;
}

// The threads read on meanwhile, so they must never see a value that is out of range.
bool changeAtRunTime(RxAdvanced& advanced, const char* const* texts, std::int32_t count, Logger logger) {
  // Lines are applied and clamped on this copy. A refused line does not hold back the others:
  // their changes take effect although the result is false.
  RxAdvanced changed = advanced;
  bool allValid = true;
  forEachAncillaryParameter(texts, count, [&](std::string_view text) {
    if (vyr_rx_parse_config_line(KeySet::atRunTime, changed, text)) return;
    vyr_log(logger, message::badRunTimeParameter, text);
    allValid = false;
  });
  clampAdvancedConfiguration(changed, logger);
  for (const NumberKey& key : numberKeys)
    if (key.when == running) advanced.*key.field = changed.*key.field;
  return allValid;
}

void clampAdvancedConfiguration(RxAdvanced& advanced, Logger logger) {
  for (const Range& range : ranges) clamp(advanced, range, logger);
}

std::int64_t packetBudget(const vyrRConfig& basic, const RxAdvanced& advanced) {
  // The first factor is 64 bits wide, so the product cannot overflow: 4000000 * 1024 is already
  // beyond 32 bits. RecvPacketSize must not be 0, so clampAdvancedConfiguration, which raises it
  // to at least 512, has to come first. 20000 KB at 2048 bytes a packet give 10000 + 16 = 10016.
  return std::int64_t{basic.MaxMemoryAllowedKBytes} * 1024 / advanced.RecvPacketSize + 16;
}

bool checkMemory(const vyrRConfig& basic, RxAdvanced& advanced, Logger logger) {
  constexpr std::int32_t fewestPackets = 8192, mostKBytes = 4000000, shortestQueue = 32;
  // A limit of 0 or below is refused by the second test, as its budget is far under 8192. With
  // packets of 2048 bytes, 16352 KB are just enough: 8176 + 16 = 8192.
  if (basic.MaxMemoryAllowedKBytes > mostKBytes || packetBudget(basic, advanced) < fewestPackets) {
    vyr_log(logger, message::badMemoryLimit, "MaxMemoryAllowedKBytes", basic.MaxMemoryAllowedKBytes,
            advanced.RecvPacketSize * (fewestPackets / 1024), mostKBytes);
    return false;
  }
  const auto budget = static_cast<std::int32_t>(packetBudget(basic, advanced));
  // The budget is at least 8192 here, so the range is never empty. A negative size counts as huge
  // and becomes the budget, not 32.
  clamp(advanced, {"nackQsize", &A::nackQsize, shortestQueue, budget, withoutSign}, logger);
  // 0 is left alone and not raised to 32, so it stays distinct from a chosen size.
  if (advanced.packQsize != 0)
    clamp(advanced, {"packQsize", &A::packQsize, shortestQueue, budget, withoutSign}, logger);
  return true;
}

}  // namespace kx::twb::rx
