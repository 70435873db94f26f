// What a handshake asks of others: OCSP responders, web and LDAP servers, a proxy, a token.
#include <openssl/ocsp.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstring>

#include "lib/client/channels/revocation_records.h"
#include "platform/common/trace.h"
#include "platform/directory/directory_channel_definitions.h"
#include "tests/client/channels/http_server.h"
#include "tests/comms/tls/secure_channel.h"

namespace {

using pki::issue;

// ---- Servers ----

// Answers with what the function makes of a request's body; not at all when that is empty.
class WebServer {
 public:
  using Answering = std::function<std::string(const std::string& body)>;

  std::string url() const { return "http://127.0.0.1:" + std::to_string(server_.port()) + "/here"; }
  void answer(Answering answering) {
    const std::lock_guard hold(mutex_);
    answering_ = std::move(answering);
  }
  void answerAlways(const std::string& content) {
    answer([content](const std::string&) { return content; });
  }

  std::atomic<int> requests = 0;

 private:
  void serve(int connection) {
    std::string head;
    for (char byte; !head.ends_with("\r\n\r\n"); head += byte)
      if (read(connection, &byte, 1) != 1) return;
    const auto length = head.find("Content-Length: ");
    std::string body(length == std::string::npos ? 0 : std::stoul(head.substr(length + 16)), '\0');
    if (!body.empty()) recv(connection, body.data(), body.size(), MSG_WAITALL);
    ++requests;
    std::unique_lock hold(mutex_);
    const auto content = answering_(body);
    hold.unlock();
    if (char byte; content.empty() && read(connection, &byte, 1) <= 0) return;
    sendAll(connection,
            "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(content.size()) + "\r\n\r\n" + content);
  }

  std::mutex mutex_;
  Answering answering_;
  Server server_{[this](int connection) { serve(connection); }};
};

// What "openssl ocsp" answers for an authority.
struct Responder {
  pki::Certificate authority, signer;
  std::vector<pki::Certificate> good, revoked = {};
  Words options = {"-ndays", "1"};

  std::string operator()(const std::string& request) const {
    std::string index;
    const auto enter = [&](const char* state, const char* date, const pki::Certificate& certificate) {
      char line[128];
      std::snprintf(line, sizeof line, "%s\t491231235959Z\t%s\t%lX\tunknown\t/CN=%ld\n", state, date,
                    certificate.serial(), certificate.serial());
      index += line;
    };
    for (const auto& certificate : good) enter("V", "", certificate);
    for (const auto& certificate : revoked) enter("R", "240101000000Z", certificate);
    const auto answer = newPath("ocsp");
    Words command{"openssl",  "ocsp",
                  "-index",   newFile("index", index),
                  "-CA",      newFile("pem", authority.pem()),
                  "-rsigner", newFile("pem", signer.keyPem() + signer.pem()),
                  "-reqin",   newFile("request", request),
                  "-respout", answer,
                  "-noverify"};
    command.insert(command.end(), options.begin(), options.end());
    run(command);
    return readFile(answer);
  }
};

// A good answer without a nonce, valid for so many seconds from now. The command cannot be told the date.
std::string datedAnswer(long until, const pki::Certificate& issuer, const pki::Certificate& certificate) {
  using Time = std::shared_ptr<ASN1_TIME>;
  const std::shared_ptr<OCSP_CERTID> identifier(
      OCSP_cert_to_id(nullptr, certificate.x509.get(), issuer.x509.get()), OCSP_CERTID_free);
  const std::shared_ptr<OCSP_BASICRESP> answer(OCSP_BASICRESP_new(), OCSP_BASICRESP_free);
  OCSP_basic_add1_status(answer.get(), identifier.get(), V_OCSP_CERTSTATUS_GOOD, 0, nullptr,
                         Time(X509_gmtime_adj(nullptr, -pki::day), ASN1_TIME_free).get(),
                         Time(X509_gmtime_adj(nullptr, until), ASN1_TIME_free).get());
  OCSP_basic_sign(answer.get(), issuer.x509.get(), issuer.key.get(), EVP_sha256(), nullptr, 0);
  const std::shared_ptr<OCSP_RESPONSE> response(
      OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, answer.get()), OCSP_RESPONSE_free);
  return pki::written([&](BIO* out) {
    ASN1_item_i2d_bio(ASN1_ITEM_rptr(OCSP_RESPONSE), out,
                      reinterpret_cast<const ASN1_VALUE*>(response.get()));
  });
}

constexpr char ldapUser[] = "cn=admin,o=Lab", ldapPassword[] = "Directory-Secret";

// slapd with one entry, that of the root.
class Directory {
 public:
  Directory(const std::string& revocationList, bool needsLogin)
      : program_({"slapd", "-d", "0", "-f", configuration(revocationList, needsLogin), "-h",
                  "ldap://127.0.0.1:" + std::to_string(port.number)}) {
    program_.awaitListening(port.number);
  }

  KXAIR record(const char* user = nullptr, const char* password = "") const {
    KXAIR made = KXAIR_DEFAULT;
    made.Version = KXAIR_LAST_VERSION;
    made.AuthInfoType = KXAIT_CRL_LDAP;
    setText(made.ConnectionName, connectionName(port.number));
    made.LdapUserNamePtr = user;
    made.LdapUserNameLength = user == nullptr ? 0 : static_cast<std::int32_t>(std::strlen(user));
    setText(made.LdapPassword, password);
    return made;
  }

  ReservedPort port;

 private:
  static std::string configuration(const std::string& revocationList, bool needsLogin) {
    const auto database = newPath("ldap");
    mkdir(database.c_str(), 0700);
    const auto file = newFile(
        "slapd.conf", "include /etc/ldap/schema/core.schema\ndatabase ldif\nsuffix o=Lab\ndirectory " +
                          database + "\nrootdn " + ldapUser + "\nrootpw " + ldapPassword + "\n" +
                          (needsLogin ? "access to * by users read by anonymous auth\n" : ""));
    run({"slapadd", "-f", file, "-l",
         newFile("ldif",
                 "dn: o=Lab\nobjectClass: organization\no: Lab\n\n"
                 "dn: cn=Root,o=Lab\nobjectClass: applicationProcess\nobjectClass: pkiCA\ncn: Root\n"
                 "certificateRevocationList;binary:< file://" +
                     newFile("crl", revocationList) + "\n")});
    return file;
  }

  Program program_;
};

KXAIR responderRecord(const std::string& url) {
  KXAIR record = KXAIR_DEFAULT;
  record.Version = KXAIR_LAST_VERSION;
  record.AuthInfoType = KXAIT_OCSP;
  setText(record.OCSPResponderURL, url);
  return record;
}

// ---- Revocation ----

class Revocation : public SecureChannel {
 protected:
  // What a connect to a partner with this chain says: "good", "revoked", "unknown", "warned".
  std::string verdict(const std::vector<pki::Certificate>& chain, const std::string& settings = "") {
    const Tunnel tunnel(queueManager.port(), {chain});
    Answer answer;
    withSettings(settings, [&] {
      auto application = throughEc(tunnel.port());
      application.records = records;
      application.givesOptions = givesOptions;
      answer = application.visit();
    });
    const auto log = newInLog();
    if (answer == done) return log.empty() ? "good" : contains(log, "ZVT9717") ? "warned" : log;
    if (answer != failed(KXRC_TLS_ERROR)) return log;
    return contains(log, "(certificate revoked)") ? "revoked" : contains(log, "ZVT9716") ? "unknown" : log;
  }

  pki::Pairs ocspAddress() const { return {{"authorityInfoAccess", "OCSP;URI:" + web.url()}}; }

  WebServer web;
  std::vector<KXAIR> records;
  bool givesOptions = true;
};

TEST_F(Revocation, IsAskedOfTheResponderThatACertificateNames) {
  const auto server = issue({.extensions = ocspAddress()}, &root);
  web.answer(Responder{root, root, {server}});
  EXPECT_EQ(verdict({server}), "good");
  web.answer(Responder{
      root,
      issue({.subject = {{"CN", "delegate"}}, .extensions = {{"extendedKeyUsage", "OCSPSigning"}}}, &root),
      {server}});
  EXPECT_EQ(verdict({server}), "good");

  web.answer(Responder{root, root, {}, {server}});
  EXPECT_EQ(verdict({server}), "revoked");
  EXPECT_EQ(verdict({server}, "OCSPAuthentication=Optional"), "revoked");
  EXPECT_EQ(verdict({server}, "OCSPCheckExtensions=No"), "good");
  EXPECT_EQ(verdict({issue({}, &root)}), "good");  // names nobody to ask

  // A missing table is what is optional, not the check.
  givesOptions = false;
  EXPECT_EQ(verdict({server}, "SSLKeyRepository=" + repository.stem + "\nClientRevocationChecks=Optional"),
            "revoked");
}

TEST_F(Revocation, ConcernsIntermediatesToo) {
  const auto intermediate = issue(pki::authority("Intermediate", ocspAddress()), &root);
  const auto server = issue({}, &intermediate);
  web.answer(Responder{root, root, {intermediate}});
  EXPECT_EQ(verdict({server, intermediate}), "good");
  web.answer(Responder{root, root, {}, {intermediate}});
  EXPECT_EQ(verdict({server, intermediate}), "revoked");
  web.answer(Responder{root, root, {}});
  EXPECT_EQ(verdict({server, intermediate}), "unknown");
}

TEST_F(Revocation, IsNotSettledByABadAnswer) {
  const auto server = issue({.extensions = ocspAddress()}, &root);
  const auto otherRoot = issue(pki::authority("Other"), nullptr);
  repository.trust(otherRoot);
  for (const auto& forger : {issue(pki::authority("Root"), nullptr), otherRoot, server}) {
    web.answer(Responder{root, forger, {server}});
    EXPECT_EQ(verdict({server}), "unknown");
  }

  std::string first;
  web.answer([&](const std::string& request) {
    return first.empty() ? first = Responder{root, root, {server}}(request) : first;
  });
  EXPECT_EQ(verdict({server}), "good");
  EXPECT_EQ(verdict({server}), "unknown");  // replayed

  const auto ballast = issue({.extensions = {{"nsComment", std::string(210000, 'b')}}}, &root);
  web.answer(Responder{root, root, {server}, {}, {"-ndays", "1", "-rother", newFile("pem", ballast.pem())}});
  EXPECT_EQ(verdict({server}), "unknown");

  web.answerAlways(datedAnswer(-60, root, server));  // within the slack for clocks
  EXPECT_EQ(verdict({server}), "good");
  web.answerAlways(datedAnswer(-600, root, server));
  EXPECT_EQ(verdict({server}), "unknown");
  EXPECT_EQ(verdict({server}, "OCSPAuthentication=Warn"), "warned");
  EXPECT_EQ(verdict({server}, "OCSPAuthentication=Optional"), "good");
}

TEST_F(Revocation, WaitsTenSecondsForASilentResponderAndHoldsNobodyElseUp) {
  const Tunnel silent(queueManager.port(), {{issue({.extensions = ocspAddress()}, &root)}});
  const Tunnel other(queueManager.port(), {{issue({}, &root)}});
  web.answerAlways("");
  std::atomic<bool> waits = true;
  const std::jthread waiting([&] {
    EXPECT_EQ(throughEc(silent.port()).connect(), failed(KXRC_TLS_ERROR));
    waits = false;
  });
  ASSERT_TRUE(eventually([&] { return web.requests == 1; }));
  EXPECT_EQ(throughEc(other.port()).visit(), done);
  EXPECT_TRUE(waits);
  ASSERT_TRUE(eventually([&] { return !waits; }));
  EXPECT_PRED2(contains, newInLog(), "With OCSPAuthentication=Warn");
}

TEST_F(Revocation, IsAskedOfTheResponderOfTheOptionsOrOfTheTable) {
  const auto good = issue({}, &root), revoked = issue({}, &root);
  web.answer(Responder{root, root, {good}, {revoked}});
  records = {responderRecord(web.url())};
  EXPECT_EQ(verdict({good}), "good");
  EXPECT_EQ(verdict({revoked}), "revoked");
  EXPECT_EQ(verdict({issue({}, &root)}), "unknown");
  EXPECT_EQ(verdict({revoked}, "ClientRevocationChecks=Disabled"), "good");

  records.clear();
  const auto table = newPath("table");
  {
    std::unique_ptr<kx::rfiFILE> file;
    ASSERT_EQ(kx::rfiOpenFile(table, kx::TableUse::update, 0, &file), 0);
    kx::OcspUrl url{};
    web.url().copy(url.data(), url.size());
    ASSERT_EQ(kx::rfiPutOCSPData(file.get(), {&url, 1}, nullptr), 0);
  }
  setVariable("KXCHLLIB", dataDirectory().path());
  setVariable("KXCHLTAB", table.substr(table.rfind('/') + 1));
  EXPECT_EQ(verdict({good}), "good");
  EXPECT_EQ(verdict({revoked}), "revoked");
}

// Its responder might say "revoked".
TEST_F(Revocation, IsNotPassedOverWhenTheTableCannotBeRead) {
  const Tunnel tunnel(queueManager.port(), {{issue({}, &root)}});
  const auto connectWith = [&](const char* settings) {
    Answer answer;
    withSettings(settings, [&] { answer = throughEc(tunnel.port()).visit(); });
    return answer;
  };
  const auto expectNeeded = [&](const char* inLog) {
    EXPECT_EQ(connectWith(""), failed(KXRC_QUEUE_MANAGER_UNAVAILABLE)) << inLog;
    EXPECT_PRED2(contains, newInLog(), inLog);
    EXPECT_EQ(connectWith("ClientRevocationChecks=Optional"), done) << inLog;
    newInLog();
  };
  setVariable("KXCHLLIB", dataDirectory().path());
  const auto useFile = [&](const std::string& path) {
    setVariable("KXCHLTAB", path.substr(path.rfind('/') + 1));
  };
  useFile(newPath("missing"));
  EXPECT_EQ(connectWith(""), done);
  useFile(newFile("empty", ""));  // perhaps just being copied
  expectNeeded("1001");
  useFile(newFile("text", "no table"));
  expectNeeded("ZVT9555");
  useFile("errors");  // a directory
  expectNeeded("ZVT9516");

  std::optional<HttpServer> tables(std::in_place);
  tables->answer("503 Service Unavailable", "", "");
  setVariable("KXCCDTURL", tables->url());
  expectNeeded("503");
  tables.reset();
  expectNeeded("ZVT9516");
}

TEST_F(Revocation, IsLookedUpAtDistributionPoints) {
  constexpr char asked[] = "CDPCheckExtensions=Yes";
  const pki::Request request{.extensions = {{"crlDistributionPoints", "URI:" + web.url()}}};
  const auto good = issue(request, &root), revoked = issue(request, &root);
  web.answerAlways(pki::revocationList(root, {revoked}));
  EXPECT_EQ(verdict({revoked}), "good");
  EXPECT_EQ(web.requests, 0);
  EXPECT_EQ(verdict({good}, asked), "good");
  EXPECT_EQ(verdict({revoked}, asked), "revoked");

  // The list is fetched once while the environment stands.
  const Tunnel tunnel(queueManager.port(), {{good}});
  web.requests = 0;
  withSettings(asked, [&] {
    auto first = throughEc(tunnel.port()), second = throughEc(tunnel.port());
    EXPECT_EQ(first.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    EXPECT_EQ(second.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  });
  EXPECT_EQ(web.requests, 1);

  web.answerAlways(pki::revocationList(issue(pki::authority("Root"), nullptr), {}));
  EXPECT_EQ(verdict({good}, asked), "unknown");
  web.answerAlways(pki::revocationList(root, {}, -pki::day));
  EXPECT_EQ(verdict({good}, asked), "unknown");

  // The authority's own list of the latest changes, which anybody on the way can put in the whole one's
  // place.
  web.answerAlways(pki::revocationList(root, {}, pki::day, pki::ListKind::delta));
  EXPECT_EQ(verdict({revoked}, asked), "unknown");
}

TEST_F(Revocation, IsLookedUpInLdapServers) {
  const auto good = issue({}, &root), revoked = issue({}, &root);
  const Directory guarded(pki::revocationList(root, {revoked}), true);
  records = {guarded.record(ldapUser, ldapPassword)};
  EXPECT_EQ(verdict({good}), "good");
  EXPECT_EQ(verdict({revoked}), "revoked");
  records = {guarded.record(ldapUser, "wrong"), guarded.record()};
  EXPECT_EQ(verdict({good}), "unknown");
  records.push_back(guarded.record(ldapUser, ldapPassword));
  EXPECT_EQ(verdict({revoked}), "revoked");
  setText(records[0].ConnectionName, "127.0.0.1(389");
  EXPECT_PRED2(contains, verdict({good}), "ZVT9628");

  records.clear();
  const Directory open(pki::revocationList(root, {}), false);
  const auto pointingAt = [&](const Directory& directory) {
    return issue({.extensions = {{"crlDistributionPoints",
                                  "URI:ldap://127.0.0.1:" + std::to_string(directory.port.number) +
                                      "/cn=Root%2Co=Lab?certificateRevocationList;binary"}}},
                 &root);
  };
  EXPECT_EQ(verdict({pointingAt(open)}, "CDPCheckExtensions=Yes"), "good");
  EXPECT_EQ(verdict({pointingAt(guarded)}, "CDPCheckExtensions=Yes"), "unknown");
}

TEST_F(Revocation, TakesItsLdapServersFromADirectoryOfChannels) {
  const auto revoked = issue({}, &root);
  const Directory lists(pki::revocationList(root, {revoked}), false);
  static std::string server;
  server = connectionName(lists.port.number);
  const kx::DirectoryChannelDefinitions channels{
      .available = [] { return 0; },
      .open = [](std::int32_t, const char*, const char*, void** directory,
                 kx::Work*) { return *directory = &server, 0; },
      .close = [](void*, kx::Work*) {},
      .ldapCrlServers =
          [](void*, std::int32_t* count, kx::rfiLdapCrlEntry* list, kx::Work*) {
            setText(list->ConnectionName, server);
            *count = 1;
            return 0;
          }};
  kx::useDirectoryChannelDefinitions(&channels);
  EXPECT_EQ(verdict({revoked}), "revoked");
  kx::useDirectoryChannelDefinitions(nullptr);
}

TEST_F(Revocation, GoesThroughItsOwnProxyAndNoOther) {
  const ReservedPort port;
  Program proxy({"tinyproxy", "-d", "-c",
                 newFile("tinyproxy.conf", "Listen 127.0.0.1\nPort " + std::to_string(port.number) +
                                               "\nTimeout 60\nMaxClients 5\nLogLevel Connect\n")});
  proxy.awaitListening(port.number);
  const auto server = issue({.extensions = ocspAddress()}, &root);
  web.answer(Responder{root, root, {}, {server}});

  setVariable("http_proxy", "http://127.0.0.1:" + std::to_string(port.number));
  EXPECT_EQ(verdict({server}), "revoked");
  EXPECT_FALSE(contains(proxy.output(), web.url()));
  setVariable("no_proxy", "127.0.0.1");
  EXPECT_EQ(verdict({server}, "SSLHTTPProxyName=" + connectionName(port.number)), "revoked");
  EXPECT_TRUE(eventually([&] { return contains(proxy.output(), "POST " + web.url()); })) << proxy.output();
}

// ---- A token ----

class Hardware : public SecureChannel {
 protected:
  static constexpr char driver[] = "/usr/lib/softhsm/libsofthsm2.so", pin[] = "Token;Secret";

  Hardware() {
    const auto tokens = newPath("tokens");
    mkdir(tokens.c_str(), 0700);
    const auto file = newFile("softhsm2.conf", "directories.tokendir = " + tokens + "\n");
    setVariable("SOFTHSM2_CONF", file);
    variables_ = {"SOFTHSM2_CONF=" + file, std::string("GNUTLS_PIN=") + pin};
    run({"softhsm2-util", "--init-token", "--free", "--label", "vault", "--pin", pin, "--so-pin", "12345678"},
        variables_);
  }

  void load(const std::string& label, const char* identifier, const pki::Certificate& certificate) {
    for (const auto& [option, pem] :
         pki::Pairs{{"--load-privkey", certificate.keyPem()}, {"--load-certificate", certificate.pem()}})
      run({"p11tool", "--provider", driver, "--login", "--write", option, newFile("pem", pem), "--label",
           label, "--id", identifier, "pkcs11:token=vault"},
          variables_);
  }

  static std::string setting(const std::string& path, const std::string& token, const std::string& password) {
    return "HTV_PKCS11=" + path + ";" + token + ";" + password + ";";
  }

 private:
  Words variables_;
};

TEST_F(Hardware, SignsForTheClient) {
  load("rsa", "01", issue(pki::named("rsa on token", pki::rsaKey()), &root));
  load("ec", "02", issue(pki::named("ec on token"), &root));
  const Tunnel tunnel = usualTunnel();
  auto application = through(tunnel.port());
  setText(application.tls.CryptoHardware, setting(driver, "vault", pin) + "SYMMETRIC_CIPHER_OFF;");
  application.tls.KeyResetCount = 32768;
  for (const std::string label : {"rsa", "ec"}) {
    setText(application.tls.CertificateLabel, label);
    ASSERT_EQ(application.start(), done) << label;
    EXPECT_TRUE(application.carries(patterned(100000)));
    EXPECT_EQ(application.disconnect(), done);
    EXPECT_PRED2(contains, tunnel.log(), "accepted at depth=0: O=Lab, CN=" + label + " on token");
  }
}

TEST_F(Hardware, TellsWhatIsWrongWithItsSetting) {
  const std::pair<std::string, const char*> cases[] = {
      {setting("/no/such/driver.so", "vault", pin), "ZVT9668"},
      {setting(driver, "cellar", pin), "ZVT9669"},
      {setting(driver, "vault", "Wrong;Secret"), "ZVT9671"},
      {setting(driver, "vault", pin) + "SYMMETRIC_CIPHER_ON;", "ZVT9668"},
      {setting("", "vault", pin), "ZVT9629"},
      {"X" + setting(driver, "vault", pin), "ZVT9629"},
  };
  for (const auto& [text, message] : cases) {
    auto application = through(queueManager.port());
    setText(application.tls.CryptoHardware, text);
    EXPECT_EQ(application.connect(), failed(KXRC_TLS_CRYPTO_HARDWARE_ERROR)) << text;
    const auto log = newInLog();
    EXPECT_PRED2(contains, log, message);
    EXPECT_FALSE(contains(log, "Token;") || contains(log, "Secret")) << log;
  }
}

// The dumps of a trace break a text into lines of 16 bytes, so their characters are put together again.
std::string dumpedCharacters(const std::string& trace) {
  std::string characters;
  for (std::size_t end = 0; (end = trace.find('\n', end + 1)) != std::string::npos;)
    if (end >= 16) characters += trace.substr(end - 16, 16);
  return characters;
}

// Without encryption, so that the records themselves hold the user's password unless it is protected.
TEST_F(Hardware, LeavesNoPasswordInAnyTrace) {
  load("me", "01", client);
  const Directory directory(pki::revocationList(root, {}), true);
  const Tunnel tunnel = usualTunnel();
  setVariable("ZVT_TRACE", "on,detail,tls,data=-1");
  setVariable("KXSSLPROXY", "joe:Proxy-Secret@127.0.0.1(1)");
  kx::readTraceSwitches();
  for (const char* cipherSpec : {usualCipherSpec, "TLS_RSA_WITH_NULL_SHA256"})
    withSettings("", [&] {
      auto application = through(tunnel.port());
      setText(application.definition.SSLCipherSpec, cipherSpec);
      setText(application.tls.CryptoHardware, setting(driver, "vault", pin));
      application.records = {directory.record(ldapUser, ldapPassword),
                             responderRecord("ftp://joe:Responder-Secret@127.0.0.1/")};
      application.logOnAs("alice", "Wonderland-Secret");
      EXPECT_EQ(application.visit(), done);
    });
  kx::xihProcess.traceActive = false;

  std::string all;
  for (const auto& entry : std::filesystem::directory_iterator(dataDirectory().file("errors")))
    all += readFile(entry.path());
  all += dumpedCharacters(all);
  for (const char* shown : {"CharsForBuffer = *****", "Trace truncated for CAUT", "there and back",
                            "Handshake complete: TLSv1.2", "CN=Root,O=Lab: good"})
    EXPECT_TRUE(contains(all, shown)) << shown;
  for (const char* secret :
       {"Secret", "Repository-S", "Token;", "Directory-S", "Wonderland", "Proxy-S", "Responder-S"})
    EXPECT_FALSE(contains(all, secret)) << secret;
  EXPECT_EQ(std::filesystem::status(dataDirectory().file("errors/ZVT.SSL.TRC")).permissions(),
            std::filesystem::perms{0600});
}

}  // namespace
