// A partner that answers with garbage. Whatever the bytes say, a verb ends, reads and writes within its
// blocks (the sanitizers watch that), and takes nothing for a success that is no whole reply.
//
// Each run goes on where the last one ended: --gtest_repeat makes as many rounds as one wants.
#include <atomic>
#include <limits>

#include "tests/client/verbs/every_verb.h"
#include "tests/client/verbs/reply_damage.h"

namespace {

using standin::Bytes;
using standin::Step;

// Where conversations share the socket, its receive thread already refuses most of it.
struct Socket {
  const char* name;
  std::uint32_t conversations;
  int rounds;
};
std::ostream& operator<<(std::ostream& out, const Socket& socket) {
  return out << socket.conversations;
}
constexpr Socket sockets[] = {{"", 0, 25}, {"OnASharedSocket", 10, 5}};

constexpr std::size_t fill = 3;                         // behind any reply
constexpr std::size_t anyPart = everything - fill - 1;  // that a verb can do without

using VerbAndSocket = std::tuple<VerbCall, Socket>;

class HostilePartner : public VerbTest, public testing::WithParamInterface<VerbAndSocket> {
 protected:
  HostilePartner()
      : VerbTest({.conversationsPerSocket = std::get<Socket>(GetParam()).conversations,
                  .capabilities = 1,
                  .user = "alice",
                  .password = "secret"}) {}
  void prepare() override {
    queueManager_.defineTopic("PRICES", "prices");
    application_.logOnAs("alice", "secret");
  }

  Answer callWithDamage(const VerbCall& verb, const ReplyDamage& damage) {
    standin::Fault fault;
    fault.breakOffAfter = std::numeric_limits<std::size_t>::max();  // closes, so that nobody waits for more
    fault.edit = [this, &damage](Bytes& reply) { lost_ = damage.doTo(reply); };
    if (damage.lies) fault.numbers = wrongNumbers();
    queueManager_.failNext(verb.step, fault);
    return verb.call(application_, queue_);
  }

  std::atomic<std::size_t> lost_ = 0;  // of the last reply
};

TEST_P(HostilePartner, DoesNoHarm) {
  const auto& [verb, socket] = GetParam();
  for (const ReplyDamage& damage : replyDamages()) {
    SCOPED_TRACE(damage.name);
    for (int round = 0; round < socket.rounds; ++round) {
      const Answer answer = callWithDamage(verb, damage);
      if (lost_ > verb.dispensable + fill)
        ASSERT_EQ(answer.compCode, KXCC_FAILED) << "without " << lost_;
      else
        ASSERT_TRUE(answer.compCode >= KXCC_OK && answer.compCode <= KXCC_FAILED) << answer;

      application_.disconnect();
      ASSERT_EQ(application_.hconn, KXHCONN_NONE);
      ASSERT_EQ(application_.connect(), done);
      ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_), done);
    }
  }
}

std::string nameOf(const testing::TestParamInfo<VerbAndSocket>& info) {
  const auto& [verb, socket] = info.param;
  return std::string(verb.name) + socket.name;
}

INSTANTIATE_TEST_SUITE_P(Verbs, HostilePartner,
                         testing::Combine(testing::ValuesIn(everyVerb()), testing::ValuesIn(sockets)),
                         nameOf);

template <Step step>
constexpr VerbCall connectUntil(const char* name, std::size_t dispensable) {
  return {name, step,
          [](Application& application, KXHOBJ) {
            application.disconnect();
            return application.connect();
          },
          dispensable};
}
constexpr VerbCall connects[] = {
    connectUntil<Step::initialData>("InitialData", anyPart),
    connectUntil<Step::authentication>("Authentication", anyPart),
    connectUntil<Step::connect>("Connect", 104),
    {"Disconnect", Step::disconnect,
     [](Application& application, KXHOBJ) { return application.disconnect(); }},
};
INSTANTIATE_TEST_SUITE_P(Connects, HostilePartner,
                         testing::Combine(testing::ValuesIn(connects), testing::ValuesIn(sockets)), nameOf);

}  // namespace
