// What can be tried without a network: settings, step functions, the file of stream identifiers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "lib/twb/src/transmitter/acker_table.h"
#include "lib/twb/src/transmitter/heartbeat.h"
#include "lib/twb/src/transmitter/rate_control.h"
#include "tests/twb/transmitter/rig.h"

namespace kx::twb::tx {
namespace {

using harness::Bytes;

// The tests' own /dev/shm is empty at the start, and goes with the process.
constexpr const char* Folder = "/dev/shm";

void writeFile(const std::string& path, const Bytes& bytes) {
  const File file(std::fopen(path.c_str(), "wb"));
  std::fwrite(bytes.data(), 1, bytes.size(), file.get());
}

// The buffer has its full 4096 bytes while fread fills it, and is then cut to what was read. A
// longer file would lose its end.
Bytes readFile(const std::string& path) {
  Bytes bytes(4096, '\0');
  bytes.resize(std::fread(bytes.data(), 1, bytes.size(), File(std::fopen(path.c_str(), "rb")).get()));
  return bytes;
}

TEST(Settings, OutOfRangeAreReplacedAndUnknownOnesRefused) {
  using S = AdvancedSettings;
  // Values out of range do not all end at the nearest limit: 5000 streams become 4096, but 0
  // becomes 819, and 101 percent becomes 90. A line that begins with # or has no equals sign is
  // accepted and changes nothing, while a blank before the # or an empty name gets it refused. The
  // 2,000,000,000 seconds do not fit in 32 bits as milliseconds and end at INT32_MAX.
  const struct {
    const char* line;
    Setting S::*setting;
    std::int32_t value;
    bool taken = true;
  } cases[] = {
      {" maxFireOutThreads = 100 \r\n", &S::MaxFireOutThreads, 99},
      {"MAXSTREAMSPERTRANSMITTER=0", &S::MaxStreamsPerTransmitter, 819},
      {"MAXSTREAMSPERTRANSMITTER=5000", &S::MaxStreamsPerTransmitter, 4096},
      {"RDATASENDPERCENT=101", &S::RdataSendPercent, 90},
      {"SYNCEVENTLEVEL=2", &S::SyncEventLevel, 2},
      {"SYNCEVENTLEVEL=3", &S::SyncEventLevel, 2},
      {"IPRECVSOCKETBUFFERSIZEKBYTES=0x10", &S::UdpRecvSocketBufferSizeKbyte, 16},
      {"MONITORPRINTINTERVALSEC=2000000000", &S::SnapshotCycleMilli, INT32_MAX},
      {"SNAPSHOTCYCLE=2000", &S::SnapshotCycleMilli, 2000},
      {"MONITORPRINTINTERVALSEC=5", &S::SnapshotCycleMilli, 2000},
      {"LOGLEVEL=basic", &S::DefaultLogLevel, 6},
      {"ADAPTIVEPACKETRATE=rx_smooth", &S::AdaptivePacketRate, -1},
      {"ADAPTIVEPACKETRATE=eager", &S::AdaptivePacketRate, -1, false},
      {"#PACKETSPERROUND=1", &S::PacketsPerRound, 20},
      {" #PACKETSPERROUND=1", &S::PacketsPerRound, 20, false},
      {"=1", &S::PacketsPerRound, 20, false},
      {"PACKETSPERROUND", &S::PacketsPerRound, 20},
  };
  // One object passes through all rows, so their order matters. MONITORPRINTINTERVALSEC=5 leaves
  // 2000 in place only because SNAPSHOTCYCLE=2000 came before it.
  S settings;
  for (const auto& entry : cases) {
    EXPECT_EQ(vyr_tx_parse_config_line(entry.line, settings), entry.taken) << entry.line;
    EXPECT_EQ((settings.*entry.setting).load(), entry.value) << entry.line;
  }
}

TEST(Settings, FileOfGarbageAndLongLinesIsSurvivedAndAncillaryOnesHold) {
  const std::string path = std::string(Folder) + "/advanced.cfg";
  // MINTRIMSIZE=7 stands at the end of the same long comment line, so a reader that takes the rest
  // of an overlong line for a new one would set it. The overlong LOGFILE must be dropped too,
  // while PACKETSPERROUND after it must still be found.
  writeFile(path, harness::Garbage(3).bytes(200000) + "\n#" + Bytes(100000, ' ') +
                      "MINTRIMSIZE=7\nLOGFILE=" + Bytes(100000, 'f') + "\nPACKETSPERROUND=7\nEVNTQSIZE=7");
  vyrTConfig config = rig::defaultConfig();
  copyText(config.AdvanceConfigFile, path);
  AdvancedSettings settings;
  read_tx_advanced_config(config, settings, nullptr);
  // The count promises two parameters before the test has given an array, and the call must
  // survive that.
  config.Nparams = 2;
  apply_tx_ancillary_params(config, settings, nullptr);
  // The null entry must be skipped without losing the one behind it. Its 9 then wins over the 7
  // from the file.
  const char* const ancillary[] = {nullptr, "EVNTQSIZE=9"};
  config.AncillaryParams = ancillary;
  apply_tx_ancillary_params(config, settings, nullptr);
  EXPECT_TRUE(settings.MinTrimSize == 0 && settings.LogFile == "STD" && settings.PacketsPerRound == 7 &&
              settings.evntQsize == 9);
}

// The times of the SPMs, when data leaves at the given times and the step function runs every millisecond.
std::vector<std::uint64_t> spmTimes(std::int32_t interval, HeartbeatSituation situation,
                                    const std::vector<std::uint64_t>& data, std::uint64_t end) {
  Heartbeat heartbeat(0);
  setHeartbeatInterval(heartbeat, interval, 100);
  std::vector<std::uint64_t> times;
  for (std::uint64_t now = 0; now < end; ++now) {
    // Data is noted before the step of the same millisecond, so that the step already counts from
    // it.
    if (std::ranges::count(data, now) > 0) notePacketSent(heartbeat, false, now);
    SpmNeed need;
    heartbeatStep(heartbeat, situation, now, need);
    if (!need.now) continue;
    // The step only says that an SPM is due. Noting it as sent is what moves the next one further
    // away.
    notePacketSent(heartbeat, true, now);
    times.push_back(now);
  }
  return times;
}

TEST(Heartbeats, ComeEverMoreRarelyAndStartAnewAfterData) {
  using Times = std::vector<std::uint64_t>;
  // Data at 120 restarts the wait begun at 50, so the first SPM comes at 221, once more than 100
  // ms have passed. The gaps then grow to 401 and 1601 and stay at 2001, just over the interval.
  // Data at 7000 brings back the short gaps: 7101, then 7502.
  EXPECT_EQ(spmTimes(2000, {}, {50, 120, 7000}, 8000), (Times{221, 622, 2223, 4224, 6225, 7101, 7502}));
  // A backup keeps to the plain interval, and the data at 50 does not shorten it.
  EXPECT_EQ(spmTimes(2000, {.backup = true}, {50}, 5000), (Times{2001, 4002}));
  // With an interval of 0, SPMs come only while data is unacknowledged, here 251 ms apart: 50 +
  // 251 = 301, then 552.
  EXPECT_EQ(spmTimes(0, {.unacknowledgedData = true}, {50}, 600), (Times{301, 552}));
  EXPECT_EQ(spmTimes(0, {}, {50}, 600), Times{});
}

TEST(Heartbeats, EachTopicHasItsOwnAmbientTime) {
  Heartbeat first(0), second(0);
  for (const std::uint64_t now : {10000, 10001, 10002, 20002})
    for (Heartbeat* heartbeat : {&first, &second}) {
      SpmNeed need;
      ambientStep(*heartbeat, 10000, now, need);
      // Both heartbeats are stepped at the same moments, so a time shared between them would let
      // the first use up the turn of the second. After 10001 the next is due when more than 10000
      // ms have passed, at 20002.
      EXPECT_EQ(need.now, now == 10001 || now == 20002);
    }
}

TEST(DynamicRate, FallsUnderNaksAndClimbsBackWithout) {
  const auto bucket = init_bucket(10000000, 9);
  EXPECT_EQ(adaptBucketRate(*bucket, 0), 10000);
  // Five NAKs take off a tenth, four leave the rate as it is, and the next five take a tenth of
  // what is left, giving 8100.
  EXPECT_EQ(adaptBucketRate(*bucket, 5), 9000);
  EXPECT_EQ(adaptBucketRate(*bucket, 4), 9000);
  EXPECT_EQ(adaptBucketRate(*bucket, 5), 8100);
  for (int step = 0; step < 50; ++step) adaptBucketRate(*bucket, 100);
  // Fifty more cuts by a tenth would lead to about 42, so the rate is held at a floor of 100.
  EXPECT_EQ(token_bucket_rate(*bucket), 100);
  EXPECT_EQ(adaptBucketRate(*bucket, 0), 205);
  for (int step = 0; step < 50; ++step) adaptBucketRate(*bucket, 0);
  // Fifty equal steps of 105 from 205 would reach only 5455, so the steps must grow with the rate.
  // The climb ends at the initial rate.
  EXPECT_EQ(token_bucket_rate(*bucket), 10000);
}

TEST(AckerTables, KeepTheFastestReceiversAcrossZero) {
  // Sixteen packets further the sequence passes zero, so first + 30 is the number 14. Only
  // comparison by distance orders these correctly.
  const SequenceNumber first{0xFFFFFFF0};
  AckerTable table = resizedAckerTable({}, 3, first);
  // While one of the three places is free, the result stays at the packet before the first, so
  // nothing counts as acknowledged by all.
  EXPECT_EQ(update_acker_table(table, 1, first + 30) - first, -1);
  EXPECT_EQ(update_acker_table(table, 2, first + 10) - first, -1);
  EXPECT_EQ(update_acker_table(table, 3, first + 20) - first, 10);
  EXPECT_EQ(update_acker_table(table, 1, first + 40) - first, 10);
  EXPECT_EQ(update_acker_table(table, 4, first + 5) - first, 5);
  // Receiver 4 has now overtaken receiver 2, which stood at 10 and loses its place. The table
  // holds 40, 20 and 25, and the slowest of them counts.
  EXPECT_EQ(update_acker_table(table, 4, first + 25) - first, 20);
  // Shrinking keeps the two fastest, 40 and 25. Growing adds a free place, which counts as one
  // packet before the slowest, so 20 becomes 19.
  EXPECT_EQ(resizedAckerTable(table, 2, first).earliest() - first, 25);
  EXPECT_EQ(resizedAckerTable(table, 4, first).earliest() - first, 19);
}

// ---- Stream identifiers ----

UidRecord recordOf(const Bytes& file, std::size_t index) {
  UidRecord record;
  // Records of 16 bytes follow a head of 8 bytes.
  std::memcpy(&record, file.substr(8 + 16 * index, 16).data(), sizeof record);
  return record;
}

TEST(StreamIdentifiers, InUseAtACrashAreInQuarantineAtEveryLaterStart) {
  const auto start = [](double now) {
    VyrUidTable table;
    EXPECT_TRUE(vyr_uid_init(table, Folder, 7, "ids", now));
    return table;
  };
  start(900);
  VyrUidTable crashed = start(1000);
  // The identifier is never freed in this table, which is how the crash is played. The later
  // starts find it only in the file.
  ASSERT_EQ(vyr_uid_add(crashed, 0x1234, 1500, true, 1000), UidResult::done);
  EXPECT_EQ(readFile("/dev/shm/ids_0007"),
            harness::fromHex("B9555555 01000000  0000000000803F40 0100 3412 00000000"));

  start(2000);
  VyrUidTable later = start(2001);
  // The quarantine runs from the later start and not from the use at 1000, so at 2031 the
  // identifier is still held back. Ten seconds later it is free.
  EXPECT_EQ(vyr_uid_add(later, 0x1234, 0, true, 2031), UidResult::refused);
  EXPECT_EQ(vyr_uid_add(later, 0x1234, 0, true, 2041), UidResult::done);
  // Freed with -1, the identifier can be taken again at the same moment, without a quarantine.
  EXPECT_EQ(vyr_uid_free(later, 0x1234, -1, true, 2041), UidResult::done);
  EXPECT_EQ(vyr_uid_add(later, 0x1234, 0, true, 2041), UidResult::done);
}

TEST(StreamIdentifiers, OnlySoundFilesAreTaken) {
  const Bytes record = harness::fromHex("0000000000803F40 0100 3412 00000000");
  // The number is the count of records taken, or -1 for a refused file. In the last case a file
  // cut inside a record still yields the whole record before the cut.
  const std::pair<Bytes, int> cases[] = {{"", -1},
                                         {harness::fromHex("B8555555"), -1},
                                         {harness::fromHex("B9555555"), 0},
                                         {harness::fromHex("B9555555 00000100"), -1},
                                         {harness::fromHex("B9555555 03000000") + record + "cut", 1}};
  for (const auto& [bytes, records] : cases) {
    writeFile("/dev/shm/odd_0007", bytes);
    VyrUidTable table;
    EXPECT_EQ(vyr_uid_init(table, Folder, 7, "odd", 1000) ? std::ssize(table.records) : -1, records);
  }
}

TEST(StreamIdentifiers, StopAfterCloseKeepsTheQuarantineOfTheClose) {
  const harness::BridgedNetwork network(2);
  rig::Transmitter transmitter(network[0], rig::defaultConfig(),
                               {"STREAMIDMANAGEMENTPATH=/dev/shm", "FIXEDREPAIRPORT=4000"});
  const rig::Topic closed = transmitter.topic(rig::topicTo({rig::Group, 5000}));
  // The handle is dropped but the topic stays open, so that the stop finds one closed and one open
  // topic.
  transmitter.topic(rig::topicTo({rig::Group, 5000}));
  ASSERT_EQ(closed.close(60000), 0);
  const UidRecord afterClose = recordOf(readFile("/dev/shm/TWB_SID_MGM_4000"), 0);
  // Of the 140 seconds, 60 are the linger time of the close. The tolerance lets 110 to 170 pass,
  // so a quarantine that left out the linger time, 80 seconds, would fail.
  EXPECT_NEAR(afterClose.time - vyr_wallclock(), 20 + 30 + 60 + 30, 30);

  ASSERT_EQ(transmitter.stop(), 0);
  const Bytes afterStop = readFile("/dev/shm/TWB_SID_MGM_4000");
  // The stop must not write the closed topic's time anew, so the comparison is exact. The topic
  // that was still open is released by the stop.
  EXPECT_EQ(recordOf(afterStop, 0).time, afterClose.time);
  EXPECT_EQ(recordOf(afterStop, 1).inUse, 0);
}

}  // namespace
}  // namespace kx::twb::tx
