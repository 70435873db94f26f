/*
 * Checks how copies of the client library in one process come to share one anchor, which holds
 * their entry-point tables, their XA switches and the state of a lock. zswEnterLibrary finds or
 * makes the anchor and leaves it in anchorInUse; the tests compare that with the variable
 * zswKXIAnchor in libkxzsd.so, which the helpers reach by dlsym. Some tests plant an anchor there
 * before they enter, to see whether it is adopted or left alone. The anchor outlasts a test, so
 * tests run together in one process are skipped once one of them has entered.
 */
#include "lib/zst/installation_anchor.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <kxclient/kxi_xa.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "lib/kxi/exported_verbs.h"
#include "lib/zst/anchor_dump.h"
#include "lib/zst/anchor_lock.h"
#include "lib/zst/entry_anchor.h"
#include "platform/common/trace.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

// Opening a library that is already loaded yields the same instance, so this reaches the very
// variables that the code under test uses. The handle is never closed, which keeps the returned
// address valid.
template <typename Type>
Type* variableInSharedLibrary(const char* name) {
  void* library = dlopen(KX_BUILD_DIRECTORY "/libkxzsd.so", RTLD_NOW | RTLD_LOCAL);
  return static_cast<Type*>(dlsym(library, name));
}
// dlsym gives the address of the pointer variable, not the anchor. A reference to it lets a test
// plant an anchor as well as read one.
ZswAnchor*& sharedAnchor() {
  return *variableInSharedLibrary<ZswAnchor*>("zswKXIAnchor");
}

// A process has one anchor for good, so each test wants a process of its own.
class InstallationAnchor : public testing::Test {
 protected:
  void SetUp() override {
    if (anchorInUse != nullptr) GTEST_SKIP() << "needs a process of its own";
    dataDirectory();
    // Has to be set before the first zswEnterLibrary, which looks for the shared library there.
    setenv("ZVT_KXZSD_LOCATION", KX_BUILD_DIRECTORY, 1);
  }

  // The lambda captures nothing; the string reaches it as target, through the last member of the
  // context.
  static std::string dump() {
    std::string text;
    DumpContext context{
        0, [](void* target, std::string_view piece) { static_cast<std::string*>(target)->append(piece); },
        &text};
    zswDumpAnchor(context);
    return text;
  }
};

bool holds(const std::string& text, std::string_view wanted) {
  return text.find(wanted) != std::string::npos;
}

// As another thread would find the lock.
bool isFree() {
  // A new thread is needed because the lock counts levels for its owner: the calling thread could
  // take it again and would find it free. The false asks for the lock without waiting, and the
  // hold ends with the temporary.
  return std::async(std::launch::async, [] { return bool(AnchorHold(anchorLock, anchorInUse, false)); })
      .get();
}

TEST_F(InstallationAnchor, IsLeftWhereOtherCopiesFindIt) {
  zswEnterLibrary();
  const ZswAnchor* anchor = anchorInUse;
  ASSERT_NE(anchor, nullptr);
  EXPECT_EQ(sharedAnchor(), anchor);
  // Copies must use the mutex in the shared library, since a mutex of their own would not keep
  // them apart.
  EXPECT_EQ(anchorLock, variableInSharedLibrary<pthread_mutex_t>("zswKXILock"));
  EXPECT_EQ(std::string_view(anchor->EyeCatcher, 4), "ZSWA");
  EXPECT_EQ(anchor->SingleInstallationOnly, 0U);
  EXPECT_EQ(anchor->Installations[0].EntryPoints[clientEntryPoints], reqKXInterface);
  EXPECT_EQ(anchor->pFirstInstallation, reqKXInterface);

  const auto requests = anchor->LockRequests.load();
  zswEnterLibrary();
  EXPECT_EQ(anchor->LockRequests, requests) << "a copy that is entered needs no lock";
}

// Static, because the process goes on pointing to it after the test. Its length ends where Spare
// begins, the shortest that is accepted: ForeignAnchor takes off 8 bytes and is refused.
ZswAnchor* anchorOfAnotherCopy() {
  static ZswAnchor anchor;
  anchor.StrucLength = offsetof(ZswAnchor, Spare);
  return &anchor;
}

TEST_F(InstallationAnchor, OfAnotherCopyIsAdopted) {
  ZswAnchor* others = anchorOfAnotherCopy();
  others->DependentInstallation = 5;
  sharedAnchor() = others;
  zswEnterLibrary(true);
  EXPECT_EQ(anchorInUse, others);
  EXPECT_EQ(others->SingleInstallationOnly, 0U);
  EXPECT_EQ(others->DependentInstallation, 5) << "the first installation stays";
  // Adopting fills the table of this copy's installation but not the fields about the first one,
  // so this stays null as it was planted.
  EXPECT_EQ(others->pFirstInstallation, nullptr);
  EXPECT_EQ(others->Installations[0].EntryPoints[clientEntryPoints], reqKXInterface);
  EXPECT_TRUE(holds(dump(), "DependentInstallation:  5"));
}

// The library that applications load is a second copy beside the one that the test is linked with.
TEST_F(InstallationAnchor, HoldsTheTablesOfTwoCopies) {
  // Set before entering, so that the copy linked with the test takes place 1. The loaded copy has
  // an xihProcess of its own and takes place 0; with equal numbers both would want the same place.
  xihProcess.installationId = 1;
  zswEnterLibrary();
  void* copy = dlopen(KX_BUILD_DIRECTORY "/libkxclient.so", RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(copy, nullptr) << dlerror();
  // The address from dlsym leads into the loaded copy; calling reqBANTInit by name would run the
  // one linked with the test.
  const auto initialise = reinterpret_cast<decltype(&reqBANTInit)>(dlsym(copy, "reqBANTInit"));
  initialise(nullptr);

  const ZswAnchor* anchor = anchorInUse;
  const KXIEP* table = *static_cast<const KXIEP**>(dlsym(copy, "reqKXInterface"));
  EXPECT_NE(table, reqKXInterface);
  EXPECT_EQ(anchor->Installations[0].EntryPoints[clientEntryPoints], table);
  EXPECT_EQ(anchor->Installations[1].EntryPoints[clientEntryPoints], reqKXInterface);
  EXPECT_EQ(anchor->pFirstInstallation, reqKXInterface);
  // The copy for installation 0 entered second and does not replace the 1 left by the first.
  EXPECT_EQ(anchor->DependentInstallation, 1) << "a process depends on one installation only";
}

// What is found in the place of the anchor, and what a copy must not write to.
class ForeignAnchor : public InstallationAnchor, public testing::WithParamInterface<int> {};

// Parameters 0 to 2 spoil the eye-catcher, the version and the length. Parameter 3 plants the
// address 16, where nothing can be read, so it has to be turned down before it is followed. In
// each case the library must work with an anchor of its own and leave the planted pointer as it
// was.
TEST_P(ForeignAnchor, IsLeftAlone) {
  ZswAnchor* others = anchorOfAnotherCopy();
  if (GetParam() == 0) others->EyeCatcher[3] = '?';
  if (GetParam() == 1) others->Version = anchorVersion + 1;
  if (GetParam() == 2) others->StrucLength -= 8;
  // Taken after the damage, so that any difference later is a write by the library.
  const std::string before(reinterpret_cast<char*>(others), sizeof *others);
  sharedAnchor() = GetParam() == 3 ? reinterpret_cast<ZswAnchor*>(16) : others;
  const ZswAnchor* found = sharedAnchor();
  zswEnterLibrary();
  ASSERT_NE(anchorInUse, nullptr);
  EXPECT_NE(anchorInUse, found);
  EXPECT_EQ(sharedAnchor(), found);
  EXPECT_EQ(before, std::string(reinterpret_cast<char*>(others), sizeof *others));
  EXPECT_EQ(anchorInUse.load()->pFirstInstallation, reqKXInterface);
}
// The range has to match the parameters that the test tells apart.
INSTANTIATE_TEST_SUITE_P(Damages, ForeignAnchor, testing::Range(0, 4));

struct Setting {
  std::string name, value;
};
const Setting againstSharing[] = {{"ZVT_NO_KXZSD", ""},
                                  {"ZVT_KXZSD_LOCATION", "/nonexistent"},
                                  {"ZVT_KXZSD_LOCATION", std::string(300, 'x')}};

class PrivateAnchor : public InstallationAnchor, public testing::WithParamInterface<int> {};

TEST_P(PrivateAnchor, ServesWithoutTheSharedLibrary) {
  // The setting replaces the location from SetUp where the names are equal, and stands beside it
  // otherwise.
  const auto& [name, value] = againstSharing[GetParam()];
  setenv(name.c_str(), value.c_str(), 1);
  zswEnterLibrary(true);
  ASSERT_NE(anchorInUse, nullptr);
  // sharedAnchor opens the library by its build path, whatever the settings say, and so can show
  // that nothing was left in it.
  EXPECT_EQ(sharedAnchor(), nullptr);
  EXPECT_EQ(anchorInUse.load()->SingleInstallationOnly, 1U);
  EXPECT_EQ(anchorInUse.load()->Flags, anchorSingleInstallation);
}
// The parameter is an index into againstSharing, so the range must grow with that array.
INSTANTIATE_TEST_SUITE_P(Settings, PrivateAnchor, testing::Range(0, 3));

// ---- The lock ----

TEST_F(InstallationAnchor, LockCountsAndBelongsToItsThread) {
  zswEnterLibrary();
  // The owner's count goes 1, 2, then stays at 2 when another thread unlocks, then 1 and 0. The
  // last unlock finds nothing taken and must not push the count below zero, or the lock would not
  // be free afterwards.
  ASSERT_TRUE(zswLock(anchorLock, anchorInUse, true));
  ASSERT_TRUE(zswLock(anchorLock, anchorInUse, false));
  EXPECT_FALSE(isFree());
  std::thread([] { zswUnlock(anchorLock, anchorInUse); }).join();
  zswUnlock(anchorLock, anchorInUse);
  EXPECT_FALSE(isFree()) << "the outer level is still taken";
  zswUnlock(anchorLock, anchorInUse);
  EXPECT_TRUE(isFree());
  zswUnlock(anchorLock, anchorInUse);
  EXPECT_TRUE(isFree());
}

TEST_F(InstallationAnchor, DumpWaitsForNobody) {
  zswEnterLibrary();
  int code = XA_OK;
  zswGetXASwitch(7, false, true, &code);
  EXPECT_TRUE(holds(dump(), "rmid:                 7"));

  const AnchorHold hold(anchorLock, anchorInUse);
  EXPECT_TRUE(holds(dump(), "zswXA_INFO")) << "the holder of the lock sees all";
  // Runs on a thread that does not own the lock. If the dump waited for it, get would never
  // return, as hold lasts to the end of the test. Instead the dump leaves out the XA records and
  // still prints the installations.
  const std::string others = std::async(std::launch::async, dump).get();
  EXPECT_TRUE(holds(others, "zswINSTALL 0"));
  EXPECT_TRUE(holds(others, "AllowOptimizedConnect:  TRUE"));
  EXPECT_FALSE(holds(others, "zswXA_INFO"));
}

// After a fork the child has only the thread that called it, while its copy of the lock is still
// held by a thread that does not exist there. An entry that waited for the lock would hang the
// child, and the parent in waitpid with it.
TEST_F(InstallationAnchor, ForkedChildDoesNotTouchIt) {
  zswEnterLibrary();
  std::promise<void> locked, done;
  std::thread holder([&] {
    const AnchorHold hold(anchorLock, anchorInUse);
    locked.set_value();
    done.get_future().wait();
  });
  // Makes sure the lock is taken before the fork; done is set only after the child has ended.
  locked.get_future().wait();
  const pid_t child = fork();
  if (child == 0) {
    // Changes the child's own memory, not the parent's. Without it the copy would count as entered
    // and return without coming near the lock.
    anchorInUse.load()->Installations[0].EntryPoints[clientEntryPoints] = nullptr;  // would be entered anew
    zswEnterLibrary();
    // Skips the exit handlers and the rest of the test run, which belong to the parent.
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  done.set_value();
  holder.join();
}

// The entering is done on threads of their own because the registration goes when the last thread
// that entered ends. Had the test's thread entered too, it would still be there and the first
// xcsUnregComp would find the record.
TEST_F(InstallationAnchor, LeavesFailureRecordsWithTheLastThread) {
  constexpr int dumpIndex = 3;
  std::thread([] { zswEnterLibrary(); }).join();
  EXPECT_EQ(xcsUnregComp(componentEntry, dumpIndex), rcNoSuchValue);
  std::thread([] {
    zswEnterLibrary();
    EXPECT_EQ(xcsUnregComp(componentEntry, dumpIndex), rcOk) << "entered again with the next one";
  }).join();
}

// ---- Switches for transaction managers ----

TEST_F(InstallationAnchor, BindsASwitchToAResourceManagerForGood) {
  int code = XA_OK;
  EXPECT_EQ(zswGetXASwitch(1, false, true, &code), nullptr);
  EXPECT_EQ(code, XA_OK) << "no anchor, nothing to bind";

  zswEnterLibrary();
  // The entry-point table leads to the copy's switches through Reserved2.
  const auto& switches = *static_cast<const EntryAnchor*>(reqKXInterface->Reserved2);
  const auto* first = zswGetXASwitch(1, false, true, &code);
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(first->pEntryPoints, switches.StaticSwitch);
  EXPECT_EQ(zswGetXASwitch(2, true, true, &code)->pEntryPoints, switches.DynamicSwitch);
  EXPECT_EQ(zswGetXASwitch(3, false, false, &code)->pEntryPoints, switches.StaticSwitch32);
  EXPECT_EQ(zswGetXASwitch(4, true, false, &code)->pEntryPoints, switches.DynamicSwitch32);
  EXPECT_EQ(zswGetXASwitch(1, true, true, &code), first);
  EXPECT_EQ(code, XA_OK);

  EXPECT_EQ(zswGetXASwitch(1, false, false, &code), nullptr);
  EXPECT_EQ(code, XAER_PROTO);
  // Reset so that the XAER_PROTO below must come from the next call, which fails because the
  // installation has no table.
  code = XA_OK;
  anchorInUse.load()->Installations[0].EntryPoints[clientEntryPoints] = nullptr;
  EXPECT_EQ(zswGetXASwitch(1, false, true, &code), nullptr);
  EXPECT_EQ(code, XAER_PROTO);
}

TEST_F(InstallationAnchor, ThreadsThatEnterAtOnceAgree) {
  constexpr int threads = 8, resourceManagers = 50;
  // All threads are started before any result is fetched; fetching within the loop would make them
  // run one after another.
  std::vector<std::future<std::vector<const zswXA_INFO*>>> found;
  for (int i = 0; i < threads; ++i)
    found.push_back(std::async(std::launch::async, [] {
      zswEnterLibrary();
      std::vector<const zswXA_INFO*> records;
      int code = XA_OK;
      for (int rmid = 0; rmid < resourceManagers; ++rmid)
        records.push_back(zswGetXASwitch(rmid, false, true, &code));
      return records;
    }));
  std::set<std::vector<const zswXA_INFO*>> different;
  for (auto& records : found) different.insert(records.get());
  // One distinct list means that every thread got the same record for each number. The next check
  // shows that the 50 records in it differ from one another.
  EXPECT_EQ(different.size(), 1U);
  EXPECT_EQ(different.begin()->size(), std::set(different.begin()->begin(), different.begin()->end()).size());
  EXPECT_EQ(sharedAnchor(), anchorInUse);
  EXPECT_TRUE(isFree());
}

// ---- Entry-point tables ----

TEST_F(InstallationAnchor, ServerTablesFillBothTheirPlacesOnce) {
  zswEnterLibrary();
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const KXIEP first{}, second{};
  // The first call fills both server places, whichever of the two it names. The second finds them
  // taken and changes neither, and the client table is left as it was.
  zswSaveInstallation(otherServerEntryPoints, &first, &compCode, &reason);
  zswSaveInstallation(serverEntryPoints, &second, &compCode, &reason);
  const auto& tables = anchorInUse.load()->Installations[0].EntryPoints;
  EXPECT_EQ(tables[serverEntryPoints], &first);
  EXPECT_EQ(tables[otherServerEntryPoints], &first);
  EXPECT_EQ(tables[clientEntryPoints], reqKXInterface);
}

}  // namespace
}  // namespace kx
