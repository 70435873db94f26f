// A topic that goes on where it stopped: the manager keeps its position, and a late join begins there.
#include "lib/twb/src/cluster/latejoin/durable_subscription.h"

#include <cstdlib>
#include <cstring>

#include "lib/twb/src/cluster/latejoin/context.h"
#include "lib/twb/src/cluster/latejoin/known_streams.h"
#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/date_time.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::rx {

// Keeps a topic's position with the manager, so that a later subscription can go on from there.
// twb_ds_create runs six steps over one Creation record, and the first that fails ends it. If
// positions result, a late join is made and begins at them; if not, ds_on_packet takes the place
// of the application's callback and the topic is live at once. Positions are recorded through
// dsCallback, which dates them by the store's clock, directly or, with on_data, when the packet's
// return is reported. Starting, proceeding and stopping concern the late join alone, and do
// nothing without one.
struct twbDurableSubscription {
  ~twbDurableSubscription() {
    // The late join records positions through a plain pointer to this object, so its reference is
    // dropped while the registration still exists.
    lateJoin.reset();
    // There is no registration if creation failed at the parameters or at the manager.
    if (registration) twb_cm_ds_del_topic(*registration);
  }

  // Constant once it is created.
  Logger logger = nullptr;
  std::shared_ptr<twbCMDSHandle> registration;
  std::shared_ptr<StoreAccess> store;
  std::int64_t clockOffset = 0;  // the store's time less steadyTime
  bool queued = false;
  bool failover = false;

  // With nothing to retrieve there is no late join, and the subscription calls the application itself.
  std::shared_ptr<twbLateJoin> lateJoin;
  // Filled only when there is no late join; otherwise makeContext deals with the callbacks.
  MessageCallbacks application;

  PositionTime positionTime;
};

namespace {

using namespace late_join_messages;
using Positions = std::vector<vyrStorePosition>;

// Both the mask for the three qualifier bits and the value used when none of them is set.
constexpr std::int32_t allQualifiers = 7;
constexpr int precisionOfFraction = 7;

// Times come from outside, and may be anything.
std::int64_t wrappingSum(std::int64_t a, std::int64_t b) {
  // Unsigned addition wraps where signed overflow would be undefined: the largest value plus 1
  // gives the smallest.
  return static_cast<std::int64_t>(static_cast<std::uint64_t>(a) + static_cast<std::uint64_t>(b));
}

// Nanoseconds that this host's clock is ahead of a steady one. Nobody corrects that, and it may gain some
// seconds a day. So it is slowed down: a position whose time is still to come would lose messages.
std::int64_t leadOfClock() {
  constexpr std::int64_t mostGain = 5000;  // one part in so many
  const std::int64_t steady = vyr_hires_ticks();
  const TimeOfDay now = vyr_gettimeofday();
  // The steady clock counts microseconds here, and the result is in nanoseconds. If both clocks
  // advance by 10,000,000, only 9,998,000 is subtracted, so the lead grows by 2 ms and steadyTime
  // falls behind by as much, about 17 seconds a day.
  return (now.seconds * 1'000'000 + now.microseconds - (steady - steady / mostGain)) * 1000;
}

// This host's time, less what its clock has leapt by when it was put right.
std::int64_t steadyTime(const StoreAccess& store) {
  constexpr std::int64_t leap = 1'000'000'000;
  for (;;) {
    // The lead is read before and after the clock, and a difference of a second or more repeats
    // the round. When the clock is put forward an hour between two calls, both the time and the
    // lead grow by an hour, and the difference shows no leap.
    const std::int64_t lead = leadOfClock(), now = store.calls->getCurrentTime();
    // Else it has leapt between the readings.
    if (std::abs(leadOfClock() - lead) < leap) return wrappingSum(now, -lead);
  }
}

std::int64_t timeOfStore(const twbDurableSubscription& subscription) {
  return wrappingSum(steadyTime(*subscription.store), subscription.clockOffset);
}

void ds_on_packet(vyrPacket* packet, void* user) {
  auto& subscription = *static_cast<twbDurableSubscription*>(user);
  if (packet->msg_count == 0) return;
  // Read before the handover, because a packet of an on_data topic is gone after it.
  const std::uint64_t stream = streamIdOf(packet->stream_info->stream_id), last = lastMessageOf(*packet);
  subscription.application.handOver(*packet);
  // The position follows the delivery: if the process ends in between, the packet comes again
  // instead of being lost.
  dsDelivered(subscription, stream, last);
}

// ---- The steps of creation. Each gives 0 or a VYR_ERR_ code ----

struct Creation {
  VyrRxInstance& instance;
  const vyrRxTopicParameters& parameters;
  twbDurableSubscription& subscription;
  std::string_view topicName;
  Positions positions{};
  bool positionsAreOwn = false;  // the application's
};

// Each unsupported callback is logged before the verdict, so a caller who has set both learns of
// both.
int check_ds_parameters(Creation& creation) {
  const vyrRxTopicParameters& parameters = creation.parameters;
  if (parameters.accept_stream != nullptr) vyr_log(creation.instance.logger, durableAcceptStreamNotSupported);
  if (parameters.on_data != nullptr) vyr_log(creation.instance.logger, durableOnDataNotSupported);
  const bool valid =
      parameters.durable != 0 && parameters.accept_stream == nullptr && parameters.on_data == nullptr;
  return valid ? VYR_SUCCESS : VYR_ERR_BAD_PARAMETER;
}

int registerWithManager(Creation& creation) {
  const vyrRxTopicParameters& parameters = creation.parameters;
  const std::int32_t qualifier = parameters.durable >> VYR_DURABLE_QUALIFIER_SHIFT & allQualifiers;
  creation.subscription.registration = twb_cm_ds_add_topic(
      *creation.instance.coordination, parameters.object_name, creation.topicName,
      qualifier != 0 ? qualifier : allQualifiers, parameters.position_update_interval_milli,
      parameters.position_update_interval_packets);
  return creation.subscription.registration ? VYR_SUCCESS : VYR_ERR_COORDINATION_CLIENT;
}

int fetchPositions(Creation& creation) {
  // Preset, so that a failure that leaves the code alone still ends the creation with an error.
  int code = VYR_ERR_COORDINATION_CLIENT;
  const int result = twb_cm_ds_get_position(*creation.subscription.registration, creation.positions, &code);
  return result == VYR_SUCCESS ? VYR_SUCCESS : code;
}

int fallBackOnOwnPositions(Creation& creation) {
  // What the manager has kept wins; the application's own positions count only when it has none.
  if (!creation.positions.empty()) return VYR_SUCCESS;
  const vyrRxTopicParameters& parameters = creation.parameters;
  const bool mayStartAnew = (parameters.durable & VYR_DURABLE_MAY_START_ANEW) != 0;
  vyr_log(creation.instance.logger, mayStartAnew ? noStoredPosition : positionRequired, creation.topicName,
          parameters.object_name);
  if (!mayStartAnew) return VYR_ERR_COORDINATION_CLIENT;
  if (parameters.mslj_pos_size > 0 && parameters.ms_latejoin_position == nullptr) {
    vyr_log(creation.instance.logger, positionsAreNull, creation.topicName);
    return VYR_ERR_BAD_PARAMETER;
  }
  creation.positionsAreOwn = true;
  // With a size of 0 the pointer may be null: the range is empty, and the topic starts live.
  creation.positions.assign(parameters.ms_latejoin_position,
                            parameters.ms_latejoin_position + parameters.mslj_pos_size);
  return VYR_SUCCESS;
}

void logPositions(const Creation& creation) {
  const Logger logger = creation.instance.logger;
  const char* objectName = creation.parameters.object_name;
  if (creation.positions.empty()) return vyr_log(logger, startsLive, creation.topicName, objectName);
  const VyrLogRecord record(logger, startPositions.level, startPositions.number);
  vyr_log_text(record, startPositions.text, creation.topicName, objectName);
  for (const vyrStorePosition& position : creation.positions)
    vyr_log_text(record, startPosition, position.starttime, Hex(streamIdOf(position.stream_id)),
                 position.sequence, position.start_position);
}

// The store is opened even without positions, since the next step needs its time. twb_ds_create
// frees the connection afterwards.
int connectToStore(Creation& creation) {
  logPositions(creation);
  int code = VYR_SUCCESS;
  creation.subscription.store = openStore(creation.instance, creation.parameters, &code);
  return code;
}

void logStoreTime(Logger logger, std::int64_t time) {
  if (!traceIsOn()) return;
  VyrDateTime local = datetime_now_local();
  datetime_set_time(local, time);
  vyr_log(logger, storeTime, datetime_format(local, precisionOfFraction, ZoneStyle::none, false), time);
}

void beginPositionTime(Creation& creation, std::int64_t now) {
  PositionTime& time = creation.subscription.positionTime;
  if (!creation.positionsAreOwn) return time.beginBehind(creation.positions, now);
  if (creation.positions.empty()) return time.beginAt(now);
  // One time has to serve all the positions, so it is the earliest: 300 and 200 give 200. The
  // minimum of an empty range is undefined, hence the check above.
  time.beginAt(std::ranges::min(creation.positions, {}, &vyrStorePosition::starttime).starttime);
}

// The store is taken to have read its clock halfway through the call.
int estimateClockOffset(Creation& creation) {
  const StoreAccess& store = *creation.subscription.store;
  const std::int64_t before = steadyTime(store);
  const std::int64_t ofStore = store.calls->getConnectionTime(store.connection);
  const std::int64_t after = steadyTime(store);
  // A time of 0 means that the call has failed.
  if (ofStore == 0) {
    const StoreError error = lastStoreError(store);
    vyr_log(store.logger, storeTimeUnknown, error.name, error.code, error.text);
    return VYR_ERR_MESSAGE_STORE;
  }
  // With 100 before, 140 after and 1000 from the store, the offset is 1000 - 100 - 20 = 880.
  // timeOfStore then gives 1000 for the steady time 120, the middle of the call.
  creation.subscription.clockOffset = wrappingSum(ofStore, -before - (after - before) / 2);
  beginPositionTime(creation, ofStore);
  logStoreTime(store.logger, ofStore);
  return VYR_SUCCESS;
}

}  // namespace

void dsCallback(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message,
                std::int64_t storeTime) {
  vyrStorePosition position{};
  position.start_position = subscription.failover ? VYR_STORE_POSITION_TOPIC : VYR_STORE_POSITION_STREAM;
  // For a failover topic the id stays zero, because its streams share their message numbers and
  // one position covers them all.
  if (!subscription.failover) std::memcpy(position.stream_id, &stream, sizeof position.stream_id);
  position.starttime = storeTime != 0 ? subscription.positionTime.ofStoredMessage(storeTime)
                                      : subscription.positionTime.ofLiveMessage(timeOfStore(subscription));
  position.sequence = static_cast<std::int64_t>(message);
  vyr_log(subscription.logger, positionRecorded, Hex(stream), message, position.starttime);
  twb_cm_ds_store_position(*subscription.registration, position);
  subscription.positionTime.notePosition(stream);
}

void dsDelivered(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message,
                 std::int64_t storeTime) {
  // The store time is dropped here. twb_ds_update_position records the position later without one,
  // so it is dated like that of a live message.
  if (subscription.queued) return subscription.positionTime.noteQueued(stream);
  dsCallback(subscription, stream, message, storeTime);
}

PositionTime& positionTimeOf(twbDurableSubscription& subscription) {
  return subscription.positionTime;
}

std::shared_ptr<twbDurableSubscription> twb_ds_create(VyrRxInstance& instance, vyrRxTopic& topic,
                                                      vyrRxTopicParameters& parameters, bool queued,
                                                      int* error) {
  const auto subscription = std::make_shared<twbDurableSubscription>();
  subscription->logger = instance.logger;
  subscription->queued = queued;
  subscription->failover = parameters.reliability_level >= VYR_RELIABLE_FAILOVER;

  Creation creation{instance, parameters, *subscription, textOf(parameters.topic_name)};
  // The order matters: fetching needs the registration, the fallback looks at what was fetched,
  // and the clock offset needs the open store. A failure lets go of the subscription, whose
  // destructor removes any registration.
  for (const auto step : {check_ds_parameters, registerWithManager, fetchPositions, fallBackOnOwnPositions,
                          connectToStore, estimateClockOffset}) {
    if (const int code = step(creation)) {
      setError(error, code);
      return nullptr;
    }
  }

  if (creation.positions.empty()) {
    // The parameters now hold a plain pointer to the subscription, which must outlive the last
    // call of ds_on_packet.
    subscription->application = MessageCallbacks::takeOver(parameters, ds_on_packet, subscription.get());
    // Only the connection goes. The StoreAccess stays, because timeOfStore goes on calling its
    // getCurrentTime for live messages.
    freeStoreConnection(*subscription->store);
    subscription->positionTime.noteEndOfReplay();
    return subscription;
  }
  subscription->lateJoin =
      makeContext(instance, topic, parameters, queued, subscription->store, creation.positions);
  // A plain pointer, since the subscription owns the late join and a shared one would keep both
  // alive for ever. It must be set before the start: without it, deliveries record no position.
  subscription->lateJoin->durable = subscription.get();
  return subscription;
}

bool twb_ds_start(twbDurableSubscription& subscription) {
  return !subscription.lateJoin || twb_mslj_start(*subscription.lateJoin);
}

void twb_ds_proceed(twbDurableSubscription& subscription) {
  if (subscription.lateJoin) twb_mslj_proceed(*subscription.lateJoin);
}

bool twb_ds_stop(twbDurableSubscription& subscription, std::int32_t timeoutMilli) {
  return !subscription.lateJoin || twb_mslj_stop(*subscription.lateJoin, timeoutMilli);
}

void twb_ds_update_position(twbDurableSubscription& subscription, std::uint64_t stream,
                            std::uint64_t message) {
  // Goes past dsDelivered, which for a queued subscription would only note the message again and
  // never move the position.
  dsCallback(subscription, stream, message);
}

void twb_ds_note_stream(twbDurableSubscription& subscription, std::uint64_t stream) {
  subscription.positionTime.noteHeard(stream, timeOfStore(subscription));
}

void twb_ds_note_unwanted(twbDurableSubscription& subscription, std::uint64_t stream, std::uint64_t message) {
  // Nobody was given this message, so the position moves over it only if positionTime allows that
  // for the stream; otherwise nothing is recorded.
  if (subscription.positionTime.mayPassOver(stream)) dsCallback(subscription, stream, message);
}

}  // namespace kx::twb::rx
