// Units of work that a broken connection leaves behind, and queue managers that have their own idea of
// syncpoint.
#include "lib/client/verbs/unit_of_work.h"

#include "lib/client/records/object_handles.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

class UnitsOfWork : public VerbTest {
 protected:
  kx::RKXC& connection() const { return *kx::xihQueryThreadEntry2()->connectionChain; }
};

TEST_F(UnitsOfWork, ThatAreLostHaveToBeEndedBeforeTheNextOne) {
  ASSERT_EQ(application_.put(queue_, "lost", KXPMO_SYNCPOINT), done);
  connection().Flags |= kx::connUnitOfWorkLost;  // as the reconnection leaves it
  std::string data(4, '\0');
  EXPECT_EQ(application_.put(queue_, "x", KXPMO_SYNCPOINT), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_SYNCPOINT), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.put(queue_, "outside"), done);

  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(queueManager_.requests(Step::commit), 0);
  EXPECT_EQ(queueManager_.requests(Step::backOut), 1);
  EXPECT_EQ(application_.put(queue_, "next", KXPMO_SYNCPOINT), done);
  EXPECT_EQ(application_.commit(), done);
}

TEST_F(UnitsOfWork, ThatAreLostAreNotCommittedWhereTheQueueManagerRefusesToBackOut) {
  const standin::Result refusal{KXCC_FAILED, KXRC_RESOURCE_UNAVAILABLE};
  const auto lose = [&] {
    ASSERT_EQ(application_.put(queue_, "lost", KXPMO_SYNCPOINT), done);
    connection().Flags |= kx::connUnitOfWorkLost;
  };
  lose();
  queueManager_.failNext(Step::backOut, {.result = refusal});
  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.commit(), done);

  lose();
  queueManager_.failNext(Step::backOut,
                         {.result = standin::Result{KXCC_FAILED, KXRC_UNIT_OF_WORK_BACKED_OUT}});
  EXPECT_EQ(application_.commit(), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(application_.put(queue_, "next", KXPMO_SYNCPOINT), done);
  EXPECT_EQ(application_.backOut(), done);

  for (const bool refuses : {false, true}) {
    lose();
    if (refuses) queueManager_.failNext(Step::backOut, {.times = 0, .result = refusal});
    EXPECT_EQ(application_.disconnect(), warned(KXRC_UNIT_OF_WORK_BACKED_OUT));
    ASSERT_EQ(application_.connect(), done);
    ASSERT_EQ(application_.open("Q", KXOO_OUTPUT, &queue_), done);
  }
  EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.connections == 1; }));
  EXPECT_TRUE(queueManager_.messages("Q").empty());
}

// The connection broke in the middle of a put and is back.
TEST_F(UnitsOfWork, AndPersistenceDecideWhatAnInterruptedPutAnswers) {
  const auto outcomeOf = [&](bool inSyncpoint, KXMD* md, const KXHOBJ* hobj) {
    Answer answer = done;
    kx::VerbFrame verb{kx::VerbKind{}, &answer.compCode, &answer.reason};
    verb.work = kx::xihQueryThreadEntry2()->workArea;
    verb.connection = &connection();
    verb.work->pSess = connection().pSess;
    kx::decideInterruptedPut(verb, inSyncpoint, putOptions(0), md, hobj);
    return answer;
  };
  const auto outcome = [&](bool inSyncpoint, std::int32_t persistence, const KXHOBJ* hobj) {
    KXMD md = KXMD_DEFAULT;
    md.Persistence = persistence;
    return outcomeOf(inSyncpoint, &md, hobj);
  };
  queueManager_.defineQueue("PERSISTENT", {.defaultPersistence = KXPER_PERSISTENT});
  KXHOBJ persistent;
  const KXHOBJ unknown = 12345;
  ASSERT_EQ(application_.open("PERSISTENT", KXOO_OUTPUT, &persistent), done);

  EXPECT_EQ(outcome(true, KXPER_NOT_PERSISTENT, &queue_), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(outcome(false, KXPER_NOT_PERSISTENT, &persistent), done);
  EXPECT_EQ(outcome(false, KXPER_PERSISTENT, &queue_), failed(KXRC_OUTCOME_UNKNOWN));
  EXPECT_EQ(outcome(false, KXPER_AS_Q_DEF, &queue_), done);
  EXPECT_EQ(outcome(false, KXPER_AS_Q_DEF, &persistent), failed(KXRC_OUTCOME_UNKNOWN));
  EXPECT_EQ(outcome(false, KXPER_AS_Q_DEF, &unknown), failed(KXRC_OUTCOME_UNKNOWN));
  EXPECT_EQ(outcome(false, KXPER_AS_Q_DEF, nullptr), failed(KXRC_OUTCOME_UNKNOWN));
  EXPECT_EQ(outcomeOf(false, nullptr, &queue_), failed(KXRC_OUTCOME_UNKNOWN));
}

TEST_F(UnitsOfWork, BeginByThemselvesWithOneKindOfQueueManager) {
  standin::QueueManager other({.productId = "KXJW09000002"});
  other.defineQueue("Q");
  Application application(other);
  KXHOBJ queue;
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  ASSERT_EQ(application.put(queue, "x", 0), done);
  EXPECT_TRUE(other.messages("Q").empty());
  ASSERT_EQ(application.commit(), done);

  std::string data(4, '\0');
  ASSERT_EQ(application.get(queue, &data, 0), done);
  ASSERT_EQ(application.backOut(), done);
  EXPECT_EQ(other.messages("Q").size(), 1U);
  EXPECT_EQ(application.disconnect(), done);
}

}  // namespace
