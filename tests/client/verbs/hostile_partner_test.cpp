// A partner that answers with garbage. Whatever the bytes say, a verb ends, reads and writes within its
// blocks (the sanitizers watch that), and takes nothing for a success that is no whole reply.
//
// Each run goes on where the last one ended: --gtest_repeat makes as many rounds as one wants.
#include <cstring>
#include <limits>
#include <random>

#include "tests/client/verbs/every_verb.h"

namespace {

using standin::Bytes;
using standin::Step;

constexpr int rounds = 50;
constexpr std::size_t headerLength = 28;
constexpr std::size_t lengthPlace = 4;

std::mt19937& randomness() {
  static std::mt19937 random(20240101);
  return random;
}
std::size_t below(std::size_t limit) {
  return randomness()() % limit;
}
void fillAtRandom(Bytes& bytes, std::size_t from) {
  std::generate(bytes.begin() + static_cast<std::ptrdiff_t>(from), bytes.end(),
                [] { return static_cast<std::uint8_t>(randomness()()); });
}

// ---- What becomes of a reply ----

// It stays a segment: bytes that are none never reach a verb, and the client takes its time to record them.
void frame(Bytes& reply) {
  const std::uint32_t length = __builtin_bswap32(static_cast<std::uint32_t>(reply.size()));
  std::copy_n("TSH ", lengthPlace, reply.begin());
  std::memcpy(&reply[lengthPlace], &length, sizeof length);
}

void replaceAll(Bytes& reply) {
  reply.resize(headerLength + below(2 * reply.size()));
  fillAtRandom(reply, 0);
  frame(reply);
}
void replaceContents(Bytes& reply) {
  fillAtRandom(reply, headerLength);
}
void changeSome(Bytes& reply) {
  constexpr std::int32_t numbers[] = {-1, 0, 1, 2, 0x10000, 0x7FFFFFFF, -0x7FFFFFFF};
  for (std::size_t changes = 1 + below(4); changes > 0; --changes) {
    const std::size_t at = below(reply.size());
    if (below(2) == 0 && at + sizeof *numbers <= reply.size())
      std::memcpy(&reply[at & ~std::size_t{3}], &numbers[below(std::size(numbers))], sizeof *numbers);
    else
      reply[at] = static_cast<std::uint8_t>(randomness()());
  }
  frame(reply);
}
void cutShort(Bytes& reply) {
  reply.resize(below(reply.size()));
}

struct Damage {
  const char* name;
  void (*doIt)(Bytes& reply);
  bool canSucceed;  // since what is left may still be a reply
};
constexpr Damage damages[] = {
    {"random bytes", replaceAll, false},
    {"random contents", replaceContents, false},
    {"some changes", changeSome, true},
    {"cut short", cutShort, false},
};

class HostilePartner : public VerbTest, public testing::WithParamInterface<VerbCall> {
 protected:
  HostilePartner() : VerbTest({.capabilities = 1, .user = "alice", .password = "secret"}) {}
  void prepare() override {
    queueManager_.defineTopic("PRICES", "prices");
    application_.logOnAs("alice", "secret");
  }
};

TEST_P(HostilePartner, DoesNoHarm) {
  const standin::Fault closes = {.breakOffAfter = std::numeric_limits<std::size_t>::max()};
  for (const Damage& damage : damages) {
    SCOPED_TRACE(damage.name);
    for (int round = 0; round < rounds; ++round) {
      standin::Fault fault = closes;  // so that nobody waits for more
      fault.edit = damage.doIt;
      queueManager_.failNext(GetParam().step, fault);
      const Answer answer = GetParam().call(application_, queue_);
      if (damage.canSucceed)
        ASSERT_TRUE(answer.compCode >= KXCC_OK && answer.compCode <= KXCC_FAILED) << answer;
      else
        ASSERT_EQ(answer.compCode, KXCC_FAILED) << round;

      application_.disconnect();
      ASSERT_EQ(application_.hconn, KXHCONN_NONE);
      ASSERT_EQ(application_.connect(), done);
      ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_), done);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Verbs, HostilePartner, testing::ValuesIn(everyVerb()),
                         [](const auto& verb) { return std::string(verb.param.name); });

template <Step step>
constexpr VerbCall connectUntil(const char* name) {
  return {name, step, [](Application& application, KXHOBJ) {
            application.disconnect();
            return application.connect();
          }};
}
constexpr VerbCall connects[] = {
    connectUntil<Step::initialData>("InitialData"),
    connectUntil<Step::authentication>("Authentication"),
    connectUntil<Step::connect>("Connect"),
    {"Disconnect", Step::disconnect,
     [](Application& application, KXHOBJ) { return application.disconnect(); }},
};
INSTANTIATE_TEST_SUITE_P(Connects, HostilePartner, testing::ValuesIn(connects),
                         [](const auto& verb) { return std::string(verb.param.name); });

}  // namespace
