// Consumers of one connection, which share its unit of work and whose callbacks change each other's queues.
#include "tests/client/consume/callback_fixture.h"

namespace {

using BetweenConsumers = Callbacks;

// An order comes with the leave that the idle consumers have given, and behind it a price, which needs none.
// The commit for the price would find an order that nobody has seen.
TEST_F(BetweenConsumers, AMessageUnderSyncpointGoesFirst) {
  struct Case {
    bool inhibits, suspends;
    Log calls;
  };
  for (const Case& test : {Case{false, false, {"order"}}, Case{true, false, {"order", "2016", "2494"}},
                           Case{false, true, {"order"}}}) {
    begin();
    queueManager_->defineQueue("PRICES");
    const KXHOBJ prices = open(0, "PRICES"), orders = open(0);
    Listener ofPrices, ofOrders, other;
    std::int32_t backouts = -1;
    const auto commits = [&](const Call& call) {
      if (call.text == "order") backouts = call.md->BackoutCount;
      EXPECT_EQ(commit(call.hconn), done);
    };
    ofPrices.action = ofOrders.action = commits;
    other.action = [&](const Call& call) {
      if (!other.log().empty()) return;
      if (test.inhibits) {
        queueManager_->inhibitGets("Q");
        awaitDepth(orders, 1);
        queueManager_->inhibitGets("Q", false);
      }
      supply({"order"});
      awaitDepth(orders, static_cast<std::int32_t>(test.calls.size()));
      supply({"price"}, "PRICES");
      awaitDepth(prices, 1);
      if (test.suspends) {
        EXPECT_EQ(control(call.hconn, KXOP_SUSPEND), done);
      }
    };
    ASSERT_EQ(ofPrices.consume(hconn(), prices), done);
    ASSERT_NO_FATAL_FAILURE(startWithACallOf(other, ofOrders, orders, KXGMO_SYNCPOINT));
    EXPECT_EQ(ofPrices.await(1), Log{"price"});
    EXPECT_EQ(ofOrders.await(test.calls.size()), test.calls);
    EXPECT_EQ(backouts, 0);
    end();
  }
}

}  // namespace
