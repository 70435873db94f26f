/*
 * Gives tests one table with a working call for each verb, so that they can run the same check
 * over all of them. The calls have a common signature and build their own parameters, mostly in
 * separate heap blocks. Those that need a message, an open queue or a subscription make it first
 * and leave its answer unchecked, since a failure there shows in the answer of the verb itself.
 */
#include "tests/client/verbs/every_verb.h"

#include <memory>

#include "lib/kxi/exported_verbs.h"

namespace {

using standin::Step;

// A copy in a heap block of exactly the size of the value, where a memory checker can notice
// access beyond its end or after its release.
template <typename Value>
std::unique_ptr<Value> own(const Value& value) {
  return std::make_unique<Value>(value);
}

// A text that the verb returns.
class ReturnedText {
 public:
  explicit ReturnedText(std::int32_t room) : bytes_(std::make_unique<char[]>(room)), room_(room) {}
  // Points into the buffer of this object, which therefore has to outlive the verb call. The
  // length starts at 0 and is for the verb to fill in.
  KXCHARV descriptor() const { return {bytes_.get(), 0, room_, 0, KXCCSID_DEFAULT}; }

 private:
  std::unique_ptr<char[]> bytes_;
  std::int32_t room_;
};

KXCHARV text(const char* given) {
  // The descriptor serves input and output alike and so wants a pointer to changeable characters.
  // These are for input only, which is why the const can be cast away.
  return {const_cast<char*>(given), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
}

KXMD textMessage() {
  KXMD descriptor = KXMD_DEFAULT;
  descriptor.Version = 2;
  std::copy_n(KXFMT_STRING, sizeof descriptor.Format, descriptor.Format);
  return descriptor;
}

Answer open(Application& application, KXHOBJ) {
  // Six bytes of room, kept in a block of that size, so that a longer name has to be cut.
  const ReturnedText resolved(6);
  const auto od = own(queueNamed("Q"));
  od->Version = 4;
  od->ResolvedObjectString = resolved.descriptor();
  const auto hobj = own<KXHOBJ>(KXHOBJ_NONE);
  Answer answer;
  // The new handle is dropped, so the object stays open until the connection ends.
  KXOPEN(application.hconn, od.get(), KXOO_OUTPUT, hobj.get(), &answer.compCode, &answer.reason);
  return answer;
}

Answer close(Application& application, KXHOBJ queue) {
  // Closes by a copy of the handle, so the caller's own variable does not change.
  return application.close(own(queue).get());
}

Answer put(Application& application, KXHOBJ queue) {
  const auto md = own(textMessage());
  const auto pmo = own(putOptions(KXPMO_NO_SYNCPOINT));
  Answer answer;
  KXPUT(application.hconn, queue, md.get(), pmo.get(), 4, "text", &answer.compCode, &answer.reason);
  return answer;
}

Answer putOne(Application& application, KXHOBJ) {
  const ReturnedText resolved(6);
  const auto od = own(queueNamed("Q"));
  od->Version = 4;
  od->ResolvedObjectString = resolved.descriptor();
  const auto md = own(textMessage());
  const auto pmo = own(putOptions(KXPMO_NO_SYNCPOINT));
  Answer answer;
  KXPUT1(application.hconn, od.get(), md.get(), pmo.get(), 4, "text", &answer.compCode, &answer.reason);
  return answer;
}

Answer putBuffers(Application& application, KXHOBJ queue) {
  // The message is "ab", gathered from two buffers of one byte each.
  const void* const buffers[] = {"a", "b"};
  const std::int32_t lengths[] = {1, 1};
  const auto md = own(textMessage());
  const auto pmo = own(putOptions(KXPMO_NO_SYNCPOINT));
  Answer answer;
  reqMultiBufKXPUT(application.hconn, queue, md.get(), pmo.get(), 2, buffers, lengths, &answer.compCode,
                   &answer.reason);
  return answer;
}

// Of a message that it puts itself. The client converts it where the queue manager leaves that to it.
Answer get(Application& application, KXHOBJ queue) {
  // A fault set for the get step does not touch this put, so there is a message to lose.
  put(application, queue);
  constexpr std::int32_t room = 20, utf16 = 1200;
  const auto md = own(textMessage());
  // Asks for UTF-16 although the message was put without it, so a conversion is due. The four
  // characters become 8 bytes and fit into the room of 20.
  md->CodedCharSetId = utf16;
  const auto gmo = own(getOptions(KXGMO_NO_SYNCPOINT | KXGMO_CONVERT));
  gmo->Version = 4;
  const auto buffer = std::make_unique<char[]>(room);
  const auto length = own<std::int32_t>(0);
  Answer answer;
  KXGET(application.hconn, queue, md.get(), gmo.get(), room, buffer.get(), length.get(), &answer.compCode,
        &answer.reason);
  return answer;
}

Answer inquire(Application& application, KXHOBJ) {
  KXHOBJ queue = KXHOBJ_NONE;
  // Needs a handle of its own, because the one passed in was opened for input and output only.
  application.open("Q", KXOO_INQUIRE, &queue);
  const std::int32_t selectors[] = {KXIA_CURRENT_DEPTH};
  const auto depth = own<std::int32_t>(0);
  const auto characters = std::make_unique<char[]>(5);
  Answer answer;
  // One selector fills one number. The room for characters is offered although no selector asks
  // for any.
  KXINQ(application.hconn, queue, 1, selectors, 1, depth.get(), 5, characters.get(), &answer.compCode,
        &answer.reason);
  return answer;
}

Answer set(Application& application, KXHOBJ) {
  KXHOBJ queue = KXHOBJ_NONE;
  application.open("Q", KXOO_SET, &queue);
  Answer answer;
  // With no selectors the request goes out but changes nothing on the queue, so it can be repeated
  // freely.
  KXSET(application.hconn, queue, 0, nullptr, 0, nullptr, 0, nullptr, &answer.compCode, &answer.reason);
  return answer;
}

Answer status(Application& application, KXHOBJ) {
  // Must be declared before the descriptors are taken and live until after the call, as the status
  // structure only points to them.
  const ReturnedText object(6), subscription(7);
  const auto sts = own(KXSTS(KXSTS_DEFAULT));
  sts->Version = 2;
  sts->ObjectString = object.descriptor();
  sts->SubName = subscription.descriptor();
  Answer answer;
  KXSTAT(application.hconn, KXSTAT_QUEUE_MANAGER, sts.get(), &answer.compCode, &answer.reason);
  return answer;
}

Answer subscribeWith(Application& application, KXHOBJ queue, KXHOBJ* hsub) {
  // The resolved string has room for 6 characters, while prices/gold has 11, so it cannot come
  // back whole.
  const ReturnedText resolved(6), userData(5);
  const auto sd = own(KXSD(KXSD_DEFAULT));
  sd->Options = KXSO_CREATE;
  sd->ObjectString = text("prices/gold");
  sd->SubUserData = userData.descriptor();
  sd->ResolvedObjectString = resolved.descriptor();
  Answer answer;
  // The temporary copy of the queue handle lives until the end of this statement, and so through
  // the whole call.
  KXSUB(application.hconn, sd.get(), own(queue).get(), hsub, &answer.compCode, &answer.reason);
  return answer;
}

Answer subscribe(Application& application, KXHOBJ queue) {
  // The place for the subscription handle is also a temporary, which outlasts subscribeWith but
  // not this function.
  return subscribeWith(application, queue, own<KXHOBJ>(KXHOBJ_NONE).get());
}

Answer requestSubscription(Application& application, KXHOBJ queue) {
  KXHOBJ subscription = KXHOBJ_NONE;
  // Only the handle is of interest here. If the subscribe fails, the request below reports it
  // through its own answer.
  subscribeWith(application, queue, &subscription);
  const auto sro = own(KXSRO(KXSRO_DEFAULT));
  Answer answer;
  KXSUBRQ(application.hconn, subscription, KXSR_ACTION_PUBLICATION, sro.get(), &answer.compCode,
          &answer.reason);
  return answer;
}

Answer serviceProvider(Application& application, KXHOBJ) {
  // Four characters and two numbers of four bytes make up the 12 bytes that the length states.
  struct Block {
    char name[4];
    std::int32_t version = 1, length = 12;
  };
  const auto inOut = own(Block{{'S', 'P', 'Q', 'U'}}), out = own(Block{{'S', 'P', 'Q', 'O'}});
  Block in{{'S', 'P', 'Q', 'I'}};
  Answer answer;
  zstSPI(application.hconn, 1, 0, inOut.get(), &in, out.get(), &answer.compCode, &answer.reason);
  return answer;
}

// The step is the request that belongs to the verb itself and not to its preparation: Get puts a
// message first but is listed under get, and SubscriptionRequest subscribes first but has its own
// step.
constexpr VerbCall verbs[] = {
    {"Open", Step::open, open},
    {"Close", Step::close, close},
    {"Put", Step::put, put},
    {"PutOne", Step::putOne, putOne},
    {"PutOfSeveralBuffers", Step::put, putBuffers},
    {"Get", Step::get, get},
    {"Inquire", Step::inquire, inquire},
    {"Set", Step::set, set},
    {"Commit", Step::commit, [](Application& application, KXHOBJ) { return application.commit(); }},
    {"BackOut", Step::backOut, [](Application& application, KXHOBJ) { return application.backOut(); }},
    {"Status", Step::status, status},
    {"Subscribe", Step::subscribe, subscribe, 12},
    {"SubscriptionRequest", Step::subscriptionRequest, requestSubscription},
    {"ServiceProvider", Step::serviceProvider, serviceProvider},
};

}  // namespace

std::span<const VerbCall> everyVerb() {
  // The table is a constant that exists as long as the program, so the span stays valid for its
  // callers.
  return verbs;
}
