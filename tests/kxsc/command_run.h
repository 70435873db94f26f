// Runs of commands on a channel table of the test's own.
#pragma once

#include <gtest/gtest.h>
#include <kxclient/kxi_commands.h>

#include <cstdio>
#include <string>
#include <string_view>

#include "tests/client/channels/table_fixture.h"

inline bool has(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}

inline int occurrences(std::string_view text, std::string_view part) {
  int count = 0;
  for (auto at = text.find(part); at != std::string_view::npos; at = text.find(part, at + 1)) ++count;
  return count;
}

// A stream whose bytes can be looked at.
class Output {
 public:
  Output() : stream_(open_memstream(&bytes_, &length_)) {}
  ~Output() {
    std::fclose(stream_);
    std::free(bytes_);
  }
  Output(const Output&) = delete;
  Output& operator=(const Output&) = delete;

  std::FILE* stream() const { return stream_; }
  std::string text() const {
    flockfile(stream_);
    std::fflush(stream_);
    std::string text(bytes_, length_);
    funlockfile(stream_);
    return text;
  }

 private:
  char* bytes_ = nullptr;
  std::size_t length_ = 0;
  std::FILE* stream_;
};

struct CommandRun : CommandToolParms {
  std::string output{};

  // The numbers of its messages, with blanks between them.
  std::string messages() const {
    std::string numbers;
    for (auto at = output.find("\nZVT"); at != std::string::npos; at = output.find("\nZVT", at + 1))
      numbers += (numbers.empty() ? "" : " ") + output.substr(at + 4, 4);
    return numbers;
  }
};

inline CommandToolParms withFlags(std::uint32_t flags) {
  CommandToolParms parms{};
  parms.Flags = flags;
  return parms;
}

inline CommandRun run(std::string script, const CommandToolParms& parms = withFlags(KXCMD_LOCAL)) {
  const Output output;
  CommandRun result{parms};
  result.InStream = fmemopen(script.data(), script.size(), "r");
  result.OutStream = output.stream();
  EXPECT_EQ(reqClientKXSC(&result), result.ReturnCode);
  std::fclose(result.InStream);
  result.output = "\n" + output.text();
  return result;
}

inline std::string define(std::string_view name, std::string_view attributes = "CONNAME(h)") {
  return "DEFINE CHANNEL(" + std::string(name) + ") CHLTYPE(CLNTCONN) " + std::string(attributes) + "\n";
}

inline std::string alter(std::string_view name, std::string_view attributes) {
  return "ALTER" + define(name, attributes).substr(6);
}

class CommandTest : public TableFixture {
 protected:
  CommandTest() {
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    setenv("KXNOSTANZACACHE", "1", 1);
    setenv("KXCHLLIB", directory_.path().c_str(), 1);
    setenv("KXCHLTAB", "table", 1);
    unsetenv("KXSERVER");
    dataDirectory().write("client.ini", "");
  }

  static std::string succeeds(const std::string& script) {
    const auto result = run(script, withFlags(KXCMD_LOCAL | KXCMD_NO_ECHO));
    EXPECT_EQ(result.ReturnCode, KXCMD_OK) << script << result.output;
    return result.output;
  }

  std::string tableBytes() const { return directory_.read("table"); }
};

// A short run, unless the variable asks for a long one.
inline int roundsOr(const char* variable, int usual) {
  const char* given = getenv(variable);
  return given != nullptr ? std::atoi(given) : usual;
}

inline int garbageRounds() {
  return roundsOr("KX_TEST_GARBAGE_ROUNDS", 300);
}
