// What a verb leaves for whoever looks for a fault: its trace and the connection's call history.
#include "platform/common/trace.h"

#include <array>
#include <filesystem>
#include <mutex>

#include "lib/client/records/connection_record.h"
#include "lib/kxi/exported_verbs.h"
#include "tests/client/properties/property_access.h"
#include "tests/client/verbs/every_verb.h"

namespace {

using Lines = std::vector<std::string>;

class Traces : public VerbTest {
 protected:
  void prepare() override { queueManager_.defineTopic("PRICES", "prices"); }

  // Of one function, or with an empty name of all that the client does.
  Lines traceOf(std::string_view function, auto verb) {
    std::mutex mutex;
    Lines lines;
    const std::string head = function.empty() ? " 20." : " " + std::string(function) + " ";
    kx::setTraceSink([&](std::string_view line) {
      const std::lock_guard lock(mutex);
      const auto at = line.find(head);
      if (at != line.npos) lines.emplace_back(line.substr(at + head.size()));
    });
    verb();
    kx::setTraceSink({});
    return lines;
  }
  // The verbs whose heads end with this mark.
  static Lines verbsWith(std::string_view mark, const Lines& lines) {
    Lines verbs;
    for (const std::string& line : lines)
      if (line.ends_with(mark))
        verbs.push_back(line.substr(line.find(' ') + 1, line.size() - line.find(' ') - 1 - mark.size()));
    return verbs;
  }
  static std::size_t outcomesIn(const Lines& lines) {
    return static_cast<std::size_t>(
        std::ranges::count_if(lines, [](const std::string& line) { return line.ends_with(" Reason:"); }));
  }
  static bool isDump(std::string_view line) { return line.starts_with("0000"); }

  const kx::RKXC& connection() const { return *kx::xihQueryThreadEntry2()->connectionChain; }
};

TEST_F(Traces, OfAPutTellItsArgumentsAndItsOutcome) {
  Lines lines = traceOf("20.77", [&] { application_.put(queue_, "data"); });
  std::erase_if(lines, isDump);
  char activity[200];
  std::snprintf(activity, sizeof activity,
                "KXI:KXPUT HConn=%08X HObj=%08X BufLen=00000004 rc=00000000 SYNCP(NO) PERS(NO)",
                application_.hconn, queue_);
  EXPECT_EQ(lines, (Lines{"entry",
                          "__________",
                          "KXPUT >>",
                          "Hconn:",
                          "Hobj:",
                          "Msgdesc:",
                          "Putmsgopts:",
                          "Bufferlength:",
                          "Bufferaddress:",
                          "Buffer:",
                          "Compcode      : Output Parm",
                          "Reason        : Output Parm",
                          "__________",
                          "KXPUT <<",
                          "Hconn         : Input  Parm",
                          "Hconn:",
                          "Hobj          : Input  Parm",
                          "Hobj:",
                          "Msgdesc:",
                          "Putmsgopts:",
                          "Bufferlength  : Input  Parm",
                          "Buffer        : Input  Parm",
                          "Compcode:",
                          "Reason:",
                          activity,
                          "exit rc=00000000"}));
}

TEST_F(Traces, OfEveryVerbReachFromItsArgumentsToItsOutcome) {
  kx::xihProcess.traceDetail = true;
  for (const VerbCall& verb : everyVerb()) {
    SCOPED_TRACE(verb.name);
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_), done);
    const Lines lines = traceOf("", [&] { EXPECT_EQ(verb.call(application_, queue_), done); });
    const Lines begun = verbsWith(" >>", lines);
    EXPECT_FALSE(begun.empty());
    EXPECT_EQ(begun, verbsWith(" <<", lines));
    EXPECT_EQ(outcomesIn(lines), begun.size());
  }
  kx::xihProcess.traceDetail = false;
}

TEST_F(Traces, OfPropertiesTellTheirNamesAndValues) {
  const KXHCONN hconn = application_.hconn;
  const Lines lines = traceOf("", [&] {
    KXHMSG handle = newHandle(hconn, {{"colour", {KXTYPE_STRING, "red"}}});
    EXPECT_EQ(propertiesOf(hconn, handle).size(), 1U);
    KXCHARV name = propertyName("colour");
    KXMD md = KXMD_DEFAULT;
    KXMHBO toBuffer = KXMHBO_DEFAULT;
    KXBMHO fromBuffer = KXBMHO_DEFAULT;
    KXDMPO deletion = KXDMPO_DEFAULT;
    KXDMHO end = KXDMHO_DEFAULT;
    char buffer[200];
    std::int32_t length = 0, left = 0;
    Answer answer;
    KXMHBUF(hconn, handle, &toBuffer, &name, &md, sizeof buffer, buffer, &length, &answer.compCode,
            &answer.reason);
    EXPECT_EQ(answer, done);
    KXBUFMH(hconn, handle, &fromBuffer, &md, length, buffer, &left, &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    KXDLTMP(hconn, handle, &deletion, &name, &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
    KXDLTMH(hconn, &handle, &end, &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, done);
  });
  const Lines verbs{"KXCRTMH", "KXSETMP", "KXINQMP", "KXINQMP", "KXMHBUF", "KXBUFMH", "KXDLTMP", "KXDLTMH"};
  EXPECT_EQ(verbsWith(" >>", lines), verbs);
  EXPECT_EQ(verbsWith(" <<", lines), verbs);
  EXPECT_EQ(outcomesIn(lines), verbs.size());
  for (const char* dumped : {"|colour|", "|red|"})
    EXPECT_NE(std::ranges::find_if(lines, [&](const auto& line) { return line.ends_with(dumped); }),
              lines.end());
}

TEST_F(Traces, ShowOfAMessageWhatTheSettingAllows) {
  const auto dumped = [&](std::int32_t setting) {
    kx::xihProcess.traceDataLength = setting;
    const Lines lines = traceOf("20.77", [&] { application_.put(queue_, std::string(200, 'x')); });
    const auto first = std::find(lines.begin(), lines.end(), "Buffer:") + 1;
    const auto end = std::find(first, lines.end(), "Compcode      : Output Parm");
    Lines shown(first, end);
    for (std::string& line : shown) line = line.substr(0, line.find(' '));
    return shown;
  };
  EXPECT_EQ(dumped(0), Lines{"<"});
  EXPECT_EQ(dumped(20), (Lines{"00000000", "00000010"}));
  EXPECT_EQ(dumped(-1).size(), 13U);
  const Lines bothEnds{"00000000", "00000010", "00000020", "00000030", "..............",
                       "00000000", "00000010", "00000020", "00000030"};
  EXPECT_EQ(dumped(-2), bothEnds);
}

// A reply of a type that nobody expects leaves a failure record, and ends the session with its last segments.
class RecordsWithoutData : public VerbTest {
 protected:
  RecordsWithoutData() : VerbTest({.conversationsPerSocket = 0}) {}
  void prepare() override {
    setenv("ZVT_TRACE", ("on,detail,data=0,file=" + directory_.file("trace")).c_str(), 1);
    directory_.write("client.ini", "TCP:\n  CommsTraceBufferSize=100000\n");
  }
  static bool showsMessage(std::string_view text) {
    return std::ranges::any_of(std::array{"@@@", "404040", "40 40 40"},
                               [&](std::string_view part) { return text.find(part) != text.npos; });
  }
};

TEST_F(RecordsWithoutData, HoldNoWordOfAMessage) {
  constexpr std::size_t type = 9;
  std::string message(200, '@');
  ASSERT_EQ(application_.put(queue_, message), done);
  ASSERT_EQ(application_.get(queue_, &message), done);
  ASSERT_EQ(application_.put(queue_, message), done);
  queueManager_.failNext(standin::Step::get, {.edit = [](standin::Bytes& reply) { reply[type] = 0x96; }});
  EXPECT_EQ(application_.get(queue_, &message).compCode, KXCC_FAILED);

  std::string kinds;
  for (const char* kind : {"trace", "failures.", "R"}) {
    for (const auto& file : std::filesystem::recursive_directory_iterator(directory_.path())) {
      if (!file.is_regular_file() || !file.path().filename().string().starts_with(kind)) continue;
      kinds += kind;
      EXPECT_FALSE(showsMessage(directory_.read(file.path().lexically_relative(directory_.path()).string())))
          << file.path();
    }
  }
  EXPECT_EQ(kinds, "tracefailures.R");
}

TEST_F(Traces, TellThatAnArgumentIsMissing) {
  const Lines lines = traceOf("20.79", [&] {
    KXPUT1(application_.hconn, nullptr, nullptr, nullptr, 0, nullptr, &application_.answer.compCode,
           &application_.answer.reason);
  });
  for (const char* line : {"Objdesc: NULL", "Msgdesc: NULL", "Putmsgopts: NULL", "NULL"})
    EXPECT_NE(std::find(lines.begin(), lines.end(), line), lines.end()) << line;
  char activity[200];
  std::snprintf(activity, sizeof activity,
                "KXI:KXPUT1 HConn=%08X rc=0000087D ObjType=FFFFFFFF ObjName=(null)", application_.hconn);
  ASSERT_GE(lines.size(), 2U);
  EXPECT_EQ(lines[lines.size() - 2], activity);
}

TEST_F(Traces, AreKeptShortInTheCallHistory) {
  const auto before = connection().History.Position;
  application_.put(queue_, "data");
  application_.put1("NOWHERE", "data");
  const std::uint32_t thread = kx::xihQueryThreadEntry2()->threadNumber;
  const std::uint32_t* words = connection().History.Words.get() + before;
  EXPECT_EQ(words[0], 0x2D000000 + thread);
  EXPECT_EQ(words[1], static_cast<std::uint32_t>(queue_));
  EXPECT_EQ(words[2], static_cast<std::uint32_t>(KXPMO_NO_SYNCPOINT));
  EXPECT_EQ(words[3], 4U);
  EXPECT_EQ(words[4], 0x2E000000U);
  EXPECT_EQ(words[7], 0x2F000000 + thread);
  EXPECT_EQ(words[10], 0x3F000000 + thread);
  EXPECT_EQ(words[11], 0x48574F4EU);  // the start of the name
  EXPECT_EQ(words[20], 0x40000000 + thread);
  EXPECT_EQ(words[25], 0x30020000U + KXRC_OBJECT_NAME_UNKNOWN);
}

TEST_F(Traces, OfACallbackVerbKeepTheThirdWordOfItsExtension) {
  const kx::CallHistory& history = connection().History;
  const auto start = history.Position;
  const std::int32_t extension[]{1, 2, 77};
  Answer answer;
  reqKXCB(application_.hconn, KXOP_SUSPEND, nullptr, extension, queue_, nullptr, nullptr, &answer.compCode,
          &answer.reason);
  EXPECT_EQ(history.Words[start + 2], 77U);
}

TEST_F(Traces, DoNotFollowALengthThatThePutRefuses) {
  const std::vector<char> data(10);
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = KXPMO_DEFAULT;
  Answer answer;
  const Lines lines = traceOf("20.77", [&] {
    KXPUT(application_.hconn, queue_, &md, &pmo, INT32_MAX, data.data(), &answer.compCode, &answer.reason);
  });
  EXPECT_EQ(answer, failed(KXRC_DATA_LENGTH_INVALID));
  EXPECT_EQ(std::ranges::count(lines, "< Data suppressed >"), 1);
}

}  // namespace
