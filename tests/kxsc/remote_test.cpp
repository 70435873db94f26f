// Connects through the table that commands wrote, and commands that go to a queue manager.
#include <kxclient/kxi_exits.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/revocation_records.h"
#include "lib/kxsc/execute_command.h"
#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/responses/response_formatter.h"
#include "lib/kxsc/vocabulary/attributes.h"
#include "platform/channel/thread_work_area.h"
#include "tests/client/verbs/application.h"
#include "tests/kxsc/command_run.h"
#include "tests/queuemanager/command_server.h"

namespace {

using standin::Step;

std::string wayTo(const standin::QueueManager& queueManager) {
  return "CONNAME('" + queueManager.address() + "')";
}

Answer connectThroughTable() {
  KXHCONN connection;
  Answer answer, ignored;
  // An empty name leaves the choice to the channel table. The codes of the disconnect go to
  // ignored, so that the caller gets the answer to the connect alone.
  KXCONN("", &connection, &answer.compCode, &answer.reason);
  if (answer == done) KXDISC(&connection, &ignored.compCode, &ignored.reason);
  return answer;
}

TEST_F(CommandTest, TheNextConnectGoesByTheChangedTable) {
  const standin::QueueManager first, second;
  succeeds(define("WAY", wayTo(first)));
  EXPECT_EQ(connectThroughTable(), done);
  succeeds(alter("WAY", wayTo(second)));
  EXPECT_EQ(connectThroughTable(), done);
  // Had the second connect gone by the old table, these counts would be 2 and 0.
  EXPECT_EQ(first.counters().connects, 1);
  EXPECT_EQ(second.counters().connects, 1);
  succeeds("DELETE CHANNEL(WAY)\n");
  // With its only channel deleted, the table offers no way, and the connect fails with 2058.
  EXPECT_EQ(connectThroughTable(), failed(2058));
}

// The exit does what its data say, and only the second of the two is told to close the channel.
TEST_F(CommandTest, SendExitsRunWithTheirOwnData) {
  const standin::QueueManager queueManager;
  const std::string exit = "'" KX_BUILD_DIRECTORY "/sample_channel_exits.so(scripted)'";
  // A script for the exit: when it is called to initialise, it answers with the wish to close the
  // channel.
  const auto closing = "'" + std::to_string(KXXR_INITIALISE) + "=" + std::to_string(KXXA_CLOSE) + "'";
  succeeds(define("WAY", wayTo(queueManager) + " SENDEXIT(" + exit + ") SENDDATA(' '," + closing + ")"));
  // There is only one exit so far, and it has the blank data. The closing data stand second and
  // have no exit to go to.
  EXPECT_EQ(connectThroughTable(), done);
  // Only SENDEXIT is named, so SENDDATA stays as it was defined, and the second exit now gets the
  // closing data.
  succeeds(alter("WAY", "SENDEXIT(" + exit + "," + exit + ")"));
  EXPECT_EQ(connectThroughTable().compCode, KXCC_FAILED);
}

// With each kind of command server.
class Remote : public CommandTest, public testing::WithParamInterface<bool> {
 protected:
  static bool takesTexts() { return GetParam(); }

  // Must come before any remote run. It starts a queue manager of the kind that the parameter asks
  // for and writes WAY into the table, by which the runs find it.
  void start(standin::Options options = {}) {
    // This product id marks a queue manager whose command server takes plain texts; without it the
    // tool sends escape commands.
    if (takesTexts()) options.productId = "KXJW09000002";
    options.commandServer = server;
    queueManager.emplace(std::move(options));
    succeeds(define("WAY", wayTo(*queueManager) + " REPLACE"));
  }
  void TearDown() override {
    // Waits until the last connection is gone before it asks for problems. So each test also
    // checks that its runs have closed what they opened.
    if (!queueManager) return;
    EXPECT_TRUE(queueManager->waitUntil([](const standin::Counters& now) { return now.connections == 0; }));
    EXPECT_EQ(queueManager->problems(), "");
  }

  // Puts the same lines into the form that the server under test uses, so that one test body does
  // for both.
  static standin::CommandReplies replies(const std::vector<std::string>& lines) {
    return takesTexts() ? standin::textReplies(lines) : standin::escapeReplies(lines);
  }

  // A run whose input the test types while it goes on.
  void converse(const std::function<void()>& typist) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    keyboard = ends[1];
    parms.InStream = fdopen(ends[0], "r");
    parms.OutStream = screen.stream();
    // The tool works on the fixture's own parms, so their results may be looked at only after
    // converse has returned.
    std::jthread tool([&] { reqClientKXSC(&parms); });
    typist();
    // This is the end of the input for the tool. It must come before the join, or the tool would
    // wait for input and the test for the tool.
    close(keyboard);
    tool.join();
    std::fclose(parms.InStream);
  }
  void type(std::string_view line) const {
    EXPECT_EQ(write(keyboard, line.data(), line.size()), std::ssize(line));
  }
  void await(std::string_view text) const {
    // Gives up after about 20 seconds, so a missing text fails the test with the screen's content
    // instead of hanging it.
    for (int i = 0; i < 20'000 && !has(screen.text(), text); ++i) usleep(1000);
    EXPECT_TRUE(has(screen.text(), text)) << screen.text();
  }

  // Exists before start, which shares it with the queue manager, so a test can set its answers and
  // read its commands throughout.
  const std::shared_ptr<standin::CommandServer> server = std::make_shared<standin::CommandServer>();
  std::optional<standin::QueueManager> queueManager;
  CommandToolParms parms{};
  Output screen;
  int keyboard = -1;
};

INSTANTIATE_TEST_SUITE_P(Servers, Remote, testing::Bool(),
                         [](const auto& kind) { return kind.param ? "Texts" : "Escapes"; });

TEST_P(Remote, CountsEachCommandOnce) {
  start();
  // The outcome has to be the same with and without conversion by the client.
  for (const char* configuration : {"", "CHANNELS:\n  ClientConvert=y\n"}) {
    dataDirectory().write("client.ini", configuration);
    const auto result = run("PING QMGR\nDISPLAY QLOCAL(SYSTEM.DEFAULT.MODEL.QUEUE)\n", parms);
    EXPECT_TRUE(has(result.output, "CURDEPTH(0)")) << result.output;
    EXPECT_TRUE(result.output.ends_with("successfully: 2.\n\n"));
    EXPECT_EQ(result.ReturnCode, KXCMD_OK);
    // The tests leave the interval at 0, and the run fills in its default. The flag below reports
    // in the same way which kind of server was found.
    EXPECT_EQ(result.WaitInterval, 30'000);
    EXPECT_EQ(result.Flags, takesTexts() ? KXCMD_TEXT_COMMAND_SERVER : 0U);
    // Defined after the first round, so the second round and the run below find this queue in
    // place.
    queueManager->defineQueue("SYSTEM.KXSC.REPLY.QUEUE");
  }
  // The second DEFINE fails because the queue exists, and the unfinished PING counts as read and
  // failed: three read, one succeeded, two failed.
  const auto result = run("DEFINE QLOCAL(Q)\nDEFINE QLOCAL(Q)\nPING +\n", parms);
  EXPECT_EQ(
      std::tuple(result.CommandsRead, result.CommandsSucceeded, result.CommandsFailed, result.ReturnCode),
      std::tuple(3, 1, 2, KXCMD_COMMAND_FAILED));
}

TEST_P(Remote, PrintsAllRepliesOfACommand) {
  start();
  server->answerWith([](const std::string&) {
    // A server of texts answers in two sets, first "one" and then "two" and "three"; the other
    // kind sends one set of three. Either way they are the answer to one command.
    auto all = takesTexts() ? standin::textReplies({"one"}, 0, 4) : standin::CommandReplies{};
    for (auto& reply : takesTexts() ? replies({"two", "three"}) : replies({"one", "two", "three"}))
      all.push_back(reply);
    return all;
  });
  const auto result = run("X\n", parms);
  for (const char* line : {"\none", "\ntwo", "\nthree"})
    EXPECT_TRUE(has(result.output, line)) << result.output;
  // The word belongs to the heading for late replies. The second set must not be taken for one of
  // those.
  EXPECT_FALSE(has(result.output, "earlier"));
  EXPECT_EQ(std::pair(result.CommandsSucceeded, result.ReturnCode), std::pair(1, KXCMD_OK));
}

TEST_P(Remote, TellsWhatKeptItFromTheServer) {
  start({.user = "alice", .password = "wonderland"});
  parms.UserId = "alice";
  parms.Password = "wrong";
  // Runs two commands and compares the message numbers, the return code and how many commands were
  // read. None read means that the run failed before it touched its input.
  const auto expect = [&](const char* messages, std::int32_t returnCode, std::int32_t read) {
    const auto result = run("PING QMGR\nPING QMGR\n", parms);
    EXPECT_EQ(result.messages(), messages) << result.output;
    EXPECT_EQ(std::pair(result.ReturnCode, result.CommandsRead), std::pair(returnCode, read))
        << result.output;
    return result;
  };
  expect("9508", KXCMD_CONNECTION_FAILED, 0);
  parms.Password = "wonderland";
  queueManager->failNext(Step::connect, {.result = standin::Result{2, 2035}});
  expect("8135", KXCMD_CONNECTION_FAILED, 0);
  queueManager->failNext(Step::open, {.result = standin::Result{2, 2085}});
  EXPECT_TRUE(has(expect("8147", KXCMD_CONNECTION_FAILED, 0).output, "COMMAND."));
  // Only the next put fails. The run goes on to the second command, so both are read and one has
  // failed.
  queueManager->failNext(Step::put, {.result = standin::Result{2, 2053}});
  EXPECT_EQ(expect("9511", KXCMD_COMMAND_FAILED, 2).CommandsFailed, 1);
  // The run ends as a failed connection here, yet both commands have been read; a lost connection,
  // as in EndsWithItsConnection, stops it after the first.
  queueManager->failNext(Step::get, {.result = standin::Result{2, 2016}});
  EXPECT_TRUE(has(expect("9510", KXCMD_CONNECTION_FAILED, 2).output, "2016"));
}

TEST_P(Remote, OpensTheQueuesOfWhicheverQueueManagerItIsLedTo) {
  start();
  succeeds(define("SHOP", wayTo(*queueManager) + " QMNAME(SHOP)"));
  // The asterisk allows the table to lead to a queue manager with another name, so SHOP must not
  // be used as the name of the one that holds the queues.
  kx::setField(parms.QMgrName, "*SHOP");
  const auto result = run("PING QMGR\n", parms);
  EXPECT_EQ(std::pair(result.CommandsSucceeded, result.ReturnCode), std::pair(1, KXCMD_OK)) << result.output;
}

// Whoever repeats a command must know that it may run twice.
TEST_P(Remote, EndsWithItsConnection) {
  // The tool cannot tell a connection lost before the server took the command from one lost after
  // it, so the warning has to be the same. The last member is the server's total over the rows so
  // far: the first row adds no command, the other two add one each.
  const struct {
    Step step;
    standin::Close close;
    const char* message;
    std::size_t commands;
  } cases[] = {
      {Step::put, standin::Close::beforeProcessing, "ZVT9511", 0},
      {Step::put, standin::Close::afterProcessing, "ZVT9511", 1},
      {Step::get, standin::Close::beforeProcessing, "ZVT9510", 2},
  };
  start({.conversationsPerSocket = 0});
  for (const auto& row : cases) {
    queueManager->failNext(row.step, {.close = row.close});
    const auto result = run("DEFINE QLOCAL(A)\nPING QMGR\n", parms);
    for (const char* part : {row.message, "2009", "may have been carried out"})
      EXPECT_TRUE(has(result.output, part)) << part << result.output;
    EXPECT_EQ(std::pair(result.ReturnCode, result.CommandsRead), std::pair(KXCMD_CONNECTION_FAILED, 1));
    EXPECT_EQ(server->commands().size(), row.commands);
  }
}

TEST_P(Remote, TellsOfALostConnectionWhileItWaitsForInput) {
  start();
  converse([&] {
    type("PING QMGR\n");
    // Shows that the command has been answered, so the break hits a tool that waits only for
    // input. Nothing more is typed before ZVT8045 appears.
    await("is there");
    queueManager->breakConnections();
    await("ZVT8045");
  });
  EXPECT_EQ(parms.ReturnCode, KXCMD_CONNECTION_FAILED);
}

TEST_P(Remote, ShowsALateReplyUnderNoOtherCommand) {
  start();
  server->answerWith([](const std::string& command) { return replies({"answer to " + command}); });
  server->holdReplies();
  // Keeps the wait for the held reply short.
  parms.WaitInterval = 1000;
  converse([&] {
    type("ONE\n");
    // The replies are released only after the tool has given up on ONE; earlier they would still
    // be in time.
    await("ZVT8416");
    server->releaseReplies();
    type("TWO\n");
  });
  const auto text = screen.text();
  ASSERT_TRUE(has(text, "answer to ONE")) << text;
  // The answer to the current command comes first, then the heading, and the late answer under it.
  EXPECT_LT(text.find("answer to TWO"), text.find("Replies to earlier commands"));
  EXPECT_LT(text.find("Replies to earlier commands"), text.find("answer to ONE"));
  // ONE had no answer in time and stays a failure, even though its reply was shown later.
  EXPECT_EQ(parms.ReturnCode, KXCMD_COMMAND_FAILED);
}

TEST_P(Remote, BelievesNoLengthOfAReply) {
  start();
  server->answerWith([](const std::string&) {
    auto all = replies({"a line"});
    // The message is cut, but the lengths written inside it stay as they were and now point behind
    // its end.
    all.front().bytes.resize(takesTexts() ? 30 : 74);
    return all;
  });
  const auto result = run("X\n", parms);
  EXPECT_EQ(result.messages(), "9510");
  EXPECT_EQ(std::pair(result.CommandsSucceeded, result.ReturnCode), std::pair(0, KXCMD_CONNECTION_FAILED));
}

TEST_P(Remote, TakesASetWithoutACountForNoSuccess) {
  start();
  server->answerWith([](const std::string&) {
    auto all = standin::textReplies({}, 12, 8);
    // Overwrites the eight characters that hold the count. Both kinds of server send this text
    // form here, and neither run may report success.
    all.front().bytes.replace(18, 8, 8, '?');
    return all;
  });
  const auto result = run("X\n", parms);
  EXPECT_EQ(std::pair(result.CommandsSucceeded, result.ReturnCode), std::pair(0, KXCMD_CONNECTION_FAILED));
}

TEST_P(Remote, SurvivesMutatedReplies) {
  start();
  std::mt19937 random(13);
  server->answerWith([&](const std::string&) {
    auto all = replies({"A(1) B( (2", "second"});
    auto& bytes = all[random() % all.size()].bytes;
    // Changes one to three bytes, and in a quarter of the cases also cuts the message, possibly
    // down to nothing.
    for (auto changes = 1 + random() % 3; changes > 0; --changes)
      bytes[random() % bytes.size()] = static_cast<char>(random());
    if (random() % 4 == 0) bytes.resize(random() % bytes.size());
    return all;
  });
  std::string script;
  for (int round = 0; round < garbageRounds(); ++round) script += "X\n";
  // Some mutated replies will never be accepted; with a longer wait each could hold up the test.
  parms.WaitInterval = 1;
  // Which commands succeed is left open. What counts is that the run gets through its whole input.
  EXPECT_EQ(run(script, parms).CommandsRead, garbageRounds());
}

TEST_F(CommandTest, OneParameterBlockServesBothKindsOfCommandServers) {
  CommandToolParms parms{};
  // Goes from texts to escapes and back, so that a run meets the settings left by a run with the
  // other kind.
  for (const char* productId : {"KXJW09000002", "KXQM09000002", "KXJW09000002"}) {
    const auto server = std::make_shared<standin::CommandServer>();
    const standin::QueueManager queueManager({.productId = productId, .commandServer = server});
    // REPLACE is needed from the second round on, when WAY is already there and leads to the queue
    // manager of the round before.
    succeeds(define("WAY", wayTo(queueManager) + " REPLACE"));
    const auto result = run("PING QMGR\n", parms);
    EXPECT_EQ(result.ReturnCode, KXCMD_OK) << result.output;
    // Hands the block on as the run left it, with the flag for the kind of server among the rest.
    // Each run has to find the kind out anew.
    parms = result;
  }
}

TEST(Formatter, SurvivesAnyValueOfAnyAttribute) {
  std::mt19937 random(14);
  const auto attributes = kx::allAttributes();
  const kx::CommandServerContext context;
  for (int round = 0; round < 10 * garbageRounds(); ++round) {
    // Goes through the attributes in turn, so none is left out once there are as many rounds as
    // attributes.
    const auto id = attributes[static_cast<std::size_t>(round) % attributes.size()].id;
    std::vector<std::int32_t> numbers(random() % 40);
    // The shift by 0 to 31 bits gives small numbers as well as large ones; without it nearly all
    // would be huge.
    for (auto& number : numbers) number = static_cast<std::int32_t>(random()) >> random() % 32;
    const std::string_view bytes(reinterpret_cast<const char*>(numbers.data()), numbers.size() * 4);
    kx::PcfWriter response(kx::responseHeader(static_cast<std::int32_t>(random() % 210)));
    // The same attribute is written as a number, a list, a string, a list of strings and bytes,
    // whatever its proper type. The formatter must not rely on a type that matches the identifier.
    response.integer(id, numbers.empty() ? INT32_MIN : numbers[0]);
    response.integerList(id, numbers);
    response.string(id, bytes, static_cast<std::int32_t>(random() % 1300));
    response.stringList(id, std::vector(random() % 3, bytes), random() % 9);
    response.bytes(id, bytes);
    std::vector<char> message(response.message().begin(), response.message().end());
    // Every other round also damages one byte behind the first 36, so that lengths and types in
    // the parameters can be wrong too.
    if (round % 2 == 0) message[36 + random() % (message.size() - 36)] = static_cast<char>(random());
    EXPECT_TRUE(kx::responseText(context, {message.data(), message.size()}).starts_with("ZVT"));
  }
}

// Where a context does not print, its outputs are escape responses on its reply queue.
TEST_F(CommandTest, OutputsGoToTheReplyQueueOfACommandServer) {
  standin::QueueManager queueManager;
  queueManager.defineQueue("REPLIES");
  Application application(queueManager);
  ASSERT_EQ(application.connect(), done);
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = putOptions(KXPMO_NO_SYNCPOINT);
  kx::CommandServerContext context;
  context.ConnectionHandle = application.hconn;
  // The context keeps pointers to the two local structures, so they have to live as long as it is
  // used.
  context.ReplyDescriptor = &descriptor;
  context.ReplyPutOptions = &options;
  ASSERT_EQ(application.open("REPLIES", KXOO_OUTPUT, &context.ReplyQueue), done);
  EXPECT_EQ(kx::uscExecuteCommand(&context, "PING QMGR"), 8);
  EXPECT_EQ(kx::uscExecuteCommand(&context, "END"), 3008);
  const auto messages = queueManager.messages("REPLIES");
  ASSERT_EQ(messages.size(), 3U);
  kx::PcfReader echo(messages[1].data);
  // The control value says that another message of the same set follows this one.
  EXPECT_EQ(std::pair(echo.header().MsgSeqNumber, echo.header().Control), std::pair(1, KXCFC_NOT_LAST));
  EXPECT_EQ(echo.next()->Parameter, kx::idEscapeType);
  EXPECT_EQ(echo.next()->Data, "E");
  application.disconnect();
}

// ---- Passwords ----

TEST_P(Remote, ShowsAndStoresNoPassword) {
  // The trace goes into the data directory, so the search through all files below takes it in.
  setenv("ZVT_TRACE", ("on,detail,data=-1,file=" + dataDirectory().file("trace")).c_str(), 1);
  dataDirectory().write("client.ini", "TCP:\n  CommsTraceBufferSize=100000\n");
  start({.user = "alice", .password = "QQQQlogon"});
  // The server repeats each command in its reply, so passwords also come back from outside and
  // have to be hidden there too.
  server->answerWith([](const std::string& command) { return replies({"Not understood: " + command}); });
  const std::string good = define("P", "QMNAME(OTHER) CONNAME(h) PASSWORD('QQQQchannel')");
  // Takes passwords through the difficult paths: a value split over two lines, a command with an
  // error behind the password, one that is never closed, and conditions that name a password. The
  // script runs both locally and remotely.
  const std::string script =
      good + "DEFINE AUTHINFO(A) AUTHTYPE(CRLLDAP) CONNAME(h) LDAPPWD('QQQQ+\nQQQQldap')\n" +
      alter("P", "PASSWORD('QQQQ') ?") + "ALTER AUTHINFO(A) AUTHTYPE(CRLLDAP) LDAPPWD(QQQQ\n" +
      "DISPLAY CHANNEL(P) ALL WHERE(PASSWORD EQ 'QQQQ')\nDISPLAY CHANNEL(P)\n"
      "DISPLAY AUTHINFO(*) WHERE(LDAPPWD EQ 'QQQQ')\nDISPLAY AUTHINFO(*) ALL\nPING QMGR\n";
  parms.UserId = "alice";
  parms.Password = "QQQQlogon";
  std::string seen = run(script).output + run(script, parms).output;
  // A connection that fails writes its communications trace.
  queueManager->failNext(Step::get, {.close = standin::Close::beforeProcessing});
  seen += run(good, parms).output + tableBytes();
  for (const auto& file : std::filesystem::recursive_directory_iterator(dataDirectory().path()))
    if (file.is_regular_file())
      seen += dataDirectory().read(file.path().lexically_relative(dataDirectory().path()).string());
  // All passwords here contain QQQQ. Q is hexadecimal 51, so the other two forms find them in
  // dumps, with and without blanks.
  for (const char* form : {"QQQQ", "51515151", "51 51 51 51"})
    EXPECT_FALSE(has(seen, form)) << seen.substr(seen.find(form) - 200, 400);
  // Shows that the traces were really written; without them the search above would pass for want
  // of anything to find.
  EXPECT_TRUE(has(seen, "< Data suppressed >"));
  EXPECT_TRUE(has(seen, "SndExitData: COUNT(1) LENGTH(32)"));
  // Hiding concerns only what is shown: the server gets the command with its password unchanged.
  EXPECT_EQ(server->commands().front() + "\n", good);

  kx::Work work;
  kx::ChannelTable* table = nullptr;
  std::unique_ptr<kx::ChannelDefinition> definition;
  ASSERT_EQ(kx::rcdOpenChannelTable(&work, kx::TableUse::read, "*", &table), 0);
  ASSERT_EQ(kx::rcdReadFirstChannelDef(&work, table, nullptr, &definition), 0);
  // The table bytes did not contain the password as text, yet reading the definition brings it
  // back whole.
  EXPECT_EQ(kx::fieldText(definition->Cd.Password), "QQQQchannel");
  kx::rfiLdapCrlEntry entry{};
  std::size_t count;
  EXPECT_EQ(kx::rfiGetCRLData(table->File.get(), {&entry, 1}, &count), 0);
  // The value was typed as QQQQ+ and QQQQldap on the next line, which join to eight Qs and ldap.
  EXPECT_STREQ(entry.LdapPassword, "QQQQQQQQldap");
  // The file that rfiGetCRLData reads belongs to the table, so the table is closed last.
  kx::rcdCloseChannelTable(&work, table);
}

}  // namespace
