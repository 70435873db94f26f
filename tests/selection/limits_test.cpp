// Texts that are bad, huge or random.
#include <pthread.h>

#include <functional>
#include <random>

#include "tests/selection/texts.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

// Feeds the parser and the evaluator texts that are malformed, very large or random. Refusals are
// checked by exact code and missing handle, and sizes are tried on both sides of what compiles, on
// a thread whose stack is kept small. Damage then alters good texts and property blocks at random,
// where the tests ask only that the outcome is consistent and nothing crashes.
void onSmallStack(std::function<void()> work) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
#ifndef __SANITIZE_THREAD__  // which needs more than this for itself
  // With 512 KiB, recursion that grows with the text would overflow here even if a usual main
  // stack had room for it.
  pthread_attr_setstacksize(&attributes, 512 * 1024);
#endif
  const auto run = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
  // The thread works through a pointer to work, which lives in this frame, so the join must come
  // before the return.
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

// The address sanitizer tells when a refusal leaves anything allocated.
TEST(SelectionRefusals, HaveTheirCodesAndNoHandle) {
  // The fourth field of each case is the length handed over: 5 covers a = 1, and 7 takes in the
  // blanks behind it.
  char text[] = "a = 1  ", blanks[] = " \t\n", zeros[4] = {}, broken[] = "a = = 1", never[] = "1 = 2";
  const struct {
    KXCHARV text;
    std::uint32_t code;
    Precedence precedence = Precedence::standardFirst;
  } cases[] = {
      {{nullptr, 0, 0, 0, 1208}, 0x20807319},
      {{text, 0, 0, -1, 1208}, 0x20807319},
      {{blanks, 0, 0, 3, 1208}, 0x20807319},
      {{zeros, 0, 0, 4, 1208}, 0x20807319},
      {{text, 0, 0, 5, 1208}, 0x20807324, Precedence::extendedOnly},
      {{broken, 0, 0, 7, 1208}, 0x2000099B},
      {{never, 0, 0, 5, 1208}, 0x200009C8},
      {{text, 0, 0, 0, 1208}, 0x208009D7},
      {{nullptr, 0, 0, 5, 1208}, 0x208009D7},
      {{text, 0, 0, 7, 1200}, 0x208009D7},
      {{text, 0, 0, 5, 64999}, 0x2000083F},
      {{text, 0, 0, 5, -7}, 0x2000083F},
  };
  for (const auto& [given, expected, precedence] : cases) {
    ResultCode code = rcOk;
    EXPECT_EQ(ksiParseSelector(given, false, precedence, &code), nullptr);
    EXPECT_EQ(code, resultCode(expected))
        << "length " << given.StringLength << " in " << given.CodedCharSetId;
  }
  dataDirectory();
  EXPECT_EQ(ksiEvaluateSelector(nullptr, nullptr, 0, nullptr, 0, nullptr), 0);
  ksiFreeSelector(nullptr);
}

TEST(SelectionLimits, WhatCompilesCanBeEvaluatedOnASmallStack) {
  onSmallStack([] {
    const Message message{{"a", 1}, {"s", "last"}};
    // This makes 148 comparisons joined by OR. One more is refused below.
    EXPECT_TRUE(Selector(repeated("a = 0 OR ", 147) + "a = 1").matches(message));
    EXPECT_TRUE(Selector("s IN (" + repeated("'other', ", 3999) + "'last')").matches(message));
    // Since a is 1, the 20000 ones before it bring the sum to 20001.
    EXPECT_TRUE(Selector(repeated("1 + ", 20000) + "a = 20001").matches(message));

    EXPECT_EQ(Selector(repeated("a = 0 OR ", 148) + "a = 1").code(), rcSelectionSyntaxError);
    EXPECT_EQ(Selector("s IN (" + repeated("'other', ", 5000) + "'last')").code(), rcSelectionSyntaxError);
    EXPECT_EQ(Selector(repeated("(", 100000)).code(), rcSelectionSyntaxError);
    EXPECT_EQ(Selector(repeated("a + ", 99999) + "a").code(), rcSelectionSyntaxError);
  });
}

// The thousand %a pairs all find a place, and then %b fails. A matcher that went back to try other
// places would face an astronomical number of combinations.
TEST(SelectionLimits, LikeNeverGoesBack) {
  const Selector selector("s LIKE '" + repeated("%a", 1000) + "%b'");
  EXPECT_FALSE(selector.matches({{"s", std::string(100000, 'a')}}));
  EXPECT_TRUE(selector.matches({{"s", std::string(100000, 'a') + "b"}}));
}

class Damage {
 public:
  std::string operator()(std::string bytes) {
    // The test for empty bytes also guards below, which would divide by zero if an erasure had
    // left nothing.
    for (std::size_t changes = 1 + below(3); changes > 0 && !bytes.empty(); --changes) {
      const std::size_t place = below(bytes.size());
      switch (below(4)) {
        case 0: bytes[place] = static_cast<char>(below(256)); break;
        case 1: bytes[place] = bytes[below(bytes.size())]; break;
        // Runs of even length keep a two-byte text even, unless its end cuts them short, so that
        // not everything fails for its length alone.
        case 2: bytes.erase(place, 2 * below(4)); break;
        default: bytes.insert(place, bytes.substr(below(bytes.size()), 2 * below(6)));
      }
    }
    return bytes;
  }
  std::string noise() {
    std::string bytes(1 + below(24), '\0');
    for (char& byte : bytes) byte = static_cast<char>(below(256));
    return bytes;
  }

 private:
  std::size_t below(std::size_t limit) { return random_() % limit; }
  std::mt19937 random_{12};
};

TEST(SelectionGarbage, TextsAndBlocksAreSurvived) {
  dataDirectory();
  const Message message{
      {"né", 3}, {"r", 0.5}, {"s", "aé%"}, {"b", true}, {"x", {KXTYPE_BYTE_STRING, "\x01"}}};
  const char* const samples[] = {
      "(né + 0x1F) * -r / né NOT BETWEEN 017 AND 1.5e3d OR b = TRUE",
      "s NOT LIKE '%_é!%''' ESCAPE '!' AND s IN ('a', 'b') OR x = \"0x01\"",
      "JMSMessageID = 'ID:00ff' OR NOT (s IS NULL AND né >= .5)",
  };
  Damage damage;
  for (const std::int32_t ccsid : {1208, 819, 37, 1200}) {
    int compiled = 0;
    for (const char* sample : samples) {
      const std::string text = inCcsid(sample, ccsid);
      const Selector whole(text, ccsid);
      ASSERT_EQ(whole.code(), rcOk);
      for (int round = 0; round < 1000; ++round) {
        const Selector selector(round % 4 == 0 ? damage.noise() : damage(text), ccsid);
        // A handle must exist exactly when the code is one of the two successes.
        ASSERT_EQ(selector.handle() != nullptr,
                  selector.code() == rcOk || selector.code() == KSI_RC_MATCH_OPTION);
        ASSERT_NE(selector.code(), rcSelectionUnexpected);
        if (selector.handle() != nullptr) {
          selector.matches(message);
          ++compiled;
        }
        const std::string block = damage(message.block);
        // A vector of exactly this size has no terminator behind the bytes, so the address
        // sanitizer can see a read past the end.
        const std::vector<char> exact(block.begin(), block.end());
        ksiEvaluateSelector(nullptr, exact.data(), exact.size(), nullptr, 0, whole.handle());
      }
    }
    // Out of 3000 tries, some must compile, or the evaluator would hardly have been exercised.
    EXPECT_GT(compiled, 100) << ccsid;
  }
}

}  // namespace
}  // namespace kx
