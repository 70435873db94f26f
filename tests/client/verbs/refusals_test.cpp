// What the verbs refuse, and what remains usable afterwards.
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "tests/client/verbs/every_verb.h"

namespace {

using standin::Step;

class Refusals : public VerbTest {
 protected:
  static constexpr std::int32_t bigEndianOne = 0x01000000;

  struct Case {
    const char* name;
    std::function<void(std::int32_t* compCode, std::int32_t* reason)> verb;
    std::int32_t reason;
  };

  void expectRefusals(const std::vector<Case>& cases) {
    for (const Case& each : cases) {
      SCOPED_TRACE(each.name);
      Answer answer;
      each.verb(&answer.compCode, &answer.reason);
      EXPECT_EQ(answer, failed(each.reason));
    }
  }
};

TEST_F(Refusals, OfPutsComeBeforeAnythingIsSent) {
  const KXHCONN hconn = application_.hconn;
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
  KXOD od = queueNamed("Q");
  KXMD bigEndianMd = md;
  KXPMO bigEndianPmo = pmo;
  bigEndianMd.Version = bigEndianPmo.Version = bigEndianOne;
  const auto put = [&](KXMD* descriptor, KXPMO* options) {
    return [=, this](std::int32_t* compCode, std::int32_t* reason) {
      KXPUT(hconn, queue_, descriptor, options, 1, "x", compCode, reason);
    };
  };
  expectRefusals({
      {"length", [&](auto... answer) { KXPUT(hconn, queue_, &md, &pmo, -1, "x", answer...); }, 2005},
      {"data", [&](auto... answer) { KXPUT(hconn, queue_, &md, &pmo, 1, nullptr, answer...); }, 2004},
      {"options", put(&md, nullptr), 2173},
      {"version of the options", put(&md, &bigEndianPmo), 2173},
      {"descriptor", put(nullptr, &pmo), 2026},
      {"version of the descriptor", put(&bigEndianMd, &pmo), 2026},
      {"object", [&](auto... answer) { KXPUT(hconn, queue_ + 1, &md, &pmo, 1, "x", answer...); }, 2019},
      {"connection", [&](auto... answer) { KXPUT(hconn + 2, queue_, &md, &pmo, 1, "x", answer...); }, 2018},
      {"length, put one", [&](auto... answer) { KXPUT1(hconn, &od, &md, &pmo, -1, "x", answer...); }, 2005},
      {"data, put one", [&](auto... answer) { KXPUT1(hconn, &od, &md, &pmo, 1, nullptr, answer...); }, 2004},
      {"options, put one", [&](auto... answer) { KXPUT1(hconn, &od, &md, nullptr, 1, "x", answer...); },
       2173},
  });
  EXPECT_EQ(queueManager_.requests(Step::put) + queueManager_.requests(Step::putOne), 0);
  EXPECT_EQ(application_.put(queue_, "still works"), done);
}

TEST_F(Refusals, OfGetsComeBeforeAnythingIsSent) {
  const KXHCONN hconn = application_.hconn;
  KXMD md = KXMD_DEFAULT;
  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
  KXGMO ofNoVersion = gmo;
  ofNoVersion.Version = KXGMO_LAST_VERSION + 1;
  KXMD bigEndianMd = md;
  bigEndianMd.Version = bigEndianOne;
  char buffer[4];
  std::int32_t length;
  const auto get = [&](KXMD* descriptor, KXGMO* options, std::int32_t room, void* data,
                       std::int32_t* returned) {
    return [=, this](std::int32_t* compCode, std::int32_t* reason) {
      KXGET(hconn, queue_, descriptor, options, room, data, returned, compCode, reason);
    };
  };
  expectRefusals({
      {"buffer length", get(&md, &gmo, -1, buffer, &length), 2005},
      {"buffer", get(&md, &gmo, 4, nullptr, &length), 2004},
      {"data length", get(&md, &gmo, 4, buffer, nullptr), 2010},
      {"options", get(&md, nullptr, 4, buffer, &length), 2186},
      {"version of the options", get(&md, &ofNoVersion, 4, buffer, &length), 2186},
      {"descriptor", get(nullptr, &gmo, 4, buffer, &length), 2026},
      {"version of the descriptor", get(&bigEndianMd, &gmo, 4, buffer, &length), 2026},
  });
  EXPECT_EQ(queueManager_.requests(Step::get), 0);
}

TEST_F(Refusals, OfOpenAndClose) {
  const KXHCONN hconn = application_.hconn;
  KXOD od = queueNamed("Q");
  KXOD nowhere = queueNamed("NOWHERE");
  KXHOBJ hobj = KXHOBJ_NONE;
  const int opens = queueManager_.requests(Step::open);
  constexpr std::int32_t bothWays = KXOO_OUTPUT | KXOO_READ_AHEAD | KXOO_NO_READ_AHEAD;
  expectRefusals({
      {"options", [&](auto... answer) { KXOPEN(hconn, &od, bothWays, &hobj, answer...); }, 2046},
      {"descriptor", [&](auto... answer) { KXOPEN(hconn, nullptr, KXOO_OUTPUT, &hobj, answer...); }, 2044},
      {"handle", [&](auto... answer) { KXOPEN(hconn, &od, KXOO_OUTPUT, nullptr, answer...); }, 2019},
      {"no handle to close", [&](auto... answer) { KXCLOSE(hconn, nullptr, 0, answer...); }, 2019},
      {"unknown handle", [&](auto... answer) { KXCLOSE(hconn, &hobj, 0, answer...); }, 2019},
  });
  EXPECT_EQ(queueManager_.requests(Step::open), opens);
  EXPECT_EQ(queueManager_.requests(Step::close), 0);
  expectRefusals(
      {{"name", [&](auto... answer) { KXOPEN(hconn, &nowhere, KXOO_OUTPUT, &hobj, answer...); }, 2085}});

  EXPECT_EQ(application_.close(&queue_), done);
  EXPECT_EQ(queue_, KXHOBJ_NONE);
}

TEST_F(Refusals, OfConnectAndDisconnect) {
  Answer answer;
  KXHCONN hconn = KXHCONN_NONE;
  const auto connect = [&](std::int32_t version, std::int32_t options) {
    KXCNO cno = KXCNO_DEFAULT;
    cno.Version = version;
    cno.Options = options;
    KXCONNX("", &cno, &hconn, &answer.compCode, &answer.reason);
    return answer;
  };
  EXPECT_EQ(connect(KXCNO_LAST_VERSION + 1, 0), failed(KXRC_CONNECT_OPTIONS_INVALID));
  EXPECT_EQ(connect(1, 0x408), failed(KXRC_CONNECT_OPTION_REFUSED));
  EXPECT_EQ(connect(1, KXCNO_RESTRICT_CONN_TAG_Q_MGR), failed(KXRC_OPTIONS_INVALID));
  KXCONNX("", nullptr, &hconn, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CONNECT_OPTIONS_INVALID));

  KXDISC(&hconn, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
  KXDISC(nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
  EXPECT_EQ(queueManager_.counters().connects, 1);
}

TEST_F(Refusals, OfBeginAreForEveryClient) {
  Answer answer;
  KXBO options = KXBO_DEFAULT;
  KXBEGIN(application_.hconn, &options, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_NOT_ALLOWED_HERE));
}

class RefusalsOfEveryVerb : public VerbTest {
 protected:
  void prepare() override { queueManager_.defineTopic("PRICES", "prices"); }
};

TEST_F(RefusalsOfEveryVerb, ComeFromTheClientWithoutAConnectionAndOtherwiseFromTheQueueManager) {
  for (const VerbCall& verb : everyVerb()) {
    SCOPED_TRACE(verb.name);
    Application stranger = application_;
    stranger.hconn += 2;
    EXPECT_EQ(verb.call(stranger, queue_), failed(KXRC_CONNECTION_HANDLE_INVALID));
    queueManager_.failNext(verb.step, {.result = standin::Result{KXCC_FAILED, KXRC_RESOURCE_UNAVAILABLE}});
    EXPECT_EQ(verb.call(application_, queue_), failed(KXRC_RESOURCE_UNAVAILABLE));
  }
  EXPECT_EQ(application_.put(queue_, "still works"), done);
}

// Connection and locks belong to the parent, which goes on undisturbed.
TEST_F(Refusals, OfEveryVerbInAForkedProcess) {
  const pid_t child = fork();
  if (child == 0) {
    const bool refused = application_.put(queue_, "x") == failed(KXRC_NOT_ALLOWED_HERE) &&
                         application_.disconnect() == failed(KXRC_NOT_ALLOWED_HERE) &&
                         application_.connect() == failed(KXRC_NOT_ALLOWED_HERE);
    _exit(refused ? 0 : 1);
  }
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(application_.put(queue_, "x"), done);
}

}  // namespace
