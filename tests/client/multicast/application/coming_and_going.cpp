// Threads that subscribe, get a publication, and leave in every way there is.
#include <future>

#include "application.h"

namespace application {
namespace {

// The last name is no way of leaving but the number of them, used as divisor below, so new ways go
// before it.
enum Leaving { subscriptionFirst, queueFirst, byDisconnect, byEndOfThread, waysOfLeaving };

Outcome getOne(KXHCONN hconn, KXHOBJ queue) {
  KXMD md = KXMD_DEFAULT;
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_NO_PROPERTIES;
  gmo.WaitInterval = Patience;
  // Holds 2,000 bytes, the most that numberedMessage makes when its size is 0.
  char room[2000];
  std::int32_t length = 0;
  Outcome outcome;
  KXGET(hconn, queue, &md, &gmo, sizeof room, room, &length, &outcome.compCode, &outcome.reason);
  return outcome;
}

// Each step runs only if the one before it was done, so the result is the first failure. With
// byEndOfThread nothing is closed or disconnected, and the handles are left to the end of the
// calling thread.
Outcome visit(const std::string& topic, Leaving leaving) {
  KXHCONN hconn = KXHCONN_NONE;
  Handles own;
  Outcome outcome = connect(&hconn, KXCNO_HANDLE_SHARE_NONE);
  if (outcome.isDone()) outcome = subscribe(hconn, topic, {}, &own);
  if (outcome.isDone()) outcome = getOne(hconn, own.object);
  if (leaving == subscriptionFirst || leaving == queueFirst) {
    if (outcome.isDone()) outcome = close(hconn, leaving == queueFirst ? &own.object : &own.subscription);
    if (outcome.isDone()) outcome = close(hconn, leaving == queueFirst ? &own.subscription : &own.object);
  }
  if (outcome.isDone() && leaving != byEndOfThread) KXDISC(&hconn, &outcome.compCode, &outcome.reason);
  return outcome;
}

// come-and-go TOPIC... threads=N rounds=N
const Command comeAndGoCommand("come-and-go", [](const Line& line) -> std::string {
  const auto rounds = [&line](long thread) -> std::string {
    for (long round = 0; round < line.setting("rounds"); ++round) {
      const std::string& topic = line[(thread + round) % line.words.size()];
      // Thread 1 in round 3 has the sum 4: with four ways that is way 0, and with three topics the
      // one at index 1.
      const auto leaving = static_cast<Leaving>((thread + round) % waysOfLeaving);
      // Every visit needs a thread of its own, since one way of leaving is that thread's end. get
      // waits for it, so the visits of one worker never overlap.
      const Outcome outcome = std::async(std::launch::async, visit, topic, leaving).get();
      if (!outcome.isDone())
        return topic + ", way " + std::to_string(leaving) + ": " + std::string(outcome) + "; ";
    }
    return "";
  };
  std::vector<std::future<std::string>> threads;
  for (long thread = 0; thread < line.setting("threads"); ++thread)
    threads.push_back(std::async(std::launch::async, rounds, thread));
  std::string troubles;
  for (auto& thread : threads) troubles += thread.get();
  return troubles.empty() ? "done" : troubles;
});

}  // namespace
}  // namespace application
