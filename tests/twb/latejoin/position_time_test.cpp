// The times of a durable subscription's positions, on a clock that is moved by hand.
#include "lib/twb/src/cluster/latejoin/position_time.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <deque>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <utility>
#include <vector>

#include "tests/twb/joint/ends.h"

namespace late_join {
namespace {

using kx::twb::rx::PositionTime;

// Plays random histories of transmitters against a durable subscriber that is closed and started
// again many times, and checks that the times PositionTime hands out lose and double nothing. A
// history fixes when a message is stored and when it arrives. One run of the subscriber replays
// the store and receives live on a simulated clock in nanoseconds, and writes its positions to a
// manager. The next run is a new object that learns its positions from that manager alone, so a
// wrong time shows as a missing or second delivery.
constexpr std::int64_t Second = 1'000'000'000, Minute = 60 * Second, Hour = 60 * Minute;

struct Message {
  std::uint64_t stream;
  std::uint64_t number;
  std::int64_t stored;   // when the store has it
  std::int64_t arrival;  // at a subscriber that listens
  bool isWanted;
  int deliveries = 0;
};

// Forty days, with a new transmitter every hour. Of some nothing is wanted.
struct History {
  explicit History(std::mt19937& random) {
    const auto below = [&](std::int64_t limit) { return static_cast<std::int64_t>(random() % limit); };
    std::int64_t start = Hour;
    for (std::uint64_t stream = 1; stream <= 1000; ++stream, start += below(2 * 3600) * Second) {
      const std::int64_t wanted = below(3), longestPause = 1 + below(1800);
      std::int64_t time = start, arrival = 0;
      for (std::uint64_t number = 1, last = 1 + below(30); number <= last; ++number) {
        // The added 1 keeps store times strictly rising within a transmitter even when both draws
        // are 0.
        time += below(longestPause) * Second + 1 + below(Second);
        // The maximum keeps a message from overtaking its predecessor; equal arrivals are
        // possible.
        arrival = std::max(arrival, time + below(Minute));
        // With wanted 0 the sum is at most 1, so nothing is wanted; with 1 about half is, and with
        // 2 everything.
        messages.push_back({stream, number, time, arrival, wanted + below(2) >= 2});
      }
    }
    std::ranges::sort(messages, {}, &Message::stored);
    // The pointers are taken after the sort, which moves the messages. From here on the vector
    // must not grow or be reordered.
    for (Message& message : messages) arrivals.push_back(&message);
    // Stable, so that equal arrivals of a transmitter stay in the order of their numbers.
    std::ranges::stable_sort(arrivals, {}, &Message::arrival);
  }

  std::vector<Message> messages;
  std::vector<Message*> arrivals;
};

// Tells only the newest positions.
class Manager {
 public:
  void change(const Message& message, std::int64_t time) {
    vyrStorePosition& position = positions_[message.stream];
    std::memcpy(position.stream_id, &message.stream, sizeof position.stream_id);
    position.starttime = time;
    position.sequence = static_cast<std::int64_t>(message.number);
    // A counter rather than a time: it ranks the positions by their latest change.
    position.endtime = ++changes_;
  }

  // At most the 100 most recently changed positions are told. With 1000 transmitters the others
  // look unknown to the next run, so the start time alone decides about their messages.
  std::vector<vyrStorePosition> tell() const {
    std::vector<vyrStorePosition> told;
    for (const auto& [stream, position] : positions_) told.push_back(position);
    std::ranges::sort(told, std::greater(), &vyrStorePosition::endtime);
    told.resize(std::min<std::size_t>(told.size(), 100));
    return told;
  }

 private:
  std::map<std::uint64_t, vyrStorePosition> positions_;
  std::int64_t changes_ = 0;
};

// What a late join does with the messages of one run, as far as positions are concerned.
class Subscriber {
 public:
  Subscriber(History& history, Manager& manager, std::mt19937& random, bool usesOnData, std::int64_t start)
      : history_(history), manager_(manager), random_(random), usesOnData_(usesOnData), now_(start) {
    // What arrived at or before the start was missed live and can come from the store only.
    nextArrival_ = std::ranges::upper_bound(history.arrivals, now_, {}, &Message::arrival);
    std::vector<vyrStorePosition> told = manager.tell();
    // Without positions from_ stays 0, so the whole store is asked for.
    if (told.empty()) return;
    times_.beginBehind(told, now_);
    // Read after beginBehind, which may change the start times in told.
    from_ = std::ranges::min(told, {}, &vyrStorePosition::starttime).starttime;
    for (const vyrStorePosition& position : told)
      told_[std::bit_cast<std::uint64_t>(position.stream_id)] = static_cast<std::uint64_t>(position.sequence);
  }

  // What is then in the queue or still to be replayed is dropped. Gives the time.
  std::int64_t until(std::int64_t end) {
    while (now_ < end) {
      pass(below(10) * Second);
      if (!queue_.empty() && now_ >= nextReturn_) returnPacket();
      if (isReplaying_) replayNext();
      takeArrivals();
      // With nothing to do, the clock jumps to the next arrival or to the end, whichever is first.
      // A step before may have gone beyond the end, which is why the time reached is returned.
      if (!isReplaying_ && queue_.empty()) pass(std::min(timeOfNextArrival(), end) - now_);
    }
    return now_;
  }

  std::size_t replayed = 0;

 private:
  // The number of the newest message handed on in this run is in last. Live messages that come
  // before the replay has caught up wait in held. Once the replay meets them isLive is set, and
  // stored copies are ignored from then on.
  struct Stream {
    std::uint64_t last = 0;
    bool isLive = false;
    bool hasDelivered = false;
    std::deque<Message*> held;
  };

  std::int64_t below(std::int64_t limit) { return static_cast<std::int64_t>(random_() % limit); }

  // ---- Live reception ----

  std::int64_t timeOfNextArrival() const {
    return nextArrival_ != history_.arrivals.end() ? (*nextArrival_)->arrival
                                                   : std::numeric_limits<std::int64_t>::max();
  }

  // Arrivals are collected here but not delivered, because time also passes inside a callback.
  void pass(std::int64_t time) {
    now_ += std::max<std::int64_t>(time, 0);
    for (; timeOfNextArrival() <= now_; ++nextArrival_) {
      Message& message = **nextArrival_;
      const bool wasSilent = below(30) == 0;
      if (heard_.insert(message.stream).second || wasSilent)
        times_.noteHeard(message.stream, message.arrival);
      arrivals_.push_back(&message);
    }
  }

  void takeArrivals() {
    while (!arrivals_.empty()) {
      Message* message = arrivals_.front();
      arrivals_.pop_front();
      Stream& stream = streams_[message->stream];
      if (!message->isWanted && times_.mayPassOver(message->stream))
        record(*message, times_.ofLiveMessage(now_));
      if (!message->isWanted || message->number <= stream.last) continue;
      if (stream.isLive || !isReplaying_)
        deliver(*message, false);
      else
        stream.held.push_back(message);
    }
  }

  // ---- The replay ----

  bool isAskedFor(const Message& message) const {
    const auto told = told_.find(message.stream);
    // A transmitter that was told goes on behind its number; another is judged by the earliest
    // start time told.
    return told != told_.end() ? message.number > told->second : message.stored >= from_;
  }

  Message* nextStored() {
    while (next_ < history_.messages.size() && !isAskedFor(history_.messages[next_])) ++next_;
    const bool isThere = next_ < history_.messages.size() && history_.messages[next_].stored <= now_;
    return isThere ? &history_.messages[next_] : nullptr;
  }

  void replayNext() {
    Message* message = nextStored();
    if (message == nullptr) {
      completeStored();
      // Nine times in ten the replay stays open, since the store may get more. The delivery just
      // completed may also have taken time in which a message was stored.
      if (below(10) > 0 || nextStored() != nullptr) return;
      times_.noteEndOfReplay();
      isReplaying_ = false;
      return;
    }
    ++next_;
    ++replayed;
    times_.noteReplay(message->stored);
    completeStored();
    // Tested after completeStored, which may just have made this very stream live.
    if (streams_[message->stream].isLive) return;
    times_.noteStored(message->stream, message->stored);
    assembled_ = message;
  }

  // Either the store has reached what is held, or the message is delivered.
  void completeStored() {
    Message* message = std::exchange(assembled_, nullptr);
    if (message == nullptr) return;
    Stream& stream = streams_[message->stream];
    std::erase_if(stream.held, [&](const Message* held) { return held->number <= stream.last; });
    // Held and stored entries point to the same object, so equal pointers mean that the replay has
    // reached the live messages. With 4 and 5 held, reaching stored 4 delivers both as live, and
    // stored 5 is skipped later.
    if (stream.held.empty() || stream.held.front() != message) return deliver(*message, true);
    for (Message* held : std::exchange(stream.held, {})) deliver(*held, false);
    stream.isLive = true;
  }

  // ---- Deliveries ----

  void deliver(Message& message, bool isStored) {
    Stream& stream = streams_[message.stream];
    stream.last = message.number;
    stream.hasDelivered |= message.isWanted;
    if (usesOnData_ && message.isWanted) {
      queue_.push_back(&message);
      times_.noteQueued(message.stream);
    }
    if (usesOnData_ && stream.hasDelivered) return;  // the return of its packets moves the position
    if (message.isWanted) {
      if (below(5) == 0) pass(below(300) * Second);  // in the callback
      ++message.deliveries;
    }
    record(message, isStored ? times_.ofStoredMessage(message.stored) : times_.ofLiveMessage(now_));
  }

  // A packet counts as delivered when it is returned. Those still queued at the end of a run must
  // come again in a later one.
  void returnPacket() {
    Message& message = *queue_.front();
    queue_.pop_front();
    if (below(20) == 0) nextReturn_ = now_ + below(900) * Second;
    ++message.deliveries;
    record(message, times_.ofLiveMessage(now_));
  }

  void record(const Message& message, std::int64_t time) {
    manager_.change(message, time);
    times_.notePosition(message.stream);
  }

  History& history_;
  Manager& manager_;
  std::mt19937& random_;
  const bool usesOnData_;
  std::int64_t now_;
  PositionTime times_;

  std::map<std::uint64_t, std::uint64_t> told_;
  std::int64_t from_ = 0;
  std::size_t next_ = 0;
  bool isReplaying_ = true;
  Message* assembled_ = nullptr;

  std::vector<Message*>::iterator nextArrival_;
  std::set<std::uint64_t> heard_;
  std::deque<Message*> arrivals_;
  std::map<std::uint64_t, Stream> streams_;
  std::deque<Message*> queue_;
  std::int64_t nextReturn_ = 0;
};

class PositionTimeBy : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(LateJoin, PositionTimeBy, testing::Bool(),
                         [](const auto& usesOnData) { return usesOnData.param ? "OnData" : "OnMessage"; });

TEST_P(PositionTimeBy, InARandomLifeEachWantedMessageComesOnce) {
  for (unsigned seed = 1; seed <= 5 * joint::Scale; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    History history(random);
    Manager manager;
    std::int64_t now = 0;
    const auto runUntil = [&](std::int64_t end) {
      Subscriber subscriber(history, manager, random, GetParam(), now);
      now = subscriber.until(end);
      return subscriber.replayed;
    };
    // Closes are worst while a new transmitter begins. Some lives have hundreds, others run for days.
    const unsigned transmittersInARun = random() % 2 ? 2 : 20;
    for (const Message& message : history.messages) {
      if (message.number > 1 || message.stored < now || random() % transmittersInARun > 0) continue;
      // The run ends 0 to 89 seconds after the first message of a transmitter, and the next begins
      // up to 11 hours later.
      runUntil(message.stored + random() % 90 * Second);
      now += random() % 12 * Hour;
    }
    // One run gets the rest, and in the next ones all is quiet.
    runUntil(std::max(now, history.arrivals.back()->arrival) + 48 * Hour);
    runUntil(now + Hour);
    // The positions now cover everything that is stored, so a further run has nothing to replay.
    EXPECT_EQ(runUntil(now + Hour), 0u);
    for (const Message& message : history.messages)
      ASSERT_EQ(message.deliveries, message.isWanted ? 1 : 0)
          << "message " << message.number << " of transmitter " << message.stream;
  }
}

TEST(PositionTime, WithoutATimeThatCountsTheRunBeginsNow) {
  vyrStorePosition told{};
  told.starttime = 3 * Hour;
  // The told time of 3 hours lies ahead of the clock, which is at 2 hours, so it does not count
  // and the start becomes 1 hour 59 minutes.
  PositionTime().beginBehind({&told, 1}, 2 * Hour);
  EXPECT_EQ(told.starttime, 2 * Hour - Minute);
}

}  // namespace
}  // namespace late_join
