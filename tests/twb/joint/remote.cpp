/*
 * Runs a receiver or a transmitter in a child process and steers it over lines of text. Each role
 * says "ready" once its ends exist, then answers one line for each line it hears, and ends when
 * there is nothing more to hear. The classes are the parent's side: their constructors wait for
 * "ready", and their methods write a request and read its answer, so the two sides must agree on
 * the order of the fields. Messages do not travel back over the pipe; both sides compute a digest,
 * and the parent compares the two.
 */
#include "tests/twb/joint/remote.h"

#include <sstream>

namespace joint {
namespace {

using std::to_string;

// The size before each message keeps the borders in the digest: "ab", "c" and "a", "bc" would
// otherwise hash alike.
std::size_t digestOf(const Series& series) {
  Bytes all;
  for (const Bytes& message : series) all += u32(message.size()) + message;
  return std::hash<Bytes>()(all);
}

const Role receiverRole("receiver", [](const Arguments& arguments) {
  const Road& road = roadNamed(arguments.at(0));
  // Over TCP only every sixteenth request goes out.
  Receiver receiver(nullptr, road, road.protocol == VYR_TCP ? Keys{} : SeldomAsksAgain,
                    [&](vyrRConfig& config) { config.SocketBufferSizeKBytes = std::stoi(arguments.at(1)); });
  const Inbox inbox(receiver);
  say("ready");
  while (const std::optional<std::string> expected = hear()) {
    inbox.waitUntilAccountedFor(std::stoul(*expected));
    const Series data = inbox.data();
    // RemoteReceiver::account reads these four in the same order. The truth value goes as 0 or 1,
    // which a stream reads back as a bool.
    say(to_string(data.size()) + " " + to_string(inbox.events.packetsLost()) + " " +
        to_string(areWholeAndInOrder(data)) + " " + to_string(digestOf(data)));
  }
  return 0;
});

const Role transmitterRole("transmitter", [](const Arguments& arguments) {
  Transmitter transmitter(nullptr, Multicast);
  Outlet outlet(transmitter, [&](vyrTxTopicParameters& topic) {
    topic.reliability = std::stoi(arguments.at(0));
    topic.heartbeat_timeout_milli = 2000;
  });
  say("ready");
  while (const std::optional<std::string> range = hear()) {
    int number = 0, end = 0;
    // The range is half open: "0 10" submits 0 to 9. An empty range submits nothing and is still
    // answered.
    std::istringstream(*range) >> number >> end;
    for (; number < end; ++number) outlet.submit(remoteMessage(number));
    say("submitted");
  }
  return 0;
});

// A missing line differs from the expected one too, so a child that ended early also throws.
void expectLine(Process& process, const std::string& line) {
  if (process.readLine() != line) throw std::runtime_error("a process did not say \"" + line + "\"");
}

}  // namespace

RemoteReceiver::RemoteReceiver(const Host& host, const Road& road, int socketBufferKBytes)
    : Process(host, receiverRole({road.name, to_string(socketBufferKBytes)})) {
  expectLine(*this, "ready");
}

RemoteReceiver::Account RemoteReceiver::account(std::size_t messages) {
  writeLine(to_string(messages));
  Account told;
  // value() throws when no answer came, so an account of zeros is not mistaken for one.
  std::istringstream(readLine(2 * Patience).value()) >> told.delivered >> told.lost >> told.wholeAndInOrder >>
      told.digest;
  return told;
}

testing::AssertionResult RemoteReceiver::gets(const Series& sent) {
  const Account told = account(sent.size());
  // The digest covers content, number and order at once, so wholeAndInOrder need not be asked.
  if (told.lost == 0 && told.digest == digestOf(sent)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << told.delivered << " of " << sent.size()
                                     << " messages came, not as they were sent; " << told.lost
                                     << " packets were lost";
}

RemoteTransmitter::RemoteTransmitter(const Host& host, int reliability)
    : Process(host, transmitterRole({to_string(reliability)})) {
  expectLine(*this, "ready");
}

void RemoteTransmitter::submit(int first, int end) {
  writeLine(to_string(first) + " " + to_string(end));
  expectLine(*this, "submitted");
}

// The size follows from the number alone, so both processes can build the same message: 99 is
// alone in its packet, 100 has 4000 bytes and 101 has 100.
Bytes remoteMessage(int number) {
  return numberedMessage(number, number < 100 ? AloneInAPacket : number % 10 == 0 ? 4000 : 100);
}

}  // namespace joint
