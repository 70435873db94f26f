// A partner that is stopped, but not dead, holds up nobody else.
#include "tests/twb/joint/inside.h"
#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

constexpr int UdpInterface = 1, TcpInterface = 2;

// An instance that sends over both, from one host.
void overUdpAndTcp(vyrTConfig& config) {
  // Static, because config leaves here with a pointer to the array and not the array itself.
  static vyrNetworkIf interfaces[] = {initialised<vyrNetworkIf>(VYR_STRUCT_NETWORK_IF),
                                      initialised<vyrNetworkIf>(VYR_STRUCT_NETWORK_IF)};
  for (const int id : {UdpInterface, TcpInterface}) {
    // The ids 1 and 2 go to places 0 and 1.
    vyrNetworkIf& interface = interfaces[id - 1];
    interface.net_if_id = id;
    interface.protocol = id == TcpInterface ? VYR_TCP : VYR_PGM_UDP;
    interface.network_interface = HostInterface;
  }
  config.Protocol = VYR_MULTI_PROTOCOL;
  config.networkInterfaces = interfaces;
  config.networkInterfacesLength = std::size(interfaces);
}

class FrozenTcpReader : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Joint, FrozenTcpReader, testing::Bool(), [](const auto& standby) {
  return standby.param ? "WithStandby" : "WithoutStandby";
});

TEST_P(FrozenTcpReader, HoldsUpTheUdpOneOnlyUntilItMissesItsProbe) {
  Network network(3);
  network.wire().stopRecording();
  Receiver quick(&network[1], Unicast);
  const Inbox flowing(quick);
  RemoteReceiver frozen(network[2], Tcp);

  Transmitter transmitter(&network[0], Mbu, {}, overUdpAndTcp);
  Outlet outlet(transmitter);
  const auto reachOver = [](int interface) {
    return [=](vyrTxDestination& destination) {
      destination.primary_if_id = interface;
      // Standby is for the TCP destination in the WithStandby case; the UDP one has it off in
      // both.
      destination.enable_standby = interface == TcpInterface && GetParam();
      destination.probe_timeout_milli = 300;
    };
  };
  outlet.addDestination(network[1], reachOver(UdpInterface));
  outlet.addDestination(network[2], reachOver(TcpInterface));
  ASSERT_TRUE(outlet.events.waitFor(VYR_MBU_DEST_ACTIVE, 2));
  const Series series = ofOneSize(5000);
  outlet.submit(Series(series.begin(), series.begin() + 10));
  // The reader must have its first ten before the pause, so that it freezes on a working
  // connection.
  ASSERT_EQ(frozen.account(10).delivered, 10u);

  frozen.pause();
  outlet.submit(Series(series.begin() + 10, series.end()));
  // Checked while the other is still frozen: the UDP receiver has to get all 5000 messages without
  // waiting for a resume.
  EXPECT_TRUE(gets(flowing, series));

  frozen.resume();
  EXPECT_TRUE(frozen.gets(series));
}

class FrozenSegmentReader : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, FrozenSegmentReader, testing::Values(SharedMemory, SharedMemoryUnicast),
                         NameOfCase());

TEST_P(FrozenSegmentReader, HoldsUpNoOtherTopic) {
  Network network(2);
  network.wire().stopRecording();
  Receiver quick(&network[1], Multicast);
  const Inbox flowing(quick);
  RemoteReceiver frozen(network[0], GetParam());

  Transmitter transmitter(&network[0], GetParam());
  // Both topics belong to one transmitter, so one that stalls could hold up the other. This one
  // overrides the transmitter's road and goes to the multicast group.
  Outlet toSegment(transmitter), toGroup(transmitter, [](vyrTxTopicParameters&topic) {
    topic.transport = VYR_TRANSPORT_MULTICAST;
    topic.shm_info = nullptr;
    Multicast.group().copy(topic.dest_address, sizeof topic.dest_address);
  });
  const Series series = ofOneSize(6000);  // more than the ring holds
  toSegment.submit(series[0]);
  ASSERT_EQ(frozen.account(1).delivered, 1u);

  frozen.pause();
  {
    // Held through both submits and the check, and let go at the end of the block, before the
    // reader goes on.
    const SegmentReaderLock inACopy;
    // The segment's topic is submitted first, so the group's has to get past a ring that was
    // already offered more than it holds.
    toSegment.submit(Series(series.begin() + 1, series.end()));
    toGroup.submit(series);
    EXPECT_TRUE(gets(flowing, series));
  }
  frozen.resume();
  EXPECT_TRUE(frozen.gets(series));
}

}  // namespace
}  // namespace joint
