// What the two ends make of each other's initial data.
#include <gtest/gtest.h>

#include "lib/client/records/session_results.h"
#include "tests/client/session/session_fixture.h"

namespace {

using standin::InitialData;
using Negotiation = ScriptedSession;

TEST_F(Negotiation, ProposesWhatTheDefinitionSays) {
  definition.Cd.BatchSize = 7;
  definition.Cd.MaxMsgLength = 0;
  definition.Cd.HeartbeatInterval = 42;
  definition.Cd.NonPersistentMsgSpeed = KXSPEED_FAST;
  definition.Cd.SharingConversations = 5;
  work->Flags |= kx::workConnectIndication;
  ASSERT_EQ(0, startWith([](const std::string& segment) {
              return typeOf(segment) != 1
                         ? std::string()
                         : answerTo(segment, 0, [](auto& data) { data.conversationsPerSocket = 0; });
            }));
  end();
  const auto& proposal = partner->received().front();
  ASSERT_EQ(268U, proposal.size());
  EXPECT_EQ(0x01, flagsOf(proposal));
  const auto data = initialDataIn(proposal);
  EXPECT_EQ(13, data.level);
  EXPECT_EQ(0xA5, data.capabilities1);
  EXPECT_EQ(0xD6, data.capabilities2);
  EXPECT_EQ(0x0A, data.capabilities3);
  EXPECT_EQ(5U, data.conversationsPerSocket);
  EXPECT_EQ(7, data.batchSize);
  EXPECT_EQ(104857600U, data.maxMessageLength);
  EXPECT_EQ(42U, data.heartbeatInterval);
  EXPECT_EQ("TO.STANDIN          ", std::string(data.channelName, 20));
  EXPECT_EQ("KXCC09000002", std::string(data.productId, 12));
  EXPECT_EQ(1, data.passwordAlgorithms[0]);
  EXPECT_EQ(0xFFFF, data.passwordAlgorithms[1]);
}

// The error flags of an answer, and what becomes of the second proposal.
TEST_F(Negotiation, LowersTheProposalWhereThePartnerSaysSo) {
  struct Case {
    const char* name;
    InitialDataEdit answer;
    std::function<bool(const InitialData& first, const InitialData& second)> lowered;
  };
  const Case cases[]{
      {"transmission size", [](auto& data) { data.errors1 = 0x04, data.maxSegmentSize = 1024; },
       [](auto&, auto& second) { return second.maxSegmentSize == 1024; }},
      {"a larger transmission size",
       [](auto& data) { data.errors1 = 0x04, data.maxSegmentSize = 0x7FFFFFFF; },
       [](auto& first, auto& second) { return second.maxSegmentSize == first.maxSegmentSize; }},
      {"messages in one segment",
       [](auto& data) { data.errors1 = 0x04, data.indications = 0x04, data.maxSegmentSize = 2000; },
       [](auto&, auto& second) {
         return second.capabilities1 == 0x21 && second.maxMessageLength == 2000 - 476;
       }},
      {"message length", [](auto& data) { data.errors1 = 0x10, data.maxMessageLength = 5000; },
       [](auto&, auto& second) { return second.maxMessageLength == 5000; }},
      {"batch size", [](auto& data) { data.errors1 = 0x20, data.batchSize = 3; },
       [](auto&, auto& second) { return second.batchSize == 3; }},
      {"a longer heartbeat interval", [](auto& data) { data.errors1 = 0x80, data.heartbeatInterval = 301; },
       [](auto&, auto& second) { return second.heartbeatInterval == 301; }},
      {"a shorter heartbeat interval", [](auto& data) { data.errors1 = 0x80, data.heartbeatInterval = 299; },
       [](auto&, auto& second) { return second.heartbeatInterval == 300; }},
      {"no heartbeats", [](auto& data) { data.errors1 = 0x80, data.heartbeatInterval = 0; },
       [](auto&, auto& second) { return second.heartbeatInterval == 0; }},
      {"a refused capability", [](auto& data) { data.errors2 = 0x12; },
       [](auto&, auto& second) { return second.capabilities2 == 0xC4; }},
      {"a missing capability", [](auto& data) { data.capabilities2 = 0x56; },
       [](auto&, auto& second) { return second.capabilities2 == 0x56; }},
      {"no direct gets", [](auto& data) { data.errors4 = 0x08; },
       [](auto&, auto& second) { return second.capabilities3 == 0; }},
      {"compression", [](auto& data) { data.errors3 = 0x03, data.headerCompression[0] = 8; },
       [](auto&, auto& second) { return second.headerCompression[0] == 8; }},
      {"a higher level", [](auto& data) { data.errors1 = 0x08, data.level = 200; },
       [](auto&, auto& second) { return second.level == 13; }},
      {"level 11", [](auto& data) { data.errors1 = 0x08, data.level = 11, data.errors4 = 0x10; },
       [](auto&, auto& second) { return second.level == 11 && second.capabilities3 == 0; }},
      {"level 3", [](auto& data) { data.errors1 = 0x08, data.level = 3; },
       [](auto&, auto& second) { return second.level == 3 && second.capabilities2 == 0x02; }},
  };
  for (const auto& [name, answer, lowered] : cases) {
    SCOPED_TRACE(name);
    ASSERT_EQ(0, startAfter(errorFlag, answer)) << errorText();
    end();
    const auto& segments = partner->received();
    ASSERT_EQ(1, typeOf(segments.at(1)));
    EXPECT_TRUE(lowered(initialDataIn(segments[0]), initialDataIn(segments[1])));
  }
}

TEST_F(Negotiation, GivesUpWhereTheEndsDoNotFit) {
  struct Case {
    InitialDataEdit answer;
    const char* error;
  };
  const Case cases[]{
      {[](auto& data) { data.errors1 = 0x01; }, "20009541 850 850 [][][]"},
      {[](auto& data) { data.errors1 = 0x04, data.maxSegmentSize = 1023; }, "20009504 33 1023"},
      {[](auto& data) { data.errors1 = 0x08, data.level = 1; }, "20009551 0 0"},
      {[](auto& data) { data.errors1 = 0x40, data.sequenceWrap = 5; }, "20009505 999999999 5"},
      {[](auto& data) { data.errors3 = 0x04, data.keyResetCount = 9; }, "20009523 2409 9"},
      {[](auto& data) { data.errors4 = 0x10; }, "20009296 0 0"},
  };
  for (const auto& [answer, error] : cases) {
    SCOPED_TRACE(error);
    EXPECT_NE(0, startAfter(errorFlag, answer));
    EXPECT_EQ(0U, errorText().find(error)) << errorText();
    EXPECT_EQ(kx::channelEnded, session().StatusEntry->State);
  }
  work->Configuration.Convert = 0;
  EXPECT_EQ(kx::startNotAccepted, startAfter(errorFlag, [](auto& data) { data.errors1 = 0x02; }));
  EXPECT_EQ(0U, errorText().find("20009503 1 2 [TO.STANDIN")) << errorText();
}

TEST_F(Negotiation, EndsAfterTenAnswersThatAskForMore) {
  std::string proposal;
  EXPECT_EQ(kx::startNotAccepted, startWith([&](const std::string& segment) {
              if (typeOf(segment) != 1) return answerTo(proposal, errorFlag);
              // A security message in between does not count.
              const bool first = std::exchange(proposal, segment).empty();
              return first ? partnerSegment(6, 1, {"\1\0\0\0!", 5}) : answerTo(segment, errorFlag);
            }));
  end();
  const auto& segments = partner->received();
  EXPECT_EQ(10, std::ranges::count(segments, 1, typeOf));
}

// What the answer is too short for stays as it was.
TEST_F(Negotiation, TakesOnlyWhatAnAnswerHolds) {
  ASSERT_EQ(0, startWith([](const std::string& segment) {
              if (typeOf(segment) != 1) return std::string();
              auto answer = answerTo(segment, 0, [](auto& data) {
                data.level = 10;
                std::memcpy(data.productId, "KXQM09000002", 12);
                std::memcpy(data.queueManagerId, "IDENTIFIER", 10);
              });
              answer.resize(160);
              answer[7] = static_cast<char>(160);
              answer[6] = 0;
              return answer;
            }));
  EXPECT_EQ("PARTNER", std::string(session().PartnerQMgrName, 7));
  EXPECT_EQ('\0', session().PartnerProductId[0]);
  EXPECT_EQ('\0', session().QMgrId[0]);
}

TEST_F(Negotiation, StartsNoSessionForAPlaceholder) {
  const auto acceptAll = [](const std::string& segment) { return answerTo(segment); };
  setField(definition.Cd.ChannelName, "ABC+QMNAME+");
  EXPECT_EQ(kx::placeholderChannel, startWith(acceptAll));
  end();
  EXPECT_NE(std::string::npos, dataDirectory().read("errors/error.log").find("ABC+QMNAME+"));
  setField(definition.Cd.ChannelName, "A+B+QMNAME+");
  EXPECT_EQ(0, startWith(acceptAll));
}

// Which choices of the partner are good enough for a password.
TEST_F(Negotiation, HoldsThePartnerToThePasswordProtectionSetting) {
  using enum kx::PasswordProtectionSetting;
  struct Case {
    kx::PasswordProtectionSetting setting;
    std::uint8_t level;
    std::uint16_t algorithm;
    bool accepted;
  };
  const Case cases[]{
      {always, 13, 1, true},         {always, 13, 0, false},     {always, 12, 0, false},
      {compatible, 13, 1, true},     {compatible, 13, 0, false}, {compatible, 12, 0, true},
      {optional, 13, 1, true},       {optional, 13, 0, true},    {optional, 12, 0, true},
      {optional, 13, 0xFFFF, false}, {always, 13, 2, false},
  };
  for (const auto& [setting, level, algorithm, accepted] : cases) {
    SCOPED_TRACE("setting " + std::to_string(static_cast<int>(setting)) + ", level " + std::to_string(level) +
                 ", algorithm " + std::to_string(algorithm));
    work->Configuration.PasswordProtection = setting;
    const auto result = startWith([level = level, algorithm = algorithm](const std::string& segment) {
      if (typeOf(segment) != 1) return std::string();
      return answerTo(segment, 0,
                      [=](auto& data) { data.level = level, data.passwordAlgorithms[0] = algorithm; });
    });
    EXPECT_EQ(accepted ? 0 : kx::passwordProtectionNotAgreed, result);
    EXPECT_EQ(accepted ? algorithm : kx::protectionUnsettled, session().PasswordProtection);
  }
}

}  // namespace
