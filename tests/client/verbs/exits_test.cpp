// API exits and message-protection hooks around the verbs.
#include <dlfcn.h>
#include <kxclient/kxi_exits.h>
#include <pthread.h>
#include <sanitizer/asan_interface.h>

#include <cstring>
#include <functional>
#include <stdexcept>
#include <thread>

#include "tests/client/verbs/answering_hooks.h"
#include "tests/client/verbs/every_verb.h"

namespace {

using standin::Step;

// What the exit does with a put; a test replaces it.
std::function<void(KXAXP*, KXHCONN*, std::int32_t* length, void** data, std::int32_t* compCode,
                   std::int32_t* reason)>
    beforePut;
// While this is false, getConversion leaves the Response alone and the library converts.
// ConvertDataOrLeaveItToTheLibrary switches it on between two otherwise equal rounds.
bool convertsData;
int failuresAfterGet;
// The answers as putAfter found them, oldest first. They show both that the after exit ran and
// which result it was given, even for a put that never reached the queue manager.
std::vector<Answer> afterPuts;
std::vector<std::string> phases;

// A test can change the handle, the length and the data pointer through these arguments, as the
// library goes on with what they hold afterwards. The function object must not be empty, or the
// call itself would throw.
void putBefore(KXAXP* parameters, KXAXC*, KXHCONN* hconn, KXHOBJ*, KXMD**, KXPMO**, std::int32_t* length,
               void** data, std::int32_t* compCode, std::int32_t* reason) {
  beforePut(parameters, hconn, length, data, compCode, reason);
}
void putAfter(KXAXP*, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXPMO**, std::int32_t*, void**,
              std::int32_t* compCode, std::int32_t* reason) {
  afterPuts.push_back({*compCode, *reason});
}
// Plays a conversion exit that does the whole work: it overwrites the data in place and then
// suppresses the library's own conversion. Without the suppression the library would convert what
// the exit had already changed.
void getConversion(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**, std::int32_t*,
                   void** buffer, std::int32_t** dataLength, std::int32_t*, std::int32_t*) {
  if (!convertsData) return;
  // The length is that of the data before conversion and stays as it is. Six bytes of UTF-8
  // therefore become six asterisks, where the library's conversion to Latin-1 gives four bytes.
  std::memset(*buffer, '*', **dataLength);
  parameters->Response = KXAXR_SUPPRESS_CALL;
}
// Only a get that ends with no data is answered with a failure, so the gets of the other tests
// pass through unchanged.
void getAfter(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**, std::int32_t*, void**,
              std::int32_t** dataLength, std::int32_t*, std::int32_t*) {
  if (**dataLength != 0) return;
  ++failuresAfterGet;
  parameters->Response = KXAXR_FAILED;
}
void connectAfter(KXAXP*, KXAXC*, const char*, KXCNO**, KXHCONN*, std::int32_t*, std::int32_t*) {
  phases.push_back("connected");
}
void disconnectBefore(KXAXP*, KXAXC*, KXHCONN**, std::int32_t*, std::int32_t*) {
  phases.push_back("disconnects");
}

// The entry point that the delegating library calls. At the end phase it only notes the event; in
// any other phase it registers the functions above for their verbs.
void apiExit(KXAXP* parameters, KXAXC*, std::int32_t* compCode, std::int32_t* reason) {
  if (parameters->Phase == KXAXPH_END) {
    phases.push_back("end");
    return;
  }
  // The functions have different signatures, and the cast to KXEntryPoint hides them from the
  // compiler. Phase and verb must therefore fit the function by hand: a wrong pair would compile
  // and be called with the wrong arguments.
  const auto add = [&](std::int32_t phase, std::int32_t verb, auto* function) {
    KXXEP(parameters->ConfigHandle, phase, verb, reinterpret_cast<KXEntryPoint>(function), compCode, reason);
  };
  add(KXAXPH_BEFORE, KXAXV_PUT, putBefore);
  add(KXAXPH_AFTER, KXAXV_PUT, putAfter);
  add(KXAXPH_BEFORE, KXAXV_GET_DATA_CONVERSION, getConversion);
  add(KXAXPH_AFTER, KXAXV_GET, getAfter);
  add(KXAXPH_AFTER, KXAXV_CONN, connectAfter);
  add(KXAXPH_BEFORE, KXAXV_DISC, disconnectBefore);
}

// Brings the exit functions of this program into the client by way of its configuration file. A
// derived fixture overrides prepare to name another entry point, and the tests steer putBefore by
// replacing beforePut.
class ApiExits : public VerbTest {
 protected:
  // beforePut outlives each test and may still hold a lambda that captured the previous fixture or
  // that throws. It is set back here, before a put of the new test can run it.
  void prepare() override {
    configure(apiExit);
    beforePut = [](auto...) {};
  }
  // Writes the address of the function into the Data line as hexadecimal digits. The delegating
  // exit turns them back with strtoull in base 16 and calls the result, which works because the
  // library is loaded into this same process.
  void configure(KXApiExit exit) {
    // A 64-bit address has at most 16 hexadecimal digits, so with the final NUL it takes 17 of the
    // 20 bytes.
    char address[20];
    std::snprintf(address, sizeof address, "%llx", reinterpret_cast<unsigned long long>(exit));
    directory_.write("client.ini",
                     std::string("ApiExitLocal:\n  Name=Test\n  Sequence=1\n  Function=delegatingExit\n") +
                         "  Module=" KX_BUILD_DIRECTORY "/delegating_exit.so\n  Data=" + address + "\n");
  }
  // Gives an empty string both for an empty queue and for an empty last message, so a caller that
  // must tell them apart has to count the messages.
  std::string lastMessage() const {
    const auto messages = queueManager_.messages("Q");
    return messages.empty() ? "" : messages.back().data;
  }
};

// The end phase comes last, behind the exit that runs before the disconnect. The vector compares
// the order as well as the events.
TEST_F(ApiExits, AccompanyAConnectionFromItsStartToItsEnd) {
  EXPECT_EQ(application_.disconnect(), done);
  EXPECT_EQ(phases, (std::vector<std::string>{"connected", "disconnects", "end"}));
}

TEST_F(ApiExits, ChangeWhatAVerbWorksWith) {
  beforePut = [](KXAXP*, KXHCONN*, std::int32_t* length, void** data, std::int32_t* compCode,
                 std::int32_t* reason) {
    // Static, because the library reads the data after the lambda has returned. The length of 5
    // leaves out the final NUL.
    static char other[] = "other";
    *data = other;
    *length = 5;
    *compCode = KXCC_WARNING;  // which does not count
    *reason = KXRC_TRUNCATED_ACCEPTED;
  };
  EXPECT_EQ(application_.put(queue_, "mine"), done);
  EXPECT_EQ(lastMessage(), "other");
}

// Three ways to stop a put: suppress it, fail it, or spoil the connection handle. In each case the
// after exit still runs and sees the answer that the application gets.
TEST_F(ApiExits, EndAVerbWithTheirOwnAnswerAndStillRunBehindIt) {
  beforePut = [](KXAXP* parameters, KXHCONN*, std::int32_t*, void**, std::int32_t*, std::int32_t* reason) {
    parameters->Response = KXAXR_SUPPRESS_CALL;
    *reason = KXRC_NONE;
  };
  EXPECT_EQ(application_.put(queue_, "x"), done);
  beforePut = [](KXAXP* parameters, KXHCONN*, std::int32_t*, void**, std::int32_t*, std::int32_t* reason) {
    // The exit sets no completion code here. That the application sees a failure follows from the
    // Response, and only the reason is the exit's own.
    parameters->Response = KXAXR_FAILED;
    *reason = KXRC_GET_INHIBITED;
  };
  EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_GET_INHIBITED));
  // Changes the handle that the library goes on with, so the put is refused for a connection that
  // it does not know, although the application passed a valid one.
  beforePut = [](KXAXP*, KXHCONN* hconn, auto...) { *hconn += 2; };
  EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_CONNECTION_HANDLE_INVALID));
  // None of the three puts may have reached the queue manager, not even the suppressed one that
  // was reported as done.
  EXPECT_EQ(queueManager_.requests(Step::put), 0);
  EXPECT_EQ(afterPuts,
            (std::vector{done, failed(KXRC_GET_INHIBITED), failed(KXRC_CONNECTION_HANDLE_INVALID)}));
}

// With such an exit the client does the conversion, and the queue manager is not asked for it.
TEST_F(ApiExits, ConvertDataOrLeaveItToTheLibrary) {
  // Puts a UTF-8 string and gets it back with conversion. Both rounds use the same steps, so only
  // convertsData can make their results differ.
  const auto converted = [&] {
    Answer answer;
    KXMD md = KXMD_DEFAULT;
    md.CodedCharSetId = KXCCSID_UTF8;
    std::memcpy(md.Format, KXFMT_STRING, sizeof md.Format);
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
    // Six bytes for four characters: one each for g and r, and two each for the two letters behind
    // them.
    KXPUT(application_.hconn, queue_, &md, &pmo, 6, "gr\xC3\xBC\xC3\x9F", &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);

    constexpr std::int32_t latin1 = 819;
    md.CodedCharSetId = latin1;
    KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT | KXGMO_CONVERT);
    char buffer[10];
    std::int32_t length;
    KXGET(application_.hconn, queue_, &md, &gmo, sizeof buffer, buffer, &length, &answer.compCode,
          &answer.reason);
    EXPECT_EQ(answer, done);
    // The application's options must come back as they went in, even where the library leaves the
    // conversion out of its request to the queue manager.
    EXPECT_EQ(gmo.Options, KXGMO_NO_SYNCPOINT | KXGMO_CONVERT);
    // Built from the length, not from a terminator, because the get puts no NUL behind the data.
    return std::string(buffer, length);
  };
  EXPECT_EQ(converted(), "gr\xFC\xDF");
  convertsData = true;
  EXPECT_EQ(converted(), "******");
}

// The message is the application's by then.
TEST_F(ApiExits, FollowAGetOnceWhateverTheyAnswer) {
  // An empty message makes getAfter see a length of 0, which is its condition for answering with a
  // failure.
  ASSERT_EQ(application_.put(queue_, ""), done);
  std::string data(4, '\0');
  // The answer is left unchecked on purpose. What counts is that the exit ran exactly once and
  // that the length of the message still reached the application.
  application_.get(queue_, &data);
  EXPECT_EQ(failuresAfterGet, 1);
  EXPECT_EQ(application_.length, 0);
}

// The put exit itself puts a message, converts a character and tries to disconnect, all on the
// connection whose verb is still in progress.
TEST_F(ApiExits, MayCallVerbsOnTheConnectionButNotEndIt) {
  beforePut = [this](auto...) {
    // A copy shares the connection handle but has an answer of its own, so the nested verbs do not
    // overwrite the one that belongs to the outer put.
    Application nested = application_;
    EXPECT_EQ(nested.put(queue_, "nested"), done);
    char converted[2];
    std::int32_t length;
    KXXCNVC(nested.hconn, 0, KXCCSID_UTF8, 1, "a", 1200, 2, converted, &length, &nested.answer.compCode,
            &nested.answer.reason);
    EXPECT_EQ(nested.answer, done);
    // Refused, because the outer put still needs the connection after the exit returns. That this
    // put is then done shows that the attempt left the connection whole.
    EXPECT_EQ(nested.disconnect(), failed(KXRC_NOT_ALLOWED_HERE));
  };
  EXPECT_EQ(application_.put(queue_, "outer"), done);
  const auto messages = queueManager_.messages("Q");
  ASSERT_EQ(messages.size(), 2U);
  // The nested message comes first, as the exit runs before the outer put is sent.
  EXPECT_EQ(messages[0].data, "nested");
  EXPECT_EQ(afterPuts.size(), 1U);  // the exits are not called for their own verbs
}

// An exception must not pass through the verb into the application. A std::bad_alloc becomes a
// storage shortage and the std::runtime_error an unexpected error; the after exit runs both times,
// and the last put shows that the connection can still be used.
TEST_F(ApiExits, ThatThrowFailTheVerbAndNothingElse) {
  beforePut = [](auto...) { throw std::runtime_error("exit"); };
  EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_UNEXPECTED_ERROR));
  beforePut = [](auto...) { throw std::bad_alloc(); };
  EXPECT_EQ(application_.put(queue_, "x"), failed(KXRC_STORAGE_SHORTAGE));
  EXPECT_EQ(afterPuts.size(), 2U);

  beforePut = [](auto...) {};
  EXPECT_EQ(application_.put(queue_, "x"), done);
}

// Here pthread_exit ends the thread from deep inside a put, so the library never returns to the
// application. The connection of that thread has to be given up all the same, while that of the
// fixture stays usable.
TEST_F(ApiExits, MayEndTheThreadWhoseConnectionGoesWithIt) {
  std::thread thread([this] {
    Application other(queueManager_);
    KXHOBJ queue;
    ASSERT_EQ(other.connect(), done);
    ASSERT_EQ(other.open("Q", KXOO_OUTPUT, &queue), done);
    // beforePut is shared by both threads without a lock. That works because the main thread makes
    // no put between the start of this thread and the join.
    beforePut = [](auto...) { pthread_exit(nullptr); };
    other.put(queue, "never");
    ADD_FAILURE() << "the thread goes on";
  });
  thread.join();
  // The join does not mean that the queue manager has noticed the end of the connection yet, hence
  // the wait. The one that remains belongs to the fixture.
  EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.connections == 1; }));
  // Must come before the next put, which would otherwise end the main thread.
  beforePut = [](auto...) {};
  EXPECT_EQ(application_.put(queue_, "x"), done);
}

// The address sanitizer does not notice that a cancelled thread loses its frames, and takes what runs at the
// end of the thread for a use of their variables.
void forgetFrames() {
#ifdef __SANITIZE_ADDRESS__
  __asan_handle_no_return();
#endif
}

// A cancellation that is requested inside the exit must wait until the put is complete. Only the
// pthread_testcancel behind the put may end the thread, so the message arrives and its answer is
// checked.
TEST_F(ApiExits, RunInFullWhenTheThreadIsCancelledInThem) {
  std::thread thread([this] {
    Application other(queueManager_);
    KXHOBJ queue;
    ASSERT_EQ(other.connect(), done);
    ASSERT_EQ(other.open("Q", KXOO_OUTPUT, &queue), done);
    beforePut = [](auto...) { pthread_cancel(pthread_self()); };
    EXPECT_EQ(other.put(queue, "sent all the same"), done);
    // Has to come directly before the cancellation point, because the thread unwinds from there
    // and does not come back.
    forgetFrames();
    pthread_testcancel();
    ADD_FAILURE() << "the thread goes on";
  });
  thread.join();
  EXPECT_EQ(lastMessage(), "sent all the same");
}

// The whole exit is a library here, as an administrator would add it.
class SampleExit : public VerbTest {
 protected:
  static constexpr const char* module = KX_BUILD_DIRECTORY "/sample_api_exit.so";

  void prepare() override {
    directory_.write("client.ini", std::string("ApiExitLocal:\n  Name=Sample\n  Sequence=1\n  Data=7\n") +
                                       "  Function=sampleApiExit\n  Module=" + module + "\n");
  }
  // RTLD_NOLOAD gives a handle only if the library is in the process already. Such a handle also
  // counts as a reference, so it is closed at once; otherwise this check would itself keep the
  // library loaded and the last expectation of the test would fail.
  static bool isLoaded() {
    void* library = dlopen(module, RTLD_LAZY | RTLD_NOLOAD);
    return library != nullptr && dlclose(library) == 0;
  }
};

// The exit's Data of 7 turns up at the end of the message, and a get that waits is refused without
// any request. The message is therefore still there for the second get, which does not wait. After
// the disconnect the library must be gone.
TEST_F(SampleExit, ChangesPutsSuppressesGetsAndConvertsUntilTheDisconnect) {
  EXPECT_TRUE(isLoaded());
  EXPECT_EQ(application_.put(queue_, "data").compCode, KXCC_OK);
  ASSERT_EQ(queueManager_.messages("Q").size(), 1U);
  EXPECT_EQ(queueManager_.messages("Q")[0].data, "data7");

  std::string data(10, '\0');
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_WAIT | KXGMO_CONVERT), failed(KXRC_GET_INHIBITED));
  EXPECT_EQ(queueManager_.requests(Step::get), 0);
  // The get fits the string to what it received, so the room of 10 bytes is made again before the
  // next one.
  data.resize(10);
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_CONVERT), done);
  EXPECT_EQ(data, "DATA7");

  EXPECT_EQ(application_.disconnect(), done);
  EXPECT_FALSE(isLoaded());
}

// An exit function for any verb, which carries it out itself.
constexpr auto suppress = [](KXAXP* parameters, auto...) { parameters->Response = KXAXR_SUPPRESS_CALL; };
int behindVerbs = 0;
constexpr auto countBehind = [](auto...) { ++behindVerbs; };

// The template argument is the exit type of the verb. It picks the signature to which the two
// generic lambdas are converted before the cast to KXEntryPoint, so it must belong to the verb
// that is passed with it.
template <typename Function>
void standAround(const KXIEP* configHandle, std::int32_t verb) {
  std::int32_t compCode, reason;
  KXXEP(configHandle, KXAXPH_BEFORE, verb, reinterpret_cast<KXEntryPoint>(static_cast<Function>(suppress)),
        &compCode, &reason);
  KXXEP(configHandle, KXAXPH_AFTER, verb, reinterpret_cast<KXEntryPoint>(static_cast<Function>(countBehind)),
        &compCode, &reason);
}

// Commit and back out share one exit type, as do inquire and set. Connect and disconnect are left
// out, so that the fixture still gets a real connection.
void exitAroundFurtherVerbs(KXAXP* parameters, KXAXC*, std::int32_t*, std::int32_t*) {
  if (parameters->Phase == KXAXPH_END) return;
  standAround<KXOpenExit>(parameters->ConfigHandle, KXAXV_OPEN);
  standAround<KXCloseExit>(parameters->ConfigHandle, KXAXV_CLOSE);
  standAround<KXBeginExit>(parameters->ConfigHandle, KXAXV_BEGIN);
  standAround<KXCmitExit>(parameters->ConfigHandle, KXAXV_CMIT);
  standAround<KXCmitExit>(parameters->ConfigHandle, KXAXV_BACK);
  standAround<KXInqExit>(parameters->ConfigHandle, KXAXV_INQ);
  standAround<KXInqExit>(parameters->ConfigHandle, KXAXV_SET);
  standAround<KXStatExit>(parameters->ConfigHandle, KXAXV_STAT);
  standAround<KXSubExit>(parameters->ConfigHandle, KXAXV_SUB);
  standAround<KXSubrqExit>(parameters->ConfigHandle, KXAXV_SUBRQ);
  standAround<KXCbExit>(parameters->ConfigHandle, KXAXV_CB);
  standAround<KXCtlExit>(parameters->ConfigHandle, KXAXV_CTL);
  standAround<KXPutExit>(parameters->ConfigHandle, KXAXV_PUT);
  standAround<KXPut1Exit>(parameters->ConfigHandle, KXAXV_PUT1);
  standAround<KXGetExit>(parameters->ConfigHandle, KXAXV_GET);
}

class ApiExitsOfFurtherVerbs : public ApiExits {
 protected:
  void prepare() override { configure(exitAroundFurtherVerbs); }
};

// Also without arguments that the verb would insist on.
TEST_F(ApiExitsOfFurtherVerbs, MayCarryEachOutThemselves) {
  const KXHCONN hconn = application_.hconn;
  KXSTS status = KXSTS_DEFAULT;
  KXOD od = KXOD_DEFAULT;
  KXSD sd = KXSD_DEFAULT;
  KXHOBJ subscription;
  // Each entry takes the two answer pointers as a pack and passes them on as the last arguments,
  // which gives calls of different verbs one common type. With null pointers in many places, the
  // verbs can end well only if the exit answers before the library checks its arguments.
  const std::function<void(std::int32_t*, std::int32_t*)> verbs[] = {
      [&](auto... answer) { KXOPEN(hconn, &od, KXOO_OUTPUT, nullptr, answer...); },
      [&](auto... answer) { KXCLOSE(hconn, nullptr, KXCO_NONE, answer...); },
      [&](auto... answer) { KXBEGIN(hconn, nullptr, answer...); },
      [&](auto... answer) { KXCMIT(hconn, answer...); },
      [&](auto... answer) { KXBACK(hconn, answer...); },
      [&](auto... answer) { KXINQ(hconn, queue_, 0, nullptr, 0, nullptr, 0, nullptr, answer...); },
      [&](auto... answer) { KXSET(hconn, queue_, 0, nullptr, 0, nullptr, 0, nullptr, answer...); },
      [&](auto... answer) { KXSTAT(hconn, KXSTAT_QUEUE_MANAGER, &status, answer...); },
      [&](auto... answer) { KXSUB(hconn, &sd, &queue_, &subscription, answer...); },
      [&](auto... answer) { KXSUBRQ(hconn, queue_, KXSR_ACTION_PUBLICATION, nullptr, answer...); },
      [&](auto... answer) { KXCB(hconn, KXOP_REGISTER, nullptr, queue_, nullptr, nullptr, answer...); },
      [&](auto... answer) { KXCTL(hconn, KXOP_START, nullptr, answer...); },
      [&](auto... answer) { KXPUT(hconn, queue_, nullptr, nullptr, 0, nullptr, answer...); },
      [&](auto... answer) { KXPUT1(hconn, nullptr, nullptr, nullptr, 0, nullptr, answer...); },
      [&](auto... answer) { KXGET(hconn, queue_, nullptr, nullptr, 0, nullptr, nullptr, answer...); },
  };
  // Starts from the present count, since verbs that ran before the test body may have been counted
  // too.
  int called = behindVerbs;
  for (const auto& verb : verbs) {
    SCOPED_TRACE(called);
    Answer answer;
    verb(&answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    // Exactly one more for each verb: a suppressed verb still has its after exit, and has it once.
    EXPECT_EQ(behindVerbs, ++called);
  }
  for (const Step step : {Step::open, Step::commit, Step::backOut, Step::inquire, Step::set, Step::status,
                          Step::subscribe, Step::subscriptionRequest})
    EXPECT_EQ(queueManager_.requests(step), 0);
}

void exitInPlaceOfConnects(KXAXP* parameters, KXAXC*, std::int32_t* compCode, std::int32_t* reason) {
  if (parameters->Phase != KXAXPH_END)
    KXXEP(parameters->ConfigHandle, KXAXPH_BEFORE, KXAXV_CONN,
          reinterpret_cast<KXEntryPoint>(static_cast<KXConnExit>(suppress)), compCode, reason);
}

// Replaces the connect itself by an exit, so the application gets a handle with no conversation
// behind it.
class ConnectsByAnExit : public ApiExits {
 protected:
  // Empty, so that the fixture does not connect by itself. The test must then do what is otherwise
  // done for it: name the configuration file in the environment and write it, both before the
  // first connect.
  void SetUp() override {}
};

// Nobody is behind such a connection but the exit.
TEST_F(ConnectsByAnExit, LeadToNoQueueManager) {
  setenv("KXCLNTCF", directory_.file("client.ini").c_str(), 1);
  configure(exitInPlaceOfConnects);
  for (const VerbCall& verb : everyVerb()) {
    SCOPED_TRACE(verb.name);
    ASSERT_EQ(application_.connect(), done);
    // The object handle 1 was never opened. Each verb has to report a failure instead of waiting
    // for, or using, a partner that is not there.
    EXPECT_EQ(verb.call(application_, 1).compCode, KXCC_FAILED);
    application_.disconnect();
  }
}

// Protects messages by a prefix, once an object was opened that needs it.
class MessageProtection : public VerbTest {
 protected:
  // The hooks are global to the process. The open hook sets the policy of the object to 1, the put
  // hook seals, and the get hook opens what carries the prefix.
  void prepare() override {
    kx::messageProtectionHooks.skxxOpenAfter = [](KXAXP*, KXAXC*, KXHCONN*, KXOD**, kx::LPOO*, KXHOBJ**,
                                                  std::int32_t* policy, std::int32_t*,
                                                  std::int32_t*) { *policy = 1; };
    kx::messageProtectionHooks.skxxPutBefore = [](KXAXP*, KXAXC*, KXHCONN* hconn, KXHOBJ* hobj, KXMD** md,
                                                  KXPMO** pmo, std::int32_t* length, void** data,
                                                  std::int32_t* compCode, std::int32_t* reason) {
      // Static, as the put reads the data after the hook has returned. Each put overwrites it, so
      // this hook serves one put at a time.
      static std::string sealed;
      sealed = "sealed " + std::string(static_cast<char*>(*data), *length);
      // A verb of a hook runs without hooks.
      KXPUT(*hconn, *hobj, *md, *pmo, 4, "note", compCode, reason);
      *data = sealed.data();
      *length = static_cast<std::int32_t>(sealed.size());
    };
    kx::messageProtectionHooks.skxxGetAfter = [](KXAXP*, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**,
                                                 std::int32_t*, void** buffer, std::int32_t** length,
                                                 std::int32_t*, std::int32_t*) {
      // A copy, so that moving the text to the front of the buffer does not read from bytes it has
      // just overwritten.
      std::string text(static_cast<char*>(*buffer), **length);
      if (!text.starts_with("sealed ")) return;
      // Drops the 7 characters of the prefix: of the 13 in "sealed secret", 6 are copied from
      // position 7 to the front, and the length goes from 13 to 6.
      text.copy(static_cast<char*>(*buffer), text.size() - 7, 7);
      **length -= 7;
    };
  }
};

TEST_F(MessageProtection, SealsWhatGoesOutAndOpensWhatComesIn) {
  ASSERT_EQ(application_.put(queue_, "secret"), done);
  const auto messages = queueManager_.messages("Q");
  // One put makes two messages. The note of the hook arrives first and unsealed, which shows that
  // the hook was not run for its own put.
  ASSERT_EQ(messages.size(), 2U);
  EXPECT_EQ(messages[0].data, "note");
  EXPECT_EQ(messages[1].data, "sealed secret");

  std::string data(20, '\0');
  ASSERT_EQ(application_.get(queue_, &data), done);
  EXPECT_EQ(data, "note");
  data.resize(20);
  ASSERT_EQ(application_.get(queue_, &data), done);
  EXPECT_EQ(data, "secret");
}

// A warning is no refusal.
TEST_F(MessageProtection, LetsNothingOutUnprotected) {
  queueManager_.defineTopic("PRICES", "prices");
  char topic[] = "prices";
  KXSD sd = KXSD_DEFAULT;
  sd.Options = KXSO_CREATE | KXSO_MANAGED;
  sd.ObjectString.StringPtr = topic;
  sd.ObjectString.StringLength = KX_NUL_TERMINATED;
  KXHOBJ object = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  std::string data(4, '\0');
  // The order matters: the get stands behind the puts because its second call has to find a
  // message.
  const std::pair<Step, std::function<Answer()>> verbs[] = {
      {Step::open, [&] { return application_.open("Q", KXOO_OUTPUT, &object); }},
      {Step::put, [&] { return application_.put(queue_, "data"); }},
      {Step::putOne, [&] { return application_.put1("Q", "data"); }},
      {Step::get, [&] { return application_.get(queue_, &data); }},
      {Step::subscribe,
       [&] {
         Answer answer;
         KXSUB(application_.hconn, &sd, &object, &subscription, &answer.compCode, &answer.reason);
         return answer;
       }},
  };
  for (const auto& [step, call] : verbs) {
    SCOPED_TRACE(static_cast<int>(step));
    // Taken before each call, because earlier verbs have already raised some of these counts. A
    // refused verb must leave its count alone, while a hook that only warns lets the same verb go
    // through.
    const int before = queueManager_.requests(step);
    answerBeforeVerbs<KXCC_FAILED>();
    EXPECT_EQ(call(), failed(KXRC_RESOURCE_UNAVAILABLE));
    EXPECT_EQ(queueManager_.requests(step), before);
    answerBeforeVerbs<KXCC_WARNING>();
    EXPECT_EQ(call(), done);
  }
}

}  // namespace
