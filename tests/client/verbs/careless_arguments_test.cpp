// Arguments that are wrong are traced, too, before the verb refuses them: nothing may be read behind them.
#include "lib/kxi/exported_verbs.h"
#include "platform/common/trace.h"
#include "tests/client/verbs/application.h"

namespace {

// Turns on detailed tracing for the verbs of the test and counts the characters that come out.
class CarelessArguments : public VerbTest {
 protected:
  void SetUp() override {
    VerbTest::SetUp();
    kx::xihProcess.traceDetail = true;
    kx::setTraceSink([this](std::string_view line) { traced_ += line.size(); });
  }
  void TearDown() override {
    // The sink refers to this object, so it is removed before the object goes. The disconnect in
    // the base class is then no longer counted.
    kx::setTraceSink({});
    // Without any output the test would prove nothing, since the arguments would not have been
    // traced.
    EXPECT_GT(traced_, 0U);
    VerbTest::TearDown();
  }

  std::size_t traced_ = 0;
};

TEST_F(CarelessArguments, AreTracedWithinTheirBounds) {
  const KXHCONN hconn = application_.hconn;
  // The two larger counts below go far beyond these 256 numbers and 65536 characters, so a trace
  // that believed them would read past the end.
  std::vector<std::int32_t> numbers(256);
  std::string characters(65536, ' ');
  KXSTS status = KXSTS_DEFAULT;
  status.Version = 2;
  char text[] = "text";
  // The -7 must not be taken for a number of bytes to trace.
  status.ObjectString = {text, 0, 4, -7, 0};
  KXSD sd = KXSD_DEFAULT;
  sd.ObjectString = {text, 0, 0, -7, 0};
  KXHOBJ subscription = KXHOBJ_NONE;
  const void* const buffers[] = {text};
  // Goes with the one buffer above; the verb must refuse it after the trace has coped with it.
  const std::int32_t lengths[] = {-1};

  Answer answer;
  std::int32_t* const compCode = &answer.compCode;
  std::int32_t* const reason = &answer.reason;
  for (const std::int32_t count : {-1, 100'000, 0x7FFFFFFF}) {
    KXINQ(hconn, queue_, count, numbers.data(), count, numbers.data(), count, characters.data(), compCode,
          reason);
    EXPECT_EQ(answer.compCode, KXCC_FAILED);
    KXSET(hconn, queue_, count, numbers.data(), count, numbers.data(), count, characters.data(), compCode,
          reason);
    EXPECT_EQ(answer.compCode, KXCC_FAILED);
  }
  KXSTAT(hconn, KXSTAT_RECONNECTION, &status, compCode, reason);
  // Succeeds in spite of the -7, so here the trace meets the structure of a verb that is carried
  // out.
  EXPECT_EQ(answer, done);
  KXSUB(hconn, &sd, &queue_, &subscription, compCode, reason);
  EXPECT_EQ(answer.compCode, KXCC_FAILED);
  // Descriptor and options are null as well, yet the buffer length decides the reason.
  reqMultiBufKXPUT(hconn, queue_, nullptr, nullptr, 1, buffers, lengths, compCode, reason);
  EXPECT_EQ(answer, failed(KXRC_BUFFER_LENGTH_INVALID));
  zstSPI(hconn, 2, 0, nullptr, nullptr, nullptr, compCode, reason);
  EXPECT_EQ(answer, failed(KXRC_SPI_STRUCTURE_MISSING));
  KXCB(hconn, 0, nullptr, queue_, nullptr, nullptr, compCode, reason);
  EXPECT_EQ(answer.compCode, KXCC_FAILED);
  KXCTL(hconn, 0, nullptr, compCode, reason);
  EXPECT_EQ(answer.compCode, KXCC_FAILED);
}

}  // namespace
