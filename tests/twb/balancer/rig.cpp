/*
 * Runs receivers in child processes and drives a load-balanced topic against them, so that a test
 * can compare what it submitted with what was delivered. The worker role opens a diary for each
 * partition and creates its receiver topic before it reports that it is ready. From then on a
 * delivery appends the message's number to the diary, which the test's process reads back. The
 * sending side builds an outlet from a shape, adds destinations to it and submits numbered
 * messages. Both sides compute topic names with the same function, so they need not exchange them.
 */
#include "tests/twb/balancer/rig.h"

#include <fcntl.h>
#include <unistd.h>

#include <fstream>
#include <numeric>

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/transmitter/topic_closing.h"
#include "tests/twb/selector/properties.h"

namespace balancing {
namespace {

using kx::twb::copyText;
using std::to_string;

std::string nameOf(std::int32_t partitionId) {
  return partitionId == 0 ? TopicName : "part" + to_string(partitionId);
}

std::string diaryOf(int port, std::int32_t partitionId) {
  return "/dev/shm/diary." + to_string(port) + "." + to_string(partitionId);
}

// A record is eight bytes in one unbuffered write, so it is in the file even if the process is
// killed right after. Numbers start at 1, so 0 can mark a message whose data and property do not
// give the same number.
void writeDown(const vyrMessage* message, void* diary) {
  auto property = initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY);
  std::int32_t count = 0;
  vyrRxGetMessageProperties(message, &count, &property, 1, nullptr);
  std::uint64_t number = numberOf({static_cast<const char*>(message->data), message->length}).value_or(0);
  if (count != 1 || static_cast<std::uint64_t>(property.value.int64) != number) number = 0;
  checked(write(static_cast<Descriptor*>(diary)->get(), &number, sizeof number), "write");
}

const Role workerRole("worker", [](const Arguments& arguments) {
  const int port = std::stoi(arguments.at(0)), first = std::stoi(arguments.at(1)),
            count = std::stoi(arguments.at(2));
  // A deque leaves its elements in place as it grows, and topic.user points to them. Declared
  // before the receiver, it is destroyed after it, so a late callback still finds an open file.
  std::deque<Descriptor> diaries;
  Receiver receiver(nullptr, Mbu, {}, [&](vyrRConfig& config) { config.UdpPorts->port_number = port; });
  for (int id = first; id < first + count; ++id) {
    auto topic = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
    copyText(topic.topic_name, nameOf(id));
    topic.enable_msg_properties = topic.app_level_ack = 1;
    topic.on_message = writeDown;
    // O_TRUNC empties what an earlier worker with the same port and partition has left, so old
    // numbers do not mix with new ones.
    topic.user = &diaries.emplace_back(
        checked(open(diaryOf(port, id).c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), "open"));
    vyrRxTopicHandle handle;
    CALL(vyrRxCreateTopic, &receiver.instance, &topic, &handle);
  }
  say("ready");
  hear();
  return 0;
});

Outlet outletOf(Transmitter& transmitter, const Shape& shape) {
  auto balancing = initialised<vyrLBParams>(VYR_STRUCT_LB_PARAMS);
  balancing.pending_qsize = shape.pending;
  balancing.history_qsize = shape.history;
  balancing.histclean_policy = shape.policy;
  balancing.partitions = shape.partitions.data();
  balancing.partitions_length = static_cast<std::int32_t>(shape.partitions.size());
  // lb_params points to a local, so it is good only until this function returns. shape.change
  // comes last and can therefore override what is set here, even lb_params itself.
  return Outlet(transmitter, [&](vyrTxTopicParameters& topic) {
    topic.transport = VYR_TRANSPORT_MBU_LB;
    topic.is_late_join = 0;
    topic.enable_msg_properties = 1;
    topic.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
    topic.lb_params = &balancing;
    if (shape.change) shape.change(topic);
  });
}

}  // namespace

Numbers range(std::uint64_t first, std::uint64_t last) {
  Numbers numbers(last + 1 - first);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

vyrLBPartition partition(std::int32_t id, std::int32_t window, std::int32_t type) {
  auto made = initialised<vyrLBPartition>(VYR_STRUCT_LB_PARTITION);
  copyText(made.topic_name, nameOf(id));
  made.partition_id = id;
  made.window_size = window;
  made.type = type;
  return made;
}

Worker::Worker(const Host& host, std::uint16_t atPort, std::int32_t firstId, std::int32_t partitions)
    : Process(host, workerRole({to_string(atPort), to_string(firstId), to_string(partitions)})),
      port(atPort) {
  if (readLine() != "ready") throw std::runtime_error("a worker did not start");
}

// The worker may still be writing, so a later call can return more. A missing file gives an empty
// result, and an incomplete record at the end is left out.
Numbers Worker::got(std::int32_t partitionId) const {
  Numbers numbers;
  std::ifstream diary(diaryOf(port, partitionId));
  for (std::uint64_t number; diary.read(reinterpret_cast<char*>(&number), sizeof number);)
    numbers.push_back(number);
  return numbers;
}

vyrTxDestination destinationAt(std::uint16_t port, std::int32_t partitionId, std::int32_t probeTimeout) {
  auto destination = initialised<vyrTxDestination>(VYR_STRUCT_TX_DESTINATION);
  copyText(destination.dest_address, "10.77.0.2");
  destination.dest_data_port = port;
  destination.lb_partition_id = partitionId;
  destination.probe_timeout_milli = probeTimeout;
  destination.enable_standby = 1;
  return destination;
}

// The lock covers only the look-up of the parameters. If the callback ran under it, it would
// deadlock as soon as it took that lock itself.
void raise(tx::VyrLBDestination& destination, int eventType) {
  std::unique_lock hold(destination.partition.topic.lock);
  const vyrTxTopicParameters& given = destination.stream->given();
  hold.unlock();
  vyrEvent event{};
  event.type = eventType;
  kx::twb::deliverEventNow(event, {"Raised by the test."}, {given.on_event, given.event_user});
}

Balanced::Balanced(Transmitter& transmitter, const Shape& shape)
    : Outlet(outletOf(transmitter, shape)), stream(tx::holdTopic(handle).topic), record(*stream->balanced) {}

int Balanced::tryToAdd(const vyrTxDestination& destination) {
  const kx::twb::ApiHold hold = kx::twb::vyr_tx_api_lock();
  // With -1 at the start, a success that leaves the error unset shows up as a mismatch.
  int error = -1;
  const int result = tx::vyrLBAddDestination(record, destination, &error);
  EXPECT_EQ(result, error == 0 ? VYR_SUCCESS : VYR_FAILURE);
  return error;
}

void Balanced::add(const Worker& worker, std::int32_t partitionId, std::int32_t probeTimeout) {
  const int before = events.count(VYR_MBU_DEST_ACTIVE);
  if (tryToAdd(destinationAt(worker.port, partitionId, probeTimeout)) != 0 ||
      !events.waitFor(VYR_MBU_DEST_ACTIVE, before + 1))
    throw std::runtime_error("a destination did not become active");
}

// Another thread fills the slot, so this polls. The lock is released before the return, and the
// reference is good only as long as the destination exists.
tx::VyrLBDestination& Balanced::destination(std::size_t slot, std::size_t partitionIndex) {
  tx::VyrLBDestination* found = nullptr;
  const auto look = [&] {
    const std::lock_guard hold(record.lock);
    const auto& slots = record.partitions.at(partitionIndex).slots;
    return slot < slots.size() && (found = slots[slot].get()) != nullptr;
  };
  if (!eventually(look)) throw std::runtime_error("the slot stayed empty");
  return *found;
}

void Balanced::closeDestination(tx::VyrLBDestination& destination) {
  const kx::twb::ApiHold api = kx::twb::vyr_tx_api_lock();
  const std::lock_guard hold(record.lock);
  tx::setState(destination, tx::DestinationState::closing);
  tx::close_tx_topic(*destination.stream, 0);
}

// Only a successful submit uses up a number, so the next try after a refusal has the same one and
// the sequence has no gap. One thread may wait in here while another tries, as long as only one of
// them succeeds.
int Balanced::trySubmit(const Change<vyrTxMessage>& change, std::size_t size) {
  const std::uint64_t number = submitted + 1;
  // Without a given size the length follows from the number: 2 gives 8 + 74 = 82 bytes, and 7
  // gives 3000 + 7 = 3007.
  const Bytes data = numberedMessage(number, size > 0           ? size
                                             : number % 50 == 7 ? 3000 + number % 4000
                                                                : 8 + number * 37 % 300);
  const vyrMessageProperty property = selecting::wide("number", static_cast<std::int64_t>(number));
  std::uint64_t told = 0;
  auto message = initialised<vyrTxMessage>(VYR_STRUCT_TX_MESSAGE);
  message.data = data.data();
  message.data_length = static_cast<std::int32_t>(data.size());
  message.properties = &property;
  message.property_count = 1;
  message.msg_sqn = &told;
  if (change) change(message);
  int error = 0;
  if (vyrTxSubmitMessage(&handle, &message, &error) != VYR_SUCCESS) return error;
  EXPECT_EQ(told, number);
  ++submitted;
  return 0;
}

void Balanced::submitUpTo(std::uint64_t last, const Change<vyrTxMessage>& change) {
  while (submitted < last)
    if (const int error = trySubmit(change))
      throw std::runtime_error("a submit failed with " + to_string(error));
}

Numbers Balanced::history() const {
  Numbers numbers;
  const std::lock_guard hold(record.history.lock);
  for (std::size_t i = 0; i < record.history.messages.size(); ++i)
    numbers.push_back(record.history.messages[i]->number);
  return numbers;
}

testing::AssertionResult Balanced::settles() const {
  if (eventually([&] { return lastAck() == submitted && history().empty(); }))
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << "lastAck is " << lastAck() << " of " << submitted
                                     << ", and the history holds " << history().size();
}

}  // namespace balancing
