// The database's own switch needs two repairs. Its commit does not flush the log. And after a crash it gives
// identifiers without their lengths and refuses to finish them; its plain interface does that.
#include "tests/transactionmanager/database.h"

#include <db.h>

#include <cstring>
#include <map>
#include <vector>

#include "tests/transactionmanager/transaction_manager.h"

extern "C" const xa_switch_t db_xa_switch;

namespace database {
namespace {

// Null until open() has succeeded, which is also how a repeated open is recognised.
DB_ENV* environment = nullptr;
DB* table = nullptr;
std::map<std::string, DB_TXN*> recovered;  // by the data of their identifiers

// Takes a fixed number of bytes, as they may include zeros and recovered identifiers come without
// lengths.
std::string nameOf(const void* data) {
  return {static_cast<const char*>(data), manager::globalLength + manager::branchLength};
}

// Flushes the whole log whatever the answer is; if that fails, the failure replaces the answer.
int flushed(int answer) {
  return environment->log_flush(environment, nullptr) == 0 ? answer : XAER_RMFAIL;
}

int open(char* directory, int rmid, long flags) {
  if (environment != nullptr) return XA_OK;
  if (const int answer = db_xa_switch.xa_open_entry(directory, rmid, flags); answer != XA_OK) return answer;
  if (db_create(&table, nullptr, DB_XA_CREATE) != 0) return XAER_RMERR;
  // The table brings the environment that the database's own open has set up. It has no file until
  // openTable().
  environment = table->get_env(table);
  return XA_OK;
}

int recover(XID* xids, long count, int, long flags) {
  std::vector<DB_PREPLIST> prepared(static_cast<std::size_t>(count));
  long found = 0;
  // Writes at most count entries. A scan starts anew with TMSTARTRSCAN and otherwise goes on after
  // the last entry given.
  if (environment->txn_recover(environment, prepared.data(), count, &found,
                               (flags & TMSTARTRSCAN) != 0 ? DB_FIRST : DB_NEXT) != 0)
    return XAER_RMERR;
  for (long i = 0; i < found; ++i) {
    const DB_PREPLIST& branch = prepared[static_cast<std::size_t>(i)];
    xids[i] = {manager::formatId, manager::globalLength, manager::branchLength, {}};
    std::memcpy(xids[i].data, branch.gid, sizeof xids[i].data);
    recovered[nameOf(branch.gid)] = branch.txn;
  }
  return static_cast<int>(found);
}

template <bool commits>
int finish(XID* xid, int rmid, long flags) {
  // Takes the handle out of the map, because it must not be used again after commit or abort, even
  // a failed one. A branch that was not recovered goes to the database's own switch.
  const auto branch = recovered.extract(nameOf(xid->data));
  if (branch.empty())
    return flushed(
        (commits ? db_xa_switch.xa_commit_entry : db_xa_switch.xa_rollback_entry)(xid, rmid, flags));
  DB_TXN* transaction = branch.mapped();
  const int failure = commits ? transaction->commit(transaction, 0) : transaction->abort(transaction);
  return flushed(failure == 0 ? XA_OK : XAER_RMFAIL);
}

// The database reads and writes the string's own memory, so the string must outlive the item and
// already have the size to be filled.
DBT itemOf(std::string& bytes) {
  DBT item{};
  item.data = bytes.data();
  item.ulen = item.size = static_cast<u_int32_t>(bytes.size());
  item.flags = DB_DBT_USERMEM;
  return item;
}

}  // namespace

const xa_switch_t xaSwitch = [] {
  // A copy, in which the entries not replaced below still lead straight to the database.
  xa_switch_t entries = db_xa_switch;
  entries.xa_open_entry = open;
  entries.xa_recover_entry = recover;
  entries.xa_commit_entry = finish<true>;
  entries.xa_rollback_entry = finish<false>;
  return entries;
}();

bool openTable() {
  // The flush puts the table's creation on disk, so it survives a crash.
  return table->open(table, nullptr, "orders", nullptr, DB_BTREE, DB_CREATE | DB_AUTO_COMMIT, 0600) == 0 &&
         flushed(XA_OK) == XA_OK;
}

void closeTable() {
  table->close(table, 0);
}

bool write(std::string key, std::string value) {
  DBT keyItem = itemOf(key), valueItem = itemOf(value);
  return table->put(table, nullptr, &keyItem, &valueItem, 0) == 0;
}

std::string read(std::string key) {
  std::string value(100, '\0');
  DBT keyItem = itemOf(key), valueItem = itemOf(value);
  const int failure = table->get(table, nullptr, &keyItem, &valueItem, 0);
  // A missing key reads as empty, while another failure, such as a value of more than 100 bytes,
  // reads as its error text.
  if (failure != 0) return failure == DB_NOTFOUND ? "" : db_strerror(failure);
  // The get has set size to the length of the value, so the rest of the buffer is cut off.
  return value.substr(0, valueItem.size);
}

}  // namespace database
