// Exits that do more than look at data, in the middle of an application's verbs.
#include <thread>

#include "lib/kxi/exported_verbs.h"
#include "tests/client/exits/exit_fixture.h"
#include "tests/client/verbs/application.h"

namespace {

class BusyExits : public testing::Test {
 protected:
  BusyExits() {
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    queueManager.defineQueue("Q");
    application.definition.Version = KXCD_LAST_VERSION;
    setField(application.definition.SendExit, sampleExit("delegating"));
  }
  ~BusyExits() override {
    EXPECT_TRUE(queueManager.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager.problems(), "");
  }

  // The send exit does this whenever it is called for the reason.
  void onCall(std::int32_t reason, const std::function<void(KXCXP&, KXCD&)>& act) {
    exits.journal.delegate = [=](KXCXP& parameters, KXCD& definition) {
      if (parameters.ExitReason == reason) act(parameters, definition);
    };
  }
  void onData(const std::function<void()>& act) {
    onCall(KXXR_DATA, [=](KXCXP&, KXCD&) { act(); });
  }

  standin::QueueManager queueManager{{.compression = KXCOMPRESS_ZLIB_FAST}};
  Application application{queueManager};
  ExitWatch exits;
};

Answer convertText(KXHCONN hconn) {
  Answer answer;
  char converted[8];
  std::int32_t length = 0;
  reqKXXCNVC(hconn, 0, KXCCSID_UTF8, 1, "a", 1200, sizeof converted, converted, &length, &answer.compCode,
             &answer.reason);
  return answer;
}

// The thread has no connection of its own, so its environment would end with each of these verbs.
TEST_F(BusyExits, AreRefusedAConnectAndADisconnectWhileTheirVerbGoesOn) {
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  Application inner(queueManager);
  onData([&] { inner.connect(); });
  EXPECT_EQ(application.put1("Q", "one"), done);
  EXPECT_EQ(inner.answer, failed(KXRC_NOT_ALLOWED_HERE));

  inner.hconn = application.hconn;
  onData([&] { inner.disconnect(); });
  EXPECT_EQ(application.put1("Q", "two"), done);
  EXPECT_EQ(inner.answer, failed(KXRC_CALL_IN_PROGRESS));
  EXPECT_EQ(queueManager.messages("Q").size(), 2U);
  EXPECT_EQ(application.disconnect(), done);
}

TEST_F(BusyExits, AreRefusedAConnectAtTheEndOfTheirThread) {
  Application inner(queueManager);
  onCall(KXXR_TERMINATE, [&](KXCXP&, KXCD&) { inner.connect(); });
  std::thread([&] { EXPECT_EQ(application.connect(), done); }).join();
  EXPECT_EQ(inner.answer, failed(KXRC_NOT_ALLOWED_HERE));
}

TEST_F(BusyExits, MayConvertTextOnAnyHandle) {
  Application other(queueManager);
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  for (const std::int32_t sharing : {KXCNO_HANDLE_SHARE_NONE, KXCNO_HANDLE_SHARE_BLOCK}) {
    for (const Application* used : {&application, &other}) {
      ASSERT_EQ(application.connect(sharing), done);
      const KXHCONN hconn = application.hconn;
      onData([hconn = used->hconn] { EXPECT_EQ(convertText(hconn), done); });
      KXHOBJ queue = KXHOBJ_NONE;
      EXPECT_EQ(application.open("Q", KXOO_INPUT_SHARED, &queue), done);
      EXPECT_EQ(application.close(&queue), done);
      EXPECT_EQ(application.disconnect(), done);
      EXPECT_EQ(convertText(hconn), failed(KXRC_CONNECTION_HANDLE_INVALID));
      exits.journal.delegate = {};
    }
  }
  EXPECT_EQ(other.disconnect(), done);
}

using BusyMonitor = BusyExits;

TEST_F(BusyMonitor, IsRefusedADisconnectWhileTheConnectGoesOn) {
  static Answer inner;
  reqBANTInit(
      [](KXHCONN hconn, std::int32_t*, std::int32_t*) { KXDISC(&hconn, &inner.compCode, &inner.reason); });
  EXPECT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  reqBANTInit(nullptr);
  EXPECT_EQ(inner, failed(KXRC_CALL_IN_PROGRESS));
  EXPECT_EQ(application.put1("Q", "one"), done);
  EXPECT_EQ(application.disconnect(), done);
}

}  // namespace
