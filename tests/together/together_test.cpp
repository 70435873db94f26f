// What shows only where the subsystems meet: TLS, compression, exits, sharing, reconnection, callbacks,
// properties, multicast and global transactions, on one channel that a command has defined.
//
// KX_TEST_SECONDS makes the first test a long run, and KX_TEST_SEED repeats its blows.
#include <kxclient/kxi_commands.h>
#include <kxclient/kxi_xa.h>

#include <random>
#include <sstream>

#include "tests/client/exits/sealed_segments.h"
#include "tests/client/verbs/application.h"
#include "tests/comms/tls/partners.h"
#include "tests/together/busy_application.h"

namespace together {
namespace {

using namespace std::chrono_literals;
using harness::Clock;
using standin::Step;

// A text that is no number counts as 0.
int setting(const char* name, int otherwise) {
  const char* text = getenv(name);
  return text != nullptr ? atoi(text) : otherwise;
}

// The stream reads straight from the command's own memory, so the string is a copy that can be
// written to and that lives until both streams are closed.
int runCommand(std::string command) {
  CommandToolParms parameters{};
  parameters.InStream = fmemopen(command.data(), command.size(), "r");
  parameters.OutStream = fopen("/dev/null", "w");
  parameters.Flags = KXCMD_LOCAL;
  const int result = reqClientKXSC(&parameters);
  fclose(parameters.InStream);
  fclose(parameters.OutStream);
  return result;
}

long residentKilobytes(pid_t process) {
  const std::string status = readFile("/proc/" + std::to_string(process) + "/status");
  // Six is the length of "VmRSS:"; stol skips the blanks after it and stops at the unit.
  return std::stol(status.substr(status.find("VmRSS:") + 6));
}

struct Progress {
  int produced = 0, received = 0;
};

Progress progressOf(harness::Process& application) {
  application.writeLine("progress");
  Progress progress;
  // If the application has ended there is no line, and the empty text fails here as a malformed
  // one does.
  if (!(std::istringstream(application.readLine().value_or("")) >> progress.produced >> progress.received))
    throw std::runtime_error("the application does not answer");
  return progress;
}

bool getsOn(harness::Process& application) {
  const Progress before = progressOf(application);
  return eventually([&] {
    const Progress now = progressOf(application);
    // A producer counts a unit only when it reads its marker again, so units from before a blow
    // can add at most 2 for each of 4 producers. A rise of more than 20 needs new commits.
    return now.produced > before.produced + 20 && now.received > before.received;
  });
}

class Together : public testing::Test {
 protected:
  void SetUp() override {
    // "me" is the label that CertificateLabel in the settings below asks for. The client's
    // certificate and the server's come from the same root.
    repository_.trust(root_).add("me", pki::issue(pki::named("client"), &root_));
    for (const char* variable : {"ZVT_DATA_DIRECTORY", "KXCHLLIB"})
      setenv(variable, directory_.path().c_str(), 1);
    // The key reset count is low so that keys change during even a short test; the tests check
    // that they did.
    const std::string settings =
        "CHANNELS:\n  ReconDelay=(0)(10,7)\n  ACThreadSleepTimeout=100\n  ACThreadIdleTimeout=100\n"
        "SSL:\n  SSLKeyResetCount=32768\n  CertificateLabel=me\n  SSLKeyRepository=" +
        repository_.stem +
        "\nMessageBuffer:\n  MaximumSize=10000\nMulticast:\n  Interface=LOOPBACK\n"
        "  HistorySizePackets=1000\n";  // else the history grows to 200 MB
    setenv("KXCLNTCF", directory_.write("kxclient.ini", settings).c_str(), 1);
    const std::string exits = KX_BUILD_DIRECTORY "/sample_channel_exits.so";
    // SHARECNV(10) is exactly the number of connections the busy application makes, so all of them
    // fit on one socket. The address is the tunnel's and not the queue manager's, so that a blow
    // can hit either.
    ASSERT_EQ(runCommand("DEFINE CHANNEL(ALL) CHLTYPE(CLNTCONN) QMNAME(STANDIN) CONNAME('" +
                         connectionName(tunnel_.port()) +
                         "') SHARECNV(10) +\n"
                         "SSLCIPH(ECDHE_ECDSA_AES_128_GCM_SHA256) SSLPEER('CN=server') +\n"
                         "COMPHDR(SYSTEM) COMPMSG(ZLIBFAST) SENDEXIT('" +
                         exits + "(sealing)') RCVEXIT('" + exits + "(unsealing)')\n"),
              0);

    // Persistent by default, because messages and markers have to outlive the restarts in
    // strike().
    for (const char* name : {"IN", "OUT"})
      queueManager_.defineQueue(name, {.defaultPersistence = KXPER_PERSISTENT});
    for (int producer = 0; producer < Producers; ++producer) {
      const std::string markers = "MARKER." + std::to_string(producer);
      queueManager_.defineQueue(markers, {.defaultPersistence = KXPER_PERSISTENT});
      // produce() begins by getting its marker, so without this first one a producer would wait in
      // vain and end its process.
      queueManager_.put(markers, {"0"});
    }
    queueManager_.defineMulticast(Topic, {.group = "239.1.2.3", .port = 5000, .historyKilobytes = 1000});
  }

  // Uses expectations that do not return early, so the error log is still printed after a failed
  // one.
  void TearDown() override {
    EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager_.problems(), "");
    if (HasFailure()) std::fputs(directory_.read("errors/error.log").c_str(), stderr);
  }

  // Each draw is a statement of its own, so the same seed gives the same pauses and choices. An
  // even second draw restarts the tunnel; an odd one takes the queue manager away for up to 19 ms.
  void strike(std::mt19937& random) {
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 400));
    if (random() % 2 == 0) return tunnel_.restart();
    queueManager_.stop();
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 20));
    queueManager_.start();
  }

  // On a busy machine the callbacks may be thousands of messages behind the producers.
  void awaitEmpty(const std::string& queue) {
    // The time limit applies to each drop in depth and not to the whole queue, so a long backlog
    // is fine as long as it shrinks.
    while (const std::size_t left = queueManager_.depth(queue))
      ASSERT_TRUE(eventually([&] { return queueManager_.depth(queue) < left; })) << left << " messages stay";
  }

  void expectEachNumberOnce(const std::string& counts) {
    std::vector<std::vector<int>> arrivals;
    std::size_t total = 0;
    std::istringstream numbers(counts);
    // "4 2 " makes one list of four zeros and one of two: a tally for each number that a producer
    // has committed.
    for (std::size_t count; numbers >> count; total += count) arrivals.emplace_back(count);
    // Catches an empty or short answer, with which the checks below would have little to compare.
    ASSERT_EQ(arrivals.size(), std::size_t{Producers});
    awaitEmpty("IN");
    for (const standin::Message& message : queueManager_.messages("OUT")) {
      std::size_t producer = 0, number = 0;
      std::string fill;
      std::istringstream(message.data) >> producer >> number >> fill;
      ASSERT_EQ(fill, std::string(number % 301, static_cast<char>('a' + number % 26)));
      // at() throws for a number beyond the committed count, so a message of a unit that was not
      // committed fails the test as well.
      ++arrivals.at(producer).at(number);
    }
    // A tally of 0 is a lost message and 2 a doubled one; both make the number of ones too small.
    for (const std::vector<int>& times : arrivals) EXPECT_EQ(std::ranges::count(times, 1), std::ssize(times));
  }

  // The order of these members matters: the tunnel needs the queue manager's port and the root
  // certificate, and the directory is removed last.
  TemporaryDirectory directory_;
  // These functions are the counterparts of the sealing and unsealing exits that the channel
  // definition names.
  standin::QueueManager queueManager_{
      {.compression = 15, .exits = {.receive = unsealSegment, .send = sealSegment}}};
  pki::Certificate root_ = pki::issue(pki::authority("Root"), nullptr);
  Repository repository_;
  Tunnel tunnel_{queueManager_.port(),
                 {{pki::issue(pki::named("server"), &root_)}, Tunnel::requiringClientsOf(root_)}};
};

TEST_F(Together, EveryNumberIsCommittedOnceWhileQueueManagerAndTunnelRestart) {
  constexpr int leastBlows = 10;
  // Dropping one bit keeps the seed within a positive int, so the printed number can be given back
  // through KX_TEST_SEED.
  const auto seed =
      static_cast<unsigned>(setting("KX_TEST_SEED", static_cast<int>(std::random_device()() >> 1)));
  std::printf("seed %u\n", seed);
  const std::chrono::seconds length(setting("KX_TEST_SECONDS", 0));
  // The argument makes the application wait until its reconnect thread is gone too, which a long
  // run can afford.
  harness::Process application(length > 0s ? busyApplication({"patient"}) : busyApplication());
  ASSERT_EQ(application.readLine(), "working");
  EXPECT_EQ(queueManager_.counters().connections, 10);
  EXPECT_EQ(queueManager_.counters().sockets, 1);
  EXPECT_TRUE(eventually([&] { return queueManager_.requests(Step::keyResetDone) > 0; }));

  std::mt19937 random(seed);
  const auto start = Clock::now(), end = start + length;
  int blows = 0;
  // With a length of 0 this makes exactly ten blows; a longer run goes on until the time is up as
  // well.
  for (int minute = 1; blows < leastBlows || Clock::now() < end; ++blows) {
    strike(random);
    ASSERT_TRUE(getsOn(application)) << "after blow " << blows;
    // The minute only advances in the printf below, so the memory is reported about once a minute,
    // and growth shows in a long run.
    if (Clock::now() < start + std::chrono::minutes(minute)) continue;
    std::printf("minute %d: %ld KB resident\n", minute++, residentKilobytes(application.id()));
    std::fflush(stdout);
  }

  application.writeLine("finish");
  const std::string counts = application.readLine().value_or("");
  // The producers have stopped, but the movers are still emptying IN, so the application must stay
  // alive until this returns.
  expectEachNumberOnce(counts);
  const int received = progressOf(application).received;
  // Longer than the two minutes the application may spend waiting for its threads to end.
  EXPECT_EQ(application.wait(3min), 0);
  EXPECT_TRUE(queueManager_.messages("IN").empty());
  std::printf("%d blows, %d reconnections, %d key resets, %d publications, messages %s\n", blows,
              queueManager_.requests(Step::reconnected), queueManager_.requests(Step::keyResetDone), received,
              counts.c_str());
}

TEST_F(Together, AProcessMayForkAndExitInTheMiddleOfIt) {
  setenv("ASAN_OPTIONS", "detect_leaks=0", 1);  // a child has the memory of all threads, and only one of them
  // The second process goes on from the markers the first one left. It also has to exit properly
  // when the queue manager is gone.
  for (const bool isCutOff : {false, true}) {
    harness::Process application(busyApplication());
    ASSERT_EQ(application.readLine(), "working");
    for (int child = 0; child < 3; ++child) {
      application.writeLine("fork");
      ASSERT_EQ(application.readLine(), "0");
      ASSERT_TRUE(getsOn(application));
    }
    // The exit of a child must not disturb the parent's connection, which a reconnection would
    // reveal.
    EXPECT_EQ(queueManager_.requests(Step::reconnected), 0);

    if (isCutOff) queueManager_.stop();
    application.writeLine("exit");
    EXPECT_EQ(application.readLine(), std::nullopt);
    EXPECT_EQ(application.wait(), 0);
    ASSERT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
  }
}

TEST_F(Together, AGlobalTransactionCommits) {
  constexpr int rmid = 1;
  const xa_switch_t& client = *kxXaSwitch(0);
  char info[] = "qmname=STANDIN";
  // One byte for each part: "g" is the global identifier and "b" the branch.
  XID branch{.formatID = 1, .gtrid_length = 1, .bqual_length = 1, .data = "gb"};
  ASSERT_EQ(client.xa_open_entry(info, rmid, TMNOFLAGS), XA_OK);
  Application application(queueManager_);
  KXCONN("STANDIN", &application.hconn, &application.answer.compCode, &application.answer.reason);
  ASSERT_NE(application.answer.compCode, KXCC_FAILED);

  std::string order(200'000, '\0');  // of several segments and keys, also when compressed
  // Six random bits in each byte keep zlib from getting far below 150,000 bytes, which is still
  // more than four times the key reset count.
  std::ranges::generate(order,
                        [random = std::minstd_rand()]() mutable { return static_cast<char>(random() % 64); });
  ASSERT_EQ(client.xa_start_entry(&branch, rmid, TMNOFLAGS), XA_OK);
  EXPECT_EQ(application.put1("OUT", order, KXPMO_SYNCPOINT), done);
  ASSERT_EQ(client.xa_end_entry(&branch, rmid, TMSUCCESS), XA_OK);
  ASSERT_EQ(client.xa_prepare_entry(&branch, rmid, TMNOFLAGS), XA_OK);
  // A prepared branch is not visible yet; only the commit below may show the message.
  EXPECT_TRUE(queueManager_.messages("OUT").empty());
  ASSERT_EQ(client.xa_commit_entry(&branch, rmid, TMNOFLAGS), XA_OK);
  // Compared outside the macro, so that a failure does not print 200,000 bytes.
  EXPECT_TRUE(queueManager_.messages("OUT").at(0).data == order);
  EXPECT_GT(queueManager_.requests(Step::keyResetDone), 0);

  EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(client.xa_close_entry(info, rmid, TMNOFLAGS), XA_OK);
}

}  // namespace
}  // namespace together
