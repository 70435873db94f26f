/*
 * Runs one member of a two-member tier inside the test process, with its announcer and timer
 * threads but with a link that records calls instead of sending them. What the tier sends passes
 * through a table of operations into the recording link, which answers with the codes a test has
 * set. Incoming packets go from the processor queue, once a test starts the processor, through the
 * order information to an inbox, which keeps copies of what is delivered. Inboxes and outlets
 * register their topics with the host and refer to it in their destructors, so they have to be
 * destroyed before it.
 */
#include "tests/twb/tier/tier_host.h"

#include "lib/twb/src/cluster/tier/checkpoint.h"
#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/order_info.h"
#include "lib/twb/src/cluster/tier/receiver_topics.h"
#include "lib/twb/src/cluster/tier/statistics.h"
#include "lib/twb/src/cluster/tier/transmitter_topics.h"
#include "lib/twb/src/transmitter/instance.h"

namespace tiers {
namespace {

using kx::twb::copyText;

// Copies the bytes, so a recorded call stays valid after the sender has reused or freed its
// buffer.
Bytes bytesAt(const void* data, std::size_t length) {
  return {static_cast<const char*>(data), length};
}

// ---- The table, by slot ----

int note(void* link, LinkCall call) {
  return static_cast<RecordingLink*>(link)->note(std::move(call));
}

// The table takes plain function pointers, which can't carry a slot number as data. Each number
// therefore gets a function of its own.
template <int slot>
int plain(void* link) {
  return note(link, {slot});
}

template <int slot>
int withLevel(void* link, std::int32_t level) {
  return note(link, {.slot = slot, .number = level});
}

// The table is filled by position, so the number that an entry records has to equal its place;
// otherwise a call would be recorded, and answered, as another one. Slot 6 keeps its flags in the
// field that slots 10 and 11 use for the level.
constexpr LinkOperations recordingOperations{
    plain<0>,
    plain<1>,
    plain<2>,
    plain<3>,
    plain<4>,
    plain<5>,
    [](void* link, const void* message, std::int32_t length, std::int32_t flags) {
      return note(link, {6, bytesAt(message, length), "", flags});
    },
    [](void* link, const void* message, std::int32_t length) {
      return note(link, {7, bytesAt(message, length)});
    },
    [](void* link, const char* member, const void* message, std::int32_t length) {
      return note(link, {8, bytesAt(message, length), member});
    },
    plain<9>,
    withLevel<10>,
    withLevel<11>,
};

void asOneOfTwo(PaxtTier& tier, std::size_t ownIndex) {
  // resize() gives the status only to the members it adds. A member that was there before keeps
  // its own, hence the separate line for the first.
  tier.members.resize(2, {.status = MemberStatus::synchronised});
  tier.members[0].status = MemberStatus::synchronised;
  copyText(tier.members[0].description.member_name, "anna");
  copyText(tier.members[1].description.member_name, "bert");
  tier.ownIndex = ownIndex;
  // Index 0 is anna, who leads both the ordering and the synchronisation; index 1 makes this
  // member bert, who follows in both.
  tier.toLeaderStatus = tier.syncLeaderStatus = ownIndex == 0 ? LeaderStatus::leader : LeaderStatus::follower;
  tier.to_leader = tier.sync_leader = "anna";
  tier.activeMembers = tier.synchronisedMembers = 2;
  tier.role = Role::synchronised;
  tier.totalOrder = true;
  tier.leaderState = std::make_unique<LeaderState>();
  tier.link.view_num = 1;
}

void setBusy(OrderProcessor& processor, bool busy) {
  const std::lock_guard hold(processor.lock);
  processor.busy = busy;
}

}  // namespace

// ---- The coordinator link ----

std::ostream& operator<<(std::ostream& out, const LinkCall& call) {
  return out << "slot " << call.slot << " ["
             << kx::twb::to_hex_string(call.message.data(), call.message.size()) << "] " << call.member << " "
             << call.number;
}

// The tier gets this object's address, so the link must not move while the tier uses it.
CoordinatorLink RecordingLink::connected() {
  return {LinkState::connected, &recordingOperations, this};
}

// The code holds for each later call to the slot until it is set again; 0 lets the calls succeed
// once more.
void RecordingLink::fail(Slot slot, int code) {
  const std::lock_guard hold(mutex_);
  results_[slot] = code;
}

// Hands the calls over and starts an empty list, so an expectation sees only what happened since
// the last take().
LinkCalls RecordingLink::take() {
  const std::lock_guard hold(mutex_);
  return std::exchange(calls_, {});
}

// A call that is going to fail is recorded as well, so a send that is refused and then repeated
// shows up twice.
int RecordingLink::note(LinkCall call) {
  const std::lock_guard hold(mutex_);
  return results_[calls_.emplace_back(std::move(call)).slot];
}

// ---- The tier ----

void asLeader(PaxtTier& tier) {
  asOneOfTwo(tier, 0);
}

void asFollower(PaxtTier& tier) {
  asOneOfTwo(tier, 1);
}

// Drops the recording link again. This works because the host connects the link before it applies
// the kind.
void asSingleton(PaxtTier& tier) {
  tier.singleton = true;
  tier.link = {};
}

// The kind comes first and the test's own change after it, so the change can override what the
// kind has set. Both run before the threads start and need no lock. The tier enters tierInstances
// last, when it is complete.
TierHost::TierHost(const TierChange& kind, const TierChange& change, std::uint32_t index) {
  tier.index = index;
  tier.name = "tier" + std::to_string(index);
  tier.link = link.connected();
  kind(tier);
  if (change) change(tier);
  CALL(kx::twb::vyr_logger_create, tier.name, tier.logConfiguration, 0, nullptr, nullptr, false);

  // The announcer is marked as running from here, before its thread exists; only the timer has to
  // be waited for.
  kx::twb::ea_set_running(tier.announcer);
  announcer_ = std::jthread([this] { kx::twb::EventAnnouncer(tier.announcer); });
  timer_ = std::jthread([this] { kx::twb::TaskTimer(tier.timer); });
  EXPECT_TRUE(eventually([&] { return tier.timer.running.load(); }));
  tierInstances[index] = &tier;
}

// The threads watch the tier's own stop signals and not the jthread's, so each is asked to stop
// before the first join. A processor that was never started is not joinable and is passed over.
// The tier stays in tierInstances until the threads have ended, because they may still look it up.
TierHost::~TierHost() {
  beginStop();
  tier.timer.stop.request();
  kx::twb::ea_request_stop(tier.announcer);
  for (std::jthread* thread : {&processor_, &timer_, &announcer_})
    if (thread->joinable()) thread->join();
  tierInstances[tier.index] = nullptr;
  kx::twb::vyr_log_config_remove(tier.name, tier.logConfiguration);
}

vyrTierStatistics TierHost::statistics() {
  const kx::twb::ApiHold hold = paxt_mutex_lock();
  vyrTierStatistics report;
  CALL(vyrTierGetStatistics, &tier.index, &report);
  return report;
}

// Until this is called, packets stay in the queue, where queued() can count them. Call it at most
// once: assigning to a running jthread joins the old thread, which ends only after beginStop().
void TierHost::startProcessor() {
  const std::lock_guard hold(tier.processorQueue.lock);
  tier.processorQueue.running = true;
  processor_ = std::jthread([this] { runProcessor(); });
}

std::size_t TierHost::queued() {
  const std::lock_guard hold(tier.processorQueue.lock);
  return tier.processorQueue.items.size();
}

void TierHost::runProcessor() {
  ProcessorQueue& queue = tier.processorQueue;
  std::unique_lock hold(queue.lock);
  for (;;) {
    queue.filled.wait(hold, [&] { return tier.stopping() || !queue.items.empty(); });
    // Stopping is tested before the queue is read, so items that are still waiting are left there
    // undelivered.
    if (tier.stopping()) break;
    const ProcessorItem item = queue.items.pop();
    // The mark moves from the packet to the topic under one lock, so whoever holds that lock finds
    // the packet either queued or in the processor's hands, never neither.
    item.packet->flags &= ~packetIsQueued;
    item.topic->heldByProcessor = true;
    // Delivery runs the inbox's callback, which may wait at its gate. With the queue still locked,
    // nothing could be added or counted meanwhile.
    hold.unlock();
    process(*item.topic, *item.packet);
    hold.lock();
    item.topic->heldByProcessor = false;
  }
  queue.running = false;
}

void TierHost::process(PaxtReceiver& topic, vyrPacket& packet) {
  // Both numbers are copied now, because delivery gives the packet back and it must not be read
  // afterwards. The packet needs at least one message, or the index would be -1.
  const std::uint64_t first = packet.messages[0].msg_sqn,
                      last = packet.messages[packet.msg_count - 1].msg_sqn;
  // A packet whose order information is refused is dropped here and leaves the topic's numbers
  // untouched.
  if (paxtRxProcessOrderInfo(topic, packet) != VYR_SUCCESS) return dropPacket(packet);
  with([&] {
    // firstId is set once. With packets of messages 1 to 3 and 4 to 6, it stays 1 while lastId
    // goes from 3 to 6. lastProcessedId follows only after delivery, so the gap between the two is
    // what is still being delivered.
    if (!std::exchange(topic.hasFirstMessage, true)) topic.firstId = first;
    topic.lastId = last;
  });
  // Marks the time in which messages are with the application; a synchronisation step waits until
  // it is over.
  setBusy(tier.orderProcessor, true);
  deliverRange(topic, packet, {.returnsPacket = true});
  setBusy(tier.orderProcessor, false);
  with([&] { topic.lastProcessedId = last; });
}

void TierHost::acknowledge(std::uint32_t sequence) {
  AckRing& ring = tier.acks;
  const std::lock_guard hold(ring.lock);
  // Frees the entries before the sequence, oldest first. With tail 5, size 4 and sequence 8, the
  // entries 5, 6 and 7 go and one stays. The test on size stops the loop when the sequence lies
  // beyond the newest entry.
  for (; ring.size > 0 && ring.tail.before({sequence}); --ring.size) ++ring.tail;
  ring.returned.notify_all();
}

// The state changes under the queue's lock. Otherwise the processor could find it unchanged, miss
// the notification and then sleep for good.
void TierHost::beginStop() {
  const std::lock_guard hold(tier.processorQueue.lock);
  tier.state = TierState::stopping;
  tier.processorQueue.filled.notify_all();
}

// ---- Events ----

void TierEvents::note(const vyrEvent* event, void* events) {
  TierEvents& self = *static_cast<TierEvents*>(events);
  // These two types carry a text, a 64-bit number and then 32-bit numbers up to nparams. The
  // values are copied out, so they can be read after the event is gone.
  if (event->type == VYR_TIER_CHECKPOINT_FAILED || event->type == VYR_TIER_TOPIC_RESTARTED) {
    void** parameters = event->event_params;
    TierEvent noted{event->type,
                    event->topic_name,
                    static_cast<const char*>(parameters[0]),
                    {*static_cast<const std::uint64_t*>(parameters[1])}};
    for (int place = 2; place < event->nparams; ++place)
      noted.numbers.push_back(*static_cast<const std::uint32_t*>(parameters[place]));
    const std::lock_guard hold(self.mutex_);
    self.events_.push_back(noted);
  }
  // The receiving function casts its void pointer back to Events, so the pointer has to be
  // converted to that base before it loses its type.
  Events::note(event, static_cast<Events*>(&self));
}

std::vector<TierEvent> TierEvents::ofTheTier() const {
  const std::lock_guard hold(mutex_);
  return events_;
}

// ---- Topic receivers ----

TierInbox::TierInbox(TierHost& host, Receiver* receiver, const InboxOptions& options)
    : host_(host), streamsCarryOrder(options.streamsCarryOrder) {
  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  copyText(parameters.topic_name, options.name);
  parameters.reliability_level = VYR_RELIABLE_TIER;
  parameters.on_message = options.callback == Callback::onMessage ? onMessage : nullptr;
  parameters.on_packet = options.callback == Callback::onPacket ? onPacket : nullptr;
  parameters.on_data = options.callback == Callback::onData ? onData : nullptr;
  parameters.user = this;
  parameters.on_event = TierEvents::note;
  parameters.event_user = &events;
  if (options.change) options.change(parameters);

  topic.tierIndex = host.tier.index;
  topic.topicIndex = options.index;
  // Enters the topic in the tier's map as if the leaders had already given it this id. Without an
  // id the map is left alone.
  if (options.topicId != noTopicId)
    host.with([&] {
      host.tier.topicIds[options.topicId] = {options.topicId, static_cast<std::int32_t>(options.index), false,
                                             false, options.name};
    });
  // The check ties the topic to the tier and puts the tier's event handler into the parameters.
  // The state and the count are then set by hand, so the topic is active without a
  // synchronisation.
  ReceiverHandle handle{record_};
  if (paxtRxCheckTierTopicParams(handle, parameters, nullptr) != 0) throw std::runtime_error("refused");
  host.with([&] {
    topic.state = TopicState::active;
    ++host.tier.activeReceivers;
  });

  // Puts onEvent in front of the tier's handler, which is kept to be called from there. Without a
  // receiver no real topic is created, and events come through raise() alone.
  tiersHandler_ = {std::exchange(parameters.on_event, onEvent), std::exchange(parameters.event_user, this)};
  if (receiver != nullptr) CALL(vyrRxCreateTopic, &receiver->instance, &parameters, &topic.handle);
}

TierInbox::~TierInbox() {
  // A callback waiting at the gate would keep its topic busy, so the gate opens before anything is
  // closed. The tier's side is closed first, then the receiver's topic. Any result but VYR_BUSY
  // ends the waiting, errors included.
  gate.open();
  // As the leader's processor would have it by now.
  host_.with([&] { topic.lastProcessedId = UINT64_MAX, topic.state = TopicState::closed; });
  EXPECT_TRUE(eventually([&] { return paxtRxCloseTierTopic(topic, true, nullptr) != VYR_BUSY; }));
  vyrRxTopicHandle closing = topic.handle;
  EXPECT_TRUE(eventually([&] { return vyrRxCloseTopic(&closing, nullptr) != VYR_BUSY; }));
}

void TierInbox::raise(int type, std::uint64_t streamId) {
  vyrEvent event{};
  event.type = type;
  event.stream_id = streamId;
  // A new source has to bring a stream description as its second parameter, because onEvent writes
  // into it.
  if (type == VYR_NEW_SOURCE)
    kx::twb::deliverEventNow(event, {"", vyrStreamInfo{}}, {onEvent, this});
  else
    kx::twb::deliverEventNow(event, {""}, {onEvent, this});
}

int TierInbox::close() {
  return paxtRxCloseTierTopic(topic, false, nullptr);
}

// No real stream says that it carries order information. The block is the event's own copy.
void TierInbox::onEvent(const vyrEvent* event, void* inbox) {
  const TierInbox& self = *static_cast<TierInbox*>(inbox);
  if (event->type == VYR_NEW_SOURCE && self.streamsCarryOrder)
    static_cast<vyrStreamInfo*>(event->event_params[1])->options |= VYR_STREAM_ORDER_INFO;
  self.tiersHandler_.callback(event, self.tiersHandler_.user);
}

void TierInbox::onMessage(const vyrMessage* message, void* inbox) {
  TierInbox& self = *static_cast<TierInbox*>(inbox);
  // The gate comes before the lock, so the deliveries made so far can still be read while a
  // callback is held up.
  self.gate.pass();
  std::int32_t properties = 0;
  vyrRxGetMessageProperties(message, &properties, nullptr, 0, nullptr);
  const std::lock_guard hold(self.mutex_);
  self.deliveries_.push_back(
      {bytesAt(message->data, message->length), message->msg_sqn, message->ack_sqn, properties});
}

void TierInbox::onPacket(vyrPacket* packet, void* inbox) {
  for (const vyrMessage& message : std::span(packet->messages, packet->msg_count)) onMessage(&message, inbox);
}

void TierInbox::onData(void* inbox) {
  const vyrRxTopicHandle& handle = static_cast<TierInbox*>(inbox)->topic.handle;
  // Empties the topic in one call: it goes on until a take fails or yields no packet. Each packet
  // is returned after its messages have been copied.
  for (vyrPacket* packet; rx_topic_take_packet(&handle, &packet, 0, nullptr) == 0 && packet != nullptr;) {
    onPacket(packet, inbox);
    vyrRxReturnPacket(packet, nullptr);
  }
}

TopicState TierInbox::state() {
  return host_.with([&] { return topic.state; });
}

std::vector<TierDelivery> TierInbox::deliveries() const {
  const std::lock_guard hold(mutex_);
  return deliveries_;
}

std::vector<Bytes> TierInbox::data() const {
  std::vector<Bytes> all;
  for (const TierDelivery& delivery : deliveries()) all.push_back(delivery.data);
  return all;
}

std::vector<std::uint64_t> TierInbox::numbers() const {
  std::vector<std::uint64_t> all;
  for (const TierDelivery& delivery : deliveries()) all.push_back(delivery.number);
  return all;
}

// Waits for at least this many, so a surplus has to be caught by comparing the deliveries
// afterwards. The lock is taken anew for each look, which lets the callbacks add to the list in
// between.
bool TierInbox::waitFor(std::size_t messages) const {
  return eventually([&] {
    const std::lock_guard hold(mutex_);
    return deliveries_.size() >= messages;
  });
}

vyrTierTopicStatistics TierInbox::statistics() {
  return *paxtRxGetTierTopicStats(&topic);
}

// ---- Topic transmitters ----

TierOutlet::TierOutlet(TierHost& host, Transmitter* transmitter, const Change<vyrTxTopicParameters>& change,
                       std::uint32_t index)
    : host_(host) {
  topic.tierIndex = host.tier.index;
  topic.topicIndex = index;
  topic.checkpointBuffer = std::make_unique<CheckpointBuffer>();
  // Runs before the real topic is created, or on its own when there is no transmitter. The test's
  // change comes after the default reliability and can replace it. Of what the check alters in the
  // copy, only the reliability is carried over to the real topic.
  const auto check = [&](vyrTxTopicParameters& parameters) {
    parameters.reliability = VYR_RELIABLE_TIER;
    if (change) change(parameters);
    // The real topic lingers beyond this object, so its events stay with the transmitter's.
    vyrTxTopicParameters checked = parameters;
    checked.on_event = TierEvents::note;
    checked.event_user = &events;
    if (paxtTxCheckTierTopicParams(handle_, checked, nullptr) != 0) throw std::runtime_error("refused");
    reliability = parameters.reliability = checked.reliability;
  };
  if (transmitter != nullptr) {
    outlet_.emplace(*transmitter, check);
    host.with([&] { topic.handle = outlet_->handle; });
  } else {
    auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
    copyText(parameters.topic_name, TopicName);
    check(parameters);
  }
}

TierOutlet::~TierOutlet() {
  // Events still waiting in the announcer point to this object's list, so they have to be through
  // before it goes. The tier's side is then closed ahead of the real topic.
  EXPECT_TRUE(kx::twb::ea_wait_for_events(host_.tier.announcer, topic.onEvent, 60000));
  paxtTxCloseTierTopic(topic, true, nullptr);
  if (outlet_) outlet_->close();
}

Bytes TierOutlet::orderInfo() {
  const void* block = nullptr;
  std::int32_t length = 0;
  CALL(paxtTierWriteOrderInfo, &topic, &block, &length);
  return bytesAt(block, length);
}

// Needs an outlet with a transmitter. If the topic orders, the message is sent as two fragments,
// the order block and then the data; a fragment count of 0 leaves the data to go as it is. The
// arrays are locals, which is enough for the length of the call.
void TierOutlet::submit(const Bytes& data, const Change<vyrTxMessage>& change) {
  const Bytes block = handle_.orders ? orderInfo() : Bytes();
  const void* fragments[] = {block.data(), data.data()};
  const std::int32_t lengths[] = {static_cast<std::int32_t>(block.size()),
                                  static_cast<std::int32_t>(data.size())};
  std::uint64_t number = 0;
  outlet_->submit(data, [&](vyrTxMessage& message) {
    message.msg_sqn = &number;
    message.fragment_count = block.empty() ? 0 : 2;
    message.fragments = fragments;
    message.fragment_lengths = lengths;
    if (change) change(message);
  });
  // On the data alone: the members' blocks differ.
  if (number % kx::twb::tx::findInstance(outlet_->handle.instance)->messageCountPeriod == 0) {
    EXPECT_EQ(paxtTierCheckpointTest(&topic, nullptr, data.data(), lengths[1], number), 0);
  }
}

void TierOutlet::submit(const std::vector<Bytes>& messages) {
  for (const Bytes& message : messages) submit(message);
}

}  // namespace tiers
