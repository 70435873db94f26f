// A private network with a queue manager on host 0, and applications as processes on the other hosts.
//
//   Application publisher(*this, 1), subscriber(*this, 2);
//   ASSERT_EQ(subscriber("subscribe s sport/#"), "done");
//
// The folder application/ has the commands.
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <utility>

#include "tests/queuemanager/queue_manager.h"
#include "tests/temporary_directory.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"

namespace site {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int Scale = 10;  // by which counts of messages are divided
#else
constexpr int Scale = 1;
#endif

constexpr char Group[] = "239.1.2.3";
constexpr int Port = 5000;

// What lies below "sport" travels over multicast. At the end the queue manager must be left without handles,
// and have seen nothing wrong.
class Site : public testing::Test {
 public:
  explicit Site(int hosts = 3, standin::Options options = {});
  ~Site() override;

  // Changes the definition of "sport", from the next open or subscribe on.
  template <typename Change>
  void define(const Change& change) {
    change(definition_);
    queueManager->defineMulticast("sport", definition_);
  }
  void restartQueueManager();
  bool hasHandles(int count) const;

  harness::Network network;
  std::optional<standin::QueueManager> queueManager;

 private:
  standin::MulticastDefinition definition_{.group = Group, .port = Port, .heartbeatMilliseconds = 100};
};

struct Settings {
  std::string multicast = {};  // lines of that stanza, without their indentation
  int maximumSize = 100000;    // kilobytes that a subscription keeps
  std::int32_t connectOptions = 0;
};

// It is connected from the start, and must end well unless it was killed.
class Application {
 public:
  Application(Site& site, int host, const Settings& settings = {});
  ~Application();

  // A command and its answer, at once or apart.
  std::string operator()(const std::string& command);
  void begin(const std::string& command) { process_->writeLine(command); }
  std::string answer();
  bool hasAnswer();

  void kill();
  int threads() const;
  int sockets() const;

 private:
  TemporaryDirectory directory_;
  std::optional<harness::Process> process_;
  std::optional<std::string> answer_;
};

// The words with blanks between them.
template <typename... Words>
std::string line(const Words&... words) {
  testing::Message text;
  const char* separator = "";
  ((text << std::exchange(separator, " ") << words), ...);
  return text.GetString();
}

}  // namespace site
