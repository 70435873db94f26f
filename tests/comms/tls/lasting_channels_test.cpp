// Messages that are sent ahead and connections that come back, under TLS.
#include "tests/comms/tls/secure_channel.h"

namespace {

TEST_F(SecureChannel, LosesNothingThatIsSentAheadAcrossKeyResets) {
  constexpr std::uint32_t count = 2000;
  for (std::uint32_t i = 0; i < count; ++i) queueManager.put("Q", {.data = patterned(1024, i)});
  const Tunnel tunnel = usualTunnel();
  Relay relay(tunnel.port());
  auto application = through(relay.port());
  application.definition.SharingConversations = sharedSocket;
  application.tls.KeyResetCount = 32768;
  ASSERT_EQ(application.connect(), done);
  ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &application.queue), done);
  for (std::uint32_t i = 0; i < count; ++i) {
    std::string got(2000, '.');
    ASSERT_EQ(application.get(application.queue, &got, KXGMO_NO_SYNCPOINT | KXGMO_WAIT, 60000), done) << i;
    ASSERT_TRUE(got == patterned(1024, i)) << i;
    if (i == 0) {
      ASSERT_TRUE(eventually(
          [&] { return queueManager.messages("Q").size() < count - 1; }));  // so it does read ahead
    }
  }
  EXPECT_TRUE(queueManager.messages("Q").empty());
  EXPECT_GT(relay.handshakes, 3);
}

// The first connect has put the partner's own name in the place of the filter, which the next partner lacks.
TEST_F(SecureChannel, ComesBackWithItsLabelAndItsFilterAsDefined) {
  repository.add("other", pki::issue(pki::named("someone else"), &root));
  standin::QueueManager elsewhere;
  const auto tunnelOf = [&](const std::string& name, const standin::QueueManager& target) {
    return Tunnel(target.port(), {{pki::issue(pki::named(name), &root)}, Tunnel::requiringClientsOf(root)});
  };
  std::optional<Tunnel> first;
  first.emplace(queueManager.port(), Tunnel::Settings{{pki::issue(pki::named("server one"), &root)}});
  const Tunnel impostor = tunnelOf("impostor", elsewhere), second = tunnelOf("server two", queueManager);

  auto application = throughEc(first->port());
  setText(application.definition.ConnectionName, connectionName(first->port()) + "," +
                                                     connectionName(impostor.port()) + "," +
                                                     connectionName(second.port()));
  setText(application.tls.CertificateLabel, "other");
  application.definition.SharingConversations = sharedSocket;
  application.filter = "CN=server*";
  ASSERT_EQ(application.start(KXCNO_RECONNECT), done);
  EXPECT_TRUE(application.carries("before"));

  first.reset();
  ASSERT_TRUE(eventually([&] { return queueManager.counters().connects == 2; }));
  EXPECT_TRUE(application.carries("after"));
  EXPECT_PRED2(contains, second.log(), "accepted at depth=0: O=Lab, CN=someone else");
  EXPECT_PRED2(contains, impostor.log(), "accepted connection");
  EXPECT_EQ(elsewhere.requests(standin::Step::initialData), 0);
  EXPECT_EQ(application.disconnect(), done);
}

}  // namespace
