/*
 * Checks how a unit of work settles on its transaction model, how transaction identifiers are
 * traced, and how a resource manager's number leads to the thread's connection. Registration goes
 * through a relay that the tests supply; it checks its arguments and gives the answer planted for
 * the case. The lookups report a refusal but may still return the record.
 */
#include "lib/client/connection/transaction_model.h"

#include <string>
#include <vector>

#include "platform/common/trace.h"
#include "tests/client/connection/client_thread.h"

namespace kx {
namespace {

constexpr std::int32_t rmid = 4;

// The relay is a plain function and cannot capture anything, so its answer, transaction and
// connection are kept in these variables. The addresses of the first two double as the two routine
// pointers that it must be handed.
std::int32_t relayAnswer = 0;
XID32 relayTransaction{};
const RKXC* registering = nullptr;

std::int32_t relay(std::int32_t forRmid, XID32* transaction, std::int32_t, void* axReg, void* axUnreg) {
  EXPECT_EQ(forRmid, rmid);
  EXPECT_EQ(axReg, &relayAnswer);
  EXPECT_EQ(axUnreg, &relayTransaction);
  // The flag must be set while the relay runs, so that verbs arriving during registration are let
  // through.
  EXPECT_NE(registering->Flags & connInRegistration, 0U);
  *transaction = relayTransaction;
  return relayAnswer;
}

TEST(TransactionModel, IsSettledOnceForEachUnitOfWork) {
  constexpr std::uint32_t xa = transactionXaModel;
  constexpr std::uint32_t dynamic = xa | transactionXaOpenDone;
  const struct {
    const char* what;
    std::uint32_t flags;
    std::int32_t relayAnswer;
    std::int32_t result;
    std::uint32_t added;
  } cases[] = {
      {"the application's own", 0, 0, 0, transactionLocalModel | transactionModelSettled},
      {"static registration", xa, 0, KXRC_SYNCPOINT_REFUSED, 0},
      {"dynamic registration", dynamic, 0, 0, transactionModelSettled},
      {"refused registration", dynamic, -4, KXRC_SYNCPOINT_REFUSED, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    RKXC connection;
    connection.TransactionFlags = c.flags;
    connection.Rmid = rmid;
    connection.Relay = relay;
    connection.AxReg = &relayAnswer;
    connection.AxUnreg = &relayTransaction;
    registering = &connection;
    relayAnswer = c.relayAnswer;
    EXPECT_EQ(rcxaCheckTxnModel(&connection), c.result);
    EXPECT_EQ(connection.TransactionFlags, c.flags | c.added);
    // The registration flag must be gone afterwards, also where the relay refused.
    EXPECT_EQ(connection.Flags, 0U);
  }
}

TEST(TransactionModel, TracesIdentifiersWithinTheirRoom) {
  std::vector<std::string> lines;
  setTraceSink([&](std::string_view line) { lines.emplace_back(line.substr(line.find("XID: "))); });
  // The last escape ends before z, which is no hexadecimal digit, so the data are the bytes 1F A0
  // 7A: two for gtrid and one for bqual.
  XID32 transaction{.formatID = 1, .gtrid_length = 2, .bqual_length = 1, .data = "\x1F\xA0z"};
  traceTransaction(transaction);
  transaction.gtrid_length = 1000000;
  transaction.bqual_length = -5;
  traceTransaction(transaction);
  traceTransaction({.formatID = -1, .gtrid_length = 0, .bqual_length = 0, .data = {}});
  setTraceSink({});

  ASSERT_EQ(lines.size(), 8U);
  EXPECT_EQ(lines[0], "XID: formatID 1, gtrid_length 2, bqual_length 1");
  EXPECT_EQ(lines[1], "XID: gtrid [1FA0]");
  EXPECT_EQ(lines[2], "XID: bqual [7A]");
  // Three lengths and formats of four bytes each, lowest byte first, come before the three bytes
  // of data: 15 bytes, or 30 digits.
  EXPECT_EQ(lines[3], "XID: [0100000002000000010000001FA07A]");
  // The claimed length of 1000000 is cut to 64 bytes, which makes 128 digits.
  EXPECT_EQ(lines[5].size(), std::string("XID: gtrid []").size() + 2 * 64);
  EXPECT_EQ(lines[7], "XID: [NULL]");
}

TEST(TransactionModel, LeadsToTheThreadsConnection) {
  Work* work = useClient();
  Outcome outcome;
  EXPECT_EQ(rccFindTaskConnection(work, &outcome.compCode, &outcome.reason), nullptr);
  RKXC* connection = connect(work, KXCNO_HANDLE_SHARE_NONE);
  const auto find = [&](std::int32_t wanted) {
    // Cleared before each lookup, so that a session left by an earlier one cannot pass for a
    // result.
    work->pSess = nullptr;
    RKXC* found = rccFindXaConnection(work, wanted, &outcome.compCode, &outcome.reason);
    EXPECT_EQ(work->pSess, outcome == done ? connection->pSess : nullptr);
    return found;
  };
  EXPECT_EQ(find(0), nullptr);
  EXPECT_EQ(outcome, failed(KXRC_CONNECTION_HANDLE_INVALID));
  connection->Rmid = rmid;
  EXPECT_EQ(find(rmid), connection);
  EXPECT_EQ(outcome, done);
  {
    const LockedConnection verb(work, connection->Hconn);
    // A verb in progress refuses the lookup but does not hide the record. The registration flag
    // lifts the refusal, since the resource manager is then called from inside that very verb.
    EXPECT_EQ(find(rmid), connection);
    EXPECT_EQ(outcome, failed(KXRC_CALL_IN_PROGRESS));
    connection->Flags |= connInRegistration;
    EXPECT_EQ(find(rmid), connection);
    EXPECT_EQ(outcome, done);
    connection->Flags &= ~connInRegistration;
  }
  connection->Flags |= connBroken;
  EXPECT_EQ(rccFindTaskConnection(work, &outcome.compCode, &outcome.reason), connection);
  EXPECT_EQ(outcome, failed(KXRC_CONNECTION_BROKEN));
  disconnect(work, connection->Hconn);
}

}  // namespace
}  // namespace kx
