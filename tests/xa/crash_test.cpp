// An order becomes a record in a database and a receipt: both or neither, whatever dies when.
#include <cstdio>
#include <optional>

#include "tests/xa/xa_fixture.h"

namespace {

struct Setting {
  bool dynamic;
  bool restarts;  // the queue manager, before the recovery
};

// Each run of the application is a process of its own, so it can die while the fixture and its
// queue manager live on to be examined.
class Orders : public XaTest, public testing::WithParamInterface<Setting> {
 protected:
  // One persistent order, no receipt, an empty database.
  void beginAfresh() {
    books.emplace();
    for (const char* queue : {"ORDERS", "RECEIPTS"}) queueManager.defineQueue(queue);
    // Receipts of earlier rounds stay on the queue, so expectAllOrNothing() counts from here: with
    // 3 before the run it wants 4 after a commit and 3 otherwise.
    receipts = queueManager.messages("RECEIPTS").size();
    // An order that an undone run left behind serves the next round. A second one would upset the
    // count of 1 that expectAllOrNothing() wants when nothing was booked.
    if (!queueManager.messages("ORDERS").empty()) return;
    standin::Message order{"coffee"};
    order.descriptor.persistence = KXPER_PERSISTENT;
    queueManager.put("ORDERS", order);
  }

  // What the application has printed, and "ended" when it came to a good end.
  std::string run(const std::string& task) const {
    const std::string command = std::string(KX_BUILD_DIRECTORY "/order_application ") +
                                (GetParam().dynamic ? "dynamic " : "static ") +
                                (GetParam().dynamic ? dynamicInfo : staticInfo) + " " + books->path() + " " +
                                task;
    // With exec the application takes the place of the shell, so pclose() reports the
    // application's own end: 0 for a normal exit with status 0, something else for a kill.
    std::FILE* program = popen(("exec " + command).c_str(), "r");
    std::string output;
    for (int character; (character = std::fgetc(program)) != EOF;) output += static_cast<char>(character);
    if (pclose(program) == 0) output += "ended";
    EXPECT_TRUE(isLeftAlone());
    return output;
  }

  void expectAllOrNothing(const std::string& output, bool all) {
    EXPECT_NE(output.find(all ? "booked \"coffee\", in doubt 0" : "booked \"\", in doubt 0"), output.npos)
        << output;
    EXPECT_TRUE(output.ends_with("ended")) << output;
    EXPECT_EQ(queueManager.messages("ORDERS").size(), all ? 0U : 1U);
    EXPECT_EQ(queueManager.messages("RECEIPTS").size(), receipts + (all ? 1 : 0));
  }

  std::optional<TemporaryDirectory> books;
  std::size_t receipts = 0;
};

TEST_P(Orders, HoldWholeOrNotAtAllWheneverTheApplicationIsKilled) {
  int step = 1;
  // The higher the step, the further the application gets before it dies. The bound of 30 stops
  // the loop should no run ever come to its end.
  for (;; ++step) {
    beginAfresh();
    const std::string steps = run("work " + std::to_string(step));
    SCOPED_TRACE(steps);
    ASSERT_EQ(steps.find("failed"), steps.npos);
    if (GetParam().restarts) {
      queueManager.stop();
      queueManager.start();
    }
    // The printed decision divides the two outcomes: once it is out, recovery has to complete the
    // work, and before that it has to undo it.
    expectAllOrNothing(run("recover"), steps.find("decision") != steps.npos);
    if (steps.ends_with("ended")) break;
    ASSERT_LT(step, 30);
  }
  // Six calls with two points each and four single points make 16 places to die, so step 17 is the
  // first that the application outlives.
  EXPECT_EQ(step, 17) << "two each of open, start, end, prepare, commit and close; get, write, put, decision";
}

INSTANTIATE_TEST_SUITE_P(Registration, Orders,
                         testing::Values(Setting{false, false}, Setting{false, true}, Setting{true, false},
                                         Setting{true, true}),
                         [](const auto& setting) {
                           return std::string(setting.param.dynamic ? "Dynamic" : "Static") +
                                  (setting.param.restarts ? "WithRestart" : "");
                         });

using OrdersOverACutLine = Orders;

TEST_P(OrdersOverACutLine, AreRecoveredOnTheSameThread) {
  for (const Step step : {Step::xaPrepare, Step::xaCommit}) {
    for (const Close cut : {Close::beforeProcessing, Close::afterProcessing}) {
      beginAfresh();
      queueManager.failNext(step, {.close = cut});
      const std::string output = run("work 0");
      // A line cut at the prepare undoes the order. Cut at the commit, the decision already
      // stands, so the same run has to recover the branch and book the order.
      EXPECT_NE(output.find(step == Step::xaCommit ? "awaits recovery" : "rolled back"), output.npos)
          << output;
      expectAllOrNothing(output, step == Step::xaCommit);
    }
  }
}

// The test never looks at restarts, so one value of it is enough.
INSTANTIATE_TEST_SUITE_P(Registration, OrdersOverACutLine,
                         testing::Values(Setting{false, false}, Setting{true, false}),
                         [](const auto& setting) {
                           return std::string(setting.param.dynamic ? "Dynamic" : "Static");
                         });

}  // namespace
