// A queue manager and an application for tests of messages that are sent ahead.
#pragma once

#include <chrono>
#include <cstring>
#include <functional>
#include <optional>
#include <string>
#include <thread>

#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/object_handles.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "tests/client/verbs/application.h"

using standin::Step;

constexpr std::int32_t forInput = KXOO_INPUT_SHARED | KXOO_BROWSE | KXOO_OUTPUT;
// Goes with KXGMO_WAIT in get(); without that option the wait is 0.
constexpr std::int32_t longWait = 60000;

// False when it does not come true within a minute.
inline bool eventually(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  // The condition is looked at before the clock, so it is tested at least once, and one that comes
  // true during the last sleep still counts.
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

inline std::string patternOf(std::size_t length, std::size_t seed = 0) {
  std::string data(length, '\0');
  // Seven times the index repeats after 256 bytes, so i / 251 shifts the pattern: byte 250 is 214,
  // byte 251 is 222. Data displaced by 256 bytes therefore does not compare equal.
  for (std::size_t i = 0; i < length; ++i) data[i] = static_cast<char>(i * 7 + i / 251 + seed);
  return data;
}

inline kx::RKXC* recordOf(KXHCONN hconn) {
  void* record = nullptr;
  kx::zutLookupGet(kx::zutCommonAnchor().Connections, kx::LookupBy::assignedHandle, hconn, &record, nullptr,
                   nullptr);
  return static_cast<kx::RKXC*>(record);
}

// Goes from the connection's record to that of the object. Both handles must be in use, as the
// records found are dereferenced at once.
inline kx::ProxyQueue* proxyOf(KXHCONN hconn, KXHOBJ hobj) {
  void* record = nullptr;
  kx::zutLookupGet(recordOf(hconn)->ObjectHandles, kx::LookupBy::assignedHandle, hobj, &record, nullptr,
                   nullptr);
  return static_cast<kx::RMOH*>(record)->Proxy;
}

class StreamingTest : public testing::Test {
 protected:
  StreamingTest() {
    // Set before a test can connect. The 1 replaces values that the environment already has.
    setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1);
    setenv("HOME", directory_.path().c_str(), 1);
    setenv("KXCLNTCF", directory_.file("client.ini").c_str(), 1);
  }
  ~StreamingTest() override { end(); }

  // Ends the queue manager that there is, and starts one with the queues Q and R.
  void prepare(standin::Options options = {}) {
    end();
    queueManager_.emplace(std::move(options));
    queueManager_->defineQueue("Q");
    queueManager_->defineQueue("R");
    application_.emplace(*queueManager_);
  }
  void begin(standin::Options options = {}, std::int32_t connectOptions = KXCNO_HANDLE_SHARE_NONE) {
    prepare(std::move(options));
    EXPECT_EQ(application_->connect(connectOptions), done);
  }
  // Does nothing without a queue manager, so a test may call it before the destructor does. The
  // problems are read after the last socket has gone, so that those of the disconnection are
  // included.
  void end() {
    if (!queueManager_) return;
    if (application_->hconn != KXHCONN_NONE) application_->disconnect();
    EXPECT_TRUE(queueManager_->waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager_->problems(), "");
    queueManager_.reset();
  }

  KXHOBJ open(std::int32_t options = KXOO_READ_AHEAD, const char* queue = "Q") {
    KXHOBJ hobj = KXHOBJ_NONE;
    EXPECT_EQ(application_->open(queue, forInput | options, &hobj), done);
    return hobj;
  }
  Answer close(KXHOBJ* hobj, std::int32_t options) {
    Answer answer;
    KXCLOSE(application_->hconn, hobj, options, &answer.compCode, &answer.reason);
    return answer;
  }
  void supply(std::initializer_list<const char*> messages, const char* queue = "Q") {
    for (const char* data : messages) queueManager_->put(queue, {data});
  }
  // The buffer gets its full room back for each call, whatever the last message left of it.
  Answer get(KXHOBJ hobj, std::int32_t options = KXGMO_NO_SYNCPOINT, std::size_t room = 100) {
    got_.assign(room, '\0');
    return application_->get(hobj, &got_, options, (options & KXGMO_WAIT) != 0 ? longWait : 0);
  }
  // The next message, or the reason why there is none.
  std::string next(KXHOBJ hobj, std::int32_t options = KXGMO_NO_SYNCPOINT) {
    const Answer answer = get(hobj, options);
    // A reason comes back as decimal digits, so a test should not use messages that look like one.
    return answer == done ? got_ : std::to_string(answer.reason);
  }
  void awaitDepth(KXHOBJ hobj, std::int32_t depth) {
    const kx::ProxyQueue* queue = proxyOf(application_->hconn, hobj);
    // Waits for exactly this depth; one that is merely passed through can be missed. The lock is
    // released between looks, so that the depth can change. The handle must stay open meanwhile,
    // as the proxy is looked up once.
    EXPECT_TRUE(eventually([&] {
      const kx::ShortLock lock(queue->Mutex);
      return queue->Depth == depth;
    }));
  }

  // Declared first and so destroyed last, after the queue manager and the application that work
  // while the environment points to it.
  TemporaryDirectory directory_;
  std::optional<standin::QueueManager> queueManager_;
  std::optional<Application> application_;
  std::string got_;
};
