// A program that listens through the library. Nothing interrupts these listeners, so each is a process.
#include <barrier>
#include <chrono>
#include <memory>
#include <thread>

#include "tests/comms/links/link_conversation.h"
#include "tests/comms/links/over_links.h"
#include "tests/programs_directory.h"
#include "tests/twb/harness/process.h"

namespace {

// Runs the echo program for one transport, chosen by its number, for as long as the object lives.
class ListenerProcess : public harness::Process {
 public:
  explicit ListenerProcess(const LinkTransport& transport)
      : Process({KX_BUILD_DIRECTORY "/echo_listener", std::to_string(transport.type)}) {}
};

class LinkListeners : public OverEachLink {
 protected:
  // As soon as somebody listens.
  static std::unique_ptr<LinkConversation> call() {
    // The listener process needs time to start, so 6000 tries with 10 ms between them allow at
    // least a minute. Each try has a conversation of its own and inherits nothing from a failed
    // one.
    for (int tries = 0; tries < 6000; ++tries) {
      auto caller = std::make_unique<LinkConversation>(GetParam().type);
      if (caller->initiate(GetParam().partner) == 0) return caller;
      kx::sleepMilliseconds(10);
    }
    throw std::runtime_error("nobody listens");
  }
  // A failed ASSERT leaves just this function, and the calling test goes on.
  static void expectEcho(LinkConversation& caller, const std::string& segment) {
    ASSERT_EQ(caller.send(segment), 0) << caller.errorText();
    ASSERT_EQ(caller.receive(), 0) << caller.errorText();
    // Comparing inside EXPECT_TRUE prints the size on a failure instead of thousands of bytes.
    EXPECT_TRUE(caller.received == segment) << segment.size();
  }
};

TEST_P(LinkListeners, ServeThreeCallersAtOnceAndNameThem) {
  ListenerProcess listener(GetParam());
  // Each caller keeps its conversation open here until all three have had an echo. A listener that
  // served one after the other would never let them pass.
  std::barrier allThere(3);
  // Declared after the barrier and the listener, so the threads are joined before either is
  // destroyed.
  std::vector<std::jthread> callers;
  for (const char filling : {'a', 'b', 'c'})
    callers.emplace_back([&allThere, filling] {
      const auto caller = call();
      expectEcho(*caller, segmentOf(28, filling));
      allThere.arrive_and_wait();
      for (const std::size_t length : {29U, 533U, 534U, 4094U, 4095U, caller->block->MaxSize})
        expectEcho(*caller, segmentOf(length, filling));
    });
  const std::map<kx::TransportKind, std::string> names{{kx::transportNetbios, "CLIENT"},
                                                       {kx::transportSpx, "00000001.000000000001"},
                                                       {kx::transportLu62, "LOCAL.LU"}};
  // The three callers share one name, so the order in which they were accepted does not matter.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(listener.readLine(), names.at(GetParam().type));
}

TEST_P(LinkListeners, KeepTheirNameForAsLongAsTheyLive) {
  std::optional<ListenerProcess> listener(GetParam());
  const auto caller = call();
  // While the first listener lives, a second one prints this error code instead of a caller's
  // name, and the open conversation goes on undisturbed.
  EXPECT_EQ(ListenerProcess(GetParam()).readLine(), "20009255");
  expectEcho(*caller, segmentOf(100));

  listener.emplace(GetParam());  // kills the first
  // The open conversation ended with its process; a new call reaches the successor.
  EXPECT_NE(caller->receive(), 0);
  expectEcho(*call(), segmentOf(100));
}

TEST_P(LinkListeners, PauseBeforeEachResponderWhenAsked) {
  // The child inherits the variable when it starts. It is removed at once so that later children
  // do not pause.
  setenv("KXSCHLDELAY", "1", 1);
  const ListenerProcess listener(GetParam());
  unsetenv("KXSCHLDELAY");
  // This first echo keeps the start of the process out of the measured time.
  expectEcho(*call(), segmentOf(28));  // from now on it does not start up any more
  const auto begin = std::chrono::steady_clock::now();
  expectEcho(*call(), segmentOf(28));
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}

TEST_P(LinkListeners, StartTheListenerProgramWithTheirAddress) {
  const TemporaryDirectory programs;
  programsDirectory = programs.path();
  LinkConversation starter(GetParam().type);
  kx::setField(starter.config.QMgrName, "QM1");
  const auto start = [&] {
    return starter.block->Transport.StartListener(&starter.work, starter.block, &starter.config);
  };
  // The directory is still empty, so there is no program to start.
  EXPECT_EQ(start(), kx::listenerNotStarted);
  EXPECT_EQ(starter.errorText(), std::string("20009217 0 0 [][") + GetParam().name + "][]");

  // The script writes its arguments, each followed by a bar, and renames the file when it is
  // complete. The wait below therefore never sees half a file.
  const auto program =
      programs.write("runkxlsr", "#!/bin/sh\ncd ${0%/*}\nprintf '%s|' \"$@\" >part\nmv part started\n");
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  ASSERT_EQ(start(), 0);
  while (!std::filesystem::exists(programs.file("started"))) kx::sleepMilliseconds(1);
  // Names arrive at the full width of their fields: 6 + 14 = 20 characters for CLIENT, 3 + 61 = 64
  // for the TP name and 3 + 45 = 48 for the queue manager.
  const std::map<kx::TransportKind, std::string> options{
      {kx::transportNetbios, "NETBIOS|-l|CLIENT" + std::string(14, ' ')},
      {kx::transportSpx, "SPX|-x|5e86"},
      {kx::transportLu62, "LU62|-n|QM1" + std::string(61, ' ')}};
  EXPECT_EQ(programs.read("started"),
            "-m|QM1" + std::string(45, ' ') + "|-t|" + options.at(GetParam().type) + "|");
}

INSTANTIATE_TEST_SUITE_P(Transports, LinkListeners, testing::Values(netbios, spx, lu62));

}  // namespace
