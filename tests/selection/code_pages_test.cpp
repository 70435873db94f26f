// Which character sets selections may be written in, and what a name is in each.
#include <atomic>
#include <thread>

#include "base/src/selection/character_classes.h"
#include "platform/common/code_pages.h"
#include "tests/selection/texts.h"

namespace kx {
namespace {

constexpr std::int32_t singleByteCcsids[] = {
    37,   273,  277,  278,  280,  284,  285,  290,  297,  420,  424,  437,  500,  720,  737,  775,  813,
    819,  838,  850,  852,  855,  856,  857,  860,  863,  864,  865,  866,  867,  868,  869,  870,  871,
    874,  875,  878,  912,  913,  915,  916,  918,  921,  923,  1006, 1025, 1026, 1047, 1051, 1089, 1097,
    1098, 1112, 1129, 1130, 1132, 1133, 1137, 1140, 1250, 1251, 1252, 1253, 1255, 1256, 1257, 1258, 1275,
    1280, 1281, 1282, 1283, 4899, 4909, 4971, 5346, 5347, 5348, 5349, 5350, 5351, 5352, 5353, 5354, 12712};

// As "24 41-5A".
std::string rangesOf(const std::bitset<0x10000>& members) {
  std::string text;
  for (unsigned byte = 0; byte <= 0xFF; ++byte) {
    const bool begins = members[byte] && (byte == 0 || !members[byte - 1]);
    const bool ends = members[byte] && !members[byte + 1];
    char digits[8];
    std::snprintf(digits, sizeof digits, "%c%02X", begins ? ' ' : '-', byte);
    if (begins || ends) text += digits;
  }
  return text.substr(1);
}

const IdentifierClasses& classesOf(std::int32_t ccsid) {
  const IdentifierClasses* classes = nullptr;
  if (ksiCheckCCSID(ccsid, &classes) != rcOk) throw std::invalid_argument("no classes");
  return *classes;
}

TEST(SelectionNames, AreThoseOfUnicode4) {
  EXPECT_EQ(classesOf(1208).first.count(), 45951);
  EXPECT_EQ(classesOf(13488).following.count(), 46909);
  EXPECT_EQ(rangesOf(classesOf(850).first), "24 41-5A 5F 61-7A 80-9D 9F-A7 B5-B7 BD-BE C6-C7 CF-D8 DE E0-ED");
  EXPECT_EQ(rangesOf(classesOf(850).following),
            "00-08 0E-19 1B-1C 24 2E 30-39 41-5A 5F 61-7A 7F-9D 9F-A7 B5-B7 BD-BE C6-C7 CF-D8 DE E0-ED F0");
  EXPECT_EQ(rangesOf(classesOf(819).first), "24 41-5A 5F 61-7A A2-A5 AA B5 BA C0-D6 D8-F6 F8-FF");
  EXPECT_EQ(rangesOf(classesOf(1252).first),
            "24 41-5A 5F 61-7A 83 88 8A 8C 9A 9C 9F A2-A5 AA B5 BA C0-D6 D8-F6 F8-FF");
  EXPECT_EQ(rangesOf(classesOf(5348).first & ~classesOf(1252).first), "80 8E 9E");
  EXPECT_EQ(classesOf(5348).following, classesOf(1252).following);
  EXPECT_EQ(rangesOf(classesOf(37).following),
            "00-04 06-0A 0E-1B 20-24 26-3F 42-4B 51-59 5B 62-69 6D 70-78 80-89 8C-8E 91-9C 9E-A0 A2-A9 AC-AE "
            "B1-B2 C1-CF D1-D9 DB-DF E2-E9 EB-F9 FB-FF");
}

TEST(SelectionNames, MustBeWellFormedAndFitAProperty) {
  for (const char* name : {"\xC3\x28", "a\xC0\x80", "a\xE0\x80\x80", "a\xED\xA0\x80", "😀", "a\xEF\xBF\xBF"}) {
    EXPECT_EQ(Selector(std::string(name) + " = 1").code(), rcSelectionSyntaxError) << name;
  }
  EXPECT_EQ(Selector("1 = a\xE4\xB8").code(), rcSelectionSyntaxError);
  EXPECT_EQ(Selector(std::string(longestPropertyName, 'a')).code(), rcOk);
  EXPECT_EQ(Selector(std::string(longestPropertyName + 1, 'a')).code(), rcSelectionSyntaxError);
  EXPECT_EQ(Selector(std::string(longestPropertyName / 2 + 1, '\xE9'), 819).code(), rcSelectionSyntaxError);

  EXPECT_TRUE(Selector(inCcsid("一\u3000=\u20281", 1200), 1200).matches({{"一", 1}}));
  EXPECT_EQ(Selector(inCcsid("a =\u00A01", 1200), 1200).code(), rcSelectionSyntaxError);
}

TEST(SelectionCodePages, AllThatCanBeConvertedAreRead) {
  const Message message{{"A", 1}};
  for (const std::int32_t ccsid : singleByteCcsids) {
    const Selector selector(inCcsid("A = 1", ccsid), ccsid);
    EXPECT_TRUE(selector.handle() != nullptr && selector.matches(message)) << ccsid;
  }
  for (const std::int32_t ccsid : {425,  806,  833,  836,  880,  891,  897,  903,  904,  924,
                                   1027, 1040, 1041, 1042, 1043, 1046, 1115, 8612, 9048, 9061}) {
    EXPECT_EQ(Selector("A = 1", ccsid).code(), rcSelectionCcsidInvalid) << ccsid;
  }
}

TEST(SelectionCodePages, ThoseWithoutAnEngineAreConvertedFirst) {
  EXPECT_TRUE(Selector(inCcsid("kana like 'ｱ_'", 290), 290).matches({{"kana", "ｱｲ"}}));
  EXPECT_TRUE(Selector(inCcsid("名前 LIKE '表_'", 943), 943).matches({{"名前", "表示"}}));
  EXPECT_TRUE(Selector(inCcsid("größe = 1", 1141), 1141).matches({{"größe", 1}}));
  EXPECT_EQ(Selector("a = '\x81", 943).code(), rcSelectionCcsidInvalid);
}

TEST(SelectionCodePages, TheDefaultIsThatOfTheProcess) {
  settleProcessCcsid(500);
  // The second time its class is known already.
  for (const std::int32_t given : {KXCCSID_PROCESS, KXCCSID_DEFAULT}) {
    EXPECT_TRUE(Selector(inCcsid("a = 1", 500), given).matches({{"a", 1}}));
  }
  xihProcess.codePage = ProcessCodePage{};
}

TEST(SelectionThreads, ShareAHandleWhileOthersCompileInNewCodePages) {
  constexpr int threadsOfEachKind = 8;
  const Selector shared(inCcsid("n BETWEEN 0 AND 3 AND name LIKE 'é%' AND name IN ('a', 'éa')", 1200), 1200);
  std::atomic<int> compiling = threadsOfEachKind;
  std::vector<std::jthread> threads;
  for (int number = 0; number < threadsOfEachKind; ++number) {
    threads.emplace_back([&, number] {
      const Message message{{"n", number}, {"name", "éa"}};
      do ASSERT_EQ(shared.matches(message), number <= 3);
      while (compiling > 0);
    });
    threads.emplace_back([&] {
      for (const std::int32_t ccsid : {273, 437, 852, 866, 1047, 1250, 1251, 5349}) {
        EXPECT_TRUE(Selector(inCcsid("A = 1", ccsid), ccsid).matches({{"A", 1}}));
      }
      --compiling;
    });
  }
}

}  // namespace
}  // namespace kx
