// Properties on their way from a put to a get or a callback.
#include <cstring>
#include <future>
#include <random>

#include "tests/client/properties/property_access.h"

namespace {

using standin::Field;
using standin::Step;

// One of every type, and more than a segment holds.
const PropertyMap everyType{
    {"string", {KXTYPE_STRING, "grüße"}},
    {"boolean", {KXTYPE_BOOLEAN, std::string("\1\0\0\0", 4)}},
    {"bytes", {KXTYPE_BYTE_STRING, std::string(70001, '\xAB')}},
    {"int8", {KXTYPE_INT8, "a"}},
    {"int16", {KXTYPE_INT16, "ab"}},
    {"int32", {KXTYPE_INT32, "abcd"}},
    {"int64", {KXTYPE_INT64, "abcdefgh"}},
    {"float32", {KXTYPE_FLOAT32, "1234"}},
    {"float64", {KXTYPE_FLOAT64, "12345678"}},
    {"null", {KXTYPE_NULL, ""}},
};
const PropertyMap colour{{"colour", {KXTYPE_STRING, "red"}}};

// The constructor of Properties turns a road into a level: header is 8, oneAtATime is 12, the
// other two are 13. readAhead differs from direct only by the option with which SetUp opens the
// input.
enum class Road { direct, readAhead, oneAtATime, header };

// Puts messages with properties through queue_ and gets them back through input_, which SetUp
// opens a second time on the same queue Q. Properties come back in received_, the descriptor in
// md_ and the data in data_, so each get replaces what the previous one left there.
class Properties : public VerbTest {
 protected:
  explicit Properties(Road road = Road::direct)
      : VerbTest({.level = road == Road::header       ? 8
                           : road == Road::oneAtATime ? 12
                                                      : 13}),
        road_(road) {}

  void SetUp() override {
    VerbTest::SetUp();
    const std::int32_t ahead = road_ == Road::readAhead ? KXOO_READ_AHEAD : 0;
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | ahead, &input_), done);
    // The handle starts with a property, so a get that fails to clear old ones can be noticed.
    received_ = handleWith(colour);
  }

  KXHMSG handleWith(const PropertyMap& properties) { return newHandle(application_.hconn, properties); }
  PropertyMap in(KXHMSG handle) { return propertiesOf(application_.hconn, handle); }

  Answer put(KXHMSG original, KXHMSG changed, KXMD* md, std::int32_t options = 0) {
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT | options);
    pmo.Version = 3;
    pmo.OriginalMsgHandle = original;
    pmo.NewMsgHandle = changed;
    Answer answer;
    KXPUT(application_.hconn, queue_, md, &pmo, 4, "data", &answer.compCode, &answer.reason);
    // The verb has to leave the caller's version and handles as they were.
    EXPECT_EQ(std::tuple(pmo.Version, pmo.OriginalMsgHandle, pmo.NewMsgHandle),
              std::tuple(3, original, changed));
    return answer;
  }
  Answer put(const PropertyMap& properties) {
    KXMD md = KXMD_DEFAULT;
    std::memcpy(md.Format, KXFMT_STRING, sizeof md.Format);
    const Answer answer = put(handleWith(properties), KXHMSG_NONE, &md);
    // The caller's format has to survive even on the header road, where the stored data begins
    // with RFH2 instead of the text.
    EXPECT_EQ(std::string_view(md.Format, sizeof md.Format), KXFMT_STRING);
    return answer;
  }

  static KXGMO optionsWith(KXHMSG handle) {
    KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT | KXGMO_PROPERTIES_IN_HANDLE);
    gmo.Version = 4;
    gmo.MsgHandle = handle;
    return gmo;
  }
  Answer get(KXHMSG handle) {
    // A fresh descriptor keeps the identifiers of the last message from selecting the next one.
    md_ = KXMD_DEFAULT;
    return get(optionsWith(handle), &md_);
  }
  // Takes the options by value, so what the verb writes into them does not reach the caller. data_
  // is cut to the returned length, which leaves it empty when a get brings nothing.
  Answer get(KXGMO gmo, KXMD* md) {
    data_.assign(100000, '\0');
    std::int32_t length = 0;
    Answer answer;
    KXGET(application_.hconn, input_, md, &gmo, static_cast<std::int32_t>(data_.size()), data_.data(),
          &length, &answer.compCode, &answer.reason);
    data_.resize(length);
    return answer;
  }

  const Road road_;
  KXHOBJ input_ = KXHOBJ_NONE;
  KXHMSG received_ = KXHMSG_NONE;
  KXMD md_ = KXMD_DEFAULT;
  std::string data_;
};

class PropertiesOnEveryRoad : public Properties, public testing::WithParamInterface<Road> {
 protected:
  PropertiesOnEveryRoad() : Properties(GetParam()) {}
};
// A suite of its own, because on the header road the stored message has no separate properties
// that could be damaged.
class PropertyParts : public PropertiesOnEveryRoad {};

std::string nameOf(const testing::TestParamInfo<Road>& info) {
  // The names are picked by the enumerator's number, so they must keep the order of Road:
  // oneAtATime is 2 and gives OneAtATime.
  return std::array{"Direct", "ReadAhead", "OneAtATime", "AsAHeader"}[static_cast<int>(info.param)];
}
INSTANTIATE_TEST_SUITE_P(Get, PropertiesOnEveryRoad,
                         testing::Values(Road::direct, Road::readAhead, Road::oneAtATime, Road::header),
                         nameOf);
INSTANTIATE_TEST_SUITE_P(Get, PropertyParts, testing::Values(Road::direct, Road::readAhead, Road::oneAtATime),
                         nameOf);

TEST_P(PropertiesOnEveryRoad, ArriveAsTheyWerePutAndLeaveTheDataAlone) {
  for (const PropertyMap& properties : {everyType, PropertyMap(), colour}) ASSERT_EQ(put(properties), done);
  const standin::Message stored = queueManager_.messages("Q").at(0);
  EXPECT_EQ(stored.properties.empty(), road_ == Road::header);
  EXPECT_EQ(stored.data.starts_with("RFH2"), road_ == Road::header);

  // One handle serves all three gets. The second message has no properties, so the ten of the
  // first must be gone from the handle by then.
  for (const PropertyMap& properties : {everyType, PropertyMap(), colour}) {
    ASSERT_EQ(get(received_), done);
    EXPECT_TRUE(in(received_) == properties);
    EXPECT_EQ(data_, "data");
    EXPECT_EQ(std::string_view(md_.Format, sizeof md_.Format), KXFMT_STRING);
  }
}

TEST_P(PropertiesOnEveryRoad, OfBothHandlesGoOnWithTheDescriptorThatTheHandleKeeps) {
  KXMD md = KXMD_DEFAULT;
  md.Priority = 7;
  // Both handles hold colour. The new handle's red has to win over the original's blue, while kept
  // comes over from the original.
  ASSERT_EQ(put(handleWith({{"kept", {KXTYPE_INT8, "1"}}, {"colour", {KXTYPE_STRING, "blue"}}}),
                handleWith(colour), &md),
            done);
  // Without a descriptor of the caller, priority 7 can only travel on inside the handle, and the
  // next put has to take it from there.
  ASSERT_EQ(get(optionsWith(received_), nullptr), done);
  ASSERT_EQ(put(received_, KXHMSG_NONE, nullptr), done);
  md = KXMD_DEFAULT;
  // The default descriptor passed here is for output only: its own priority is ignored and 7 is
  // written into it.
  ASSERT_EQ(put(received_, KXHMSG_NONE, &md, KXPMO_MD_FOR_OUTPUT_ONLY), done);
  EXPECT_EQ(std::tuple(md.Version, md.Priority), std::tuple(1, 7));

  for (int forwarded = 0; forwarded < 2; ++forwarded) {
    // The comma expression resets md_, raises its version to 2 and yields md_ itself, whose
    // address the get receives.
    ASSERT_EQ(get(optionsWith(received_), &(md_ = KXMD_DEFAULT, md_.Version = 2, md_)), done);
    EXPECT_EQ(md_.Priority, 7);
    EXPECT_TRUE(in(received_) == (PropertyMap{{"kept", {KXTYPE_INT8, "1"}}, *colour.begin()}));
  }
}

TEST_P(PropertiesOnEveryRoad, WithAHandleThatDoesNotExistTouchNoMessage) {
  constexpr KXHMSG unknown = 1 << 30;
  EXPECT_EQ(put(unknown, KXHMSG_NONE, &md_), failed(KXRC_MESSAGE_HANDLE_INVALID));
  ASSERT_EQ(put(colour), done);
  EXPECT_EQ(get(unknown), failed(KXRC_MESSAGE_HANDLE_INVALID));
  // The refused put added nothing and the refused get removed nothing, which leaves the one
  // message.
  EXPECT_EQ(queueManager_.messages("Q").size(), 1U);
}

TEST_F(Properties, OfTheMessageAsItWasPutComeBackInTheNewHandle) {
  // This handle begins with colour only; the put has to add the properties of the original to it
  // and keep its own.
  const KXHMSG changed = handleWith(colour);
  ASSERT_EQ(put(handleWith(everyType), changed, nullptr), done);
  PropertyMap both = everyType;
  both.insert(*colour.begin());
  EXPECT_TRUE(in(changed) == both);
}

TEST_F(Properties, StayWithTheQueueManagerForAHandleThatIsUnusable) {
  ASSERT_EQ(put(colour), done);
  EXPECT_EQ(get(KXHMSG_UNUSABLE), done);
  EXPECT_EQ(data_, "data");
}

TEST_F(Properties, ReachACallback) {
  ASSERT_EQ(put(everyType), done);
  std::promise<PropertyMap> seen;
  KXCBD callback = KXCBD_DEFAULT;
  // The callback is a plain function and cannot capture, so it finds the promise through
  // CallbackArea.
  callback.CallbackArea = &seen;
  callback.CallbackFunction = [](KXHCONN hconn, KXMD*, KXGMO* options, void*, KXCBC* context) {
    // Calls of other kinds carry no message to read, and a promise can be set only once.
    if (context->CallType != KXCBCT_MESSAGE_REMOVED) return;
    static_cast<std::promise<PropertyMap>*>(context->CallbackArea)
        ->set_value(propertiesOf(hconn, options->MsgHandle));
  };
  KXGMO gmo = optionsWith(received_);
  KXCTLO control = KXCTLO_DEFAULT;
  Answer answer;
  KXCB(application_.hconn, KXOP_REGISTER, &callback, input_, &md_, &gmo, &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);
  KXCTL(application_.hconn, KXOP_START, &control, &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);
  EXPECT_TRUE(seen.get_future().get() == everyType);
  // Disconnecting comes before the end of the scope, since the callback still refers to the local
  // promise.
  EXPECT_EQ(application_.disconnect(), done);
}

// KX_TEST_ROUNDS makes a long run of it.
TEST_P(PropertyParts, ThatAreDamagedCostTheirMessageNothingElse) {
  ASSERT_EQ(put({*colour.begin(), {"int32", {KXTYPE_INT32, "abcd"}}, {"null", {KXTYPE_NULL, ""}}}), done);
  // A copy of sound properties is the raw material for each round; the get that follows empties
  // the queue again.
  const standin::Message sound = queueManager_.messages("Q").at(0);
  ASSERT_EQ(get(received_), done);

  // Resizing and changing leave these first 12 bytes of the properties as they are.
  constexpr std::size_t partHeader = 12;
  const char* asked = getenv("KX_TEST_ROUNDS");
  // The fixed seed makes each run draw the same damage.
  std::mt19937 random(1);
  int dropped = 0;
  // A text that atoi reads as 0 runs no round, and the check for dropped messages then fails.
  for (int round = asked != nullptr ? atoi(asked) : 300; round > 0; --round) {
    standin::Message message{std::to_string(round), sound.properties};
    std::string& part = message.properties;
    // One round in four gets a new length between 12 and 11 more than before: 100 bytes become 12
    // to 111, filled up with FF.
    if (random() % 4 == 0) part.resize(partHeader + random() % part.size(), '\xFF');
    // One round in eight changes 200 bytes, the others 0 to 3, so some messages stay sound.
    const unsigned changes = random() % 8 == 0 ? 200 : random() % 4;
    for (unsigned i = 0; i < changes && part.size() > partHeader; ++i)
      part[partHeader + random() % (part.size() - partHeader)] = static_cast<char>(random());
    queueManager_.put("Q", message);

    const Answer answer = get(received_);
    ASSERT_EQ(data_, message.data);
    const PropertyMap properties = in(received_);
    // Damage within a value can go unnoticed, so a success asks nothing of the properties. Reading
    // them above still has to come to its regular end.
    if (answer == done) continue;
    ASSERT_EQ(answer, warned(KXRC_PROPERTIES_DROPPED));
    ASSERT_TRUE(properties.empty());
    ++dropped;
  }
  EXPECT_GT(dropped, 0);
  // A get that drops properties still removes its message, so nothing has piled up.
  EXPECT_EQ(get(received_), failed(KXRC_NO_MSG_AVAILABLE));
}

TEST_P(PropertyParts, ThatAreLongerThanWhatCameAreNoSuccess) {
  ASSERT_EQ(put(colour), done);
  // The length is falsified in the step that brings the message on this road: the answer to a get,
  // or a message sent ahead.
  queueManager_.failNext(road_ == Road::direct ? Step::get : Step::messageAhead,
                         {.numbers = {{Field::propertiesLength, 5000}}});
  EXPECT_EQ(get(received_), failed(KXRC_CONNECTION_BROKEN));
}

}  // namespace
