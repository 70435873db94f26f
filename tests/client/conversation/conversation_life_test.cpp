/*
 * Follows conversations from allocation to release and checks what is set up on the way: the TLS
 * binding, receive time-outs, certificate label, events and monitoring level. The tests call the
 * functions directly and read the fields they leave in the conversation, the session or the error
 * block. Counts, hooks and time-out settings lie in conversationTotals, which the whole process
 * shares. The first test expects absolute numbers there, so it needs a start at which no
 * conversation exists.
 */
#include <string>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tls/tls_layer.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

// Outside the fixture, because the hooks are plain functions that are given only the thread's work
// block.
int transportEnds = 0;
int secureEnds = 0;
std::int32_t endOfTransports(kx::Work*) {
  ++transportEnds;
  return 0;
}
// Reports the TLS library as unloaded, after which its hook is expected to be gone.
std::int32_t endOfTls(kx::Work*, std::int32_t* unloaded) {
  ++secureEnds;
  *unloaded = 1;
  return 0;
}

class ConversationLife : public TcpConversation {
 protected:
  kx::CONV* another() {
    kx::CONV* made = nullptr;
    EXPECT_EQ(0, kx::cccAllocConversation(&work, &config, &made, &work.Error));
    // Set anew for each conversation, since the TLS hook is removed once it has run.
    kx::conversationTotals.TransportEndHook = endOfTransports;
    kx::conversationTotals.SecureEndHook = endOfTls;
    return made;
  }
  std::int32_t end(kx::CONV* ended) { return kx::cccFreeMem(&work, ended, kx::sessionEndFreeOptions); }
};

TEST_F(ConversationLife, TheLastOneOfAClientThreadEndsTheTransports) {
  auto* first = another();
  auto* second = another();
  EXPECT_EQ(2, kx::conversationTotals.ConversationCount);
  EXPECT_EQ(0, end(first));
  EXPECT_EQ(0, transportEnds);
  EXPECT_EQ(1, secureEnds);  // none of those that are left uses TLS
  EXPECT_EQ(nullptr, kx::conversationTotals.SecureEndHook);
  EXPECT_EQ(0, end(second));
  EXPECT_EQ(1, transportEnds);

  // Freeing again touches nothing, although the block is gone.
  EXPECT_EQ(0, end(second));
  EXPECT_EQ(0, kx::conversationTotals.ConversationCount);

  auto* third = another();
  // Without its flags the thread no longer counts as a client's, so the transports stay although
  // its last conversation goes.
  work.Flags = 0;
  EXPECT_EQ(0, end(third));
  EXPECT_EQ(1, transportEnds);
}

TEST_F(ConversationLife, AFreeThatIsNotFinalOnlyClosesTheSocket) {
  connect();
  EXPECT_EQ(0, kx::cccFreeMem(&work, conversation, kx::freeClosesSocket));
  // An empty answer means that the partner has seen the end of the connection. The block itself
  // still exists, so its socket field can be read.
  EXPECT_EQ("", partner.receive(1));
  EXPECT_EQ(kx::noSocket, conversation->Socket);
}

TEST_F(ConversationLife, AnUnknownTransportGivesNoConversation) {
  kx::CONV* made = conversation;
  EXPECT_EQ(kx::transportUnknown,
            kx::clbBindTransport(&work, &config, &made, kx::TransportKind{9}, &work.Error));
  EXPECT_EQ(nullptr, made);
  EXPECT_EQ(kx::transportUnknown, work.Error.Code);
  EXPECT_EQ(9, work.Error.Numbers[0]);
}

TEST_F(ConversationLife, OnlyAPlainConversationDoesWithoutTls) {
  allocate();
  // With no secure type set, the three calls succeed without doing anything.
  EXPECT_EQ(0, kx::cccSslBind(&work, conversation));
  EXPECT_EQ(0, kx::cccSslLoadToolkit(&work, conversation));
  EXPECT_EQ(0, kx::cccSslSecureConversation(&work, conversation, nullptr));

  conversation->SecureType = 3;
  EXPECT_EQ(kx::stateNotAllowed, kx::cccSslBind(&work, conversation));
  // After the code come two numbers and three texts; the first number is the type that was
  // refused.
  EXPECT_EQ("20009504 3 0 [unknown secure type][][]", errorText());

  conversation->SecureType = kx::secureTls;
  EXPECT_EQ(0, kx::cccSslBind(&work, conversation));
  // Binding fills in the function for sending and counts the conversation; freeing it takes the
  // count back.
  EXPECT_NE(nullptr, conversation->Secure.SecureSend);
  EXPECT_EQ(1, kx::conversationTotals.SslConversationCount);
  free();
  EXPECT_EQ(0, kx::conversationTotals.SslConversationCount);
}

TEST_F(ConversationLife, TlsResultsRaiseTheirEvents) {
  // Static, so that the lambda can use it without a capture and still serve as a plain function.
  static std::vector<std::pair<int, int>> events;
  kx::channelEventHook = [](kx::Work*, const kx::ChannelDefinition*, std::int32_t event,
                            std::int32_t qualifier) { events.emplace_back(event, qualifier); };
  for (const std::uint32_t code : {0x10009717U, 0x20009637U, 2102U, 0U, 0x20009209U})
    kx::cccRaiseSslEvent(&work, nullptr, static_cast<std::int32_t>(code));
  // Five codes go in and three events come out, so some results raise none.
  EXPECT_EQ((std::vector<std::pair<int, int>>{{2552, 19}, {2371, 15}, {2371, 13}}), events);
}

TEST_F(ConversationLife, ACertificateLabelIsCut) {
  allocate();
  kx::cccSaveCertificateLabel(conversation, std::string(70, 'a').c_str());
  // 64 characters are kept of 70. A missing label empties the field rather than leaving the old
  // one.
  EXPECT_EQ(std::string(64, 'a'), conversation->CertificateLabel);
  kx::cccSaveCertificateLabel(conversation, nullptr);
  EXPECT_STREQ("", conversation->CertificateLabel);
}

TEST_F(ConversationLife, ReceiveTimeOutsFollowTheHeartbeats) {
  allocate();
  const auto timeout = [this](kx::BlockingReceiveSettings settings, std::int32_t interval) {
    kx::conversationTotals.BlockingReceive = settings;
    kx::cccSetReceiveTimeout(conversation, interval);
    return conversation->RcvTimeout;
  };
  // Without settings, 60 s are added to a long interval, 300 + 60, and a short one is doubled, 2 *
  // 30. A result of 0 means no time-out.
  EXPECT_EQ(360, timeout({}, 300));
  EXPECT_EQ(60, timeout({}, 30));
  EXPECT_EQ(0, timeout({}, -1));
  // 'x' multiplies, 3 * 300, and '+' adds, 300 + 10, while 0 takes the number as it is. Without a
  // heartbeat, factor and addend have no effect. A product that is too large stops at INT32_MAX.
  // The third setting is a lower bound, which raises 360 to 500.
  EXPECT_EQ(900, timeout({'x', 3, -1}, 300));
  EXPECT_EQ(310, timeout({'+', 10, -1}, 300));
  EXPECT_EQ(7, timeout({0, 7, -1}, 300));
  EXPECT_EQ(0, timeout({'x', 3, -1}, 0));
  EXPECT_EQ(0, timeout({'+', 0, -1}, -1));
  EXPECT_EQ(INT32_MAX, timeout({'X', INT32_MAX, -1}, 300));
  EXPECT_EQ(500, timeout({0, -1, 500}, 300));

  // A conversation that is about to end has a limit in any case.
  for (const auto& [interval, limit] : {std::pair{0, 60}, {300, 360}}) {
    // Interval 0 gives no time-out, yet the limit is 60; with 300 it equals the time-out of 360.
    timeout({}, interval);
    kx::cccLimitWaitsForEnd(conversation);
    EXPECT_EQ(limit, conversation->RcvTimeoutLimit);
  }

  const auto waits = [this](std::uint32_t outbound) {
    conversation->Outbound = outbound;
    kx::cccSetReceiveTimeout(conversation, 40);
    return std::vector{conversation->RcvTimeout, conversation->RcvTimeoutLimit, conversation->RcvWaitSlice};
  };
  kx::setOption(conversation, kx::convPrimary);
  // For the primary conversation the time-out is the interval itself, not its double. The limit is
  // the same on the outbound side and 5 more on the other, and a slice is 10 shorter than the
  // limit: 40 - 10 and 45 - 10.
  EXPECT_EQ((std::vector{40, 40, 30}), waits(1));
  EXPECT_EQ((std::vector{40, 45, 35}), waits(0));
  kx::clearOption(conversation, kx::convPrimary);
}

TEST_F(ConversationLife, MonitoringTakesTheHigherLevel) {
  constexpr std::int32_t asQueueManager = -3;
  // A channel's 1 turns a kind off, -3 takes the queue manager's value, and a queue manager's -1
  // overrules the channel. The higher of what remains counts: 17 and 65 give 65, but 65 and 17
  // give 17 if monitoring is overruled. The higher the level, the smaller the rate: 64 for 17, 8
  // for 33, 1 for 65.
  const struct {
    std::int32_t channelMonitoring, channelStatistics;
    kx::MonitoringSettings queueManager;
    std::uint32_t level;
    int sampleRate;
  } cases[] = {
      {asQueueManager, 1, {33, 0}, 33, 8},
      {1, 1, {33, 33}, 0, 0},
      {17, 65, {0, 0}, 65, 1},
      {65, 1, {-1, -1}, 0, 0},
      {65, 17, {-1, 0}, 17, 64},
  };
  for (const auto& expected : cases) {
    kx::ChannelDefinition definition{};
    definition.Cd.ChannelMonitoring = expected.channelMonitoring;
    definition.Cd.ChannelStatistics = expected.channelStatistics;
    kx::RSTE status;
    kx::RSES session;
    session.StatusEntry = &status;
    session.QMgrMonitoring = expected.queueManager;
    work.pSess = &session;
    kx::cccSetChannelMonitoring(&work, &definition);
    EXPECT_EQ(expected.level, status.MonitoringLevel);
    EXPECT_EQ(expected.sampleRate, session.MonitoringSampleRate);
    EXPECT_EQ(expected.channelStatistics > 1 && expected.queueManager.Statistics != -1, session.StatisticsOn);
    // The session is a local variable of this pass, so the work block must not keep pointing to
    // it.
    work.pSess = nullptr;
  }
}

}  // namespace
