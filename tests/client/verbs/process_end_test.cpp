// What becomes of a process that ends while its threads are in the middle of verbs, and of its child.
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

void getForEver(Application application) {
  KXHOBJ queue = KXHOBJ_NONE;
  application.connect();
  application.open("EMPTY", KXOO_INPUT_SHARED, &queue);
  std::string data(10, '\0');
  application.get(queue, &data, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, KX_UNLIMITED);
}

void connectAndPutForEver(Application application) {
  while (application.connect() == done) {
    for (int i = 0; i < 5; ++i) application.put1("Q", "x");
    application.disconnect();
  }
}

void endWithThreadsInVerbs() {
  const TemporaryDirectory directory;
  setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
  standin::QueueManager queueManager;
  queueManager.defineQueue("Q");
  queueManager.defineQueue("EMPTY");
  Application application(queueManager);
  const bool connected = application.connect() == done;
  for (int i = 0; i < 3; ++i) {
    std::thread(getForEver, Application(queueManager)).detach();
    std::thread(connectAndPutForEver, Application(queueManager)).detach();
  }
  const bool atWork = queueManager.waitUntil(
      [](const standin::Counters& now) { return now.waitingGets == 3 && now.connects > 20; });
  alarm(60);  // ends a process that hangs
  exit(connected && atWork ? 0 : 1);
}

TEST(ProcessEnd, WaitsForNoVerb) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  std::string options = "report_thread_leaks=0";  // nobody joins the queue manager's threads either
  if (const char* others = getenv("TSAN_OPTIONS")) options += std::string(" ") + others;
  setenv("TSAN_OPTIONS", options.c_str(), 1);
  const TemporaryFilesOfChild files;
  EXPECT_EXIT(endWithThreadsInVerbs(), testing::ExitedWithCode(0), "");
}

}  // namespace
