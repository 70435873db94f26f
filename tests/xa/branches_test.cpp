// The verbs about branches: what they refuse, and what they answer when the queue manager does not.
#include <sys/wait.h>

#include <algorithm>
#include <climits>
#include <functional>
#include <random>
#include <thread>

#include "platform/common/trace.h"
#include "tests/xa/xa_fixture.h"

namespace {

using Branches = OpenXaTest;

TEST_F(Branches, GetTheQueueManagersAnswersAsTheyAre) {
  EXPECT_EQ(end(), XAER_NOTA);
  EXPECT_EQ(start(), XA_OK);
  // The branch is still active on this thread, so it cannot be prepared before it has ended.
  EXPECT_EQ(prepare(), XAER_PROTO);
  EXPECT_EQ(end(), XA_OK);
  EXPECT_EQ(start(), XAER_DUPID);
  // A branch without work has nothing to commit. Prepare finishes it at once, which frees the XID
  // for work() below.
  EXPECT_EQ(prepare(), XA_RDONLY);

  work();
  EXPECT_EQ(start(TMJOIN), XA_OK);
  // TMFAIL marks the branch for rollback only. The one-phase commit after it therefore rolls back
  // and says so, and the empty queue confirms it.
  EXPECT_EQ(end(TMFAIL), XA_RBBASE);
  EXPECT_EQ(commit(TMONEPHASE | TMNOWAIT), XA_RBBASE);
  EXPECT_EQ(depth(), 0U);
  EXPECT_EQ(xa->xa_forget_entry(&xid, rmid, TMNOFLAGS), XAER_NOTA);
  int handle = 1, value = 2;
  EXPECT_EQ(xa->xa_complete_entry(&handle, &value, rmid, TMMULTIPLE), XA_OK);
  // A format of -1 marks the null XID, whose lengths mean nothing. So 999 and -5 are not refused
  // as invalid here, as they would be with another format.
  xid = {-1, 999, -5, {}};
  EXPECT_EQ(rollBack(), XAER_NOTA);
}

// While the consumer of R hears that its gets are inhibited, a message comes for that of Q, which never sees
// it.
TEST_F(Branches, FailWhenTheyHaveGotAMessageThatNobodyHasSeen) {
  // The callback has no captures, so what it needs reaches it through CallbackArea.
  struct Scene {
    standin::QueueManager& queueManager;
    KXHOBJ unseen = KXHOBJ_NONE, other = KXHOBJ_NONE;
  } scene{queueManager};
  KXCBD callback = KXCBD_DEFAULT;
  callback.CallbackArea = &scene;
  callback.CallbackFunction = [](KXHCONN hconn, KXMD*, KXGMO*, void*, KXCBC* context) {
    const Scene& own = *static_cast<Scene*>(context->CallbackArea);
    ASSERT_EQ(context->CallType, KXCBCT_EVENT);
    // The queue runs empty when the client has fetched the message for the consumer of Q, while
    // this callback still keeps that consumer from running.
    own.queueManager.put("Q", {"unseen"});
    while (!own.queueManager.messages("Q").empty()) std::this_thread::yield();
    KXCBD none = KXCBD_DEFAULT;
    KXCTLO control = KXCTLO_DEFAULT;
    Answer answer;
    // Suspended before the stop, the consumer of Q gets no turn in which the fetched message could
    // be delivered.
    KXCB(hconn, KXOP_SUSPEND, &none, own.unseen, nullptr, nullptr, &answer.compCode, &answer.reason);
    KXCTL(hconn, KXOP_STOP, &control, &answer.compCode, &answer.reason);
  };
  queueManager.defineQueue("R");
  queueManager.inhibitGets("R");
  Answer answer;
  const auto consume = [&](const char* queue, KXHOBJ* hobj, std::int32_t options) {
    KXGMO gmo = getOptions(options);
    ASSERT_EQ(application.open(queue, KXOO_INPUT_SHARED, hobj), done);
    KXCB(application.hconn, KXOP_REGISTER, &callback, *hobj, nullptr, &gmo, &answer.compCode, &answer.reason);
    ASSERT_EQ(answer, done);
  };

  // The second round closes the handle while the message is still waiting behind it, which must
  // not make the client forget that it was taken.
  for (const bool closesFirst : {false, true}) {
    ASSERT_EQ(start(), XA_OK);
    consume("Q", &scene.unseen, KXGMO_SYNCPOINT);
    consume("R", &scene.other, KXGMO_NO_SYNCPOINT);
    KXCTLO control = KXCTLO_DEFAULT;
    KXCTL(application.hconn, KXOP_START_WAIT, &control, &answer.compCode, &answer.reason);
    if (closesFirst) application.close(&scene.unseen);
    // An end for a foreign XID is refused and must not use up the mark on the real branch, so the
    // next end still gives XA_RBBASE.
    XID another = xid;
    ++another.formatID;
    EXPECT_EQ(xa->xa_end_entry(&another, rmid, TMSUCCESS), XAER_NOTA);
    // Success here would let a commit remove a message that the application never saw. The
    // rollback puts it back, hence the depth of 1.
    EXPECT_EQ(end(), XA_RBBASE);
    EXPECT_EQ(rollBack(), XA_OK);
    ASSERT_EQ(depth(), 1U);

    for (KXHOBJ* hobj : {&scene.unseen, &scene.other}) application.close(hobj);
    // A normal get in a new branch proves that the message and the connection are still usable.
    // Its commit empties the queue for the next round.
    KXHOBJ hobj = KXHOBJ_NONE;
    std::string data(10, ' ');
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED, &hobj), done);
    ASSERT_EQ(start(), XA_OK);
    EXPECT_EQ(application.get(hobj, &data, KXGMO_SYNCPOINT), done);
    EXPECT_EQ(end(), XA_OK);
    EXPECT_EQ(commit(TMONEPHASE), XA_OK);
    ASSERT_EQ(depth(), 0U);
  }
}

// One that came between two branches would belong to neither, and no rollback could give it back.
TEST_F(Branches, GetTheMessageThatComesForAConsumerBetweenThem) {
  constexpr int plainMessages = 20;  // for several turns of the consumers
  std::vector<std::string> got;
  std::function<void(KXHCONN, const std::string&)> onMessage = [&](KXHCONN hconn, const std::string& data) {
    got.push_back(data);
    // The first message is a plain one, as Q is still empty. Ending the branch here leaves the
    // connection without one when the message for Q arrives.
    if (got.size() == 1) {
      EXPECT_EQ(end(), XA_OK);
      EXPECT_EQ(prepare(), XA_RDONLY);
      queueManager.put("Q", {"of the next branch"});
    }
    // The new branch starts only with the last plain message, so the consumer of Q has to be
    // passed over for many turns.
    if (got.size() == plainMessages) {
      EXPECT_EQ(start(), XA_OK);
    }
    if (got.size() <= plainMessages) return;
    KXCTLO control = KXCTLO_DEFAULT;
    KXCTL(hconn, KXOP_STOP, &control, &application.answer.compCode, &application.answer.reason);
  };
  KXCBD callback = KXCBD_DEFAULT;
  callback.CallbackArea = &onMessage;
  callback.CallbackFunction = [](KXHCONN hconn, KXMD*, KXGMO*, void* data, KXCBC* context) {
    const std::string text(static_cast<const char*>(data), static_cast<std::size_t>(context->DataLength));
    (*static_cast<decltype(onMessage)*>(context->CallbackArea))(hconn, text);
  };
  queueManager.defineQueue("PLAIN");
  for (int i = 0; i < plainMessages; ++i) queueManager.put("PLAIN", {"plain"});

  ASSERT_EQ(start(), XA_OK);
  Answer answer;
  for (const auto& [queue, options] : {std::pair{"Q", KXGMO_SYNCPOINT}, {"PLAIN", KXGMO_NO_SYNCPOINT}}) {
    KXHOBJ hobj = KXHOBJ_NONE;
    KXGMO gmo = getOptions(options);
    ASSERT_EQ(application.open(queue, KXOO_INPUT_SHARED, &hobj), done);
    KXCB(application.hconn, KXOP_REGISTER, &callback, hobj, nullptr, &gmo, &answer.compCode, &answer.reason);
    ASSERT_EQ(answer, done);
  }
  KXCTLO control = KXCTLO_DEFAULT;
  KXCTL(application.hconn, KXOP_START_WAIT, &control, &answer.compCode, &answer.reason);
  // The message was put after the first plain one, yet it must come at index 20, behind all of
  // them, because delivery waits for the next branch.
  EXPECT_EQ(std::ranges::find(got, "of the next branch") - got.begin(), plainMessages);
  EXPECT_EQ(end(), XA_OK);
  // The rollback returns the message to the queue, which shows that it was taken inside the second
  // branch.
  EXPECT_EQ(rollBack(), XA_OK);
  EXPECT_EQ(depth(), 1U);
}

template <typename Xid, typename Switch>
void expectRefusals(const Switch* entries) {
  using Long = decltype(Switch::flags);
  // TMASYNC is the top bit of a 32-bit word, so it needs an explicit cast where Long has only 32
  // bits.
  const auto async = static_cast<Long>(TMASYNC);
  Xid good = xidNamed<Xid>("first");
  // These six entries share one signature and one set of checks, so a single loop covers them.
  for (const auto entry : {entries->xa_start_entry, entries->xa_end_entry, entries->xa_prepare_entry,
                           entries->xa_commit_entry, entries->xa_rollback_entry, entries->xa_forget_entry}) {
    EXPECT_EQ(entry(&good, rmid, async), XAER_ASYNC);
    EXPECT_EQ(entry(&good, rmid, TMMULTIPLE), XAER_INVAL);
    EXPECT_EQ(entry(&good, rmid + 1, TMNOFLAGS), XAER_RMERR);
    EXPECT_EQ(entry(nullptr, rmid, TMNOFLAGS), XAER_INVAL);
    // Each part of an XID may have at most 64 bytes. The four cases break the upper and the lower
    // limit of either length.
    for (Xid wrong : {Xid{7, 65, 0, {}}, Xid{7, 1, 65, {}}, Xid{7, -1, 1, {}}, Xid{7, 1, -1, {}}})
      EXPECT_EQ(entry(&wrong, rmid, TMNOFLAGS), XAER_INVAL);
  }
  // An XID has 128 bytes of data alone, so INT_MAX / 100, that is 21,474,836 of them, take more
  // bytes than an int can count. The limits of Long test the same multiplication at its extremes.
  for (const Long count :
       {Long{-1}, Long{INT_MAX / 100}, std::numeric_limits<Long>::max(), std::numeric_limits<Long>::min()})
    EXPECT_EQ(entries->xa_recover_entry(&good, count, rmid, TMSTARTRSCAN), XAER_INVAL);
  EXPECT_EQ(entries->xa_recover_entry(nullptr, 1, rmid, TMSTARTRSCAN), XAER_INVAL);
  // Recovery and completion refuse TMASYNC as an invalid argument, not with XAER_ASYNC as the
  // entries above do.
  EXPECT_EQ(entries->xa_recover_entry(&good, 1, rmid, async), XAER_INVAL);
  int word = 0;
  EXPECT_EQ(entries->xa_complete_entry(nullptr, &word, rmid, TMNOFLAGS), XAER_INVAL);
  EXPECT_EQ(entries->xa_complete_entry(&word, nullptr, rmid, TMNOFLAGS), XAER_INVAL);
  EXPECT_EQ(entries->xa_complete_entry(&word, &word, rmid, async), XAER_INVAL);
  // The string is a proper one, so the first two refusals below come from the flags alone.
  char info[] = "qmname=STANDIN";
  for (const auto entry : {entries->xa_open_entry, entries->xa_close_entry}) {
    EXPECT_EQ(entry(info, rmid, async), XAER_ASYNC);
    EXPECT_EQ(entry(info, rmid, TMNOMIGRATE), XAER_INVAL);
    EXPECT_EQ(entry(nullptr, rmid, TMNOFLAGS), XAER_INVAL);
  }
}

TEST_F(Branches, WrongArgumentsAreRefusedWithNothingSent) {
  for (const int dynamic : {0, 1}) {
    expectRefusals<XID>(kxXaSwitch(dynamic));
    expectRefusals<XID32>(kxXaSwitch32(dynamic));
  }
  // The single open comes from the fixture. All other counts must be 0, which shows that each
  // refusal happened in the client.
  for (int type = 0xA1; type <= 0xAA; ++type)
    EXPECT_EQ(queueManager.requests(static_cast<Step>(type)), static_cast<Step>(type) == Step::xaOpen ? 1 : 0)
        << type;
}

TEST_F(Branches, BelongToTheThreadAndTheProcessThatOpened) {
  std::thread([&] { EXPECT_EQ(start(), XAER_RMERR); }).join();
  const pid_t child = fork();
  // The child has a copy of the parent's open state but must not use its connection, and even a
  // new open is refused. It leaves through _exit, so neither destructors nor the test framework
  // run twice, and its exit status carries the result.
  if (child == 0)
    _exit(start() == XAER_RMERR && commit() == XAER_RMERR && open() == XAER_RMERR && close() == XAER_RMERR
              ? 0
              : 1);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(queueManager.requests(Step::xaStart), 0);
}

TEST_F(Branches, NoPutSlipsOutBehindOneThatWasRolledBack) {
  // The loop covers the whole range of rollback codes, since the client must treat each of them
  // alike.
  for (int value = XA_RBBASE; value <= XA_RBEND; ++value) {
    ASSERT_EQ(start(), XA_OK);
    queueManager.failNext(Step::xaEnd, answering(value));
    EXPECT_EQ(end(), value);
    // The branch has ended, but the put must not go out on its own as if there were no
    // transaction. It is refused until the rollback has been called.
    EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
    EXPECT_EQ(rollBack(), XA_OK);
  }
}

TEST_F(Branches, ACutLineNeverPassesForARollback) {
  // The rows differ in whether the request was carried out before the line broke. The caller gets
  // the same answer in both cases, and only inDoubt and isCommitted tell them apart after a new
  // open. A prepare cut after processing, for example, gives XAER_RMERR but leaves one branch in
  // doubt.
  const struct {
    Step step;
    long flags;
    Close cut;
    int answer;
    int inDoubt;
    bool isCommitted;
  } cases[]{
      {Step::xaPrepare, TMNOFLAGS, Close::beforeProcessing, XAER_RMERR, 0, false},
      {Step::xaPrepare, TMNOFLAGS, Close::afterProcessing, XAER_RMERR, 1, false},
      {Step::xaCommit, TMNOFLAGS, Close::beforeProcessing, XAER_RMFAIL, 1, false},
      {Step::xaCommit, TMNOFLAGS, Close::afterProcessing, XAER_RMFAIL, 0, true},
      {Step::xaCommit, TMONEPHASE, Close::beforeProcessing, XAER_RMFAIL, 0, false},
      {Step::xaCommit, TMONEPHASE, Close::afterProcessing, XAER_RMFAIL, 0, true},
      {Step::xaRollback, TMNOFLAGS, Close::beforeProcessing, XAER_RMFAIL, 1, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    // Committed rows leave their message in the queue, so each row compares with the depth at its
    // own start.
    const std::size_t before = depth();
    work();
    queueManager.failNext(each.step, {.close = each.cut});
    // A one-phase commit goes without a prepare. If the prepare itself is cut, its answer stays
    // and the second phase is skipped.
    int answer = each.flags == TMONEPHASE ? XA_OK : prepare();
    if (answer == XA_OK) answer = each.step == Step::xaCommit ? commit(each.flags) : rollBack();
    EXPECT_EQ(answer, each.answer);
    // The broken connection is not replaced silently. Work is refused until the transaction
    // manager opens again.
    EXPECT_EQ(start(), XAER_RMFAIL);

    EXPECT_TRUE(isLeftAlone());
    ASSERT_EQ(open(), XA_OK);
    EXPECT_EQ(inDoubt(), each.inDoubt);
    // This checks the state once more and also clears a branch left in doubt, so that the next row
    // can use the same XID.
    EXPECT_EQ(rollBack(), each.inDoubt == 1 ? XA_OK : XAER_NOTA);
    EXPECT_EQ(depth(), before + (each.isCommitted ? 1 : 0));
    ASSERT_EQ(connect(&application), done);
  }
  queueManager.failNext(Step::xaStart, {.status = standin::Status{0, true}});
  EXPECT_EQ(start(), XAER_RMFAIL);
}

TEST_F(Branches, ThatArePreparedComeBackUnchangedAndEachOnce) {
  constexpr int branches = 300;
  // The whole structure is compared, so unused data bytes must come back as the zeros they were.
  const auto bytesOf = [](const XID& each) {
    return std::string(reinterpret_cast<const char*>(&each), sizeof each);
  };
  std::multiset<std::string> prepared;
  for (int i = 0; i < branches; ++i) {
    // The format starts at -5,000,000 and turns positive at i = 5, without passing -1, the null
    // XID. The first length runs from 1 to 64 and the second from 0 to 64, so both limits occur.
    xid = {i * 1000003L - 5000000, 1 + i % 64, i * 7 % 65, {}};
    for (int at = 0; at < xid.gtrid_length + xid.bqual_length; ++at)
      xid.data[at] = static_cast<char>(i + at * 31);
    work();
    ASSERT_EQ(prepare(), XA_OK);
    prepared.insert(bytesOf(xid));
  }
  close();
  application.disconnect();
  // After the restart the branches can only come from what the queue manager has kept, not from
  // anything the client remembers.
  queueManager.stop();
  queueManager.start();
  ASSERT_EQ(open(), XA_OK);
  // The messages belong to branches that are still in doubt, so they must not be visible yet.
  EXPECT_EQ(depth(), 0U);

  // With room for 7 the scan takes 43 calls, the last of which returns 6. With room for 301 a
  // single call returns all 300 and is already short of full.
  for (const int atOnce : {7, branches + 1}) {
    // A multiset keeps duplicates, so a branch that is returned twice makes the comparison fail.
    std::multiset<std::string> recovered;
    std::vector<XID> found(atOnce);
    // Small segments split the reply, so XIDs have to be put together across their borders.
    queueManager.failNext(Step::xaRecover, {.segmentSize = 1000});
    for (int count = atOnce; count == atOnce;) {
      // Only the first call may start the scan. Repeating that flag would return the first XIDs
      // again and again.
      count = xa->xa_recover_entry(found.data(), atOnce, rmid, recovered.empty() ? TMSTARTRSCAN : TMNOFLAGS);
      for (int i = 0; i < count; ++i) recovered.insert(bytesOf(found[i]));
    }
    EXPECT_TRUE(recovered == prepared) << recovered.size();
    EXPECT_EQ(xa->xa_recover_entry(nullptr, 0, rmid, TMENDRSCAN), 0);
    EXPECT_EQ(xa->xa_recover_entry(found.data(), 1, rmid, TMNOFLAGS), XAER_INVAL) << "no scan is open";
  }
}

TEST_F(Branches, ThatAreRecoveredStandInTheTrace) {
  const auto traceOfRecovery = [&](int found) {
    std::string trace;
    kx::setTraceSink([&](std::string_view line) { (trace += line) += '\n'; });
    EXPECT_EQ(inDoubt(), found);
    // The sink refers to the local string and must be removed before that goes out of scope.
    kx::setTraceSink({});
    // If the entry is missing, the start is limited to the length of the text. That gives an empty
    // string, where substr would otherwise throw.
    return trace.substr(std::min(trace.find("xa_recover >>"), trace.size()));
  };
  work();
  ASSERT_EQ(prepare(), XA_OK);
  const std::string trace = traceOfRecovery(1);
  // A row of the dump shows 16 bytes: the three 4-byte numbers of the XID as dots, then the first
  // four letters of its name. If "Xids:" is missing, the search starts beyond the end and fails as
  // it should.
  EXPECT_NE(trace.find("|............firs|", trace.find("Xids:")), std::string::npos) << trace;
  EXPECT_EQ(trace.find("None"), std::string::npos);
  ASSERT_EQ(commit(), XA_OK);
  EXPECT_NE(traceOfRecovery(0).find("None"), std::string::npos);
}

TEST_F(Branches, NoAnswerToARecoveryPassesForMoreThanThereIsRoomFor) {
  std::vector<XID> room(2);
  const auto recover = [&] { return xa->xa_recover_entry(room.data(), 2, rmid, TMSTARTRSCAN); };
  // Even 1, which would fit, is no valid answer in this place, so each of these values must end as
  // an error.
  for (const int value : {1, 100, 5000}) {
    queueManager.failNext(Step::xaRecover, answering(value));
    EXPECT_EQ(recover(), XAER_RMERR);
  }
  queueManager.failNext(Step::xaRecover, answering(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(recover(), XAER_RMFAIL);
  // The reply announces 50 branches, but the caller has room for two, so no more than that may be
  // reported.
  queueManager.failNext(Step::xaRecover, {.numbers = {{standin::Field::branchCount, 50}}});
  EXPECT_EQ(recover(), 2);
}

// The queue manager refuses each call. No damage to the rest of its reply may make a success of that.
TEST_F(Branches, SurviveDamagedRepliesWithoutFalseSuccess) {
  work();
  ASSERT_EQ(prepare(), XA_OK);
  application.disconnect();
  // With this XID each honest answer to a commit is XAER_NOTA, so a success could only come from
  // the damage.
  xid = xidNamed("unknown");
  // The fixed seed gives the same damage in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    const bool recovers = round % 3 == 0;
    standin::Fault fault;
    fault.edit = [seed = random()](standin::Bytes& reply) {
      // Lengths, addresses and "more follows" lead to a wait that only heartbeats end.
      constexpr std::size_t type = 17, flags = 18, value = 40;
      std::mt19937 damage(seed);
      for (int i = 0; i < 3; ++i) {
        const std::size_t at = type - 1 + damage() % (reply.size() - type + 1);
        // The word at offset 40 holds the refusal itself and stays intact along with type and
        // flags. Without it the test could not tell a false success from a forged one.
        if (at != type && at != flags && at / 4 != value / 4) reply[at] = static_cast<std::uint8_t>(damage());
      }
      // In one of five cases the reply gets a type from 0xB1 to 0xBA, so it may pose as the answer
      // to a different verb.
      if (damage() % 5 == 0) reply[type] = static_cast<std::uint8_t>(0xB1 + damage() % 10);
    };
    // The reply is cut to 36, 40, 44 or 48 bytes. The two shortest end before the word at offset
    // 40, so the answer itself is missing.
    if (round % 7 == 0) fault = {.shortenTo = 36 + random() % 4 * 4};
    queueManager.failNext(recovers ? Step::xaRecover : Step::xaCommit, fault);
    std::vector<XID> room(1);
    const int answer = recovers ? xa->xa_recover_entry(room.data(), 1, rmid, TMSTARTRSCAN) : commit();
    if (recovers) {
      // One branch is prepared and there is room for one, so 0 and 1 are the only counts that can
      // be accepted.
      EXPECT_TRUE(answer == XAER_RMERR || answer == 0 || answer == 1) << round << ": " << answer;
    } else {
      EXPECT_TRUE(answer == XAER_RMFAIL || answer == XAER_NOTA) << round << ": " << answer;
    }
    // A damaged reply may have cost the connection, so each round opens again before the next one.
    ASSERT_EQ(open(), XA_OK);
  }
}

}  // namespace
