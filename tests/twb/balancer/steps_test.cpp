// Nobody listens here: the test plays the acknowledgements and the events, in orders that are rare in a run.
#include <future>

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "tests/twb/balancer/rig.h"
#include "tests/twb/captured_log.h"

namespace balancing {
namespace {

using kx::twb::CapturedLog;
using kx::twb::copyText;
using kx::twb::SequenceNumber;
using Destination = tx::VyrLBDestination;

constexpr int ComesUp = VYR_HANDSHAKE_ESTABLISH_SUCCESS, Fails = VYR_STREAM_REJECTED_AT_DESTINATION;

// Each in a packet of its own.
void submitUpTo(Balanced& topic, std::uint64_t last) {
  // One packet for each message lets acknowledge() cover an exact number of them. A refusal ends
  // the loop, but the assertion returns only from this function, and the calling test goes on.
  while (topic.submitted < last)
    ASSERT_EQ(topic.trySubmit([](vyrTxMessage& message) { message.fast_ack = 1; }, 100), 0);
}

Numbers windowOf(Destination& destination) {
  Numbers numbers;
  const std::lock_guard hold(destination.partition.topic.ackLock);
  for (std::size_t i = 0; i < destination.window.size(); ++i) numbers.push_back(destination.window[i].number);
  return numbers;
}

testing::AssertionResult holds(Destination& destination, const Numbers& numbers) {
  if (eventually([&] { return windowOf(destination) == numbers; })) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "the window holds " << testing::PrintToString(windowOf(destination));
}

// So many of the oldest in its window.
void acknowledge(Destination& destination, std::size_t messages) {
  std::unique_lock hold(destination.partition.topic.ackLock);
  const SequenceNumber packet = destination.window[messages - 1].packet;
  hold.unlock();
  tx::vyrLBProcessAck(destination, packet);
}

class Steps : public Rig {
 protected:
  using Rig::Rig;

  // It is not active yet.
  Destination& join(Balanced& topic, std::size_t slot, std::size_t partitionIndex = 0) {
    const int before = topic.events.count(VYR_MBU_DEST_STANDBY);
    // A port of its own keeps the destination from being refused as a duplicate. The partitions
    // here have ids from 1 on, so index 0 means id 1. `slot` does not choose a slot, it only says
    // where the new destination is expected.
    EXPECT_EQ(topic.tryToAdd(destinationAt(nextPort++, static_cast<std::int32_t>(partitionIndex) + 1)), 0);
    EXPECT_TRUE(topic.events.waitFor(VYR_MBU_DEST_STANDBY, before + 1));
    return topic.destination(slot, partitionIndex);
  }
  Destination& joinActive(Balanced& topic, std::size_t slot, std::size_t partitionIndex = 0) {
    Destination& destination = join(topic, slot, partitionIndex);
    raise(destination, ComesUp);
    return destination;
  }
  // Until the thread has seen all that has happened.
  static void letThreadRun(Balanced& topic) {
    const tx::Counter& maintenances = topic.record.balancer.maintenances;
    // A round that is under way may already have passed what the test has just changed, so one
    // more count would prove little. With a count of 10 at the start, this waits for 13.
    ASSERT_TRUE(eventually([&, before = maintenances.value()] { return maintenances.value() > before + 2; }));
  }

  std::uint16_t nextPort = 6000;
};

TEST_F(Steps, TheLeastLoadedDestinationIsNext) {
  Balanced topic(transmitter, {{partition(1, 4)}});
  Destination& busy = joinActive(topic, 0);
  submitUpTo(topic, 4);
  Destination& fresh = joinActive(topic, 1);
  // The window has 4 places. This leaves `busy` with 3 messages against 0 in `fresh`, so 5, 6 and
  // 7 all go to `fresh` until both have 3. Of the five that follow, 8 and 9 fill the two windows
  // and the other three must wait, even after the thread has run again.
  acknowledge(busy, 1);
  submitUpTo(topic, 7);
  EXPECT_TRUE(holds(fresh, {5, 6, 7}));
  submitUpTo(topic, 12);
  letThreadRun(topic);
  EXPECT_EQ(std::pair(windowOf(busy).size(), windowOf(fresh).size()), std::pair(4ul, 4ul));
  EXPECT_EQ(topic.lastAck(), 1u);
}

TEST_F(Steps, AnAcknowledgementMayComeBeforeItsEntryAndAcrossTheWrap) {
  transmitter.startTopicsAt(UINT32_MAX - 1);
  Balanced topic(transmitter, {{partition(1, 1)}, 512});
  Destination& only = joinActive(topic, 0);
  // The first four packets are UINT32_MAX - 1, UINT32_MAX, 0 and 1, so this acknowledges messages
  // 1 to 4 before they are sent. The next call has a larger value but is older across the wrap,
  // and must not take anything back. Message 5 then fills the window of 1, and 6 stays in the
  // history.
  tx::vyrLBProcessAck(only, {1});
  tx::vyrLBProcessAck(only, {UINT32_MAX});  // an older one
  submitUpTo(topic, 6);
  EXPECT_TRUE(holds(only, {5}));
  EXPECT_TRUE(eventually([&] { return topic.lastAck() == 4 && topic.history() == Numbers{5, 6}; }));
}

TEST_F(Steps, OnlyWhatIsUnacknowledgedGoesAgainAndOnlyInItsPartition) {
  Balanced topic(transmitter, {{partition(1), partition(2)}, 512});
  Destination &failing = joinActive(topic, 0), &spare = join(topic, 1), &other = joinActive(topic, 0, 1);
  submitUpTo(topic, 5);
  ASSERT_TRUE(holds(other, range(1, 5)));
  acknowledge(failing, 2);
  {
    const std::lock_guard hold(topic.record.history.lock);
    ASSERT_TRUE(topic.record.history.applicationAcks.push(4));
  }
  // Messages 1 and 2 are acknowledged by the destination and 4 by the application, so only 3 and 5
  // are left for `spare`. The second partition has its own copies under way and must not get them
  // again. lastAck stops at 2 because 3 is still owed in the first partition.
  raise(failing, Fails);
  raise(spare, ComesUp);
  EXPECT_TRUE(holds(spare, {3, 5}));
  EXPECT_TRUE(holds(other, range(1, 5)));

  acknowledge(other, 5);
  EXPECT_TRUE(eventually([&] { return topic.lastAck() == 2 && topic.history() == Numbers{3, 5}; }));
  acknowledge(spare, 2);
  EXPECT_TRUE(topic.settles());
}

TEST_F(Steps, AMessageThatIsHalfwayThroughThePartitionsGoesToEachOnce) {
  Balanced topic(transmitter, {{partition(1), partition(2, 1)}, 512});
  Destination &failing = joinActive(topic, 0), &spare = join(topic, 1), &narrow = joinActive(topic, 0, 1);
  // The second partition has a window of 1, which message 1 fills. Message 2 has therefore reached
  // only the first partition when `failing` fails, and 3 has reached none. The thread must finish
  // 2 before it repeats 1, so `spare` gets 2 first, and 1 and 3 only after `narrow` has made room
  // for 2.
  submitUpTo(topic, 3);
  ASSERT_TRUE(holds(failing, {1, 2}));
  raise(failing, Fails);
  raise(spare, ComesUp);
  ASSERT_TRUE(holds(spare, {2}));
  acknowledge(spare, 1);
  letThreadRun(topic);
  EXPECT_EQ(topic.history(), (Numbers{1, 2}));  // nobody owes an acknowledgement of 2, yet it must stay

  acknowledge(narrow, 1);
  ASSERT_TRUE(holds(narrow, {2}));
  ASSERT_TRUE(holds(spare, {1, 3}));
  acknowledge(narrow, 1);
  ASSERT_TRUE(holds(narrow, {3}));
  acknowledge(narrow, 1);
  // `narrow` has acknowledged all three, but `spare` still owes 1, so not even the first message
  // counts as done.
  EXPECT_EQ(topic.lastAck(), 0u);
  acknowledge(spare, 2);
  EXPECT_TRUE(topic.settles());
}

TEST_F(Steps, WhatFillsTheHistoryGoesAgainAheadOfAMessageThatWaitsForRoomThere) {
  Balanced topic(transmitter, {{partition(1, 1000)}, 512});
  Destination &failing = joinActive(topic, 0), &spare = join(topic, 1);
  submitUpTo(topic, 513);
  // The history has room for 512 messages, so 513 is taken up but cannot go on. Room comes only
  // from acknowledgements of the first 512, which `spare` can give only once it has received them.
  // If 513 held up the repeats, neither would ever move.
  ASSERT_TRUE(eventually([&] { return topic.record.partialMin == 513; }));
  raise(failing, Fails);
  raise(spare, ComesUp);
  ASSERT_TRUE(holds(spare, range(1, 512)));
  acknowledge(spare, 512);
  EXPECT_TRUE(holds(spare, {513}));
}

TEST_F(Steps, ADestinationThatIsBackBeforeTheMaintenanceLosesNothing) {
  Balanced topic(transmitter, {.history = 512});
  Destination& only = joinActive(topic, 0);
  submitUpTo(topic, 3);
  ASSERT_TRUE(holds(only, range(1, 3)));
  {
    const std::lock_guard keepsTheThreadAway(topic.record.balancer.listLock);
    const std::uint64_t before = topic.record.balancer.maintenances.value();
    // Lets a round that is already under way come to its end; the result does not matter. With
    // listLock held, the failure and the return then both happen before the maintenance can see
    // either.
    eventually([&] { return topic.record.balancer.maintenances.value() > before; }, 200ms);
    raise(only, Fails);
    raise(only, ComesUp);
  }
  // Three messages sent twice make 6. The window alone would prove nothing, as it held 1 to 3
  // before the failure too.
  EXPECT_TRUE(eventually([&] { return topic.statistics().messages_sent == 6; }));
  ASSERT_TRUE(holds(only, range(1, 3)));
  acknowledge(only, 3);
  EXPECT_TRUE(topic.settles());
}

TEST_F(Steps, LastAckWaitsForAnOldMessageBehindNewerOnes) {
  Balanced topic(transmitter, {.history = 512});
  Destination &staying = joinActive(topic, 0), &failing = join(topic, 1);
  submitUpTo(topic, 2);
  ASSERT_TRUE(holds(staying, {1, 2}));
  raise(failing, ComesUp);
  submitUpTo(topic, 4);  // the next destination was chosen before it came
  ASSERT_TRUE(holds(failing, {4}));
  {
    const std::lock_guard hold(topic.record.lock);
    tx::setState(failing, tx::DestinationState::closing);  // keeps its window, and gets no more
  }
  submitUpTo(topic, 5);
  ASSERT_TRUE(holds(staying, {1, 2, 3, 5}));
  tx::vyrLBOnDestinationClosed(failing);
  ASSERT_TRUE(holds(staying, {1, 2, 3, 5, 4}));
  // Message 4 was sent again behind 5, so the window is acknowledged in the order 1, 2, 3, 5, 4.
  // After 5 the value must stay at 3, since 4 is missing, and the last step takes it from 3 to 5
  // at once.
  for (const std::uint64_t expected : {1, 2, 3, 3, 5}) {
    acknowledge(staying, 1);
    EXPECT_TRUE(eventually([&] { return topic.lastAck() >= expected; }));
    EXPECT_EQ(topic.lastAck(), expected);
  }
}

TEST_F(Steps, AClosedDestinationLeavesItsSlotAndItsMessages) {
  Balanced topic(transmitter, {.history = 512});
  Destination &leaving = joinActive(topic, 0), &idle = join(topic, 1), &staying = join(topic, 2);
  submitUpTo(topic, 2);
  ASSERT_TRUE(holds(leaving, {1, 2}));
  raise(staying, ComesUp);
  {
    CapturedLog log;
    tx::vyrLBOnDestinationClosed(leaving);
    // The expected line has port 6000, the first that join() gives out, so `leaving` must stay the
    // first to join.
    EXPECT_EQ(log.count("10.77.0.2|6000|1|0 state (1)"), 1);
  }
  topic.closeDestination(leaving);
  topic.closeDestination(idle);
  submitUpTo(topic, 3);
  // Only the number of entries is compared, because message 3 may come before or after the two
  // that are repeated.
  ASSERT_TRUE(
      eventually([&] { return windowOf(staying).size() == 3 && topic.statistics().num_destinations == 1; }));
  EXPECT_EQ(topic.lastAck(), 0u);
  acknowledge(staying, 3);
  EXPECT_TRUE(topic.settles());
  // The newcomer takes the slot that became free. It is only in standby, so `staying` remains the
  // one active destination.
  EXPECT_EQ(join(topic, 0).index, 0);
  const std::lock_guard hold(topic.record.lock);
  EXPECT_EQ(staying.partition.activeCount, 1);
}

TEST_F(Steps, TheApplicationHearsOfTheFirstRepairAlertAndTheEndOfTheLast) {
  Balanced topic(transmitter, {});
  Destination &one = join(topic, 0), &two = join(topic, 1);
  // The number of destinations with an alert goes 1, 2, 1, 0. Only the steps from 0 to 1 and from
  // 1 to 0 are told to the application.
  raise(one, VYR_REPAIR_ALERT_ON);
  raise(two, VYR_REPAIR_ALERT_ON);
  raise(one, VYR_REPAIR_ALERT_OFF);
  EXPECT_EQ(std::pair(topic.events.count(VYR_REPAIR_ALERT_ON), topic.events.count(VYR_REPAIR_ALERT_OFF)),
            std::pair(1, 0));
  raise(two, VYR_REPAIR_ALERT_OFF);
  EXPECT_EQ(topic.events.count(VYR_REPAIR_ALERT_OFF), 1);
}

TEST_F(Steps, ChangesReachTheInnerTopics) {
  Balanced topic(transmitter, {.change = [](vyrTxTopicParameters& given) { given.display_name = "shown"; }});
  join(topic, 0);
  const tx::vyrTxTopic& inner = *join(topic, 1).stream;
  EXPECT_EQ(inner.displayName, "shown#1.1");
  EXPECT_EQ(inner.given().ack_interval_milli, 1);
  const kx::twb::ApiHold hold = kx::twb::vyr_tx_api_lock();
  // A copy of the present parameters, so that only the retries differ. The second inner topic is
  // looked at, which shows that the change does not stop at the first.
  vyrTxTopicParameters changes = inner.given();
  changes.max_ack_retries = 9;
  EXPECT_EQ(tx::vyrlb_partitions_apply(topic.record, tx::PartitionOperation::changeParameters,
                                       {.changes = &changes}, nullptr),
            0);
  EXPECT_EQ(inner.limits.maxAckRetries, 9);
}

TEST_F(Steps, ReportsDoNotWaitForTheOperationThatIsUnderWay) {
  Balanced topic(transmitter, {});
  const vyrTxTopicHandle inner{join(topic, 0).stream->slot, topic.handle.instance};
  kx::twb::ApiHold creation = kx::twb::vyr_tx_api_lock();  // as one has it that looks up a name
  std::future<void> reading = std::async(std::launch::async, [&] {
    vyrTxStatistics instance{};
    CALL(vyrTxGetStatistics, &inner.instance, &instance, 1);
    CALL(vyrTxResetStatistics, &inner.instance);
    for (const vyrTxTopicHandle& handle : {topic.handle, inner}) {
      vyrTxTopicStatistics report{};
      CALL(vyrTxGetTopicStatistics, &handle, &report);
      CALL(vyrTxResetTopicStatistics, &handle);
      vyrLatencyMonParams monitoring{};
      CALL(vyrTxGetLatencyMonitoringParams, &handle, &monitoring);
    }
    vyrTxLatencyInfo latency{};
    CALL(vyrTxGetLatencyInfo, &topic.handle, &latency);
  });
  // This must not be an ASSERT: a return from here would destroy `reading` before `creation`, and
  // its destructor would wait for a thread that may itself wait for the lock. After the unlock,
  // get() can end even when the expectation has failed.
  EXPECT_EQ(reading.wait_for(Patience), std::future_status::ready);
  creation.unlock();
  reading.get();
}

TEST_F(Steps, AClockIsMeasuredOnceForAllDestinations) {
  Balanced topic(transmitter, {});
  for (const std::size_t slot : {0, 1, 2}) join(topic, slot);
  // get_time is a plain function pointer, so its lambda cannot capture a counter. A local one
  // would also be gone while the instance can still call the clock.
  static std::atomic<int> readings;  // the clock stays with the instance
  readings = 0;
  vyrLatencyMonParams monitoring{};
  ASSERT_EQ(vyrInitStructure(VYR_STRUCT_LATENCY_MON_PARAMS, &monitoring, VYR_API_VERSION, nullptr), 0);
  monitoring.monitor_level = 2;
  monitoring.get_time = [](void*) {  // so slow that one reading is a measurement
    std::this_thread::sleep_for(200ms);
    return static_cast<double>(++readings);
  };
  CALL(vyrTxSetLatencyMonitoringParams, &topic.handle, &monitoring);
  // A measurement for each of the three destinations would need at least 3 readings.
  EXPECT_LE(readings, 1);
}

class DirectSend : public Steps {
 protected:
  DirectSend() : Steps({"SYNCEVENTLEVEL=2"}, [](vyrTConfig& config) { config.direct_send_sockets = 1; }) {}
};

// The event would else be raised under the locks of the submit, and the callback may be held up for long.
TEST_F(DirectSend, AFailureIsToldByTheThreadWhichAStopDoesNotKill) {
  Balanced topic(transmitter, {.partitions = {partition(1, 50, VYR_LB_PART_BROADCAST)},
                               .change = [](vyrTxTopicParameters& given) { given.use_direct_send = 1; }});
  vyrTxDestination refusing = destinationAt(6000);
  copyText(refusing.dest_address, "10.77.0.255");  // the socket may not broadcast
  refusing.enable_standby = 0;
  ASSERT_EQ(topic.tryToAdd(refusing), 0);
  ASSERT_TRUE(topic.events.waitFor(VYR_MBU_DEST_SEND_FAILURE));  // of the first SPM

  // From here on an event callback is held up at the gate. The thread gets stuck there with the
  // failure of message 1, while the submit of 2 must still return. The stop gives up after its
  // limit and reports busy, and the open gate then lets the thread go on.
  topic.events.gate.close();
  submitUpTo(topic, 1);
  ASSERT_TRUE(eventually([&] {
    const std::lock_guard hold(topic.record.pending.lock);
    return !topic.record.pending.threadSends;  // it has taken the event
  }));
  submitUpTo(topic, 2);
  EXPECT_EQ(tx::vyrLBStop(topic.record.balancer, 50), VYR_BUSY);
  topic.events.gate.open();
}

// ---- Waiting ----

enum class End { close, stop };
class FullTopic : public Steps, public testing::WithParamInterface<End> {};
INSTANTIATE_TEST_SUITE_P(By, FullTopic, testing::Values(End::close, End::stop));

TEST_P(FullTopic, RefusesOrHoldsASubmitterUntilItEnds) {
  Balanced topic(transmitter, {.partitions = {partition(1, 2)}, .pending = 3});
  joinActive(topic, 0);
  joinActive(topic, 1);
  const auto withoutWaiting = [&] {
    return topic.trySubmit([](vyrTxMessage& message) { message.non_blocking = 1; });
  };
  // Two windows of 2 hold 4 messages, 1 is on its way and 3 fill the queue, so the ninth finds no
  // room. The refused tries and the blocked one all have number 9, as none of them succeeds.
  submitUpTo(topic, 4 + 1 + 3);  // the windows, the chain and the queue
  EXPECT_EQ(withoutWaiting(), VYR_ERR_WOULD_BLOCK);

  auto blocked = std::async(std::launch::async, [&] { return topic.trySubmit(); });
  ASSERT_TRUE(eventually([&] { return topic.stream->pending.submitterWaits.load(); }));
  EXPECT_EQ(withoutWaiting(), VYR_ERR_WOULD_BLOCK);
  GetParam() == End::close ? topic.close() : transmitter.stop();
  EXPECT_EQ(blocked.get(), GetParam() == End::close ? VYR_ERR_WOULD_BLOCK : VYR_ERR_TOPIC_CLOSED);
}

// Four buffers, and so neither a cache nor a put-back batch.
class FewBuffers : public Steps {
 protected:
  FewBuffers()
      : Steps({}, [](vyrTConfig& config) {
          // 5000 kilobytes hold four whole buffers of 1 MiB, but not a fifth.
          config.LBLayerMaxMemoryKBytes = 5000;
          config.LBLayerBuffersSizeBytes = 1 << 20;
        }) {}
};

TEST_F(FewBuffers, ASubmitterWaitsForOneToComeBack) {
  Balanced topic(transmitter, {.history = 512});
  Destination& only = joinActive(topic, 0);
  const auto withoutWaiting = [&] {
    return topic.trySubmit([](vyrTxMessage& message) { message.non_blocking = 1; });
  };
  // Each message has a buffer to itself and keeps it until it is acknowledged, so the fifth finds
  // none. The acknowledgement of 1 gives one back, which lets 5 through, and 6 then waits in its
  // place until the close ends it with a memory error.
  submitUpTo(topic, 4);
  EXPECT_EQ(withoutWaiting(), VYR_ERR_WOULD_BLOCK);
  auto blocked = std::async(std::launch::async, [&] {
    EXPECT_EQ(topic.trySubmit(), 0);
    return topic.trySubmit();
  });
  ASSERT_TRUE(holds(only, range(1, 4)));
  acknowledge(only, 1);
  ASSERT_TRUE(holds(only, range(2, 5)));
  ASSERT_TRUE(eventually([&] {
    const std::lock_guard hold(topic.record.balancer.pool->lock);
    return topic.record.balancer.pool->waiters > 0;
  }));
  EXPECT_TRUE(topic.stream->pending.submitterWaits);  // so the next one gives up at once
  EXPECT_EQ(withoutWaiting(), VYR_ERR_WOULD_BLOCK);
  topic.close();
  EXPECT_EQ(blocked.get(), VYR_ERR_MEMORY);
}

// ---- Refusals ----

TEST_F(Steps, ParametersAreChecked) {
  const struct {
    const char* logged;
    void (*spoil)(Shape&);
  } cases[] = {
      {"The parameter lb_params is NULL",
       [](Shape& s) { s.change = [](vyrTxTopicParameters& p) { p.lb_params = nullptr; }; }},
      {"is_late_join is not valid",
       [](Shape& s) { s.change = [](vyrTxTopicParameters& p) { p.is_late_join = 1; }; }},
      {"pending_qsize is not valid", [](Shape& s) { s.pending = 0; }},
      {"history_qsize is not valid", [](Shape& s) { s.history = -1; }},
      {"histclean_policy is not valid", [](Shape& s) { s.policy = 2; }},
      {"(65) is greater", [](Shape& s) { s.partitions.resize(65); }},
      {"length (0) for partition 0", [](Shape& s) { s.partitions[0].topic_name[0] = '\0'; }},
      {"length (256) for partition 0", [](Shape& s) { std::ranges::fill(s.partitions[0].topic_name, 'n'); }},
      {"value (0) for partition 0 is less", [](Shape& s) { s.partitions[0].partition_id = 0; }},
      {"partition.type is not valid", [](Shape& s) { s.partitions[0].type = 2; }},
      {"is 32001. The valid values are [1,32000]", [](Shape& s) { s.partitions = {partition(1, 32001)}; }},
      {"for partition 2 is already in used by partition 0",
       [](Shape& s) {
         s.partitions = {partition(1), partition(2), partition(1)};
       }},
  };
  // A new shape for each case keeps one spoilt value from showing up in the next, so the line that
  // is logged belongs to this value alone. The case with 65 partitions also needs the count to be
  // checked first, as the 64 added ones are zeroed and would be refused for their own contents.
  for (const auto& [logged, spoil] : cases) {
    Shape shape;
    spoil(shape);
    CapturedLog log;
    EXPECT_THROW(Balanced(transmitter, shape), std::runtime_error) << logged;
    EXPECT_EQ(log.count(logged), 1) << logged << " in " << log.text();
  }
  // The largest window that is allowed, next to the 32001 that was refused above.
  EXPECT_NO_THROW(Balanced(transmitter, {{partition(1, 32000)}}));
}

TEST_F(Steps, DestinationsAreChecked) {
  Balanced topic(transmitter, {{partition(1), partition(2, 50, VYR_LB_PART_BROADCAST)}});
  const auto at = [](const char* address, std::int32_t partitionId) {
    vyrTxDestination destination = destinationAt(6000, partitionId);
    copyText(destination.dest_address, address);
    return destination;
  };
  vyrTxDestination unmarked = destinationAt(6000);
  // Without its header the structure looks as if it had never been initialised.
  unmarked.header = {};
  const std::pair<vyrTxDestination, int> cases[] = {
      {destinationAt(6000, -1), VYR_ERR_BAD_PARAMETER},
      {destinationAt(6000, 3), VYR_ERR_BAD_PARAMETER},
      {unmarked, VYR_ERR_STRUCTURE_INIT},
      {at("239.1.2.3", 1), VYR_ERR_BAD_PARAMETER},
      {at("ff15::1", 1), VYR_ERR_BAD_PARAMETER},
      {at("fd77::2", 1), VYR_ERR_BAD_ADDRESS},
      {at("239.1.2.3", 2), 0},
      {destinationAt(6000), 0},
      {destinationAt(6000), VYR_ERR_BAD_PARAMETER},
      {destinationAt(6001), 0},
  };
  // The order matters: port 6000 is accepted once and refused when it comes again. A multicast
  // address is refused in the load-balanced partition but accepted in the broadcast one.
  for (const auto& one : cases) EXPECT_EQ(topic.tryToAdd(one.first), one.second) << "case " << &one - cases;
  // The balanced topic itself and the three accepted destinations. A refused one must leave no
  // inner topic behind.
  EXPECT_EQ(topic.stream->instance.topics.count, 4);

  Balanced counting(transmitter,
                    {.change = [](vyrTxTopicParameters& given) { given.mbu_destination_policy = 1; }});
  // Under this policy the same destination is not refused the second time, but counted in the slot
  // it already has.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(counting.tryToAdd(destinationAt(6000)), 0);
  EXPECT_EQ(counting.destination(0).references, 2);
}

}  // namespace
}  // namespace balancing
