// After a logon the password shows in no record of the client, and is nowhere in its memory any more.
#include <fcntl.h>
#include <signal.h>
#include <string.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>

#include "tests/client/verbs/application.h"

namespace {

// The password is this text several times over, so that some of it is found even where the start of a freed
// block has another use by now. The program itself holds it only masked.
constexpr char mask = 0x55;
consteval auto masked(const char (&text)[9]) {
  std::array<char, 8> result{};
  std::transform(text, text + 8, result.begin(), [](char c) { return static_cast<char>(c ^ mask); });
  return result;
}
constexpr auto part = masked("k7rQz9hw");

class Password {
 public:
  Password() {
    for (std::size_t i = 0; i < sizeof text_; ++i) text_[i] = static_cast<char>(part[i % part.size()] ^ mask);
  }
  ~Password() { explicit_bzero(text_, sizeof text_); }
  Password(const Password&) = delete;
  Password& operator=(const Password&) = delete;
  operator std::string_view() const { return {text_, sizeof text_}; }

 private:
  char text_[4 * part.size()];
};

bool isIn(std::string_view bytes) {
  constexpr char first = part[0] ^ mask;
  for (std::size_t at = bytes.find(first); at != bytes.npos; at = bytes.find(first, at + 1))
    if (bytes.size() - at >= part.size() &&
        std::equal(part.begin(), part.end(), bytes.begin() + at,
                   [](char maskedByte, char byte) { return static_cast<char>(byte ^ mask) == maskedByte; }))
      return true;
  return false;
}

// Everything that the process may write to, used or freed. Only the stack is left out: the dynamic linker
// saves registers there when a function is called for the first time.
bool isInMemory() {
  constexpr std::uint64_t largest = 1 << 26;  // the sanitizers keep larger areas for themselves
  const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
  std::ifstream areas("/proc/self/maps");
  std::string area, bytes;
  bool found = false;
  while (!found && std::getline(areas, area)) {
    std::uint64_t start, end;
    char access[5];
    if (std::sscanf(area.c_str(), "%lx-%lx %4s", &start, &end, access) != 3 || access[1] != 'w') continue;
    if (end - start > largest || area.ends_with("[stack]")) continue;
    bytes.resize(end - start);
    const ssize_t length = pread(memory, bytes.data(), bytes.size(), static_cast<off_t>(start));
    found = length > 0 && isIn({bytes.data(), static_cast<std::size_t>(length)});
    explicit_bzero(bytes.data(), bytes.size());
  }
  close(memory);
  return found;
}

// Queue managers that only alice may use: one that protects passwords on their way, and an older one. They
// know the password, so they have a process of their own.
class QueueManagers {
 public:
  QueueManagers() {
    int channel[2];
    if (pipe(channel) != 0) return;
    process_ = fork();
    if (process_ == 0) serve(channel[1]);
    for (std::uint16_t& port : ports) EXPECT_EQ(read(channel[0], &port, sizeof port), 2);
    close(channel[0]);
    close(channel[1]);
  }
  ~QueueManagers() {
    if (process_ <= 0) return;  // such a number would mean every process there is
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  QueueManagers(const QueueManagers&) = delete;
  QueueManagers& operator=(const QueueManagers&) = delete;

  std::uint16_t ports[2]{};

 private:
  [[noreturn]] static void serve(int channel) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    const std::string password{std::string_view(Password())};
    const standin::QueueManager current({.user = "alice", .password = password});
    const standin::QueueManager older({.level = 12, .user = "alice", .password = password});
    for (const std::uint16_t port : {current.port(), older.port()})
      if (write(channel, &port, sizeof port) != sizeof port) _exit(1);
    for (;;) pause();
  }

  pid_t process_ = -1;
};

class Secrets : public testing::Test {
 protected:
  Secrets() {
    setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1);
    setenv("ZVT_TRACE", ("on,detail,file=" + directory_.file("trace")).c_str(), 1);
    setenv("KXCLNTCF", directory_.file("client.ini").c_str(), 1);
    directory_.write("client.ini", "TCP:\n  CommsTraceBufferSize=100000\n");
  }

  // What else is secret in the connect options is the password, too.
  static Answer logOn(std::uint16_t port, std::string_view user) {
    const Password password;
    const std::string_view text = password;
    KXCD definition = KXCD_DEFAULT;
    definition.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.TransportType = KXTRANSPORT_TCP;
    definition.ChannelName[0] = 'C';
    std::snprintf(definition.ConnectionName, sizeof definition.ConnectionName, "127.0.0.1(%u)", port);
    text.copy(definition.Password, sizeof definition.Password);
    text.copy(definition.RemotePassword, sizeof definition.RemotePassword);
    KXAIR record = KXAIR_DEFAULT;
    record.ConnectionName[0] = 'l';
    text.copy(record.LdapPassword, sizeof record.LdapPassword);
    KXSCO tls = KXSCO_DEFAULT;
    tls.AuthInfoRecCount = 1;
    tls.AuthInfoRecPtr = &record;
    text.copy(tls.CryptoHardware, sizeof tls.CryptoHardware);
    KXCSP security = KXCSP_DEFAULT;
    security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    security.UserIdPtr = user.data();
    security.UserIdLength = static_cast<std::int32_t>(user.size());
    security.PasswordPtr = text.data();
    security.PasswordLength = static_cast<std::int32_t>(text.size());
    KXCNO options = KXCNO_DEFAULT;
    options.Version = 5;
    options.ClientConnPtr = &definition;
    options.TlsConfigPtr = &tls;
    options.SecurityParmsPtr = &security;

    KXHCONN hconn = KXHCONN_NONE;
    Answer answer, ignored;
    KXCONNX("", &options, &hconn, &answer.compCode, &answer.reason);
    if (answer == done) {
      EXPECT_TRUE(isInMemory());
    }
    KXDISC(&hconn, &ignored.compCode, &ignored.reason);
    return answer;
  }

  QueueManagers queueManagers_;
  TemporaryDirectory directory_;
};

TEST_F(Secrets, AreGoneAfterTheLogon) {
  for (const std::uint16_t port : queueManagers_.ports) {
    EXPECT_EQ(logOn(port, "alice"), done);
    EXPECT_EQ(logOn(port, "zoey"), failed(KXRC_CHANNEL_NOT_AVAILABLE));
    EXPECT_FALSE(isInMemory());
  }
  int records = 0;
  for (const auto& file : std::filesystem::recursive_directory_iterator(directory_.path())) {
    if (!file.is_regular_file()) continue;
    ++records;
    std::ifstream stream(file.path(), std::ios::binary);
    EXPECT_FALSE(isIn(std::string(std::istreambuf_iterator<char>(stream), {}))) << file.path();
  }
  EXPECT_GE(records, 5);  // configuration, trace, error log, failure records, what the failed channels sent
  EXPECT_NE(directory_.read("trace").find("zoey"), std::string::npos);
}

}  // namespace
