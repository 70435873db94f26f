// An application that does what its test tells it: one line in, one line out. Each file of this folder adds
// commands. A line has words, in double quotes where they hold blanks, and settings of the form key=value.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace application {

constexpr std::int32_t Patience = 60000;  // milliseconds

struct Line {
  std::vector<std::string> words;  // behind the command
  std::map<std::string, std::string> settings;

  const std::string& operator[](std::size_t index) const { return words.at(index); }
  long number(std::size_t index) const { return std::stol(words.at(index)); }
  bool has(const std::string& key) const { return settings.contains(key); }
  std::string text(const std::string& key) const { return has(key) ? settings.at(key) : ""; }
  long setting(const std::string& key, long otherwise = 0) const {
    return has(key) ? std::stol(settings.at(key), nullptr, 0) : otherwise;
  }
};

// Defined outside any function. The result is the answer.
struct Command {
  Command(const char* name, std::string (*carryOut)(const Line&));
};

std::string carryOut(const std::string& text);

struct Outcome {
  std::int32_t compCode = -1, reason = -1;

  bool isDone() const { return compCode == KXCC_OK && reason == KXRC_NONE; }
  // "done", or like "2, 2019".
  operator std::string() const {
    return isDone() ? "done" : std::to_string(compCode) + ", " + std::to_string(reason);
  }
};

// What the test calls by one name: an open topic, or a subscription with its queue.
struct Handles {
  KXHOBJ object = KXHOBJ_NONE;
  KXHOBJ subscription = KXHOBJ_NONE;
};

inline KXHCONN connection = KXHCONN_NONE;
inline std::map<std::string, Handles> handles;

Outcome connect(KXHCONN* hconn, std::int32_t options);
Outcome subscribe(KXHCONN hconn, const std::string& topic, const Line& line, Handles* made);
Outcome close(KXHCONN hconn, KXHOBJ* hobj);

inline KXCHARV charv(const std::string& text) {
  KXCHARV string = KXCHARV_DEFAULT;
  string.StringPtr = text.empty() ? nullptr : const_cast<char*>(text.data());
  string.StringLength = static_cast<std::int32_t>(text.size());
  return string;
}

// Every byte depends on the number and on its place. Size 0: from 1 to 2,000 bytes, by the number.
std::string numberedMessage(long number, long size);

class MessageHandle {
 public:
  MessageHandle();
  MessageHandle(const MessageHandle&) = delete;
  ~MessageHandle();

  operator KXHMSG() const { return handle_; }
  void set(const std::string& name, std::int32_t type, const std::string& value) const;
  // The bytes of the value, or the reason in angle brackets.
  std::string inquire(const std::string& name, std::int32_t* type = nullptr) const;

 private:
  KXHMSG handle_ = KXHMSG_NONE;
};

}  // namespace application
