// A queue manager whose channel stands in a table, and a thread that is both transaction manager and
// application.
#pragma once

#include "tests/transactionmanager/transaction_manager.h"
//
#include <kxclient/kxi_xa.h>

#include <string>

#include "lib/client/channels/channel_table.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "tests/client/channels/table_fixture.h"
#include "tests/client/verbs/application.h"

using standin::Close;
using standin::Step;

// Passed by close and by the branch calls below. Only open takes another number, so a test that
// opens under one has to close that one itself, through xa.
constexpr int rmid = 1;
constexpr const char* staticInfo = "qmname=STANDIN";
constexpr const char* dynamicInfo = "qmname=STANDIN,axlib=" KX_BUILD_DIRECTORY "/libtransactionmanager";

// Global name and branch lie end to end in data, with no terminator between them: "first" and "b"
// give the lengths 5 and 1 and the bytes "firstb". The lengths come from the whole names while the
// copy stops at 64 characters, so neither name may be longer than that.
template <typename Xid = XID>
Xid xidNamed(std::string_view global, std::string_view branch = "b") {
  Xid xid{7, static_cast<int>(global.size()), static_cast<int>(branch.size()), {}};
  branch.copy(xid.data + global.copy(xid.data, 64), 64);
  return xid;
}

// Sets the result alone, so the other members of Fault keep their defaults.
inline standin::Fault answering(int value) {
  return {.result = standin::Result{value, 0}};
}

// TemporaryFilesInMemory is a base and not a member so that it is in place before directory is
// constructed and goes after it is destroyed.
class XaTest : public testing::Test, TemporaryFilesInMemory {
 protected:
  explicit XaTest(standin::Options options = {}) : queueManager(std::move(options)) {
    setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
    setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
    queueManager.defineQueue("Q");
    channel.Cd.ChannelType = KXCHT_CLIENT_CONNECTION;
    channel.Cd.TransportType = KXTRANSPORT_TCP;
    kx::setField(channel.Cd.ChannelName, "TRANSACTIONS");
    kx::setField(channel.Cd.QMgrName, "STANDIN");
    kx::setField(channel.Cd.ConnectionName, queueManager.address());
    writeTable();
  }
  // Nothing stays open.
  void TearDown() override {
    EXPECT_TRUE(isLeftAlone());
    EXPECT_EQ(queueManager.problems(), "");
  }

  // Removes the old file first, so that a test can change channel, write again and find only the
  // new definition. A missing file is no error to remove. A failed ASSERT leaves this method
  // alone, and the constructor goes on.
  void writeTable() {
    std::filesystem::remove(directory.file("ZVTCLCHL.TAB"));
    kx::Work work;
    kx::ChannelTable* table = nullptr;
    ASSERT_EQ(rcdOpenChannelTable(&work, kx::TableUse::update, "*", &table), 0);
    // An EXPECT, so that the table is closed even if the write fails.
    EXPECT_EQ(rcdWriteChannelDef(&work, table, channel), 0);
    rcdCloseChannelTable(&work, table);
  }
  bool isLeftAlone() const {
    return queueManager.waitUntil(
        [](const standin::Counters& now) { return now.sockets == 0 && now.handles == 0; });
  }

  static Answer connect(Application* application, const char* name = "STANDIN") {
    KXCONN(name, &application->hconn, &application->answer.compCode, &application->answer.reason);
    return application->answer;
  }
  Answer put(std::string_view data = "data") { return application.put1("Q", data, KXPMO_SYNCPOINT); }
  std::size_t depth() const { return queueManager.messages("Q").size(); }
  std::string errorLog() const { return directory.read("errors/error.log"); }

  // The XA entry takes a pointer to characters that are not const, hence info by value: data()
  // then points into a copy that may be written to.
  int open(std::string info = staticInfo, int number = rmid) const {
    return xa->xa_open_entry(info.data(), number, TMNOFLAGS);
  }
  int close(std::string info = "") const { return xa->xa_close_entry(info.data(), rmid, TMNOFLAGS); }
  // This and the calls below name the branch in xid, so a test moves on to another branch by
  // assigning xid.
  int start(long flags = TMNOFLAGS) { return xa->xa_start_entry(&xid, rmid, flags); }
  int end(long flags = TMSUCCESS) { return xa->xa_end_entry(&xid, rmid, flags); }
  int prepare() { return xa->xa_prepare_entry(&xid, rmid, TMNOFLAGS); }
  int commit(long flags = TMNOFLAGS) { return xa->xa_commit_entry(&xid, rmid, flags); }
  int rollBack() { return xa->xa_rollback_entry(&xid, rmid, TMNOFLAGS); }
  // Both flags together start and end the scan in one call. The result is the number of branches
  // found, at most 10, or a negative XA code.
  int inDoubt() const {
    XID found[10];
    return xa->xa_recover_entry(found, 10, rmid, TMSTARTRSCAN | TMENDRSCAN);
  }
  // A branch that has put one message and ended.
  void work() {
    ASSERT_EQ(start(), XA_OK);
    ASSERT_EQ(put(), done);
    ASSERT_EQ(end(), XA_OK);
  }

  TemporaryDirectory directory;
  // Declared before application, which refers to it, and so destroyed after it.
  standin::QueueManager queueManager;
  kx::ChannelDefinition channel = kx::defaultChannelDefinition();
  Application application{queueManager};
  const xa_switch_t* xa = kxXaSwitch(0);
  XID xid = xidNamed("first");
};

// Open, with the application connected.
class OpenXaTest : public XaTest {
 protected:
  using XaTest::XaTest;
  void SetUp() override {
    ASSERT_EQ(open(), XA_OK);
    ASSERT_EQ(connect(&application), done);
  }
  // Both must come before the base class looks, as it expects no socket or handle to be left. The
  // result of close is not checked, so a test may have closed already.
  void TearDown() override {
    close();
    application.disconnect();
    XaTest::TearDown();
  }
};
