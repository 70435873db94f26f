/*
 * Drives the TCP transport against a loopback partner and checks what each call returns, what
 * arrives and which error text stays pending. A test opens a conversation with connect(), or with
 * allocate() and initiate() where fields must be set in between, then lets the partner send, read,
 * end or reset. The fixture's send() and receive() go through the library and leave their outcome
 * in received, transferState and the conversation's pending error. Where a call would block, a
 * second thread plays the other side and is joined before its results are read.
 */
#include <algorithm>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/trace.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

class SegmentsOverTcp : public TcpConversation {
 protected:
  // A segment that fills more than both sockets hold.
  std::string hugeSegment() {
    // Needs an allocated conversation, so connect() comes first. The body is sized from this new
    // limit: with its header the segment is exactly MaxSize, 67108864 bytes, and still allowed.
    conversation->MaxSize = 64 * 1024 * 1024;
    std::string body(conversation->MaxSize - kx::tshLength, '\0');
    // A mark at each 997th byte, such as 229 at offset 997 (997 modulo 256), makes a lost or
    // shifted piece show in the comparison, which a body of zeros would hide.
    for (std::size_t i = 0; i < body.size(); i += 997) body[i] = static_cast<char>(i);
    return makeSegment(body);
  }
};

TEST_F(SegmentsOverTcp, ArriveWholeHoweverTheStreamIsCut) {
  connect();
  // The fixed seed repeats the same lengths in each run. The sender thread goes on with this
  // generator, without a lock, because the main thread no longer uses it by then.
  std::mt19937 random(7);
  std::vector<std::string> segments;
  std::string stream;
  for (int i = 0; i < 400; ++i) {
    // Segments 0, 7, 14 and so on are as long as MaxSize allows; the others carry 0 to 299 bytes,
    // so bodies without content can occur too.
    const std::size_t length = i % 7 == 0 ? conversation->MaxSize - kx::tshLength : random() % 300;
    const char* eyeCatcher = i % 3 == 0 ? "\xE3\xE2\xC8\x40" : "TSH ";
    segments.push_back(
        makeSegment(std::string(length, static_cast<char>(i)), kx::segmentMessage, eyeCatcher));
    stream += segments.back();
  }
  // Sends beside the receiving loop: on one thread a full socket could block the send before
  // anything is read.
  std::thread sender([&] {
    std::string_view rest = stream;
    while (!rest.empty()) {
      // Pieces of 1 to 50000 bytes ignore the segment borders, so one may end inside a header or
      // hold many short segments.
      const auto piece = std::min<std::size_t>(rest.size(), 1 + random() % 50000);
      if (!partner.send(rest.substr(0, piece))) break;
      rest.remove_prefix(piece);
    }
  });
  for (const auto& segment : segments) {
    EXPECT_EQ(0, receive()) << errorText();
    // Compared as a truth value, so a failure does not print segments of full length.
    ASSERT_TRUE(segment == received);
  }
  sender.join();
}

TEST_F(SegmentsOverTcp, AFullSocketTakesTheRestWhenThePartnerReads) {
  connect();
  const auto segment = hugeSegment();
  std::string arrived;
  // Has to run during the send, which cannot finish until somebody takes what the sockets do not
  // hold.
  std::thread reader([&] { arrived = partner.receive(segment.size()); });
  EXPECT_EQ(0, send(segment)) << errorText();
  reader.join();
  EXPECT_TRUE(arrived == segment);
  EXPECT_EQ(segment.size(), conversation->BytesSent);
}

TEST_F(SegmentsOverTcp, APartnerThatIsGoneEndsTheConversation) {
  connect();
  partner.send(makeSegment("last"));
  partner.end();
  // What was sent before the end is still delivered; the end shows only at the next receive.
  EXPECT_EQ(0, receive());
  EXPECT_EQ(kx::connectionClosed, receive());
  EXPECT_EQ("20009209 0 0 [" + listener.address() + "][TCP/IP][TO.PARTNER]", errorText());
  // The first failure marks the conversation as broken, and later calls in either direction answer
  // with that instead of the first reason.
  EXPECT_EQ(kx::conversationBroken, receive());
  EXPECT_EQ(kx::conversationBroken, send(makeSegment("late")));

  connect();
  partner.send(makeSegment("last"));
  // Received before the reset, since a reset may discard data that is still unread.
  EXPECT_EQ(0, receive());
  partner.reset();
  EXPECT_EQ(kx::receiveFailed, receive());
  EXPECT_EQ("20009208 10054 10054 [" + listener.address() + "][TCP/IP][ recv()]", errorText());
  // With the mark left on, the send would stop at conversationBroken as above and never meet the
  // reset socket.
  kx::clearOption(conversation, kx::convBroken);
  EXPECT_EQ(kx::sendFailed, send(makeSegment("late")));
  EXPECT_EQ(1U, transferState);
}

TEST_F(SegmentsOverTcp, ForeignDataEndsTheConversation) {
  connect();
  partner.send("GET / HTTP/1.1\r\n\r\n");
  // "GET " stands where a segment has its eye catcher, so the data is refused at once instead of
  // being awaited as a longer segment.
  EXPECT_EQ(kx::badDataReceived, receive());
  EXPECT_EQ("20009207 0 0 [" + listener.address() + "][TCP/IP][TO.PARTNER]", errorText());
}

// What a channel in plain meets at a port that speaks TLS.
TEST_F(SegmentsOverTcp, APartnerThatExpectsTlsIsToldFromOthers) {
  using namespace std::string_literals;
  // An end or a reset before any data only hints at TLS, while a TLS record as the answer settles
  // it; hence two wordings. After a first segment, as in the tests above, neither is added.
  const std::string mayExpect = ". The partner may expect TLS, but the channel names no CipherSpec]";
  const std::string expects = ". The partner expects TLS, but the channel names no CipherSpec]";
  // The s suffix keeps the zero octets; as plain literals both strings would end after three
  // bytes.
  const std::string alert = "\x15\x03\x01\0\x02\x02\x46"s, handshake = "\x16\x03\x03\0\x04\0\0\0\0"s;
  const struct {
    std::function<void()> answer;
    std::string error, advice;
  } cases[] = {{[&] { partner.reset(); }, "20009208 10054 10054 ", "[ recv()" + mayExpect},
               {[&] { partner.end(); }, "20009209 0 0 ", "[TO.PARTNER" + mayExpect},
               {[&] { partner.send(alert); }, "20009207 0 0 ", "[TO.PARTNER" + expects},
               {[&] { partner.send(handshake); }, "20009207 0 0 ", "[TO.PARTNER" + expects}};
  for (const auto& [answer, error, advice] : cases) {
    connect();
    answer();
    EXPECT_NE(0, receive());
    EXPECT_EQ(error + "[" + listener.address() + "][TCP/IP]" + advice, errorText());
  }
}

TEST_F(SegmentsOverTcp, ThePeekCheckLooksBehindASegment) {
  connect();
  // Set after connect(), which allocates a new conversation and would lose the flag.
  conversation->Tcp.OptionFlags |= kx::tcpPeekCheck;
  partner.send(makeSegment("first") + makeSegment("second"));
  EXPECT_EQ(0, receive());
  EXPECT_EQ(0, receive());
  // The third segment is whole, yet its own receive fails, because "rest" behind it does not begin
  // like a segment. Behind "first" stood a proper one, so that passed.
  partner.send(makeSegment("third") + "rest");
  EXPECT_EQ(kx::badDataReceived, receive());
}

TEST_F(SegmentsOverTcp, AWaitEndsWithTheTimeOut) {
  const std::string waited =
      "20009259 0 0 [" + listener.address() + "][TCP/IP][select() [TIMEOUT] 1 seconds]";
  const std::string read = "20009271 10060 10060 [TO.PARTNER][" + listener.address() + "][recv()]";
  // Only with both fields at 1 does the recv() itself expire, with 10060 as its numbers. If either
  // is 0, the wait in select() runs out and the text differs.
  const struct {
    std::int32_t blocking, expiringReads;
    const std::string& error;
  } cases[] = {{0, 1, waited}, {1, 0, waited}, {1, 1, read}};
  for (const auto& expected : cases) {
    // Takes the steps of connect() one by one, because Blocking and ReadsExpire have to be set
    // between allocation and initiation.
    allocate();
    conversation->Tcp.Blocking = expected.blocking;
    conversation->Tcp.ReadsExpire = expected.expiringReads;
    ASSERT_EQ(0, initiate(listener.address()));
    partner = LoopbackPartner(listener.accept());
    kx::cccSetReceiveTimeout(conversation, 0);
    conversation->RcvTimeoutLimit = conversation->RcvWaitSlice = 1;
    partner.send(makeSegment("in time"));
    // The waiting segment is taken without a time-out; the next receive finds nothing and runs
    // into the limit of one second.
    EXPECT_EQ(0, receive());
    EXPECT_NE(0, receive());
    EXPECT_EQ(expected.error, errorText());
  }
}

TEST_F(SegmentsOverTcp, AnotherThreadEndsAWaitByForce) {
  const std::string forced = "20009213 10004 10004 [][TCP/IP][ select() [FORCE CLOSE]]";
  connect();
  // The flag may be set before or during the wait, and both must end it: the partner sends nothing
  // that could.
  std::thread closer([this] { kx::setOption(conversation, kx::convForceClose); });
  EXPECT_EQ(kx::communicationsFailed, kx::cciTcpSelect(&work, conversation));
  closer.join();
  EXPECT_EQ(forced, errorText());

  // The flag stays on the old conversation, so the second half needs a new one. The closer is
  // joined by now, so connect() may free what it used.
  connect();
  const auto segment = hugeSegment();
  closer = std::thread([this] {
    // One byte proves that data flows. The partner reads no more, so the rest of the 64 MiB keeps
    // the send waiting until the flag is set.
    partner.receive(1);  // the send is under way
    kx::setOption(conversation, kx::convForceClose);
  });
  EXPECT_EQ(kx::communicationsFailed, send(segment));
  closer.join();
  EXPECT_EQ(forced, errorText());
}

TEST_F(SegmentsOverTcp, ATraceShowsTheUserButNotThePassword) {
  connect();
  std::string logon(24, '\0');
  logon.replace(0, 4, "CAUT");
  // The 24 bytes are followed by 8 of name and 20 of password. No field filled in here gives the
  // password's length, and still it must not show.
  logon[16] = 8;  // length of the user's name
  std::string trace;
  kx::xihProcess.traceDataLength = -1;
  kx::setTraceSink([&](std::string_view line) { trace.append(line) += '\n'; });
  EXPECT_EQ(
      0, send(makeSegment(logon + "UUUUUUUU" + "ZZZZZZZZZZZZZZZZZZZZ", kx::segmentConnectionAuthentication)));
  // The sink writes to the local trace, so it is taken out before that string goes away.
  kx::setTraceSink({});
  // Searches for shorter runs than the 8 and 20 letters sent, so text that a dump splits is still
  // found.
  EXPECT_NE(std::string::npos, trace.find("UUU")) << trace;
  EXPECT_EQ(std::string::npos, trace.find("ZZ")) << trace;
}

TEST_F(SegmentsOverTcp, TellWhetherDataWaits) {
  connect();
  // Starts at 9, so that the 0 below proves the call wrote its answer.
  std::uint32_t waiting = 9;
  EXPECT_EQ(0, kx::cciTcpControl(&work, conversation, kx::TransportQuestion::dataWaiting, &waiting));
  EXPECT_EQ(0U, waiting);
  partner.send(makeSegment("one") + makeSegment("two"));
  // Takes one of two segments sent together; the other must count as waiting, even if it was
  // already read from the socket along with the first.
  EXPECT_EQ(0, receive());
  EXPECT_EQ(0, kx::cciTcpControl(&work, conversation, kx::TransportQuestion::dataWaiting, &waiting));
  EXPECT_NE(0U, waiting);
  EXPECT_EQ(kx::operationNotSupported,
            kx::cciTcpControl(&work, conversation, static_cast<kx::TransportQuestion>(3), &waiting));
  EXPECT_EQ("20009553 0 0 [TCP/IP][cciTcpControl(3)][]", errorText());
}

}  // namespace
