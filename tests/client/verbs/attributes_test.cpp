// Inquire and set.
#include <array>
#include <cstring>

#include "tests/client/verbs/application.h"

namespace {

using standin::Field;
using standin::Step;

// description selects characters, the other two integers, and the queue below holds them in
// separate maps.
constexpr std::int32_t description = 2013, inhibitPut = 10, maxDepth = 15;

// Adds the queue A, open for inquire and set. The inherited queue_ is open for neither, which a
// test below uses.
class Attributes : public VerbTest {
 protected:
  void SetUp() override {
    VerbTest::SetUp();
    queueManager_.defineQueue(
        "A", {.attributes = {{{inhibitPut, 0}, {maxDepth, 5000}}, {{description, "what it is for"}}}});
    ASSERT_EQ(application_.open("A", KXOO_INQUIRE | KXOO_SET, &object_), done);
  }

  // Marks both buffers before the verb, so that a test can tell what was written from what was
  // left alone. The room given must stay within the 8 integers and 40 characters that really
  // exist.
  Answer inquire(const std::vector<std::int32_t>& selectors, std::int32_t integerRoom = 2,
                 std::int32_t characterRoom = 20) {
    integers_.fill(untouched);
    characters_ = std::string(40, '?');
    Answer answer;
    KXINQ(application_.hconn, object_, static_cast<std::int32_t>(selectors.size()), selectors.data(),
          integerRoom, integers_.data(), characterRoom, characters_.data(), &answer.compCode, &answer.reason);
    return answer;
  }

  static constexpr std::int32_t untouched = -77;
  KXHOBJ object_ = KXHOBJ_NONE;
  std::array<std::int32_t, 8> integers_;
  std::string characters_;
};

TEST_F(Attributes, AreReadAndChanged) {
  // Offers room for five integers but selects only two. They come in the order of their selectors,
  // with the text left out: maxDepth first, then inhibitPut.
  ASSERT_EQ(inquire({maxDepth, description, inhibitPut}, 5), done);
  EXPECT_EQ(integers_[0], 5000);
  EXPECT_EQ(integers_[1], 0);
  EXPECT_EQ(integers_[2], untouched);
  EXPECT_EQ(characters_.substr(0, 14), "what it is for");
  // There can be no more integers than selectors for them.
  std::int32_t integersAsked;
  // The integer count of the request stands at offset 48: 2, not the 5 that were offered.
  std::memcpy(&integersAsked, queueManager_.lastRequest(Step::inquire).data() + 48, sizeof integersAsked);
  EXPECT_EQ(integersAsked, 2);

  const std::int32_t selectors[] = {inhibitPut, description}, newInhibit = 1;
  Answer answer;
  // One integer and 14 characters, matching one selector of each kind.
  KXSET(application_.hconn, object_, 2, selectors, 1, &newInhibit, 14, "something else", &answer.compCode,
        &answer.reason);
  ASSERT_EQ(answer, done);
  ASSERT_EQ(inquire({inhibitPut, description}), done);
  EXPECT_EQ(integers_[0], 1);
  EXPECT_EQ(characters_.substr(0, 14), "something else");
}

// Without a buffer there is no room, whatever the application says.
TEST_F(Attributes, GoOnlyWhereThereIsRoom) {
  const std::int32_t selector = maxDepth;
  Answer answer;
  // Claims room for one integer and 30 characters but passes null for both buffers. The room
  // counts as none, so the verb warns and writes nothing.
  KXINQ(application_.hconn, object_, 1, &selector, 1, nullptr, 30, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, warned(KXRC_INT_ATTR_COUNT_TOO_SMALL));

  // The reply claims 500 in one field at a time. The client has to keep to the application's room,
  // one integer and 20 characters, so the marks behind it must survive.
  for (const Field field : {Field::selectorCount, Field::integerCount, Field::characterLength}) {
    SCOPED_TRACE(static_cast<int>(field));
    queueManager_.failNext(Step::inquire, {.numbers = {{field, 500}}});
    EXPECT_EQ(inquire({maxDepth, description}, 1, 20), done);
    // For the selector count this compares the value with itself, which leaves it open; in the
    // other two cases 5000 must have arrived.
    EXPECT_EQ(integers_[0], field == Field::selectorCount ? integers_[0] : 5000);
    EXPECT_EQ(integers_[1], untouched);
    EXPECT_EQ(characters_.substr(20), std::string(20, '?'));
  }
}

TEST_F(Attributes, OfAReplyThatCannotBeBreakTheConnection) {
  // A negative count cannot be a shorter reply, so the connection counts as broken and nothing is
  // copied.
  queueManager_.failNext(Step::inquire, {.numbers = {{Field::integerCount, -1}}});
  EXPECT_EQ(inquire({maxDepth, description}), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(integers_[0], untouched);
}

TEST_F(Attributes, AreRefusedBeforeAnythingIsSent) {
  struct Case {
    std::int32_t selectorCount, integerCount, characterLength;
    std::int32_t inquireReason, setReason;
  };
  constexpr std::int32_t none = 0;
  // Values just past a limit, 257 or 65537, or below zero. Rows with several wrong values also fix
  // the order of the checks: the selector count comes first, then the integer count, then the
  // character length. In the last row 65537 characters are too many for set but not for inquire.
  constexpr Case cases[] = {
      {-1, -1, -1, 2065, 2065}, {257, 0, 0, 2066, 2066}, {1, -1, -1, 2021, 2021},
      {1, 257, 0, 2021, 2021},  {1, 1, -1, 2006, 2006},  {1, 1, 65537, none, 2007},
  };
  // The buffers are as large as the largest counts in the table, so a verb that accepts them stays
  // within bounds.
  static const std::vector<std::int32_t> selectors(257, maxDepth);
  static std::vector<std::int32_t> integers(257);
  static std::string characters(65537, ' ');
  for (const Case& each : cases) {
    SCOPED_TRACE(testing::Message() << each.selectorCount << " " << each.integerCount << " "
                                    << each.characterLength);
    const int inquires = queueManager_.requests(Step::inquire);
    Answer answer;
    KXINQ(application_.hconn, object_, each.selectorCount, selectors.data(), each.integerCount,
          integers.data(), each.characterLength, characters.data(), &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, each.inquireReason == none ? done : failed(each.inquireReason));
    // The number of requests shows that a refusal happened on this side: it rises by one only
    // where inquire is accepted.
    EXPECT_EQ(queueManager_.requests(Step::inquire), inquires + (each.inquireReason == none ? 1 : 0));
    KXSET(application_.hconn, object_, each.selectorCount, selectors.data(), each.integerCount,
          integers.data(), each.characterLength, characters.data(), &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, failed(each.setReason));
  }
  EXPECT_EQ(queueManager_.requests(Step::set), 0);

  Answer answer;
  // A length of 1 without a buffer is refused, as is one selector without a list further down.
  KXSET(application_.hconn, object_, 1, selectors.data(), 0, nullptr, 1, nullptr, &answer.compCode,
        &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CHAR_ATTRS_INVALID));
  KXINQ(application_.hconn, object_, 1, nullptr, 0, nullptr, 0, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_SELECTOR_INVALID));
  // Goes to queue_, which was opened without the inquire option.
  KXINQ(application_.hconn, queue_, 1, selectors.data(), 1, integers.data(), 0, nullptr, &answer.compCode,
        &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_NOT_OPEN_FOR_INQUIRE));
}

}  // namespace
