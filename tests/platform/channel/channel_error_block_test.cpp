/*
 * Checks how a channel's error block is filled, taken over from a conversation and written to the
 * log. A failure is first reported on the conversation, then rriCommsError brings it into the work
 * area and rrxReportError writes it. The fixture points the log at a temporary directory, so that
 * a test can count its lines.
 */
#include "platform/channel/channel_error_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "platform/channel/conversation_buffers.h"
#include "platform/channel/thread_work_area.h"
#include "tests/temporary_directory.h"

namespace {

constexpr kx::ResultCode receiveFailed = kx::resultCode(0x20009208);
constexpr kx::ResultCode sendFailed = kx::resultCode(0x20009206);

class ChannelError : public testing::Test {
 protected:
  ChannelError() { setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1); }

  std::string log() const { return directory_.read("errors/error.log"); }
  auto logged() const { return std::ranges::count(log(), '\n'); }

  TemporaryDirectory directory_;
  kx::Work work_;
  kx::ConversationMemory conversation_;
};

TEST_F(ChannelError, HoldsTheLastErrorWithItsInsertsAndPlace) {
  // The rest of the array is zeros and is passed along with the name; the insert is expected to
  // end at the first zero.
  const char channelName[20] = {'T', 'O', '.', 'Q', 'M', '1'};
  const std::string longName(1024, 'n');
  rrxError2(&work_.Error, sendFailed, {.text = {"old"}});
  EXPECT_EQ(receiveFailed,
            rrxError2(&work_.Error, receiveFailed,
                      {.number = {10054, -1}, .text = {{channelName, sizeof channelName}, longName}}));
  const int line = __LINE__ - 2;

  const auto inserts = kx::errorInserts(work_.Error);
  EXPECT_EQ(10054, inserts.number[0]);
  EXPECT_EQ(-1, inserts.number[1]);
  EXPECT_EQ("TO.QM1", inserts.text[0]);
  EXPECT_EQ(longName.substr(0, 263), inserts.text[1]);
  EXPECT_EQ("", inserts.text[2]);
  EXPECT_STREQ("channel_error_block_test.cpp", work_.Error.Source);
  EXPECT_NEAR(line, work_.Error.Line, 1);

  // The inserts come from the very block that is being overwritten, and the text must come through
  // intact.
  rrxError2(&work_.Error, sendFailed, kx::errorInserts(work_.Error));
  EXPECT_STREQ("TO.QM1", work_.Error.Texts[0]);
}

TEST_F(ChannelError, AConversationFailureComesWithWhatTheConversationKnows) {
  kx::rriCommsError(&work_, &conversation_, 0);
  EXPECT_EQ(0, work_.Error.Code);
  kx::rriCommsError(&work_, nullptr, kx::channelNoStorage);
  EXPECT_EQ(kx::channelNoStorage, work_.Error.Code);

  cciReportError2(&conversation_, receiveFailed, {.text = {"host(1414)"}});
  // This code differs from the pending one, so the host text belongs to another failure and is
  // left out. The next call names the pending code and gets it.
  kx::rriCommsError(&work_, &conversation_, kx::conversationBroken);
  EXPECT_EQ(kx::conversationBroken, work_.Error.Code);
  EXPECT_STREQ("", work_.Error.Texts[0]);

  kx::rriCommsError(&work_, &conversation_, receiveFailed);
  EXPECT_STREQ("host(1414)", work_.Error.Texts[0]);
  kx::rriCommsError(&work_, nullptr, receiveFailed);
  EXPECT_STREQ("host(1414)", work_.Error.Texts[0]);

  cciReportError2(&conversation_, sendFailed, {.text = {"other"}});
  // Code 0 takes over whatever the conversation has pending.
  kx::rriCommsError(&work_, &conversation_, 0);
  EXPECT_EQ(sendFailed, work_.Error.Code);
}

TEST_F(ChannelError, EachFailureIsLoggedOnceAndStaysPending) {
  kx::rrxReportError(&work_.Error);
  EXPECT_EQ(0, logged());

  // The second pair of calls stands for the end of the session: the same failure is still pending,
  // but must not give a second log line. A new report with the same code does give one, hence 1
  // and then 2.
  const auto failAndEndTheSession = [this] {
    cciReportError2(&conversation_, receiveFailed, {.number = {10054}, .text = {"host(1414)"}});
    kx::rriCommsError(&work_, &conversation_, receiveFailed);
    kx::rrxReportError(&work_.Error);
    kx::rriCommsError(&work_, &conversation_, 0);
    kx::rrxReportError(&work_.Error);
  };
  failAndEndTheSession();
  EXPECT_EQ(1, logged()) << log();
  EXPECT_NE(std::string::npos, log().find("ZVT9208 E ")) << log();
  EXPECT_NE(std::string::npos, log().find("host(1414)")) << log();
  EXPECT_NE(std::string::npos, log().find("channel_error_block_test.cpp")) << log();
  EXPECT_EQ(receiveFailed, work_.Error.Code);

  failAndEndTheSession();
  EXPECT_EQ(2, logged()) << log();
}

}  // namespace
