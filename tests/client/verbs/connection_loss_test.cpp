// A queue manager that goes away in the middle of a verb.
#include "lib/kxi/exported_verbs.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Close;
using standin::Step;

struct Loss {
  const char* name;
  Step step;
  Answer (*verb)(Application& application, KXHOBJ queue);
};
std::ostream& operator<<(std::ostream& out, const Loss& loss) {
  return out << loss.name;
}

class ConnectionLoss : public VerbTest, public testing::WithParamInterface<Loss> {};

TEST_P(ConnectionLoss, FailsTheVerbAndAllThatFollowUntilTheDisconnect) {
  for (const Close when : {Close::beforeProcessing, Close::afterProcessing}) {
    queueManager_.failNext(GetParam().step, {.close = when});
    EXPECT_EQ(GetParam().verb(application_, queue_), failed(KXRC_CONNECTION_BROKEN));
    EXPECT_EQ(application_.commit(), failed(KXRC_CONNECTION_BROKEN));

    EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
    EXPECT_EQ(application_.hconn, KXHCONN_NONE);
    ASSERT_EQ(application_.connect(), done);
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_), done);
  }
}

constexpr Loss losses[] = {
    {"Open", Step::open,
     [](Application& application, KXHOBJ queue) { return application.open("Q", KXOO_OUTPUT, &queue); }},
    {"Close", Step::close, [](Application& application, KXHOBJ queue) { return application.close(&queue); }},
    {"Put", Step::put, [](Application& application, KXHOBJ queue) { return application.put(queue, "x"); }},
    {"PutOne", Step::putOne, [](Application& application, KXHOBJ) { return application.put1("Q", "x"); }},
    {"Get", Step::get,
     [](Application& application, KXHOBJ queue) {
       std::string data(4, '\0');
       return application.get(queue, &data);
     }},
    {"Commit", Step::commit, [](Application& application, KXHOBJ) { return application.commit(); }},
    {"BackOut", Step::backOut, [](Application& application, KXHOBJ) { return application.backOut(); }},
    {"Inquire", Step::inquire,
     [](Application& application, KXHOBJ queue) {
       const std::int32_t selector = KXIA_CURRENT_DEPTH;
       std::int32_t depth;
       Answer answer;
       KXINQ(application.hconn, queue, 1, &selector, 1, &depth, 0, nullptr, &answer.compCode, &answer.reason);
       return answer;
     }},
    {"Set", Step::set,
     [](Application& application, KXHOBJ queue) {
       Answer answer;
       KXSET(application.hconn, queue, 0, nullptr, 0, nullptr, 0, nullptr, &answer.compCode, &answer.reason);
       return answer;
     }},
    {"Status", Step::status,
     [](Application& application, KXHOBJ) {
       KXSTS status = KXSTS_DEFAULT;
       Answer answer;
       KXSTAT(application.hconn, KXSTAT_QUEUE_MANAGER, &status, &answer.compCode, &answer.reason);
       return answer;
     }},
    {"Subscribe", Step::subscribe,
     [](Application& application, KXHOBJ queue) {
       KXSD sd = KXSD_DEFAULT;
       KXHOBJ subscription;
       Answer answer;
       KXSUB(application.hconn, &sd, &queue, &subscription, &answer.compCode, &answer.reason);
       return answer;
     }},
    {"MultiBufferPut", Step::put,
     [](Application& application, KXHOBJ queue) {
       const void* const buffers[] = {"a", "b"};
       const std::int32_t lengths[] = {1, 1};
       KXMD md = KXMD_DEFAULT;
       KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
       Answer answer;
       reqMultiBufKXPUT(application.hconn, queue, &md, &pmo, 2, buffers, lengths, &answer.compCode,
                        &answer.reason);
       return answer;
     }},
    {"ServiceProvider", Step::serviceProvider,
     [](Application& application, KXHOBJ) {
       struct {
         char name[4];
         std::int32_t version = 1, length = 12;
       } inOut{{'S', 'P', 'Q', 'U'}}, in{{'S', 'P', 'Q', 'I'}}, out{{'S', 'P', 'Q', 'O'}};
       Answer answer;
       zstSPI(application.hconn, 1, 0, &inOut, &in, &out, &answer.compCode, &answer.reason);
       return answer;
     }},
};
INSTANTIATE_TEST_SUITE_P(Verbs, ConnectionLoss, testing::ValuesIn(losses),
                         [](const auto& loss) { return std::string(loss.param.name); });

class LateLoss : public VerbTest {};

TEST_F(LateLoss, LeavesNoConnectionBehindADisconnect) {
  queueManager_.failNext(Step::disconnect, {.close = Close::beforeProcessing});
  EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(application_.hconn, KXHCONN_NONE);
  EXPECT_EQ(application_.connect(), done);
}

}  // namespace
