// Selectors on real topics.
#include <deque>

#include "tests/twb/captured_log.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/joint/series.h"
#include "tests/twb/selector/properties.h"

namespace joint {
namespace {

using namespace selecting;

// The last n is 210, which is even, at least 50 and divisible by 3 and by 5. With a Count of 212
// the last would be 211, which no selector here wants.
constexpr int Count = 211;  // every selector wants the last message

// The returned function keeps a reference, so the selector has to live at least until the topic
// parameters have been changed and used.
Change<vyrRxTopicParameters> with(vyrMsgSelector& selector) {
  return [&selector](vyrRxTopicParameters& topic) {
    topic.enable_msg_properties = 1;
    topic.msg_selector = &selector;
  };
}

int divides(const vyrMessageProperty* property, void* divisor) {
  return property->value.int32 % *static_cast<int*>(divisor) == 0;
}

// Any answer but 0 selects.
int firstIsDivided(const vyrMessageProperty* properties, std::int32_t count, void* divisor) {
  // The divisor is applied to the first property, which is n because the sender lists it before
  // side. A multiple of 5 gives -5, any other number 0.
  return count == 2 ? -5 * divides(properties, divisor) : 0;
}

class SelectingTopic : public testing::TestWithParam<Callback> {};
INSTANTIATE_TEST_SUITE_P(Each, SelectingTopic,
                         testing::Values(Callback::onMessage, Callback::onPacket, Callback::onData));

TEST_P(SelectingTopic, DeliversExactlyItsOwnMessages) {
  int three = 3, five = 5;
  vyrAppFilter filter{&three, divides, 1};
  // The third text would not compile. With a filter over all properties it must not be read at
  // all, and that filter alone decides.
  struct {
    vyrMsgSelector selector;
    bool (*wants)(int);
  } cases[] = {
      {{{}, "n >= 50 AND side LIKE 'b%'", nullptr, nullptr, nullptr, 0},
       [](int n) { return n >= 50 && n % 2 == 0; }},
      {{{}, "n SELECT_BY_FILTER 1", &filter, nullptr, nullptr, 1}, [](int n) { return n % 3 == 0; }},
      {{{}, "not even ( read", nullptr, firstIsDivided, &five, 0}, [](int n) { return n % 5 == 0; }},
  };
  Network network(4);
  // A deque does not move its elements when it grows at the end, so references to the receivers
  // stay valid. The inboxes are declared later and thus destroyed before the receivers.
  std::deque<Receiver> receivers;
  std::deque<Inbox> inboxes;
  // The size is taken before the receiver is added, so the first one gets host 1. Host 0 is left
  // to the transmitter.
  for (auto& one : cases)
    inboxes.emplace_back(receivers.emplace_back(&network[static_cast<int>(receivers.size()) + 1], Multicast),
                         with(one.selector), GetParam());

  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) { topic.enable_msg_properties = 1; });
  // Both the sending and the expected series use this function, so their contents agree for each
  // n. The numbers 1, 8, 15 and so on get 4000 instead of 20.
  const auto data = [](int n) { return numberedMessage(n, n % 7 == 1 ? 4000 : 20); };
  for (int n = 0; n < Count; ++n) {
    const vyrMessageProperty properties[] = {number("n", n), text("side", n % 2 == 0 ? "buy" : "sell")};
    outlet.submit(data(n), [&](vyrTxMessage& message) {
      message.properties = properties;
      message.property_count = 2;
    });
  }
  for (std::size_t i = 0; i < inboxes.size(); ++i) {
    Series own;
    for (int n = 0; n < Count; ++n)
      if (cases[i].wants(n)) own.push_back(data(n));
    EXPECT_TRUE(gets(inboxes[i], own)) << cases[i].selector.selector;
  }
}

TEST(BadSelector, FailsTheCreationAndIsExplained) {
  Network network(1);
  kx::twb::CapturedLog log;
  Receiver receiver(&network[0], Multicast);
  // The braces and the percent sign must reach the log unchanged, although either could be taken
  // for a placeholder on the way.
  vyrMsgSelector selector{{}, "x = {0}%s", nullptr, nullptr, nullptr, 0};
  try {
    const Inbox inbox(receiver, with(selector));
    ADD_FAILURE() << "the topic was created";
  } catch (const std::runtime_error& refusal) {
    EXPECT_STREQ(refusal.what(), "vyrRxCreateTopic failed with 117");
  }
  EXPECT_EQ(log.count("13022"), 1);
  EXPECT_EQ(log.count("(Arithmetic Expressions are not supported!): {0}%s"), 1) << log.text();
}

TEST(SelectedMessages, PrintsWhatItsSelectorLetsThrough) {
  const std::string program = KX_BUILD_DIRECTORY "/selected_messages";
  EXPECT_EQ(outputOf({program, "price > 20 AND city LIKE 'L%'"}),
            "order 2: Lisbon, 40 at 99.50\n"
            "order 5: Lagos, 7 at 250.00\n"
            "2 of 6 messages were selected\n");
  EXPECT_EQ(outputOf({program, "FALSE"}), "0 of 6 messages were selected\n");
  EXPECT_EQ(Process({program, "price >"}).wait(), 1);
}

}  // namespace
}  // namespace joint
