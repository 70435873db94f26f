/*
 * Checks how the multicast stanza of a configuration file ends up in the fields of the transmitter
 * and receiver requests. A test hands its lines to read, which writes them into a file behind
 * another stanza and calls readAsItIs. That clears both requests and fills them from the same
 * configuration, and each reader must return 0 and leave no reason, even for values that make no
 * sense. The tests then compare fields, often through pointers into tx and rx, which stay valid
 * because the requests are cleared in place.
 */
#include "lib/client/multicast/configuration.h"

#include "tests/client/config/configuration_fixture.h"

namespace kx {
namespace {

class MulticastStanza : public ConfigurationFixture {
 protected:
  // Other tests of this program find their files from the working directory.
  void TearDown() override { std::filesystem::current_path(origin_); }

  // The stanza in front has a PacketSize of its own. If keys were taken from the wrong stanza, 1
  // would turn up where the tests expect 1400.
  void read(const std::string& lines) {
    writeFile("Channels:\n  PacketSize=1\nmulticast:\n" + lines);
    readAsItIs();
  }
  void readAsItIs() {
    // Without this, a value left by an earlier case could pass for one that this file gave.
    tx = {};
    rx = {};
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    EXPECT_EQ(rmcReadTxConfig(&work_, &tx, &compCode, &reason), 0);
    EXPECT_EQ(rmcReadRxConfig(&work_, &rx, &compCode, &reason), 0);
    EXPECT_EQ(reason, KXRC_NONE);
  }

  cumTxRequest tx;
  cumRxRequest rx;

 private:
  // Taken while the fixture is being built, before SetUp runs, so TearDown returns to the
  // directory the program was in.
  const std::filesystem::path origin_ = std::filesystem::current_path();
};

TEST_F(MulticastStanza, MayBeMissing) {
  // Reads before this test has written a file, then again with a file that lacks the stanza. Both
  // must succeed, and the packet size is then the default.
  readAsItIs();
  writeFile("Channels:\n  PacketSize=1\n");
  readAsItIs();
  EXPECT_EQ(tx.PacketSizeBytes, 1400);
}

TEST_F(MulticastStanza, EachKeyHasItsOwnFields) {
  // The first five keys go to both requests, the last six only to the receiver, and those between
  // only to the transmitter.
  const std::pair<std::string, std::vector<std::int32_t*>> keys[] = {
      {"Protocol", {&tx.Network.Protocol, &rx.Network.Protocol}},
      {"IPVersion", {&tx.Network.IPVersion, &rx.Network.IPVersion}},
      {"LogLevel", {&tx.Network.LogLevel, &rx.Network.LogLevel}},
      {"Loop", {&tx.Network.MulticastLoop, &rx.Network.MulticastLoop}},
      {"MaxMemoryAllowed", {&tx.MaxMemoryAllowedKBytes, &rx.MaxMemoryAllowedKBytes}},
      {"LimitTransRate", {&tx.LimitTransRate}},
      {"TransRateLimitKbps", {&tx.TransRateLimitKbps}},
      {"PacketSize", {&tx.PacketSizeBytes}},
      {"SocketTTL", {&tx.McastSocketTTL}},
      {"MinimalHistory", {&tx.MinimalHistoryKBytes}},
      {"FeedbackMode", {&tx.feedback_mode}},
      {"TxReliability", {&tx.reliability}},
      {"HeartbeatTimeout", {&tx.heartbeat_timeout_milli}},
      {"HeartbeatInterval", {&tx.heartbeat_interval_milli}},
      {"DestDataPort", {&tx.dest_data_port}},
      {"DestRepairPort", {&tx.dest_repair_port}},
      {"AckTimeout", {&tx.ack_timeout_milli}},
      {"AckInterval", {&tx.ack_interval_milli}},
      {"AckProbe", {&tx.ack_probe_milli}},
      {"MaxAckRetries", {&tx.max_ack_retries}},
      {"HistorySizePackets", {&tx.history_size_packets}},
      {"HistoryTime", {&tx.history_time_milli}},
      {"HandshakeTimeout", {&tx.handshake_timeout_milli}},
      {"ApplControlledBatch", {&tx.app_controlled_batch}},
      {"NumAckers", {&tx.num_ackers}},
      {"NumMandatoryAckers", {&tx.num_mandatory_ackers}},
      {"FastAckNotification", {&tx.fast_ack_notification}},
      {"SocketBufferSize", {&rx.SocketBufferSizeKBytes}},
      {"RxReliability", {&rx.reliability_level}},
      {"GoBackTime", {&rx.goback_time_milli}},
      {"StreamJoinBacktrack", {&rx.stream_join_backtrack}},
      {"AppLevelAck", {&rx.app_level_ack}},
      {"MandatoryAcker", {&rx.mandatory_acker}}};
  std::string lines;
  // Each key gets a number of its own, from 700 for Protocol to 732 for MandatoryAcker, so a value
  // that lands in the wrong field is noticed. The loop that checks must go through the keys in the
  // same order.
  for (std::int32_t value = 700; const auto& [key, fields] : keys)
    lines += key + "=" + std::to_string(value++) + "\n";
  read(lines);
  for (std::int32_t value = 700; const auto& [key, fields] : keys) {
    for (const std::int32_t* field : fields) EXPECT_EQ(*field, value) << key;
    // Counts once for each key and not for each field, so both fields of Protocol expect 700.
    ++value;
  }
}

TEST_F(MulticastStanza, AValueIsAKeywordOrElseANumber) {
  // Keywords match in any case, and a number may have a sign and text behind it: "+800 bytes"
  // gives 800. The last of two equal keys wins. Batch is turned round, so that No or 0 sets Flush
  // to 1. A word it does not know changes nothing: "maybe" keeps the 1 from an earlier Batch=0 but
  // alone leaves 0.
  const std::tuple<const char*, std::int32_t*, std::int32_t> cases[] = {
      {"TxReliability=TIER", &tx.reliability, 10},
      {"txreliability=rply", &tx.reliability, 7},
      {"TxReliability=12", &tx.reliability, 12},
      {"TxReliability=abc", &tx.reliability, 1},
      {"RxReliability=ORDERD", &rx.reliability_level, 3},
      {"FeedbackMode=NAK", &tx.feedback_mode, 2},
      {"Loop=No", &tx.Network.MulticastLoop, 0},
      {"RxReliability=NOTORDERED", &rx.reliability_level, 2},
      {"Protocol=IB_IP", &rx.Network.Protocol, 4},
      {"FeedbackMode=WAIT1\nFeedbackMode=ACK", &tx.feedback_mode, 1},
      {"PacketSize=+800 bytes", &tx.PacketSizeBytes, 800},
      {"PacketSize=-3", &tx.PacketSizeBytes, -3},
      {"PacketSize", &tx.PacketSizeBytes, 1400},
      {"Batch=No", &tx.Flush, 1},
      {"Batch=0\nBatch=maybe", &tx.Flush, 1},
      {"Batch=0\nBatch=yes", &tx.Flush, 0},
      {"Batch=maybe", &tx.Flush, 0}};
  for (const auto& [lines, field, value] : cases) {
    // The table holds pointers, so each comparison sees what this read has just stored.
    read(std::string(lines) + "\n");
    EXPECT_EQ(*field, value) << lines;
  }
}

TEST_F(MulticastStanza, TextsAreCutToTheirFields) {
  // Both long texts end one short of a round size, 63 and 1023, which leaves room for the
  // terminator. The backup interface is given twice, with the shorter name last, to show that
  // nothing of the longer one remains behind it.
  read("Interface=" + std::string(70, 'i') + "\nConfigFile=" + std::string(1100, 'c') +
       "\nBackupNetworkInterface=a long name\nBackupNetworkInterface=eth1\n");
  EXPECT_EQ(tx.Network.MulticastInterface, std::string(63, 'i'));
  EXPECT_EQ(rx.Network.AdvanceConfigFile, std::string(1023, 'c'));
  EXPECT_STREQ(tx.backup_network_interface, "eth1");
}

}  // namespace
}  // namespace kx
