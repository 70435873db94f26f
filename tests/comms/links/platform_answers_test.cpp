// Answers of NetBIOS, of the sockets and of CPI-C that local links never give, from functions of the tests.
#include <deque>
#include <functional>
#include <thread>

#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/comms/lu62/cpic_calls.h"
#include "platform/common/socket_errors.h"
#include "platform/links/netbios_face.h"
#include "platform/sockets/platform_libraries.h"
#include "platform/sockets/socket_table.h"
#include "tests/comms/links/link_conversation.h"
#include "tests/comms/links/over_links.h"

namespace {

using kx::NetbiosCommand;

// Puts a function in the place of another for as long as it lives.
template <typename Function>
class Replaced {
 public:
  // Function is deduced from the slot alone, so that a lambda or a function name converts to the
  // slot's type. The slot must outlive this object.
  Replaced(Function*& slot, std::type_identity_t<Function*> other)
      : slot_(slot), real_(std::exchange(slot, other)) {}
  ~Replaced() { slot_ = real_; }

 private:
  Function*& slot_;
  Function* real_;
};

// ---- NetBIOS ----

std::function<std::uint8_t(kx::NCB*)> scriptedNetbios;

// The code goes into the control block as well as to the caller, so both places agree. Without a
// script the call goes to kx::Netbios.
std::uint8_t netbiosOfTheTests(kx::NCB* ncb) {
  return scriptedNetbios ? ncb->ReturnCode = scriptedNetbios(ncb) : kx::Netbios(ncb);
}
const kx::LibraryFunction netbiosLibrary[] = {kx::entry("Netbios", netbiosOfTheTests)};
// Registers the replacement while the program's static objects are initialized, before a test
// runs.
const bool registered = (kx::registerBuiltInLibrary("netapi32", netbiosLibrary), true);

class NetbiosAnswers : public LinkTest {
 protected:
  NetbiosAnswers() {
    // The script holds a pointer to this fixture, so the destructor has to clear it before the
    // next test.
    scriptedNetbios = [this](kx::NCB* ncb) { return carryOut(ncb); };
  }
  ~NetbiosAnswers() override { scriptedNetbios = nullptr; }

  // Prepared codes come first, one for each call. When they are used up, reset and addName are
  // really carried out, receive reads from message, and other commands succeed without doing
  // anything.
  std::uint8_t carryOut(kx::NCB* ncb) {
    ++issued[ncb->Command];
    if (auto& codes = answers[ncb->Command]; !codes.empty()) {
      const auto code = codes.front();
      codes.pop_front();
      return code;
    }
    if (ncb->Command == NetbiosCommand::reset || ncb->Command == NetbiosCommand::addName)
      return kx::Netbios(ncb);
    if (ncb->Command != NetbiosCommand::receive) return kx::netbiosOk;
    // Length is the room on entry and the number of bytes copied on return. With 100 bytes waiting
    // and room for 8, the call gives 8, leaves 92 and answers netbiosIncomplete.
    ncb->Length = static_cast<std::uint16_t>(message.copy(ncb->Buffer, ncb->Length));
    message.erase(0, ncb->Length);
    return message.empty() ? kx::netbiosOk : kx::netbiosIncomplete;
  }

  std::map<NetbiosCommand, std::deque<std::uint8_t>> answers;
  std::map<NetbiosCommand, int> issued;
  std::string message;
};

TEST_F(NetbiosAnswers, ACallIsRepeatedFiveTimesWhileTheOwnNameIsUnknown) {
  LinkConversation caller(kx::transportNetbios);
  // Six refusals are the first call and its five repeats, with a pause of 3 seconds before each
  // repeat. With five refusals below, the sixth call succeeds.
  answers[NetbiosCommand::call].assign(6, kx::netbiosNameNotAdded);
  EXPECT_EQ(caller.initiate("QM1"), kx::communicationsFailed);
  EXPECT_EQ(caller.errorText(), "20009213 21 21 [][NetBIOS][ (Call)]");
  EXPECT_EQ(takePauses(), std::vector<unsigned>(5, 3));
  answers[NetbiosCommand::call].assign(5, kx::netbiosNameNotAdded);
  EXPECT_EQ(caller.initiate("QM1"), 0);
}

TEST_F(NetbiosAnswers, AnAdapterThatFailedIsPreparedAgain) {
  // In this style the child runs the test program anew, so it does not inherit an adapter that an
  // earlier test has prepared.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto inOwnProcess = [this] {
    LinkConversation conversation(kx::transportNetbios);
    // Three preparations are expected: one fails at reset, one at addName and one succeeds. The
    // last initiate finds the adapter ready and adds no reset, which leaves the count at 3.
    answers[NetbiosCommand::reset] = {kx::netbiosNotInstalled};
    EXPECT_EQ(conversation.initiate("QM1"), kx::adapterNotPrepared);
    answers[NetbiosCommand::addName] = {kx::netbiosNameTableFull};
    EXPECT_EQ(conversation.listen(), kx::addressNotValid);
    EXPECT_EQ(conversation.errorText(), "20009203 14 14 [CLIENT][NetBios][ (AddName)]");

    // Each of the two refusals costs a pause of 60 seconds before listen is issued again.
    answers[NetbiosCommand::listen] = {kx::netbiosNameTaken, kx::netbiosNameTaken};
    EXPECT_EQ(conversation.listen(), 0);
    EXPECT_EQ(issued[NetbiosCommand::addName], 2);
    EXPECT_EQ(takePauses(), std::vector<unsigned>(2, 60));
    EXPECT_EQ(conversation.initiate("QM1"), 0);
    EXPECT_EQ(issued[NetbiosCommand::reset], 3);
  };
  // Failed expectations in the child do not reach the parent by themselves, so the exit code
  // carries them.
  EXPECT_EXIT((inOwnProcess(), std::exit(HasFailure() ? 1 : 0)), testing::ExitedWithCode(0), "");
}

TEST_F(NetbiosAnswers, AMessageThatIsNotJustOneSegmentIsRefused) {
  // Refused are a message without a whole length word, true lengths of 8 and 27, and stated
  // lengths that exceed the bytes that came, even by one.
  const std::pair<std::string, std::int32_t> cases[] = {
      {segmentOf(100), 0},
      {"TSH ", kx::badDataReceived},
      {segmentOf(8), kx::badDataReceived},
      {segmentOf(27), kx::badDataReceived},
      {segmentOf(8, 'x', 100), kx::badDataReceived},
      {segmentOf(99, 'x', 100), kx::badDataReceived},
      {segmentOf(100, 'x', 65519), kx::badDataReceived},
  };
  for (const bool inOneStep : {false, true}) {
    // Set for the second round only; the constructor of LinkTest removes it again before the next
    // test.
    if (inOneStep) setenv("KXNBBIGBUFF", "1", 1);
    for (const auto& [given, result] : cases) {
      LinkConversation caller(kx::transportNetbios);
      ASSERT_EQ(caller.initiate("QM1"), 0);
      message = given;
      EXPECT_EQ(caller.receive(), result) << given.size() << " bytes, " << inOneStep;
      EXPECT_EQ(caller.received, result == 0 ? given : "");
    }
  }
}

// ---- SPX ----

using SpxAnswers = LinkTest;

// Bytes, or an error.
std::deque<std::pair<std::string, std::int32_t>> spxArrivals;

// Plays the front entry. Bytes that exceed the room stay for the next call, and an entry with an
// error delivers its bytes and still returns -1. The list must hold an entry for every call.
int receiveScripted(int, char* buffer, int room, int) {
  auto& [bytes, error] = spxArrivals.front();
  const auto count = bytes.copy(buffer, static_cast<std::size_t>(room));
  kx::socketError = error;
  const int result = error != 0 ? -1 : static_cast<int>(count);
  // An entry goes once its bytes are used up, so one without bytes lasts for a single call.
  if (bytes.erase(0, count).empty()) spxArrivals.pop_front();
  return result;
}

TEST_F(SpxAnswers, OnlyBytesThatCameGetIntoASegment) {
  const standin::QueueManager queueManager(onAllLinks());
  const auto segment = segmentOf(1200);
  // In the first case an interruption is followed by 8 bytes that come with an error and still
  // count, then by the other 1192. In the second, 1199 of 1200 bytes must not pass as a segment.
  const struct {
    decltype(spxArrivals) arrivals;
    std::int32_t result;
  } cases[] = {
      {{{"", kx::socketInterrupted},
        {segment.substr(0, 8), kx::socketMessageTooLong},
        {segment.substr(8), 0}},
       0},
      {{{segment.substr(0, 1199), 0}, {"", 10100}}, kx::receiveFailed},
      {{{segment.substr(0, 5), 0}, {"", kx::socketConnectionReset}}, kx::connectionClosed},
      {{{segmentOf(8, 'x', 7), 0}}, kx::badDataReceived},
  };
  for (const auto& [arrivals, result] : cases) {
    LinkConversation caller(kx::transportSpx);
    ASSERT_EQ(caller.initiate("1"), 0);
    // Replaced after initiate, so that setting up the conversation still uses the real receive.
    const Replaced receive(kx::winsock.recv, receiveScripted);
    spxArrivals = arrivals;
    EXPECT_EQ(caller.receive(), result);
    EXPECT_EQ(caller.received, result == 0 ? segment : "");
  }
  // All four cases together pause once, for two seconds.
  EXPECT_EQ(takePauses(), std::vector<unsigned>{2});
}

TEST_F(SpxAnswers, AListenerHasOneTry) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto inOwnProcess = [] {
    LinkConversation listener(kx::transportSpx);
    // Sets the error and returns -1, as a failing bind does. The second listen below reports
    // acceptFailed and not the bind again; that state belongs to the process, hence the child.
    const Replaced bind(
        kx::winsock.bind,
        +[](int, const sockaddr*, int) { return kx::socketError = kx::socketAddressInUse, -1; });
    EXPECT_EQ(listener.listen(), kx::listenerAddressNotUsable);
    EXPECT_EQ(listener.errorText(), "20009218 24198 10048 [bind][SPX][]");
    EXPECT_EQ(listener.listen(), kx::acceptFailed);
    EXPECT_EQ(listener.errorText(), "20009219 10022 0 [][SPX][]");
  };
  EXPECT_EXIT((inOwnProcess(), std::exit(HasFailure() ? 1 : 0)), testing::ExitedWithCode(0), "");
}

// ---- CPI-C ----

using CpicAnswers = LinkTest;

std::deque<std::int32_t> cpicCodes;
int deallocations = 0;

void failToExtract(const char*, char*, std::int32_t*, std::int32_t* code) {
  *code = kx::CM_PROGRAM_PARAMETER_CHECK;
}
// Calls the real function directly, because the table entry leads back here while it is replaced.
void countDeallocation(const char* id, std::int32_t* code) {
  ++deallocations;
  kx::cpic::cmdeal(id, code);
}
// Each accept uses up one code, so a test must queue as many as listen will ask for. The
// identifier belongs to no real conversation.
void acceptScripted(char* id, std::int32_t* code) {
  std::memcpy(id, "accepted", kx::cpicIdLength);
  *code = cpicCodes.front();
  cpicCodes.pop_front();
}

TEST_F(CpicAnswers, AConversationWithoutAPartnersNameIsDeallocatedOnceAndCountedOut) {
  const standin::QueueManager queueManager(onAllLinks());
  // The total belongs to the whole process, so it is compared with its value before this
  // conversation existed.
  const auto conversations = kx::conversationTotals.ConversationCount;
  std::optional<LinkConversation> caller(kx::transportLu62);
  const Replaced extract(kx::cpicEntries.cmepln.address, failToExtract);
  const Replaced deallocate(kx::cpicEntries.cmdeal.address, countDeallocation);
  deallocations = 0;
  EXPECT_EQ(caller->initiate("LOCAL.LU"), kx::communicationsFailed);
  EXPECT_EQ(caller->errorText(), "20009213 24 24 [][CPI-C][ (cmepln)]");
  // The link is closed already while the caller still exists. Destroying it next must not
  // deallocate a second time.
  EXPECT_TRUE(queueManager.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
  caller.reset();
  EXPECT_EQ(deallocations, 1);
  EXPECT_EQ(kx::conversationTotals.ConversationCount, conversations);
}

TEST_F(CpicAnswers, AListenerEndsWhatItHasAcceptedUnlessItHandsItOn) {
  LinkConversation listener(kx::transportLu62);
  kx::setField(listener.config.Lu62.TpName, "SCRIPTED");
  const Replaced accept(kx::cpicEntries.cmaccp.address, acceptScripted);
  const Replaced deallocate(kx::cpicEntries.cmdeal.address, countDeallocation);
  // The wait itself succeeds, and the failure lies in the code of the accept it waited for.
  const Replaced wait(
      kx::cpicEntries.cmwait.address, +[](char*, std::int32_t* accepted, std::int32_t* code) {
        *accepted = kx::CM_TP_NOT_AVAILABLE_NO_RETRY;
        *code = kx::CM_OK;
      });
  deallocations = 0;
  cpicCodes = {kx::CM_OPERATION_INCOMPLETE};
  EXPECT_EQ(listener.listen(), kx::cpicListenerFailed);
  EXPECT_EQ(listener.errorText(), "20009210 10 10 [][CPI-C][ (cmaccp)]");

  // Two refusals are followed by a repeated accept. The third succeeds, but no partner name can be
  // extracted for the invented identifier, so listen itself deallocates the conversation.
  cpicCodes = {kx::CM_PROGRAM_STATE_CHECK, kx::CM_PROGRAM_STATE_CHECK, kx::CM_OK};
  EXPECT_EQ(listener.listen(), kx::partnerNameUnknown);
  EXPECT_EQ(deallocations, 1);

  const Replaced extract(
      kx::cpicEntries.cmepln.address,
      +[](const char*, char*, std::int32_t*, std::int32_t* code) { *code = kx::CM_OK; });
  cpicCodes = {kx::CM_OK};
  EXPECT_EQ(listener.listen(), 0);
  // Freeing the listener's side leaves the accepted conversation alone, since it is to be handed
  // on through the configuration. The count stays at 1.
  listener.block->Transport.FreeConversation(&listener.work, listener.block, kx::sessionEndFreeOptions);
  EXPECT_EQ(deallocations, 1);
  // The first call ends the accepted conversation and the second finds nothing left, so the count
  // rises from 1 to 2 and no further.
  kx::clbDropAccepted(&listener.config);
  kx::clbDropAccepted(&listener.config);
  EXPECT_EQ(deallocations, 2);
}

TEST_F(CpicAnswers, AConversationCanAcceptByItself) {
  LinkConversation accepting(kx::transportLu62);
  kx::setField(accepting.config.Lu62.TpName, "ALONE");
  std::jthread caller([] {
    // Repeats until the other side accepts, with a new conversation each time. The successful one
    // is destroyed at the end of its round, which gives the receiver the normal end it sees in its
    // second receive.
    for (bool reached = false; !reached; kx::sleepMilliseconds(1)) {
      LinkConversation calling(kx::transportLu62);
      kx::setField(calling.config.Lu62.TpName, "ALONE");
      reached = calling.initiate("LOCAL.LU") == 0 && calling.send(segmentOf(50)) == 0;
    }
  });
  ASSERT_EQ(kx::cccAcceptConversation(&accepting.work, &accepting.config, accepting.block), 0);
  EXPECT_EQ(accepting.receive(), 0);
  EXPECT_EQ(accepting.received, segmentOf(50));
  EXPECT_EQ(accepting.receive(), kx::receiveFailed) << "the normal end, and then no conversation";
}

}  // namespace
