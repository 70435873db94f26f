#include <arpa/inet.h>
#include <sys/socket.h>

#include <filesystem>
#include <thread>
#include <vector>

#include "lib/client/channels/channel_table.h"
#include "lib/client/connection/connect_options.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/connection/transaction_monitor.h"
#include "lib/client/records/conversation_locks.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "tests/client/channels/http_server.h"
#include "tests/client/connection/connect_fixture.h"
#include "tests/sleeping_thread.h"

namespace kx {
namespace {

// Bound, but not listened on.
class ClosedPort {
 public:
  // Port 0, left by the empty initializer, lets the kernel pick a free port, and getsockname reads
  // back which one it was. As listen is never called, a TCP connect to that port is refused.
  ClosedPort() : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    bind(socket_, reinterpret_cast<sockaddr*>(&address), length);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
  }
  // The descriptor stays open as long as the object lives, because the bound socket keeps the port
  // from being given to another program.
  ~ClosedPort() { close(socket_); }
  ClosedPort(const ClosedPort&) = delete;
  ClosedPort& operator=(const ClosedPort&) = delete;

  std::string address() const { return "127.0.0.1(" + std::to_string(port_) + ")"; }

 private:
  int socket_;
  int port_;
};

TEST_F(ConnectTest, TakesTheDefinitionOfTheOptions) {
  KXCD definition = clientDefinition(queueManager.address());
  KXCNO options = optionsFor(&definition);
  const Connected connected = connect(&options, "STANDIN");
  EXPECT_EQ(std::string_view(connected.record->AcceptedQMgrName, 8), "STANDIN ");
  EXPECT_NE(std::string_view(reinterpret_cast<char*>(options.ConnectionId), 24), std::string(24, '\0'));
  expectConnected(connected);
  expectNothingLeft();
}

TEST_F(ConnectTest, TakesTheChannelOfTheEnvironment) {
  const ClosedPort closed;
  // The value names the channel, the transport and a list of addresses. The closed port comes
  // first, so the connect has to go on to the second address.
  setenv("KXSERVER", ("TO.STANDIN/TCP/" + closed.address() + "," + queueManager.address()).c_str(), 1);
  expectConnected(connect(nullptr));
  expectNothingLeft();
}

TEST_F(ConnectTest, TriesOneAddressAfterTheOther) {
  const ClosedPort first, second;
  // One comma is followed by a blank and the one added below is not, so the list must be readable
  // both ways.
  const std::string closed = first.address() + ", " + second.address();
  expectConnected(connect(clientDefinition(closed + "," + queueManager.address())));
  expectRefused(connect(clientDefinition(closed)), KXRC_HOST_NOT_AVAILABLE);
}

TEST_F(ConnectTest, FailsWithTheReasonOfWhatWentWrong) {
  // The temporary lives to the end of the full expression, so its port is still bound while the
  // connect tries it.
  expectRefused(connect(clientDefinition(ClosedPort().address())), KXRC_HOST_NOT_AVAILABLE);
  expectRefused(connect(clientDefinition("no.such.host.invalid(1414)")), KXRC_HOST_NOT_AVAILABLE);

  using standin::Step;
  const struct {
    Step step;
    standin::Fault fault;
    std::int32_t reason;
  } cases[] = {
      {Step::initialData, {.close = standin::Close::beforeProcessing}, KXRC_HOST_NOT_AVAILABLE},
      {Step::initialData, {.status = standin::Status{.code = 1}}, KXRC_CHANNEL_UNKNOWN},
      {Step::initialData, {.status = standin::Status{.ends = true}}, KXRC_QUEUE_MANAGER_UNAVAILABLE},
      {Step::connect, {.result = standin::Result{2, KXRC_SETUP_NOT_AUTHORISED}}, KXRC_SETUP_NOT_AUTHORISED},
      {Step::connect, {.status = standin::Status{}}, KXRC_CONNECTION_BROKEN},
      {Step::connect, {.close = standin::Close::afterProcessing}, KXRC_HOST_NOT_AVAILABLE},
  };
  for (const auto& [step, fault, reason] : cases) {
    queueManager.failNext(step, fault);
    expectRefused(connect(clientDefinition(queueManager.address())), reason);
  }
}

// ---- Which channel ----

class ChannelTableTest : public ConnectTest {
 protected:
  ChannelTableTest() {
    setenv("KXCHLLIB", directory.path().c_str(), 1);
    setenv("KXCHLTAB", "table", 1);
  }

  // The table is closed after each definition, before a connect reads it. ASSERT_EQ returns from
  // the function when it fails, so this has to return void, and nothing is written through a table
  // that did not open.
  void define(const char* channel, const char* qmName, const std::string& address) {
    ChannelDefinition definition = defaultChannelDefinition();
    definition.Cd = clientDefinition(address, channel);
    setField(definition.Cd.QMgrName, qmName);
    ChannelTable* table = nullptr;
    ASSERT_EQ(rcdOpenChannelTable(work(), TableUse::update, directory.file("table").c_str(), &table), 0);
    EXPECT_EQ(rcdWriteChannelDef(work(), table, definition), 0);
    rcdCloseChannelTable(work(), table);
  }

  // The channel that the connect took, or the reason why it took none.
  std::string channelFor(const char* qmName, KXCNO* options = nullptr) {
    const Connected connected = connect(options, qmName);
    if (connected.record == nullptr) return std::to_string(connected.outcome.reason);
    const std::string channel(fieldText(connected.record->pSess->Definition->Cd.ChannelName));
    expectConnected(connected);
    return channel;
  }
};

TEST_F(ChannelTableTest, IsSearchedForTheQueueManager) {
  define("A.OTHER", "QM2", queueManager.address());
  define("B.DOWN", "QM1", ClosedPort().address());
  define("C.UP", "QM1", queueManager.address());
  EXPECT_EQ(channelFor("QM1"), "C.UP");
  EXPECT_EQ(channelFor("*QM1"), "C.UP");
  EXPECT_EQ(channelFor("QM2"), "A.OTHER");
  EXPECT_EQ(channelFor("QM3"), std::to_string(KXRC_QUEUE_MANAGER_NAME_INVALID));
  define("D.ANY", "*", queueManager.address());
  EXPECT_EQ(channelFor("QM3"), "D.ANY") << "a changed table is read again";
}

TEST_F(ChannelTableTest, GivesTheChannelThatTheApplicationNames) {
  define("A", "QM1", queueManager.address());
  define("B", "QM1", queueManager.address());
  // The address is empty, so it has to come from row B of the table. Without the selecting option
  // the same name finds A, as the last part of this test shows.
  KXCD definition = clientDefinition("", "B");
  KXCNO options = optionsFor(&definition, KXCNO_DEFINITION_SELECTS_CHANNEL);
  EXPECT_EQ(channelFor("QM1", &options), "B");
  // The options still point to the definition, so the new name counts at once. No row is called C,
  // and the connect must fail rather than fall back to A or B.
  setField(definition.ChannelName, "C");
  EXPECT_EQ(channelFor("QM1", &options), std::to_string(KXRC_QUEUE_MANAGER_NAME_INVALID));

  options.Options = KXCNO_DEFINITION_FOR_OUTPUT;
  EXPECT_EQ(channelFor("QM1", &options), "A");
  EXPECT_EQ(fieldText(definition.ChannelName), "A");
}

TEST_F(ChannelTableTest, MayBeNamedInTheOptions) {
  define("A", "*", queueManager.address());
  const std::string path = directory.file("elsewhere");
  // define writes to the file that the environment names, so the table is moved afterwards. From
  // then on the options lead to it and the environment does not.
  std::filesystem::rename(directory.file("table"), path);
  KXCNO options = optionsFor(nullptr);
  options.ChannelTableUrlPtr = path.data();
  options.ChannelTableUrlLength = static_cast<std::int32_t>(path.size());
  EXPECT_EQ(channelFor("QM1", &options), "A");
  EXPECT_EQ(channelFor("QM1"), std::to_string(KXRC_QUEUE_MANAGER_NAME_INVALID));
}

TEST_F(ConnectTest, WaitsForNoTableOfOthersAndOnlyOnceForItsOwn) {
  setenv("KXSERVER", ("TO.STANDIN/TCP/" + queueManager.address()).c_str(), 1);
  HttpServer server;
  server.answer("503 Service Unavailable", "", "");
  server.fallSilent();
  const std::string url = server.url();
  KXCNO options = optionsFor(nullptr);
  options.ChannelTableUrlPtr = url.data();
  options.ChannelTableUrlLength = static_cast<std::int32_t>(url.size());
  std::vector<std::thread> threads;
  std::atomic<int> ended = 0;
  // The threads start one by one: the loop goes on when a fetch has reached the server and the new
  // thread sleeps. So all three are waiting when the main thread connects.
  for (int i = 0; i < 3; ++i) {
    // The thread writes this once, by reference, and the wait below does not end while it is 0. So
    // the write is over before the variable goes out of scope.
    std::atomic<pid_t> thread = 0;
    threads.emplace_back([&, own = options]() mutable {
      thread = gettid();
      EXPECT_EQ(connect(&own).outcome, failed(KXRC_QUEUE_MANAGER_NAME_INVALID));
      ++ended;
    });
    while (thread == 0 || server.fetches() == 0 || !sleeps(thread)) std::this_thread::yield();
  }
  // Takes its channel from KXSERVER and must get through while the others still wait for their
  // table, which the 0 in ended proves.
  expectConnected(connect(nullptr));
  EXPECT_EQ(ended, 0);
  server.speak();
  for (auto& thread : threads) thread.join();
  // Three connects wanted the same table and one fetch served them all, even though it brought an
  // error.
  EXPECT_EQ(server.fetches(), 1);
}

// ---- Who connects ----

TEST_F(ConnectTest, LogsOnWithUserAndPassword) {
  standin::QueueManager guarded({.user = "alice", .password = "secret"});
  KXCD definition = clientDefinition(guarded.address());
  KXCNO options = optionsFor(&definition);
  KXCSP security = KXCSP_DEFAULT;
  options.SecurityParmsPtr = &security;
  security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
  security.UserIdPtr = "alice";
  security.UserIdLength = 5;
  security.PasswordPtr = "secret";
  security.PasswordLength = 6;
  expectConnected(connect(&options));
  // This has six letters like the right password, so PasswordLength still fits and the content
  // alone causes the refusal.
  security.PasswordPtr = "sacred";
  expectRefused(connect(&options), KXRC_CHANNEL_NOT_AVAILABLE);

  // This connect ends before the password is due. The two above made one authentication request
  // each, so the count must stay at 2.
  guarded.failNext(standin::Step::initialData, {.status = standin::Status{.ends = true}});
  expectRefused(connect(&options), KXRC_QUEUE_MANAGER_UNAVAILABLE);
  EXPECT_EQ(guarded.requests(standin::Step::authentication), 2) << "a closed channel gets no password";
  EXPECT_TRUE(guarded.waitUntil([](const auto& now) { return now.sockets == 0; }));
  EXPECT_EQ(guarded.problems(), "");
}

TEST_F(ConnectTest, ShowsNoSecretInItsTrace) {
  // The secrets consist of tildes, which the names set here do not contain, so a run of four in
  // the trace gives a secret away.
  const std::string secret(16, '~');
  standin::QueueManager guarded({.user = "alice", .password = secret});
  KXAIR record = KXAIR_DEFAULT;
  setField(record.ConnectionName, "ldap");
  std::ranges::fill(record.LdapPassword, '~');
  KXSCO tls = KXSCO_DEFAULT;
  std::ranges::fill(tls.CryptoHardware, '~');
  tls.AuthInfoRecPtr = &record;
  tls.AuthInfoRecCount = 1;
  KXCD definition = clientDefinition(guarded.address());
  std::ranges::fill(definition.Password, '~');
  std::ranges::fill(definition.RemotePassword, '~');
  KXCNO options = optionsFor(&definition);
  options.TlsConfigPtr = &tls;
  KXCSP security = KXCSP_DEFAULT;
  options.SecurityParmsPtr = &security;
  security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
  security.UserIdPtr = "alice";
  security.UserIdLength = 5;
  security.PasswordPtr = secret.data();
  security.PasswordLength = static_cast<std::int32_t>(secret.size());

  work();
  std::string trace;
  xihProcess.traceDetail = true;
  setTraceSink([&](std::string_view line) { trace.append(line).append("\n"); });
  const Connected connected = connect(&options);
  definition.ChannelType = KXCHT_SENDER;
  connect(&options);
  setTraceSink({});
  // Shows that the connect was traced at all; with an empty trace the search for tildes would
  // prove nothing.
  EXPECT_NE(trace.find("KXCONN <<"), std::string::npos);
  EXPECT_EQ(trace.find("~~~~"), std::string::npos) << trace;
  expectConnected(connected);
}

// ---- Connecting again ----

TEST_F(ConnectTest, FindsTheConnectionThatTheThreadHas) {
  const Connected first = connect(clientDefinition(queueManager.address()));
  const Connected second = connect(clientDefinition(queueManager.address()));
  EXPECT_EQ(second.outcome, (Outcome{KXCC_WARNING, KXRC_ALREADY_CONNECTED}));
  EXPECT_EQ(second.record, first.record);
  EXPECT_EQ(queueManager.counters().connects, 1);

  // Stands in for a lost connection. The thread keeps its record, which is connected anew instead
  // of being replaced.
  first.record->Flags |= connBroken;
  const Connected third = connect(clientDefinition(queueManager.address()));
  EXPECT_EQ(third.record, first.record);
  expectConnected(third);
  expectNothingLeft();
}

// All that the options led to is gone or changed by then.
TEST_F(ConnectTest, NeedsOnlyItsOwnCopyToConnectAgain) {
  standin::QueueManager guarded({.user = "alice", .password = "secret"});
  const auto connectOnce = [&] {
    KXCD definition = clientDefinition(guarded.address());
    std::string peerName = "CN=standin", user = "alice", password = "secret";
    std::string exits(KX_EXIT_NAME_LENGTH, ' '), exitData(KX_EXIT_DATA_LENGTH, ' ');
    KXCNO options = optionsFor(&definition);
    KXCSP security = KXCSP_DEFAULT;
    definition.SSLPeerNamePtr = peerName.data();
    definition.SSLPeerNameLength = static_cast<std::int32_t>(peerName.size());
    definition.SendExitsDefined = 1;
    definition.SendExitPtr = exits.data();
    definition.SendUserDataPtr = exitData.data();
    options.SecurityParmsPtr = &security;
    security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    security.UserIdPtr = user.data();
    security.UserIdLength = 5;
    security.PasswordPtr = password.data();
    security.PasswordLength = 6;
    const Connected connected = connect(&options);
    // Overwritten while still in scope, because the memory of a finished call often keeps its old
    // bytes and a pointer kept by mistake could go unnoticed. The strings are destroyed when the
    // lambda returns.
    std::memset(&definition, '?', sizeof definition);
    std::memset(&security, '?', sizeof security);
    return connected;
  };
  const Connected connected = connectOnce();
  ASSERT_EQ(connected.outcome, done);

  RKXC* record = connected.record;
  // Puts the record into the state of a reconnection by hand. The request below then takes the
  // name and the options from the record alone.
  record->Flags |= connReconnecting;
  rccReleaseSessionLocked(work(), record);
  const ConnectRequest again{
      .QMgrName = record->QMgrName, .Options = &record->SavedOptions->Options, .Connection = record};
  guarded.stop();
  EXPECT_EQ(connectTo(work(), again).outcome, failed(KXRC_HOST_NOT_AVAILABLE));
  EXPECT_EQ(connectionsInTable(), 1) << "the next attempt needs the connection";
  guarded.start();
  EXPECT_EQ(connectTo(work(), again).outcome, done);
  record->Flags &= ~connReconnecting;
  expectConnected(connected);
}

// Only who asks for it himself hears that a partner does not allow it.
TEST_F(ConnectTest, IsReconnectableWhereBothEndsAndTheDefinitionAllowIt) {
  constexpr std::int32_t nothing = KXCNO_NONE;
  const standin::QueueManager older({.level = 9});
  const struct {
    std::int32_t definition, options;
    const standin::QueueManager& partner;
    bool reconnectable;
    std::int32_t reason = KXRC_NONE;
  } cases[] = {
      {KXDEFRECONNECT_NO, nothing, queueManager, false},
      {KXDEFRECONNECT_NO, KXCNO_RECONNECT, queueManager, true},
      {KXDEFRECONNECT_YES, nothing, queueManager, true},
      {KXDEFRECONNECT_YES, KXCNO_RECONNECT_DISABLED, queueManager, false},
      {KXDEFRECONNECT_QUEUE_MANAGER, nothing, queueManager, true},
      {KXDEFRECONNECT_DISABLED, KXCNO_RECONNECT_Q_MGR, queueManager, false},
      {KXDEFRECONNECT_YES, nothing, older, false},
      {KXDEFRECONNECT_YES, KXCNO_RECONNECT, older, false, KXRC_NOT_ALLOWED_HERE},
  };
  for (const auto& [definition, options, partner, reconnectable, reason] : cases) {
    // KXDEFRECONNECT_YES occurs with both partners, so the value is shown negated for the older
    // one.
    SCOPED_TRACE(&partner == &older ? -definition : definition);
    KXCD channel = clientDefinition(partner.address());
    channel.DefReconnect = definition;
    const Connected connected = connect(channel, options);
    if (reason != KXRC_NONE) {
      expectRefused(connected, reason);
      continue;
    }
    ASSERT_NE(connected.record, nullptr);
    EXPECT_EQ((connected.record->ReconnectStatus & reconnectPossible) != 0, reconnectable);
    // The definition decides for a caller who asks for nothing, but its choice is not written into
    // the recorded options, which keep what the caller passed.
    EXPECT_EQ(connected.record->ConnectOptions & reconnectChoice, static_cast<std::uint32_t>(options));
    expectConnected(connected);
  }
}

TEST_F(ConnectTest, TellsTheTransactionMonitor) {
  // The answer of the monitor counts even when the connect itself worked: a warning comes back
  // together with a usable connection, a failure refuses it.
  transactionMonitor = [](std::int32_t, std::int32_t* compCode, std::int32_t* reason) {
    *compCode = KXCC_WARNING;
    *reason = KXRC_RESOURCE_UNAVAILABLE;
  };
  expectConnected(connect(clientDefinition(queueManager.address())),
                  {KXCC_WARNING, KXRC_RESOURCE_UNAVAILABLE});
  transactionMonitor = [](std::int32_t, std::int32_t* compCode, std::int32_t* reason) {
    *compCode = KXCC_FAILED;
    *reason = KXRC_RESOURCE_UNAVAILABLE;
  };
  expectRefused(connect(clientDefinition(queueManager.address())), KXRC_RESOURCE_UNAVAILABLE);
}

TEST_F(ConnectTest, WorksForManyThreadsAtOnce) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] {
      const std::int32_t sharing = i % 2 == 0 ? KXCNO_HANDLE_SHARE_NONE : KXCNO_HANDLE_SHARE_BLOCK;
      for (int round = 0; round < 10; ++round)
        expectConnected(connect(clientDefinition(queueManager.address()), sharing));
    });
  for (std::thread& thread : threads) thread.join();
  expectNothingLeft();
}

// ---- The sockets of other connections ----

// The partner has a minute to answer a join.
void cutTheMinuteToASecond(const CONV* primary) {
  // A member whose LongestWait is 0 is passed over, and the search repeats until one is waiting.
  // The yield runs after the loop body, when the list mutex has been released, so the joining
  // thread can still add its member.
  for (bool isFound = false; !isFound; std::this_thread::yield()) {
    const MutexHold members(primary->MemberListMutex);
    for (CONV* member = primary->NextMember; member != nullptr; member = member->NextMember) {
      if (sharedWord(member->LongestWait).load() == 0) continue;
      const MutexHold slot(member->SlotMutex);
      // The new limit is stored before the event is posted, so that the waiter finds it on waking.
      // Without the event it would sleep on under the old limit.
      sharedWord(member->LongestWait).store(1);
      xcsPostThreadEvent(member->ReadyEvent);
      isFound = true;
    }
  }
}

// A firewall may have forgotten it. Once something comes, others may join it again.
TEST_F(ConnectTest, JoinsASilentSocketOnce) {
  const auto connectOne = [this] {
    return connect(clientDefinition(queueManager.address()),
                   KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE);
  };
  const Connected first = connectOne();
  queueManager.failNext(standin::Step::startConversation, {.noReply = true});
  std::thread joining([&] { EXPECT_EQ(connectOne().outcome, failed(KXRC_HOST_NOT_AVAILABLE)); });
  cutTheMinuteToASecond(first.record->pSess->Conversation->pPrimaryConv);
  joining.join();
  expectConnected(connectOne());
  // One socket for the first connect and one for the connect after the failed join, which must not
  // try the silent socket again.
  EXPECT_EQ(queueManager.counters().accepted, 2);

  Outcome outcome;
  // The commit makes the partner answer on the silent socket. After that a new connect joins an
  // open socket, and the count stays at 2 instead of going to 3.
  KXCMIT(first.hconn, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, done);
  expectConnected(connectOne());
  EXPECT_EQ(queueManager.counters().accepted, 2);
  expectConnected(first);
  expectNothingLeft();
}

}  // namespace
}  // namespace kx
