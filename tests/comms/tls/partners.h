// The other ends of TLS tests: real programs, each on a loopback port of its own, and a relay that watches.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "tests/comms/tls/authority.h"

using Words = std::vector<std::string>;

// False when it does not hold within a minute.
bool eventually(const std::function<bool()>& condition);
inline bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

// ---- Files, which last as long as the process ----

std::string newPath(const std::string& name);
std::string newFile(const std::string& name, std::string_view content);
void writeFile(const std::string& path, std::string_view content);
std::string readFile(const std::string& path);

// ---- Programs ----

// Runs in the foreground, and ends with this object or with the test's process.
class Program {
 public:
  explicit Program(const Words& command, const Words& variables = {});
  ~Program();
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  void type(std::string_view input) const;
  std::string output() const { return readFile(outputFile_); }  // with its errors
  int wait();
  // Throws when the program ends first.
  void awaitListening(std::uint16_t port);

 private:
  std::string outputFile_;
  int input_;
  pid_t process_;
};

// Its output. Throws when it fails.
std::string run(const Words& command, const Words& variables = {});

// A port that nobody else gets while a program is told to listen on it.
class ReservedPort {
 public:
  ReservedPort();
  ~ReservedPort();
  ReservedPort(const ReservedPort&) = delete;
  ReservedPort& operator=(const ReservedPort&) = delete;

  int socket;
  std::uint16_t number;
};

inline std::string connectionName(std::uint16_t port) {
  return "127.0.0.1(" + std::to_string(port) + ")";
}
int connectToPort(std::uint16_t port);
bool sendAll(int socket, std::string_view bytes);

// ---- Key repositories, made as a user makes them ----

struct Repository {
  Repository();
  Repository& trust(const pki::Certificate& certificate);
  Repository& add(const std::string& label, const pki::Certificate& certificate);

  static constexpr char password[] = "Repository-Secret-4711";
  std::string stem;
};

// ---- stunnel ----

class Tunnel {
 public:
  struct Settings {
    std::vector<pki::Certificate> chain;  // its own certificate first
    std::string options = "";             // more lines, or more services
    bool allowsResets = true;
  };
  Tunnel(std::uint16_t target, const Settings& settings);

  static std::string service(std::uint16_t target, const std::vector<pki::Certificate>& chain);
  static std::string requiringClientsOf(const pki::Certificate& root);

  std::uint16_t port() const { return port_.number; }
  std::string log() const { return program_->output(); }
  // Kills it, and starts it again on the same port.
  void restart();

 private:
  ReservedPort port_;
  std::string settingsFile_;
  std::optional<Program> program_;
};

// ---- Servers of the test's own ----

// A thread for each connection.
class Server {
 public:
  explicit Server(std::function<void(int connection)> serve);
  ~Server();

  std::uint16_t port() const { return port_.number; }

 private:
  ReservedPort port_;
  std::list<std::pair<int, std::thread>> connections_;
  std::thread acceptor_;
};

// Passes TLS records on.
class Relay {
 public:
  explicit Relay(std::uint16_t target);

  // What happens to the next record with data that goes to the client.
  enum class Harm { none, changedBit, replay, cut };
  std::atomic<Harm> harm = Harm::none;
  std::atomic<bool> stalled = false;     // reads nothing from either side
  std::atomic<bool> byteByByte = false;  // towards the server
  std::atomic<bool> records = false;     // keeps what passes

  std::atomic<int> handshakes = 0;
  std::atomic<int> version = 0, suite = 0;  // of the last first handshake
  std::atomic<std::size_t> bytesToServer = 0;

  std::uint16_t port() const { return server_.port(); }
  std::string seen();

 private:
  void pass(int from, int to, bool toClient);

  std::mutex mutex_;
  std::string seen_;
  Server server_;
};
