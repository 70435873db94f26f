// The four switches, and how a branch begins under each kind of registration.
#include <dlfcn.h>

#include <thread>

#include "tests/xa/narrow_registration.h"
#include "tests/xa/xa_fixture.h"

namespace {

using manager::Outcome;

constexpr const char* narrowLibrary = KX_BUILD_DIRECTORY "/narrow_registration.so";

class Switches : public XaTest {
 protected:
  // One message more, and the one before it gone.
  void putAndGet() {
    queueManager.put("Q", {"before"});
    KXHOBJ queue = KXHOBJ_NONE;
    std::string got(10, '\0');
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
    EXPECT_EQ(application.put(queue, "after", KXPMO_SYNCPOINT), done);
    EXPECT_EQ(application.get(queue, &got, KXGMO_SYNCPOINT), done);
  }
  // back() must not be called on an empty queue, hence the look at the depth first.
  std::string lastMessage() const { return depth() > 0 ? queueManager.messages("Q").back().data : ""; }

  int openNarrowly(bool dynamic) {
    std::string info = std::string(staticInfo) + ",axlib=" + narrowLibrary;
    const int answer = kxXaSwitch32(dynamic)->xa_open_entry(info.data(), rmid, TMNOFLAGS);
    // RTLD_NOLOAD yields a handle only for a library that is already loaded, so this tells whether
    // the open loaded it, which only dynamic registration does.
    void* library = dlopen(narrowLibrary, RTLD_NOW | RTLD_NOLOAD);
    EXPECT_EQ(library != nullptr, dynamic);
    if (library == nullptr) return answer;
    narrow = static_cast<NarrowRegistration*>(dlsym(library, "narrowRegistration"));
    // Gives back just the reference taken above. The library stays loaded through the reference of
    // the open, and narrow stays valid as long as that lasts.
    dlclose(library);
    return answer;
  }
  static bool isNarrowLibraryLoaded() {
    void* library = dlopen(narrowLibrary, RTLD_NOW | RTLD_NOLOAD);
    // A successful dlopen() adds a reference even with RTLD_NOLOAD. Without the dlclose() the
    // question itself would keep the library loaded.
    return library != nullptr && dlclose(library) == 0;
  }

  NarrowRegistration* narrow = nullptr;
};

TEST_F(Switches, OfEightBytesServeAnApplicationThatComesAndGoesInAnyOrder) {
  for (int choice = 0; choice < 8; ++choice) {
    // Each bit of choice is one decision. Choice 5, binary 101, is dynamic registration with an
    // application that connects after the open and disconnects before the commit.
    const bool dynamic = choice & 1, connectsFirst = choice & 2, disconnectsFirst = choice & 4;
    SCOPED_TRACE(choice);
    manager::TransactionManager transactions;
    ASSERT_EQ(connectsFirst ? connect(&application) : done, done);
    ASSERT_EQ(transactions.open(kxXaSwitch(dynamic), dynamicInfo), XA_OK);
    ASSERT_EQ(connectsFirst ? done : connect(&application), done);
    EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
    // The put outside any transaction made the library register, and as it got no branch it had to
    // take that back. Static registration never asks.
    EXPECT_EQ(transactions.unregistered, dynamic ? 1 : 0);

    ASSERT_EQ(transactions.begin(), XA_OK);
    putAndGet();
    // Inside a branch only the transaction manager may decide, so the application's own commit is
    // refused.
    EXPECT_EQ(application.commit(), failed(KXRC_NOT_ALLOWED_HERE));
    EXPECT_EQ(disconnectsFirst ? application.disconnect() : done, done);
    // After an early disconnect, too, the work waits for the transaction manager: the message
    // becomes visible with the commit, not with the disconnect.
    EXPECT_NE(lastMessage(), "after");
    EXPECT_EQ(transactions.commit(), Outcome::committed);
    EXPECT_EQ(lastMessage(), "after");
    EXPECT_EQ(depth(), choice + 1U);
    if (!disconnectsFirst) {
      EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
    }

    EXPECT_EQ(transactions.close(), XA_OK);
    if (!disconnectsFirst) {  // the connection is the application's own again
      EXPECT_EQ(put(), done);
      // Backing out keeps this put out of the depth that the next round compares with choice + 1.
      EXPECT_EQ(application.backOut(), done);
      EXPECT_EQ(application.disconnect(), done);
    }
    EXPECT_TRUE(isLeftAlone());
    // One connection a round: the switch and the application share it, whichever of them comes
    // first.
    EXPECT_EQ(queueManager.counters().connects, choice + 1);
    EXPECT_EQ(queueManager.counters().lost, 0);
  }
}

TEST_F(Switches, OfFourBytesDoTheSameAndKeepTheirResourceManager) {
  char nothing[] = "";
  for (const bool dynamic : {false, true}) {
    const xa_switch32_t* entries = kxXaSwitch32(dynamic);
    XID32 branch = xidNamed<XID32>("first");
    ASSERT_EQ(openNarrowly(dynamic), XA_OK);
    ASSERT_EQ(connect(&application), done);
    // This is what ax_reg() hands out: format 7, then five bytes "first" and one byte "b" as the
    // two parts of the name. It has to name the same branch as the one ended below.
    if (dynamic) narrow->xid = {7, 5, 1, "firstb"};
    // With dynamic registration nobody calls xa_start. The first verb in putAndGet() starts the
    // branch through ax_reg().
    ASSERT_EQ(dynamic ? XA_OK : entries->xa_start_entry(&branch, rmid, TMNOFLAGS), XA_OK);
    putAndGet();
    EXPECT_EQ(application.disconnect(), done);
    EXPECT_EQ(entries->xa_end_entry(&branch, rmid, TMSUCCESS), XA_OK);
    EXPECT_EQ(entries->xa_prepare_entry(&branch, rmid, TMNOFLAGS), XA_OK);
    EXPECT_NE(lastMessage(), "after");
    XID32 found{};
    EXPECT_EQ(entries->xa_recover_entry(&found, 1, rmid, TMSTARTRSCAN), 1);
    // Commits with the name that the recovery returned, which shows that it comes back whole in
    // the narrow layout.
    EXPECT_EQ(entries->xa_commit_entry(&found, rmid, TMNOFLAGS), XA_OK);
    EXPECT_EQ(lastMessage(), "after");
    EXPECT_EQ(entries->xa_close_entry(nothing, rmid, TMNOFLAGS), XA_OK);
    EXPECT_FALSE(isNarrowLibraryLoaded());
  }
  // The resource manager is closed by now, yet open() is refused and makes no connection: the
  // count stays at 2, one for each turn of the loop.
  EXPECT_EQ(open(), XAER_PROTO);
  EXPECT_EQ(queueManager.counters().connects, 2);
}

TEST_F(Switches, TheRelayStartsWhatTheTransactionManagerAnswers) {
  ASSERT_EQ(openNarrowly(true), XA_OK);
  ASSERT_EQ(connect(&application), done);
  XID32 branch = xidNamed<XID32>("first");
  const auto ended = [&](long flags) {
    return kxXaSwitch32(1)->xa_end_entry(&branch, rmid, static_cast<std::int32_t>(flags));
  };
  const Answer refused = failed(KXRC_SYNCPOINT_REFUSED);
  *narrow = {{-1, 0, 0, ""}, TM_OK, 0};
  // Format -1 marks the null XID: the registration succeeded, but the thread is in no transaction.
  EXPECT_EQ(put(), refused);
  *narrow = {{7, 5, 1, "firstb"}, -1, narrow->unregistered};
  EXPECT_EQ(put(), refused);
  // Neither a null XID nor a negative answer may lead to a start at the queue manager.
  EXPECT_EQ(queueManager.requests(Step::xaStart), 0);
  narrow->answer = TM_JOIN;  // there is nothing to join
  EXPECT_EQ(put(), refused);
  EXPECT_EQ(narrow->unregistered, 1);

  // The order matters: the first turn leaves the branch suspended, the second resumes it and ends
  // it, and the third joins what has been ended.
  for (const auto& [answer, flags] :
       {std::pair(TM_OK, TMSUSPEND), std::pair(TM_RESUME, TMSUCCESS), std::pair(TM_JOIN, TMSUCCESS)}) {
    narrow->answer = answer;
    EXPECT_EQ(put(), done);
    // The second put finds the branch already started and asks for no further start.
    EXPECT_EQ(put(), done);
    EXPECT_EQ(ended(flags), XA_OK);
  }
  // The refused join and one start for each of the three turns.
  EXPECT_EQ(queueManager.requests(Step::xaStart), 4);
  EXPECT_EQ(kxXaSwitch32(1)->xa_commit_entry(&branch, rmid, TMONEPHASE), XA_OK);
  EXPECT_EQ(depth(), 6U);

  // A connect verb makes an ordinary connection of a broken one.
  queueManager.failNext(Step::putOne, {.close = Close::beforeProcessing});
  EXPECT_EQ(application.put1("Q", "lost"), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(connect(&application), done);
  // The connect after the break also let go of the library, without any xa_close.
  EXPECT_FALSE(isNarrowLibraryLoaded());
  EXPECT_EQ(application.disconnect(), done);
}

TEST_F(Switches, DynamicRegistrationSendsNothingWithoutWorkAndResumesWhatWasSuspended) {
  manager::TransactionManager transactions;
  ASSERT_EQ(transactions.open(kxXaSwitch(1), dynamicInfo), XA_OK);
  ASSERT_EQ(connect(&application), done);
  transactions.begin();
  EXPECT_EQ(transactions.commit(), Outcome::committed);
  // Registration waits for the first verb that needs it, so a transaction without work costs no
  // requests at all.
  for (const Step step : {Step::xaStart, Step::xaEnd, Step::xaPrepare, Step::xaCommit})
    EXPECT_EQ(queueManager.requests(step), 0);

  transactions.begin();
  EXPECT_EQ(put(), done);
  EXPECT_EQ(transactions.suspend(), XA_OK);
  // A suspended branch is not the thread's current one, so the put has nowhere to go until
  // resume().
  EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
  transactions.resume();
  EXPECT_EQ(put(), done);
  EXPECT_EQ(transactions.commit(), Outcome::committed);
  EXPECT_EQ(depth(), 2U);

  // The line breaks under the put that the branch is started for.
  transactions.begin();
  queueManager.failNext(Step::xaStart, {.close = Close::afterProcessing});
  // The break hits the start, not the put itself, so the application learns that it has no branch
  // rather than that its connection is broken.
  EXPECT_EQ(put(), failed(KXRC_SYNCPOINT_REFUSED));
  EXPECT_EQ(transactions.unregistered, 2);
  EXPECT_EQ(transactions.close(), XAER_RMFAIL);
  application.disconnect();
}

TEST_F(Switches, ServeEightThreadsAtOnce) {
  constexpr int threads = 8, rounds = 500;
  queueManager.defineQueue("DONE");
  for (int i = 0; i < threads * rounds; ++i) queueManager.put("Q", {std::to_string(i)});
  // An open belongs to its thread, so each one has a transaction manager and an application of its
  // own.
  const auto serve = [&](bool dynamic) {
    manager::TransactionManager transactions;
    Application own(queueManager);
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(transactions.open(kxXaSwitch(dynamic), dynamicInfo), XA_OK);
    ASSERT_EQ(connect(&own), done);
    ASSERT_EQ(own.open("Q", KXOO_INPUT_SHARED, &queue), done);
    // Every tenth round is rolled back and not counted, so 500 commits take 555 rounds. A rolled
    // back message returns to Q, which therefore holds one for each commit still to come, and no
    // get finds it empty.
    for (int round = 0, committed = 0; committed < rounds; ++round) {
      std::string got(10, '\0');
      ASSERT_EQ(transactions.begin(), XA_OK);
      ASSERT_EQ(own.get(queue, &got, KXGMO_SYNCPOINT), done);
      ASSERT_EQ(own.put1("DONE", got, KXPMO_SYNCPOINT), done);
      if (round % 10 == 9) {
        ASSERT_EQ(transactions.rollBack(), XA_OK);
        continue;
      }
      ASSERT_EQ(transactions.commit(), Outcome::committed);
      ++committed;
    }
    EXPECT_EQ(own.disconnect(), done);
    EXPECT_EQ(transactions.close(), XA_OK);
  };
  {
    // The jthreads join at the end of this block, so the counting below starts only when all have
    // finished.
    std::vector<std::jthread> running;
    for (int i = 0; i < threads; ++i) running.emplace_back(serve, i % 2 == 0);
  }
  std::set<std::string> different;
  for (const standin::Message& message : queueManager.messages("DONE")) different.insert(message.data);
  // 4000 different messages mean that none was lost, and an equal total means that none was moved
  // twice.
  EXPECT_EQ(different.size(), std::size_t{threads * rounds});
  EXPECT_EQ(queueManager.messages("DONE").size(), different.size());
  EXPECT_EQ(depth(), 0U);
}

}  // namespace
