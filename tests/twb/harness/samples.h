// Bytes to send: messages that can be checked where they arrive, and garbage.
#pragma once

#include <optional>

#include "tests/twb/harness/bytes.h"

namespace harness {

// Every byte depends on the number and on its place. From 8 bytes on the message begins with its number.
Bytes numberedMessage(std::uint64_t number, std::size_t size);
// Nothing unless it is such a message of 8 bytes or more, whole and unchanged.
std::optional<std::uint64_t> numberOf(std::string_view message);

// The same seed gives the same garbage everywhere.
class Garbage {
 public:
  explicit Garbage(std::uint64_t seed) : state_(seed) {}

  std::uint64_t below(std::uint64_t limit);
  Bytes bytes(std::size_t size);
  // A few bytes changed to random or extreme values, and sometimes cut or lengthened. The first `keep` bytes
  // stay: 14 keeps a packet in its stream.
  Bytes mutated(Bytes sample, std::size_t keep = 0);

 private:
  std::uint64_t state_;
};

}  // namespace harness
