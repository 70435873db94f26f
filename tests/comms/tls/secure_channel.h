// An application whose channel runs under TLS, and a queue manager behind stunnel.
#pragma once

#include <optional>

#include "tests/client/verbs/application.h"
#include "tests/comms/tls/partners.h"

constexpr char usualCipherSpec[] = "ECDHE_RSA_AES_128_GCM_SHA256";
constexpr char ecCipherSpec[] = "ECDHE_ECDSA_AES_128_GCM_SHA256";
constexpr std::int32_t ownSocket = 0, sharedSocket = 10;

template <std::size_t size>
void setText(char (&field)[size], std::string_view text) {
  std::fill(field + text.copy(field, size), field + size, '\0');
}

// No two of one length are alike, nor any two parts of one.
std::string patterned(std::size_t length, std::uint32_t seed = 1);

class SecureApplication : public Application {
 public:
  SecureApplication(const standin::QueueManager& queueManager, const Repository& repository,
                    std::uint16_t port);
  ~SecureApplication();

  Answer connect(std::int32_t options = KXCNO_HANDLE_SHARE_NONE);
  // Also opens Q.
  Answer start(std::int32_t options = KXCNO_HANDLE_SHARE_NONE);
  testing::AssertionResult carries(const std::string& message);
  // A connect, a message there and back, and the disconnect. The answer is the connect's.
  Answer visit();

  KXSCO tls = KXSCO_DEFAULT;
  bool givesOptions = true;
  std::vector<KXAIR> records;
  std::string filter;
  KXHOBJ queue = KXHOBJ_NONE;
};

class SecureChannel : public testing::Test {
 protected:
  explicit SecureChannel(standin::Options options = {});
  ~SecureChannel() override;

  SecureApplication through(std::uint16_t port) const { return {queueManager, repository, port}; }
  // One whose certificate has an EC key, which is made quickly.
  SecureApplication throughEc(std::uint16_t port) const;
  Tunnel usualTunnel(bool allowsResets = true) const;

  // Settings are read once in a thread, so each of these gets a new one.
  void withSettings(const std::string& sslStanza, const std::function<void()>& body);
  // Until the end of the test.
  void setVariable(const char* name, const std::string& value);
  // What the error log has got since the last call.
  std::string newInLog();

  standin::QueueManager queueManager;
  pki::Certificate root = pki::issue(pki::authority("Root"), nullptr);
  pki::Certificate client = pki::issue(pki::named("client"), &root);
  Repository repository;  // trusts the root, and has the client under the label "me"

 private:
  std::vector<std::string> variables_;
  std::size_t logged_ = 0;
};
