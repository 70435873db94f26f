// Partners that answer the initial data with garbage: whatever a start makes of it, it stays within what
// came, and agrees to nothing above its proposal.
#include <gtest/gtest.h>

#include <random>

#include "lib/client/records/conversation_block.h"
#include "tests/client/session/session_fixture.h"

namespace {

using MutatedAnswers = ScriptedSession;

class Mutator {
 public:
  explicit Mutator(unsigned seed) : random_(seed) {}

  // Closes the socket at the end, so that no start waits for more.
  std::optional<std::string> operator()(const std::string& segment) {
    if (typeOf(segment) != 1) return std::nullopt;
    auto answer = answerTo(segment, below(2) == 0 ? errorFlag : 0);
    for (auto changes = below(8); changes > 0; --changes) {
      const auto at = below(4) == 0 ? 8 + below(20) : 28 + below(static_cast<unsigned>(answer.size()) - 28);
      answer[std::min<std::size_t>(at, answer.size() - 1)] = static_cast<char>(below(256));
    }
    if (below(4) == 0) answer.resize(28 + below(static_cast<unsigned>(answer.size()) - 27));
    const auto length = __builtin_bswap32(static_cast<std::uint32_t>(answer.size()));
    std::memcpy(answer.data() + 4, &length, sizeof length);
    return answer;
  }

 private:
  unsigned below(unsigned limit) { return std::uniform_int_distribution<unsigned>(0, limit - 1)(random_); }

  std::mt19937 random_;
};

TEST_F(MutatedAnswers, AgreeToNothingAboveTheProposal) {
  int started = 0;
  for (unsigned seed = 0; seed < 1000; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    definition.Cd.SharingConversations = seed % 2 == 0 ? 0 : 10;
    if (startWith(Mutator(seed)) != 0) continue;
    ++started;
    ASSERT_LE(session().ProtocolLevel, 13);
    ASSERT_LE(session().ConvPerSocket, static_cast<std::uint32_t>(definition.Cd.SharingConversations));
    ASSERT_LE(session().MaxSize, session().Conversation->MaxSize);
    ASSERT_LE(agreed.Cd.MaxMsgLength, definition.Cd.MaxMsgLength);
    ASSERT_LE(agreed.Cd.BatchSize, definition.Cd.BatchSize);
    ASSERT_GE(agreed.Cd.HeartbeatInterval, 0);
  }
  EXPECT_GT(started, 50);
}

}  // namespace
