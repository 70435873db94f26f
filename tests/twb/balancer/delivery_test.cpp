// Load-balanced topics with real receivers, some of which fail.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <future>
#include <list>
#include <thread>

#include "lib/twb/src/transmitter/statistics.h"
#include "tests/temporary_directory.h"
#include "tests/twb/balancer/rig.h"
#include "tests/twb/captured_log.h"

namespace balancing {
namespace {

constexpr std::uint64_t Messages = 2000 * Scale;
constexpr std::int32_t Window = 50;

// Sorted, and with the doubles.
Numbers allOf(const std::list<Worker>& workers) {
  // The sorting is needed by the callers: it brings doubles side by side, where unique finds them,
  // and allows a comparison with a plain range.
  Numbers all;
  for (const Worker& worker : workers) std::ranges::copy(worker.got(), std::back_inserter(all));
  std::ranges::sort(all);
  return all;
}

class Balancing : public Rig {
 protected:
  // The port follows from the size before the insertion: 6000, 6001 and so on, all in partition 1.
  // Tests hold on to the returned reference while they hire more, which a list allows and a vector
  // would not.
  Worker& hire(Balanced& topic, std::int32_t probeTimeout = NeverTimesOut) {
    topic.add(team.emplace_back(workers, 6000 + team.size()), 1, probeTimeout);
    return team.back();
  }

  // Each time-out may double a window.
  void expectAllWithFewDoubles(const Balanced& topic) {
    // For 1, 2, 2, 3 unique leaves a tail of one element: that is one double, and the rest must be
    // 1 to 3 without a gap. One time-out allows up to 50 doubles, none allows none.
    Numbers all = allOf(team);
    const std::size_t doubles = std::ranges::unique(all).size();
    all.resize(all.size() - doubles);
    EXPECT_TRUE(all == range(1, topic.submitted)) << all.size() << " of " << topic.submitted << " came";
    EXPECT_LE(doubles, static_cast<std::size_t>(Window * topic.events.count(VYR_MBU_DEST_PROBE_TIMEOUT)));
  }

  std::list<Worker> team;
};

// By the type of the partition.
class Adding : public Balancing, public testing::WithParamInterface<std::int32_t> {};
INSTANTIATE_TEST_SUITE_P(Partition, Adding, testing::Values(VYR_LB_PART_LOADBALANCED, VYR_LB_PART_BROADCAST));

// A monitor plug-in that writes into a full pipe holds an addition up at its end.
TEST_P(Adding, LosesNothingOnceADestinationIsTold) {
  const TemporaryDirectory directory;
  const std::string pipe = directory.file("calls"), config = "EXTERNALMONITORCONFIG=" + pipe;
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Opened for both directions, the pipe needs no partner to open and has a reader throughout.
  // Without blocking, the loop below can fill it until a write fails.
  const int reader = open(pipe.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  Transmitter watched(nullptr, Mbu,
                      {"EXTERNALMONITORLIBRARY=" KX_BUILD_DIRECTORY "/recording_monitor.so", config.c_str()});
  Balanced topic(watched, {{partition(1, Window, GetParam())}});
  const Worker& worker = team.emplace_back(workers, 6000);

  while (write(reader, "", 1) == 1) continue;
  // On a thread of its own, because the call hangs in the monitor until the pipe is drained.
  auto adding = std::async(std::launch::async, [&] { return topic.tryToAdd(destinationAt(worker.port)); });
  EXPECT_TRUE(topic.events.waitFor(VYR_MBU_DEST_ACTIVE));
  topic.submitUpTo(10);
  // The destination is already active and messages are submitted while the call that adds it has
  // not returned. This is the moment in which messages could get lost.
  EXPECT_EQ(adding.wait_for(0s), std::future_status::timeout);
  // An empty pipe makes read fail at once, so the thread sleeps briefly and looks again for a
  // request to stop.
  std::jthread drain([&](std::stop_token stop) {
    for (char bytes[4096]; !stop.stop_requested();)
      if (read(reader, bytes, sizeof bytes) < 0) std::this_thread::sleep_for(1ms);
  });
  EXPECT_EQ(adding.get(), 0);
  EXPECT_TRUE(eventually([&] { return worker.got() == range(1, 10); }));
  // The instance stops while the pipe is still being drained, so that a late write of the monitor
  // finds room. Assigning an empty jthread then stops and joins the old one, and only after that
  // may the descriptor be closed.
  watched.stop();
  drain = {};
  close(reader);
}

// By the size of the history.
class Sharing : public Balancing, public testing::WithParamInterface<std::int32_t> {};
INSTANTIATE_TEST_SUITE_P(History, Sharing, testing::Values(0, 2000));

// Three workers share partition 1 and two listeners each get all of partition 2.
TEST_P(Sharing, GivesEachMessageToOneOfAPartitionAndToAllOfABroadcast) {
  Balanced topic(transmitter, {{partition(1), partition(2, Window, VYR_LB_PART_BROADCAST)}, GetParam()});
  for (int i = 0; i < 3; ++i) hire(topic);
  const Worker listeners[] = {{workers, 7000, 2}, {workers, 7001, 2}};
  for (const Worker& listener : listeners) topic.add(listener, 2);

  topic.submitUpTo(Messages);
  ASSERT_TRUE(topic.settles());
  // The merged list keeps doubles, so equality shows both that nothing is missing and that no two
  // workers got the same message.
  EXPECT_TRUE(allOf(team) == range(1, Messages));
  for (const Worker& worker : team) {
    EXPECT_FALSE(worker.got().empty());
    EXPECT_TRUE(std::ranges::is_sorted(worker.got()));
  }
  for (const Worker& listener : listeners) {
    // The result of the wait is not checked here; the comparison below fails if messages are
    // missing.
    eventually([&] { return listener.got(2).size() >= Messages; });
    EXPECT_TRUE(listener.got(2) == range(1, Messages));
  }
  // Compares two truths: without a history some messages must have been sent directly, with one of
  // 2000 none may have been.
  EXPECT_EQ(topic.record.sentDirectly.value() > 0, GetParam() == 0);
}

TEST_P(Sharing, DoesNotStallWithAWindowOfOne) {
  Balanced topic(transmitter, {{partition(1, 1)}, GetParam()});
  const Worker& worker = hire(topic);
  topic.submitUpTo(200, [](vyrTxMessage& message) { message.fast_ack = 1; });
  ASSERT_TRUE(topic.settles());
  // The numbers are compared as they arrived, so a change of order fails too.
  EXPECT_EQ(worker.got(), range(1, 200));
}

// The application controls the batches but submits six messages without ever closing one. With a
// window of two the messages arrive only if the topic closes the batches itself.
TEST_F(Balancing, ClosesABatchOfTheApplicationWhenTheWindowFills) {
  Balanced topic(transmitter, {.partitions = {partition(1, 2)}, .change = [](vyrTxTopicParameters& given) {
                                 given.app_controlled_batch = 1;
                               }});
  const Worker& worker = hire(topic);
  topic.submitUpTo(6);
  ASSERT_TRUE(topic.settles());
  EXPECT_EQ(worker.got(), range(1, 6));
}

// There is no wait before the stop. A hundred messages are twenty windows of five, so most of them
// have to go out while the instance is stopping.
TEST_F(Balancing, GoesOnWhileTheInstanceIsStopped) {
  Balanced topic(transmitter, {{partition(1, 5)}});
  const Worker& worker = hire(topic);
  topic.submitUpTo(100);
  transmitter.stop(3000);
  EXPECT_EQ(worker.got(), range(1, 100));
}

TEST_F(Balancing, GivesTheShareOfAKilledReceiverToTheOthers) {
  Balanced topic(transmitter, {.history = 2000});
  // Only the victim has a probe time-out; the other two keep the default, so a time-out counted
  // below is the victim's.
  Worker& victim = hire(topic, 1000);
  for (int i = 0; i < 2; ++i) hire(topic);
  topic.submitUpTo(Messages / 2);
  // The victim must hold a share before it dies, or there would be nothing to hand over.
  ASSERT_TRUE(eventually([&] { return !victim.got().empty(); }));
  victim.kill();
  topic.submitUpTo(Messages);
  ASSERT_TRUE(topic.settles());
  EXPECT_GE(topic.events.count(VYR_MBU_DEST_PROBE_TIMEOUT), 1);
  expectAllWithFewDoubles(topic);
}

// The middle third is submitted while the sleeper is paused and must settle without it. Messages
// that it had received but not acknowledged may come to another worker as well, hence the check
// that allows doubles.
TEST_F(Balancing, TakesBackAReceiverThatWasStopped) {
  Balanced topic(transmitter, {.history = 2000});
  Worker& sleeper = hire(topic, 1000);
  for (int i = 0; i < 2; ++i) hire(topic);
  topic.submitUpTo(Messages / 3);
  sleeper.pause();
  topic.submitUpTo(2 * Messages / 3);
  ASSERT_TRUE(topic.settles());

  // Counted before the sleeper resumes, so that the activations from hiring do not satisfy the
  // wait.
  const int activations = topic.events.count(VYR_MBU_DEST_ACTIVE);
  sleeper.resume();
  ASSERT_TRUE(topic.events.waitFor(VYR_MBU_DEST_ACTIVE, activations + 1));
  topic.submitUpTo(Messages);
  ASSERT_TRUE(topic.settles());
  // A number from the last third shows that the sleeper got new work after its return, and not
  // just what had been waiting for it.
  EXPECT_GT(sleeper.got().back(), 2 * Messages / 3);
  expectAllWithFewDoubles(topic);
}

TEST_F(Balancing, AReceiverThatIsReplacedBeforeItIsMissedLeavesItsShareToItsSuccessor) {
  Balanced topic(transmitter, {.history = 2000});
  Worker& victim = hire(topic);
  topic.submitUpTo(10);
  ASSERT_TRUE(topic.settles());
  victim.kill();
  topic.submitUpTo(20);
  // Messages 11 to 20 must have been sent while nobody listened at the port. Otherwise the
  // successor could get them at the first attempt and the test would show nothing.
  ASSERT_TRUE(eventually([&] { return topic.statistics().messages_sent == 20; }));

  const Worker successor(workers, victim.port);
  topic.submitUpTo(30);
  ASSERT_TRUE(topic.settles());
  // The victim has no probe time-out, so the sender does not give it up. The successor at the same
  // port gets the unacknowledged 11 to 20 again, and then the new ones.
  EXPECT_EQ(successor.got(), range(11, 30));
}

// One worker listens to all 64 partitions. Each partition must get its own complete copy, which
// makes 64 times 120 deliveries.
TEST_F(Balancing, ServesSixtyFourPartitions) {
  Shape shape{{}, 512};
  for (int id = 1; id <= 64; ++id) shape.partitions.push_back(partition(id));
  Balanced topic(transmitter, shape);
  const Worker worker(workers, 6000, 1, 64);
  for (int id = 1; id <= 64; ++id) topic.add(worker, id);
  topic.submitUpTo(120);
  ASSERT_TRUE(topic.settles());
  for (int id = 1; id <= 64; ++id) EXPECT_EQ(worker.got(id), range(1, 120)) << id;
}

// Messages 1 to 3 settle with no one to receive them and are not kept for later, so a destination
// that joins afterwards starts at 4.
TEST_F(Balancing, PassesOverAPartitionUntilItHasADestination) {
  Balanced topic(transmitter, {.partitions = {}, .history = 1});
  topic.submitUpTo(3);
  ASSERT_TRUE(topic.settles());
  const Worker worker(workers, 6000, 0);
  topic.add(worker, 0);
  topic.submitUpTo(5);
  ASSERT_TRUE(topic.settles());
  EXPECT_EQ(worker.got(0), range(4, 5));
}

TEST_F(Balancing, StopsAtTheCapacityOfAManualHistoryUntilTheApplicationAcknowledges) {
  Balanced topic(transmitter, {.history = 600, .policy = VYR_LB_HISTCLEAN_MANUAL});
  const Worker& worker = hire(topic);
  tx::MessageHistory& history = topic.record.history;
  // Plays the application: everything up to the first number is acknowledged, and single numbers
  // beyond it are queued. The lock is needed because the topic's thread reads both.
  const auto acknowledge = [&](std::uint64_t upTo, const Numbers& beyond) {
    const std::lock_guard hold(history.lock);
    history.lastApplicationAck = upTo;
    for (const std::uint64_t number : beyond) ASSERT_TRUE(history.applicationAcks.push(number));
  };
  kx::twb::CapturedLog log;
  topic.submitUpTo(700);
  ASSERT_TRUE(eventually([&] { return topic.lastAck() == 600 && log.count("too slow") > 0; }));
  EXPECT_EQ(worker.got(), range(1, 600));
  // The history grows from 512 to its limit of 600, where doubling would have given 1024.
  EXPECT_EQ(log.count("(size=512, new_size=600, max_capacity=600)"), 1);

  // Frees five places: 1 and 2 by the first number, then 3, 300 and 599. The 1 is out of date, the
  // second 300 is a double and 9999 was never submitted, so these free nothing. Five more messages
  // go out, up to 605.
  acknowledge(2, {1, 3, 300, 300, 9999, 599});
  ASSERT_TRUE(eventually([&] { return topic.lastAck() == 605; }));
  // From 4 to 605 are 602 numbers; without 300 and 599 they are 600, and the history is full
  // again.
  Numbers kept = range(4, 605);
  std::erase_if(kept, [](std::uint64_t number) { return number == 300 || number == 599; });
  EXPECT_EQ(topic.history(), kept);

  acknowledge(700, {});
  ASSERT_TRUE(topic.settles());
  EXPECT_EQ(worker.got(), range(1, 700));
  // The topic came to a halt a second time at 605, but the warning is not repeated.
  EXPECT_EQ(log.count("too slow"), 1);
}

// The queue of an inner topic holds far less than the large message.
const Keys shortQueue{"MAXPENDINGQUEUEKBYTES=500"};
constexpr std::size_t Large = 1 << 20;

// Looks at both flags under one lock: a thread that has been woken but has not yet run does not
// count as waiting.
bool threadWaitsIn(tx::vyrTxTopic& inner) {
  return eventually([&] {
    const std::lock_guard hold(inner.pending.lock);
    return inner.pending.submitterWaits && !inner.pending.woken;
  });
}

TEST_F(Balancing, SendsAMessageAgainWhoseSubmitWasBrokenOff) {
  Transmitter narrow(nullptr, Mbu, shortQueue);
  Balanced topic(narrow, {});
  const Worker& worker = hire(topic);
  tx::VyrLBDestination& only = topic.destination(0);
  {
    // While this lock is held the queue cannot drain, so the large message keeps the balancer's
    // thread inside its submit.
    const std::lock_guard keepsFireOutAway(only.stream->sender.lock);
    ASSERT_EQ(topic.trySubmit(nullptr, Large), 0);
    topic.submitUpTo(3);
    ASSERT_TRUE(threadWaitsIn(*only.stream));
    // A raised time-out breaks the submit off. The thread must then try the same message again, as
    // the destination is still the only one.
    raise(only, VYR_MBU_DEST_PROBE_TIMEOUT);
    ASSERT_TRUE(threadWaitsIn(*only.stream));  // in its second attempt
  }
  ASSERT_TRUE(topic.settles());
  // The large message is number 1, and it must arrive once in spite of two attempts.
  EXPECT_EQ(worker.got(), range(1, 3));
}

TEST_F(Balancing, StopsWhileItsThreadWaitsForRoom) {
  // At 200 kilobits a second, one mebibyte takes about 42 seconds, so the thread is surely still
  // waiting when the stop comes.
  Transmitter slow(nullptr, Mbu, shortQueue, [](vyrTConfig& config) { config.TransRateLimitKbps = 200; });
  Balanced topic(slow, {});
  hire(topic);
  ASSERT_EQ(topic.trySubmit(nullptr, Large), 0);
  ASSERT_TRUE(threadWaitsIn(*topic.destination(0).stream));
  slow.stop();
  // A message whose submit was broken off by the stop does not count as sent.
  EXPECT_EQ(topic.record.sent.value(), 0u);
}

TEST_F(Balancing, ReportsAddUpTheDestinations) {
  Balanced topic(transmitter, {{partition(1), partition(2, Window, VYR_LB_PART_BROADCAST)}, 700});
  hire(topic);
  hire(topic);
  const Worker listener(workers, 7000, 2);
  topic.add(listener, 2);
  auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = 1;
  CALL(vyrTxSetLatencyMonitoringParams, &topic.handle, &monitoring);
  for (int i = 0; i < 100; ++i)
    ASSERT_EQ(topic.trySubmit([](vyrTxMessage& message) { message.fast_ack = 1; }, 100), 0);
  ASSERT_TRUE(topic.settles());
  // A hundred messages go once to partition 1 and once to the broadcast, which makes 200 packets.
  ASSERT_TRUE(eventually([&] { return topic.statistics().packets_sent == 200; }));

  std::array<vyrTxDestination, 2> destinations{};
  vyrTxTopicStatistics report{};
  report.destinations = destinations.data();
  // Room for two of the three destinations: the report must give the full number and copy no more
  // than fit.
  report.destinations_capacity = 2;
  CALL(vyrTxGetTopicStatistics, &topic.handle, &report);
  EXPECT_EQ(report.messages_sent, 200u);
  EXPECT_EQ(report.msg_sqn, 100u);
  EXPECT_EQ(std::pair(report.num_destinations, report.destinations_copied), std::pair(3, 2));
  EXPECT_EQ(std::pair(destinations[0].dest_data_port, destinations[1].dest_data_port), std::pair(6000, 6001));
  EXPECT_EQ(report.txw_trail | report.late_join_mark, 0);
  EXPECT_EQ(report.topic_params->lb_params->partitions[1].partition_id, 2);

  // Each packet held one message. Nothing is timed at this level.
  std::array<std::uint32_t, 3> buckets{7, 7, 7};
  VyrLatencyReport perPacket{}, waiting{}, timed{};
  perPacket.buckets = buckets.data();
  perPacket.bucket_capacity = 3;
  // Makes the first query clear the figures, so the second one below finds no samples.
  perPacket.reset = 1;
  vyrTxLatencyInfo info{&perPacket, &waiting, &timed, nullptr};
  CALL(vyrTxGetLatencyInfo, &topic.handle, &info);
  EXPECT_EQ(buckets, (std::array<std::uint32_t, 3>{0, 200, 0}));
  for (const double figure : {perPacket.mean, perPacket.minimum, perPacket.maximum, perPacket.percentile_50,
                              perPacket.percentile_99})
    EXPECT_EQ(figure, 1);
  EXPECT_EQ(std::pair(waiting.samples, timed.samples), std::pair(200u, 0u));
  CALL(vyrTxGetLatencyInfo, &topic.handle, &info);
  EXPECT_EQ(std::pair(perPacket.samples, perPacket.mean), std::pair(0u, 0.0));

  kx::twb::CapturedLog log;
  tx::snapshot_report_T(topic.stream->instance);
  for (const char* part : {", LoadBalancer: (", "MBU_LB:(2 0x1)",
                           "Messages sent: (0GMsgs+100), direct msgs: (0GMsgs+0), pqSize: 0",
                           "nextMsn: 101, lastMsn: 100, lastAck: 100, partialMin: 0(0)",
                           "(id: 0, name: part1, lastAck: 100, nDests: 2|2|0|0|0, dests: [",
                           "(id: 1, status: 1, lastPacket: ", "(id: 1, name: part2, nDests: 1)",
                           "), capacity: 512(700), tail: "})
    EXPECT_EQ(log.count(part), 1) << part << " in " << log.text();
  EXPECT_EQ(log.count(", LB"), 3);

  CALL(vyrTxResetTopicStatistics, &topic.handle);
  // A reset clears the current count but not the total.
  EXPECT_EQ(std::pair(topic.statistics().messages_sent, topic.statistics().total_messages_sent),
            std::pair(0ul, 200ul));
}

TEST_F(Balancing, LeavesNothingBehindWhenDestinationsAndTopicsCloseUnderLoad) {
  std::optional<Balanced> topic(std::in_place, transmitter,
                                Shape{{partition(1), partition(2, Window, VYR_LB_PART_BROADCAST)}, 2000});
  tx::VyrTxInstance& instance = topic->stream->instance;
  const Worker listener(workers, 7000, 2);
  topic->add(listener, 2);
  for (int i = 0; i < 3; ++i) hire(*topic);
  // Submits until a submit fails, which the close of the topic brings about further down.
  auto load = std::async(std::launch::async, [&] {
    while (topic->trySubmit() == 0) continue;
  });

  ASSERT_TRUE(eventually([&] { return topic->lastAck() > 500; }));
  topic->closeDestination(topic->destination(0));
  topic->closeDestination(topic->destination(1));
  EXPECT_TRUE(eventually([&] { return instance.topics.count == 3; }));
  // A snapshot, as the load goes on. Once the last acknowledgement has passed it, every message up
  // to it must have reached a worker.
  const std::uint64_t submittedByNow = topic->submitted;
  EXPECT_TRUE(eventually([&] { return topic->lastAck() > submittedByNow; }));
  Numbers all = allOf(team);
  // Closing a destination may send its messages again, so doubles are dropped. The resize then
  // cuts off what came after the snapshot; if messages were missing, it would fill up with zeros
  // and the comparison would fail.
  all.erase(std::ranges::unique(all).begin(), all.end());
  all.resize(submittedByNow);
  EXPECT_TRUE(all == range(1, submittedByNow));

  // The events of the last destination are still queued when its topic has gone.
  topic->events.gate.close();
  // With the gate closed, one event of this new destination hangs in the callback and others stay
  // queued behind it.
  EXPECT_EQ(topic->tryToAdd(destinationAt(6000)), 0);
  EXPECT_TRUE(eventually(
      [&] { return topic->events.gate.waiting() == 1 && ea_queued_events(*instance.announcer) > 0; }));
  topic->close();
  load.get();
  // A weak pointer observes the stream without keeping it alive. It may expire only after the gate
  // opens and the queued events have been delivered.
  const std::weak_ptr<tx::vyrTxTopic> stream = topic->stream;
  topic.reset();
  EXPECT_TRUE(eventually([&] { return instance.topics.count == 0; }));
  transmitter.events.gate.open();
  EXPECT_TRUE(eventually([&] { return stream.expired(); }));
  const tx::VyrLoadBalancer& balancer = *instance.loadBalancer;
  // Every block must be back in its pool, whether it came from the pool itself or from the heap
  // blocks.
  EXPECT_EQ(bpool_counts(*balancer.pool).inUse, 0);
  for (const auto& blocks : balancer.heapBlocks) EXPECT_EQ(bpool_counts(*blocks).inUse, 0);
  EXPECT_TRUE(eventually([&] { return bpool_counts(*instance.memory.packets).inUse == 0; }));
}

}  // namespace
}  // namespace balancing
