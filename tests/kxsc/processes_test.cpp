// Runs in processes of their own: side by side, and killed.
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>

#include <random>

#include "tests/client/verbs/application.h"
#include "tests/kxsc/command_run.h"

namespace {

// The example program at work on a script.
class Tool {
 public:
  // Starts run_commands with the script as its standard input and a pipe as its standard output.
  // The script comes from a file, so the child can read it to the end without anyone feeding it.
  Tool(const TemporaryDirectory& directory, const std::string& script) {
    static int number = 0;
    // The names go round script1, script2, script3, script0. Two tools that work side by side thus
    // have inputs of their own, and the fifth takes the name of the first again.
    const auto input = directory.write("script" + std::to_string(++number % 4), script);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDIN_FILENO, input.c_str(), O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    char program[] = KX_BUILD_DIRECTORY "/run_commands";
    char* const arguments[] = {program, nullptr};
    const int error = posix_spawn(&process_, program, &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    // The write end is given up here, or readUntil would never see the end of the output once the
    // child has ended.
    close(ends[1]);
    output_ = ends[0];
    if (error != 0) throw std::runtime_error("no run_commands");
  }
  ~Tool() {
    // The kill comes before the wait, since a child that stands at a full pipe would never end by
    // itself.
    kill();
    waitpid(process_, nullptr, 0);
    close(output_);
  }
  Tool(const Tool&) = delete;
  Tool& operator=(const Tool&) = delete;

  // May be called again after the child has ended: until the destructor has waited for it, its
  // process id belongs to no other process.
  void kill() const { ::kill(process_, SIGKILL); }

  // All that it has printed, once that holds the text or has ended.
  const std::string& readUntil(std::string_view wanted = "the end") {
    char bytes[4096];
    // The text is looked for before each read, so one that an earlier call has already collected
    // costs no read. What comes back holds everything since the start and may go on behind the
    // wanted text.
    for (ssize_t length; !has(text_, wanted) && (length = read(output_, bytes, sizeof bytes)) > 0;)
      text_.append(bytes, static_cast<std::size_t>(length));
    return text_;
  }

  // Asks how much lies in the pipe without taking any of it, so the child gets no room to write
  // on.
  void waitUntilUnread(int bytes) const {
    for (int unread = 0; ioctl(output_, FIONREAD, &unread) == 0 && unread < bytes;) usleep(1000);
  }

 private:
  pid_t process_ = 0;
  int output_;
  std::string text_;
};

using Processes = CommandTest;

std::string defineMany(const std::string& prefix, int count) {
  std::string script;
  for (int i = 0; i < count; ++i) script += define(prefix + std::to_string(i), "CONNAME(h) QMNAME(OTHER)");
  return script;
}

TEST_F(Processes, LoseNoneOfEachOthersDefinitions) {
  const standin::QueueManager queueManager;
  succeeds(define("WAY", "QMNAME(STANDIN) CONNAME('" + queueManager.address() + "')"));
  std::string shared = define("SAME");
  for (int i = 0; i < 5; ++i) shared += "DEFINE AUTHINFO(A) AUTHTYPE(CRLLDAP) CONNAME(h)\n";
  Tool first(directory_, shared + defineMany("A", 200)), second(directory_, shared + defineMany("B", 200));
  // The connects below begin only when this message shows that the first tool is at work on the
  // table.
  first.readUntil("ZVT8563");
  for (int i = 0; i < 20; ++i) {
    Application application(queueManager);
    KXCONN("STANDIN", &application.hconn, &application.answer.compCode, &application.answer.reason);
    ASSERT_EQ(application.answer, done);
    application.disconnect();
  }
  const auto printed = first.readUntil() + second.readUntil();
  // 200 of each tool and one SAME make 401; the other SAME is the one refusal. With WAY the table
  // then holds 402 channels.
  EXPECT_EQ(occurrences(printed, "ZVT8014"), 401);
  EXPECT_EQ(occurrences(printed, "ZVT8226"), 1);
  EXPECT_EQ(occurrences(succeeds("DISPLAY CHANNEL(*)\n"), " CHANNEL("), 402);
  // Five from each tool, all with the name A: for these records a name that is there already
  // neither refuses nor replaces.
  EXPECT_EQ(occurrences(succeeds("DISPLAY AUTHINFO(*)\n"), " AUTHINFO("), 10);
}

TEST_F(Processes, AreNotHeldUpByADisplayThatNobodyReads) {
  succeeds(defineMany("A", 150));
  Tool display(directory_, "DISPLAY CHANNEL(*) ALL\n");
  // A Linux pipe holds 64 KiB by default, so half of that can gather although nobody reads.
  display.waitUntilUnread(32 << 10);
  succeeds(define("B"));
  // These are A0 to A149. B, defined while the display was under way, is not among them.
  EXPECT_EQ(occurrences(display.readUntil(), "ZVT8414"), 150);
}

// The first attribute of a record and its last one tell the same number. A record is longer than a page.
TEST_F(Processes, LeaveWholeDefinitionsWhenTheyAreKilled) {
  // Builds attributes with the same mark at both ends: 7 gives DESCR(D1007) and CN=1007. Between
  // them lie two lists of eight names with 120 letters each and a peer name with 900 more.
  const auto attributes = [](int number) {
    std::string exits = "('" + std::string(120, 'e') + "'";
    for (int i = 0; i < 7; ++i) exits += ",'" + std::string(120, 'e') + "'";
    const auto mark = std::to_string(1000 + number);
    return "DESCR(D" + mark + ") CONNAME(h) SENDEXIT" + exits + ") RCVEXIT" + exits +
           ") SSLPEER('O=" + std::string(900, 'o') + ",CN=" + mark + "')";
  };
  std::string script;
  for (int i = 1; i <= 40; ++i) script += define("N" + std::to_string(i)) + alter("KEPT", attributes(i));
  std::mt19937 random(17);
  for (int round = 0; round < roundsOr("KX_TEST_KILLS", 15); ++round) {
    std::filesystem::remove(path_);
    succeeds(define("KEPT", attributes(0)));
    Tool tool(directory_, script);
    tool.readUntil("ZVT8014");
    // The kill comes 0 to 3999 microseconds after the first reported definition, so that it hits
    // the writing at varying points.
    usleep(random() % 4000);
    tool.kill();
    // What the child wrote before its death stays in the pipe and can still be read.
    const auto printed = tool.readUntil();
    const auto shown = succeeds("DISPLAY CHANNEL(*) DESCR SSLPEER\n");
    const auto mark = shown.substr(shown.find("DESCR(D") + 7, 4);
    ASSERT_TRUE(has(shown, ",CN=" + mark + ")")) << shown;
    // The table may be ahead of the output but never behind it. After five reported alterations
    // the mark must be 1005 or more; a sixth may have been stored without a report.
    ASSERT_GE(std::stoi(mark) - 1000, occurrences(printed, "ZVT8016"));
    ASSERT_GE(occurrences(shown, " CHANNEL(N"), occurrences(printed, "ZVT8014"));
  }
}

}  // namespace
