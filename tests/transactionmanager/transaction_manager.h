// A transaction manager for one thread.
//
//   manager::TransactionManager transactions(decisionFile);
//   transactions.open(xaSwitch, "qmname=QM1");
//   transactions.begin();
//   ... work ...
//   transactions.commit();
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "tests/transactionmanager/xa.h"

namespace manager {

// All its identifiers have this form.
constexpr long formatId = 0x544D;
constexpr long globalLength = 16;
constexpr long branchLength = 1;

enum class Outcome {
  committed,
  rolledBack,
  awaitsRecovery,  // decided, but a resource manager could not be told
  unknown,         // the only resource manager was lost while it decided
  damaged,         // a resource manager says that it has rolled back what was to be committed
};

class TransactionManager {
 public:
  // Without a file, nothing is remembered for a recovery.
  explicit TransactionManager(std::string decisionFile = {});
  ~TransactionManager();
  TransactionManager(const TransactionManager&) = delete;
  TransactionManager& operator=(const TransactionManager&) = delete;

  // Resource managers are numbered from 1. These give XA_OK, or the first other answer.
  int open(const xa_switch_t* entries, std::string info);
  int reopen();
  int close();
  int begin();
  int suspend();
  int resume();

  Outcome commit();
  Outcome commitInOnePhase();  // with one resource manager
  int rollBack();

  // Commits the prepared branches that the file names, and rolls the others back.
  int recover();
  int branchesInDoubt();  // below 0: the answer of a resource manager that cannot tell

  std::function<void(const std::string& step)> afterStep;  // "prepare 2", "decision"

  // For ax_reg and ax_unreg.
  int registerResource(int rmid, XID* xid);
  int unregistered = 0;

 private:
  enum class Part { none, active, suspended, ended, prepared };
  struct Resource {
    const xa_switch_t* entries;
    std::string info;
    int rmid;
    Part part = Part::none;

    bool registersItself() const { return (entries->flags & TMREGISTER) != 0; }
  };
  using BranchEntry = int (*xa_switch_t::*)(XID*, int, long);

  XID branchOf(const Resource& resource) const;
  int done(const char* step, const Resource& resource, int answer) const;
  int call(const char* step, const Resource& resource, BranchEntry entry, long flags) const;
  int endAll(long flags);
  bool prepareAll();
  bool writeDecision() const;
  std::set<std::string> readDecisions() const;
  int scan(const Resource& resource, std::vector<XID>* found) const;

  const std::string decisionFile_;
  std::vector<Resource> resources_;
  std::string transaction_;  // empty outside of one
  bool suspended_ = false;
};

}  // namespace manager
