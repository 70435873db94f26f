// Fetches of revocation data. Each has ten seconds, and answers nothing when it fails in any way.
#pragma once

#include <cstddef>
#include <optional>
#include <string>

#include "platform/toolkit/sys/owned.h"

#pragma GCC visibility push(default)
namespace htv {

struct HttpRoute {
  std::string proxy;  // "host:port"; empty: straight to the server
  std::size_t largestAnswer;
};

// Over plain HTTP; the answer is one DER element. Credentials in the address are not sent.
std::optional<std::string> fetchByHttp(const std::string& url, const HttpRoute& route);
std::optional<std::string> askOcspResponder(const std::string& url, const std::string& request,
                                            const HttpRoute& route);

struct LdapServer {
  std::string host;
  int port = 389;
  std::string user;  // empty: anonymous
  Secret password;
};

// The revocation list of an entry.
std::optional<std::string> fetchByLdap(const LdapServer& server, int version, const std::string& entry);
// The same where an ldap: address says, anonymously.
std::optional<std::string> fetchByLdap(const std::string& url, int version);

}  // namespace htv
#pragma GCC visibility pop
