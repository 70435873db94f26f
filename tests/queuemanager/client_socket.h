#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace standin {

using Clock = std::chrono::steady_clock;

// The socket of a client: segments in, bytes out. One thread reads and writes; any thread may wake or break
// it.
class ClientSocket {
 public:
  explicit ClientSocket(int descriptor);
  ~ClientSocket();
  ClientSocket(const ClientSocket&) = delete;
  ClientSocket& operator=(const ClientSocket&) = delete;

  enum class Arrival { segment, woken, late, closed };

  // Waits for the next segment, which stays valid until the next call. With a time it also ends when that has
  // come, and when the socket is woken.
  Arrival receive(std::span<const std::uint8_t>& segment, std::optional<Clock::time_point> until);

  bool send(std::span<const std::uint8_t> bytes);

  void wake();
  void shutDown();

 private:
  bool nextHeld(std::span<const std::uint8_t>& segment);
  Arrival waitForInput(Clock::time_point until);

  int socket_;
  int wakeUp_;
  std::vector<std::uint8_t> buffer_;
  std::size_t begin_ = 0;  // of what is held and not yet handed out
  std::size_t end_ = 0;
};

}  // namespace standin
