// The bracket around exits and hooks that run in the middle of a verb and may call verbs themselves.
#pragma once

namespace kx {

struct RKXC;
struct RSES;
struct Work;

struct ExitContext {
  RSES* Session;
  RKXC* Connection;
};

void rreqEnterExitContext(Work* work, RKXC* connection, ExitContext* saved);
void rreqLeaveExitContext(Work* work, RKXC* connection, const ExitContext* saved);

class ExitContextScope {
 public:
  ExitContextScope(Work* work, RKXC* connection) : work_(work), connection_(connection) {
    rreqEnterExitContext(work_, connection_, &saved_);
  }
  ~ExitContextScope() { rreqLeaveExitContext(work_, connection_, &saved_); }
  ExitContextScope(const ExitContextScope&) = delete;
  ExitContextScope& operator=(const ExitContextScope&) = delete;

 private:
  Work* work_;
  RKXC* connection_;
  ExitContext saved_;
};

}  // namespace kx
