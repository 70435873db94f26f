/*
 * Runs the queue manager and the applications of a test and carries the conversation with them. A
 * Site starts the queue manager inside host 0 and defines "sport" before any application exists;
 * an Application writes its configuration, starts its process on a host and connects. Commands
 * then go out as lines, and each answer is one line, held in answer_ between being read and being
 * taken. On the way down the applications must end first, since the Site then waits for the last
 * handle to go.
 */
#include "tests/client/multicast/site.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace site {
namespace {

namespace fs = std::filesystem;

// Each setting is indented to belong to the last stanza: "A=1\nB=2" becomes "  A=1\n  B=2\n", and
// an empty text adds nothing.
std::string configurationOf(const Settings& settings) {
  std::string text = "MessageBuffer:\n  MaximumSize=" + std::to_string(settings.maximumSize) +
                     "\nCHANNELS:\n  ReconDelay=(20,10)\nMulticast:\n";
  std::istringstream lines(settings.multicast);
  for (std::string setting; std::getline(lines, setting);) text += "  " + setting + "\n";
  return text;
}

fs::directory_iterator entriesOf(const harness::Process& process, const char* folder) {
  return fs::directory_iterator(fs::path("/proc") / std::to_string(process.id()) / folder);
}

}  // namespace

Site::Site(int hosts, standin::Options options) : network(hosts) {
  options.host = network[0].ipv4();
  // Run in host 0, since the queue manager must be reached at that host's address.
  network[0].run([&] { queueManager.emplace(options); });
  queueManager->defineMulticast("sport", definition_);
}

void Site::restartQueueManager() {
  network[0].run([&] { queueManager->start(); });
}

bool Site::hasHandles(int count) const {
  return queueManager->waitUntil([count](const standin::Counters& now) { return now.handles == count; });
}

// The applications that a fixture keeps have ended by now.
Site::~Site() {
  EXPECT_TRUE(hasHandles(0));
  EXPECT_EQ(queueManager->problems(), "");
}

Application::Application(Site& site, int host, const Settings& settings) {
  const std::string configuration = directory_.file("client.ini");
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // process starts.
  std::ofstream(configuration) << configurationOf(settings);
  process_.emplace(site.network[host],
                   harness::Arguments{KX_BUILD_DIRECTORY "/multicast_application",
                                      site.queueManager->address(), configuration, directory_.path()});
  EXPECT_EQ((*this)("connect options=" + std::to_string(settings.connectOptions)), "done");
}

Application::~Application() {
  if (!process_) return;
  EXPECT_EQ(process_->wait(), 0);
}

std::string Application::operator()(const std::string& command) {
  begin(command);
  return answer();
}

std::string Application::answer() {
  // hasAnswer may have read the line already; reading again would take the answer to a later
  // command.
  if (!answer_) answer_ = process_->readLine(2 * harness::Patience);
  return std::exchange(answer_, std::nullopt).value_or("no answer");
}

bool Application::hasAnswer() {
  if (!answer_) answer_ = process_->readLine(std::chrono::milliseconds(1));
  return answer_.has_value();
}

void Application::kill() {
  process_->kill();
  // Tells the destructor not to expect an exit status of 0. No other command may follow.
  process_.reset();
}

int Application::threads() const {
  return static_cast<int>(std::distance(entriesOf(*process_, "task"), {}));
}

int Application::sockets() const {
  int count = 0;
  std::error_code gone;
  for (const auto& descriptor : entriesOf(*process_, "fd"))
    count += fs::read_symlink(descriptor, gone).string().starts_with("socket:");
  return count;
}

}  // namespace site
