// Random selections must pick the same messages as the WHERE of SQLite, where the two languages agree.
#include <sqlite3.h>

#include <random>

#include "tests/selection/texts.h"

namespace kx {
namespace {

using Choices = std::initializer_list<const char*>;

// Each name has one type. Words are drawn inside braces, whose order is fixed, so that a seed gives the same
// texts with every compiler.
class Generator {
 public:
  explicit Generator(unsigned seed) : random_(seed) {}

  // Each inner condition gets a depth below the current one, so the recursion ends at a plain
  // predicate. The parentheses around it fix the grouping where the languages might differ, as
  // after NOT.
  std::string condition(int depth) {
    if (depth == 0) return predicate();
    const auto inner = [&] { return "(" + condition(below(depth)) + ")"; };
    switch (below(6)) {
      case 0: return "NOT " + inner();
      case 1: return joined({inner(), pick({"=", "<>"}), below(3) == 0 ? truth() : inner()});
      // Two connectives stand side by side without parentheses, so AND before OR is compared as
      // well.
      case 2: return joined({inner(), pick({"AND", "OR"}), inner(), pick({"AND", "OR"}), inner()});
      default: return joined({inner(), pick({"AND", "OR"}), inner()});
    }
  }

  // Also as the values of a row.
  Message message(std::string* row) {
    Message made;
    const auto add = [&](const char* name, const Value& value, const std::string& literal) {
      // One property in five is left out of the message and written as NULL in the row, which
      // makes unknown results common on both sides.
      const bool isMissing = below(5) == 0;
      if (!isMissing) made.set(name, value);
      *row += ", " + (isMissing ? "NULL" : literal);
    };
    for (const char* name : {"i", "j"}) {
      const int number = below(9) - 4;
      add(name, number, std::to_string(number));
    }
    for (const char* name : {"x", "y"}) {
      // Quarters from -3 to 3 are exact in binary and in the six decimals of to_string, so message
      // and row hold the same number.
      const double number = (below(25) - 12) / 4.0;
      add(name, number, std::to_string(number));
    }
    for (const char* name : {"s", "t"}) {
      const std::string value = text();
      add(name, value, quoted(value));
    }
    for (const char* name : {"p", "q"}) {
      const bool value = below(2) == 0;
      // SQLite has no boolean type; its TRUE and FALSE are the integers 1 and 0.
      add(name, value, value ? "1" : "0");
    }
    return made;
  }

 private:
  int below(int limit) { return static_cast<int>(random_() % limit); }
  std::string pick(Choices choices) { return choices.begin()[below(static_cast<int>(choices.size()))]; }

  static std::string joined(std::initializer_list<std::string> words) {
    std::string all;
    // Empty words, such as the unpicked NOT, add no second blank.
    for (const std::string& word : words) all += word.empty() || all.empty() ? word : " " + word;
    return all;
  }

  static std::string quoted(const std::string& value) {
    std::string literal = "'";
    // An apostrophe is doubled, so it's becomes 'it''s', which both languages read alike.
    for (const char character : value) literal.append(character == '\'' ? 2 : 1, character);
    return literal + "'";
  }

  std::string run(Choices pieces, int longest) {
    std::string all;
    for (int count = below(longest + 1); count > 0; --count) all += pick(pieces);
    return all;
  }

  // The letter a is listed three times, so that equal strings and matching patterns turn up often
  // enough.
  std::string text() { return run({"a", "a", "a", "A", "é", "€", "%", "_", "!", "'"}, 3); }
  std::string string() { return below(2) == 0 ? pick({"s", "t"}) : quoted(text()); }
  std::string truth() { return pick({"p", "q", "TRUE", "FALSE"}); }
  // No divisor is zero, and none is a property: SQLite answers a division by zero with NULL,
  // whereas here it refuses the text or spoils the whole selection.
  std::string divisor() { return pick({"1", "2", "3", "-2", "0.25", "1.5", "-0.5"}); }
  std::string literal() { return below(4) == 0 ? pick({"0", "0.0", "-1", "-3.75"}) : divisor(); }

  std::string number(int depth) {
    if (depth == 0) return below(3) == 0 ? literal() : pick({"i", "j", "x", "y", "-i", "-y"});
    if (below(4) == 0) return "(" + joined({number(below(depth)), "/", divisor()}) + ")";
    // The blank that joined puts between the words matters: i - -y is a subtraction, but i --y
    // would start a comment in SQL.
    return "(" + joined({number(below(depth)), pick({"+", "-", "*"}), number(below(depth))}) + ")";
  }

  std::string like() {
    if (below(2) == 0) return quoted(run({"%", "%", "_", "a", "a", "é", "€", "!"}, 4));
    // Here the escape is drawn only together with the character it protects, so no pattern ends in
    // a lone one. Without ESCAPE, the exclamation mark above is an ordinary character.
    return quoted(run({"%", "%", "_", "a", "é", "!%", "!_", "!!", "!a"}, 4)) + " ESCAPE '!'";
  }

  std::string predicate() {
    switch (below(9)) {
      case 0: return joined({string(), pick({"=", "<>"}), string()});
      case 1: return joined({pick({"s", "t"}), pick({"", "NOT"}), "LIKE", like()});
      case 2:
        return joined(
            {pick({"s", "t"}), pick({"", "NOT"}), "IN (", quoted(text()), ",", quoted(text()), ")"});
      case 3: return joined({pick({"i", "x", "s", "p"}), "IS", pick({"", "NOT"}), "NULL"});
      case 4: return joined({number(below(2)), pick({"", "NOT"}), "BETWEEN", literal(), "AND", literal()});
      case 5: return below(2) == 0 ? truth() : joined({truth(), pick({"=", "<>"}), truth()});
      // This covers three of the nine draws, so comparisons of numbers are the commonest
      // predicate.
      default: return joined({number(below(3)), pick({"=", "<>", "<", ">", "<=", ">="}), number(below(3))});
    }
  }

  std::mt19937 random_;
};

class Database {
 public:
  Database() {
    sqlite3_open(":memory:", &connection_);
    // LIKE in SQLite ignores the case of ASCII letters unless told otherwise. The columns have no
    // type, so each value keeps the one it was written with.
    run("PRAGMA case_sensitive_like=ON; CREATE TABLE messages (number, i, j, x, y, s, t, p, q)");
  }
  ~Database() { sqlite3_close(connection_); }

  // The first column of the answer, joined.
  std::string run(const std::string& statements) {
    std::string column;
    // SQLite calls this once for each row of an answer. The column read here is number, which is
    // never NULL, so values[0] can be appended unchecked.
    const auto collect = [](void* text, int, char** values, char**) {
      *static_cast<std::string*>(text) += values[0];
      return 0;
    };
    EXPECT_EQ(sqlite3_exec(connection_, statements.c_str(), collect, &column, nullptr), SQLITE_OK)
        << sqlite3_errmsg(connection_) << " in " << statements;
    return column;
  }

 private:
  sqlite3* connection_ = nullptr;
};

// 20,000 selections, in parts that can run side by side.
class SelectionBesideSqlite : public testing::TestWithParam<unsigned> {};
INSTANTIATE_TEST_SUITE_P(Seeds, SelectionBesideSqlite, testing::Values(1, 2, 3, 4));

TEST_P(SelectionBesideSqlite, PicksTheSameMessages) {
  constexpr int selections = 5000, messagesForEach = 5;
  Generator generator(GetParam());
  Database database;
  std::size_t matches = 0;
  for (int round = 0; round < selections; ++round) {
    // The depth runs through 0 to 3, giving each a quarter of the selections.
    const std::string text = generator.condition(round % 4);
    const Selector selector(text);
    // Constants such as TRUE = FALSE may rule out every match. Such a selection picks nothing, and
    // SQLite must then pick nothing either.
    ASSERT_TRUE(selector.code() == rcOk || selector.code() == rcSelectionAlwaysFalse) << text;

    std::string rows, picked;
    for (int number = 0; number < messagesForEach; ++number) {
      rows += (number == 0 ? "(" : ", (") + std::to_string(number);
      const Message message = generator.message(&rows);
      rows += ")";
      if (selector.code() == rcOk && selector.matches(message)) picked += std::to_string(number);
    }
    database.run("DELETE FROM messages; INSERT INTO messages VALUES " + rows);
    // Message numbers are single digits and ascend in both strings, so picking messages 0, 2 and 4
    // reads 024 on either side.
    ASSERT_EQ(picked, database.run("SELECT number FROM messages WHERE " + text + " ORDER BY number"))
        << text << "\non " << rows;
    matches += picked.size();
  }
  // Of 25,000 messages, between 5,000 and 20,000 must match, since agreement would prove little if
  // nearly all or none did.
  EXPECT_GT(matches, selections);
  EXPECT_LT(matches, selections * (messagesForEach - 1));
}

}  // namespace
}  // namespace kx
