// The end of a task that a transaction monitor runs.
#include "lib/kxi/exported_verbs.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

class TaskDetach : public VerbTest {
 protected:
  // Nothing of the old connection stands in the way of the next task.
  void expectFreshConnect() {
    EXPECT_TRUE(queueManager_.waitUntil([](const auto& now) { return now.sockets == 0; }));
    EXPECT_EQ(application_.connect(), done);
  }
};

TEST_F(TaskDetach, DisconnectsTheThread) {
  EXPECT_EQ(req2PHASETaskDetach(), 0);
  EXPECT_EQ(queueManager_.requests(Step::disconnect), 1);
  EXPECT_EQ(req2PHASETaskDetach(), 0) << "without a connection";
  expectFreshConnect();
}

TEST_F(TaskDetach, RemovesABrokenConnection) {
  queueManager_.breakConnections();
  EXPECT_EQ(application_.commit(), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(req2PHASETaskDetach(), 0);
  EXPECT_EQ(application_.commit(), failed(KXRC_CONNECTION_HANDLE_INVALID));
  expectFreshConnect();
}

// The monitor is told of a connection while the connect still holds it.
TEST_F(TaskDetach, LeavesAConnectionThatIsInUse) {
  ASSERT_EQ(application_.disconnect(), done);
  reqBANTInit([](KXHCONN, std::int32_t* compCode, std::int32_t* reason) {
    req2PHASETaskDetach();
    *compCode = KXCC_OK;
    *reason = KXRC_NONE;
  });
  ASSERT_EQ(application_.connect(), done);
  EXPECT_EQ(application_.put1("Q", "x"), done);
}

}  // namespace
