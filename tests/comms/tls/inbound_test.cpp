// Clients that open TLS on a listener of this library.
#include <cstring>
#include <future>

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/certificate_label.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/server_names.h"
#include "lib/comms/tls/tls_layer.h"
#include "lib/comms/tls/tls_results.h"
#include "lib/remote/inbound_conversation.h"
#include "platform/common/text.h"
#include "tests/comms/tcp/tcp_conversation.h"
#include "tests/comms/tls/secure_channel.h"

namespace {

// What a responder has found.
struct Outcome {
  std::int32_t received = -1, checked = -1;
  std::string channel, partner;
  std::uint32_t keyResets = 0;
};

class Inbound : public SecureChannel {
 protected:
  Inbound() {
    current = this;
    repository.add("general", pki::issue(pki::named("general", pki::rsaKey()), &root));
    repository.add("orders", pki::issue(pki::named("orders", pki::rsaKey()), &root));
    configure("");
    kx::setField(definition.Cd.SSLCipherSpec, usualCipherSpec);
    kx::registerResponderStep(respond);
  }
  // Only a client's thread ends the environment.
  ~Inbound() override {
    kx::Work work;
    std::int32_t isOver = 0;
    EXPECT_EQ(kx::cciSslSecureEndComms(&work, &isOver), 0);
    dataDirectory().write("client.ini", "");
  }

  void configure(const std::string& more) {
    dataDirectory().write("client.ini", "SSL:\nSSLKeyRepository=" + repository.stem +
                                            "\nCertificateLabel=general\nClientRevocationChecks=Disabled\n" +
                                            more + "\n");
  }

  // The program sends a segment, which the responder gives back in capitals.
  Outcome visitBy(const Words& command) {
    outcome_ = {};
    auto outcome = outcome_.get_future();
    current = this;
    Program program(command);
    program.type(makeSegment("hello\n"));
    if (outcome.wait_for(std::chrono::minutes(1)) != std::future_status::ready)
      throw std::runtime_error("no conversation came: " + program.output());
    const auto found = outcome.get();
    if (found.received == 0) {
      EXPECT_TRUE(eventually([&] { return contains(program.output(), makeSegment("HELLO\n")); }))
          << program.output();
    }
    said = program.output();
    return found;
  }

  Words openssl(Words more = {}, bool withCertificate = true) {
    more.insert(more.begin(), {"openssl", "s_client", "-ign_eof", "-connect",
                               "127.0.0.1:" + std::to_string(listener.port()), "-CAfile", rootFile,
                               "-verify_return_error"});
    if (withCertificate) more.insert(more.end(), {"-cert", clientFile});
    if (std::ranges::count(more, "-cipher") == 0)
      more.insert(more.end(), {"-cipher", "ECDHE-RSA-AES128-GCM-SHA256"});
    return more;
  }
  Words gnutls(std::uint16_t port, Words more = {}, const std::string& priority = "") {
    more.insert(more.begin(), {"gnutls-cli", "127.0.0.1", "--port", std::to_string(port), "--insecure",
                               "--x509certfile", clientFile, "--x509keyfile", clientFile, "--priority",
                               "NORMAL:-CIPHER-ALL:+AES-128-GCM" + priority});
    return more;
  }

  kx::ChannelDefinition definition{.Cd = KXCD_DEFAULT};
  std::function<void()> meanwhile = [] {};  // between the segment and its answer
  std::string said;
  std::string rootFile = newFile("pem", root.pem()),
              clientFile = newFile("pem", client.keyPem() + client.pem());
  Server listener{[](int connection) { handOver(connection); }};

 private:
  // As the transport's listener does.
  static void handOver(int connection) {
    kx::Work work;
    kx::CONV listening{};
    kx::TransportConfig config;
    config.TransportType = kx::transportTcp;
    config.QMgrName[0] = '*';
    config.AcceptedHandle = dup(connection);
    const int before = ended;
    EXPECT_EQ(kx::startResponder(&work, &listening, &config, "TCP/IP"), 0);
    eventually([&] { return ended > before; });
  }

  static void attachMap(kx::CONV* conversation) {
    const pki::Pairs labels{{"LOST", "missing"}, {"ORDERS.IN", "orders"}};
    void* block = nullptr;
    kx::xcsGetMemFn(0, 0, 0,
                    sizeof(kx::cciSslCertificateMap) + labels.size() * sizeof(kx::CertificateMapping), 0,
                    &block);
    conversation->CertificateMap =
        new (block) kx::cciSslCertificateMap{0, static_cast<std::uint32_t>(labels.size())};
    for (auto* mapping = conversation->CertificateMap->mappings().data();
         const auto& [channel, label] : labels) {
      const auto name = kx::serverNameOf(channel) + '\0';
      *mapping = {static_cast<std::int32_t>(name.size() + label.size() + 1),
                  {},
                  {},
                  '?',
                  'N',
                  static_cast<std::uint8_t>(name.size())};
      setText(mapping->Bytes, name + label);
      setText(mapping++->ChannelName, channel);
    }
  }

  static std::int32_t respond(kx::Work* work, const char*, kx::CONV* conversation) {
    Inbound& test = *current;
    kx::RSTE status;
    kx::RSES session;
    session.StatusEntry = &status;
    work->pSess = &session;
    attachMap(conversation);

    Outcome outcome;
    std::uint32_t length = 0, transferState = 0;
    char* segment = nullptr;
    outcome.received = kx::cccReceive(work, conversation, &length, &segment, &transferState);
    outcome.channel = kx::fieldText(conversation->ChannelName);
    if (outcome.received == 0) {
      auto copy = test.definition;
      auto* reference = &copy;
      outcome.checked = conversation->Secure.CheckConversation(work, conversation, &reference);
      outcome.partner = copy.TlsPeerName;
      outcome.keyResets = status.KeyResets.Count;
      test.meanwhile();
      std::memcpy(segment + kx::tshLength, "HELLO", 5);
      EXPECT_EQ(kx::cccSend(work, conversation, length, segment, 0, &transferState), 0);
    }
    kx::cccFreeMem(work, conversation, kx::sessionEndFreeOptions);
    kx::xcsFreeMemFn(0, 0, 0, session.PartnerIssuerName);
    work->pSess = nullptr;
    ++ended;
    std::promise(std::move(test.outcome_)).set_value(outcome);
    return 0;
  }

  static inline std::atomic<Inbound*> current = nullptr;  // hands what the test has set to the responder
  static inline std::atomic<int> ended = 0;
  std::promise<Outcome> outcome_;
};

TEST_F(Inbound, AnswersAndChoosesItsCertificateByTheServerName) {
  auto outcome = visitBy(openssl({"-noservername"}));
  EXPECT_EQ(outcome.checked, 0);
  EXPECT_EQ(outcome.channel, "");
  EXPECT_TRUE(outcome.partner.ends_with(",CN=client,O=Lab")) << outcome.partner;
  EXPECT_PRED2(contains, said, "subject=O = Lab, CN = general");

  kx::setField(definition.Cd.CertificateLabel, "orders");
  outcome = visitBy(openssl({"-servername", "orders2e-in.kxchan.invalid"}));
  EXPECT_EQ(outcome.checked, 0);
  EXPECT_EQ(outcome.channel, "ORDERS.IN");
  EXPECT_PRED2(contains, said, "subject=O = Lab, CN = orders");
  EXPECT_EQ(visitBy(openssl({"-noservername"})).checked, kx::otherLabelNeeded);

  outcome = visitBy(openssl({"-servername", "lost.kxchan.invalid"}));
  EXPECT_EQ(outcome.channel, "LOST");
  EXPECT_PRED2(contains, said, "subject=O = Lab, CN = general");
}

TEST_F(Inbound, IsCheckedAgainstItsChannel) {
  EXPECT_EQ(visitBy(openssl({"-cipher", "ECDHE-RSA-AES256-GCM-SHA384"})).checked, kx::cipherSpecDiffers);
  EXPECT_EQ(visitBy(openssl({}, false)).checked, kx::noCertificatePresented);
  definition.Cd.SSLClientAuth = 1;
  EXPECT_EQ(visitBy(openssl({}, false)).checked, 0);
  definition.TlsPeerName = "CN=somebody";
  EXPECT_EQ(visitBy(openssl({}, false)).checked, kx::noCertificatePresented);
  EXPECT_EQ(visitBy(openssl()).checked, kx::resultCode(0x20009636));

  const auto stranger = pki::issue(pki::named("somebody"), nullptr);
  writeFile(clientFile, stranger.keyPem() + stranger.pem());
  EXPECT_EQ(visitBy(openssl()).received, kx::resultCode(0x20009633));
}

TEST_F(Inbound, AgreesAnOldSuiteOnlyUnderItsOwnVersionAndAWeakOneOnlyWhenAllowed) {
  kx::setField(definition.Cd.SSLCipherSpec, "TLS_RSA_WITH_AES_128_CBC_SHA");
  EXPECT_EQ(visitBy(openssl({"-cipher", "AES128-SHA:@SECLEVEL=0", "-min_protocol", "TLSv1"})).checked, 0);
  EXPECT_NE(visitBy(openssl({"-cipher", "AES128-SHA", "-tls1_2"})).received, 0);
  EXPECT_NE(visitBy(openssl({"-tls1_3"})).received, 0);

  kx::setField(definition.Cd.SSLCipherSpec, "ECDHE_RSA_NULL_SHA256");
  const auto withoutEncryption = openssl({"-cipher", "ECDHE-RSA-NULL-SHA:@SECLEVEL=0"});
  EXPECT_EQ(visitBy(withoutEncryption).received, kx::resultCode(0x20009616));
  kx::Work work;
  std::int32_t isOver = 0;
  kx::cciSslSecureEndComms(&work, &isOver);
  configure("AllowWeakCipherSpec=null_md5x,ecdhe_rsa_null_sha256");
  EXPECT_EQ(visitBy(withoutEncryption).checked, 0);
}

TEST_F(Inbound, TakesAKeyResetAndAHelloThatComesByteByByte) {
  const auto outcome = visitBy(gnutls(listener.port(), {"--rehandshake"}));
  EXPECT_EQ(outcome.checked, 0);
  EXPECT_EQ(outcome.keyResets, 1U);
  EXPECT_EQ(visitBy(gnutls(listener.port(), {}, ":%DISABLE_SAFE_RENEGOTIATION")).received,
            kx::resultCode(0x20009662));

  Relay relay(listener.port());
  relay.byteByByte = true;
  EXPECT_EQ(visitBy(gnutls(relay.port())).checked, 0);
}

TEST_F(Inbound, KeepsItsEnvironmentWhenAnApplicationDisconnects) {
  meanwhile = [this] {
    std::thread([this] {
      Application plain(queueManager);
      EXPECT_EQ(plain.connect(), done);
      EXPECT_EQ(plain.disconnect(), done);
    }).join();
    EXPECT_NE(kx::cciSslEnvState.htv_env_handle, nullptr);
  };
  EXPECT_EQ(visitBy(openssl()).checked, 0);
}

TEST(ServerNames, StandForChannels) {
  const kx::Work work;
  const std::string suffix = ".kxchan.invalid";
  EXPECT_EQ(kx::serverNameOf("MY.CHL"), "my2e-chl" + suffix);
  EXPECT_EQ(kx::serverNameOf("Chl_1 MORE"), "c68-6c-5f-1" + suffix);
  for (const char* channel : {"MY.CHL", "Chl_1", "AB", "abcdefghijklmnopqrst", "2E/%"})
    EXPECT_EQ(kx::channelOfServerName(&work, kx::serverNameOf(channel)), channel);
  EXPECT_EQ(kx::channelOfServerName(&work, "my2E-" + suffix), "MY.");
  EXPECT_EQ(kx::channelOfServerName(&work, "short.invalid."), std::nullopt);
  for (const auto& name : {suffix, "A" + suffix, "a-b" + suffix, "a.b" + suffix, "a" + suffix + "x",
                           std::string(21, 'a') + suffix, std::string(61, 'a') + suffix,
                           std::string("withoutanypointatall"), std::string("host.example.invalid")})
    EXPECT_EQ(kx::channelOfServerName(&work, name), "") << name;
}

}  // namespace
