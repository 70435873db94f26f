// Gets an order from the queue ORDERS, books it in a database and puts a receipt to the queue RECEIPTS, all
// in one global transaction.
//
//   order_application static|dynamic XA_INFO DIRECTORY work STEP   dies after that step; 0: after none
//   order_application static|dynamic XA_INFO DIRECTORY recover
//
// It prints each step, the outcome, and at its end what is booked and how many branches are in doubt.

// The transaction manager's own header comes first, as in any program that has one.
#include "tests/transactionmanager/xa.h"
//
#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>

#include "tests/transactionmanager/database.h"
#include "tests/transactionmanager/transaction_manager.h"

// The database takes its own mutexes in changing orders.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "deadlock:libdb-5.3.so";
}

namespace {

int stepsLeft = 0;

void stepDone(const std::string& step) {
  std::printf("%s\n", step.c_str());
  std::fflush(stdout);
  if (--stepsLeft == 0) std::raise(SIGKILL);
}

void require(bool holds, const char* what) {
  if (holds) return;
  std::printf("failed: %s\n", what);
  std::exit(1);
}

KXOD queueNamed(std::string_view name) {
  KXOD descriptor = KXOD_DEFAULT;
  name.copy(descriptor.ObjectName, sizeof descriptor.ObjectName);
  return descriptor;
}

void bookOrder() {
  KXHCONN connection = KXHCONN_NONE;
  KXHOBJ orders = KXHOBJ_NONE;
  std::int32_t compCode, reason, length = 0;
  KXCONN("STANDIN", &connection, &compCode, &reason);
  KXOD queue = queueNamed("ORDERS");
  KXOPEN(connection, &queue, KXOO_INPUT_SHARED, &orders, &compCode, &reason);
  char order[100];
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO getOptions = KXGMO_DEFAULT;
  getOptions.Options = KXGMO_SYNCPOINT;
  KXGET(connection, orders, &descriptor, &getOptions, sizeof order, order, &length, &compCode, &reason);
  require(compCode == KXCC_OK, "get");
  stepDone("get");

  require(database::write("order", {order, static_cast<std::size_t>(length)}), "write");
  stepDone("write");

  queue = queueNamed("RECEIPTS");
  KXPMO putOptions = KXPMO_DEFAULT;
  putOptions.Options = KXPMO_SYNCPOINT;
  descriptor.Persistence = KXPER_PERSISTENT;
  KXPUT1(connection, &queue, &descriptor, &putOptions, length, order, &compCode, &reason);
  require(compCode == KXCC_OK, "put");
  stepDone("put");
  KXDISC(&connection, &compCode, &reason);
}

void work(manager::TransactionManager& transactions) {
  require(transactions.begin() == XA_OK, "begin");
  bookOrder();
  const manager::Outcome outcome = transactions.commit();
  const char* const names[]{"committed", "rolled back", "awaits recovery", "unknown", "damaged"};
  std::printf("%s\n", names[static_cast<int>(outcome)]);
  if (outcome == manager::Outcome::committed) return;
  require(transactions.reopen() == XA_OK, "open again");
  require(transactions.recover() == XA_OK, "recover on the same thread");
}

std::string booked(manager::TransactionManager& transactions) {
  const auto afterStep = std::exchange(transactions.afterStep, {});
  require(transactions.begin() == XA_OK, "begin to read");
  const std::string order = database::read("order");
  require(transactions.rollBack() == XA_OK, "end reading");
  transactions.afterStep = afterStep;
  return order;
}

}  // namespace

int main(int count, char** arguments) {
  require(count >= 5, "arguments");
  const std::string directory = arguments[3];
  const bool works = std::string_view(arguments[4]) == "work";
  if (count > 5) stepsLeft = std::atoi(arguments[5]);

  manager::TransactionManager transactions(directory + "/decisions");
  transactions.afterStep = stepDone;
  require(transactions.open(kxXaSwitch(std::string_view(arguments[1]) == "dynamic"), arguments[2]) == XA_OK,
          "open the queue manager");
  require(transactions.open(&database::xaSwitch, directory) == XA_OK, "open the database");
  require(transactions.recover() == XA_OK, "recover");
  require(database::openTable(), "open the table");
  if (works) work(transactions);

  const int inDoubt = transactions.branchesInDoubt();
  std::printf("booked \"%s\", in doubt %d\n", booked(transactions).c_str(), inDoubt);
  database::closeTable();
  require(transactions.close() == XA_OK, "close");
  return 0;
}
