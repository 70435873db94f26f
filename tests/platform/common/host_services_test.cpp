/*
 * Exercises the services that wrap the operating system: environment, libraries, clock,
 * directories, user and host names, files, listener names, programs and random bytes. Most cases
 * set environment variables or make files in a temporary directory, call one service and compare
 * the result with what the system itself reports. Where a call fails, the tests also look at the
 * output arguments, because callers depend on what is left in them. One test starts its own
 * program again below a changed root.
 */
#include "platform/common/host_services.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string>

#include "platform/common/synchronisation.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

TEST(Environment, IntegerIsTheWholeTextOrNothing) {
  const struct {
    const char* text;
    // No number means that the text must be refused. 2147483648 is one above the largest 32-bit
    // value, and a leading blank or trailing letter is refused as well.
    std::optional<std::int32_t> number;
  } cases[] = {{"0", 0},   {"-12", -12}, {"2147483647", 2147483647}, {"2147483648", {}}, {"", {}}, {"1x", {}},
               {" 1", {}}, {"x", {}}};
  for (const auto& [text, number] : cases) {
    setenv("KX_TEST_VALUE", text, 1);
    std::int32_t value = 77;
    EXPECT_EQ(xcsGetEnvironmentInteger("KX_TEST_VALUE", &value) == rcOk, number.has_value()) << text;
    // 77 must survive a refusal, so a caller can put its default there beforehand.
    EXPECT_EQ(value, number.value_or(77)) << text;
  }
}

TEST(Environment, TextIsSetAlsoWhenEmptyAndNeverCut) {
  char buffer[4] = "old";
  unsetenv("KX_TEST_VALUE");
  EXPECT_FALSE(xcsIsEnvironment("KX_TEST_VALUE"));
  EXPECT_EQ(xcsGetEnvironmentString("KX_TEST_VALUE", buffer, sizeof buffer), rcNoSuchValue);
  // Four characters and the terminator need five bytes. The buffer has four and must keep its old
  // content instead of receiving "fou".
  setenv("KX_TEST_VALUE", "four", 1);
  EXPECT_EQ(xcsGetEnvironmentString("KX_TEST_VALUE", buffer, sizeof buffer), rcOutputTooSmall);
  EXPECT_STREQ(buffer, "old");
  setenv("KX_TEST_VALUE", "", 1);
  EXPECT_TRUE(xcsIsEnvironment("KX_TEST_VALUE"));
  EXPECT_EQ(xcsGetEnvironmentString("KX_TEST_VALUE", buffer, sizeof buffer), rcOk);
  EXPECT_STREQ(buffer, "");
}

ResultCode load(const std::string& name, LibraryHandle* handle) {
  std::uint32_t unused = 0;
  return xcsLoadFunction(name.c_str(), xcsIC_NULL_SUBPOOL, &unused, handle, 0);
}

// Runs itself below another root, where the process then takes mounts of its own.
TEST(Libraries, OfTheToolkitLieBesideTheProgramAlsoBelowAChangedRoot) {
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  // True in the second run, which the command further down starts below the new root.
  if (getenv("KX_TEST_BELOW_ROOT") != nullptr) {
    ASSERT_EQ(unshare(CLONE_NEWNS), 0);
    char location[4096];
    std::int32_t length = sizeof location;
    ASSERT_EQ(xcsQueryValue(valueToolkitLocation, location, &length), rcOk);
    EXPECT_EQ(location, program.parent_path() / "kxclient/htvit");
    return;
  }
  // Tries whether an ordinary user may create namespaces at all; many systems and containers
  // forbid it.
  if (system("unshare -rm true 2>/dev/null") != 0) GTEST_SKIP() << "this system allows no namespace";
  const TemporaryDirectory root;
  // The shell stays, and with it the mounts that the program was started from.
  const std::string command = "unshare -rm sh -c 'mount --rbind / " + root.path() +
                              " && KX_TEST_BELOW_ROOT=1 /usr/sbin/chroot " + root.path() + " " +
                              program.string() + " --gtest_filter=*BelowAChangedRoot || exit 1'";
  // The status is that of the inner test run, so a failure there fails this test too.
  EXPECT_EQ(system(command.c_str()), 0);
}

TEST(Libraries, AreFoundByFileByNameAndInTheExitDirectory) {
  const std::string sample = KX_BUILD_DIRECTORY "/common_sample";
  // The bare names can be found through this directory; the two with a path do not need it.
  std::strcpy(xihProcess.exitDefaultPath, KX_BUILD_DIRECTORY);
  for (const auto& name :
       {sample, sample + ".so", std::string("common_sample"), std::string("common_sample.so")}) {
    LibraryHandle handle;
    ASSERT_EQ(load(name, &handle), rcOk) << name;
    void* address = nullptr;
    ASSERT_EQ(xcsQueryProcAddr(handle, "sampleAnswer", &address), rcOk);
    // Calling the function shows that the address really belongs to the loaded library.
    EXPECT_EQ(reinterpret_cast<int (*)()>(address)(), 42);
    EXPECT_EQ(xcsQueryProcAddr(handle, "missing", &address, true), rcNoSuchValue);
    EXPECT_EQ(xcsUnloadFunction(handle), rcOk);
  }
  // The setting belongs to the whole process and would otherwise affect later tests.
  xihProcess.exitDefaultPath[0] = '\0';
}

TEST(Libraries, MissingDiffersFromUnusable) {
  const TemporaryDirectory directory;
  // Exists but cannot be loaded, which must not be reported as a library that was not found.
  const auto unusable = directory.write("unusable.so", "not a library");
  LibraryHandle handle;
  EXPECT_EQ(load(directory.file("missing.so"), &handle), rcLibraryNotFound);
  EXPECT_EQ(load("kx_no_such_library", &handle), rcLibraryNotFound);
  EXPECT_EQ(load("", &handle), rcLibraryNotFound);
  EXPECT_EQ(load(unusable, &handle), rcSystemFailure);
  // A failed load leaves an empty handle, and unloading that is refused.
  EXPECT_EQ(handle.library, nullptr);
  EXPECT_EQ(xcsUnloadFunction(handle), rcBadHandle);
}

TEST(Clock, GivesTheTimeAndItsText) {
  // The text is in local time, so the zone is fixed to make the expected value hold everywhere.
  setenv("TZ", "UTC0", 1);
  tzset();
  char text[formattedTimeSize];
  // The time counts microseconds: 1700000000 seconds give the date, and of the remaining 123456
  // the first four digits are shown.
  EXPECT_STREQ(xcsFormatMTime(1700000000123456, text, sizeof text), "2023-11-14 22:13:20.1234");
  std::int64_t now = 0;
  xcsQueryMTimeFn(&now);
  EXPECT_NEAR(static_cast<double>(now) / 1e6, static_cast<double>(time(nullptr)), 5);
}

// Gives the value at exactly the length that the service reports. The room goes in through the
// same variable in which the length comes back.
std::string query(int id, std::int32_t room) {
  std::string buffer(static_cast<std::size_t>(room), '?');
  EXPECT_EQ(xcsQueryValue(id, buffer.data(), &room), rcOk);
  buffer.resize(static_cast<std::size_t>(room));
  return buffer;
}

TEST(Values, DirectoriesFollowTheSetting) {
  const TemporaryDirectory directory;
  // The slash at the end must not show up in the result, or the paths built from it would have
  // two.
  setenv("ZVT_DATA_DIRECTORY", (directory.path() + "/").c_str(), 1);
  EXPECT_EQ(query(valueDataDirectory, 260), directory.path());
  EXPECT_EQ(query(valueDiagnosticDirectory, 2048), directory.path() + "/errors");

  // A setting that cannot be used is passed over, and the state directory of the user takes its
  // place.
  setenv("ZVT_DATA_DIRECTORY", "/no/such/directory", 1);
  setenv("HOME", directory.path().c_str(), 1);
  setenv("XDG_STATE_HOME", directory.file("state").c_str(), 1);
  EXPECT_EQ(diagnosticFilePath("log"), directory.file("state/kxclient/errors/log"));
  // The missing levels are created on the way, open to their owner alone.
  for (const char* made : {"state", "state/kxclient", "state/kxclient/errors"})
    EXPECT_EQ(std::filesystem::status(directory.file(made)).permissions(), std::filesystem::perms::owner_all);
  // An empty value, a relative path and something that is no directory are all passed over in
  // favour of the home directory.
  for (const char* useless : {"", "relative", "/dev/null"}) {
    setenv("XDG_STATE_HOME", useless, 1);
    EXPECT_EQ(diagnosticFilePath("log"), directory.file(".local/state/kxclient/errors/log"));
  }
  unsetenv("HOME");
  // Without a home, the file goes straight into the shared temporary directory, and the user
  // number in its name keeps users apart.
  EXPECT_EQ(diagnosticFilePath("log"),
            std::filesystem::temp_directory_path() / ("kxclient." + std::to_string(geteuid()) + ".log"));

  char little[4];
  std::int32_t room = sizeof little;
  EXPECT_EQ(xcsQueryValue(valueDataDirectory, little, &room), rcOutputTooSmall);
  // Having no value is told apart from having too little room for one.
  EXPECT_EQ(xcsQueryValue(valueQueueManagerDirectory, little, &room), rcNoSuchValue);
}

TEST(Values, TellWhoRuns) {
  EXPECT_TRUE(query(valueApplicationName, 28).starts_with("test_platform_common"))
      << "file name, cut or padded";

  char name[longUserNameLength] = {};
  std::int32_t length = sizeof name;
  ASSERT_EQ(xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueUserIdentifier, name, &length), rcOk);
  EXPECT_GT(length, 0);
  char shortName[shortUserNameLength];
  xcsGetUserShortName("someone", shortName);
  // Seven letters are padded with five blanks to 12. The length is passed explicitly, as no
  // terminator is expected.
  EXPECT_EQ(std::string(shortName, sizeof shortName), "someone     ");

  char number[31];
  length = sizeof number;
  ASSERT_EQ(xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueAccountingIdentifier, number, &length), rcOk);
  // The accounting identifier is the effective user number in decimal digits.
  EXPECT_EQ(std::string(number, static_cast<std::size_t>(length)), std::to_string(geteuid()));
}

TEST(Hosts, ListOfNamesBelongsToTheCaller) {
  char* names = nullptr;
  std::uint32_t count = 0;
  EXPECT_EQ(xcsResolveIPAddress("not an address", &names, &count), rcNoSuchValue);
  EXPECT_EQ(names, nullptr);
  // Whether the loopback address has a name depends on the system's configuration, so its absence
  // is no failure.
  if (xcsResolveIPAddress("127.0.0.1", &names, &count) != rcOk) GTEST_SKIP() << "loopback has no name here";
  EXPECT_EQ(count, 1U);
  EXPECT_GT(std::strlen(names), 0U);
  // The list was allocated for the caller, who returns it through the matching service.
  EXPECT_EQ(xcsFreeMemFn(0, 20, 0, names), rcOk);
}

TEST(Files, TellWhetherTheyWereCreated) {
  const TemporaryDirectory directory;
  const auto path = directory.file("table");
  int descriptor = -1;
  // Starts as true, so that the false below proves the call has set it.
  bool created = true;
  // Without permission to create, the error number of the system comes back as it is.
  EXPECT_EQ(xcsCreateFile(path.c_str(), false, &descriptor, &created), ENOENT);
  EXPECT_FALSE(created);
  ASSERT_EQ(xcsCreateFile(path.c_str(), true, &descriptor, &created, FileAccess::ownerOnly), 0);
  EXPECT_TRUE(created);
  struct stat status {};
  fstat(descriptor, &status);
  EXPECT_EQ(status.st_mode & 0777, 0600U);
  // With O_DSYNC a write returns once its data has reached the storage device.
  EXPECT_NE(fcntl(descriptor, F_GETFL) & O_DSYNC, 0);
  // Keeps the descriptor from being inherited by programs that this process starts.
  EXPECT_NE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC, 0);
  close(descriptor);
  ASSERT_EQ(xcsCreateFile(path.c_str(), true, &descriptor, &created), 0);
  EXPECT_FALSE(created);
  close(descriptor);
}

TEST(Files, DiagnosticFileIsNeverALinkToAnother) {
  const TemporaryDirectory directory;
  setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  const auto target = directory.write("target", "");
  std::filesystem::create_directory(directory.file("errors"));
  std::filesystem::create_symlink(target, directory.file("errors/log"));
  // The link points to an existing, writable file, so following it would succeed and write into
  // the wrong place.
  EXPECT_EQ(openDiagnosticFile("log"), -1);
  const int descriptor = openDiagnosticFile("other");
  EXPECT_GE(descriptor, 0);
  close(descriptor);
}

TEST(Listener, NameIsClaimedByOneUntilItsDescriptorCloses) {
  const TemporaryDirectory directory;
  setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  int first = -1;
  int second = -1;
  // The prefix "Global\" is dropped, so both spellings claim the same name. The slash becomes an
  // underscore, since the name is used as a file name.
  ASSERT_EQ(claimListenerName("Global\\kxm.lsr.tcp.2.5000.a/b", &first), 0);
  EXPECT_EQ(claimListenerName("kxm.lsr.tcp.2.5000.a/b", &second), listenerNameTaken);
  EXPECT_EQ(second, -1);
  EXPECT_TRUE(std::filesystem::exists(directory.file("kxm.lsr.tcp.2.5000.a_b")));
  // The claim lasts as long as the descriptor, so closing it is enough to let the next caller have
  // the name.
  close(first);
  ASSERT_EQ(claimListenerName("kxm.lsr.tcp.2.5000.a/b", &second), 0);
  close(second);
}

TEST(Programs, StartWithTheirArgumentsAndLeaveNoZombie) {
  const TemporaryDirectory directory;
  // Written under another name first, so that the file is whole once it is there.
  const std::string script = "printf '%s|' \"$@\" >" + directory.file("part") + "; mv " +
                             directory.file("part") + " " + directory.file("done");
  // Arguments lie one after the other, each with its own terminator, and the terminator that
  // c_str() adds ends the list with an empty one. The shell takes "name" as its $0, which leaves
  // "a b" and "$HOME" for the script to print.
  const std::string arguments = std::string("/bin\\sh.EXE") + '\0' + "-c" + '\0' + script + '\0' + "name" +
                                '\0' + "a b" + '\0' + "$HOME" + '\0';
  ProcessHandle process = 0;
  // The backslash and the ending .EXE are tolerated: this has to start /bin/sh.
  ASSERT_EQ(xcsExecProgramHandle("/bin\\sh.EXE", 3, arguments.c_str(), &process), rcOk);
  while (!std::filesystem::exists(directory.file("done"))) sleepMilliseconds(1);
  // The blank did not split an argument and $HOME was not expanded, so no further shell came
  // between.
  EXPECT_EQ(directory.read("done"), "a b|$HOME|");
  while (kill(process, 0) == 0) sleepMilliseconds(1);
  // A zombie still answers signal 0, so the loop ends only after the finished child has been
  // reaped.
  EXPECT_EQ(errno, ESRCH);
  EXPECT_EQ(xcsExecProgramHandle("/no/such/program", 3, "", &process), rcSystemFailure);
}

TEST(RandomBytes, FillTheWholeBuffer) {
  std::array<unsigned char, 64> first{};
  std::array<unsigned char, 64> second{};
  ASSERT_EQ(xcsGetRandomBytes(first.data(), first.size()), rcOk);
  ASSERT_EQ(xcsGetRandomBytes(second.data(), second.size()), rcOk);
  // Two independent draws of 64 bytes are practically never equal, whereas buffers left untouched
  // would both still be zero.
  EXPECT_NE(first, second);
}

}  // namespace
}  // namespace kx
