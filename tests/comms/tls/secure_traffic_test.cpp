// Messages through stunnel: CipherSpecs, sizes, key resets, and a line that goes bad.
#include <chrono>
#include <set>

#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tls/cipher_specs.h"
#include "lib/comms/tls/environment_state.h"
#include "tests/client/exits/sealed_segments.h"
#include "tests/comms/tls/secure_channel.h"
#include "tests/queuemanager/shared_socket.h"

namespace {

using standin::Step;
using Clock = std::chrono::steady_clock;

// ---- CipherSpecs ----

// With the numbers that TLS gives them.
constexpr int tls10 = 0x0301, tls12 = 0x0303;
// Two names may stand for one suite, as the first two do with 0x002F. The next test takes these
// names out of the product's table, so a new row here also changes the number it expects there.
constexpr struct Running {
  std::string_view name;
  int version;
  int suite;
} running[] = {
    {"TLS_RSA_WITH_AES_128_CBC_SHA", tls10, 0x002F},    {"AES_SHA_US", tls10, 0x002F},
    {"TLS_RSA_WITH_AES_256_CBC_SHA", tls10, 0x0035},    {"TLS_RSA_WITH_NULL_SHA", tls10, 0x0002},
    {"TLS_RSA_WITH_NULL_MD5", tls10, 0x0001},           {"TLS_RSA_WITH_AES_128_CBC_SHA256", tls12, 0x003C},
    {"TLS_RSA_WITH_AES_256_CBC_SHA256", tls12, 0x003D}, {"TLS_RSA_WITH_NULL_SHA256", tls12, 0x003B},
    {"TLS_RSA_WITH_AES_128_GCM_SHA256", tls12, 0x009C}, {"TLS_RSA_WITH_AES_256_GCM_SHA384", tls12, 0x009D},
    {"ECDHE_ECDSA_AES_128_CBC_SHA256", tls12, 0xC023},  {"ECDHE_ECDSA_AES_256_CBC_SHA384", tls12, 0xC024},
    {"ECDHE_RSA_AES_128_CBC_SHA256", tls12, 0xC027},    {"ECDHE_RSA_AES_256_CBC_SHA384", tls12, 0xC028},
    {"ECDHE_ECDSA_AES_128_GCM_SHA256", tls12, 0xC02B},  {"ECDHE_ECDSA_AES_256_GCM_SHA384", tls12, 0xC02C},
    {"ECDHE_RSA_AES_128_GCM_SHA256", tls12, 0xC02F},    {"ECDHE_RSA_AES_256_GCM_SHA384", tls12, 0xC030},
    {"ECDHE_RSA_NULL_SHA256", tls12, 0xC010},           {"ECDHE_ECDSA_NULL_SHA256", tls12, 0xC006}};

TEST_F(SecureChannel, RunsWithExactlyTheSuiteAndVersionOfItsCipherSpec) {
  const Tunnel rsa = usualTunnel();
  // An ECDSA suite needs a server certificate with an EC key, the others one with an RSA key,
  // hence two tunnels.
  const Tunnel ec(queueManager.port(), {{pki::issue({}, &root)}, Tunnel::requiringClientsOf(root)});
  for (const auto& [name, version, suite] : running) {
    SCOPED_TRACE(name);
    // A new relay for each name, so that version and suite cannot be left over from the name
    // before.
    Relay relay(contains(name, "ECDSA") ? ec.port() : rsa.port());
    auto application = through(relay.port());
    setText(application.definition.SSLCipherSpec, name);
    EXPECT_EQ(application.visit(), done);
    EXPECT_EQ(relay.version, version);
    EXPECT_EQ(relay.suite, suite);
  }
}

TEST_F(SecureChannel, SendsNothingForACipherSpecThatCannotRun) {
  std::atomic<int> received = 0;
  // The second name is a valid one in lower case, which must not be accepted.
  std::vector<std::string> names{"NO_SUCH_CIPHERSPEC", "ecdhe_rsa_aes_128_gcm_sha256"};
  for (const auto& row : kx::CipherSpecTable)
    if (std::ranges::count(running, row.Name, &Running::name) == 0) names.emplace_back(row.Name);
  // Two invented names and 24 from the table. The count keeps the loop from passing because the
  // table was read wrongly or has grown unnoticed.
  ASSERT_EQ(names.size(), 2U + 24);
  {
    // The inner block ends the server, which joins its threads, before the bytes are compared with
    // 0. A byte still on its way to the counter would otherwise be missed.
    const Server partner([&](int connection) {
      for (char byte; read(connection, &byte, 1) == 1;) ++received;
    });
    for (const auto& name : names) {
      auto application = through(partner.port());
      setText(application.definition.SSLCipherSpec, name);
      EXPECT_EQ(application.connect(), failed(KXRC_TLS_ERROR)) << name;
      EXPECT_PRED2(contains, newInLog(), "ZVT9635") << name;
    }
  }
  EXPECT_EQ(received, 0);
}

TEST_F(SecureChannel, IsNotOpenedOverATransportWithoutTls) {
  // The CipherSpec from the constructor stays set, so the connect has to fail rather than go on in
  // the clear.
  auto application = through(queueManager.port());
  application.definition.TransportType = KXTRANSPORT_NETBIOS;
  EXPECT_EQ(application.connect(), failed(KXRC_TLS_ERROR));
  EXPECT_PRED2(contains, newInLog(), "ZVT9635");
}

// ---- Both kinds of sockets ----

standin::Options demanding() {
  return {.compression = 15, .user = "alice", .password = "Wonderland-Secret"};
}

// Runs each test with SharingConversations of 0 and of 10. The members depend on each other in
// their order: the relay needs the tunnel's port and the application the relay's. They go in
// reverse, so the application disconnects while its line still stands, and the base class checks
// its counters after that.
class SecureTraffic : public SecureChannel, public testing::WithParamInterface<std::int32_t> {
 protected:
  SecureTraffic() : SecureChannel(demanding()) {}

  SecureApplication member(std::uint16_t port) const {
    auto made = through(port);
    made.definition.SharingConversations = GetParam();
    made.logOnAs("alice", "Wonderland-Secret");
    return made;
  }

  Tunnel tunnel = usualTunnel();
  Relay relay{tunnel.port()};
  SecureApplication application = member(relay.port());
};

INSTANTIATE_TEST_SUITE_P(Sockets, SecureTraffic, testing::Values(ownSocket, sharedSocket),
                         [](const auto& socket) {
                           return socket.param == ownSocket ? "OfItsOwn" : "Shared";
                         });

TEST_P(SecureTraffic, CarriesMessagesOfAnySizeThatNobodyElseCanRead) {
  const std::string secret = "pay 1000 to account 4711";
  // Switched on before the connect, so that the handshake and the logging on are kept too.
  relay.records = true;
  ASSERT_EQ(application.start(), done);
  EXPECT_TRUE(application.carries(secret));
  // Switched off before the large messages, which would otherwise all pile up in memory.
  relay.records = false;
  EXPECT_PRED2(contains, relay.seen(), "application.kxchan.invalid");  // so the relay does see
  for (const auto* text : {secret.c_str(), "Wonderland", "alice", "TSH ", "TSHM"})
    EXPECT_FALSE(contains(relay.seen(), text)) << text;

  // A TLS record holds at most 16384 bytes of data, so the sizes lie on both sides of what fits
  // into one with its headers. The last, 4194304 bytes, needs at least 256 records.
  for (const std::size_t length : {0, 1, 15000, 15360, 16384, 4 << 20})
    EXPECT_TRUE(application.carries(patterned(length))) << length;
#ifdef NDEBUG
  EXPECT_TRUE(application.carries(patterned(100 << 20)));
#endif
  EXPECT_EQ(application.disconnect(), done);
  // No KeyResetCount is set, so the handshake of the connect has to remain the only one, whatever
  // the amount of data.
  EXPECT_EQ(relay.handshakes, 1);
  EXPECT_EQ(newInLog(), "");
}

TEST_P(SecureTraffic, WorksWithoutIoEventsAndWithCompression) {
  // Set before withSettings starts its thread, because the thread reads its settings once.
  setVariable("ZVT_SSL_USE_IO_EVENTS", "0");
  withSettings("", [&] {
    application.definition.MsgCompList[0] = KXCOMPRESS_ZLIB_FAST;
    application.tls.KeyResetCount = 100000;
    ASSERT_EQ(application.start(), done);
    EXPECT_TRUE(application.carries(std::string(1 << 20, 'c')));
    // A mebibyte of one letter goes up in less than a tenth of its size, which shows that
    // compression takes place before encryption.
    EXPECT_LT(relay.bytesToServer, 100000U);
    EXPECT_TRUE(application.carries(patterned(4 << 20)));
    // Patterned data hardly shrinks: 4194304 bytes hold the reset count of 100000 about 41 times,
    // so more than 10 handshakes leaves ample room for a reset that comes late.
    EXPECT_GT(relay.handshakes, 10);
    EXPECT_EQ(application.disconnect(), done);
  });
  EXPECT_EQ(newInLog(), "");
}

TEST_P(SecureTraffic, RenewsItsKeyAlsoInAStreamOfPuts) {
  constexpr std::uint32_t count = 1000;
  application.tls.KeyResetCount = 32768;
  ASSERT_EQ(application.start(), done);
  // The first 100 puts wait for their replies and the other 900 do not, so keys are renewed in
  // both ways of working. The seed is the number of the message.
  for (std::uint32_t i = 0; i < count; ++i)
    ASSERT_EQ(application.put(application.queue, patterned(1024, i),
                              KXPMO_SYNCPOINT | (i < 100 ? 0 : KXPMO_ASYNC_RESPONSE)),
              done)
        << i;
  ASSERT_EQ(application.commit(), done);
  // 1024000 bytes divided by 131072 gives at least 7 handshakes. The reset count is a quarter of
  // that divisor, so a renewal may come well after it is due.
  EXPECT_GE(relay.handshakes, count * 1024 / (128 << 10));
  for (std::uint32_t i = 0; i < count; ++i) {
    std::string got(2000, '.');
    ASSERT_EQ(application.get(application.queue, &got), done);
    // Comparing with the pattern of seed i checks the order as well as the content.
    ASSERT_TRUE(got == patterned(1024, i)) << i;
  }
  EXPECT_TRUE(queueManager.messages("Q").empty());
}

TEST_P(SecureTraffic, RenewsItsKeyWhenThePartnerAsks) {
  ASSERT_EQ(application.start(), done);
  for (int resets = 1; resets <= 3; ++resets) {
    // On a socket of its own the request comes with the reply to the next put, which carries()
    // makes. On a shared socket it comes unasked, and the test waits until the queue manager has
    // seen the reset done. That count runs on through the rounds, hence the comparison with
    // resets.
    if (GetParam() == ownSocket) {
      queueManager.failNext(Step::put, {.keyReset = true});
    } else {
      queueManager.sendUnasked(standin::socketAction({standin::Action::requestKeyReset}));
      ASSERT_TRUE(eventually([&] { return queueManager.requests(Step::keyResetDone) == resets; }));
    }
    EXPECT_TRUE(application.carries(patterned(50000)));
    // The handshake of the connect and one for each round, so 4 after the last.
    EXPECT_EQ(relay.handshakes, 1 + resets);
  }
}

TEST_P(SecureTraffic, BreaksWhenThePartnerRefusesANewKey) {
  // Without the stunnel option that allows renegotiation by the client, the first renewal has to
  // fail.
  const Tunnel refusing = usualTunnel(false);
  auto refused = member(refusing.port());
  refused.tls.KeyResetCount = 32768;
  ASSERT_EQ(refused.start(), done);
  // 100000 bytes are more than three times the reset count, so the renewal falls into the middle
  // of the message. None of it may reach the queue.
  EXPECT_EQ(refused.put(refused.queue, patterned(100000)), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_TRUE(queueManager.messages("Q").empty());
}

TEST_P(SecureTraffic, BreaksOnABadLineAndGivesNoWrongData) {
  // A changed bit fails the integrity check of its record. A replayed record fails it too, because
  // the check covers a sequence number. A cut record never arrives whole and the connection ends,
  // hence the other message number.
  for (const auto harm : {Relay::Harm::changedBit, Relay::Harm::replay, Relay::Harm::cut}) {
    SCOPED_TRACE(static_cast<int>(harm));
    ASSERT_EQ(application.start(), done);
    // The reply with 40000 bytes takes at least three records. The copy of a replayed first record
    // therefore arrives while the get still waits for the rest; in a reply of one record it would
    // come too late for this get.
    ASSERT_EQ(application.put(application.queue, patterned(40000)), done);
    // Set only after the put has been answered, so that the harm meets the reply to the get.
    relay.harm = harm;
    std::string got(40000, '.');
    EXPECT_EQ(application.get(application.queue, &got), failed(KXRC_CONNECTION_BROKEN));
    application.disconnect();
    EXPECT_TRUE(eventually([&] {
      return contains(readFile(dataDirectory().file("errors/error.log")),
                      harm == Relay::Harm::cut ? "ZVT9638" : "ZVT9661");
    }));
  }
}

TEST_P(SecureTraffic, BreaksOnASegmentWithAWrongHead) {
  for (const std::size_t position : {0, 4}) {  // the eye-catcher, and the length
    ASSERT_EQ(application.start(), done);
    ASSERT_EQ(application.put(application.queue, "kept"), done);
    // The queue manager changes the byte before stunnel encrypts the reply. TLS finds nothing
    // wrong, and only the check of the segment's head can notice.
    queueManager.failNext(Step::get, {.edit = [=](standin::Bytes& reply) { reply.at(position) = 0xFF; }});
    std::string got(100, '.');
    EXPECT_EQ(application.get(application.queue, &got), failed(KXRC_CONNECTION_BROKEN)) << position;
    application.disconnect();
    // Reading only the new part of the log makes each position produce an entry of its own.
    EXPECT_PRED2(contains, newInLog(), "ZVT9207") << position;
  }
}

TEST_P(SecureTraffic, NoticesAPartnerThatHasDied) {
  application.definition.HeartbeatInterval = 2;
  ASSERT_EQ(application.start(), done);
  // The connection stays open and silent, with no end of file and no error, so only the heartbeat
  // interval can reveal that nobody answers.
  relay.stalled = true;
  const auto start = Clock::now();
  EXPECT_EQ(application.put(application.queue, "lost"), failed(KXRC_CONNECTION_BROKEN));
  application.disconnect();
  // The lower bound shows that the interval was waited out, and the upper one that the disconnect
  // did not add a long wait of its own.
  EXPECT_GE(Clock::now() - start, std::chrono::seconds(2));
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(30));
  // The relay's threads do not leave their loop while this is set, and its destructor would wait
  // for them forever.
  relay.stalled = false;
}

// The limit is the minute that a disconnect allows without heartbeats, cut to a second.
TEST_P(SecureTraffic, GivesUpAPartnerThatTakesNothingAndClosesWithoutWaiting) {
  for (const char* ioEvents : {"1", "0"}) {
    setVariable("ZVT_SSL_USE_IO_EVENTS", ioEvents);
    withSettings("", [&] {
      application.definition.HeartbeatInterval = 0;
      ASSERT_EQ(application.start(), done);
      // The field belongs to the conversation that start() has just made, so it cannot be set
      // earlier.
      kx::sharedWord(kx::xihQueryThreadEntry2()->connectionChain->pSess->Conversation->LongestWait).store(1);
      // 52428800 bytes are far more than the socket buffers on the way usually take, so the sender
      // has to get stuck.
      const std::string message(50 << 20, 'm');
      // Only after the start, as the handshake has to get through the relay.
      relay.stalled = true;
      const auto start = Clock::now();
      EXPECT_EQ(application.put(application.queue, message), failed(KXRC_CONNECTION_BROKEN));
      application.disconnect();
      EXPECT_LT(Clock::now() - start, std::chrono::seconds(30));
      relay.stalled = false;
    });
  }
}

// ---- Shared sockets ----

TEST_F(SecureChannel, StaysAliveByHeartbeats) {
  const Tunnel tunnel = usualTunnel();
  for (const char* ioEvents : {"1", "0"}) {
    setVariable("ZVT_SSL_USE_IO_EVENTS", ioEvents);
    withSettings("", [&] {
      auto application = through(tunnel.port());
      application.definition.SharingConversations = sharedSocket;
      application.definition.HeartbeatInterval = 2;
      // The queue manager counts over both rounds, so each round compares with the number at its
      // beginning.
      const int before = queueManager.requests(Step::heartbeat);
      ASSERT_EQ(application.start(), done);
      // The application makes no call in the meantime, so the heartbeats have to come without its
      // help.
      EXPECT_TRUE(eventually([&] { return queueManager.requests(Step::heartbeat) >= before + 2; }));
      EXPECT_TRUE(application.carries("still here"));
    });
  }
}

// The handshake would read the socket beside its receive thread.
TEST_F(SecureChannel, RefusesAKeyResetForOneMemberAndLeavesTheOthersAlone) {
  const Tunnel tunnel = usualTunnel();
  Relay relay(tunnel.port());
  auto asked = through(relay.port()), other = through(relay.port());
  for (auto* application : {&asked, &other}) {
    application->definition.SharingConversations = sharedSocket;
    // Both members are connected from this one thread, with an option other than the default of
    // start().
    ASSERT_EQ(application->start(KXCNO_HANDLE_SHARE_BLOCK), done);
  }
  queueManager.failNext(Step::commit, {.keyReset = true});
  EXPECT_EQ(asked.commit().compCode, KXCC_FAILED);
  EXPECT_TRUE(other.carries("undisturbed"));
  // A single handshake shows two things: both members share one socket, and the refused reset
  // never began a renewal.
  EXPECT_EQ(relay.handshakes, 1);
}

TEST_F(SecureChannel, RenewsTheKeyOfTenConversationsWhoseFirstEndsEarly) {
  constexpr std::uint32_t conversations = 10, messages = 10000, ofTheFirst = 100;
  // (10000 - 100) / 9 is 1100 without a remainder. The first conversation puts messages 0 to 99,
  // the second 100 to 1199, and the last 8900 to 9999.
  constexpr std::uint32_t ofAnother = (messages - ofTheFirst) / (conversations - 1);
  const Tunnel tunnel = usualTunnel();
  Relay relay(tunnel.port());
  std::atomic<std::uint32_t> connected = 0;
  const auto converse = [&](std::uint32_t first, std::uint32_t count) {
    auto application = through(relay.port());
    application.definition.SharingConversations = conversations;
    application.tls.KeyResetCount = 32768;
    EXPECT_EQ(application.start(), done);
    // Counted even when the start has failed, so that the other threads do not wait a minute for
    // this one.
    ++connected;
    // Nobody puts before all ten are connected. The first conversation then ends after its 100
    // messages while the others still have most of theirs to send, and renewals have to go on
    // without it.
    ASSERT_TRUE(eventually([&] { return connected == conversations; }));
    for (std::uint32_t i = first; i < first + count; ++i)
      ASSERT_EQ(application.put(application.queue, patterned(1024, i)), done);
    EXPECT_EQ(application.disconnect(), done);
  };
  {
    std::vector<std::jthread> threads;
    threads.emplace_back(converse, 0, ofTheFirst);
    for (std::uint32_t i = 1; i < conversations; ++i) {
      // One thread at a time, so that the first conversation is the one that opens the socket and
      // the rest join it.
      ASSERT_TRUE(eventually([&] { return connected == i; }));
      EXPECT_EQ(queueManager.counters().sockets, 1);
      threads.emplace_back(converse, ofTheFirst + (i - 1) * ofAnother, ofAnother);
    }
  }

  // The conversations mix on their way, so the order is not checked, only that each pattern
  // arrives exactly once. The threads have been joined at the end of the block above.
  std::multiset<std::string> arrived;
  for (auto& message : queueManager.messages("Q")) arrived.insert(std::move(message.data));
  ASSERT_EQ(arrived.size(), messages);
  for (std::uint32_t i = 0; i < messages; ++i) ASSERT_EQ(arrived.count(patterned(1024, i)), 1U) << i;
  // The messages alone are 10240000 bytes, which asks for at least 78 handshakes.
  EXPECT_GE(relay.handshakes, relay.bytesToServer / (128 << 10));
  EXPECT_EQ(newInLog(), "");
}

TEST_F(SecureChannel, HasAnEnvironmentThatComesAndGoesWithEightThreads) {
  const Tunnel tunnel(queueManager.port(), {{pki::issue({}, &root)}});
  const auto before = kx::cciSslEnvState.SSLEnvOpenCount.load();
  for (int round = 0; round < 5; ++round) {
    // The threads are joined at the end of each round, so no connection lasts into the next and
    // the environment has to be opened again. That is why five rounds give at least five openings.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread)
      threads.emplace_back([&, thread] {
        for (int i = 0; i < 4; ++i) {
          // Nothing disconnects explicitly: the destructor does it at the end of each pass, also
          // after the continue.
          auto application = throughEc(tunnel.port());
          // Threads with even numbers have a socket of their own and the odd ones share, so both
          // kinds come and go at once.
          application.definition.SharingConversations = thread % 2 == 0 ? ownSocket : sharedSocket;
          if (thread == 7)
            setText(application.tls.KeyRepository, "missing");  // fails only when it comes first
          const Answer answer = application.start();
          // Both outcomes are right for this thread. If another has already opened the
          // environment, the wrong repository goes unnoticed and the connect succeeds.
          if (thread == 7 && answer == failed(KXRC_TLS_KEY_REPOSITORY_ERROR)) continue;
          ASSERT_NE(answer.compCode, KXCC_FAILED) << answer;
          EXPECT_EQ(application.put(application.queue, "now and then"), done);
        }
      });
  }
  EXPECT_GE(kx::cciSslEnvState.SSLEnvOpenCount - before, 5U);
}

// ---- Exits ----

class SecureExits : public SecureChannel {
 protected:
  // The queue manager seals what it sends and unseals what it receives, as the application's exits
  // do at the other end. Messages get through only if the exits on both sides see the data outside
  // the encryption.
  SecureExits()
      : SecureChannel({.maxSegmentSize = 15000,
                       .exits = {.security = [](auto&) { return std::nullopt; },
                                 .receive = unsealSegment,
                                 .send = sealSegment}}) {}
};

TEST_F(SecureExits, WorkOnClearDataAndKnowThePartner) {
  const Tunnel tunnel = usualTunnel();
  auto application = through(tunnel.port());
  // Matches the name "server" in the certificate of usualTunnel(), so the connect also shows that
  // a filter and the exits work together.
  application.filter = "CN=ser*";
  setText(application.definition.SecurityExit, KX_BUILD_DIRECTORY "/partner_exit.so(telling)");
  setText(application.definition.SendExit, KX_BUILD_DIRECTORY "/sample_channel_exits.so(sealing)");
  setText(application.definition.ReceiveExit, KX_BUILD_DIRECTORY "/sample_channel_exits.so(unsealing)");
  const auto told = newPath("partner");
  // The exit is to find the path when it runs during the connect, so the variable has to be set
  // before the start.
  setVariable("PARTNER_EXIT_FILE", told);
  ASSERT_EQ(application.start(), done);
  // With segments of at most 15000 bytes this message takes at least 7, so the exits have to work
  // on a series of segments and not just on one.
  EXPECT_TRUE(application.carries(patterned(100000)));
  EXPECT_TRUE(readFile(told).starts_with("SERIALNUMBER=10:")) << readFile(told);
  // The text goes from the serial number through the subject to the issuer, with "from" between
  // the two names.
  EXPECT_TRUE(readFile(told).ends_with(",CN=server,O=Lab from CN=Root,O=Lab")) << readFile(told);
}

}  // namespace
