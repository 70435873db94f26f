// Requests of other programs, with structures in the form that travels.
#include <cstring>
#include <functional>
#include <thread>

#include "lib/client/records/connection_record.h"
#include "lib/kxi/exported_verbs.h"
#include "platform/common/thread_context.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "tests/client/verbs/answering_hooks.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Field;
using standin::Step;

constexpr std::int32_t query = 1, putMessage = 2, getMessage = 3, endUnitOfWork = 5, subscribe = 7,
                       cancelGet = 11, openObject = 12, productIds = 13, sharing = 14;

// One of the three structures: "SP", the letter of the request, the direction; then version and length.
class Block {
 public:
  Block(const char name[5], std::size_t length, std::int32_t version = 1) : bytes_(length) {
    std::memcpy(bytes_.data(), name, 4);
    set(4, version);
    set(8, static_cast<std::int32_t>(length));
  }
  template <typename Value>
  Block& set(std::size_t place, const Value& value) {
    std::memcpy(bytes_.data() + place, &value, sizeof value);
    return *this;
  }
  Block& set(std::size_t place, std::string_view text) {
    text.copy(bytes_.data() + place, text.size());
    return *this;
  }
  template <typename Value = std::int32_t>
  Value get(std::size_t place) const {
    Value value;
    std::memcpy(&value, bytes_.data() + place, sizeof value);
    return value;
  }
  std::string_view text(std::size_t place, std::size_t length) const {
    return {bytes_.data() + place, length};
  }
  void* data() { return bytes_.data(); }
  bool operator==(const Block&) const = default;

 private:
  std::vector<char> bytes_;
};

class ServiceProvider : public VerbTest {
 protected:
  Answer ask(std::int32_t type, KXHOBJ* object, Block& inOut, Block& in, Block& out) {
    Answer answer;
    zstSPINewHObj(application_.hconn, type, object, inOut.data(), in.data(), out.data(), &answer.compCode,
                  &answer.reason);
    return answer;
  }

  // The options of a put lie behind the descriptor, as those of a get do.
  Block message(const char name[5], std::int32_t options) {
    const bool isPut = name[2] == 'P';
    Block block(name, 12 + sizeof(KXMD) + (isPut ? 128 : 72));
    KXMD md = KXMD_DEFAULT;
    md.Version = 2;
    block.set(12, md).set(376, std::string_view(isPut ? "PMO " : "GMO "));
    return block.set(380, 1).set(384, options);
  }
  Answer put(Block inOut, Block& in) {
    Block out("SPPO", 12);
    return ask(putMessage, &queue_, inOut, in, out);
  }
  static Block data(std::string_view text) {
    return Block("SPPI", 32 + text.size()).set(16, static_cast<std::int32_t>(text.size())).set(32, text);
  }
  // Of the queue Q, with room for the resolved object string.
  Answer open(KXHOBJ* object, Block in = openRequest()) {
    Block inOut("SPOU", 12), out("SPOO", 444);
    const Block before = in;
    const Answer answer = ask(openObject, object, inOut, in, out);
    EXPECT_EQ(in, before);
    return answer;
  }
  static Block openRequest() {
    Block in("SPOI", 444);
    in.set(20, KXOO_OUTPUT).set(44, std::string_view("OD  ")).set(48, 4).set(52, KXOT_QUEUE).set(56, 'Q');
    return in.set(44 + 384, 1024).set(44 + 392, -3);
  }
  // To the topic "prices", with a managed queue.
  Answer subscribeToPrices(KXHOBJ* managed, KXHOBJ* subscription) {
    Block inOut("SPBU", 12), in("SPBI", 212 + 312 + 8), out("SPBO", 212 + 312);
    in.set(212, std::string_view("SD  ")).set(216, 1).set(220, KXSO_CREATE | KXSO_MANAGED);
    in.set(212 + 116 + 4, 312).set(212 + 116 + 12, 6).set(212 + 116 + 16, 1208);
    in.set(212 + 292 + 8, 1024).set(212 + 312, std::string_view("prices"));
    const Block before = in;
    const Answer answer = ask(subscribe, managed, inOut, in, out);
    EXPECT_EQ(in, before);
    *subscription = out.get(12);
    return answer;
  }
  // Which of some topics reaches a new subscription.
  std::string topicOfSubscription() {
    KXHOBJ managed = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
    EXPECT_EQ(subscribeToPrices(&managed, &subscription), done);
    for (std::string topic : {"prices", "Prices", "sealed prices"}) {
      KXOD od = KXOD_DEFAULT;
      od.Version = 4;
      od.ObjectType = KXOT_TOPIC;
      od.ObjectString = {topic.data(), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
      KXMD md = KXMD_DEFAULT;
      KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
      Answer answer;
      KXPUT1(application_.hconn, &od, &md, &pmo, static_cast<std::int32_t>(topic.size()), topic.data(),
             &answer.compCode, &answer.reason);
    }
    std::string topic(20, '\0');
    EXPECT_EQ(application_.get(managed, &topic), done);
    EXPECT_EQ(application_.close(&managed), done);
    EXPECT_EQ(application_.close(&subscription), done);
    return topic;
  }
  std::vector<std::string> messagesOnQueue() const {
    std::vector<std::string> texts;
    for (const auto& message : queueManager_.messages("Q")) texts.push_back(message.data);
    return texts;
  }
};

TEST_F(ServiceProvider, PutsGetsAndCommits) {
  Block in = data("through the service");
  ASSERT_EQ(put(message("SPPU", KXPMO_SYNCPOINT), in), done);
  EXPECT_TRUE(messagesOnQueue().empty());
  Block end("SPSU", 20), endIn("SPSI", 12), endOut("SPSO", 12);
  end.set(16, 4);
  ASSERT_EQ(ask(endUnitOfWork, nullptr, end, endIn, endOut), done);
  EXPECT_EQ(messagesOnQueue(), std::vector<std::string>{"through the service"});

  Block inOut = message("SPGU", KXGMO_NO_SYNCPOINT), getIn("SPGI", 24), out("SPGO", 60);
  getIn.set(20, 24);
  ASSERT_EQ(ask(getMessage, &queue_, inOut, getIn, out), done);
  EXPECT_EQ(out.get(16), 19);
  EXPECT_EQ(out.text(36, 19), "through the service");
  EXPECT_EQ(inOut.get<KXMD>(12).PutApplType, KXAT_CLIENT);
}

// Like the verb, since there is nothing left to commit.
TEST_F(ServiceProvider, CommitsNoUnitOfWorkThatIsLost) {
  kx::xihQueryThreadEntry2()->connectionChain->Flags |= kx::connUnitOfWorkLost;
  Block end("SPSU", 20), in("SPSI", 12), out("SPSO", 12);
  end.set(16, 4);
  EXPECT_EQ(ask(endUnitOfWork, nullptr, end, in, out), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  EXPECT_EQ(queueManager_.requests(Step::serviceProvider), 0);
  EXPECT_EQ(queueManager_.requests(Step::backOut), 1);
  EXPECT_EQ(ask(endUnitOfWork, nullptr, end, in, out), done);
}

TEST_F(ServiceProvider, OpensAndSubscribes) {
  queueManager_.defineTopic("PRICES", "prices");
  KXHOBJ object = KXHOBJ_NONE;
  ASSERT_EQ(open(&object), done);
  EXPECT_EQ(application_.put(object, "opened"), done);
  EXPECT_EQ(application_.close(&object), done);

  KXHOBJ managed = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  ASSERT_EQ(subscribeToPrices(&managed, &subscription), done);
  std::string nothing(4, '\0');
  EXPECT_EQ(application_.get(managed, &nothing), failed(KXRC_NO_MSG_AVAILABLE));
  EXPECT_EQ(application_.close(&subscription), done);
  EXPECT_EQ(application_.close(&managed), done);
}

// Where the two share a socket, the request goes over the other connection.
TEST_F(ServiceProvider, FindsAnotherConnectionByItsIdentifier) {
  application_.disconnect();
  const standin::QueueManager queueManager({.conversationsPerSocket = 10});
  Application other(queueManager);
  application_ = Application(queueManager);
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(application_.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  kx::LookupEntry* entry;
  void* record;
  kx::LookupTable* const connections = kx::zutCommonAnchor().Connections;
  ASSERT_EQ(kx::zutLookupGet(connections, kx::LookupBy::keyAndHold, other.hconn, &record, nullptr, &entry),
            0);
  const auto* connection = static_cast<kx::RKXC*>(record);

  Block inOut("SPNU", 12), in("SPNI", 44), out("SPNO", 12);
  in.set(20, connection->ConnectionIds[0]);
  const Block before = in;
  ASSERT_EQ(ask(cancelGet, nullptr, inOut, in, out), done);
  EXPECT_EQ(in, before);
  std::int32_t reason;
  std::memcpy(&reason, queueManager.lastRequest(Step::serviceProvider).data() + 56 + 12 + 16, sizeof reason);
  EXPECT_EQ(reason, KXRC_GET_CANCELLED);
  EXPECT_EQ(connection->SharingConnects, 0);

  in.set(20, std::string_view("nobody's connection....."));
  EXPECT_EQ(ask(cancelGet, nullptr, inOut, in, out), failed(KXRC_CONNECTION_ID_UNKNOWN));
  bool last;
  kx::zutLookupRelease(connections, entry, &last);
  EXPECT_EQ(other.disconnect(), done);
  EXPECT_EQ(application_.disconnect(), done);
  EXPECT_EQ(queueManager.problems(), "");
}

TEST_F(ServiceProvider, SurvivesTheLossOfItsSocketWhileItNamesItsOwnConnection) {
  for (const std::int32_t conversations : {0, 10}) {
    application_.disconnect();
    application_.definition.Version = KXCD_LAST_VERSION;
    application_.definition.SharingConversations = conversations;
    ASSERT_EQ(application_.connect(), done);
    Block inOut("SPNU", 12), in("SPNI", 44), out("SPNO", 12);
    in.set(20, kx::xihQueryThreadEntry2()->connectionChain->ConnectionIds[0]);
    queueManager_.failNext(Step::serviceProvider, {.close = standin::Close::beforeProcessing});
    EXPECT_EQ(ask(cancelGet, nullptr, inOut, in, out), failed(KXRC_CONNECTION_BROKEN));
  }
}

// Whoever read there now would take an answer that the other one waits for.
TEST_F(ServiceProvider, LeavesTheSocketOfAnotherConnectionAlone) {
  Application other(queueManager_);
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK | KXCNO_NO_CONVERSATION_SHARING), done);
  KXHOBJ queue = KXHOBJ_NONE;
  ASSERT_EQ(other.open("Q", KXOO_INPUT_SHARED, &queue), done);
  void* record = nullptr;
  kx::zutLookupGet(kx::zutCommonAnchor().Connections, kx::LookupBy::assignedHandle, other.hconn, &record,
                   nullptr, nullptr);
  Block inOut("SPNU", 12), in("SPNI", 44), out("SPNO", 12);
  in.set(20, static_cast<const kx::RKXC*>(record)->ConnectionIds[0]);

  std::thread waiting([&] {
    std::string received(10, '\0');
    EXPECT_EQ(other.get(queue, &received, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, KX_UNLIMITED), done);
    EXPECT_EQ(received, "late");
  });
  EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.waitingGets == 1; }));
  EXPECT_EQ(ask(cancelGet, nullptr, inOut, in, out), done);
  queueManager_.put("Q", {"late"});
  waiting.join();
  EXPECT_EQ(other.disconnect(), done);
}

TEST_F(ServiceProvider, AnswersSomeRequestsItself) {
  Block inOut("SPDU", 12), in("SPDI", 24), out("SPDO", 36);
  ASSERT_EQ(ask(productIds, nullptr, inOut, in, out), done);
  EXPECT_EQ(out.text(12, 12), "KXCC09000002");
  EXPECT_EQ(out.text(24, 12), "KXQM09000002");

  in.set(12, std::string_view("OTHR01000000"));
  ASSERT_EQ(ask(productIds, nullptr, inOut, in, out), done);
  application_.disconnect();
  Answer answer;
  zstSPI(KXHCONN_NONE, productIds, 0, inOut.data(), in.data(), out.data(), &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  EXPECT_EQ(out.text(12, 12), "OTHR01000000");

  ASSERT_EQ(application_.connect(), done);
  Block sharingInOut("SPCU", 12), sharingIn("SPCI", 12), sharingOut("SPCO", 16);
  sharingOut.set(12, -1);
  ASSERT_EQ(ask(sharing, nullptr, sharingInOut, sharingIn, sharingOut), done);
  EXPECT_EQ(sharingOut.get(12), 10);
  EXPECT_EQ(queueManager_.requests(Step::serviceProvider), 0);
}

TEST_F(ServiceProvider, RefusesWhatIsNoRequest) {
  Block inOut("SPQU", 12), in("SPQI", 12), out("SPQO", 12);
  EXPECT_EQ(ask(query, nullptr, inOut, in, out), done);
  for (const std::int32_t type : {INT32_MIN, -1, 0, 9, 10, 15})
    EXPECT_EQ(ask(type, nullptr, inOut, in, out), failed(KXRC_NOT_SUPPORTED)) << type;
  EXPECT_EQ(ask(putMessage, &queue_, inOut, in, out), failed(KXRC_SPI_STRUCTURE_MISMATCH));
  Answer answer;
  zstSPI(application_.hconn, query, 0, inOut.data(), nullptr, out.data(), &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_SPI_STRUCTURE_MISSING));

  Block shortPut("SPPU", 100), putIn = data("x"), putOut("SPPO", 12);
  shortPut.set(16, 1);
  EXPECT_EQ(ask(putMessage, &queue_, shortPut, putIn, putOut), failed(KXRC_PUT_OPTIONS_INVALID));
}

TEST_F(ServiceProvider, TakesNoMoreThanItsCallerHasRoomFor) {
  for (const Field field : {Field::userBlockLength, Field::outputBlockLength}) {
    Block inOut("SPQU", 12), in("SPQI", 12), out("SPQO", 12);
    queueManager_.failNext(Step::serviceProvider, {.numbers = {{field, 5000}}});
    EXPECT_EQ(ask(query, nullptr, inOut, in, out), done);
  }
}

// A hook seals messages with a prefix, or in place.
class SealedServiceProvider : public ServiceProvider {
 protected:
  void prepare() override {
    auto& hooks = kx::messageProtectionHooks;
    hooks.skxxOpenAfter = [](KXAXP*, KXAXC*, KXHCONN*, KXOD**, kx::LPOO*, KXHOBJ**, std::int32_t* policy,
                             std::int32_t*, std::int32_t*) { *policy = 1; };
    hooks.skxxPutBefore = [](KXAXP*, KXAXC*, KXHCONN*, KXHOBJ*, KXMD** md, KXPMO**, std::int32_t* length,
                             void** data, std::int32_t* compCode, std::int32_t*) {
      static std::string sealed;
      sealed = std::string(static_cast<char*>(*data), *length);
      if (sealed == "warn") *compCode = KXCC_WARNING;
      for (char& character : sealed) character = static_cast<char>(character + 1);
      if (sealed.size() > 4) sealed += "++";
      *data = sealed.data();
      *length = static_cast<std::int32_t>(sealed.size());
      std::memcpy((*md)->Format, "SEALED  ", sizeof(*md)->Format);
    };
  }
};

TEST_F(SealedServiceProvider, LeavesTheCallersStructureAsItWas) {
  for (const std::string_view text : {"abc", "abcdef"}) {
    Block in = data(text);
    const Block before = in;
    ASSERT_EQ(put(message("SPPU", KXPMO_NO_SYNCPOINT), in), done);
    EXPECT_EQ(in, before);
  }
  EXPECT_EQ(messagesOnQueue(), (std::vector<std::string>{"bcd", "bcdefg++"}));
  const auto messages = queueManager_.messages("Q");
  EXPECT_EQ(std::string_view(messages[0].descriptor.format, 8), "SEALED  ");
}

TEST_F(SealedServiceProvider, AsksNoHookAboutAMessageOfALostUnitOfWork) {
  kx::xihQueryThreadEntry2()->connectionChain->Flags |= kx::connUnitOfWorkLost;
  answerBeforeVerbs<KXCC_FAILED>();
  Block putIn = data("data");
  EXPECT_EQ(put(message("SPPU", KXPMO_SYNCPOINT), putIn), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
  Block inOut = message("SPGU", KXGMO_SYNCPOINT), in("SPGI", 24), out("SPGO", 60);
  EXPECT_EQ(ask(getMessage, &queue_, inOut, in, out), failed(KXRC_UNIT_OF_WORK_BACKED_OUT));
}

// Here a warning does not let it pass either.
TEST_F(SealedServiceProvider, LetsNothingOutUnprotected) {
  KXHOBJ object = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  const std::function<Answer()> requests[] = {
      [&] { return open(&object); },
      [&] {
        Block in = data("data");
        return put(message("SPPU", KXPMO_NO_SYNCPOINT), in);
      },
      [&] {
        Block inOut = message("SPGU", KXGMO_NO_SYNCPOINT), in("SPGI", 24), out("SPGO", 60);
        return ask(getMessage, &queue_, inOut, in, out);
      },
      [&] { return subscribeToPrices(&object, &subscription); },
  };
  answerBeforeVerbs<KXCC_FAILED>();
  for (const auto& request : requests) EXPECT_EQ(request(), failed(KXRC_RESOURCE_UNAVAILABLE));
  answerBeforeVerbs<KXCC_WARNING>();
  for (const auto& request : requests) EXPECT_EQ(request(), warned(KXRC_RESOURCE_UNAVAILABLE));
  EXPECT_EQ(queueManager_.requests(Step::serviceProvider), 0);
}

// What a hook changes in a descriptor goes out: fields, a text in its place, and one of its own.
TEST_F(ServiceProvider, OpensAndSubscribesToWhatAHookSays) {
  queueManager_.defineQueue("SEALED");
  auto& hooks = kx::messageProtectionHooks;
  hooks.skxxOpenBefore = [](KXAXP*, KXAXC*, KXHCONN*, KXOD** od, kx::LPOO*, KXHOBJ**, std::int32_t*,
                            std::int32_t*) { std::memcpy((*od)->ObjectName, "SEALED", 6); };
  KXHOBJ object = KXHOBJ_NONE;
  ASSERT_EQ(open(&object), done);
  EXPECT_EQ(application_.put(object, "data"), done);
  EXPECT_EQ(queueManager_.messages("SEALED").size(), 1U);

  hooks.skxxSubBefore = [](KXAXP*, KXAXC*, KXHCONN*, KXSD** sd, KXHOBJ**, KXHOBJ**, std::int32_t*,
                           std::int32_t*) { *static_cast<char*>((*sd)->ObjectString.StringPtr) = 'P'; };
  EXPECT_EQ(topicOfSubscription(), "Prices");
  hooks.skxxSubBefore = [](KXAXP*, KXAXC*, KXHCONN*, KXSD** sd, KXHOBJ**, KXHOBJ**, std::int32_t*,
                           std::int32_t*) {
    static char topic[] = "sealed prices";
    (*sd)->ObjectString = {topic, 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
  };
  EXPECT_EQ(topicOfSubscription(), "sealed prices");
}

}  // namespace
