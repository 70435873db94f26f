// Subscribe and subscription request.
#include "tests/client/verbs/application.h"

namespace {

using standin::Field;
using standin::Step;

class Subscriptions : public VerbTest {
 protected:
  void prepare() override { queueManager_.defineTopic("PRICES", "prices"); }

  Answer subscribe(std::int32_t options, KXHOBJ* queue, KXHOBJ* subscription) {
    KXSD sd = KXSD_DEFAULT;
    sd.Options = options;
    sd.ObjectString = {const_cast<char*>("prices/gold"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
    char resolved[20] = "";
    sd.ResolvedObjectString = {resolved, 0, sizeof resolved, 0, KXCCSID_DEFAULT};
    Answer answer;
    KXSUB(application_.hconn, &sd, queue, subscription, &answer.compCode, &answer.reason);
    resolved_ = std::string(resolved, strnlen(resolved, sizeof resolved));
    return answer;
  }
  void publish(std::string_view data, std::int32_t options = KXPMO_NO_SYNCPOINT) {
    KXOD topic = KXOD_DEFAULT;
    topic.Version = 4;
    topic.ObjectType = KXOT_TOPIC;
    topic.ObjectString = {const_cast<char*>("prices/gold"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(options);
    Answer answer;
    KXPUT1(application_.hconn, &topic, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data(),
           &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
  }
  std::string next(KXHOBJ queue) {
    std::string data(20, '\0');
    EXPECT_EQ(application_.get(queue, &data), done);
    return data;
  }

  std::string resolved_;
};

TEST_F(Subscriptions, DeliverToAQueueOfTheirOwnOrToAGivenOne) {
  KXHOBJ managed = KXHOBJ_NONE, first = KXHOBJ_NONE, second = KXHOBJ_NONE;
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED, &managed, &first), done);
  EXPECT_EQ(resolved_, "prices/gold");
  ASSERT_EQ(subscribe(KXSO_CREATE, &queue_, &second), done);
  publish("100");
  EXPECT_EQ(next(managed), "100");
  EXPECT_EQ(next(queue_), "100");

  EXPECT_EQ(application_.close(&first), done);
  EXPECT_EQ(application_.close(&managed), done);
  EXPECT_EQ(application_.close(&second), done);
}

TEST_F(Subscriptions, BringTheLastPublicationAgainOnRequest) {
  publish("kept", KXPMO_NO_SYNCPOINT | KXPMO_RETAIN);
  KXHOBJ subscription = KXHOBJ_NONE;
  ASSERT_EQ(subscribe(KXSO_CREATE, &queue_, &subscription), done);
  Answer answer;
  KXSUBRQ(application_.hconn, subscription, KXSR_ACTION_PUBLICATION, nullptr, &answer.compCode,
          &answer.reason);
  ASSERT_EQ(answer, done);
  KXSRO options = KXSRO_DEFAULT;
  KXSUBRQ(application_.hconn, subscription, KXSR_ACTION_PUBLICATION, &options, &answer.compCode,
          &answer.reason);
  ASSERT_EQ(answer, done);
  EXPECT_EQ(options.ReturnedWord, 1);
  EXPECT_EQ(next(queue_), "kept");

  KXSUBRQ(application_.hconn, queue_, KXSR_ACTION_PUBLICATION, &options, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_OBJECT_HANDLE_INVALID));
}

TEST_F(Subscriptions, AreRefusedWhereTheyCannotWork) {
  KXHOBJ subscription = KXHOBJ_NONE;
  EXPECT_EQ(subscribe(KXSO_CREATE | KXSO_READ_AHEAD | KXSO_NO_READ_AHEAD, &queue_, &subscription),
            failed(KXRC_OPTIONS_INVALID));
  EXPECT_EQ(subscribe(KXSO_CREATE, &queue_, nullptr), failed(KXRC_OBJECT_HANDLE_INVALID));
  Answer answer;
  KXSUB(application_.hconn, nullptr, &queue_, &subscription, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID));
  EXPECT_EQ(queueManager_.requests(Step::subscribe), 0);
}

TEST_F(Subscriptions, TakeNoTextFromOutsideTheReply) {
  KXHOBJ subscription = KXHOBJ_NONE;
  for (const auto& [field, number] :
       {std::pair{Field::resolvedTextOffset, 1'000'000}, {Field::resolvedTextLength, 1'000'000}}) {
    queueManager_.failNext(Step::subscribe, {.numbers = {{field, number}}});
    EXPECT_EQ(subscribe(KXSO_CREATE, &queue_, &subscription), done);
    EXPECT_LE(resolved_.size(), 20U);
  }
}

TEST_F(Subscriptions, AndWhatCameWithThemNeedANewerQueueManager) {
  const standin::QueueManager older({.level = 8});
  application_.disconnect();
  Application application(older);
  ASSERT_EQ(application.connect(), done);
  KXSD sd = KXSD_DEFAULT;
  KXSTS status = KXSTS_DEFAULT;
  KXHOBJ queue = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  Answer answer;
  KXSUB(application.hconn, &sd, &queue, &subscription, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_NOT_SUPPORTED));
  KXSUBRQ(application.hconn, subscription, KXSR_ACTION_PUBLICATION, nullptr, &answer.compCode,
          &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_NOT_SUPPORTED));
  KXSTAT(application.hconn, KXSTAT_QUEUE_MANAGER, &status, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_NOT_SUPPORTED));
  EXPECT_EQ(application.disconnect(), done);
}

}  // namespace
