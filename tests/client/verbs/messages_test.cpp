// Messages that go out and come back.
#include <cstring>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

// Produces the same bytes for the same size on every run. Since they follow no short pattern, a
// part that is lost, repeated or swapped on the way shows up in the comparison, which a constant
// fill would hide.
std::string patterned(std::size_t size) {
  std::string data(size, '\0');
  std::uint32_t state = 12345;
  for (char& byte : data) {
    state = state * 1664525 + 1013904223;
    // Takes the top byte, because the low bits of such a generator repeat quickly: its lowest byte
    // has a period of at most 256. The state itself wraps at 32 bits, which is defined for
    // unsigned numbers.
    byte = static_cast<char>(state >> 24);
  }
  return data;
}

class Messages : public VerbTest {};

TEST_F(Messages, ComeBackUnchangedWhateverTheirSize) {
  // From an empty message and a single byte up to 104857600 bytes, so the small edge cases run
  // through the same steps as the largest message.
  for (const std::size_t size : {0, 1, 32768, 4 << 20, 100 << 20}) {
    SCOPED_TRACE(size);
    const std::string sent = patterned(size);
    ASSERT_EQ(application_.put(queue_, sent), done);
    std::string received(size, '\0');
    ASSERT_EQ(application_.get(queue_, &received), done);
    ASSERT_EQ(application_.length, static_cast<std::int32_t>(size));
    // Compares inside EXPECT_TRUE style rather than ASSERT_EQ, so that a failure does not print
    // megabytes of data.
    ASSERT_TRUE(received == sent);
  }
}

TEST_F(Messages, TellTheApplicationWhatTheQueueManagerMadeOfThem) {
  KXMD sent = KXMD_DEFAULT;
  KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID);
  Answer answer;
  KXPUT(application_.hconn, queue_, &sent, &pmo, 5, "hello", &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);
  // Not all 24 bytes may be zero: the new identifier has to be written back into the application's
  // descriptor.
  EXPECT_NE(std::count(std::begin(sent.MsgId), std::end(sent.MsgId), 0), 24);

  KXMD received = KXMD_DEFAULT;
  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
  char buffer[10];
  std::int32_t length;
  KXGET(application_.hconn, queue_, &received, &gmo, sizeof buffer, buffer, &length, &answer.compCode,
        &answer.reason);
  ASSERT_EQ(answer, done);
  EXPECT_EQ(std::string_view(buffer, length), "hello");
  EXPECT_TRUE(std::equal(std::begin(sent.MsgId), std::end(sent.MsgId), received.MsgId));
  // The name is padded with blanks and not ended by a NUL, so the blank in second place shows that
  // the name is just Q.
  EXPECT_EQ(std::string_view(gmo.ResolvedQName, 2), "Q ");
}

TEST_F(Messages, GoToAQueueThatIsNotOpen) {
  ASSERT_EQ(application_.put1("Q", "one"), done);
  std::string data(10, '\0');
  ASSERT_EQ(application_.get(queue_, &data), done);
  EXPECT_EQ(data, "one");
  EXPECT_EQ(application_.put1("NOWHERE", "one"), failed(KXRC_OBJECT_NAME_UNKNOWN));
}

// A 10-byte message meets a buffer of 4. Each get reports the full length of 10, from which the
// application can tell how much room it needs. The first leaves the message there, the second
// takes it, and the third finds nothing.
TEST_F(Messages, AreCutToTheBufferAndStayOnTheQueueUnlessTheApplicationAcceptsThat) {
  ASSERT_EQ(application_.put(queue_, "0123456789"), done);
  std::string data(4, '\0');
  EXPECT_EQ(application_.get(queue_, &data), warned(KXRC_TRUNCATED_NOT_ACCEPTED));
  EXPECT_EQ(data, "0123");
  EXPECT_EQ(application_.length, 10);

  EXPECT_EQ(application_.get(queue_, &data, KXGMO_NO_SYNCPOINT | KXGMO_ACCEPT_TRUNCATED),
            warned(KXRC_TRUNCATED_ACCEPTED));
  EXPECT_EQ(application_.length, 10);
  EXPECT_EQ(application_.get(queue_, &data), failed(KXRC_NO_MSG_AVAILABLE));
}

TEST_F(Messages, CanBeBrowsedBeforeTheyAreTaken) {
  ASSERT_EQ(application_.put(queue_, "first"), done);
  ASSERT_EQ(application_.put(queue_, "second"), done);
  std::string data(10, '\0');
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_BROWSE_FIRST), done);
  EXPECT_EQ(data, "first");
  // The first get cut the string to the 5 bytes of "first", too few for the 6 of "second".
  data.resize(10);
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_BROWSE_NEXT), done);
  EXPECT_EQ(data, "second");
  EXPECT_EQ(queueManager_.messages("Q").size(), 2U);
}

TEST_F(Messages, WakeAnotherConnectionThatWaitsForThem) {
  std::thread consumer([this] {
    Application other(queueManager_);
    KXHOBJ queue;
    ASSERT_EQ(other.connect(), done);
    ASSERT_EQ(other.open("Q", KXOO_INPUT_SHARED, &queue), done);
    std::string data(10, '\0');
    EXPECT_EQ(other.get(queue, &data, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, KX_UNLIMITED), done);
    EXPECT_EQ(data, "wake up");
    EXPECT_EQ(other.disconnect(), done);
  });
  // Puts only once the get is waiting, so that the message has to wake it and is not simply found.
  // This is no ASSERT: returning here would destroy a thread that was not joined, and the put
  // below is also what ends the unlimited wait.
  EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.waitingGets == 1; }));
  EXPECT_EQ(application_.put(queue_, "wake up"), done);
  consumer.join();
}

// A put in a unit of work stays invisible until the commit. The back out then undoes both sides:
// the message that was taken returns, and the one that was put is dropped.
TEST_F(Messages, AreThereForOthersOnceTheirUnitOfWorkIsCommitted) {
  ASSERT_EQ(application_.put(queue_, "kept", KXPMO_SYNCPOINT), done);
  EXPECT_TRUE(queueManager_.messages("Q").empty());
  ASSERT_EQ(application_.commit(), done);
  EXPECT_EQ(queueManager_.messages("Q").size(), 1U);

  std::string data(10, '\0');
  ASSERT_EQ(application_.get(queue_, &data, KXGMO_SYNCPOINT), done);
  ASSERT_EQ(application_.put1("Q", "dropped", KXPMO_SYNCPOINT), done);
  ASSERT_EQ(application_.backOut(), done);
  ASSERT_EQ(queueManager_.messages("Q").size(), 1U);
  EXPECT_EQ(queueManager_.messages("Q")[0].data, "kept");
}

// A list of three queues, of which the second one does not exist.
class MessagesToAList : public VerbTest {
 protected:
  // The layout has to agree with the flags in PutMsgRecFields: first the message identifier, then
  // the correlation identifier, 24 bytes each.
  struct Record {
    char msgId[24], correlId[24];
  };

  void prepare() override {
    queueManager_.defineQueue("A");
    queueManager_.defineQueue("B");
  }
  // The names live only for the duration of the open; later puts use the handle in list_. The
  // responses may be null if the caller does not want the answer for each queue.
  Answer openList(KXResponseRecord* responses) {
    KXObjectRecord names[3]{{"A", ""}, {"NOWHERE", ""}, {"B", ""}};
    KXOD od = queueNamed("");
    od.Version = 2;
    od.RecsPresent = 3;
    od.ObjectRecPtr = names;
    od.ResponseRecPtr = responses;
    KXOPEN(application_.hconn, &od, KXOO_OUTPUT, &list_, &application_.answer.compCode,
           &application_.answer.reason);
    return application_.answer;
  }
  // Each message has the identifiers that its record tells the application.
  void expectMessage(const char* queue, const Record& record) {
    const auto messages = queueManager_.messages(queue);
    ASSERT_FALSE(messages.empty()) << queue;
    const auto& descriptor = messages.back().descriptor;
    EXPECT_EQ(std::memcmp(descriptor.messageId, record.msgId, sizeof record.msgId), 0) << queue;
    EXPECT_EQ(std::memcmp(descriptor.correlationId, record.correlId, sizeof record.correlId), 0) << queue;
  }

  KXHOBJ list_ = KXHOBJ_NONE;
};

TEST_F(MessagesToAList, HaveAnAnswerAndARecordForEachQueue) {
  KXResponseRecord responses[3]{};
  // Two queues open and one does not, so the open as a whole only warns, and the handle is good
  // for the two.
  ASSERT_EQ(openList(responses), warned(KXRC_MULTIPLE_REASONS));
  EXPECT_EQ(responses[0].CompCode, KXCC_OK);
  EXPECT_EQ(responses[1].Reason, KXRC_OBJECT_NAME_UNKNOWN);
  EXPECT_EQ(responses[2].CompCode, KXCC_OK);

  for (const std::int32_t options :
       {KXPMO_SYNC_RESPONSE, KXPMO_ASYNC_RESPONSE, KXPMO_ASYNC_RESPONSE | KXPMO_NEW_CORREL_ID}) {
    SCOPED_TRACE(options);
    Record records[3]{{"", "to A"}, {"", "to nobody"}, {"", "to B"}};
    KXMD md = KXMD_DEFAULT;
    md.Persistence = KXPER_NOT_PERSISTENT;
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID | options);
    pmo.Version = 2;
    pmo.RecsPresent = 3;
    pmo.PutMsgRecFields = KXPMRF_MSG_ID | KXPMRF_CORREL_ID;
    pmo.PutMsgRecPtr = records;
    Answer answer;
    KXPUT(application_.hconn, list_, &md, &pmo, 4, "data", &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    ASSERT_EQ(application_.commit(), done);  // the queue manager has seen the put by now
    expectMessage("A", records[0]);
    expectMessage("B", records[2]);
    // With new message identifiers each queue gets one of its own, and the record of each tells
    // which.
    EXPECT_NE(std::memcmp(records[0].msgId, records[2].msgId, sizeof records[0].msgId), 0);
    const bool isNew = (options & KXPMO_NEW_CORREL_ID) != 0;
    // The correlation identifier of the record must be replaced exactly when a new one was asked
    // for; otherwise it still begins with "to B".
    EXPECT_EQ(std::string_view(records[2].correlId, 4) != "to B", isNew);
  }
}

TEST_F(MessagesToAList, NeedNoRoomForTheAnswers) {
  EXPECT_EQ(openList(nullptr), warned(KXRC_MULTIPLE_REASONS));
  EXPECT_EQ(application_.put(list_, "data"), done);
  EXPECT_EQ(queueManager_.messages("B").size(), 1U);
}

using Closing = VerbTest;

TEST_F(Closing, AnInputHandleOnASharedSocketKeepsTheQueueManagersWarning) {
  constexpr std::int32_t incompleteGroup = 2241;
  // The close gets a made-up warning from the queue manager. It must reach the application
  // unchanged, and the handle is reset all the same, as the object is closed.
  queueManager_.failNext(standin::Step::close, {.result = standin::Result{KXCC_WARNING, incompleteGroup}});
  EXPECT_EQ(application_.close(&queue_), warned(incompleteGroup));
  EXPECT_EQ(queue_, KXHOBJ_NONE);
}

// The records cross into a second segment, where they end at a place that is no multiple of 4.
class OddSegments : public VerbTest {
 protected:
  // 1026 is 2 more than a multiple of 4, so a boundary between segments does not fall on a
  // multiple of 4.
  OddSegments() : VerbTest({.maxSegmentSize = 1026, .conversationsPerSocket = 0}) {}
};

TEST_F(OddSegments, CarryNoFillForTheEmptyStringsBehindAList) {
  std::vector<KXObjectRecord> records(10);
  // All ten records name the same queue, so one put to the list leaves ten messages there.
  for (KXObjectRecord& record : records) record.ObjectName[0] = 'Q';
  KXOD list = KXOD_DEFAULT;
  list.Version = KXOD_LAST_VERSION;
  list.RecsPresent = static_cast<std::int32_t>(records.size());
  list.ObjectRecPtr = records.data();
  KXHOBJ opened = KXHOBJ_NONE;
  Answer answer;
  // The open and the put that follows both send the list, so both requests are tested. Only the
  // put leaves messages; the handle from the open is not used.
  KXOPEN(application_.hconn, &list, KXOO_OUTPUT, &opened, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = KXPMO_DEFAULT;
  KXPUT1(application_.hconn, &list, &md, &pmo, 4, "data", &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  ASSERT_EQ(queueManager_.messages("Q").size(), records.size());
  EXPECT_EQ(queueManager_.messages("Q").back().data, "data");
}

}  // namespace
