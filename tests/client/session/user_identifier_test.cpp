// The user identifier that a session without a security exit sends, and the answers to it.
#include <gtest/gtest.h>

#include "lib/client/records/session_results.h"
#include "tests/client/session/session_fixture.h"

namespace {

// Adds a partner that turns down the first proposal and accepts the second, which brings the
// session to the exchange of security messages.
class UserIdentifier : public ScriptedSession {
 protected:
  // With a partner that wants to answer the user identifier, and does so with these segments.
  std::int32_t startAnsweredBy(std::vector<std::string> answers) {
    // Both counters and the answers live in the lambda itself, so each start begins again with the
    // first answer.
    return startWith([=, proposals = 0, next = std::size_t{0}](const std::string& segment) mutable {
      // Once the answers are used up, the partner stays silent.
      if (typeOf(segment) != 1) return next < answers.size() ? answers[next++] : std::string();
      if (++proposals == 2) return answerTo(segment);
      return answerTo(segment, errorFlag, [](auto& data) { data.indications = 0x40; });
    });
  }
};

TEST_F(UserIdentifier, NamesTheUserOfTheProcess) {
  ASSERT_EQ(0, startWith([](const std::string& segment) {
              return typeOf(segment) == 1 ? answerTo(segment) : std::string();
            }));
  end();
  // Segment 0 is the proposal, so the identifier is the next one.
  const auto& segment = partner->received().at(1);
  ASSERT_EQ(160U, segment.size());
  EXPECT_EQ(8, typeOf(segment));
  standin::UserIdentification user{};
  std::memcpy(&user, segment.data() + sizeof(standin::SegmentHeader), sizeof user);
  const std::string longName(user.longUserId, sizeof user.longUserId);
  // A name must be there, and blanks must fill the field to its end.
  EXPECT_NE(' ', longName[0]);
  EXPECT_EQ(' ', longName.back());
  // The short field holds the beginning of the long name, perhaps in another case.
  EXPECT_EQ(0, strncasecmp(user.userId, user.longUserId, sizeof user.userId));
  EXPECT_EQ(std::string(12, ' '), std::string(user.password, sizeof user.password));
}

TEST_F(UserIdentifier, IsAnsweredWhereThePartnerWantsTo) {
  // The text begins with its length, lowest byte first: 2 for "hi". The zeros in it make the
  // explicit size of 6 necessary.
  const auto message = partnerSegment(6, 1, {"\2\0\0\0hi", 6});
  EXPECT_EQ(0, startAnsweredBy({partnerSegment(5)}));
  EXPECT_EQ(0, startAnsweredBy({message, message, partnerSegment(5)}));
  end();
  const auto& segments = partner->received();
  EXPECT_EQ(2, std::ranges::count(segments, 6, typeOf));
  // Segment 1 is the second proposal. The top bit is set before comparing, so it may be either
  // way, while the other bits must be those of 0x65.
  EXPECT_EQ(0xE5, initialDataIn(segments[1]).capabilities1 | 0x80);

  EXPECT_EQ(kx::resultCode(0x20009496), startAnsweredBy({partnerStatus(23)}));
  EXPECT_EQ(kx::flowTypeNotAllowed, startAnsweredBy({partnerSegment(9)}));
  // A length of 7 with only two bytes behind it has to be refused.
  EXPECT_EQ(kx::stateNotAllowed, startAnsweredBy({partnerSegment(6, 1, {"\7\0\0\0hi", 6})}));
}

}  // namespace
