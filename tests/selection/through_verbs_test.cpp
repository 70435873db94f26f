// Selections over messages whose properties were set by the verbs, and have been to a queue manager and back.
#include <cstdlib>
#include <cstring>

#include "platform/utilities/message_handles.h"
#include "tests/client/properties/property_access.h"
#include "tests/selection/selector.h"

namespace {

// Puts three messages with properties of every type on a queue, gets them back and checks which of
// them each selection picks. The place of a message, 0 to 2, determines its property values and
// its correlation identifier, so the expected picks can be written as a string of places. What the
// evaluator sees is the property block taken from the message handle after the round trip.
template <typename Number>
TypedValue number(std::int32_t type, Number value) {
  return {type, kx::Value::of(type, value).bytes};
}

// One of every type. Each depends on the message's place.
PropertyMap propertiesOfMessage(int place) {
  // The numbers are chosen to be told apart by the cases below: place 1 shifted by 40 bits is
  // 0x10000000000, and 0.25 is exact as a float. Only place 0 has a null property; the others hold
  // an empty string, which is not null.
  return {
      {"string", {KXTYPE_STRING, place == 1 ? "grüße" : "other"}},
      {"boolean", number(KXTYPE_BOOLEAN, std::int32_t{place == 2})},
      {"bytes", {KXTYPE_BYTE_STRING, std::string(2, static_cast<char>(0xA0 + place))}},
      {"int8", number(KXTYPE_INT8, static_cast<std::int8_t>(-place))},
      {"int16", number(KXTYPE_INT16, static_cast<std::int16_t>(-300 * place))},
      {"int32", number(KXTYPE_INT32, -70000 * place)},
      {"int64", number(KXTYPE_INT64, std::int64_t{place} << 40)},
      {"float32", number(KXTYPE_FLOAT32, 0.25F * static_cast<float>(place))},
      {"float64", number(KXTYPE_FLOAT64, 0.1 * place)},
      {"nothing", place == 0 ? TypedValue{KXTYPE_NULL, ""} : TypedValue{KXTYPE_STRING, ""}},
  };
}

class SelectionThroughVerbs : public VerbTest {
 protected:
  SelectionThroughVerbs() { setenv("KXCCSID", "1208", 1); }  // whatever the locale

  void put(int place) {
    KXMD md = KXMD_DEFAULT;
    // Place 1 fills the identifier with C1, which the selection spells out as pairs of digits.
    std::memset(md.CorrelId, 0xC0 + place, sizeof md.CorrelId);
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
    pmo.Version = 3;
    pmo.NewMsgHandle = newHandle(application_.hconn, propertiesOfMessage(place));
    Answer answer;
    KXPUT(application_.hconn, queue_, &md, &pmo, 4, "data", &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
  }

  kx::Message get() {
    kx::Message message;
    KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT | KXGMO_PROPERTIES_IN_HANDLE);
    gmo.Version = 4;
    gmo.MsgHandle = newHandle(KXHCONN_UNBOUND);
    char data[4];
    std::int32_t length = 0;
    Answer answer;
    KXGET(application_.hconn, queue_, &message.descriptor, &gmo, sizeof data, data, &length, &answer.compCode,
          &answer.reason);
    EXPECT_EQ(answer, done);
    // The block is copied while the handle is held, so the message does not depend on it later.
    if (const auto handle =
            kx::zstAcquireMessageHandle(gmo.MsgHandle, nullptr, &answer.compCode, &answer.reason)) {
      message.block.assign(handle->Properties.Data, kx::propertyBlockLength(handle->Properties));
    }
    return message;
  }
};

TEST_F(SelectionThroughVerbs, PicksByPropertiesOfEveryTypeAndByTheCorrelationId) {
  std::vector<kx::Message> messages;
  for (int place = 0; place < 3; ++place) put(place);
  // The messages are taken to come back in the order they were put, so that messages[place] is the
  // one made for that place.
  for (int place = 0; place < 3; ++place) messages.push_back(get());

  // The second string lists the places picked. For int8 < 0 the values are 0, -1 and -2, which
  // gives 12.
  const std::pair<const char*, const char*> cases[] = {
      {"string = 'grüße'", "1"},
      {"NOT boolean", "01"},
      {"bytes = \"0xA2A2\"", "2"},
      {"int8 < 0", "12"},
      {"int16 = -300", "1"},
      {"int32 BETWEEN -140000 AND -70001", "2"},
      {"int64 <> 0x10000000000", "02"},
      {"float32 = 0.25", "1"},
      {"float64 = 0.2", "2"},
      {"nothing IS NULL", "0"},
      {"JMSCorrelationID = 'ID:C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1C1'", "1"},
      {"JMSCorrelationID NOT LIKE 'ID:c0%'", "12"},
  };
  for (const auto& [text, expected] : cases) {
    const kx::Selector selector(text);
    // The code is not compared with rcOk, since equality with a correlation identifier compiles to
    // a match option.
    ASSERT_NE(selector.handle(), nullptr) << text;
    std::string picked;
    for (int place = 0; place < 3; ++place) {
      if (selector.matches(messages[place])) picked += std::to_string(place);
    }
    EXPECT_EQ(picked, expected) << text;
  }
}

}  // namespace
