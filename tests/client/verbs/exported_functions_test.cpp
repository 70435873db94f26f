// The library as it is installed: every verb does its work through the function that is exported by name.
#include <dlfcn.h>
#include <utility>

#include "lib/kxi/exported_verbs.h"
#include "tests/client/verbs/application.h"

namespace {

// Opened at the first call and kept until the process ends. RTLD_LOCAL keeps its symbols out of
// the global scope, so the functions have to be looked up by dlsym with this handle.
void* installedLibrary() {
  static void* library = dlopen(KX_BUILD_DIRECTORY "/libkxclient.so", RTLD_NOW | RTLD_LOCAL);
  return library;
}

// Calls the exported function with room for its answer.
template <typename Function, typename... Arguments>
Answer call(const char* name, Function*, Arguments... arguments) {
  // The function pointer that is passed in serves only for its type. What is called is the
  // function of that name in the installed library.
  const auto exported = reinterpret_cast<Function*>(dlsym(installedLibrary(), name));
  if (exported == nullptr) return {};
  Answer answer;
  exported(arguments..., &answer.compCode, &answer.reason);
  return answer;
}
// Makes the name and the type from one identifier, so the arguments are checked against the
// declaration in the header while the call goes to the exported function.
#define CALL(function, ...) call(#function, function, __VA_ARGS__)

class ExportedFunctions : public VerbTest {
 protected:
  void prepare() override {
    // The connects below pass an empty name, so the library takes the address of the partner from
    // this variable.
    setenv("KXSERVER", ("ANY/TCP/" + queueManager_.address()).c_str(), 1);
    queueManager_.defineTopic("PRICES", "prices");
    ASSERT_NE(installedLibrary(), nullptr) << dlerror();
  }
};

// Goes through one connection from start to end. Later numbers rest on earlier steps: the commit
// keeps two messages, the back out drops two, and the get leaves one for the inquiry to count.
TEST_F(ExportedFunctions, DoTheWorkOfEveryVerb) {
  KXHCONN hconn = KXHCONN_NONE;
  ASSERT_EQ(CALL(reqKXCONNU, "", &hconn), done);
  ASSERT_EQ(CALL(reqKXDISC, &hconn, nullptr), done);
  KXCNO cno = KXCNO_DEFAULT;
  ASSERT_EQ(CALL(reqKXCONNXU, "", &cno, &hconn), done);

  KXHOBJ queue = KXHOBJ_NONE;
  KXOD od = queueNamed("Q");
  kx::LPOO options;
  options.Options = KXOO_INPUT_SHARED | KXOO_OUTPUT | KXOO_INQUIRE | KXOO_SET;
  ASSERT_EQ(CALL(reqKXOPEN, hconn, &od, &options, &queue), done);
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = putOptions(KXPMO_SYNCPOINT);
  // Two pieces of 2 and 1 bytes that together make the message "two".
  const void* const buffers[] = {"tw", "o"};
  const std::int32_t lengths[] = {2, 1};
  EXPECT_EQ(CALL(reqKXPUT, hconn, queue, &md, &pmo, 3, "one", nullptr), done);
  EXPECT_EQ(CALL(reqMultiBufKXPUT, hconn, queue, &md, &pmo, 2, buffers, lengths), done);
  EXPECT_EQ(CALL(reqKXCMIT, hconn), done);
  EXPECT_EQ(CALL(reqKXPUT1, hconn, &od, &md, &pmo, 4, "lost", nullptr), done);
  EXPECT_EQ(CALL(reqMultiBufKXPUT1, hconn, &od, &md, &pmo, 2, buffers, lengths), done);
  EXPECT_EQ(CALL(reqKXBACK, hconn), done);
  // Only "one" and "two", which were committed. The two single puts used the same syncpoint
  // options and went with the back out.
  EXPECT_EQ(queueManager_.messages("Q").size(), 2U);

  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
  char buffer[8];
  std::int32_t length = 0;
  ASSERT_EQ(CALL(reqKXGET, hconn, queue, &md, &gmo, 8, buffer, &length, nullptr), done);
  EXPECT_EQ(std::string_view(buffer, length), "one");
  const std::int32_t selector = KXIA_CURRENT_DEPTH;
  std::int32_t depth = 0;
  EXPECT_EQ(CALL(reqKXINQ, hconn, queue, 1, &selector, 1, &depth, 0, nullptr), done);
  EXPECT_EQ(depth, 1);
  // Without selectors there is nothing to set, so only the way through the function is tested.
  EXPECT_EQ(CALL(reqKXSET, hconn, queue, 0, nullptr, 0, nullptr, 0, nullptr), done);
  KXSTS sts = KXSTS_DEFAULT;
  EXPECT_EQ(CALL(reqKXSTAT, hconn, KXSTAT_QUEUE_MANAGER, &sts), done);

  KXSD sd = KXSD_DEFAULT;
  sd.Options = KXSO_CREATE;
  sd.ObjectString = {const_cast<char*>("prices"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
  KXHOBJ subscription = KXHOBJ_NONE;
  // The subscription delivers to the queue that is already open, so that handle is closed only
  // after the subscription.
  ASSERT_EQ(CALL(reqKXSUB, hconn, nullptr, &sd, nullptr, &queue, &subscription), done);
  EXPECT_EQ(CALL(reqKXSUBRQ, hconn, subscription, nullptr, KXSR_ACTION_PUBLICATION, nullptr), done);
  EXPECT_EQ(CALL(reqKXXCNVC, hconn, 0, KXCCSID_UTF8, 1, "a", 1200, 8, buffer, &length), done);
  EXPECT_EQ(CALL(reqKXBEGIN, hconn, nullptr), failed(KXRC_NOT_ALLOWED_HERE));
  EXPECT_EQ(CALL(reqKXCLOSE, hconn, &subscription, KXCO_NONE), done);
  EXPECT_EQ(CALL(reqKXCLOSE, hconn, &queue, KXCO_NONE), done);
  EXPECT_EQ(CALL(reqKXDISC, &hconn, nullptr), done);
}

// Every argument is a word here, as a caller without this library's headers sees them.
TEST_F(ExportedFunctions, ImplementationsTakeTheWordsOfTheirForwarders) {
  Answer answer;
  // Derives the function type from the arguments as they are passed, so each must already have the
  // type of its word. The answer is emptied on return, so that a call that writes nothing cannot
  // pass with the result of the one before.
  const auto callWith = [&](const char* name, auto... words) {
    reinterpret_cast<void (*)(decltype(words)...)>(dlsym(installedLibrary(), name))(words...);
    return std::exchange(answer, {});
  };
  const auto verb = [&](const char* name, auto... words) {
    return callWith(name, words..., &answer.compCode, &answer.reason);
  };
  // Typed as a pointer on purpose: a bare nullptr would be deduced as std::nullptr_t and give the
  // function type a different parameter.
  void* const unused = nullptr;
  KXHCONN hconn = KXHCONN_NONE;
  std::int32_t kind = -1;
  // Further words follow the answer here, so this call cannot use verb, which puts the answer
  // last.
  ASSERT_EQ(callWith("rreqKXCONN", "", &hconn, &answer.compCode, &answer.reason, 1, 0, 0, &kind), done);
  // Sets the value back to -1, so that the second connect has to write its own 0.
  EXPECT_EQ(std::exchange(kind, -1), 0);
  ASSERT_EQ(verb("rreqKXDISC", &hconn, unused), done);
  KXCNO cno = KXCNO_DEFAULT;
  ASSERT_EQ(callWith("rreqKXCONNX", "", &cno, &hconn, &answer.compCode, &answer.reason, 1, 0, 0, &kind),
            done);
  EXPECT_EQ(kind, 0);

  KXHOBJ queue = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  KXOD od = queueNamed("Q");
  kx::LPOO options{.Options = KXOO_OUTPUT};
  ASSERT_EQ(verb("rreqKXOPEN", hconn, &od, &options, &queue), done);
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = KXPMO_DEFAULT;
  EXPECT_EQ(verb("rreqKXPUT", hconn, queue, &md, &pmo, 3, "one", unused), done);
  EXPECT_EQ(verb("rreqKXPUT1", hconn, &od, &md, &pmo, 3, "two", unused), done);
  EXPECT_EQ(queueManager_.messages("Q").size(), 2U);

  KXSD sd = KXSD_DEFAULT;
  sd.Options = KXSO_CREATE;
  sd.ObjectString = {const_cast<char*>("prices"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
  ASSERT_EQ(verb("rreqKXSUB", hconn, unused, &sd, unused, &queue, &subscription), done);
  EXPECT_EQ(verb("rreqKXSUBRQ", hconn, subscription, unused, KXSR_ACTION_PUBLICATION, unused), done);
  // Without a connection the registration is refused, which is enough to show that the function
  // can be reached and gives its answer.
  EXPECT_EQ(verb("rreqKXCB", KXHCONN_NONE, KXOP_REGISTER, unused, unused, queue, unused, unused),
            failed(KXRC_CONNECTION_HANDLE_INVALID));
  EXPECT_EQ(verb("rreqKXDISC", &hconn, unused), done);
}

}  // namespace
