// The life of a late join's context.
#include <limits>

#include "lib/twb/src/cluster/latejoin/context.h"
#include "lib/twb/src/cluster/latejoin/known_streams.h"
#include "lib/twb/src/cluster/latejoin/live_reception.h"
#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/cluster/latejoin/retrieval.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

constexpr std::int32_t shortestStopMilli = 1000;

// Logs every fault, not only the first.
bool check_mslj_parameters(Logger logger, const vyrRxTopicParameters& parameters) {
  // True marks a fault. twb_mslj_create makes a span from the last two and reads its first
  // position, so it needs both to hold.
  const std::pair<bool, LogMessage> checks[] = {
      {parameters.accept_stream != nullptr, acceptStreamNotSupported},
      {parameters.on_data != nullptr, onDataNotSupported},
      {parameters.mslj_pos_size < 1, noPositions},
      {parameters.ms_latejoin_position == nullptr, positionsAreNull}};
  bool valid = true;
  for (const auto& [fails, complaint] : checks) {
    if (fails) vyr_log(logger, complaint, textOf(parameters.topic_name));
    valid &= !fails;
  }
  return valid;
}

// From now on, 0 and 250 both give 1,000 milliseconds, 5,000 stays and -1 gives 0. The largest
// value is caught first, or it would be a limit of some 25 days.
Deadline deadlineOfStop(std::int32_t timeoutMilli) {
  if (timeoutMilli == std::numeric_limits<std::int32_t>::max()) return Deadline::max();
  return deadlineIn(timeoutMilli < 0 ? 0 : std::max(timeoutMilli, shortestStopMilli));
}

}  // namespace

twbLateJoin::~twbLateJoin() {
  // The retrieve thread works on a plain reference to this context, so the members must not go
  // before it has ended. Hence no time limit.
  twb_mslj_stop(*this, std::numeric_limits<std::int32_t>::max());
}

std::shared_ptr<twbLateJoin> makeContext(VyrRxInstance& instance, vyrRxTopic& topic,
                                         vyrRxTopicParameters& parameters, bool queued,
                                         std::shared_ptr<StoreAccess> store,
                                         std::span<const vyrStorePosition> positions) {
  const auto context = std::make_shared<twbLateJoin>(instance, topic);
  context->logger = instance.logger;
  context->topicName = textOf(parameters.topic_name);
  context->store = std::move(store);
  context->positions.assign(positions.begin(), positions.end());
  // Changes only the context's copy. An earlier end could stop the retrieval before it reaches the
  // live packets.
  for (vyrStorePosition& position : context->positions)
    position.endtime = std::numeric_limits<std::int64_t>::max();
  context->queued = queued;
  context->failover = parameters.reliability_level >= VYR_RELIABLE_FAILOVER;
  // On a failover topic live packets are barred at first: until this is set, mslj_on_packet holds
  // and delivers none, and mslj_on_event delivers nothing.
  context->liveAllowed = !context->failover;
  // Reads failover and the positions, so both must be set by now.
  expectStreams(*context);

  // The callbacks are swapped last, when the context is complete, because they lead the receiver
  // into it. They carry a bare pointer that keeps nothing alive, so the context must outlive their
  // last call.
  context->application = MessageCallbacks::takeOver(parameters, mslj_on_packet, context.get());
  // Also for an application that wants no events: packets that are held across a loss must be let go.
  context->events = {std::exchange(parameters.on_event, mslj_on_event),
                     std::exchange(parameters.event_user, context.get())};
  return context;
}

std::shared_ptr<twbLateJoin> twb_mslj_create(VyrRxInstance& instance, vyrRxTopic& topic,
                                             vyrRxTopicParameters& parameters, bool queued, int* error) {
  if (!check_mslj_parameters(instance.logger, parameters)) {
    setError(error, VYR_ERR_BAD_PARAMETER);
    return nullptr;
  }
  const std::span positions(parameters.ms_latejoin_position,
                            static_cast<std::size_t>(parameters.mslj_pos_size));
  vyr_log(instance.logger, creating, textOf(parameters.topic_name), positions.size(),
          positions.front().start_position, positions.front().starttime);
  // Without a store makeContext is not reached, and it is what swaps the callbacks.
  std::shared_ptr<StoreAccess> store = openStore(instance, parameters, error);
  return store ? makeContext(instance, topic, parameters, queued, std::move(store), positions) : nullptr;
}

bool twb_mslj_start(twbLateJoin& context) {
  // A stop is final: no thread is started after it.
  if (context.stopped) return false;
  const int result = cumCreateThread(context.thread, context.instance.threadAttributes, "retrieveThread",
                                     [&context] { retrieveThread(context); });
  if (result != 0) vyr_log(context.logger, threadNotStarted, result);
  return result == 0;
}

void twb_mslj_proceed(twbLateJoin& context) {
  // Set before the notify, or a woken waiter could still read false and go on waiting.
  context.mayProceed = true;
  context.mayProceed.notify_all();
}

bool twb_mslj_stop(twbLateJoin& context, std::int32_t timeoutMilli) {
  // Set before the thread is let go, so that one still waiting to proceed wakes with the stop
  // already set. A repeated call sets the same flags and waits anew.
  context.stopped = true;
  twb_mslj_proceed(context);
  return vyr_detach_thread(context.logger, context.thread, deadlineOfStop(timeoutMilli));
}

}  // namespace kx::twb::rx
