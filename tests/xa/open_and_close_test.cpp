// Who has the thread's connection, and when it ends.
#include "tests/xa/xa_fixture.h"
// With the transaction manager's own header, which has to come first.
#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "tests/client/exits/exit_journal.h"

namespace {

class OpenAndClose : public XaTest {
 protected:
  std::string infoSent(Step step) const {
    const standin::Bytes request = queueManager.lastRequest(step);
    // Byte 44 of the request holds the length of the string and the text follows from byte 45, so
    // a string has at most 255 characters.
    return {request.begin() + 45, request.begin() + 45 + request[44]};
  }
  // Shows whether the thread is free: an application of its own can connect only if no other
  // connection still occupies the thread.
  Answer connectElsewhere() const {
    Application other(queueManager);
    return other.connect() == done ? other.disconnect() : other.answer;
  }
};

TEST_F(OpenAndClose, TellTheQueueManagerTheirStrings) {
  // Without the table the open has to find its channel in the string itself.
  std::filesystem::remove(directory.file("ZVTCLCHL.TAB"));
  const std::string channelOfItsOwn = ",channel=OWN,conname=127.0.0.1(1);" + queueManager.address();
  ASSERT_EQ(open(staticInfo + channelOfItsOwn), XA_OK) << errorLog();
  // The channel and its address are for the client alone. The queue manager gets the rest of the
  // string, with blanks behind it.
  EXPECT_EQ(infoSent(Step::xaOpen), staticInfo + std::string(41, ' '));
  EXPECT_EQ(close(std::string(300, 'x')), XA_OK);
  // Of the 300 characters only as many travel as the length byte can express.
  EXPECT_EQ(infoSent(Step::xaClose), std::string(255, 'x'));
  ASSERT_EQ(open("@TXNMDL=Tmf,uid=joe," + (staticInfo + channelOfItsOwn)), XA_OK);
  // The string is put in order on its way: qmname moves to the front, the keyword becomes lower
  // case and its value upper case, and a uid without a password gets an empty pwd.
  EXPECT_EQ(infoSent(Step::xaOpen), "qmname=STANDIN,@txnmdl=TMF,uid=joe,pwd=");
  EXPECT_EQ(close(), XA_OK);
}

TEST_F(OpenAndClose, ASecondOpenChangesNothing) {
  ASSERT_EQ(open(), XA_OK);
  EXPECT_EQ(open(), XA_OK);
  // The thread already has its resource manager, so a second rmid is refused, whether it names the
  // same queue manager or another.
  EXPECT_EQ(open(staticInfo, rmid + 1), XAER_INVAL);
  EXPECT_EQ(open("qmname=OTHER", rmid + 1), XAER_INVAL);
  // The repeated open was answered locally, without a second request.
  EXPECT_EQ(queueManager.requests(Step::xaOpen), 1);
  EXPECT_EQ(inDoubt(), 0);
  EXPECT_EQ(close(), XA_OK);
  EXPECT_TRUE(isLeftAlone());
  EXPECT_EQ(close(), XAER_RMERR);

  ASSERT_EQ(open(), XA_OK);
  EXPECT_EQ(open(), XA_OK);
  // The application only borrows the connection. Its disconnects leave the opened one in place,
  // which is why the second turn works and connectElsewhere() is still refused afterwards.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(connect(&application), done);
    EXPECT_EQ(application.disconnect(), done);
  }
  EXPECT_EQ(connectElsewhere(), failed(KXRC_OTHER_QUEUE_MANAGER_CONNECTED));
  EXPECT_EQ(close(), XA_OK);
}

TEST_F(OpenAndClose, AnOpenThatFailsLeavesOnlyTheApplicationsConnection) {
  EXPECT_EQ(open("qmname=UNKNOWN"), XAER_RMERR);
  // A broken connection that the queue manager reports gives XAER_RMFAIL, whereas a line that
  // really breaks during the open gives XAER_RMERR. Neither may leave a connection on the thread.
  for (const auto& [fault, answer] :
       {std::pair(answering(XAER_RMERR), XAER_RMERR),
        std::pair(answering(KXRC_CONNECTION_BROKEN), XAER_RMFAIL),
        std::pair(standin::Fault{.close = Close::afterProcessing}, XAER_RMERR)}) {
    queueManager.failNext(Step::xaOpen, fault);
    EXPECT_EQ(open(), answer);
    EXPECT_TRUE(isLeftAlone());
  }

  ASSERT_EQ(connect(&application), done);
  ASSERT_EQ(put(), done);
  // The put is still uncommitted work of the application's own, which cannot pass into a branch.
  // After the commit the same open succeeds.
  EXPECT_EQ(open(), XAER_PROTO);
  ASSERT_EQ(application.commit(), done);
  EXPECT_EQ(open(), XA_OK);
  EXPECT_EQ(close(), XA_OK);
  // The application connected before the open, so its connection outlasts the close and still has
  // to be ended.
  EXPECT_EQ(application.disconnect(), done);
}

TEST_F(OpenAndClose, AShareableHandleStaysOutside) {
  ASSERT_EQ(open(), XA_OK);
  ASSERT_EQ(start(), XA_OK);
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_EQ(put(), done);
  EXPECT_EQ(application.disconnect(), done);
  // The message is there before the branch has ended, so the put did not belong to it. For the
  // same reason the prepare finds nothing to commit and answers XA_RDONLY.
  EXPECT_EQ(depth(), 1U);
  EXPECT_EQ(end(), XA_OK);
  EXPECT_EQ(prepare(), XA_RDONLY);
  EXPECT_EQ(close(), XA_OK);
}

TEST_F(OpenAndClose, ACloseLetsGoOfABrokenConnection) {
  for (const bool breaksInClose : {false, true}) {
    for (const bool isConnected : {false, true}) {
      ASSERT_EQ(open(), XA_OK);
      ASSERT_EQ(isConnected ? connect(&application) : done, done);
      queueManager.failNext(breaksInClose ? Step::xaClose : Step::xaRecover,
                            {.close = Close::beforeProcessing});
      // A line that breaks in xa_recover fails that call with XAER_RMERR, and the close after it
      // reports XAER_RMFAIL. If it breaks in the close itself, the close reports XAER_RMERR.
      EXPECT_EQ(inDoubt(), breaksInClose ? 0 : XAER_RMERR);
      EXPECT_EQ(close(), breaksInClose ? XAER_RMERR : XAER_RMFAIL);
      if (isConnected) application.disconnect();
      // Whatever the close answered, the chain has to be empty, or the thread could not connect
      // anywhere again.
      EXPECT_EQ(kx::xihQueryThreadEntry2()->connectionChain, nullptr);
      EXPECT_EQ(connectElsewhere(), done);
    }
  }
}

TEST_F(OpenAndClose, ACloseInsideABranchChangesNothing) {
  ASSERT_EQ(open(), XA_OK);
  ASSERT_EQ(connect(&application), done);
  ASSERT_EQ(start(), XA_OK);
  // The refused close leaves the branch intact: the next put still goes into it, and the rollback
  // takes that message away, so the depth ends at 0.
  EXPECT_EQ(close(), XAER_PROTO);
  EXPECT_EQ(put(), done);
  ASSERT_EQ(end(), XA_OK);
  EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));  // outside of any branch
  EXPECT_EQ(rollBack(), XA_OK);
  EXPECT_EQ(close(), XA_OK);
  EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(depth(), 0U);
}

TEST_F(OpenAndClose, AnExitCannotCloseTheConnectionUnderItsVerb) {
  ExitJournal exits;
  char address[32];
  // The journal's address travels as text in the environment, by which the exit library finds this
  // object. It has to be set before the open loads the exit.
  std::snprintf(address, sizeof address, "%p", static_cast<void*>(&exits));
  setenv(journalVariable, address, 1);
  channel.Exits.Send = {{KX_BUILD_DIRECTORY "/sample_channel_exits.so(delegating)", ""}};
  writeTable();
  ASSERT_EQ(open(), XA_OK);
  // The delegate runs inside the send of xa_start, while the connection is busy with that verb. A
  // close let through here would free what the verb goes on to use.
  exits.delegate = [&](KXCXP&, KXCD&) {
    EXPECT_EQ(close(), XAER_PROTO);
    EXPECT_EQ(inDoubt(), XAER_PROTO);
  };
  EXPECT_EQ(start(), XA_OK);
  exits.delegate = {};
  ASSERT_EQ(connect(&application), done);
  EXPECT_EQ(put(), done);
  EXPECT_EQ(end(), XA_OK);
  EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
  EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(close(), XA_OK);
}

// Without heartbeats a disconnect limits its waits to a minute. A later get may have to wait longer.
TEST_F(OpenAndClose, TheApplicationsDisconnectLeavesNoLimitBehind) {
  channel.Cd.HeartbeatInterval = 0;
  for (const std::int32_t conversations : {0, 10}) {
    channel.Cd.SharingConversations = conversations;
    writeTable();
    ASSERT_EQ(open(), XA_OK);
    ASSERT_EQ(connect(&application), done);
    ASSERT_EQ(application.disconnect(), done);
    // The switch still has the connection open, so the session remains on the thread's chain after
    // the application's disconnect. The pointer is good only until the close below.
    const kx::RSES* session = kx::xihQueryThreadEntry2()->connectionChain->pSess;
    EXPECT_EQ(session->Flags & kx::sessionDisconnected, 0U);
    EXPECT_EQ(session->Conversation->LongestWait, 0);
    EXPECT_EQ(session->Conversation->RcvTimeout, 0);
    EXPECT_EQ(close(), XA_OK);
  }
}

// ---- The password ----

class XaPassword : public XaTest {
 protected:
  // The password repeats one pair of characters, so even a fragment of four is recognisable in the
  // files.
  XaPassword() : XaTest({.user = "joe", .password = "ZqZqZqZqZqZqZqZq"}) {}
};

TEST_F(XaPassword, StandsInNoFile) {
  setenv("ZVT_TRACE", "on,detail,data=100000", 1);
  directory.write("client.ini", "TCP:\nCommsTraceBufferSize=100000\n");
  channel.Exits.Send = {{KX_BUILD_DIRECTORY "/sample_channel_exits.so(scripted)", ""}};
  writeTable();
  const std::string info = "qmname=STANDIN,uid=joe,PWD=ZqZqZqZqZqZqZqZq";
  ASSERT_EQ(open(info), XA_OK);
  const standin::Bytes request = queueManager.lastRequest(Step::xaOpen);
  // The queue manager does receive the password in clear, so the traced buffers really contain
  // something to hide.
  EXPECT_NE(std::string(request.begin(), request.end()).find(",uid=joe,pwd=ZqZqZqZqZqZqZqZq"),
            std::string::npos);
  EXPECT_EQ(close(info), XA_OK);
  EXPECT_EQ(open(info + "x"), XAER_RMERR);
  // Strings that are refused before anything is sent count as well, since they too pass through
  // the trace.
  EXPECT_EQ(open(info + ",@txnmdl=xa"), XAER_INVAL);
  EXPECT_EQ(open("qmname=STANDIN,@txnmdl,pwd=ZqZqZqZq"), XAER_INVAL);
  // Sessions that fail leave their communications trace.
  queueManager.failNext(Step::xaOpen, {.close = Close::afterProcessing});
  EXPECT_EQ(open(info), XAER_RMERR);
  ASSERT_EQ(open(info), XA_OK);
  queueManager.failNext(Step::xaClose, {.close = Close::afterProcessing});
  EXPECT_EQ(close(info), XAER_RMERR);

  std::string all;
  for (const auto& file : std::filesystem::directory_iterator(directory.file("errors")))
    all += directory.read("errors/" + file.path().filename().string());
  // These show that trace, dumps and error messages were written at all. Without them the search
  // for the secret would succeed on empty files. The 16 stars match the password's length.
  for (const char* expected : {"xa_open >>", "PWD=****************", "SEND Seq", "Data buffer", "ZVT5203"})
    EXPECT_NE(all.find(expected), all.npos) << expected;
  // Dumps print their bytes in groups, so blanks could split the secret. With them gone, the
  // hexadecimal forms of the four characters are found in one piece.
  std::erase(all, ' ');
  for (const char* secret : {"ZqZq", "zqzq", "5A715A71", "5a715a71"})
    EXPECT_EQ(all.find(secret), all.npos) << secret;
}

}  // namespace
