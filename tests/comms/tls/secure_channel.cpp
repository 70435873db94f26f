/*
 * Sets up an application with a TLS channel, and the queue manager, keys and process environment
 * around it. The constructor of SecureApplication fills in public fields, a test changes them, and
 * connect() turns them into the structures of the call. SecureChannel gives its repository to each
 * application it makes. Its destructor waits until the counters of the TLS environment are
 * balanced, so applications have to be disconnected by then.
 */
#include "tests/comms/tls/secure_channel.h"

#include <cstring>

#include "lib/comms/tls/environment_state.h"

std::string patterned(std::size_t length, std::uint32_t seed) {
  std::string data(length, '\0');
  for (std::size_t at = 0; at < length; at += sizeof seed) {
    std::memcpy(data.data() + at, &seed, std::min(sizeof seed, length - at));
    // The generator runs through all 32-bit values before one comes again, and different seeds
    // differ in every whole word. The last word is cut to fit: a length of 6 takes 4 bytes and
    // then 2.
    seed = seed * 1664525 + 1013904223;
  }
  return data;
}

SecureApplication::SecureApplication(const standin::QueueManager& queueManager, const Repository& repository,
                                     std::uint16_t port)
    : Application(queueManager) {
  definition.Version = KXCD_LAST_VERSION;
  definition.SharingConversations = ownSocket;
  setText(definition.ConnectionName, connectionName(port));
  setText(definition.SSLCipherSpec, usualCipherSpec);
  tls.Version = KXSCO_LAST_VERSION;
  setText(tls.KeyRepository, repository.stem);
  setText(tls.CertificateLabel, "me");
}

SecureApplication::~SecureApplication() {
  // A failed assertion can leave a test in the middle, with the connection still open.
  if (hconn != KXHCONN_NONE) disconnect();
}

Answer SecureApplication::connect(std::int32_t options) {
  // Pointers are taken at each connect, because tests change the filter and the records after
  // construction, which may move their storage.
  definition.SSLPeerNamePtr = filter.empty() ? nullptr : filter.data();
  definition.SSLPeerNameLength = static_cast<std::int32_t>(filter.size());
  tls.AuthInfoRecPtr = records.empty() ? nullptr : records.data();
  tls.AuthInfoRecCount = static_cast<std::int32_t>(records.size());
  KXCNO cno = KXCNO_DEFAULT;
  cno.Version = 5;
  cno.Options = options;
  cno.ClientConnPtr = &definition;
  if (givesOptions) cno.TlsConfigPtr = &tls;
  if (security.AuthenticationType != KXAUTH_NONE) cno.SecurityParmsPtr = &security;
  KXCONNX("", &cno, &hconn, &answer.compCode, &answer.reason);
  return answer;
}

Answer SecureApplication::start(std::int32_t options) {
  // Kept apart from the answer of open(), so that the caller gets the connect's. A warning counts
  // as connected.
  const Answer connected = connect(options);
  if (connected.compCode != KXCC_FAILED) {
    EXPECT_EQ(open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  }
  return connected;
}

testing::AssertionResult SecureApplication::carries(const std::string& message) {
  if (put(queue, message) != done) return testing::AssertionFailure() << "put: " << answer;
  // One byte more than was put, so that a message that has grown does not pass for the right one,
  // but within the channel's limit.
  std::string got(std::min<std::size_t>(message.size() + 1, definition.MaxMsgLength), '.');
  if (get(queue, &got) != done) return testing::AssertionFailure() << "get: " << answer;
  return got == message ? testing::AssertionSuccess()
                        : testing::AssertionFailure() << "the message has changed";
}

Answer SecureApplication::visit() {
  const Answer connected = start();
  if (connected.compCode == KXCC_FAILED) return connected;
  EXPECT_TRUE(carries("there and back"));
  EXPECT_EQ(disconnect(), done);
  return connected;
}

SecureChannel::SecureChannel(standin::Options options) : queueManager(std::move(options)) {
  setenv("KXNOSTANZACACHE", "1", 1);
  setenv("ZVT_SSLPEER_CONSISTENCY_CHECK", "1",
         1);  // the toolkit and the client have to read every name alike
  setenv("HOME", dataDirectory().path().c_str(), 1);
  setenv("KXCLNTCF", dataDirectory().write("client.ini", "").c_str(), 1);
  queueManager.defineQueue("Q");
  repository.add("me", client).trust(root);
  // Drops what the log already holds, so that a test sees only its own entries.
  newInLog();
}

// Every test also shows that the environment goes with the last conversation, however that has ended.
SecureChannel::~SecureChannel() {
  // Waited for instead of read once, since a connection may still be closing on another thread.
  EXPECT_TRUE(eventually([] { return kx::cciSslEnvState.SSLHandleCount == 0; }));
  EXPECT_TRUE(
      eventually([] { return kx::cciSslEnvState.SSLEnvOpenCount == kx::cciSslEnvState.SSLEnvCloseCount; }));
  EXPECT_EQ(queueManager.problems(), "");
  if (HasFailure()) std::printf("%s", newInLog().c_str());
  for (const auto& name : variables_) unsetenv(name.c_str());
}

SecureApplication SecureChannel::throughEc(std::uint16_t port) const {
  auto application = through(port);
  setText(application.definition.SSLCipherSpec, ecCipherSpec);
  return application;
}

Tunnel SecureChannel::usualTunnel(bool allowsResets) const {
  return {queueManager.port(),
          {{pki::issue(pki::named("server", pki::rsaKey()), &root)},
           Tunnel::requiringClientsOf(root),
           allowsResets}};
}

void SecureChannel::withSettings(const std::string& sslStanza, const std::function<void()>& body) {
  dataDirectory().write("client.ini", "SSL:\n" + sslStanza + "\n");
  std::thread([&] {
    // Traces belong to a thread, so this one has to be set inside the new thread to show up with
    // its failures.
    SCOPED_TRACE(sslStanza);
    body();
  }).join();
  dataDirectory().write("client.ini", "");
}

void SecureChannel::setVariable(const char* name, const std::string& value) {
  setenv(name, value.c_str(), 1);
  variables_.push_back(name);
}

std::string SecureChannel::newInLog() {
  const auto log = readFile(dataDirectory().file("errors/error.log"));
  // If 300 bytes were seen and the log now has 450, the last 150 come back and 450 is remembered.
  // The log must not shrink, since substr throws when it starts past the end.
  return log.substr(std::exchange(logged_, log.size()));
}
