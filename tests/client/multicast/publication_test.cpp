// What a put refuses, what it writes into its descriptor, and what of descriptor, properties and data
// arrives.
#include <kxclient/kxi.h>
#include <pwd.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <map>
#include <sstream>

#include "platform/common/text.h"
#include "tests/client/multicast/hexadecimal.h"
#include "tests/client/multicast/site.h"
#include "tests/twb/harness/payload.h"

namespace site {
namespace {

using hexadecimal::bytesOf;
using hexadecimal::digitsOf;
using kx::fieldText;
using kx::setField;

// Values of the definition's propertyControl. The first test below expects All to carry fields and
// properties, Reply four fields and the properties, User the properties alone, None and Compat
// neither.
enum Control { Compat = -2, All = -1, None = 0, User = 1, Reply = 2 };

// Takes an array field whole, with its blanks and zero bytes, so that a comparison tells the two
// apart.
template <typename Value>
std::string raw(const Value& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The default comparison includes ccsid, which only a put sends. What get builds keeps the
// default, so an expected value must keep it as well, as "café" does for the given "caf\xE9" in
// 819.
struct Value {
  std::int32_t type;
  std::string bytes;
  std::int32_t ccsid = KXCCSID_UTF8;

  bool operator==(const Value&) const = default;
  // Also writes part of the command in put, through testing::PrintToString, so its form is what
  // the application reads.
  friend std::ostream& operator<<(std::ostream& out, const Value& value) {
    return out << value.type << ":" << digitsOf(value.bytes);
  }
};
using Properties = std::map<std::string, Value>;

// put cuts a version 1 descriptor off at GroupId; this one goes whole.
KXMD versionTwo() {
  KXMD md = KXMD_DEFAULT;
  md.Version = 2;
  return md;
}

struct Message {
  KXMD md = versionTwo();
  std::string data = "data";
  Properties properties = {};
};

// A test shapes the definition, opens, puts on host 1 and gets on host 2. Both applications live
// as long as the test, so one test can go through several definitions, each with a topic of its
// own.
class Publication : public Site {
 protected:
  // Another topic under the definition as it is now. The handles before it stay, and so does the transmitter.
  void open(std::int32_t openOptions = KXOO_SET_ALL_CONTEXT | KXOO_SET_IDENTITY_CONTEXT) {
    // A definition counts when its topic string is first opened, so a string that is still open
    // would keep the old settings.
    topic = "sport/" + std::to_string(++topics_);
    // Subscribing comes first, so that the subscriber is there for the first put. A fatal failure
    // leaves only this function, which is why the tests wrap the call in ASSERT_NO_FATAL_FAILURE.
    ASSERT_EQ(subscriber("subscribe s " + topic + " userdata=mine"), "done");
    ASSERT_EQ(publisher(line("open p", topic, "options=" + std::to_string(openOptions))), "done");
  }

  // Passes descriptor, data and properties in one line and returns the outcome, such as "done" or
  // "2, 2005". The descriptor as the put left it goes back into message, so a second put of the
  // same message starts from there.
  std::string put(Message& message, std::int32_t options = 0, const std::string& settings = "") {
    const std::size_t length = message.md.Version == 1 ? offsetof(KXMD, GroupId) : sizeof(KXMD);
    std::string command =
        line("put-whole p", "md=" + digitsOf(raw(message.md).substr(0, length)),
             "data=" + digitsOf(message.data), "options=" + std::to_string(options), settings);
    for (const auto& [name, value] : message.properties)
      command += " " + name + ":" + testing::PrintToString(value) + ":" + std::to_string(value.ccsid);
    const std::string answer = publisher(command);
    bytesOf(answer.substr(0, 2 * length)).copy(reinterpret_cast<char*>(&message.md), length);
    return answer.substr(2 * length + 1);
  }

  Message get() {
    std::istringstream answer(subscriber("get-whole s"));
    Message got;
    std::string md, data;
    answer >> md >> data;
    EXPECT_EQ(md.size(), 2 * sizeof got.md) << answer.str();
    bytesOf(md).copy(reinterpret_cast<char*>(&got.md), sizeof got.md);
    got.data = bytesOf(data);
    for (std::string word; answer >> word;) {
      // A word has the form name:type:digits. For "a:64:FFFE" type is 2 and value is 5: the name
      // stands before the first colon, std::stoi stops at the second, and the digits begin behind
      // the last.
      const std::size_t type = word.find(':') + 1, value = word.rfind(':') + 1;
      got.properties.emplace(word.substr(0, type - 1),
                             Value{std::stoi(word.substr(type)), bytesOf(word.substr(value))});
    }
    return got;
  }

  // What every delivery adds.
  Properties delivered() const {
    return {{"KXTopicString", {KXTYPE_STRING, topic}}, {"KXSubUserData", {KXTYPE_STRING, "mine"}}};
  }

  Application publisher{*this, 1}, subscriber{*this, 2};
  std::string topic;

 private:
  int topics_ = 0;
};

// ---- Fields and properties ----

std::map<std::string, std::string> travellingFields(const KXMD& md) {
  // CorrelId, PutApplType and PutApplName are not here, because they reach the subscriber with
  // values other than the publisher's, whatever the control.
  return {{"Report", raw(md.Report)},
          {"MsgType", raw(md.MsgType)},
          {"Expiry", raw(md.Expiry)},
          {"Feedback", raw(md.Feedback)},
          {"Encoding", raw(md.Encoding)},
          {"CodedCharSetId", raw(md.CodedCharSetId)},
          {"Format", raw(md.Format)},
          {"Priority", raw(md.Priority)},
          {"Persistence", raw(md.Persistence)},
          {"MsgId", raw(md.MsgId)},
          {"BackoutCount", raw(md.BackoutCount)},
          {"ReplyToQ", raw(md.ReplyToQ)},
          {"ReplyToQMgr", raw(md.ReplyToQMgr)},
          {"PutDate", raw(md.PutDate)},
          {"PutTime", raw(md.PutTime)},
          {"ApplOriginData", raw(md.ApplOriginData)}};
}

// What a subscriber finds where nothing has travelled.
KXMD plainDescriptor() {
  // Starts from zero bytes and not from KXMD_DEFAULT. The four character fields below are blank
  // instead, and raw sees the difference.
  KXMD md{};
  md.MsgType = 8;
  md.Expiry = md.Priority = -1;
  md.Encoding = 546;
  md.Persistence = 2;
  setField(md.Format, {});
  setField(md.PutDate, {});
  setField(md.PutTime, {});
  setField(md.ApplOriginData, {});
  return md;
}

// Each field in travellingFields differs here from plainDescriptor, so one that is lost or arrives
// uninvited shows. ReplyToQMgr is the narrowest case, blanks against zero bytes.
KXMD unusualDescriptor() {
  KXMD md = versionTwo();
  md.Report = 0x100;
  md.MsgType = 1;
  md.Expiry = 6000;
  md.Feedback = 65536;
  md.Encoding = 273;
  md.CodedCharSetId = 819;
  setField(md.Format, "PRICE");
  md.Priority = 7;
  md.Persistence = 1;
  std::memcpy(md.MsgId + 1, "identifier", 10);  // behind a zero byte
  std::memcpy(md.CorrelId, "correlation", 11);
  md.BackoutCount = 3;
  setField(md.ReplyToQ, "ANSWERS");
  setField(md.ReplyToQMgr, {});  // blanks are not the default
  setField(md.PutDate, "20240229");
  setField(md.PutTime, "23595999");
  setField(md.ApplOriginData, "shop");
  return md;
}

TEST_F(Publication, TheControlDecidesWhichFieldsAndPropertiesTravel) {
  const Properties given = {{"text", {KXTYPE_STRING, "caf\xE9", 819}},
                            {"yes", {KXTYPE_BOOLEAN, raw(1)}},
                            {"bytes", {KXTYPE_BYTE_STRING, std::string("\0\xFF", 2)}},
                            {"int8", {KXTYPE_INT8, raw(std::int8_t{-1})}},
                            {"int16", {KXTYPE_INT16, raw(std::int16_t{-300})}},
                            {"int32", {KXTYPE_INT32, raw(-70000)}},
                            {"int64", {KXTYPE_INT64, raw(-5000000000)}},
                            {"float32", {KXTYPE_FLOAT32, raw(0.1F)}},
                            {"float64", {KXTYPE_FLOAT64, raw(0.1)}},
                            {"nothing", {KXTYPE_NULL, ""}}};
  Properties arriving = given;
  arriving["text"] = {KXTYPE_STRING, "café"};
  // The two smaller integers arrive as int32 with their sign: -1 and -300 keep their values.
  arriving["int8"] = {KXTYPE_INT32, raw(-1)};
  arriving["int16"] = {KXTYPE_INT32, raw(-300)};
  // Comes from the put and not from the message; the put below has KXPMO_RETAIN set.
  arriving["KXPubOptions"] = {KXTYPE_INT32, raw(0x200000)};

  for (const Control control : {All, Reply, User, None, Compat}) {
    SCOPED_TRACE(control);
    define([&](auto& definition) { definition.propertyControl = control; });
    ASSERT_NO_FATAL_FAILURE(open());
    Message sent{unusualDescriptor(), "data", given};
    ASSERT_EQ(put(sent, KXPMO_SET_ALL_CONTEXT | KXPMO_RETAIN), "done");
    const Message got = get();

    auto fields = travellingFields(control == All ? unusualDescriptor() : plainDescriptor());
    if (control == Reply)
      for (const char* name : {"MsgType", "MsgId", "ReplyToQ", "ReplyToQMgr"})
        fields[name] = travellingFields(unusualDescriptor())[name];
    Properties properties = delivered();
    if (control != None && control != Compat) properties.insert(arriving.begin(), arriving.end());
    EXPECT_EQ(travellingFields(got.md), fields);
    EXPECT_EQ(got.properties, properties);
    EXPECT_EQ(got.data, "data");
    EXPECT_EQ(raw(got.md.CorrelId).find("correlation"), std::string::npos);
    EXPECT_EQ(got.md.PutApplType, KXAT_MULTICAST);
    EXPECT_EQ(fieldText(got.md.PutApplName), network[1].ipv4());
  }
}

TEST_F(Publication, TheSubscriptionSetsItsOwnFields) {
  ASSERT_NO_FATAL_FAILURE(open());
  const std::string subscribe =
      "subscribe s " + topic + " correlid=subscriber token=account identity=somebody ";
  const struct {
    std::string settings;
    std::int32_t priority;
    const char* correlId;
  } cases[] = {{"priority=2", 2, "subscriber"},
               {"priority=-1", 7, "subscriber"},
               {"options=" + std::to_string(KXSO_KEEP_EMPTY_CORREL_ID), 7, ""}};
  // The subscription's priority wins, -1 or no setting leaves the publisher's 7, and
  // KXSO_KEEP_EMPTY_CORREL_ID leaves CorrelId empty although a correlid is given.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.settings);
    ASSERT_EQ(subscriber(subscribe + c.settings), "done");
    Message sent{unusualDescriptor()};
    ASSERT_EQ(put(sent), "done");
    const KXMD got = get().md;
    EXPECT_EQ(got.Priority, c.priority);
    EXPECT_STREQ(raw(got.CorrelId).c_str(), c.correlId);
    EXPECT_STREQ(raw(got.AccountingToken).c_str(), "account");
    EXPECT_EQ(fieldText(got.ApplIdentityData), "somebody");
    EXPECT_EQ(fieldText(got.UserIdentifier), fieldText(sent.md.UserIdentifier));
  }
}

TEST_F(Publication, OptionsKeepFieldsBack) {
  ASSERT_NO_FATAL_FAILURE(open());
  Message sent{unusualDescriptor()};
  ASSERT_EQ(put(sent, KXPMO_SET_ALL_CONTEXT | KXPMO_NO_REPLY_TO), "done");
  auto fields = travellingFields(unusualDescriptor());
  fields["ReplyToQ"] = fields["ReplyToQMgr"] = std::string(48, '\0');
  EXPECT_EQ(travellingFields(get().md), fields);

  // The same message again, as the first put left it. With this option the put takes none of these
  // fields from it, so the plain ones arrive.
  ASSERT_EQ(put(sent, KXPMO_MD_FOR_OUTPUT_ONLY), "done");
  EXPECT_EQ(travellingFields(get().md), travellingFields(plainDescriptor()));
}

TEST_F(Publication, ManyPropertiesWithLongNamesArriveWhole) {
  ASSERT_NO_FATAL_FAILURE(open());
  Message sent;
  Properties arriving = delivered();
  for (int number = 0; number < 100; ++number) {
    const std::string name = std::string(100, 'n') + std::to_string(number);
    // 0xA4 is the euro sign in 923 and takes three bytes in UTF-8. The names alone come to more
    // than 10,000 bytes.
    sent.properties[name] = {KXTYPE_STRING, "\xA4" + std::to_string(number), 923};
    arriving[name] = {KXTYPE_STRING, "€" + std::to_string(number)};
  }
  ASSERT_EQ(put(sent), "done");
  EXPECT_EQ(get().properties, arriving);
}

TEST_F(Publication, ThePropertyBlockOnTheWireHasItsFormat) {
  define([](auto& definition) { definition.propertyControl = Reply; });
  ASSERT_NO_FATAL_FAILURE(open());
  // With Reply the block begins with MsgType and MsgId, which carry type codes and no names, then
  // KXPubOptions, then these four. An int16 goes as four bytes, a float32 as eight: 1.5 becomes
  // 3FF8000000000000. The first length is the sum: 8 for the head and 18 + 38 + 18 + 19 + 24 + 23
  // + 17 for the entries make 165, or A5.
  Message sent{.properties = {{"a", {KXTYPE_INT16, raw(std::int16_t{-2})}},
                              {"bc", {KXTYPE_INT64, raw(0x0102030405060708)}},
                              {"d", {KXTYPE_FLOAT32, raw(1.5F)}},
                              {"e", {KXTYPE_STRING, "hi"}}}};
  sent.md.MsgType = 1;
  std::memset(sent.md.MsgId, 0xAB, sizeof sent.md.MsgId);
  ASSERT_EQ(put(sent, KXPMO_RETAIN), "done");

  // Length, count, 0; then for each: length, type, type code, identifier, name and value behind their
  // lengths.
  const harness::Bytes content = harness::fromHex(
      "000000A5 0007 0000"
      "00000012 01 07 FC16 0000 00000004 00000001"
      "00000026 04 01 FC0E 0000 00000018 ABABABABABABABABABABABABABABABABABABABABABABABAB"
      "00000012 01 07 FBE3 0000 00000004 00200000"
      "00000013 01 07 0000 0001 61 00000004 FFFFFFFE"
      "00000018 02 08 0000 0002 6263 00000008 0102030405060708"
      "00000017 03 09 0000 0001 64 00000008 3FF8000000000000"
      "00000011 04 02 0000 0001 65 00000002 6869"
      "64617461");
  const auto frame = network.wire().waitFor([](const auto& each) { return each.is(harness::Type::odata); });
  ASSERT_TRUE(frame);
  const harness::Payload payload = payloadOf(frame->packet());
  EXPECT_EQ(payload.format, harness::Format::withProperties);
  ASSERT_EQ(payload.contents.size(), 1U);
  EXPECT_EQ(digitsOf(payload.contents[0]), digitsOf(content));
}

TEST_F(Publication, SeveralBuffersAreOnePublication) {
  ASSERT_NO_FATAL_FAILURE(open());
  Message sent{.data = "one and two"};
  ASSERT_EQ(put(sent, 0, "cut=4"), "done");
  EXPECT_EQ(get().data, "one and two");
  // The data came by multicast and not through the queue manager.
  EXPECT_EQ(queueManager->requests(standin::Step::put), 0);
}

// ---- Conversion ----

std::string times(int count, std::string_view text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

TEST_F(Publication, TextIsConvertedAsTheDefinitionSays) {
  const struct {
    std::int32_t from, to, encoding;
    std::string character, converted;
  } cases[] = {{5348, 1208, -1, "\x80", "€"},
               {819, 1392, -1, "\xA1", "\x81\x30\x84\x33"},  // more than the first buffer holds
               {1208, 1200, 273, "€", "\x20\xAC"},
               {1200, -4, 273, "\xAC\x20", "\x20\xAC"}};
  // In a definition -1 yields the encoding 546 and -4 the publisher's character set. The last case
  // therefore stays in 1200 and only swaps its bytes, AC 20 to 20 AC. In the second, 1000 bytes
  // grow to 4000.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.to);
    define([&](auto& definition) {
      std::tie(definition.ccsid, definition.encoding) = std::pair(c.to, c.encoding);
    });
    ASSERT_NO_FATAL_FAILURE(open());
    Message sent{.data = times(1000, c.character)};
    setField(sent.md.Format, KXFMT_STRING);
    sent.md.CodedCharSetId = c.from;
    ASSERT_EQ(put(sent), "done");
    // The conversion works on what is sent and leaves the caller's descriptor as it was.
    EXPECT_EQ(std::pair(sent.md.CodedCharSetId, sent.md.Encoding), std::pair(c.from, 546));

    const Message got = get();
    EXPECT_EQ(got.data, times(1000, c.converted));
    EXPECT_EQ(got.md.CodedCharSetId, c.to == -4 ? c.from : c.to);
    EXPECT_EQ(got.md.Encoding, c.encoding == -1 ? 546 : c.encoding);
  }
}

TEST_F(Publication, AWarningOfTheConversionStandsUnlessThePutFails) {
  define([](auto& definition) { definition.ccsid = 1208; });
  ASSERT_NO_FATAL_FAILURE(open());
  // Data in the format PRICE is not converted, and a put that succeeds warns with 2119. This one
  // fails, so 2567 is reported in its place. The get below finds the second message first, so
  // nothing of this one went out.
  Message refused{unusualDescriptor(), "refused", {{"empty", {KXTYPE_STRING, ""}}}};
  EXPECT_EQ(put(refused), "2, 2567");
  Message sent{unusualDescriptor(), "\xE9", {{"number", {KXTYPE_INT32, raw(1)}}}};
  EXPECT_EQ(put(sent), "1, 2119");
  const Message got = get();
  EXPECT_EQ(got.data, "\xE9");
  EXPECT_EQ(got.md.CodedCharSetId, 819);

  // A character set that cannot be used is no warning: the put itself fails. The new open has to
  // follow, for the definition is read there.
  define([](auto& definition) { definition.ccsid = 4711; });
  ASSERT_NO_FATAL_FAILURE(open());
  EXPECT_EQ(put(sent), "2, 2115");
}

// ---- The verb ----

TEST_F(Publication, APutThatIsRefusedPublishesNothing) {
  // Opened without context options, which is why the last two cases end in 2096 and 2095.
  ASSERT_NO_FATAL_FAILURE(open(0));
  const struct {
    int reason;
    void (*change)(Message&) = [](Message&) {};
    std::int32_t options = 0;
    const char* settings = "";
  } cases[] = {{2005, [](Message& m) { m.data = ""; }},
               {.reason = 2173, .settings = "version=4"},
               {.reason = 2154, .settings = "records=1"},
               {.reason = 2046, .options = KXPMO_SYNCPOINT},
               {.reason = 2046, .options = KXPMO_PASS_ALL_CONTEXT},
               {2014, [](Message& m) { m.md.Feedback = -1; }},
               {2014, [](Message& m) { m.md.Feedback = 1000000000; }},
               {2029, [](Message& m) { m.md.MsgType = 0; }},
               {2026, [](Message& m) { m.md.Version = KXMD_LAST_VERSION + 1; }},
               {2562, [](Message& m) { m.md.MsgFlags = 0x12; }},
               {2443, [](Message& m) { m.md.MsgFlags = 0x4; }},
               {.reason = 2096, .options = KXPMO_SET_IDENTITY_CONTEXT},
               {.reason = 2095, .options = KXPMO_SET_ALL_CONTEXT}};
  for (const auto& c : cases) {
    Message refused;
    c.change(refused);
    EXPECT_EQ(put(refused, c.options, c.settings), "2, " + std::to_string(c.reason));
  }
  Message good{.data = "good"};
  ASSERT_EQ(put(good, 0, "version=1 records=1"), "done");  // that version ends before the count
  // The first message to arrive is the good one, so none of the refused ones went out.
  EXPECT_EQ(get().data, "good");
}

std::string dateOf(std::time_t time) {
  char date[9];
  std::strftime(date, sizeof date, "%Y%m%d", std::gmtime(&time));
  return date;
}

TEST_F(Publication, ThePutFillsInWhatAQueueManagerWould) {
  ASSERT_NO_FATAL_FAILURE(open());
  Message sent{.md = KXMD_DEFAULT};
  ASSERT_EQ(sent.md.Version, 1);
  // Taken before the put, because midnight in UTC may fall between the put and the comparison.
  const std::string dayBefore = dateOf(std::time(nullptr));
  ASSERT_EQ(put(sent, KXPMO_NEW_CORREL_ID), "done");
  const KXMD& md = sent.md;

  EXPECT_TRUE(raw(md.MsgId).starts_with("CM") && raw(md.MsgId).ends_with(std::string("\0\0\1", 3)));
  // Both identifiers come from one count: 1 for the message, 2 for the correlation.
  EXPECT_EQ(raw(md.CorrelId), raw(md.MsgId).substr(0, 23) + '\2');
  EXPECT_EQ(fieldText(md.PutApplName), "multicast_application");
  EXPECT_EQ(md.PutApplType, KXAT_CLIENT);
  EXPECT_TRUE(raw(md.PutDate) == dayBefore || raw(md.PutDate) == dateOf(std::time(nullptr)));
  EXPECT_EQ(raw(md.PutTime).find_first_not_of("0123456789"), std::string::npos);
  EXPECT_EQ(fieldText(md.UserIdentifier), std::string(getpwuid(geteuid())->pw_name).substr(0, 12));
  const std::string user = std::to_string(geteuid());
  // 32 bytes: for the user 1000 a length of 4, "1000", 26 zero bytes and the octal 13, which is
  // 11.
  EXPECT_EQ(raw(md.AccountingToken),
            static_cast<char>(user.size()) + user + std::string(30 - user.size(), '\0') + '\13');
  EXPECT_EQ(md.Persistence, KXPER_NOT_PERSISTENT);
  EXPECT_EQ(md.CodedCharSetId, 0);

  const Message got = get();
  EXPECT_EQ(raw(got.md.MsgId) + raw(got.md.PutTime), raw(md.MsgId) + raw(md.PutTime));
  // The publisher's own descriptor keeps 0, but the one that arrives names a character set.
  EXPECT_GT(got.md.CodedCharSetId, 0);
}

TEST_F(Publication, ContextAndIdentifierFollowTheOptions) {
  ASSERT_NO_FATAL_FAILURE(open());
  // Sums up a put in one line: identifier, PutApplType, date, user, and the origin and identity
  // data. The zero byte inside each of the last two ends its text, so "a\0bc" comes back as a and
  // three blanks.
  const auto after = [&](std::int32_t options) {
    Message sent{unusualDescriptor()};
    std::memcpy(sent.md.ApplOriginData, "a\0bc", 4);
    std::memcpy(sent.md.ApplIdentityData, "me\0x", 4);
    setField(sent.md.UserIdentifier, "somebody");
    EXPECT_EQ(put(sent, options), "done");
    const KXMD& md = sent.md;
    return line(raw(md.MsgId).starts_with("CM") ? "new" : "same", md.PutApplType,
                raw(md.PutDate) == "20240229"   ? "same"
                : fieldText(md.PutDate).empty() ? "none"
                                                : "today",
                fieldText(md.UserIdentifier) == "somebody" ? "same"
                : fieldText(md.UserIdentifier).empty()     ? "none"
                                                           : "own",
                "[" + raw(md.ApplOriginData) + "|" + raw(md.ApplIdentityData).substr(0, 4) + "]");
  };
  EXPECT_EQ(after(0), "same 11 today own [    |    ]");
  // With KXPMO_ASYNC_RESPONSE the date comes back blank, not as today.
  EXPECT_EQ(after(KXPMO_NEW_MSG_ID | KXPMO_ASYNC_RESPONSE), "new 11 none own [    |    ]");
  EXPECT_EQ(after(KXPMO_NO_CONTEXT), "same 0 none none [    |    ]");
  EXPECT_EQ(after(KXPMO_SET_IDENTITY_CONTEXT), "same 11 today same [    |me  ]");
  // PutApplType is now the caller's: the 0 that the descriptor held.
  EXPECT_EQ(after(KXPMO_SET_ALL_CONTEXT), "same 0 same same [a   |me  ]");
}

}  // namespace
}  // namespace site
