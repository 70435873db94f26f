/*
 * Checks how connections are created, found again, refused and deleted for one thread, and how the
 * call history wraps. A create that yields a record leaves it held by the caller, so the tests
 * pair it with release, while connect returns one that is ready for use. Connections bound to the
 * thread hang in its chain, which the tests inspect to see that nothing stays behind. They also
 * set record flags by hand to reach states such as a broken connection. The work area outlives a
 * single test, so changes to it are undone at the end.
 */
#include <cstdlib>
#include <string>
#include <vector>

#include "lib/client/connection/exit_context.h"
#include "lib/client/records/object_handles.h"
#include "tests/client/connection/client_thread.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

constexpr std::uint32_t boundToThread = KXCNO_HANDLE_SHARE_NONE;
constexpr std::uint32_t notBlocking = KXCNO_HANDLE_SHARE_NO_BLOCK;

// Gives back the hold that create leaves on a record, using the token that came with it. Until
// then the record's Owner is the work area.
void release(Work* work, const Created& created) {
  rccReleaseConnection(work, created.record, created.token);
}

TEST(Connections, AreOneForEachQueueManagerOfAThread) {
  Work* work = useClient();
  RKXC* first = connect(work, boundToThread, "QM1");

  const Created again = create(work, boundToThread, "QM1");
  EXPECT_EQ(again.outcome, (Outcome{KXCC_WARNING, KXRC_ALREADY_CONNECTED}));
  EXPECT_EQ(again.record, first);
  EXPECT_FALSE(again.needsConnecting);
  EXPECT_EQ(first->Owner, work);
  release(work, again);
  EXPECT_EQ(first->Owner, nullptr);

  RKXC* other = connect(work, boundToThread, "QM2");
  // Asks for the queue manager of the first connection, yet gets a record of its own, because a
  // shareable connection does not belong to the thread. It is therefore absent from the chain
  // checked next.
  RKXC* shareable = connect(work, notBlocking, "QM1");
  EXPECT_EQ(work->Thread->connectionChain, first);
  EXPECT_EQ(first->Next, other);
  EXPECT_EQ(other->Next, nullptr);
  for (const RKXC* connection : {first, other, shareable})
    EXPECT_EQ(disconnect(work, connection->Hconn), done);
  EXPECT_EQ(work->Thread->connectionChain, nullptr);
}

TEST(Connections, OfATransactionManagerTolerateNoOtherQueueManager) {
  Work* work = useClient();
  RKXC* first = connect(work, boundToThread, "QM1");
  const Outcome refused = failed(KXRC_OTHER_QUEUE_MANAGER_CONNECTED);
  EXPECT_EQ(create(work, boundToThread, "QM2", true).outcome, refused);

  // The application may have asked for any queue manager, and got the one that the transaction manager names.
  std::memcpy(first->AcceptedQMgrName, QMgrName("QM9").text, sizeof first->AcceptedQMgrName);
  // The match goes by the name that the queue manager gave on accepting, so a request for QM9
  // finds the record that was connected as QM1.
  const Created adopted = create(work, boundToThread, "QM9", true);
  EXPECT_EQ(adopted.record, first);
  release(work, adopted);

  // While a transaction is open, even a request without the transaction manager's argument is
  // refused for a second queue manager.
  first->Flags |= connTransactionOpen;
  EXPECT_EQ(create(work, boundToThread, "QM2").outcome, refused);
  // Without this flag the connection is the transaction manager's alone. The application's first
  // connect then takes it over and succeeds without the warning about being connected already, and
  // without connecting again.
  first->Flags &= ~connEstablished;
  const Created application = create(work, boundToThread, "QM1");
  EXPECT_EQ(application.outcome, done);
  EXPECT_FALSE(application.needsConnecting);
  EXPECT_NE(first->Flags & connEstablished, 0U);
  release(work, application);
  disconnect(work, first->Hconn);
}

TEST(Connections, StartAfreshOnceBroken) {
  Work* work = useClient();
  RKXC* connection = connect(work, boundToThread);
  RMOH* object = newObjectHandle();
  Outcome outcome;
  rccAddObjectHandle(connection, object, &outcome.compCode, &outcome.reason);
  const std::int32_t handle = object->ClientHandle;
  // Leaves marks of the old life in the record, so that the checks below can tell what a fresh
  // start clears and what it keeps.
  connection->Flags |= connBroken | connClientConversion | connUnitOfWorkLost;
  connection->Reconnect = {KXCC_FAILED, KXRC_RECONNECT_FAILED};
  connection->ConvClassNumber = 1;

  {
    const LockedConnection verb(work, connection->Hconn);
    const ExitContextScope context(work, connection);
    // A broken record cannot be started afresh while a verb of this thread still holds it.
    EXPECT_EQ(create(work, boundToThread).outcome, failed(KXRC_CALL_IN_PROGRESS));
  }
  constexpr std::uint32_t newOptions = boundToThread | KXCNO_NO_CONVERSATION_SHARING;
  const Created again = create(work, newOptions);
  EXPECT_EQ(again.outcome, done);
  EXPECT_EQ(again.record, connection);
  EXPECT_TRUE(again.needsConnecting);
  EXPECT_EQ(connection->ConnectOptions, newOptions);
  EXPECT_EQ(connection->ConvClassNumber, 0);
  // Of the three flags set above only this one outlasts the restart.
  EXPECT_EQ(connection->Flags, connClientConversion);
  EXPECT_EQ(connection->pSess, nullptr);
  EXPECT_EQ(connection->Reconnect.Reason, KXRC_NONE);
  // The object handle belonged to the old life of the connection, so it must no longer lead
  // anywhere.
  EXPECT_EQ(rccFindObjectHandle(work, connection, &handle, &outcome.compCode, &outcome.reason), nullptr);
  release(work, again);

  connection->Flags |= connBroken;
  // A transaction manager is told of the break instead of getting a fresh start. The record still
  // comes back held, so it has to be released even after it is deleted.
  const Created forTransactions = create(work, boundToThread, "QM1", true);
  EXPECT_EQ(forTransactions.outcome, failed(KXRC_CONNECTION_BROKEN));
  ASSERT_EQ(forTransactions.record, connection);
  rccDeleteConnection(work, connection);
  release(work, forTransactions);
  EXPECT_EQ(work->Thread->connectionChain, nullptr);
}

TEST(Connections, AreNotMadeByChannelExits) {
  Work* work = useClient();
  work->ExitCallFlags = workInChannelExit;
  const Created created = create(work, notBlocking);
  EXPECT_EQ(created.outcome, failed(KXRC_NOT_ALLOWED_HERE));
  EXPECT_EQ(created.record, nullptr);
  // Later tests on this thread get the same work area and would be refused as well if the flag
  // stayed.
  work->ExitCallFlags = 0;
}

ApiExitDefinition apiExit(const char* module) {
  ApiExitDefinition exit{};
  std::strcpy(exit.Name, "sample");
  std::strcpy(exit.Function, "sampleApiExit");
  std::strcpy(exit.Module, module);
  exit.Data[0] = '1';
  return exit;
}

TEST(Connections, ComeWithTheirApiExitsOrNotAtAll) {
  const TemporaryDirectory errorLog;
  setenv("ZVT_DATA_DIRECTORY", errorLog.path().c_str(), 1);
  Work* work = useClient();
  const ApiExitDefinition exits[] = {apiExit(KX_BUILD_DIRECTORY "/sample_api_exit"), apiExit("/missing")};
  // Count hides the second entry, whose module does not exist, until it is raised to 2 below.
  ApiExitDefinitions definitions{.Count = 1, .Entries = exits};
  work->Configuration.ApiExits = &definitions;

  RKXC* connection = connect(work, notBlocking);
  EXPECT_EQ(connection->ApiExits.Count, 1);
  EXPECT_EQ(connection->ApiExitFlags, apiExitsLoaded);
  EXPECT_NE(connection->Flags & connClientConversion, 0U);
  EXPECT_EQ(work->ExitNesting, 0);
  disconnect(work, connection->Hconn);

  definitions.Count = 2;
  // An exit that cannot be loaded fails the whole create, for both kinds of sharing, and must
  // leave no half-made record in the chain or as the current connection.
  for (const std::uint32_t sharing : {boundToThread, notBlocking}) {
    const Created created = create(work, sharing);
    EXPECT_EQ(created.outcome, failed(KXRC_UNEXPECTED_ERROR));
    EXPECT_EQ(created.record, nullptr);
    EXPECT_EQ(work->CurrentConnection, nullptr);
    EXPECT_EQ(work->Thread->connectionChain, nullptr);
  }
  // The definitions are locals of this test, so the pointer must go before they do.
  work->Configuration.ApiExits = nullptr;
}

TEST(CallHistory, KeepsEntriesWholeAtItsEnd) {
  setenv("ZVT_KXI_CALLHIST_SIZE", "10", 1);  // too small, so 32
  CallHistory history = makeCallHistory();
  ASSERT_EQ(history.Size, 32U);
  // Fills words 0 to 30. The next entry has five words and starts at 31, so it runs on to word 35,
  // beyond Size, instead of being split; only then does the position return to 0.
  for (std::uint32_t i = 0; i < 31; ++i) appendCallHistory(history, {i});
  appendCallHistory(history, {1, 2, 3, 4, 5});
  EXPECT_EQ(history.Position, 0U);
  EXPECT_EQ(history.Words[35], 5U);
  appendCallHistory(history, {historyStart(0x2D, 0xAB123456), historyEnd(0x2D, 2, 2009)});
  // The start word joins the first argument with the low 24 bits of the second, so 0xAB is
  // dropped. The end word has 0x2D + 1 = 0x2E on top, then 02, then 2009 as 0x07D9.
  EXPECT_EQ(history.Words[0], 0x2D123456U);
  EXPECT_EQ(history.Words[1], 0x2E0207D9U);
  EXPECT_EQ(history.Position, 2U);
}

}  // namespace
}  // namespace kx
