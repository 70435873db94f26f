// Messages whose data lie in several buffers.
#include <limits>

#include "lib/kxi/exported_verbs.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

class MultiBufferPut : public VerbTest {
 protected:
  Answer put(std::int32_t count, const void* const* buffers, const std::int32_t* lengths,
             std::int32_t options = KXPMO_NO_SYNCPOINT) {
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(options);
    Answer answer;
    reqMultiBufKXPUT(application_.hconn, queue_, &md, &pmo, count, buffers, lengths, &answer.compCode,
                     &answer.reason);
    return answer;
  }
  Answer put1(std::int32_t count, const void* const* buffers, const std::int32_t* lengths) {
    KXOD od = queueNamed("Q");
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
    Answer answer;
    reqMultiBufKXPUT1(application_.hconn, &od, &md, &pmo, count, buffers, lengths, &answer.compCode,
                      &answer.reason);
    return answer;
  }
};

TEST_F(MultiBufferPut, JoinsTheBuffersToOneMessage) {
  const std::string big(100'000, 'b');
  const void* const buffers[] = {"first", nullptr, big.data()};
  const std::int32_t lengths[] = {5, 0, static_cast<std::int32_t>(big.size())};
  ASSERT_EQ(put(3, buffers, lengths, KXPMO_SYNCPOINT), done);
  EXPECT_TRUE(queueManager_.messages("Q").empty());
  ASSERT_EQ(application_.commit(), done);
  ASSERT_EQ(put1(3, buffers, lengths), done);

  const auto messages = queueManager_.messages("Q");
  ASSERT_EQ(messages.size(), 2U);
  for (const auto& message : messages) EXPECT_TRUE(message.data == "first" + big);
}

TEST_F(MultiBufferPut, RefusesBuffersThatAreNone) {
  const void* const buffers[] = {"0123456789", "0123456789", nullptr};
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
  const std::int32_t negative[] = {10, -5}, tooLong[] = {most, most}, withoutData[] = {10, 10, 1};
  struct Case {
    const char* name;
    std::int32_t count;
    const void* const* buffers;
    const std::int32_t* lengths;
    std::int32_t reason;
  };
  const Case cases[] = {
      {"negative length", 2, buffers, negative, KXRC_BUFFER_LENGTH_INVALID},
      {"sum beyond the largest number", 2, buffers, tooLong, KXRC_DATA_LENGTH_INVALID},
      {"length without a buffer", 3, buffers, withoutData, KXRC_BUFFER_MISSING},
      {"no buffer", 0, buffers, withoutData, KXRC_BUFFER_LENGTH_INVALID},
      {"no lengths", 2, buffers, nullptr, KXRC_BUFFER_LENGTH_INVALID},
      {"no buffers", 2, nullptr, negative, KXRC_BUFFER_LENGTH_INVALID},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    EXPECT_EQ(put(each.count, each.buffers, each.lengths), failed(each.reason));
    EXPECT_EQ(put1(each.count, each.buffers, each.lengths), failed(each.reason));
  }
  EXPECT_EQ(queueManager_.requests(Step::put) + queueManager_.requests(Step::putOne), 0);
}

}  // namespace
