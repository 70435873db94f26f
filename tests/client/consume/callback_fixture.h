// Listeners to messages and events, and an application for their tests.
#pragma once

#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "lib/client/connection/start_mutex.h"
#include "tests/client/readahead/streaming_fixture.h"

using Log = std::vector<std::string>;

// The calls about a consumer's life. A listener logs them as "register", "start", "stop" and
// "deregister".
constexpr std::int32_t allCalls =
    KXCBDO_REGISTER_CALL | KXCBDO_START_CALL | KXCBDO_STOP_CALL | KXCBDO_DEREGISTER_CALL;

// Gives back both codes in one value, to be compared with done, warned() or failed().
inline Answer control(KXHCONN hconn, std::int32_t operation, std::int32_t options = KXCTLO_NONE) {
  KXCTLO ctlo = KXCTLO_DEFAULT;
  ctlo.Options = options;
  Answer answer;
  KXCTL(hconn, operation, &ctlo, &answer.compCode, &answer.reason);
  return answer;
}

// The null defaults suit operations that need a handle alone, such as suspend or deregister. A
// handle of 0 addresses the event handler.
inline Answer change(KXHCONN hconn, std::int32_t operation, KXHOBJ hobj, KXCBD* cbd = nullptr,
                     KXGMO* gmo = nullptr, KXMD* md = nullptr) {
  Answer answer;
  KXCB(hconn, operation, cbd, hobj, md, gmo, &answer.compCode, &answer.reason);
  return answer;
}

inline Answer commit(KXHCONN hconn) {
  Answer answer;
  KXCMIT(hconn, &answer.compCode, &answer.reason);
  return answer;
}

// The pointers are those of the running callback, so they are for use within the action. The text
// is a copy.
struct Call {
  KXHCONN hconn;
  KXCBC* context;
  KXMD* md;
  std::string text;  // the message, the reason of an event, or the kind of the call
  std::int32_t getOptions;

  bool hasMessage() const { return md != nullptr; }
};

// A consumer or an event handler that notes its calls, each once it has done what the test wants.
class Listener {
 public:
  // Runs without the listener's lock, so it may read its own log(). Set it before calls can come,
  // for the thread that calls does not lock it either.
  std::function<void(const Call&)> action;

  KXCBD descriptor(std::int32_t options = KXCBDO_NONE, std::int32_t type = KXCBT_MESSAGE_CONSUMER) {
    KXCBD cbd = KXCBD_DEFAULT;
    cbd.CallbackType = type;
    cbd.Options = options;
    cbd.CallbackFunction = called;
    // The address of the listener goes along to each call, so it must neither move nor end while
    // it is registered.
    cbd.CallbackArea = this;
    return cbd;
  }
  Answer consume(KXHCONN hconn, KXHOBJ hobj, std::int32_t getOptions = KXGMO_NO_SYNCPOINT,
                 std::int32_t calls = KXCBDO_NONE, std::int32_t waitInterval = KX_UNLIMITED) {
    KXCBD cbd = descriptor(calls);
    // The wait option is added here, so callers that compare Call::getOptions mask it out. The
    // parameter hides the function of the same name, hence the colons.
    KXGMO gmo = ::getOptions(getOptions | KXGMO_WAIT, waitInterval);
    KXMD md = KXMD_DEFAULT;
    return change(hconn, KXOP_REGISTER, hobj, &cbd, &gmo, &md);
  }
  Answer handleEvents(KXHCONN hconn, std::int32_t calls = KXCBDO_NONE) {
    KXCBD cbd = descriptor(calls, KXCBT_EVENT_HANDLER);
    return change(hconn, KXOP_REGISTER, 0, &cbd);
  }

  Log log() const {
    const std::lock_guard hold(mutex_);
    return log_;
  }
  // Returns what there is even if the time runs out, so that the caller's comparison shows the
  // calls that did come. There may also be more than asked for.
  Log await(std::size_t calls) const {
    eventually([&] { return log().size() >= calls; });
    return log();
  }
  std::set<std::thread::id> threads() const {
    const std::lock_guard hold(mutex_);
    return threads_;
  }

 private:
  static std::string textOf(const KXGMO* gmo, const void* buffer, const KXCBC& context) {
    constexpr const char* kinds[] = {"", "start", "stop", "register", "deregister"};
    // The kinds below KXCBCT_EVENT serve as index. An event has no get options and gives its
    // reason, such as "2033".
    if (context.CallType < KXCBCT_EVENT) return kinds[context.CallType];
    if (gmo == nullptr) return std::to_string(context.Reason);
    // The returned length, not that of the message: ten bytes cut to four give "0123".
    return {static_cast<const char*>(buffer), static_cast<std::size_t>(gmo->ReturnedLength)};
  }
  static void called(KXHCONN hconn, KXMD* md, KXGMO* gmo, void* buffer, KXCBC* context) {
    // Read before the action, which may put another area in its place for the next call.
    auto* self = static_cast<Listener*>(context->CallbackArea);
    const Call call{hconn, context, md, textOf(gmo, buffer, *context), gmo != nullptr ? gmo->Options : 0};
    if (self->action) self->action(call);
    const std::lock_guard hold(self->mutex_);
    // Noted after the action, so whoever has awaited a call knows that its action is over.
    self->log_.push_back(call.text);
    self->threads_.insert(std::this_thread::get_id());
  }

  mutable std::mutex mutex_;
  Log log_;
  std::set<std::thread::id> threads_;
};

// Callbacks wait for other connections as usual, but a minute is too long for a test.
class ShortPatience {
 public:
  ~ShortPatience() { kx::patienceOfCallbacks = usual_; }

 private:
  // The exchange sets 20 and keeps the former value, which the destructor puts back.
  const std::int32_t usual_ = kx::patienceOfCallbacks.exchange(20);
};

class Callbacks : public StreamingTest {
 protected:
  ~Callbacks() override { end(); }  // while the listeners are there
  KXHCONN hconn() const { return application_->hconn; }

  // The other one is called first, with 2016, while the consumer still waits for its first message.
  void startWithACallOf(Listener& other, Listener& consumer, KXHOBJ hobj, std::int32_t options) {
    ASSERT_EQ(consumer.consume(hconn(), hobj, options), done);
    ASSERT_EQ(other.consume(hconn(), open(0, "R")), done);
    ASSERT_EQ(control(hconn(), KXOP_START), done);
    const auto consumers = static_cast<int>(kx::consumersOf(recordOf(hconn()))->size());
    // Waits until the requests of all registered consumers have arrived. From then on what is put
    // on their queues is sent without being asked for, also while the other one's callback runs.
    ASSERT_TRUE(eventually([&] { return queueManager_->requests(Step::requestMessages) == consumers; }));
    queueManager_->inhibitGets("R");
  }

  Listener first_, second_, handler_;
};
