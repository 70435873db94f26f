/*
 * Records bytes in the trace buffer of a conversation and checks the file that is written from it
 * when the conversation breaks. The tests fill the buffer with record, write it out with dump and
 * then look into a temporary data directory. Which file appears there, and whether one appears,
 * depends on the KX_COMM_TRACE variables, the channel name and the reason. Variables therefore
 * have to be set before the first call that reads them.
 */
#include "lib/client/conversation/communications_trace_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstring>
#include <regex>
#include <set>

#include "lib/client/conversation/communications_trace_settings.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/text.h"
#include "tests/temporary_directory.h"

// The environment is read once in a process, so each test sets what it needs first.
namespace {

class CommsTraceFile : public testing::Test {
 protected:
  CommsTraceFile() {
    // Called for its effect alone, ahead of the initialisation.
    dataDirectory();
    kx::xcsInitialize(kx::initialiseBlockOnly, 0, 0, nullptr, nullptr);
    work.Thread = kx::xihQueryThreadEntry2();
    kx::setField(work.Identity, "MINE");
    // Slashes here and in the peer name would lead into other directories if they got into a file
    // name unchanged.
    kx::setField(session.PartnerQMgrName, "A/B");
    std::strcpy(conversation.PeerName, "../peer");
    kx::setField(conversation.ChannelName, "TO.QM");
    // So small that three records do not fit.
    conversation.Memory.CommsTraceBufferSize = 96;
    session.Conversation = &conversation;
    work.pSess = &session;
  }
  ~CommsTraceFile() override { kx::freeCommsTrace(&work); }

  void record(int direction, std::string_view bytes) {
    kx::cciCommsTrace(&work, &conversation.Memory, direction, bytes.data(),
                      static_cast<std::uint32_t>(bytes.size()));
  }
  void dump(std::string_view channel = "TO.QM") {
    char name[20];
    kx::setField(name, channel);
    kx::rmsDumpCommsTrace(&work, name, kx::conversationBroken);
  }
  static bool exists(const std::string& name) { return std::filesystem::exists(dataDirectory().file(name)); }

  kx::Work work;
  kx::RSES session;
  kx::CONV conversation{};
};

}  // namespace

TEST_F(CommsTraceFile, ShowsTheLastBytesThatWentOver) {
  // The texts have 29, 6 and 36 bytes, 71 in all and less than 96. The first is dropped
  // nevertheless, so a record takes more room than its bytes.
  record(kx::segmentSent, "too old to be kept any longer");
  record(kx::segmentSent, {"TSH \0\1", 6});
  record(kx::segmentReceived, "abcdefghijklmnopqrstuvwxyz0123456789");
  dump();
  const std::string name =
      "errors/R" + std::to_string(getpid()) + "_" + std::to_string(work.Thread->threadNumber) + ".CDF";
  const std::string text = dataDirectory().read(name);
  const std::string blanks(48, ' ');
  // A row shows 20 bytes in five groups, which take 44 places, and two blanks before the text. The
  // short row has 13 places of digits and 33 blanks, which makes the same 46. The last part
  // matches line ends too, which a dot would not.
  const std::regex expected(
      "Pid: *\\d+ Tid:\\d+ *Ended at \\w{3} \\w{3} \\d\\d \\d\\d:\\d\\d:\\d\\d \\d{4}\n\n\n"
      "Channel:TO.QM\nQMgr   :MINE +\nRemQMgr:A/B +\nTraceId:TO.QM +\nPeer   :../peer\nReason :20009213\n\n"
      "  SEND Seq\\[    1\\] 6 bytes @\\d+\n"
      "54534820 0001 {33}TSH \\.\\. {17}\n"
      "  RECV Seq\\[    2\\] 36 bytes @\\d+\n"
      "61626364 65666768 696A6B6C 6D6E6F70 71727374  abcdefghijklmnopqrst   \n"
      "[^]*");
  EXPECT_TRUE(std::regex_match(text, expected)) << text;
  struct stat status;
  ASSERT_EQ(0, stat(dataDirectory().file(name).c_str(), &status));
  // The file holds what went over the connection, so nobody but its owner may read it.
  EXPECT_EQ(0600U, status.st_mode & 0777U);

  dump();
  // The buffer survives a dump, and this file is appended to, so the same record lies there twice.
  EXPECT_EQ(2 * text.size(), dataDirectory().read(name).size());
}

TEST_F(CommsTraceFile, HasTheNameThatThePatternGives) {
  setenv("KX_COMM_TRACE_FORMAT", (dataDirectory().path() + "/%c,%i,%m,%r,%n%x%M%").c_str(), 1);
  setenv("KX_COMM_TRACE_NOFFST", "", 1);
  record(kx::segmentSent, "bytes");
  dump("A/CHANNEL WITH BLANKS");
  dump("");
  // The month is the one part that depends on the day of the run. The other parts are in capitals
  // or begin with a small letter, so the pattern does not touch them.
  const std::regex month("[A-Z][a-z]{2}");
  std::set<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(dataDirectory().path()))
    names.insert(std::regex_replace(file.path().filename().string(), month, "Mmm"));
  // Slashes have become underscores, the channel name ends at its first blank, and an empty one is
  // replaced by UNKNOWN. %n, %x and the single % at the end leave nothing behind.
  EXPECT_EQ((std::set<std::string>{"A_CHANNEL,.._peer,MINE,A_B,Mmm", "UNKNOWN,.._peer,MINE,A_B,Mmm"}), names);
}

// Without a plus sign, a file is written afresh.
TEST_F(CommsTraceFile, IsWrittenForTheChannelsAskedFor) {
  setenv("KX_COMM_TRACE_FORMAT", (dataDirectory().path() + "/%c").c_str(), 1);
  setenv("KX_COMM_TRACE_CHANNELS", "CH1,CH2", 1);
  record(kx::segmentSent, "bytes");
  dump("CH2");
  const std::string once = dataDirectory().read("CH2");
  EXPECT_NE("", once);
  dump("CH2");
  EXPECT_EQ(once.size(), dataDirectory().read("CH2").size());
  dump("CH3");
  EXPECT_FALSE(exists("CH3"));
  // The usual directory appears beside the file of the pattern. Tests that set
  // KX_COMM_TRACE_NOFFST demand that it does not.
  EXPECT_TRUE(exists("errors"));
}

TEST_F(CommsTraceFile, IsNotWrittenUnderACutName) {
  std::string format = dataDirectory().path() + "/";
  for (int i = 0; i < 10; ++i) format += "%i";
  setenv("KX_COMM_TRACE_FORMAT", format.c_str(), 1);
  setenv("KX_COMM_TRACE_NOFFST", "", 1);
  // Fills the name up to its terminating zero, so that ten copies of it exceed the room for a file
  // name.
  std::memset(conversation.PeerName, 'P', sizeof conversation.PeerName - 1);
  record(kx::segmentSent, "bytes");
  EXPECT_TRUE(kx::traceFileName(&work, "TO.QM", "").isTooLong);
  dump();
  EXPECT_TRUE(std::filesystem::is_empty(dataDirectory().path()));
}

TEST_F(CommsTraceFile, LeavesExcludedReasonsOut) {
  setenv("KX_COMM_TRACE_EXCLUDE", "9209,9213", 1);
  record(kx::segmentSent, "bytes");
  // The reason is conversationBroken, shown in a file as 20009213; the list names it by its last
  // four digits.
  dump();
  EXPECT_FALSE(exists("errors"));
  EXPECT_FALSE(kx::rmsCommsTraceExcluded(kx::receiveFailed));
}

TEST_F(CommsTraceFile, KnowsNoExcludedReasonsBesideIncludedOnes) {
  setenv("KX_COMM_TRACE_EXCLUDE", "9213", 1);
  setenv("KX_COMM_TRACE_INCLUDE", "9213", 1);
  // 9213 stands in both lists and counts as included. The list of included reasons then decides
  // alone, so a reason missing from it is excluded.
  EXPECT_FALSE(kx::rmsCommsTraceExcluded(kx::conversationBroken));
  EXPECT_TRUE(kx::rmsCommsTraceExcluded(kx::receiveFailed));
}
