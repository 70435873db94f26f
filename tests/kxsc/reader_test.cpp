// From lines to commands, and what is shown of them.
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "lib/kxsc/command_reader.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "tests/kxsc/command_run.h"

namespace {

using namespace std::string_literals;
using Reader = CommandTest;

// Each command with a bar behind it; a refused one as an exclamation mark.
std::string commandsIn(std::string script) {
  CommandToolParms parms{};
  // The size is given, so a zero byte within the script reaches the reader like any other byte.
  parms.InStream = fmemopen(script.data(), script.size(), "r");
  std::string commands;
  kx::WipedBytes command;
  // A refused command does not end the loop; only the end of the input, or a command that ends the
  // run, does.
  for (kx::CommandInput input; (input = kx::uscGetCommand(&parms, &command)) != kx::CommandInput::ended;)
    commands += input == kx::CommandInput::command ? std::string(kx::viewOf(command)) + "|" : "!";
  std::fclose(parms.InStream);
  return commands;
}

TEST_F(Reader, JoinsLines) {
  // The cases fix the rules of joining. A plus drops the blanks that begin the next line, so "A +"
  // and "   B" give "A B"; a minus keeps them, which gives four blanks. A command of the longest
  // size passes, and one that outgrows it is refused once, together with its remaining
  // continuation lines.
  const std::string longest(kx::longestCommand, 'x'), endless(2 << 20, 'x'), blank(2 << 20, ' ');
  const std::pair<std::string, std::string> cases[] = {
      {"A +\n   B\n", "A B|"},
      {"A -  \n   B\n", "A    B|"},
      {"A+\n\n* no\n \t\nB\r\nC", "AB|C|"},
      {"  A; B ;  \n  * x\n", "A; B |* x|"},
      {"A\nquit  \nB\n", "A|"},
      {"END;\nB\n", ""},
      {"ENDX\nEND X\nEND\t\n", "ENDX|END X|END\t|"},
      {"A\nB +\n", "A|!"},
      {"A\0B\nC\n"s, "!C|"},
      {longest + "\n", longest + "|"},
      {longest + "+\nx+\ny\nC\n", "!C|"},
      {endless + "\nB\n", "!B|"},
      {endless + " + \r\nB\nC\n", "!C|"},
      {endless, "!"},
      {blank + "A\n" + blank + "\nB\n", "!B|"},
      {blank.substr(0, (1 << 20) - 1) + "A\r\nB\n", "A|B|"},
  };
  // Compared inside EXPECT_TRUE, because EXPECT_EQ would print megabytes on a failure. The first
  // 40 characters of the script tell which case it was.
  for (const auto& [script, commands] : cases)
    EXPECT_TRUE(commandsIn(script) == commands) << script.substr(0, 40);
}

TEST_F(Reader, EchoesWithNumbersAndCountsOn) {
  auto parms = withFlags(KXCMD_LOCAL);
  // Counting goes on from the number in the block, so the two commands are echoed as 3 and 4.
  // Comments, continuation lines and blank lines get no number.
  parms.CommandsRead = 2;
  const auto result = run("* first\nDELETE +\n CHANNEL(A)\n\nDELETE CHANNEL(B) +\n", parms);
  EXPECT_EQ(result.output, R"(
Working with client channel definition table table.
       : * first
     3 : DELETE +
       :  CHANNEL(A)
)" + ("ZVT8015: " + kx::catalogueText(0x8015, 7)) +
                               R"(
       : 
     4 : DELETE CHANNEL(B) +
ZVT8401: The input ends in the middle of a continued command. That command was not run.

One command was refused because of its syntax.
)");
  EXPECT_EQ(result.CommandsRead, 4);
  // Only the unfinished DELETE counts here. The first one was understood and failed with ZVT8015,
  // which is no syntax error.
  EXPECT_EQ(result.SyntaxErrors, 1);
  EXPECT_EQ(result.ReturnCode, KXCMD_COMMAND_FAILED);
}

TEST_F(Reader, PromptsForEveryLine) {
  auto parms = withFlags(KXCMD_LOCAL | KXCMD_NO_ECHO);
  parms.PromptTemplate = "{T1}> ";
  parms.PromptInserts.Text[0] = "here";
  // The prompt comes twice for one line: once before it, and once before the read that finds the
  // end.
  EXPECT_TRUE(has(run("* a\n", parms).output, ".\nhere> here> No command had"));
}

TEST_F(Reader, FailsOnAnInputThatCannotBeRead) {
  const Output output;
  auto parms = withFlags(KXCMD_LOCAL);
  EXPECT_EQ(reqClientKXSC(&parms), KXCMD_CONNECTION_FAILED);
  parms = withFlags(KXCMD_LOCAL);
  parms.OutStream = output.stream();
  // On Linux a directory can be opened for reading, but every read from it fails. That gives a
  // valid stream with an unreadable input.
  parms.InStream = std::fopen("/", "r");
  EXPECT_EQ(reqClientKXSC(&parms), KXCMD_COMMAND_FAILED);
  EXPECT_TRUE(has(output.text(), "cannot be read"));
  std::fclose(parms.InStream);
}

// Takes the signals that arrive outside a run, where the default action would end the test
// program. Its address also shows whether a run has put back the handler that it found.
void ownHandler(int) {}

// The signal goes to another thread than the one that reads.
TEST_F(Reader, EndsAtAnInterruptAndRunsNoHalfLine) {
  const auto before = signal(SIGINT, ownHandler);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // HALF has no line end and the pipe stays open, so the reader is left waiting in the middle of a
  // line.
  const std::string script = define("WHOLE") + "DEFINE CHANNEL(HALF) CHLTYPE(CLNTCONN) CONNAME(h)";
  ASSERT_EQ(write(ends[1], script.data(), script.size()), std::ssize(script));
  const Output output;
  auto parms = withFlags(KXCMD_LOCAL);
  parms.InStream = fdopen(ends[0], "r");
  parms.OutStream = output.stream();
  std::atomic<bool> ended = false;
  std::jthread reader([&] {
    reqClientKXSC(&parms);
    ended = true;
  });
  while (!has(output.text(), "ZVT8014")) usleep(1000);
  // Raised until the run is over. A signal that comes after the run has restored the handler lands
  // in ownHandler and does nothing.
  for (; !ended; usleep(10'000)) raise(SIGINT);
  reader.join();
  EXPECT_EQ(signal(SIGINT, before), ownHandler);
  EXPECT_EQ(parms.ReturnCode, KXCMD_OK);
  EXPECT_TRUE(output.text().ends_with("No command had a syntax error.\n"));
  EXPECT_FALSE(has(tableBytes(), "HALF"));
  EXPECT_TRUE(has(succeeds("DISPLAY CHANNEL(*)\n"), "WHOLE")) << "the next run knows no interrupt";
  std::fclose(parms.InStream);
  // The write end is closed only now, so it was the interrupt and not an end of input that ended
  // the run.
  close(ends[1]);
}

// The signal comes behind the reader's last look at it, and before the wait that it should end.
TEST_F(Reader, EndsAtAnInterruptJustBeforeItWaits) {
  const auto before = signal(SIGINT, ownHandler);
  bool waitedInVain = false;
  cookie_io_functions_t functions{};
  // Takes the place of the blocking read. It raises the signal itself and only then waits, so that
  // this first signal cannot interrupt the wait; something must still do so within 20 seconds.
  // Then poll gives -1, while 0 means that the time ran out.
  functions.read = [](void* inVain, char*, std::size_t) -> ssize_t {
    raise(SIGINT);
    const int result = poll(nullptr, 0, 20'000);
    *static_cast<bool*>(inVain) = result == 0;
    return result;
  };
  auto parms = withFlags(KXCMD_LOCAL);
  parms.InStream = fopencookie(&waitedInVain, "r", functions);
  EXPECT_EQ(reqClientKXSC(&parms), KXCMD_OK);
  EXPECT_FALSE(waitedInVain);
  // A signal within these 200 milliseconds would make poll return -1.
  EXPECT_EQ(poll(nullptr, 0, 200), 0) << "no signal follows the run";
  EXPECT_EQ(signal(SIGINT, before), ownHandler);
  std::fclose(parms.InStream);
}

TEST(Masking, HidesTheValuesOfSecrets) {
  // The cases cover any letter case, doubled quotes, nested parentheses and values that are never
  // closed. Where two possible values overlap, one mask covers both: in DESCR('PASSWORD(')
  // PASSWORD('a)b') the word within the quotes counts too, and the mask runs to the last
  // parenthesis.
  const std::pair<const char*, const char*> cases[] = {
      {"X PASSWORD(abc) Y", "X PASSWORD(********) Y"},
      {"ldappwd ('a)''b') SslCryp(c(d)e)", "ldappwd (********) SslCryp(********)"},
      {"PASSWORD('abc) DESCR(x)", "PASSWORD(********"},
      {"WHERE( PASSWORD eq 'a') ALL", "WHERE( PASSWORD eq ********) ALL"},
      {"WHERE(LDAPPWD EQUALS)", "WHERE(LDAPPWD ********)"},
      {"DESCR('PASSWORD(') PASSWORD('a)b')", "DESCR('PASSWORD(********)"},
      {"PASSWORD('PASSWORD(a)b') X", "PASSWORD(********) X"},
      {"CHANNEL(PASSWORD.A) PASSWORD DESCR PASSWORD( )", "CHANNEL(PASSWORD.A) PASSWORD DESCR PASSWORD( )"},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(kx::withoutSecrets(text), shown);
}

TEST_F(Reader, MasksAcrossLinesAndInComments) {
  // The echo goes line by line, so the masking has to remember that a value is still open, and
  // even a word split as PASS+ and WORD. The comment in between shows nine asterisks: its own and
  // the eight of the mask.
  const auto output = run("X PASS+\n  WORD('ab+\n* between\ncd') Y\n*X LDAPPWD(ef-\n*gh) Z\n").output;
  EXPECT_TRUE(has(output, " :   WORD(********+\n       : *********\n       : ********) Y\n")) << output;
  EXPECT_TRUE(has(output, "*X LDAPPWD(********-\n       : *********) Z\n")) << output;
}

TEST_F(Reader, MasksAValueThatBeginsTheLineBehindItsOperator) {
  // The plus joins the lines without a blank, so the command reads EQsecret. The value must be
  // hidden although nothing parts it from the operator.
  EXPECT_FALSE(has(run("X WHERE(PASSWORD EQ+\nsecret)\n").output, "secret"));
}

TEST(Echo, PutsItemsInTwoColumns) {
  // This item has 43 characters. The first column takes 41, the four of A(1) and 37 blanks, and
  // the wide item gets a line to itself.
  const std::string wide = "W(" + std::string(40, 'w') + ")";
  const std::pair<std::string, std::string> cases[] = {
      {"A(  1 ) B((2))", "A(1)" + std::string(37, ' ') + "B((2))\n\n"},
      {"A(1)", "A(1)" + std::string(37, ' ') + "\n\n"},
      {"A(1)\xFF" + wide, "A(1)" + std::string(37, ' ') + "\n" + wide + "\n\n"},
  };
  for (const auto& [text, printed] : cases) {
    const Output output;
    kx::uscEchoCommand(output.stream(), text, kx::Layout::twoColumns);
    EXPECT_EQ(output.text(), printed);
  }
}

}  // namespace
