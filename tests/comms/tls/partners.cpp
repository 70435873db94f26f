/*
 * Starts the peers of the TLS tests, as child processes or as threads inside the test, and hands
 * them files and ports. A ReservedPort picks a loopback number before its peer exists, so the
 * number can go into the peer's settings and to the client alike. Tunnel writes its settings once,
 * starts stunnel and returns when it listens. Relay stands between a client and such a port: two
 * threads for each connection copy whole records, and the test steers and observes them through
 * atomics while they run.
 */
#include "tests/comms/tls/partners.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <sstream>

#include "tests/temporary_directory.h"

namespace {

void nap() {
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

sockaddr_in loopback(std::uint16_t port) {
  return {
      .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

void switchOn(int socket, int level, int option) {
  const int on = 1;
  setsockopt(socket, level, option, &on, sizeof on);
}

// The pointers borrow from the words, which have to outlive them; temporaries passed to
// posix_spawnp do, as they last until the call is over. The null at the end is how the callee
// finds the end of the list.
std::vector<char*> pointersTo(const Words& words) {
  std::vector<char*> pointers;
  for (const auto& word : words) pointers.push_back(const_cast<char*>(word.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

// Nothing connects to find out: a partner may take that for its one client.
bool isListening(std::uint16_t port) {
  char entry[64];
  std::snprintf(entry, sizeof entry, "0100007F:%04X 00000000:0000 0A", port);
  return contains(readFile("/proc/net/tcp"), entry);
}

bool receiveExactly(int socket, char* place, std::size_t length) {
  return length == 0 || recv(socket, place, length, MSG_WAITALL) == static_cast<ssize_t>(length);
}

int numberAt(const std::string& bytes, std::size_t offset) {
  // The casts keep bytes from 0x80 up from turning negative where char is signed: 0xC0 and 0x2F
  // have to give 0xC02F.
  return static_cast<unsigned char>(bytes[offset]) << 8 | static_cast<unsigned char>(bytes[offset + 1]);
}

}  // namespace

bool eventually(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  // The condition is tried before the clock is read, so it gets at least one try, and one more
  // after the last nap.
  for (; !condition(); nap())
    if (std::chrono::steady_clock::now() > end) return false;
  return true;
}

// ---- Files ----

std::string newPath(const std::string& name) {
  static std::atomic<int> count = 0;
  return dataDirectory().file(std::to_string(++count) + "." + name);
}

std::string newFile(const std::string& name, std::string_view content) {
  const auto path = newPath(name);
  writeFile(path, content);
  return path;
}

void writeFile(const std::string& path, std::string_view content) {
  // The path gets a new file instead of a truncated one, so a program that still has the old file
  // open keeps its content.
  unlink(path.c_str());
  std::ofstream(path, std::ios::binary) << content;
  chmod(path.c_str(), 0600);
}

std::string readFile(const std::string& path) {
  std::ostringstream content;
  // A file that does not exist reads as empty, which appendPart needs for the first part of a
  // repository.
  content << std::ifstream(path, std::ios::binary).rdbuf();
  return content.str();
}

// ---- Programs ----

Program::Program(const Words& command, const Words& variables) : outputFile_(newPath("output")) {
  // setpriv and env each replace themselves with the next program, so process_ ends up as the
  // command's own process. The kernel sends the death signal when the thread that spawned the
  // program ends, so that thread has to outlive the program's use.
  Words words{"setpriv", "--pdeathsig", "KILL", "env"};
  words.insert(words.end(), variables.begin(), variables.end());
  words.insert(words.end(), command.begin(), command.end());
  const Words environment{"PATH=/usr/sbin:/usr/bin:/sbin:/bin"};

  int ends[2];
  // A socket pair and not a pipe, because type() goes through send(), which works on sockets only.
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
  input_ = ends[0];
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, outputFile_.c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                   0600);
  posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
  const int error = posix_spawnp(&process_, "setpriv", &files, nullptr, pointersTo(words).data(),
                                 pointersTo(environment).data());
  posix_spawn_file_actions_destroy(&files);
  // With this copy left open, input for a program that has ended would still seem to be taken.
  close(ends[1]);
  // Only a failure to start setpriv shows here. A command that env cannot find ends the process
  // with an error, which wait() or awaitListening() then reports.
  if (error != 0) throw std::runtime_error("cannot start " + command[0]);
}

Program::~Program() {
  // Zero means already waited for. The check matters, since kill() with 0 would hit the test's own
  // process group.
  if (process_ != 0) {
    kill(process_, SIGKILL);
    wait();
  }
  close(input_);
}

void Program::type(std::string_view input) const {
  sendAll(input_, input);
}

int Program::wait() {
  int status = 0;
  waitpid(std::exchange(process_, 0), &status, 0);
  return status;
}

void Program::awaitListening(std::uint16_t port) {
  const auto hasEnded = [this] {
    siginfo_t news{};
    // WNOWAIT leaves the ended process for wait() to collect. With WNOHANG the call also succeeds
    // when nothing has ended, and si_pid then stays 0.
    return waitid(P_PID, static_cast<id_t>(process_), &news, WEXITED | WNOHANG | WNOWAIT) == 0 &&
           news.si_pid != 0;
  };
  if (!eventually([&] { return isListening(port) || hasEnded(); }) || hasEnded())
    throw std::runtime_error("a partner does not listen: " + output());
}

// The command must not read its input to the end, as that stays open until after the wait.
std::string run(const Words& command, const Words& variables) {
  Program program(command, variables);
  if (program.wait() != 0) throw std::runtime_error(command[0] + " has failed: " + program.output());
  return program.output();
}

ReservedPort::ReservedPort() : socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  auto address = loopback(0);
  socklen_t length = sizeof address;
  if (bind(socket, reinterpret_cast<sockaddr*>(&address), length) != 0) throw std::runtime_error("no port");
  // Linux lets a second socket bind the number if both have this option and neither listens. Set
  // after the bind, it plays no part in the choice of the number.
  switchOn(socket, SOL_SOCKET, SO_REUSEADDR);
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
  number = ntohs(address.sin_port);
}

ReservedPort::~ReservedPort() {
  close(socket);
}

int connectToPort(std::uint16_t port) {
  const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const auto address = loopback(port);
  // A failed connect is not reported: the caller gets a descriptor to close in either case, and
  // notices at its first transfer.
  if (connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    shutdown(connection, SHUT_RDWR);
  switchOn(connection, IPPROTO_TCP, TCP_NODELAY);
  return connection;
}

bool sendAll(int socket, std::string_view bytes) {
  // send() may take only a part: if it takes 4 of 10 bytes, the next round offers the other 6.
  // MSG_NOSIGNAL turns a closed peer into a false result instead of a SIGPIPE that ends the test.
  for (ssize_t count = 0; !bytes.empty(); bytes.remove_prefix(static_cast<std::size_t>(count)))
    if ((count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL)) <= 0) return false;
  return true;
}

// ---- Key repositories ----

namespace {

void appendPart(const Repository& repository, Words options) {
  const auto part = newPath("p12");
  options.insert(options.begin(), {"openssl", "pkcs12", "-export", "-passout",
                                   "file:" + repository.stem + ".sth", "-out", part});
  run(options);
  // The repository is a row of PKCS #12 files, one for each trust() or add(), in the order of the
  // calls.
  writeFile(repository.stem + ".kdb", readFile(repository.stem + ".kdb") + readFile(part));
}

}  // namespace

Repository::Repository() : stem(newPath("key")) {
  writeFile(stem + ".sth", std::string(password) + "\n");
}

Repository& Repository::trust(const pki::Certificate& certificate) {
  appendPart(*this, {"-nokeys", "-in", newFile("pem", certificate.pem())});
  return *this;
}

Repository& Repository::add(const std::string& label, const pki::Certificate& certificate) {
  appendPart(*this, {"-inkey", newFile("key", certificate.keyPem()), "-in", newFile("pem", certificate.pem()),
                     "-name", label});
  return *this;
}

// ---- stunnel ----

Tunnel::Tunnel(std::uint16_t target, const Settings& settings)
    : settingsFile_(
          newFile("stunnel.conf",
                  "foreground = yes\nsyslog = no\ndebug = info\n"
                  "securityLevel = 0\nciphers = ALL:eNULL:!kDHE:@SECLEVEL=0\nsslVersionMin = TLSv1\n" +
                      std::string(settings.allowsResets ? "options = ALLOW_CLIENT_RENEGOTIATION\n" : "") +
                      "[main]\naccept = 127.0.0.1:" + std::to_string(port_.number) + "\n" +
                      service(target, settings.chain) + settings.options)) {
  restart();
}

void Tunnel::restart() {
  // emplace destroys the old Program first, which kills and reaps it, so its listener is gone
  // before the new one binds the port and is waited for.
  program_.emplace(Words{"stunnel", settingsFile_}).awaitListening(port_.number);
}

std::string Tunnel::service(std::uint16_t target, const std::vector<pki::Certificate>& chain) {
  // The chain must not be empty: its first certificate supplies the key, which goes ahead of all
  // certificates in the file.
  std::string pem = chain[0].keyPem();
  for (const auto& certificate : chain) pem += certificate.pem();
  return "connect = 127.0.0.1:" + std::to_string(target) + "\ncert = " + newFile("pem", pem) + "\n";
}

std::string Tunnel::requiringClientsOf(const pki::Certificate& root) {
  return "verifyChain = yes\nCAfile = " + newFile("pem", root.pem()) + "\n";
}

// ---- Servers ----

Server::Server(std::function<void(int connection)> serve) {
  listen(port_.socket, SOMAXCONN);
  acceptor_ = std::thread([this, serve] {
    for (int connection; (connection = accept4(port_.socket, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
      switchOn(connection, IPPROTO_TCP, TCP_NODELAY);
      // Only the acceptor touches the list until the destructor has joined it, so no lock is
      // needed.
      connections_.emplace_back(connection, [connection, serve] {
        serve(connection);
        // Not closed here: the descriptor stays taken until the destructor is through with it, so
        // that its shutdown cannot hit a reused number.
        shutdown(connection, SHUT_RDWR);
      });
    }
  });
}

Server::~Server() {
  // This wakes the blocked accept4. The acceptor has to be joined before the list is walked, as it
  // could still add to it.
  shutdown(port_.socket, SHUT_RDWR);
  acceptor_.join();
  for (auto& [connection, thread] : connections_) {
    shutdown(connection, SHUT_RDWR);
    thread.join();
    close(connection);
  }
}

Relay::Relay(std::uint16_t target)
    : server_([this, target](int client) {
        const int server = connectToPort(target);
        // Whichever direction ends first shuts down its target, which is the other one's source,
        // so both end and the join returns.
        std::thread back([=, this] { pass(server, client, true); });
        pass(client, server, false);
        back.join();
        close(server);
      }) {}

std::string Relay::seen() {
  const std::lock_guard hold(mutex_);
  return seen_;
}

void Relay::pass(int from, int to, bool toClient) {
  constexpr char changeCipherSpec = 20, handshake = 22, data = 23;
  // A record header has 5 bytes and a handshake header 4, so the version is at 9. After its 2
  // bytes and 32 random ones comes the length of the session ID, at 43. With an ID of 32 bytes the
  // suite is at 76.
  constexpr std::size_t header = 5, helloVersion = header + 4, sessionLength = helloVersion + 2 + 32;
  std::string record;
  for (bool first = true;; first = false) {
    record.resize(header);
    if (!receiveExactly(from, record.data(), header)) break;
    record.resize(header + static_cast<std::size_t>(numberAt(record, 3)));
    if (!receiveExactly(from, record.data() + header, record.size() - header)) break;
    while (stalled) nap();

    if (records) {
      const std::lock_guard hold(mutex_);
      seen_ += record;
    }
    if (!toClient) bytesToServer += record.size();
    // The record type stays readable after encryption starts, so renewals are counted too: the
    // client sends one such record in each handshake.
    if (!toClient && record[0] == changeCipherSpec) ++handshakes;
    // Only the first record is a ServerHello in the clear; those of later handshakes are encrypted
    // and would give nonsense.
    if (toClient && first && record[0] == handshake) {
      version = numberAt(record, helloVersion);
      suite = numberAt(record, sessionLength + 1 + static_cast<std::size_t>(record[sessionLength]));
    }

    // The exchange lets one record take the harm and clears it for the rest. Handshake records and
    // alerts do not use it up.
    const auto done = toClient && record[0] == data ? harm.exchange(Harm::none) : Harm::none;
    if (done == Harm::changedBit) record[record.size() / 2] ^= 1;
    if (done == Harm::replay) record += record;
    if (done == Harm::cut) record.resize(record.size() / 2);
    const std::size_t step = !toClient && first && byteByByte ? 1 : record.size();
    bool sent = true;
    for (std::size_t at = 0; sent && at < record.size(); at += step) {
      sent = sendAll(to, std::string_view(record).substr(at, step));
      if (step == 1) nap();
    }
    if (!sent || done == Harm::cut) break;
  }
  shutdown(to, SHUT_RDWR);
}
