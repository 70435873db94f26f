// API exits around the calls of a transaction manager.
#include <kxclient/kxi_exits.h>

#include "tests/xa/xa_fixture.h"

namespace {

// The first test compares its calls with this array element by element, so the order here must be
// the order in which it makes them.
constexpr std::int32_t xaVerbs[]{KXAXV_XA_OPEN,     KXAXV_XA_START,  KXAXV_XA_END,      KXAXV_XA_PREPARE,
                                 KXAXV_XA_RECOVER,  KXAXV_XA_COMMIT, KXAXV_XA_ROLLBACK, KXAXV_XA_FORGET,
                                 KXAXV_XA_COMPLETE, KXAXV_XA_CLOSE};

// The exits are plain functions without room for a context, so a test reaches them through this
// variable.
std::function<void(KXAXP& parameters, std::int32_t& result)> onCall;
std::string lastXid;

// Every function type ends with the number of the resource manager, flags, result, completion code and
// reason.
template <typename... Arguments>
void seeCall(KXAXP* parameters, Arguments... arguments) {
  const std::tuple all(arguments...);
  // Places are counted from the end because the leading arguments differ in number. With six
  // arguments the resource manager is at index 1 and the result at index 3.
  EXPECT_EQ(*std::get<sizeof...(Arguments) - 5>(all), rmid);
  // The branch functions take an XID. The check must happen at compile time, as the lookup by type
  // would not compile for an argument list without one.
  if constexpr (std::is_same_v<void (*)(KXAXP*, Arguments...), KXXaBranchExit>) {
    const XID32* xid = *std::get<XID32**>(all);
    lastXid.assign(xid->data, static_cast<std::size_t>(xid->gtrid_length));
  }
  if (onCall) onCall(*parameters, *std::get<sizeof...(Arguments) - 3>(all));
}

KXEntryPoint functionFor(std::int32_t verb) {
  // The type on the left picks the arguments for which seeCall is instantiated. A direct cast to
  // KXEntryPoint would leave them open.
  const KXXaOpenExit forOpen = seeCall;
  const KXXaRecoverExit forRecover = seeCall;
  const KXXaCompleteExit forComplete = seeCall;
  const KXXaBranchExit forBranch = seeCall;
  if (verb == KXAXV_XA_OPEN || verb == KXAXV_XA_CLOSE) return reinterpret_cast<KXEntryPoint>(forOpen);
  if (verb == KXAXV_XA_RECOVER) return reinterpret_cast<KXEntryPoint>(forRecover);
  return verb == KXAXV_XA_COMPLETE ? reinterpret_cast<KXEntryPoint>(forComplete)
                                   : reinterpret_cast<KXEntryPoint>(forBranch);
}

void registerForAll(KXAXP* parameters, KXAXC*, std::int32_t* compCode, std::int32_t* reason) {
  // Registration belongs to the start phase, so the other phases pass without effect. Ten verbs in
  // two phases make 20 registrations.
  if (parameters->Phase != KXAXPH_START) return;
  for (const std::int32_t verb : xaVerbs)
    for (const std::int32_t phase : {KXAXPH_BEFORE, KXAXPH_AFTER})
      KXXEP(parameters->ConfigHandle, phase, verb, functionFor(verb), compCode, reason);
}

class XaExits : public XaTest {
 protected:
  XaExits() {
    char address[20];
    // The function's address travels as hexadecimal text in the exit's data, which works only
    // because the module is loaded into this same process. Sixteen digits and the final zero fit
    // in the 20 characters.
    std::snprintf(address, sizeof address, "%llx", reinterpret_cast<unsigned long long>(registerForAll));
    directory.write("client.ini",
                    std::string("ApiExitLocal:\nName=Test\nSequence=1\nFunction=delegatingExit\n") +
                        "Module=" KX_BUILD_DIRECTORY "/delegating_exit.so\nData=" + address + "\n");
  }
  // The callback may refer to locals of the test that has just ended, so it is cleared before the
  // base class takes down the rest.
  ~XaExits() override { onCall = {}; }

  static void answer(std::int32_t phase, std::int32_t verb, std::int32_t response, std::int32_t value) {
    // The values are captured by copy, since the callback outlives this call. It replaces the
    // previous one, so only one answer is in force at a time.
    onCall = [=](KXAXP& parameters, std::int32_t& result) {
      if (parameters.Phase != phase || parameters.Verb != verb) return;
      parameters.Response = response;
      result = value;
    };
  }
};

TEST_F(XaExits, SeeEachOfTheTenVerbsBeforeAndAfter) {
  std::vector<std::int32_t> before, after, results;
  onCall = [&](KXAXP& parameters, std::int32_t& result) {
    (parameters.Phase == KXAXPH_BEFORE ? before : after).push_back(parameters.Verb);
    if (parameters.Phase == KXAXPH_AFTER) results.push_back(result);
  };
  ASSERT_EQ(open(), XA_OK);
  ASSERT_EQ(connect(&application), done);
  work();
  int handle = 0, value = 0;
  prepare();
  inDoubt();
  commit();
  rollBack();
  xa->xa_forget_entry(&xid, rmid, TMNOFLAGS);
  xa->xa_complete_entry(&handle, &value, rmid, TMNOFLAGS);
  application.disconnect();
  close();
  EXPECT_TRUE(std::ranges::equal(before, xaVerbs));
  EXPECT_EQ(after, before);
  // The recovery gives 1 for the single branch in doubt. After the commit that branch is gone, so
  // rollback and forget no longer know it.
  EXPECT_EQ(results, (std::vector{0, 0, 0, 0, 1, 0, XAER_NOTA, XAER_NOTA, 0, 0}));
  EXPECT_EQ(lastXid, "first");
}

TEST_F(XaExits, ThatSuppressAnswerForTheCallAndThoseThatFailNeverGiveSuccess) {
  answer(KXAXPH_BEFORE, KXAXV_XA_OPEN, KXAXR_SUPPRESS_CALL, XA_OK);
  EXPECT_EQ(open(), XA_OK);
  // A suppressed open reports success, but no connection was made.
  EXPECT_EQ(kx::xihQueryThreadEntry2()->connectionChain, nullptr);
  answer(KXAXPH_BEFORE, KXAXV_XA_OPEN, KXAXR_FAILED, XA_OK);
  EXPECT_EQ(open(), XAER_RMERR);
  onCall = {};
  ASSERT_EQ(open(), XA_OK);

  answer(KXAXPH_BEFORE, KXAXV_XA_PREPARE, KXAXR_FAILED, XA_OK);
  EXPECT_EQ(prepare(), XAER_RMERR);
  answer(KXAXPH_BEFORE, KXAXV_XA_PREPARE, KXAXR_SUPPRESS_CALL, XA_OK);
  EXPECT_EQ(prepare(), XA_OK);
  // A result other than XA_OK set beforehand stands as the answer even with KXAXR_CONTINUE, and
  // the call is not sent, as the request counts below show.
  answer(KXAXPH_BEFORE, KXAXV_XA_PREPARE, KXAXR_CONTINUE, XA_RDONLY);
  EXPECT_EQ(prepare(), XA_RDONLY);
  answer(KXAXPH_BEFORE, KXAXV_XA_COMMIT, KXAXR_FAILED, XA_OK);
  // For a commit, XAER_RMERR would tell the transaction manager that the work was rolled back.
  // XAER_RMFAIL leaves the outcome open, so that it comes back to the branch later.
  EXPECT_EQ(commit(), XAER_RMFAIL);
  answer(KXAXPH_BEFORE, KXAXV_XA_ROLLBACK, KXAXR_FAILED, XA_OK);
  EXPECT_EQ(rollBack(), XAER_RMFAIL);
  for (const Step step : {Step::xaPrepare, Step::xaCommit, Step::xaRollback})
    EXPECT_EQ(queueManager.requests(step), 0);

  // An exit may change the result after the call, but a count of 5000 would make the caller read
  // far beyond the XIDs it has received.
  answer(KXAXPH_AFTER, KXAXV_XA_RECOVER, KXAXR_CONTINUE, 5000);
  EXPECT_EQ(inDoubt(), 10);
  EXPECT_EQ(close(), XA_OK);
}

}  // namespace
