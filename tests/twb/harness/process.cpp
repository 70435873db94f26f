#include "tests/twb/harness/process.h"

#include <signal.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <map>
#include <stdexcept>

#include "tests/twb/harness/host.h"
#include "tests/twb/harness/isolation.h"

namespace harness {
namespace {

constexpr std::string_view RoleOption = "--role";

std::map<std::string, Role::Main>& roles() {
  static std::map<std::string, Role::Main> all;
  return all;
}

}  // namespace

Role::Role(const char* name, Main main) : name_(name) {
  if (!roles().emplace(name, main).second)
    throw std::logic_error(std::string("two roles are called ") + name);
}

Arguments Role::operator()(const Arguments& arguments) const {
  Arguments command{"/proc/self/exe", std::string(RoleOption), name_};
  command.insert(command.end(), arguments.begin(), arguments.end());
  return command;
}

std::optional<int> playRole(int argc, char** argv) {
  if (argc < 3 || argv[1] != RoleOption) return std::nullopt;
  if (!isIsolated()) {
    std::fputs("A role is played only in the private network of a test.\n", stderr);
    return EXIT_FAILURE;
  }
  // It ends with the thread that started it, also when that one crashes.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  return roles().at(argv[2])(Arguments(argv + 3, argv + argc));
}

void say(const std::string& line) {
  std::fputs((line + "\n").c_str(), stdout);
  std::fflush(stdout);
}

std::optional<std::string> hear() {
  std::string line;
  for (int character; (character = std::getchar()) != EOF; line += static_cast<char>(character)) {
    if (character == '\n') return line;
  }
  return std::nullopt;
}

Process::Process(const Arguments& command) {
  start(command);
}

Process::Process(const Host& host, const Arguments& command) {
  host.run([&] { start(command); });
}

Process::~Process() {
  kill();
}

void Process::start(const Arguments& command) {
  int ends[2];
  checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), "socketpair");
  channel_ = Descriptor(ends[0]);
  const Descriptor farEnd(ends[1]);

  std::vector<char*> words;
  for (const std::string& word : command) words.push_back(const_cast<char*>(word.c_str()));
  words.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, farEnd.get(), STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, farEnd.get(), STDOUT_FILENO);
  const int error = posix_spawnp(&id_, words[0], &actions, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  errno = error;
  if (error != 0) checked(-1, words[0]);
}

void Process::writeLine(const std::string& line) {
  const std::string text = line + "\n";
  checked(send(channel_.get(), text.data(), text.size(), MSG_NOSIGNAL), "writing to a process");
}

void Process::closeInput() {
  shutdown(channel_.get(), SHUT_WR);
}

std::optional<std::string> Process::readLine(Duration limit) {
  const auto deadline = Clock::now() + limit;
  std::size_t end;
  while ((end = unread_.find('\n')) == std::string::npos) {
    if (!readableBefore(channel_.get(), deadline)) return std::nullopt;
    char buffer[4096];
    const ssize_t count = read(channel_.get(), buffer, sizeof buffer);
    if (count <= 0) return std::nullopt;
    unread_.append(buffer, count);
  }
  std::string line = unread_.substr(0, end);
  unread_.erase(0, end + 1);
  return line;
}

bool Process::hasEnded(int waitOptions) {
  if (status_) return true;
  int status = 0;
  if (waitpid(id_, &status, waitOptions) != id_ || WIFSTOPPED(status)) return false;
  status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return true;
}

void Process::pause() {
  if (status_) return;
  ::kill(id_, SIGSTOP);
  hasEnded(WUNTRACED);
}

void Process::resume() {
  if (!status_) ::kill(id_, SIGCONT);
}

void Process::kill() {
  if (status_) return;
  ::kill(id_, SIGKILL);
  while (!hasEnded(0) && errno == EINTR) continue;
}

int Process::wait(Duration limit) {
  closeInput();
  if (!eventually([&] { return hasEnded(WNOHANG); }, limit)) kill();
  return status_.value();
}

std::string outputOf(const Arguments& command, const std::string& input) {
  Process process(command);
  if (!input.empty()) process.writeLine(input);
  process.closeInput();
  std::string output;
  while (const std::optional<std::string> line = process.readLine()) output += *line + "\n";
  if (process.wait() != 0) throw std::runtime_error(command[0] + " failed\n" + input + output);
  return output;
}

}  // namespace harness
