/*
 * Gets revocation lists and OCSP answers over HTTP, through OpenSSL's client, and over LDAP,
 * through the LDAP library. The HTTP calls check the address, hand the exchange to OpenSSL and
 * copy the answer out of its BIO. The LDAP path connects, binds and searches in that order, and
 * the three steps share one deadline, from which each new limit is worked out. Each exchange runs
 * with SIGPIPE blocked in the calling thread.
 */
#include "platform/toolkit/sys/fetches.h"

#include <ldap.h>
#include <openssl/http.h>
#include <signal.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <mutex>

#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

constexpr int fetchSeconds = 10;

// The libraries write to their sockets in ways that raise SIGPIPE, which is the application's to handle.
class PipeSignalOff {
 public:
  PipeSignalOff() {
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    sigset_t pending;
    sigpending(&pending);
    // A SIGPIPE that was waiting before belongs to the application and must still reach it.
    wasPending_ = sigismember(&pending, SIGPIPE) == 1;
  }
  ~PipeSignalOff() {
    constexpr timespec noWait{};
    // Takes back a SIGPIPE raised in the meantime. This has to come before the old mask returns,
    // which would deliver it. The zero wait ends at once when there is none, and only an
    // interrupted call is repeated.
    while (!wasPending_ && sigtimedwait(&pipe_, nullptr, &noWait) < 0 && errno == EINTR) {
    }
    pthread_sigmask(SIG_SETMASK, &before_, nullptr);
  }
  PipeSignalOff(const PipeSignalOff&) = delete;
  PipeSignalOff& operator=(const PipeSignalOff&) = delete;

 private:
  sigset_t pipe_;
  sigset_t before_;
  bool wasPending_;
};

// ---- HTTP ----

// Null would make OpenSSL read its proxy settings from the environment.
constexpr char noExceptions[] = "";
// Makes OpenSSL gather the answer in a memory BIO, the kind that contentOf reads.
constexpr int expectsDer = 1;

// An address comes from a certificate, and must not add lines to the request.
bool isPlainHttp(const std::string& url) {
  // As unsigned char, bytes above 127 are not negative and pass; blanks, line ends and other
  // control characters do not.
  return url.starts_with("http://") && std::ranges::none_of(url, [](unsigned char c) { return c <= ' '; });
}

std::optional<std::string> answerIn(const OwnedBio& answer) {
  if (answer == nullptr) return {};
  return contentOf(answer.get());
}

// ---- LDAP ----

using Clock = std::chrono::steady_clock;

// Also frees the handle, so nothing else may free it.
void endLdap(LDAP* connection) {
  ldap_unbind_ext_s(connection, nullptr, nullptr);
}
using LdapConnection = Owned<LDAP, endLdap>;

// With 2.5 seconds left this gives {2, 500000}. After the deadline it gives one microsecond
// instead of zero, because the library refuses a search with a zero limit.
timeval timeUntil(Clock::time_point end) {
  const auto left = std::chrono::duration_cast<std::chrono::microseconds>(end - Clock::now()).count();
  return left <= 0 ? timeval{0, 1} : timeval{left / 1000000, left % 1000000};
}

// A server must not make this end allocate whatever it announces.
void limitAnswers(LDAP* connection) {
  // 64 MiB, or 67,108,864 bytes, for one incoming message.
  ber_len_t largest = 64 << 20;
  Sockbuf* buffer = nullptr;
  if (ldap_get_option(connection, LDAP_OPT_SOCKBUF, &buffer) == LDAP_OPT_SUCCESS)
    ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_MAX_INCOMING, &largest);
}

LdapConnection connectTo(const LdapServer& server, int version, Clock::time_point end) {
  static std::once_flag started;  // the library's first call sets its globals up
  std::call_once(started, [] {
    int unused;
    ldap_get_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &unused);
  });
  const bool isV6 = server.host.find(':') != std::string::npos;
  const auto url =
      "ldap://" + (isV6 ? "[" + server.host + "]" : server.host) + ":" + std::to_string(server.port);
  LDAP* made = nullptr;
  // Only prepares the handle. The connection is opened by ldap_connect below, so the options and
  // the size limit are in place before the server can send anything.
  if (ldap_initialize(&made, url.c_str()) != LDAP_SUCCESS) return nullptr;
  LdapConnection connection(made);

  auto limit = timeUntil(end);
  ldap_set_option(made, LDAP_OPT_PROTOCOL_VERSION, &version);
  // Otherwise the library would follow a server's referral to another host.
  ldap_set_option(made, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
  // Goes on waiting when a signal interrupts a system call.
  ldap_set_option(made, LDAP_OPT_RESTART, LDAP_OPT_ON);
  ldap_set_option(made, LDAP_OPT_NETWORK_TIMEOUT, &limit);
  limitAnswers(made);
  if (ldap_connect(made) != LDAP_SUCCESS) return nullptr;

  // Without this the library waits without limit for the rest of an answer that has begun.
  Sockbuf* buffer = nullptr;
  ldap_get_option(made, LDAP_OPT_SOCKBUF, &buffer);
  ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_NONBLOCK, buffer);
  // Connecting has used up part of the time: after 4 seconds of it, about 6 are left for the bind.
  limit = timeUntil(end);
  ldap_set_option(made, LDAP_OPT_TIMEOUT, &limit);
  return connection;
}

bool bindTo(LDAP* connection, const LdapServer& server) {
  const auto& secret = server.password.text();
  // Without a user the password's length is 0, even if one is set, which makes the bind anonymous.
  // The cast is needed because berval has no const field.
  berval password{server.user.empty() ? 0 : secret.size(), const_cast<char*>(secret.c_str())};
  const int result = ldap_sasl_bind_s(connection, server.user.c_str(), LDAP_SASL_SIMPLE, &password, nullptr,
                                      nullptr, nullptr);
  if (result != LDAP_SUCCESS) trace("LDAP bind: %s", ldap_err2string(result));
  return result == LDAP_SUCCESS;
}

std::optional<std::string> readRevocationList(LDAP* connection, const std::string& entry,
                                              Clock::time_point end) {
  char attribute[] = "certificateRevocationList;binary";
  char* attributes[] = {attribute, nullptr};
  auto limit = timeUntil(end);
  LDAPMessage* received = nullptr;
  const int result = ldap_search_ext_s(connection, entry.c_str(), LDAP_SCOPE_BASE, "(objectClass=*)",
                                       attributes, 0, nullptr, nullptr, &limit, 1, &received);
  // Owned before the result is looked at, since a failed search can leave a message too.
  const Owned<LDAPMessage, ldap_msgfree> answer(received);
  if (result != LDAP_SUCCESS) {
    trace("LDAP search of %s: %s", entry.c_str(), ldap_err2string(result));
    return {};
  }
  // Points into the received message, and must not be used after that is freed.
  LDAPMessage* found = ldap_first_entry(connection, received);
  if (found == nullptr) return {};
  const Owned<berval*, ldap_value_free_len> values(ldap_get_values_len(connection, found, attribute));
  if (values == nullptr || *values == nullptr) return {};
  // Copies the first value by its length, as DER data can contain NUL bytes.
  return std::string((*values)->bv_val, (*values)->bv_len);
}

}  // namespace

std::optional<std::string> fetchByHttp(const std::string& url, const HttpRoute& route) {
  if (!isPlainHttp(url)) return {};
  const PipeSignalOff quiet;
  return answerIn(
      OwnedBio(OSSL_HTTP_get(url.c_str(), route.proxy.c_str(), noExceptions, nullptr, nullptr, nullptr,
                             nullptr, 0, nullptr, nullptr, expectsDer, route.largestAnswer, fetchSeconds)));
}

std::optional<std::string> askOcspResponder(const std::string& url, const std::string& request,
                                            const HttpRoute& route) {
  char *host = nullptr, *port = nullptr, *path = nullptr;
  if (!isPlainHttp(url) ||
      OSSL_HTTP_parse_url(url.c_str(), nullptr, nullptr, &host, &port, nullptr, &path, nullptr, nullptr) != 1)
    return {};
  // OpenSSL allocated the three texts; the plain pointers stay usable below while this array
  // lives.
  const OwnedText parts[] = {OwnedText(host), OwnedText(port), OwnedText(path)};
  // The BIO reads the request in place, without a copy, so the request must outlive the exchange.
  const OwnedBio body(BIO_new_mem_buf(request.data(), static_cast<int>(request.size())));
  if (body == nullptr) return {};

  const PipeSignalOff quiet;
  return answerIn(
      OwnedBio(OSSL_HTTP_transfer(nullptr, host, port, path, 0, route.proxy.c_str(), noExceptions, nullptr,
                                  nullptr, nullptr, nullptr, 0, nullptr, "application/ocsp-request",
                                  body.get(), nullptr, expectsDer, route.largestAnswer, fetchSeconds, 0)));
}

std::optional<std::string> fetchByLdap(const LdapServer& server, int version, const std::string& entry) {
  const auto end = Clock::now() + std::chrono::seconds(fetchSeconds);
  // Declared before the connection and so destroyed after it: the unbind at the end still writes
  // to the socket.
  const PipeSignalOff quiet;
  const auto connection = connectTo(server, version, end);
  if (connection == nullptr || !bindTo(connection.get(), server)) return {};
  return readRevocationList(connection.get(), entry, end);
}

std::optional<std::string> fetchByLdap(const std::string& url, int version) {
  LDAPURLDesc* parsed = nullptr;
  if (!url.starts_with("ldap://") || ldap_url_parse(url.c_str(), &parsed) != LDAP_URL_SUCCESS) return {};
  const Owned<LDAPURLDesc, ldap_free_urldesc> address(parsed);
  if (parsed->lud_host == nullptr || *parsed->lud_host == '\0' || parsed->lud_dn == nullptr) return {};
  return fetchByLdap({.host = parsed->lud_host, .port = parsed->lud_port, .user = {}, .password = {}},
                     version, parsed->lud_dn);
}

}  // namespace htv
