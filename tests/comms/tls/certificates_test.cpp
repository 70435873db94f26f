// Whose certificate is accepted, and which one this end presents.
#include <sys/stat.h>

#include "lib/comms/tls/environment_state.h"
#include "tests/comms/tls/secure_channel.h"

namespace {

using namespace std::string_literals;
using pki::authority;
using pki::issue;
using standin::Step;

// ---- The partner's ----

struct BadPartner {
  const char* what;
  // In the order the partner sends it: its own certificate first, then the issuers above it.
  std::vector<pki::Certificate> chain;
  // A part of the text this end must log. The reason code is the same for each bad partner, so
  // only this tells whether the intended check refused it.
  const char* inLog;
  const char* cipherSpec = ecCipherSpec;
  const char* filter = "";
};

// The signature is the last element of a certificate in DER, so flipping one bit in the last octet
// leaves the rest readable and only the signature wrong.
pki::Certificate withAlteredSignature(const pki::Certificate& certificate) {
  auto der = certificate.der();
  der.back() ^= 1;
  // d2i_X509 moves the pointer it is given, so it gets one of its own.
  const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
  return {{d2i_X509(nullptr, &bytes, static_cast<long>(der.size())), X509_free}, certificate.key};
}

// Two characters of 16 bits each, whose octets spell "Acme".
pki::Certificate withWideOrganisation(const pki::Certificate& issuer) {
  const auto certificate = issue({.subject = {{"CN", "wide"}}}, &issuer);
  // The length of 4 counts octets, so they are stored as they stand: 0x4163 and 0x6D65. Comparing
  // octets without regard to the string type would take them for O=Acme.
  X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate.x509.get()), "O", V_ASN1_BMPSTRING,
                             reinterpret_cast<const unsigned char*>("Acme"), 4, -1, 0);
  // The subject changed after issue() had signed it. Without a new signature the certificate would
  // be refused for that, and the name never compared.
  X509_sign(certificate.x509.get(), issuer.key.get(), EVP_sha256());
  return certificate;
}

TEST_F(SecureChannel, RefusesBadPartnersBeforeASegmentIsSent) {
  const auto stranger = issue(authority("Stranger"), nullptr);
  // OpenSSL reads its default roots from the file this variable names. The stranger is thus a root
  // of the system, and must still be refused because the channel's repository does not hold it.
  setVariable("SSL_CERT_FILE", newFile("pem", stranger.pem()));
  const auto unknown = issue(authority("Unknown"), nullptr);
  // Properly signed by the root but marked as no authority; below it issues a certificate all the
  // same.
  const auto noAuthority =
      issue({.subject = {{"CN", "leaf"}}, .extensions = {{"basicConstraints", "CA:FALSE"}}}, &root);
  // A path length of 0 allows no further authority beneath. "Beyond" is one, so a server
  // certificate issued by it breaks the limit, though each signature is right.
  const auto last =
      issue({.subject = {{"CN", "last"}}, .extensions = {{"basicConstraints", "critical,CA:TRUE,pathlen:0"}}},
            &root);
  const auto beyond = issue(authority("Beyond"), &last);
  // May issue only for names under .lab.example, while the server below it claims a.bank.example.
  const auto confined =
      issue(authority("Confined", {{"nameConstraints", "critical,permitted;DNS:.lab.example"}}), &root);
  const auto shortKey = issue({.key = pki::newRsaKey(1024)}, &root);
  const auto sha1 = issue({.key = pki::rsaKey(), .digest = EVP_sha1()}, &root);
  const auto withName = [&](const std::string& name) { return issue({.subject = {{"CN", name}}}, &root); };
  // The weak key and the SHA-1 signature are tried with this CipherSpec as well: a lower security
  // level for an old suite must not extend to certificates.
  constexpr char oldCipherSpec[] = "TLS_RSA_WITH_AES_128_CBC_SHA";

  // The first rows fail in the chain, the later ones in the name filter. Those hide the wanted
  // text where it must not count: "O=Acme" inside a CN, a separator or a quote in a value, a name
  // cut by a zero octet, or an integer whose octets spell "bank". The s suffix keeps what follows
  // the zero octet, so a comparison that stops there would wrongly accept *.bank.example.
  const BadPartner partners[] = {
      {"unknown root", {issue({}, &unknown), unknown}, "self-signed certificate in certificate chain"},
      {"root of the system", {issue({}, &stranger)}, "unable to get local issuer certificate"},
      {"self-signed", {issue({}, nullptr)}, "CN=server,O=Lab (self-signed certificate)"},
      {"expired", {issue({.from = -2 * pki::day, .until = -pki::day}, &root)}, "certificate has expired"},
      {"not yet valid",
       {issue({.from = pki::day, .until = 2 * pki::day}, &root)},
       "certificate is not yet valid"},
      {"altered", {withAlteredSignature(issue({}, &root))}, "certificate signature failure"},
      {"no authority", {issue({}, &noAuthority), noAuthority}, "CN=leaf (invalid CA certificate)"},
      {"path length", {issue({}, &beyond), beyond, last}, "path length constraint exceeded"},
      {"name constraint",
       {issue({.extensions = {{"subjectAltName", "DNS:a.bank.example"}}}, &confined), confined},
       "permitted subtree violation"},
      {"for clients",
       {issue({.extensions = {{"extendedKeyUsage", "clientAuth"}}}, &root)},
       "certificate purpose"},
      {"critical",
       {issue({.extensions = {{"1.2.3.4", "critical,ASN1:NULL"}}}, &root)},
       "unhandled critical extension"},
      {"RSA 1024", {shortKey}, "key too weak", usualCipherSpec},
      {"RSA 1024 at level 0", {shortKey}, "key too weak", oldCipherSpec},
      {"SHA-1", {sha1}, "digest algorithm too weak", usualCipherSpec},
      {"SHA-1 at level 0", {sha1}, "digest algorithm too weak", oldCipherSpec},
      {"other name", {issue({}, &root)}, "ZVT9636", ecCipherSpec, "CN=bank,O=Lab"},
      {"bad filter", {issue({}, &root)}, "not valid at cn", ecCipherSpec, "O=Lab,cn=server"},
      {"attribute in a value", {withName("evil O=Acme")}, "ZVT9636", ecCipherSpec, "O=Acme"},
      {"separator in a value", {withName("good;x")}, "ZVT9636", ecCipherSpec, "CN=good"},
      {"quote in a value", {withName("x\",O=Acme,T=\"y")}, "ZVT9636", ecCipherSpec, "O=Acme"},
      {"wide characters", {withWideOrganisation(root)}, "ZVT9636", ecCipherSpec, "O=Acme"},
      {"zero octet",
       {withName("a.bank.example\0.evil.example"s)},
       "ZVT9636",
       ecCipherSpec,
       "CN=*.bank.example"},
      {"number in another name",
       {issue({.extensions = {{"subjectAltName", "otherName:1.2.3.4;INTEGER:0x62616E6B"}}}, &root)},
       "ZVT9636",
       ecCipherSpec,
       "UNSTRUCTUREDNAME=bank"},
  };
  for (const auto& partner : partners) {
    SCOPED_TRACE(partner.what);
    const Tunnel tunnel(queueManager.port(), {partner.chain});
    Relay relay(tunnel.port());
    relay.records = true;
    auto application = through(relay.port());
    setText(application.definition.SSLCipherSpec, partner.cipherSpec);
    application.filter = partner.filter;
    EXPECT_EQ(application.connect(), failed(KXRC_TLS_ERROR));
    EXPECT_PRED2(contains, newInLog(), partner.inLog);
    // The tunnel logs the end of a connection a little later, so its byte counts are awaited
    // before they are checked.
    EXPECT_TRUE(eventually([&] { return contains(tunnel.log(), "Connection "); })) << tunnel.log();
    // The blank in front belongs to the check: without it "10 byte(s)" would match too.
    EXPECT_PRED2(contains, tunnel.log(), " 0 byte(s) sent to socket");
  }
  // Counted over all the partners above: none of the attempts got as far as the queue manager.
  EXPECT_EQ(queueManager.requests(Step::initialData), 0);
}

TEST_F(SecureChannel, IsNotServedByAPlainQueueManager) {
  const standin::QueueManager plain;
  // Two failures with different messages: the usual CipherSpec is tried on a partner that does not
  // speak TLS, while the second name has a leading blank, which must not be trimmed away into a
  // valid one.
  for (const auto& [cipherSpec, inLog] : {std::pair(usualCipherSpec, "htv_secure_soc_init"),
                                          std::pair(" ECDHE_RSA_AES_128_GCM_SHA256", "ZVT9635")}) {
    auto application = through(plain.port());
    setText(application.definition.SSLCipherSpec, cipherSpec);
    EXPECT_EQ(application.connect(), failed(KXRC_TLS_ERROR)) << cipherSpec;
    EXPECT_PRED2(contains, newInLog(), inLog);
  }
  EXPECT_EQ(plain.requests(Step::initialData), 0);
}

TEST_F(SecureChannel, IsAskedForWhereAPlainOneFails) {
  const Tunnel tunnel = usualTunnel();
  Application plain(queueManager);
  // Leads a channel without a CipherSpec to the tunnel's TLS port. The reason code only says that
  // the host is not available, so the advice in the log is what points to the cause.
  setText(plain.definition.ConnectionName, connectionName(tunnel.port()));
  EXPECT_EQ(plain.connect(), failed(KXRC_HOST_NOT_AVAILABLE));
  EXPECT_PRED2(contains, newInLog(), "The partner may expect TLS, but the channel names no CipherSpec.");
}

TEST_F(SecureChannel, TellsOfAPartnerWithOtherSuitesOrVersions) {
  // Offers an RSA certificate alone, and nothing below TLS 1.2, which sets up one mismatch for
  // each channel below.
  const Tunnel tunnel(queueManager.port(),
                      {{issue({.key = pki::rsaKey()}, &root)}, "sslVersionMin = TLSv1.2\n"});
  // The partner has no elliptic curve certificate, so no suite fits; the old CipherSpec below
  // fails on the version instead, with another reason and message.
  EXPECT_EQ(throughEc(tunnel.port()).connect(), failed(KXRC_QUEUE_MANAGER_UNAVAILABLE));
  EXPECT_PRED2(contains, newInLog(), "ZVT9616");
  auto old = through(tunnel.port());
  setText(old.definition.SSLCipherSpec, "AES_SHA_US");
  EXPECT_EQ(old.connect(), failed(KXRC_TLS_ERROR));
  EXPECT_PRED2(contains, newInLog(), "ZVT9662");
}

TEST_F(SecureChannel, IsAsStrictWithRootsAsItIsTold) {
  const auto plainRoot =
      issue({.subject = {{"CN", "No key usage"}}, .extensions = {{"basicConstraints", "critical,CA:TRUE"}}},
            nullptr);
  const auto oldRoot = issue({.subject = {{"CN", "Version 1"}}, .version1 = true}, nullptr);
  // Both roots are trusted, so a refusal below comes from their form and not from being unknown.
  repository.trust(plainRoot).trust(oldRoot);
  const Answer refused = failed(KXRC_TLS_ERROR);
  // The plain root is marked as an authority but lacks a key usage, which only RFC 5280 checking
  // minds. The version 1 root has no extensions at all, so strict basic constraints refuse it as
  // well.
  const struct {
    const pki::Certificate& anchor;
    Answer any, strictConstraints, rfc5280;
  } cases[] = {{root, done, done, done}, {plainRoot, done, done, refused}, {oldRoot, done, refused, refused}};
  for (const auto& expected : cases) {
    const Tunnel tunnel(queueManager.port(), {{issue({}, &expected.anchor)}});
    auto application = throughEc(tunnel.port());
    EXPECT_EQ(application.visit(), expected.any);
    withSettings("StrictBasicConstraintsValidation=Y",
                 [&] { EXPECT_EQ(application.visit(), expected.strictConstraints); });
    // Set last, because it stays in this application's options and would change the two visits
    // above.
    application.tls.CertificateValPolicy = KXCERT_VAL_RFC5280;
    EXPECT_EQ(application.visit(), expected.rfc5280);
  }
}

TEST_F(SecureChannel, MeetsSuiteBAndHasNoFipsMode) {
  constexpr char at192[] = "ECDHE_ECDSA_AES_256_GCM_SHA384";
  auto strong = authority("Strong");
  strong.key = pki::ecKey("P-384");
  strong.digest = EVP_sha384();
  const auto strongRoot = issue(strong, nullptr);
  repository.trust(strongRoot);
  const auto p256 = issue({}, &root);
  const auto p384 = issue({.key = pki::ecKey("P-384"), .digest = EVP_sha384()}, &strongRoot);
  // Its own key is strong enough, but it is signed by the other root with SHA-256, so at 192 bits
  // the chain is refused.
  const auto p384UnderP256 = issue({.key = pki::ecKey("P-384")}, &root);
  const Answer tooLow = failed(KXRC_SUITE_B_LEVEL_TOO_LOW);
  // The 128-bit level also admits the stronger suite and certificate, while the 192-bit level
  // accepts nothing less. The last row shows that a fitting certificate does not help a suite
  // outside the profile, here one with CBC.
  const struct {
    std::int32_t level;
    const char* cipherSpec;
    const pki::Certificate& server;
    Answer answer;
  } cases[] = {{KXSUITE_B_128_BIT, ecCipherSpec, p256, done},
               {KXSUITE_B_128_BIT, at192, p384, done},
               {KXSUITE_B_192_BIT, at192, p384, done},
               {KXSUITE_B_192_BIT, at192, p384UnderP256, tooLow},
               {KXSUITE_B_192_BIT, ecCipherSpec, p256, tooLow},
               {KXSUITE_B_128_BIT, "ECDHE_ECDSA_AES_128_CBC_SHA256", p256, tooLow}};
  for (const auto& [level, cipherSpec, server, answer] : cases) {
    const Tunnel tunnel(queueManager.port(), {{server}});
    auto application = through(tunnel.port());
    setText(application.definition.SSLCipherSpec, cipherSpec);
    application.tls.SuiteBPolicy[0] = level;
    EXPECT_EQ(application.visit(), answer) << level << " " << cipherSpec;
  }

  auto application = through(queueManager.port());
  application.tls.FipsRequired = 1;
  EXPECT_EQ(application.connect(), failed(KXRC_TLS_ERROR));
  EXPECT_PRED2(contains, newInLog(), "ZVT9719");
}

// ---- Settings ----

TEST_F(SecureChannel, TakesItsSettingsFromTheConfigurationWithoutOptions) {
  // Demands a client certificate, so a row succeeds only if the label from the settings was really
  // used.
  const Tunnel tunnel(queueManager.port(), {{issue({}, &root)}, Tunnel::requiringClientsOf(root)});
  // Ends with a line break, so that a row can append one more setting. Two rows leave out a line
  // of it on purpose, to provoke the advice that names the missing setting.
  const auto usual =
      "SSLKeyRepository=" + repository.stem + "\nCertificateLabel=me\nClientRevocationChecks=Disabled\n";
  // Letter case matters in some values and not in others: "no" is taken for SSLFipsRequired, while
  // "rfc5280" is refused. Suite B at 128 and 192 bits together accepts the tunnel's P-256
  // certificate, 192 alone does not, and NONE beside a level contradicts itself.
  const struct {
    std::string settings;
    Answer answer;
    const char* advice = "";  // in the error log
  } cases[] = {
      {usual, done},
      {"ClientRevocationChecks=Disabled", failed(KXRC_TLS_KEY_REPOSITORY_ERROR), "Set SSLKeyRepository"},
      {"SSLKeyRepository=" + repository.stem + "\nCertificateLabel=me",
       failed(KXRC_QUEUE_MANAGER_UNAVAILABLE), "set ClientRevocationChecks=Optional"},  // no table
      {usual + "SSLFipsRequired=no", done},
      {usual + "SSLFipsRequired=yes", failed(KXRC_TLS_ERROR), "no FIPS mode"},
      {usual + "SSLFipsRequired=NOPE", failed(KXRC_TLS_ERROR), "Use YES or NO"},
      {usual + "CertificateValPolicy=RFC5280", done},
      {usual + "CertificateValPolicy=rfc5280", failed(KXRC_CERT_VAL_POLICY_INVALID), "Use ANY or RFC5280"},
      {usual + "EncryptionPolicySuiteB=128_BIT, 192_BIT", done},
      {usual + "EncryptionPolicySuiteB=192_BIT", failed(KXRC_SUITE_B_LEVEL_TOO_LOW), "Suite B level"},
      {usual + "EncryptionPolicySuiteB=NONE,128_BIT", failed(KXRC_SUITE_B_VALUE_INVALID), "Leave one"},
      {usual + "EncryptionPolicySuiteB=128_BITS", failed(KXRC_SUITE_B_VALUE_INVALID), "Use NONE, 128_BIT"},
      {usual + "SSLCryptoHardware=HTV_ACCELERATOR_RAINBOW_CS_OFF", done},
      {usual + "SSLCryptoHardware=HTV_ACCELERATOR_NCIPHER_NF_ON", failed(KXRC_TLS_CRYPTO_HARDWARE_ERROR),
       "asks for an accelerator"},
      {usual + "SSLCryptoHardware=driver.so;token;password;", failed(KXRC_TLS_CRYPTO_HARDWARE_ERROR),
       "Write HTV_PKCS11=driver;token;password;"},
  };
  for (const auto& expected : cases)
    withSettings(expected.settings, [&] {
      auto application = throughEc(tunnel.port());
      // The application passes no TLS options of its own, so the values can come only from the
      // settings.
      application.givesOptions = false;
      EXPECT_EQ(application.visit(), expected.answer);
      EXPECT_PRED2(contains, newInLog(), expected.advice);
    });
}

// ---- This end's ----

TEST_F(SecureChannel, NeverSharesASocketBetweenTwoLabels) {
  const auto intermediate = issue(authority("Intermediate"), &root);
  // The second identity comes from an intermediate authority, which is put in the repository too,
  // so this end can build the chain up to the root.
  repository.add("other", issue(pki::named("someone else"), &intermediate)).trust(intermediate);
  const Tunnel tunnel = usualTunnel();
  auto first = through(tunnel.port()), second = through(tunnel.port()), third = through(tunnel.port()),
       fourth = through(tunnel.port());
  // Label, port and sharing are the same for first and third, and for second and fourth; only the
  // label divides the pairs.
  for (auto* application : {&second, &fourth}) setText(application->tls.CertificateLabel, "other");
  for (auto* application : {&first, &second, &third, &fourth})
    application->definition.SharingConversations = sharedSocket;

  // All four start before the sockets are counted. The first two open one each, the third joins
  // the first and the fourth the second, so four conversations use 2 sockets. The warning comes
  // with the other label even when nothing new is opened.
  EXPECT_EQ(first.start(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_EQ(second.start(KXCNO_HANDLE_SHARE_BLOCK), warned(KXRC_TLS_ALREADY_INITIALISED));
  EXPECT_EQ(third.start(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_EQ(fourth.start(KXCNO_HANDLE_SHARE_BLOCK), warned(KXRC_TLS_ALREADY_INITIALISED));  // it joins
  EXPECT_EQ(queueManager.counters().sockets, 2);
  EXPECT_PRED2(contains, tunnel.log(), "accepted at depth=0: O=Lab, CN=client");
  EXPECT_PRED2(contains, tunnel.log(), "accepted at depth=0: O=Lab, CN=someone else");
}

TEST_F(SecureChannel, PresentsTheChannelsLabelAndNeverAnother) {
  const Tunnel tunnel = usualTunnel();
  auto application = through(tunnel.port());
  // Differs from the stored label "me" only in case, which must not match. No other certificate
  // may step in, so the tunnel sees none and refuses.
  setText(application.definition.CertificateLabel, "ME");
  EXPECT_EQ(application.connect().compCode, KXCC_FAILED);
  EXPECT_TRUE(eventually([&] { return contains(tunnel.log(), "peer did not return a certificate"); }))
      << tunnel.log();
  EXPECT_PRED2(contains, newInLog(), "(no certificate has the label ME, so none was presented; ");

  setText(application.definition.CertificateLabel, "me");
  // The channel's label takes precedence: with "me" there, the unknown one in the options does no
  // harm.
  setText(application.tls.CertificateLabel, "nobody");
  EXPECT_EQ(application.visit(), done);
}

// The variable is read once in a process, so this is the example's.
TEST_F(SecureChannel, FallsBackToTheFirstCertificateOnlyWhenAllowed) {
  const Tunnel tunnel(queueManager.port(), {{issue({}, &root)}, Tunnel::requiringClientsOf(root)});
  // Runs as a process of its own, with a label that the repository does not hold.
  const Words command{KX_BUILD_DIRECTORY "/secure_message",
                      "Q",
                      "text",
                      connectionName(tunnel.port()),
                      repository.stem,
                      "nobody",
                      "O=Lab"};
  const auto records = "ZVT_DATA_DIRECTORY=" + dataDirectory().path();
  // Without the variable the missing label is an error. With it the same command succeeds and gets
  // its message back, although the tunnel demands a certificate.
  EXPECT_NE(Program(command, {records}).wait(), 0);
  EXPECT_PRED2(contains, run(command, {records, "ZVT_SSL_ALLOW_DEFAULT_CERT=1"}), "\"text\"");
}

TEST_F(SecureChannel, TellsWhatIsWrongWithItsRepositoryAndWorksOnceItIsMended) {
  const Tunnel tunnel = usualTunnel();
  const auto file = repository.stem + ".kdb", stash = repository.stem + ".sth";
  // Kept in memory, so that each case can be undone below.
  const auto content = readFile(file), password = readFile(stash);
  // A store without an integrity check, and without keys. Appended to the good one below, it must
  // spoil the file rather than be ignored.
  const auto withoutMac = newPath("p12");
  run({"openssl", "pkcs12", "-export", "-nokeys", "-nomac", "-in", newFile("pem", root.pem()), "-passout",
       "file:" + stash, "-out", withoutMac});
  const auto oldCipher = newPath("p12");  // that of older tools
  run({"openssl", "pkcs12", "-export", "-legacy", "-in", newFile("pem", client.keyPem() + client.pem()),
       "-passout", "file:" + stash, "-out", oldCipher});
  // Each entry damages one thing: the store missing, in an old cipher, cut short by 10 bytes, in
  // PEM, or with data behind it; then the password file missing, wrong, readable by others (0644)
  // or writable by its group (0660).
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { unlink(file.c_str()); }, "ZVT9657"},
      {[&] { writeFile(file, readFile(oldCipher)); }, "OpenSSL 3 no longer reads"},
      {[&] { writeFile(file, content.substr(0, content.size() - 10)); }, "ZVT9648"},
      {[&] { writeFile(file, root.pem()); }, "ZVT9648"},
      {[&] { writeFile(file, content + readFile(withoutMac)); }, "ZVT9648"},
      {[&] { unlink(stash.c_str()); }, "ZVT9660"},
      {[&] { writeFile(stash, "another\n"); }, "ZVT9660"},
      {[&] { chmod(stash.c_str(), 0644); }, "ZVT9660"},
      {[&] { chmod(stash.c_str(), 0660); }, "ZVT9660"},
  };
  for (const auto& [spoil, message] : cases) {
    spoil();
    EXPECT_EQ(through(tunnel.port()).connect(), failed(KXRC_TLS_KEY_REPOSITORY_ERROR)) << message;
    // Fetched once and kept, since newInLog() returns what was added since the last call and both
    // checks need the same text.
    const auto log = newInLog();
    EXPECT_PRED2(contains, log, message);
    // The store's path is named even where the password file is at fault, so the reader knows
    // which repository is meant.
    EXPECT_PRED2(contains, log, file);
    // A failed opening must close the environment again; otherwise the counts would drift apart
    // with each case.
    EXPECT_EQ(kx::cciSslEnvState.SSLEnvOpenCount, kx::cciSslEnvState.SSLEnvCloseCount);
    writeFile(file, content);
    writeFile(stash, password);
    // 0640 lets the group read but not write, which is accepted. It has to be set again because
    // some cases change the mode and one removes the file.
    chmod(stash.c_str(), 0640);
    // Succeeds in the same process, so the earlier failure was not remembered.
    EXPECT_EQ(through(tunnel.port()).visit(), done);
  }
}

TEST_F(SecureChannel, AsksForItsChannelByServerName) {
  // Three certificates behind one port, so the filter can tell which service answered. In the
  // server name, capitals turn into small letters, and other characters into their hexadecimal
  // code and a dash: ORDERS.Chl gives "orders", "2e-" for the dot, "c", "68-" for h and "6c-" for
  // l.
  const Tunnel tunnel(queueManager.port(),
                      {{issue(pki::named("general"), &root)},
                       "[orders]\nsni = main:orders2e-c68-6c-.kxchan.invalid\n" +
                           Tunnel::service(queueManager.port(), {issue(pki::named("orders"), &root)}) +
                           "[others]\nsni = main:*\n" +
                           Tunnel::service(queueManager.port(), {issue(pki::named("others"), &root)})});
  auto application = throughEc(tunnel.port());
  // The fixture's usual channel name matches only the wildcard, so "others" answers.
  application.filter = "CN=others";
  EXPECT_EQ(application.visit(), done);
  setText(application.definition.ChannelName, "ORDERS.Chl");
  application.filter = "CN=orders";
  EXPECT_EQ(application.visit(), done);
  // Without a server name the tunnel cannot choose a service and presents its general certificate,
  // although the channel is still ORDERS.Chl.
  application.filter = "CN=general";
  withSettings("AllowOutboundSNI=No", [&] { EXPECT_EQ(application.visit(), done); });
}

}  // namespace
