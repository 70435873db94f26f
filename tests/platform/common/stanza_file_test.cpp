/*
 * Writes small configuration files into a temporary directory and browses them through the
 * callback interface. The fixture's browse hands over collect as the handler and a Collected as
 * its context, so one object both steers the browse through its answer and receives copies of what
 * was offered. The cases cover parsing and line numbers, stopping early, the distinct result
 * codes, and random content that must still give ordered lines.
 */
#include "platform/common/stanza_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cerrno>
#include <random>

#include "tests/temporary_directory.h"

namespace {

struct Collected {
  int answer = kx::stanzaNext;
  std::vector<kx::Stanza> stanzas;
};

// The copy is taken before the values are overwritten, so the tests compare what was offered.
// Overwriting the offered stanza shows whether a later browse would see a handler's changes.
int collect(void* context, void*, kx::Stanza& stanza) {
  auto& collected = *static_cast<Collected*>(context);
  collected.stanzas.push_back(stanza);
  for (kx::StanzaLine& line : stanza.lines) line.value = "changed by the handler";
  return collected.answer;
}

class StanzaFile : public testing::Test {
 protected:
  kx::ResultCode browse(const char* name, Collected& collected) {
    return kx::xcsBrowseIniCallback(directory_.file("client.ini").c_str(), 0x201, name, collect, &collected);
  }

  TemporaryDirectory directory_;
};

TEST_F(StanzaFile, StanzasAndLinesComeInFileOrderWithTheirLineNumbers) {
  // CRLF and LF endings, a byte order mark and a last line without an end are mixed on purpose.
  // The line before the first header belongs to no stanza and is not offered.
  directory_.write("client.ini",
                   "\xEF\xBB\xBF"
                   "Lost=before any stanza\r\n"
                   "# comment\r\n"
                   "channels:\r\n"
                   "  MaxChannels =  5 = five \t\r\n"
                   "\r\n"
                   "; comment\r\n"
                   "Alone\r\n"
                   "Empty=\r\n"
                   "Url=file:\r\n"
                   "[ TCP ]\n"
                   "Port=1\n"
                   "CHANNELS:\n"
                   "Last=line without an end");
  Collected channels;
  // The name matches without regard to case, so both "channels:" and "CHANNELS:" are found, while
  // each stanza keeps its own spelling.
  ASSERT_EQ(kx::rcOk, browse("CHANNELS", channels));
  ASSERT_EQ(2U, channels.stanzas.size());
  const kx::Stanza& first = channels.stanzas[0];
  EXPECT_EQ("channels", first.name);
  EXPECT_EQ(3, first.lineNumber);
  ASSERT_EQ(4U, first.lines.size());
  EXPECT_EQ("MaxChannels", first.lines[0].key);
  // The split is at the first equals sign and the blanks around the value go, so "  5 = five \t"
  // becomes "5 = five".
  EXPECT_EQ("5 = five", first.lines[0].value);
  EXPECT_EQ(4, first.lines[0].lineNumber);
  EXPECT_EQ("Alone", first.lines[1].key);
  // A key without an equals sign has no value at all, which differs from the empty value of
  // "Empty=".
  EXPECT_EQ(std::nullopt, first.lines[1].value);
  EXPECT_EQ("", first.lines[2].value);
  EXPECT_EQ("file:", first.lines[3].value);
  ASSERT_EQ(1U, channels.stanzas[1].lines.size());
  EXPECT_EQ("line without an end", channels.stanzas[1].lines[0].value);

  Collected all;
  ASSERT_EQ(kx::rcOk, browse(nullptr, all));
  ASSERT_EQ(3U, all.stanzas.size());
  EXPECT_EQ("TCP", all.stanzas[1].name);
  EXPECT_EQ("5 = five", all.stanzas[0].lines[0].value) << "a handler's changes reach no later browse";
}

TEST_F(StanzaFile, OnlyTheAnswerNextGoesOn) {
  directory_.write("client.ini", "A:\nA:\n");
  // Both answers end the browse after the first of two matching stanzas, and the result is still
  // rcOk.
  for (const int answer : {kx::stanzaDeclined, kx::stanzaDone}) {
    Collected collected{answer, {}};
    EXPECT_EQ(kx::rcOk, browse("A", collected));
    EXPECT_EQ(1U, collected.stanzas.size());
  }
}

TEST_F(StanzaFile, WhatCannotBeOfferedHasACodeOfItsOwn) {
  Collected collected;
  EXPECT_EQ(kx::rcNoSuchFile, browse("A", collected));

  // A directory under the file's name exists but cannot be read as a file, and errno must still
  // hold the reason when the browse returns.
  mkdir(directory_.file("client.ini").c_str(), 0700);
  EXPECT_EQ(kx::rcFileUnreadable, browse("A", collected));
  EXPECT_EQ(EISDIR, errno);
  rmdir(directory_.file("client.ini").c_str());

  directory_.write("client.ini", "B:\nKey=value\n");
  EXPECT_EQ(kx::rcNoSuchStanza, browse("A", collected));
  EXPECT_TRUE(collected.stanzas.empty());
}

TEST_F(StanzaFile, GarbageIsReadAsLines) {
  constexpr std::string_view pieces[] = {
      "\n", "\r\n", "[", "]", ":", "=", " ", "\t", "#", "A:", "\n[B]", "k=", "\xEF\xBB\xBF", {"\0", 1}};
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    std::string content;
    for (auto count = random() % 60; count > 0; --count) {
      // With 14 pieces the choice runs from 0 to 15, so 14 and 15, two in sixteen, add a random
      // byte instead.
      const auto choice = random() % (std::size(pieces) + 2);
      if (choice < std::size(pieces)) {
        content += pieces[choice];
      } else {
        content += static_cast<char>(random());
      }
    }
    directory_.write("client.ini", content);
    Collected collected;
    const kx::ResultCode code = browse(nullptr, collected);
    // Garbage is no failure: a browse of all stanzas reports rcNoSuchStanza exactly when the
    // handler was offered nothing.
    EXPECT_EQ(collected.stanzas.empty() ? kx::rcNoSuchStanza : kx::rcOk, code);
    int lineNumber = 0;
    for (const kx::Stanza& stanza : collected.stanzas) {
      EXPECT_LT(lineNumber, stanza.lineNumber);
      lineNumber = stanza.lineNumber;
      for (const kx::StanzaLine& line : stanza.lines) {
        // One counter runs through headers and lines alike, so numbers must rise strictly across
        // the whole file and start at 1 or later.
        EXPECT_LT(lineNumber, line.lineNumber);
        lineNumber = line.lineNumber;
        EXPECT_EQ(std::string::npos, (line.key + line.value.value_or("")).find('\n'));
      }
    }
  }
}

}  // namespace
