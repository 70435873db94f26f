// Whether a certificate of a valid chain has been revoked.
#pragma once

#include <ctime>
#include <map>
#include <mutex>
#include <string>

#include "platform/toolkit/cms/key_repository.h"
#include "platform/toolkit/sys/fetches.h"

#pragma GCC visibility push(default)
namespace htv {

struct RevocationSources {
  std::string responder;
  bool ocspAddresses = false;  // those that the certificates name
  bool noDistributionPoints = false;
  std::map<std::int32_t, LdapServer> ldapServers;  // by index
  std::int32_t ldapVersion = 3;
  std::string proxyHost;
  std::int32_t proxyPort = 80;
  std::int32_t largestOcspAnswer = 20480;
  std::int32_t largestList = 204800;
  std::int32_t listLifetime = 0;  // seconds in the cache
};

// The revocation lists that an environment has fetched and found good, by where they came from.
struct RevocationListCache {
  struct Entry {
    std::shared_ptr<X509_CRL> list;
    std::time_t until;
  };
  std::mutex mutex;  // taken last, and never held during a fetch
  std::map<std::string, Entry> entries;
};

// About the certificates that no source has answered for. All empty when there are none.
struct UnknownRevocations {
  std::string certificates;
  std::string withoutOcspAddress;  // those of them that name none, written in the same way
  std::string log;                 // what was tried
};

// The first certificate that is revoked, else null. The anchor is not asked about.
const X509* findRevoked(const KeyRepository& repository, const RevocationSources& sources,
                        RevocationListCache* cache, STACK_OF(X509) * chain, UnknownRevocations* unknown);

}  // namespace htv
#pragma GCC visibility pop
