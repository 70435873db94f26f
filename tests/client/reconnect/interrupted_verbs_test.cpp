// What a verb answers when its connection breaks under it and comes back.
#include <set>
#include <thread>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

using standin::Close;

// The socket closes before or after the queue manager has carried the request out.
class InterruptedVerb : public ReconnectTest, public testing::WithParamInterface<Close> {
 protected:
  void interrupt(Step step) { queueManager_.failNext(step, {.close = GetParam()}); }
  bool wasCarriedOut() const { return GetParam() == Close::afterProcessing; }
  std::size_t depth() const { return queueManager_.messages("Q").size(); }

  Answer put(Step step, std::int32_t persistence, std::int32_t options) {
    sent_.Persistence = persistence;
    KXPMO pmo = putOptions(options);
    KXOD od = queueNamed("Q");
    if (step == Step::put)
      KXPUT(application_.hconn, queue_, &sent_, &pmo, 1, "x", &answer_.compCode, &answer_.reason);
    else
      KXPUT1(application_.hconn, &od, &sent_, &pmo, 1, "x", &answer_.compCode, &answer_.reason);
    return answer_;
  }
  // What the application learns of a message by the identifiers of the one that it has put.
  Answer getBy(std::int32_t identifier) {
    KXMD md = sent_;
    KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
    gmo.Version = 2;
    gmo.MatchOptions = identifier;
    char data[10];
    std::int32_t length = 0;
    KXGET(application_.hconn, queue_, &md, &gmo, sizeof data, data, &length, &answer_.compCode,
          &answer_.reason);
    return answer_;
  }

  Answer answer_;
  KXMD sent_ = KXMD_DEFAULT;
};
INSTANTIATE_TEST_SUITE_P(Broken, InterruptedVerb,
                         testing::Values(Close::beforeProcessing, Close::afterProcessing),
                         [](const auto& run) {
                           return run.param == Close::afterProcessing ? "After" : "Before";
                         });

TEST_P(InterruptedVerb, IsRepeatedWhereThatDoesNoHarm) {
  const KXHCONN hconn = application_.hconn;
  std::int32_t *compCode = &answer_.compCode, *reason = &answer_.reason;
  KXHOBJ other = KXHOBJ_NONE, managed = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  std::int32_t set = 5, inquired = 0;
  KXSRO request = KXSRO_DEFAULT;
  const std::pair<Step, std::function<void()>> verbs[]{
      {Step::open, [&] { answer_ = application_.open("Q", KXOO_OUTPUT, &other); }},
      {Step::set,
       [&] { KXSET(hconn, queue_, 1, &settableAttribute, 1, &set, 0, nullptr, compCode, reason); }},
      {Step::inquire,
       [&] { KXINQ(hconn, queue_, 1, &settableAttribute, 1, &inquired, 0, nullptr, compCode, reason); }},
      {Step::subscribe, [&] { answer_ = subscribe(KXSO_CREATE | KXSO_MANAGED, &managed, &subscription); }},
      {Step::subscriptionRequest,
       [&] { KXSUBRQ(hconn, subscription, KXSR_ACTION_PUBLICATION, &request, compCode, reason); }},
      {Step::close, [&] { answer_ = application_.close(&other); }},
      {Step::close, [&] { answer_ = application_.close(&managed); }},
      {Step::backOut, [&] { answer_ = application_.backOut(); }},
      {Step::disconnect, [&] { answer_ = application_.disconnect(); }},
  };
  for (const auto& [step, verb] : verbs) {
    SCOPED_TRACE(static_cast<int>(step));
    const int connects = queueManager_.counters().connects;
    interrupt(step);
    verb();
    EXPECT_EQ(answer_, done);
    EXPECT_EQ(queueManager_.counters().connects, connects + 1);
  }
  EXPECT_EQ(inquired, set);
}

TEST_P(InterruptedVerb, OfStatusTellsOfTheReconnectionOnce) {
  interrupt(Step::status);
  status(KXSTAT_QUEUE_MANAGER);
  EXPECT_EQ(application_.answer, warned(KXRC_RECONNECTED));
  status(KXSTAT_QUEUE_MANAGER);
  EXPECT_EQ(application_.answer, done);
}

TEST_P(InterruptedVerb, OfGetUnderSyncpointBringsTheSameMessage) {
  constexpr std::int32_t untilGivenBack = 60000;  // the queue manager may notice the break late
  queueManager_.put("Q", {"first"});
  interrupt(Step::get);
  EXPECT_EQ(next(queue_, KXGMO_SYNCPOINT | KXGMO_WAIT, untilGivenBack), "first");

  // Now there is a unit of work to lose.
  interrupt(Step::get);
  EXPECT_EQ(next(queue_, KXGMO_SYNCPOINT), "2003");
  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(next(queue_, KXGMO_NO_SYNCPOINT | KXGMO_WAIT, untilGivenBack), "first");
}

TEST_P(InterruptedVerb, OfPutIsNeverRepeated) {
  struct Case {
    std::int32_t persistence;
    std::int32_t options;
    Answer answer;
  };
  const Case cases[]{
      {KXPER_NOT_PERSISTENT, KXPMO_NO_SYNCPOINT, done},
      {KXPER_PERSISTENT, KXPMO_NO_SYNCPOINT, failed(KXRC_OUTCOME_UNKNOWN)},
      {KXPER_PERSISTENT, KXPMO_SYNCPOINT, failed(KXRC_UNIT_OF_WORK_BACKED_OUT)},
  };
  for (const Step step : {Step::put, Step::putOne}) {
    for (const auto& [persistence, options, answer] : cases) {
      const std::size_t before = depth();
      interrupt(step);
      EXPECT_EQ(put(step, persistence, options), answer);
      EXPECT_EQ(application_.commit(), options == KXPMO_SYNCPOINT ? answer : done);
      EXPECT_EQ(depth() - before, wasCarriedOut() && options != KXPMO_SYNCPOINT ? 1U : 0U);
    }
  }
}

TEST_F(ReconnectTest, APutThatTheQueueManagerRefusesIsNoSuccess) {
  for (const std::int32_t why : {KXRC_QUEUE_MANAGER_QUIESCING, KXRC_UNEXPECTED_ERROR}) {
    queueManager_.failNext(Step::put, {.result = standin::Result{KXCC_FAILED, why}});
    EXPECT_EQ(application_.put(queue_, "refused"), failed(why));
    EXPECT_EQ(application_.put(queue_, "taken"), done);
    EXPECT_EQ(next(queue_), "taken");
  }
}

// The queue manager was to choose them. A get by none, or by those of the put before, would take the reply to
// another request.
TEST_P(InterruptedVerb, OfPutLeavesIdentifiersThatNoMessageHas) {
  constexpr std::int32_t newOnes = KXPMO_NEW_MSG_ID | KXPMO_NEW_CORREL_ID;
  queueManager_.put("Q", {"another's"});
  std::set<std::string> identifiers;
  for (const Step step : {Step::put, Step::putOne}) {
    for (const std::int32_t persistence : {KXPER_NOT_PERSISTENT, KXPER_PERSISTENT}) {
      sent_ = KXMD_DEFAULT;
      for (const std::int32_t options : {0, newOnes}) {
        interrupt(step);
        put(step, persistence, KXPMO_NO_SYNCPOINT | options);
        EXPECT_EQ(getBy(KXMO_MSG_ID), failed(KXRC_NO_MSG_AVAILABLE));
        identifiers.emplace(std::begin(sent_.MsgId), std::end(sent_.MsgId));
      }
      EXPECT_EQ(getBy(KXMO_CORREL_ID), failed(KXRC_NO_MSG_AVAILABLE));
    }
  }
  EXPECT_EQ(identifiers.size(), 8U);
}

TEST_P(InterruptedVerb, OfPutToAListLeavesThemInItsRecords) {
  struct Record {
    unsigned char msgId[KX_MSG_ID_LENGTH];
    unsigned char correlId[KX_MSG_ID_LENGTH];
  };
  const std::string chosen(KX_MSG_ID_LENGTH, 'c');
  KXObjectRecord names[]{{"Q", ""}, {"R", ""}, {"R", ""}};
  KXOD od = queueNamed("");
  od.Version = 2;
  od.RecsPresent = std::size(names);
  od.ObjectRecPtr = names;
  KXHOBJ list = KXHOBJ_NONE;
  queueManager_.defineQueue("R");
  KXOPEN(application_.hconn, &od, KXOO_OUTPUT, &list, &answer_.compCode, &answer_.reason);
  ASSERT_EQ(answer_, done);
  queueManager_.put("Q", {"another's"});
  for (const Step step : {Step::put, Step::putOne}) {
    for (const std::int32_t options : {0, KXPMO_NEW_MSG_ID | KXPMO_NEW_CORREL_ID}) {
      sent_ = KXMD_DEFAULT;
      sent_.Persistence = KXPER_NOT_PERSISTENT;
      Record records[std::size(names)]{};
      chosen.copy(reinterpret_cast<char*>(records[2].msgId), chosen.size());
      KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT | options);
      pmo.Version = 2;
      pmo.RecsPresent = std::size(names);
      pmo.PutMsgRecFields = KXPMRF_MSG_ID | KXPMRF_CORREL_ID;
      pmo.PutMsgRecPtr = records;
      interrupt(step);
      if (step == Step::put)
        KXPUT(application_.hconn, list, &sent_, &pmo, 1, "x", &answer_.compCode, &answer_.reason);
      else
        KXPUT1(application_.hconn, &od, &sent_, &pmo, 1, "x", &answer_.compCode, &answer_.reason);
      EXPECT_EQ(answer_, done);

      std::set<std::string> identifiers;
      for (const Record& record : records) {
        identifiers.emplace(std::begin(record.msgId), std::end(record.msgId));
        std::ranges::copy(record.msgId, sent_.MsgId);
        EXPECT_EQ(getBy(KXMO_MSG_ID), failed(KXRC_NO_MSG_AVAILABLE));
        EXPECT_TRUE(std::ranges::equal(record.correlId, sent_.CorrelId));
      }
      EXPECT_EQ(identifiers.size(), std::size(names));
      EXPECT_EQ(identifiers.contains(chosen), options == 0);
    }
  }
}

TEST_P(InterruptedVerb, OfCommitHasAnUnknownOutcome) {
  ASSERT_EQ(application_.put(queue_, "x", KXPMO_SYNCPOINT), done);
  interrupt(Step::commit);
  EXPECT_EQ(application_.commit(), failed(KXRC_OUTCOME_UNKNOWN));
  EXPECT_EQ(queueManager_.requests(Step::commit), 1);
  EXPECT_EQ(depth(), wasCarriedOut() ? 1U : 0U);
  EXPECT_EQ(application_.put(queue_, "the next unit of work", KXPMO_SYNCPOINT), done);
}

TEST_P(InterruptedVerb, OfDisconnectDoesNotClaimToHaveCommitted) {
  ASSERT_EQ(application_.put(queue_, "x", KXPMO_SYNCPOINT), done);
  interrupt(Step::disconnect);
  EXPECT_EQ(application_.disconnect(), warned(KXRC_OUTCOME_UNKNOWN));
}

using UnitOfWork = ReconnectTest;

TEST_F(UnitOfWork, ThatIsLostBetweenTwoVerbsRefusesAllWorkUntilItEnds) {
  ASSERT_EQ(application_.put(queue_, "lost", KXPMO_SYNCPOINT), done);
  restart();
  EXPECT_EQ(application_.put(queue_, "half", KXPMO_SYNCPOINT), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.backOut(), done);
  ASSERT_EQ(application_.put(queue_, "lost, too", KXPMO_SYNCPOINT), done);
  restart();
  EXPECT_EQ(application_.disconnect(), warned(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_TRUE(queueManager_.messages("Q").empty());
}

// A notice that the queue manager quiesces goes out in front of the reply to a request.
class QuiescingNotice : public ReconnectTest {
 protected:
  void comesDuring(Step step, standin::Fault fault = {}) {
    fault.edit = [](standin::Bytes& reply) {
      const standin::Bytes notice = standin::socketAction({standin::Action::queueManagerQuiescing});
      reply.insert(reply.begin(), notice.begin(), notice.end());
    };
    queueManager_.failNext(step, fault);
  }
};

TEST_F(QuiescingNotice, LetsAnOpenFinishWhoseQueueIsOpenedAgain) {
  queueManager_.put("OTHER", {"there"});
  comesDuring(Step::open);
  KXHOBJ other = KXHOBJ_NONE;
  ASSERT_EQ(application_.open("OTHER", KXOO_INPUT_EXCLUSIVE, &other), done);
  EXPECT_EQ(next(other), "there");
  EXPECT_EQ(queueManager_.requests(Step::reconnected), 1);
  EXPECT_EQ(next(queue_), "2033");
}

TEST_F(QuiescingNotice, LetsAPutSucceedWhoseCommitDoesNot) {
  comesDuring(Step::put);
  ASSERT_EQ(application_.put(queue_, "x", KXPMO_SYNCPOINT), done);
  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_TRUE(queueManager_.messages("Q").empty());
}

TEST_F(QuiescingNotice, TurnsNoRefusedPutIntoASuccess) {
  constexpr std::int32_t queueIsFull = 2053;
  comesDuring(Step::put, {.result = standin::Result{KXCC_FAILED, queueIsFull}});
  EXPECT_EQ(application_.put(queue_, "x"), failed(queueIsFull));
}

using WaitingGet = ReconnectTest;

TEST_F(WaitingGet, GoesOnWaitingWhenItsQueueManagerSendsItElsewhere) {
  KXHOBJ ahead = KXHOBJ_NONE;
  ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &ahead), done);
  for (const auto& [queue, step] : {std::pair{queue_, Step::get}, {ahead, Step::requestMessages}}) {
    std::jthread queueManager([&, asks = step] {
      while (queueManager_.requests(asks) == 0) std::this_thread::yield();
      sendClientsElsewhere(queueManager_);
      EXPECT_TRUE(events_.await(KXRC_RECONNECTED, ++restarts_));
      EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.connections == 1; }));
      queueManager_.put("Q", {"late"});
    });
    std::string data(10, '\0');
    EXPECT_EQ(application_.get(queue, &data, KXGMO_NO_SYNCPOINT | KXGMO_WAIT, KX_UNLIMITED), done);
    EXPECT_EQ(data, "late");
  }
}

}  // namespace
