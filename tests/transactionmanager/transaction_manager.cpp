/*
 * Drives a two-phase commit over the resource managers opened on it, from one thread. begin names
 * a global transaction and starts a branch at each resource manager that does not register itself;
 * the others join through ax_reg, which finds the manager by a thread-local pointer. The part kept
 * for each resource manager tells the later steps which branches still have to be ended, prepared,
 * committed or rolled back. commit ends and prepares the branches and forces its decision to the
 * file before it tells anyone to commit. After a crash, recover compares the branches still
 * prepared with that file.
 */
#include "tests/transactionmanager/transaction_manager.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <fstream>
#include <utility>

namespace manager {
namespace {

// ax_reg and ax_unreg are plain C functions that get no manager, so they look here for the one of
// the calling thread.
thread_local TransactionManager* ofThisThread = nullptr;

// Eight hex digits of the process id and eight of a counter give the 16 characters of
// globalLength: process 4660 starts with "0000123400000001". The counter is atomic because
// managers on several threads share it.
std::string newTransaction() {
  static std::atomic<unsigned> count = 0;
  char name[globalLength + 1];
  std::snprintf(name, sizeof name, "%08x%08x", static_cast<unsigned>(getpid()), ++count);
  return name;
}

// Lets a loop go on to the remaining resource managers after a failure and still report the first
// one.
void keepFirst(int* result, int answer) {
  if (*result == XA_OK) *result = answer;
}

bool saysRolledBack(int answer) {
  return answer >= XA_RBBASE && answer <= XA_RBEND;
}

}  // namespace

TransactionManager::TransactionManager(std::string decisionFile) : decisionFile_(std::move(decisionFile)) {
  ofThisThread = this;
}

TransactionManager::~TransactionManager() {
  ofThisThread = nullptr;
}

// The branches of one transaction share the first 16 bytes and differ in byte 16, which holds the
// number of the resource manager.
XID TransactionManager::branchOf(const Resource& resource) const {
  XID xid{formatId, globalLength, branchLength, {}};
  transaction_.copy(xid.data, globalLength);
  xid.data[globalLength] = static_cast<char>(resource.rmid);
  return xid;
}

// Runs after the resource manager has answered and before the manager acts on the answer, so a
// hook that kills the process leaves exactly that state for a recovery.
int TransactionManager::done(const char* step, const Resource& resource, int answer) const {
  if (afterStep) afterStep(std::string(step).append(" ").append(std::to_string(resource.rmid)));
  return answer;
}

int TransactionManager::call(const char* step, const Resource& resource, BranchEntry entry,
                             long flags) const {
  XID xid = branchOf(resource);
  return done(step, resource, (resource.entries->*entry)(&xid, resource.rmid, flags));
}

// ---- Resource managers ----

int TransactionManager::open(const xa_switch_t* entries, std::string info) {
  // The number is taken from the size before the insertion, so the first one gets 1. The entry
  // stays in the list even if the open fails, which lets reopen try it again.
  Resource& added =
      resources_.emplace_back(Resource{entries, std::move(info), static_cast<int>(resources_.size()) + 1});
  return done("open", added, entries->xa_open_entry(added.info.data(), added.rmid, TMNOFLAGS));
}

int TransactionManager::reopen() {
  int result = XA_OK;
  for (Resource& each : resources_)
    keepFirst(&result, each.entries->xa_open_entry(each.info.data(), each.rmid, TMNOFLAGS));
  return result;
}

int TransactionManager::close() {
  int result = XA_OK;
  // The list is emptied first, so a later open counts from 1 again.
  for (Resource& each : std::exchange(resources_, {}))
    keepFirst(&result,
              done("close", each, each.entries->xa_close_entry(each.info.data(), each.rmid, TMNOFLAGS)));
  return result;
}

// ---- The work of a transaction ----

int TransactionManager::begin() {
  transaction_ = newTransaction();
  for (Resource& each : resources_) each.part = Part::none;
  return resume();
}

int TransactionManager::suspend() {
  suspended_ = true;
  return endAll(TMSUSPEND);
}

int TransactionManager::resume() {
  suspended_ = false;
  int result = XA_OK;
  for (Resource& each : resources_) {
    // These start their branch in registerResource, at their first work.
    if (each.registersItself()) continue;
    const int answer = call("start", each, &xa_switch_t::xa_start_entry,
                            each.part == Part::suspended ? TMRESUME : TMNOFLAGS);
    // A failed start leaves the part as it was, so endAll does not end a branch that never began.
    if (answer == XA_OK) each.part = Part::active;
    keepFirst(&result, answer);
  }
  return result;
}

int TransactionManager::registerResource(int rmid, XID* xid) {
  Resource& resource = resources_.at(static_cast<std::size_t>(rmid - 1));
  if (!resource.registersItself() || resource.part == Part::active) return TMER_PROTO;
  if (transaction_.empty() || suspended_) {
    // A format of -1 is the null XID: the work belongs to no global transaction. The part stays
    // unchanged, so the commit passes this resource manager over.
    xid->formatID = -1;
    return TM_OK;
  }
  *xid = branchOf(resource);
  const Part before = std::exchange(resource.part, Part::active);
  return done("register", resource, before == Part::suspended ? TM_RESUME : TM_OK);
}

// With TMSUSPEND this takes the active branches, with TMSUCCESS the suspended ones too, which end
// without being resumed. The part moves on even after a bad answer, so that rollBack still reaches
// the branch.
int TransactionManager::endAll(long flags) {
  int result = XA_OK;
  for (Resource& each : resources_) {
    if (each.part != Part::active && (each.part != Part::suspended || flags == TMSUSPEND)) continue;
    keepFirst(&result, call("end", each, &xa_switch_t::xa_end_entry, flags));
    each.part = flags == TMSUSPEND ? Part::suspended : Part::ended;
  }
  return result;
}

// ---- Its outcome ----

bool TransactionManager::prepareAll() {
  for (Resource& each : resources_) {
    if (each.part != Part::ended) continue;
    const int answer = call("prepare", each, &xa_switch_t::xa_prepare_entry, TMNOFLAGS);
    if (answer == XA_OK) each.part = Part::prepared;
    // Such a branch is finished and must get no second call. Any other refusal leaves it at ended,
    // for rollBack to deal with.
    if (answer == XA_RDONLY || saysRolledBack(answer)) each.part = Part::none;
    if (answer != XA_OK && answer != XA_RDONLY) return false;
  }
  return true;
}

// The line must be on disk before the first branch commits, since recover rolls back what the file
// does not name. If the open fails, write gets -1 and fails as well, and the answer is false.
bool TransactionManager::writeDecision() const {
  if (decisionFile_.empty()) return true;
  const int file = ::open(decisionFile_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  const std::string line = transaction_ + "\n";
  const bool written =
      write(file, line.data(), line.size()) == static_cast<ssize_t>(line.size()) && fsync(file) == 0;
  ::close(file);
  if (afterStep) afterStep("decision");
  return written;
}

Outcome TransactionManager::commit() {
  // The order matters: each step runs only if the one before it succeeded, and up to here
  // everything can still be rolled back.
  if (endAll(TMSUCCESS) != XA_OK || !prepareAll() || !writeDecision()) {
    rollBack();
    return Outcome::rolledBack;
  }
  Outcome outcome = Outcome::committed;
  for (Resource& each : resources_) {
    if (std::exchange(each.part, Part::none) != Part::prepared) continue;
    const int answer = call("commit", each, &xa_switch_t::xa_commit_entry, TMNOFLAGS);
    // Damaged outweighs the rest: XAER_RMFAIL from one and XAER_RMERR from another give damaged,
    // in either order.
    if (answer != XA_OK && outcome != Outcome::damaged)
      outcome = answer == XAER_RMFAIL ? Outcome::awaitsRecovery : Outcome::damaged;
  }
  transaction_.clear();
  return outcome;
}

// There is no prepare and no decision in the file, because the single resource manager decides by
// itself. If it never registered, nothing is called and the outcome is committed.
Outcome TransactionManager::commitInOnePhase() {
  if (endAll(TMSUCCESS) != XA_OK) {
    rollBack();
    return Outcome::rolledBack;
  }
  Resource& only = resources_.at(0);
  const bool tookPart = std::exchange(only.part, Part::none) != Part::none;
  const int answer = tookPart ? call("commit", only, &xa_switch_t::xa_commit_entry, TMONEPHASE) : XA_OK;
  transaction_.clear();
  if (answer == XA_OK) return Outcome::committed;
  return answer == XAER_RMERR || saysRolledBack(answer) ? Outcome::rolledBack : Outcome::unknown;
}

// Branches must be ended before they can be rolled back. After a failed commit most are ended
// already, and endAll skips them.
int TransactionManager::rollBack() {
  endAll(TMSUCCESS);
  int result = XA_OK;
  for (Resource& each : resources_)
    if (std::exchange(each.part, Part::none) != Part::none)
      keepFirst(&result, call("rollback", each, &xa_switch_t::xa_rollback_entry, TMNOFLAGS));
  transaction_.clear();
  return result;
}

// ---- Recovery ----

std::set<std::string> TransactionManager::readDecisions() const {
  std::set<std::string> decisions;
  std::ifstream file(decisionFile_);
  for (std::string line; std::getline(file, line);) decisions.insert(line);
  return decisions;
}

// TMSTARTRSCAN starts the scan and the later calls continue it. Seven branches come as 5 and 2,
// exactly five as 5 and 0; a batch that is not full ends the loop.
int TransactionManager::scan(const Resource& resource, std::vector<XID>* found) const {
  constexpr int atOnce = 5;
  for (long flags = TMSTARTRSCAN;; flags = TMNOFLAGS) {
    XID some[atOnce];
    const int count = resource.entries->xa_recover_entry(some, atOnce, resource.rmid, flags);
    if (count < 0) return count;
    found->insert(found->end(), some, some + count);
    if (count < atOnce) return XA_OK;
  }
}

int TransactionManager::recover() {
  const std::set<std::string> decisions = readDecisions();
  int result = XA_OK;
  for (const Resource& each : resources_) {
    std::vector<XID> found;
    keepFirst(&result, scan(each, &found));
    for (XID& xid : found) {
      // The byte of the branch is left out, as one decision holds for all branches of its
      // transaction.
      const bool commits = decisions.contains({xid.data, static_cast<std::size_t>(xid.gtrid_length)});
      const auto finish = commits ? each.entries->xa_commit_entry : each.entries->xa_rollback_entry;
      keepFirst(&result, finish(&xid, each.rmid, TMNOFLAGS));
    }
  }
  return result;
}

// Counts branches, not transactions: one that is prepared at two resource managers counts twice.
int TransactionManager::branchesInDoubt() {
  std::vector<XID> found;
  for (const Resource& each : resources_)
    if (const int answer = scan(each, &found); answer != XA_OK) return answer;
  return static_cast<int>(found.size());
}

}  // namespace manager

int ax_reg(int rmid, XID* xid, long flags) {
  if (manager::ofThisThread == nullptr || flags != TMNOFLAGS) return TMER_PROTO;
  return manager::ofThisThread->registerResource(rmid, xid);
}

// Only counts the call; no part changes.
int ax_unreg(int, long flags) {
  if (manager::ofThisThread == nullptr || flags != TMNOFLAGS) return TMER_PROTO;
  ++manager::ofThisThread->unregistered;
  return TM_OK;
}
