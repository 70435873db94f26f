/*
 * Keeps ten connections of one process busy at once. Producer threads put numbered messages on IN,
 * callbacks on the movers' connections carry them to OUT, and one thread publishes a rising count
 * to a topic that the first mover's connection subscribes to. Each unit of work ends in
 * Client::conclude(), which lets a lost or doubtful unit pass, while require() ends the process
 * with status 1 on other failures. work() opens everything in the order the threads and callbacks
 * need and then answers lines, and run() compares threads and descriptors before and after it.
 */
#include "tests/together/busy_application.h"

#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <source_location>
#include <thread>

#include "tests/client/verbs/application.h"

namespace together {
namespace {

using namespace std::chrono_literals;

// The two failures that a unit of work may end with: undone for certain, or committed or not
// without anyone knowing. produce() finds out which from its marker.
constexpr Answer backedOut = failed(KXRC_UNIT_OF_WORK_BACKED_OUT);
constexpr Answer unknown = failed(KXRC_OUTCOME_UNKNOWN);
// The marker is put in addition to these, so a producer's marker goes 0, 2, 4 and so on.
constexpr std::int32_t messagesOfAUnit = 2;

// The default argument is evaluated where require() is called, so the report names the caller's
// line.
void require(bool holds, Answer answer = done, std::source_location place = std::source_location::current()) {
  if (holds) return;
  std::fprintf(stderr, "%s:%u does not hold; the answer is %d, %d\n", place.file_name(), place.line(),
               answer.compCode, answer.reason);
  // Ends the process from whichever thread or callback finds the failure, without exit handlers or
  // destructors. The report is out by then, as stderr is not buffered.
  _exit(1);
}

// Calls a verb, and gives what its last two arguments say.
template <typename Verb, typename... Arguments>
Answer issue(Verb verb, Arguments... arguments) {
  Answer answer;
  verb(arguments..., &answer.compCode, &answer.reason);
  return answer;
}

// Takes the place as an argument and hands it on, else each report would name the line below.
void requireDone(Answer answer, std::source_location place = std::source_location::current()) {
  require(answer == done, answer, place);
}

// Only points to the text, which must therefore outlive the verb that gets the structure.
KXCHARV textOf(const char* text) {
  return {const_cast<char*>(text), 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
}

// ---- Connections ----

struct Client {
  // Connections are made on the main thread, while producers and the publisher use theirs on
  // threads of their own, hence the option to share the handle.
  Client() {
    KXCNO options = KXCNO_DEFAULT;
    options.Options = KXCNO_RECONNECT | KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE;
    requireDone(issue(KXCONNX, "STANDIN", &options, &hconn));
    KXCMHO create = KXCMHO_DEFAULT;
    requireDone(issue(KXCRTMH, hconn, &create, &properties));
  }
  Client(const Client&) = delete;
  ~Client() {
    // A warning is accepted here, for instance when the connection is already broken; only a
    // failure ends the process.
    const Answer answer = issue(KXDISC, &hconn);
    require(answer.compCode != KXCC_FAILED, answer);
  }

  KXHOBJ open(KXOD descriptor, std::int32_t options) const {
    KXHOBJ hobj = KXHOBJ_NONE;
    requireDone(issue(KXOPEN, hconn, &descriptor, options, &hobj));
    return hobj;
  }

  // With the properties that its handle has.
  Answer put(KXHOBJ hobj, std::string_view data, std::int32_t options = KXPMO_SYNCPOINT) const {
    // The answer goes back unchecked, because a put within a unit of work may say that the unit is
    // backed out, and conclude() has to see that.
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(options);
    pmo.Version = 3;
    pmo.OriginalMsgHandle = properties;
    return issue(KXPUT, hconn, hobj, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data());
  }

  void setProperty(const char* name, std::int32_t value) const {
    KXSMPO options = KXSMPO_DEFAULT;
    KXCHARV text = textOf(name);
    KXPD descriptor = KXPD_DEFAULT;
    requireDone(issue(KXSETMP, hconn, properties, &options, &text, &descriptor, KXTYPE_INT32, 4, &value));
  }

  std::int32_t property(const char* name) const {
    KXIMPO options = KXIMPO_DEFAULT;
    KXCHARV text = textOf(name);
    KXPD descriptor = KXPD_DEFAULT;
    std::int32_t type = KXTYPE_INT32, value = 0, length = 0;
    requireDone(issue(KXINQMP, hconn, properties, &options, &text, &descriptor, &type, 4, &value, &length));
    return value;
  }

  // The callback area is this very object, so a Client must stay where it is for as long as
  // callbacks can run. Properties of an arriving message go into the handle that put() sends from,
  // which is how move() passes "number" on without setting it.
  void consume(KXHOBJ hobj, std::int32_t options, decltype(KXCBD::CallbackFunction) function) {
    KXCBD callback = KXCBD_DEFAULT;
    callback.CallbackArea = this;
    callback.CallbackFunction = function;
    KXMD md = KXMD_DEFAULT;
    KXGMO gmo = getOptions(options | KXGMO_PROPERTIES_IN_HANDLE);
    gmo.Version = KXGMO_LAST_VERSION;
    gmo.MsgHandle = properties;
    requireDone(issue(KXCB, hconn, KXOP_REGISTER, &callback, hobj, &md, &gmo));
  }

  // Ends the unit of work whose last verb has answered so.
  Answer conclude(Answer last) const {
    require(last == done || last == backedOut, last);
    // Gives backedOut although KXBACK itself answered done, so that the caller takes the unit as
    // undone.
    if (last == backedOut) return requireDone(issue(KXBACK, hconn)), backedOut;
    const Answer outcome = issue(KXCMIT, hconn);
    require(outcome == done || outcome == backedOut || outcome == unknown, outcome);
    return outcome;
  }

  KXHCONN hconn = KXHCONN_NONE;
  KXHMSG properties = KXHMSG_NONE;
  KXHOBJ input = KXHOBJ_NONE, output = KXHOBJ_NONE;
  // Atomic because threads and callbacks write it while work() reads it.
  std::atomic<std::int32_t> count = 0;  // messages committed, published or received
};

// ---- Through the queue manager ----

// The marker tells how many of its messages are committed, also after a commit without an answer.
void produce(const std::stop_token& stop, Client& client, int producer) {
  // The outcome is empty in the first round, when there is no unit to check and the marker may be
  // any number that an earlier process left.
  for (std::optional<Answer> outcome;; std::this_thread::sleep_for(5ms)) {
    KXMD md = KXMD_DEFAULT;
    // The marker is taken and replaced in one unit of work with the messages, so it changes only
    // if they are committed too.
    KXGMO gmo = getOptions(KXGMO_SYNCPOINT | KXGMO_WAIT | KXGMO_NO_PROPERTIES, 60000);
    // One byte more than the get may fill, so the text always ends with a zero for atoi.
    char marker[12] = {};
    std::int32_t length = 0;
    requireDone(issue(KXGET, client.hconn, client.input, &md, &gmo, 11, marker, &length));
    const std::int32_t committed = std::atoi(marker), last = committed + messagesOfAUnit;
    // With a count of 4, the marker must say 6 after done and 4 after backedOut; after unknown it
    // may say either.
    require(!outcome || (committed == client.count && outcome != done) ||
            (committed == client.count + messagesOfAUnit && outcome != backedOut));
    client.count = committed;
    // Puts the marker back. The count was brought up to date just before, so it is exact even if
    // the last commit had no answer.
    if (stop.stop_requested()) return requireDone(issue(KXBACK, client.hconn));

    Answer answer = done;
    for (std::int32_t number = committed; number < last && answer == done; ++number) {
      client.setProperty("number", number);
      // Number 27 gives 27 times "b", and 0 and 301 give no fill at all. The test builds the same
      // text to compare.
      const std::string fill(static_cast<std::size_t>(number % 301), static_cast<char>('a' + number % 26));
      answer =
          client.put(client.output, std::to_string(producer) + " " + std::to_string(number) + " " + fill);
    }
    if (answer == done) answer = client.put(client.input, std::to_string(last));
    outcome = client.conclude(answer);
  }
}

void move(KXHCONN hconn, KXMD*, KXGMO*, void* buffer, KXCBC* context) {
  const auto& client = *static_cast<const Client*>(context->CallbackArea);
  if (context->CallType == KXCBCT_MESSAGE_REMOVED) {
    // Skips the producer's single digit and the blank: "3 27 bbb" gives 27, which must equal the
    // property. This holds for up to ten producers.
    const std::string data(static_cast<const char*>(buffer), static_cast<std::size_t>(context->DataLength));
    require(std::stoi(data.substr(2)) == client.property("number"));
    client.conclude(client.put(client.output, data));
    return;
  }
  // A call without a message brings an answer instead. The unit it broke is ended first, and then
  // the callback is resumed.
  client.conclude({context->CompCode, context->Reason});
  KXCBD callback = KXCBD_DEFAULT;
  requireDone(issue(KXCB, hconn, KXOP_RESUME, &callback, client.input, nullptr, nullptr));
}

// ---- Over multicast ----

void publish(const std::stop_token& stop, Client& client) {
  for (; !stop.stop_requested(); std::this_thread::sleep_for(2ms)) {
    client.setProperty("odd", client.count % 2);
    requireDone(client.put(client.output, std::to_string(client.count), KXPMO_NO_SYNCPOINT));
    // Raised only after the put is done, so it is the number of publications made, and the next
    // one to publish.
    ++client.count;
  }
}

void takePublication(KXHCONN, KXMD*, KXGMO*, void* buffer, KXCBC* context) {
  if (context->CallType != KXCBCT_MESSAGE_REMOVED) return;
  auto& client = *static_cast<Client*>(context->CallbackArea);
  const std::string_view data(static_cast<const char*>(buffer),
                              static_cast<std::size_t>(context->DataLength));
  // The third publication to arrive finds a count of 2 and must be "4". One that is lost, doubled
  // or out of order ends the process.
  require(data == std::to_string(2 * client.count++));
}

void subscribeToEvenNumbers(Client& client) {
  KXSD descriptor = KXSD_DEFAULT;
  descriptor.Options = KXSO_CREATE | KXSO_MANAGED;
  descriptor.ObjectString = textOf(Topic);
  descriptor.SelectionString = textOf("odd = 0");
  KXHOBJ publications = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  requireDone(issue(KXSUB, client.hconn, &descriptor, &publications, &subscription));
  client.consume(publications, KXGMO_NO_SYNCPOINT, takePublication);
}

// ---- The process ----

int statusOfAChild(KXHCONN hconn) {
  const pid_t child = fork();
  // The child has only the thread that forked. It leaves through std::exit, so exit handlers run
  // in it as well.
  if (child == 0) std::exit(issue(KXCMIT, hconn) == failed(KXRC_NOT_ALLOWED_HERE) ? 0 : 1);
  int status = -1;
  waitpid(child, &status, 0);
  // This is the raw status of waitpid: 0 if the commit was refused as expected, 256 if the child
  // exited with 1.
  return status;
}

void work() {
  // Declared before the threads, so the threads are stopped and joined before any connection is
  // closed.
  Client movers[Movers], producers[Producers], publisher;
  Client& subscriber = movers[0];
  // Must come before the publisher starts, because takePublication() expects "0" first.
  subscribeToEvenNumbers(subscriber);
  for (Client& mover : movers) {
    mover.input = mover.open(queueNamed("IN"), KXOO_INPUT_SHARED);
    mover.output = mover.open(queueNamed("OUT"), KXOO_OUTPUT);
    mover.consume(mover.input, KXGMO_SYNCPOINT, move);
    KXCTLO options = KXCTLO_DEFAULT;
    requireDone(issue(KXCTL, mover.hconn, KXOP_START, &options));
  }
  KXOD topic = KXOD_DEFAULT;
  topic.Version = KXOD_LAST_VERSION;
  topic.ObjectType = KXOT_TOPIC;
  topic.ObjectString = textOf(Topic);
  publisher.output = publisher.open(topic, KXOO_OUTPUT);

  std::vector<std::jthread> threads;
  threads.emplace_back(publish, std::ref(publisher));
  for (int number = 0; number < Producers; ++number) {
    Client& producer = producers[number];
    producer.input =
        producer.open(queueNamed("MARKER." + std::to_string(number)), KXOO_INPUT_SHARED | KXOO_OUTPUT);
    producer.output = producer.open(queueNamed("IN"), KXOO_OUTPUT);
    threads.emplace_back(produce, std::ref(producer), number);
  }

  harness::say("working");
  while (const auto line = harness::hear()) {
    // Leaves without destroying the locals of this function, so no connection is closed and the
    // threads are still running.
    if (*line == "exit") std::exit(0);
    // Stops and joins the threads before the counts are read, which makes them final.
    if (*line == "finish") threads.clear();
    std::string counts;
    int produced = 0;
    for (const Client& producer : producers) {
      counts += std::to_string(producer.count) + " ";
      produced += producer.count;
    }
    if (*line == "finish") harness::say(counts);
    if (*line == "progress") harness::say(std::to_string(produced) + " " + std::to_string(subscriber.count));
    if (*line == "fork") harness::say(std::to_string(statusOfAChild(publisher.hconn)));
  }
  // Of 5 publications, 0 to 4, three are even; of 4, two are.
  require(harness::eventually([&] { return subscriber.count == (publisher.count + 1) / 2; }));
}

int run(const harness::Arguments& arguments) {
  std::thread([] {}).join();  // a sanitizer starts a thread of its own with the first one
  const int threads = harness::runningThreads(), descriptors = harness::openDescriptors();
  work();
  // Without an argument the reconnect thread may still be there; with one it has to be gone, and
  // two minutes are enough for its idle one.
  const int idleThreads = arguments.empty() ? 1 : 0;
  require(harness::eventually([&] { return harness::runningThreads() <= threads + idleThreads; }, 2min));
  require(harness::eventually([&] { return harness::openDescriptors() == descriptors; }));
  return 0;
}

}  // namespace

const harness::Role busyApplication("busy-application", run);

}  // namespace together
