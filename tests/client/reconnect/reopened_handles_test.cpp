// Queues and subscriptions work on under their old handles.
#include <cstring>
#include <thread>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

class ReopenedHandles : public ReconnectTest {
 protected:
  void prepare() override { connectOptions_ = KXCNO_RECONNECT_Q_MGR; }

  // Publishes outside syncpoint, so the message is there at once, and as persistent, since some
  // tests expect it to outlast a restart of the queue manager.
  void publish(std::string_view data) {
    KXOD topic = KXOD_DEFAULT;
    topic.Version = 4;
    topic.ObjectType = KXOT_TOPIC;
    topic.ObjectString = {const_cast<char*>("gold"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
    KXMD md = KXMD_DEFAULT;
    md.Persistence = KXPER_PERSISTENT;
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
    Answer answer;
    KXPUT1(application_.hconn, &topic, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data(),
           &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
  }

  // As the queue manager saw it last.
  standin::SubscriptionDescriptor lastSubscription() const {
    // The request is raw bytes, so the descriptor is copied out of it rather than read in place,
    // where it might not be aligned.
    standin::SubscriptionDescriptor descriptor;
    std::memcpy(&descriptor, queueManager_.lastRequest(Step::subscribe).data() + standin::FirstPart + 8,
                sizeof descriptor);
    return descriptor;
  }

  KXHOBJ managed_ = KXHOBJ_NONE;
  KXHOBJ subscription_ = KXHOBJ_NONE;
};

TEST_F(ReopenedHandles, OfQueuesLeadWhereTheyDid) {
  queueManager_.defineQueue("OTHER");
  queueManager_.defineQueue("MODEL", {.model = true});
  KXHOBJ other = KXHOBJ_NONE, dynamic = KXHOBJ_NONE;
  ASSERT_EQ(application_.open("OTHER", KXOO_OUTPUT | KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &other), done);
  // KXOPEN is called directly because the descriptor is needed afterwards: the open puts the name
  // of the queue it made into ObjectName, and the put1 below sends there.
  KXOD model = queueNamed("MODEL");
  std::strcpy(model.DynamicQName, "REPLIES.*");
  Answer answer;
  KXOPEN(application_.hconn, &model, KXOO_INPUT_EXCLUSIVE, &dynamic, &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);

  // The second round starts from handles that have already been reopened once.
  for (const char* round : {"first", "second"}) {
    restart();
    EXPECT_EQ(application_.put(other, round), done);
    EXPECT_EQ(application_.put1({model.ObjectName, sizeof model.ObjectName}, "reply"), done);
    EXPECT_EQ(next(queue_), "2033");
    EXPECT_EQ(next(other), round);
    EXPECT_EQ(next(dynamic), "reply");
  }
}

TEST_F(ReopenedHandles, WaitForAQueueThatIsStillInUse) {
  queueManager_.failNext(Step::open,
                         {.times = 2, .result = standin::Result{KXCC_FAILED, KXRC_OBJECT_IN_USE}});
  restart();
  EXPECT_EQ(next(queue_), "2033");
  // The first connect, two attempts whose open was refused and the one that succeeded: 1 + 2 + 1 =
  // 4. The two refused attempts did not get as far as telling that they had reconnected.
  EXPECT_EQ(queueManager_.counters().connects, 4);
  EXPECT_EQ(queueManager_.requests(Step::reconnected), 1);
}

TEST_F(ReopenedHandles, WaitForASubscriptionWhoseNameIsStillTaken) {
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED, &managed_, &subscription_, "MINE"), done);
  // The refusals are used up in order, one by each attempt to subscribe, and both reasons have to
  // lead to another attempt.
  for (const std::int32_t reason : {KXRC_OBJECT_ALREADY_EXISTS, KXRC_OBJECT_IN_USE})
    queueManager_.failNext(Step::subscribe, {.result = standin::Result{KXCC_FAILED, reason}});
  restart();
  publish("after");
  EXPECT_EQ(next(managed_), "after");
}

TEST_F(ReopenedHandles, OutliveBreaksInTheMiddleOfTheReconnection) {
  // Each step is cut off once, after the queue manager has carried it out but before the client
  // can go on, so the next attempt meets what the last one left.
  for (const Step step : {Step::connect, Step::connectionState, Step::open, Step::reconnected})
    queueManager_.failNext(step, {.close = standin::Close::afterProcessing});
  restart();
  EXPECT_EQ(next(queue_), "2033");
  // The first of these requests was cut off, and the second completed the reconnection.
  EXPECT_EQ(queueManager_.requests(Step::reconnected), 2);
}

TEST_F(ReopenedHandles, OfADurableSubscriptionMissNothing) {
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED | KXSO_DURABLE, &managed_, &subscription_, "MINE"), done);
  publish("before");
  restart();
  publish("after");
  EXPECT_EQ(next(managed_), "before");
  EXPECT_EQ(next(managed_), "after");
  // Each publication came once: the reconnection resumed the subscription without repeating a
  // message.
  EXPECT_EQ(next(managed_), "2033");
}

TEST_F(ReopenedHandles, OfOtherSubscriptionsAreMadeAgainForTheTimeThatIsLeft) {
  KXHOBJ toOwnQueue = KXHOBJ_NONE;
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED | KXSO_READ_AHEAD, &managed_, &subscription_), done);
  ASSERT_EQ(subscribe(KXSO_CREATE, &queue_, &toOwnQueue, "", 6000), done);
  publish("before");
  // Taken before the restart, so that the next message in the managed queue has to be the one from
  // after it.
  ASSERT_EQ(next(managed_), "before");
  restart([] { std::this_thread::sleep_for(std::chrono::milliseconds(200)); });
  // Expiry counts in tenths of a second. The pause of 200 ms takes at least 2 from 6000, which
  // leaves 5998 or less. The lower limit shows that the rest was kept. The last request is that of
  // toOwnQueue, the one with a limit.
  EXPECT_LE(lastSubscription().expiry, 5998);
  EXPECT_GT(lastSubscription().expiry, 5000);

  publish("after");
  EXPECT_EQ(next(managed_), "after");
  const std::vector<standin::Message> own = queueManager_.messages("Q");
  ASSERT_EQ(own.size(), 2U);
  // One publication came before the restart and one after it. The new subscription has to keep the
  // old correlation identifier, or an application that selects by it would miss the second.
  EXPECT_TRUE(std::ranges::equal(own[0].descriptor.correlationId, own[1].descriptor.correlationId));
}

TEST_F(ReopenedHandles, OfASubscriptionStayHalfClosed) {
  KXHOBJ closedQueue = KXHOBJ_NONE, openSubscription = KXHOBJ_NONE;
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED, &managed_, &subscription_), done);
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED, &closedQueue, &openSubscription), done);
  // One pair loses its subscription and the other its queue, so each half has to come back without
  // its partner.
  ASSERT_EQ(application_.close(&subscription_), done);
  ASSERT_EQ(application_.close(&closedQueue), done);
  restart();
  publish("for nobody");
  // queue_, managed_ and openSubscription make 3. Were a closed half opened again, there would be
  // more.
  EXPECT_EQ(queueManager_.counters().handles, 3);
  EXPECT_EQ(next(managed_), "2033");
  EXPECT_EQ(application_.close(&managed_), done);
  EXPECT_EQ(application_.close(&openSubscription), done);
  EXPECT_EQ(queueManager_.counters().handles, 1);
}

// Publications go on arriving there, and the application may open the queue anew.
TEST_F(ReopenedHandles, OfSubscriptionsDeliverToAQueueThatIsClosed) {
  queueManager_.defineQueue("OWN");
  KXHOBJ own = KXHOBJ_NONE, subscriptions[2]{};
  ASSERT_EQ(application_.open("OWN", KXOO_INPUT_EXCLUSIVE, &own), done);
  for (KXHOBJ& subscription : subscriptions) ASSERT_EQ(subscribe(KXSO_CREATE, &own, &subscription), done);
  for (int left = 2; left > 0; --left) {
    // Each pass restarts once with the queue closed and once with it opened anew, first with two
    // subscriptions and then with one.
    ASSERT_EQ(application_.close(&own), done);
    for (const bool isOpenedAnew : {false, true}) {
      if (isOpenedAnew) {
        ASSERT_EQ(application_.open("OWN", KXOO_INPUT_EXCLUSIVE, &own), done);
      }
      ASSERT_NO_FATAL_FAILURE(restart());
      // queue_ counts 1, each subscription 1 and the reopened queue 1. With two subscriptions that
      // is 3 while it is closed and 4 once it is open.
      EXPECT_EQ(queueManager_.counters().handles, 1 + left + (isOpenedAnew ? 1 : 0));
    }
    publish("after");
    // Each remaining subscription delivers its own copy, so two of them give "after" twice.
    for (int i = 0; i < left; ++i) EXPECT_EQ(next(own), "after");
    EXPECT_EQ(next(own), "2033");
    EXPECT_EQ(application_.close(&subscriptions[left - 1]), done);
  }

  // The closed handle has gone with the last of them.
  ASSERT_EQ(application_.close(&own), done);
  const int opens = queueManager_.requests(Step::open);
  restart();
  // Just queue_ is opened again. While a subscription needed it, the closed queue was reopened as
  // well.
  EXPECT_EQ(queueManager_.requests(Step::open), opens + 1);
}

TEST_F(ReopenedHandles, OfAQueueDoNotBringItsRemovedSubscriptionBack) {
  ASSERT_EQ(subscribe(KXSO_CREATE | KXSO_MANAGED | KXSO_DURABLE, &managed_, &subscription_, "MINE"), done);
  Answer answer;
  // Called directly to pass KXCO_DELETE, which removes the durable subscription while its managed
  // queue stays open.
  KXCLOSE(application_.hconn, &subscription_, KXCO_DELETE, &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);
  restart();
  EXPECT_EQ(application_.close(&managed_), done);
  // Resuming fails because the name is unknown, so the reconnection did not create the
  // subscription again on behalf of the open queue.
  EXPECT_EQ(subscribe(KXSO_RESUME | KXSO_MANAGED | KXSO_DURABLE, &managed_, &subscription_, "MINE"),
            failed(KXRC_OBJECT_NAME_UNKNOWN));
}

TEST_F(ReopenedHandles, OfAQueueLeaveTheNameOfItsClosedSubscriptionToTheNextOne) {
  constexpr std::int32_t options = KXSO_CREATE | KXSO_MANAGED;
  KXHOBJ successor = KXHOBJ_NONE, itsSubscription = KXHOBJ_NONE;
  for (const bool wasDurable : {true, false}) {
    // The two rounds use different names, as the durable successor of the first still holds "MINE"
    // during the second.
    const char* name = wasDurable ? "MINE" : "OURS";
    ASSERT_EQ(subscribe(wasDurable ? options | KXSO_DURABLE : options, &managed_, &subscription_, name),
              done);
    Answer answer;
    KXCLOSE(application_.hconn, &subscription_, wasDurable ? KXCO_DELETE : KXCO_NONE, &answer.compCode,
            &answer.reason);
    ASSERT_EQ(answer, done);
    ASSERT_EQ(subscribe(options | KXSO_DURABLE, &successor, &itsSubscription, name), done);
    publish("before");
    // If managed_ brought its old subscription back, that would take the name from the successor.
    // The second restart shows that the first left both in order.
    for (int restarts = 0; restarts < 2; ++restarts) ASSERT_NO_FATAL_FAILURE(restart());
    publish("after");
    EXPECT_EQ(next(successor), "before");
    EXPECT_EQ(next(successor), "after");
    // The old queue stays readable but gets neither publication.
    EXPECT_EQ(next(managed_), "2033");
  }
}

}  // namespace
