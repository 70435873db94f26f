// Second processes. The library does not work in a forked child, so they are programs that a test starts.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "tests/twb/harness/system.h"

namespace harness {

class Host;
using Arguments = std::vector<std::string>;

// A function of this program that can run as a process of its own. Defined outside any function:
//   const Role reader("reader", [](const Arguments& arguments) { say("ready"); ...; return 0; });
class Role {
 public:
  using Main = int (*)(const Arguments&);
  Role(const char* name, Main main);

  // The command that starts it.
  Arguments operator()(const Arguments& arguments = {}) const;

 private:
  const char* name_;
};

// The exit status of the role that the command line names; nothing when it names none.
std::optional<int> playRole(int argc, char** argv);

// How a role talks to the test that started it. `hear` gives nothing once the test has closed the input.
void say(const std::string& line);
std::optional<std::string> hear();

// A running program, in the network of the calling thread or on a host. It is killed when this object goes.
// Its error output is the test's.
class Process {
 public:
  explicit Process(const Arguments& command);
  Process(const Host& host, const Arguments& command);
  Process(const Process&) = delete;
  ~Process();

  pid_t id() const { return id_; }

  void writeLine(const std::string& line);
  void closeInput();
  // Nothing when the output has ended or the limit is reached.
  std::optional<std::string> readLine(Duration limit = Patience);

  // Each returns when it has taken effect.
  void pause();
  void resume();
  void kill();

  // Closes the input. The exit status, or 128 and the signal; a program that overstays the limit is killed.
  int wait(Duration limit = Patience);

 private:
  void start(const Arguments& command);
  bool hasEnded(int waitOptions);

  pid_t id_ = 0;
  Descriptor channel_;  // its input and its output
  std::string unread_;
  std::optional<int> status_;
};

// Runs a program to its end and gives its output. Throws when it fails.
std::string outputOf(const Arguments& command, const std::string& input = "");

}  // namespace harness
