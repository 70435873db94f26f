/*
 * Looks for a revoked certificate in a validated chain, leaving out the anchor. findRevoked takes
 * the certificates in chain order and gives each an Inquiry, which collects a log while `ask`
 * tries the sources: OCSP responders, distribution points, LDAP servers. The first source that
 * says good or revoked settles the matter; one that fails only passes the question on. Revocation
 * lists go through a cache that concurrent calls share under its mutex. A certificate that no
 * source settles is not refused here but reported in the UnknownRevocations.
 */
#include "platform/toolkit/cms/revocation.h"

#include <openssl/ocsp.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

// `none` covers every failure, from a missing reply to an outdated answer, and lets the next
// source be asked.
enum class Answer { none, good, revoked };

// The question about one certificate.
struct Inquiry {
  const KeyRepository& repository;
  const RevocationSources& sources;
  RevocationListCache* cache;
  STACK_OF(X509) * chain;
  X509* certificate;
  X509* issuer;
  std::string log{};
};

std::string withoutCredentials(const std::string& address) {
  // The last @ counts, so a password that holds one is hidden whole: "user:a@b@host/list" becomes
  // "***@host/list".
  const auto user = address.rfind('@');
  return user == std::string::npos ? address : "***" + address.substr(user);
}

Answer note(Inquiry& inquiry, const std::string& source, Answer answer, const char* why = nullptr) {
  // With `none` the caller has to give a reason, as the default words know only good and revoked.
  if (why == nullptr) why = answer == Answer::good ? "good" : "revoked";
  const auto line = withoutCredentials(source) + ": " + why;
  trace("Revocation, %s", line.c_str());
  inquiry.log += "  " + line + "\n";
  return answer;
}

HttpRoute routeOf(const RevocationSources& sources, std::int32_t largestAnswer) {
  return {sources.proxyHost.empty() ? "" : sources.proxyHost + ":" + std::to_string(sources.proxyPort),
          static_cast<std::size_t>(largestAnswer)};
}

template <typename Object>
Object* decode(Object* (*read)(Object**, const unsigned char**, long), const std::string& der) {
  const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
  return read(nullptr, &bytes, static_cast<long>(der.size()));
}

void addAddress(const GENERAL_NAME* name, std::vector<std::string>* addresses) {
  if (name->type != GEN_URI) return;
  const ASN1_IA5STRING* text = name->d.uniformResourceIdentifier;
  addresses->emplace_back(reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
                          ASN1_STRING_length(text));
}

// ---- OCSP ----

std::vector<std::string> ocspAddresses(const X509* certificate) {
  const Owned<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free> access(
      static_cast<AUTHORITY_INFO_ACCESS*>(X509_get_ext_d2i(certificate, NID_info_access, nullptr, nullptr)));
  std::vector<std::string> addresses;
  for (int i = 0; i < sk_ACCESS_DESCRIPTION_num(access.get()); ++i) {
    const ACCESS_DESCRIPTION* description = sk_ACCESS_DESCRIPTION_value(access.get(), i);
    if (OBJ_obj2nid(description->method) == NID_ad_OCSP) addAddress(description->location, &addresses);
  }
  return addresses;
}

struct OcspQuestion {
  Owned<OCSP_REQUEST, OCSP_REQUEST_free> request;
  OCSP_CERTID* identifier;  // belongs to the request
  std::string der;
};

OcspQuestion questionFor(const Inquiry& inquiry) {
  OcspQuestion question{.request{made(OCSP_REQUEST_new()), {}}, .identifier = nullptr, .der = {}};
  Owned<OCSP_CERTID, OCSP_CERTID_free> identifier(
      made(OCSP_cert_to_id(nullptr, inquiry.certificate, inquiry.issuer)));
  made(OCSP_request_add0_id(question.request.get(), identifier.get()));
  // Released only now: the request owns the identifier once it was added, and until then a throw
  // has to free it.
  question.identifier = identifier.release();
  const OwnedBio der(made(BIO_new(BIO_s_mem())));
  // The nonce has to be in the request before it is encoded, or the responder would not see it.
  // OpenSSL chooses a random one.
  if (OCSP_request_add1_nonce(question.request.get(), nullptr, -1) != 1 ||
      ASN1_item_i2d_bio(ASN1_ITEM_rptr(OCSP_REQUEST), der.get(),
                        reinterpret_cast<const ASN1_VALUE*>(question.request.get())) != 1)
    throw std::bad_alloc();
  question.der = contentOf(der.get());
  return question;
}

bool isInDate(ASN1_GENERALIZEDTIME* thisUpdate, ASN1_GENERALIZEDTIME* nextUpdate) {
  // Clocks may differ by 300 seconds. An answer that names no next update may be a day old: one
  // made 23 hours ago counts, one made 25 hours ago does not.
  constexpr long slack = 5 * 60, day = 24 * 60 * 60, anyAge = -1;
  return OCSP_check_validity(thisUpdate, nextUpdate, slack, nextUpdate == nullptr ? day : anyAge) == 1;
}

Answer askResponder(Inquiry& inquiry, const std::string& url) {
  const auto none = [&](const char* why) { return note(inquiry, url, Answer::none, why); };
  const auto question = questionFor(inquiry);
  const auto der =
      askOcspResponder(url, question.der, routeOf(inquiry.sources, inquiry.sources.largestOcspAnswer));
  if (!der) return none("no answer, or one that is too long");
  const Owned<OCSP_RESPONSE, OCSP_RESPONSE_free> response(decode(d2i_OCSP_RESPONSE, *der));
  if (response == nullptr || OCSP_response_status(response.get()) != OCSP_RESPONSE_STATUS_SUCCESSFUL)
    return none("the responder reports a failure");

  const Owned<OCSP_BASICRESP, OCSP_BASICRESP_free> answer(OCSP_response_get1_basic(response.get()));
  // Until the signature holds, nothing in the answer may be used. The flag keeps OpenSSL from
  // accepting a signer just because its root carries an explicit setting for OCSP signing.
  if (answer == nullptr ||
      OCSP_basic_verify(answer.get(), inquiry.chain, inquiry.repository.anchors.get(), OCSP_NOEXPLICIT) != 1)
    return none("the answer is not signed by the issuer or its responder");
  // Zero means that both have a nonce and they differ. A responder may leave it out; such an
  // answer passes here, and its dates limit its age.
  if (OCSP_check_nonce(question.request.get(), answer.get()) == 0)
    return none("the answer has another nonce");

  int status = V_OCSP_CERTSTATUS_UNKNOWN;
  ASN1_GENERALIZEDTIME *thisUpdate = nullptr, *nextUpdate = nullptr;
  if (OCSP_resp_find_status(answer.get(), question.identifier, &status, nullptr, nullptr, &thisUpdate,
                            &nextUpdate) != 1 ||
      status == V_OCSP_CERTSTATUS_UNKNOWN)
    return none("the responder does not know the certificate");
  if (!isInDate(thisUpdate, nextUpdate)) return none("the answer is out of date");
  return note(inquiry, url, status == V_OCSP_CERTSTATUS_GOOD ? Answer::good : Answer::revoked);
}

// ---- Revocation lists ----

using RevocationList = std::shared_ptr<X509_CRL>;

// Frees the stack alone; the list in it belongs to the caller of lookUp.
void freeListOfLists(STACK_OF(X509_CRL) * lists) {
  sk_X509_CRL_free(lists);
}

// Such a list leaves out all that was revoked before its base. Not every OpenSSL knows it from a whole one.
bool holdsOnlyChanges(const X509_CRL* list) {
  return X509_CRL_get_ext_by_NID(list, NID_delta_crl, -1) >= 0;
}

// OpenSSL judges signature, dates and scope of the list while it validates the certificate once more.
Answer lookUp(const Inquiry& inquiry, X509_CRL* list, const char** why) {
  if (holdsOnlyChanges(list)) {
    *why = "the list holds only the latest changes";
    return Answer::none;
  }
  // The context borrows this stack without a reference, so `lists` is declared first and destroyed
  // last.
  const Owned<STACK_OF(X509_CRL), freeListOfLists> lists(made(sk_X509_CRL_new_null()));
  const Owned<X509_STORE_CTX, X509_STORE_CTX_free> check(made(X509_STORE_CTX_new()));
  if (sk_X509_CRL_push(lists.get(), list) == 0 ||
      X509_STORE_CTX_init(check.get(), inquiry.repository.anchors.get(), inquiry.certificate,
                          inquiry.chain) != 1)
    throw std::bad_alloc();
  X509_STORE_CTX_set0_crls(check.get(), lists.get());
  // Checks only the inquiry's certificate. The flag for the whole chain would demand lists for the
  // issuers too, which have inquiries of their own.
  X509_STORE_CTX_set_flags(check.get(), X509_V_FLAG_CRL_CHECK);
  if (X509_verify_cert(check.get()) == 1) return Answer::good;
  const int error = X509_STORE_CTX_get_error(check.get());
  // Only this error proves a revocation. An outdated list, or one of another issuer, leaves the
  // question open, with OpenSSL's reason in `why`.
  if (error == X509_V_ERR_CERT_REVOKED) return Answer::revoked;
  *why = X509_verify_cert_error_string(error);
  return Answer::none;
}

RevocationList cachedList(RevocationListCache* cache, const std::string& source) {
  // The shared pointer keeps the list alive for the caller even when another thread drops the
  // entry after the lock is gone.
  const std::lock_guard hold(cache->mutex);
  const auto found = cache->entries.find(source);
  return found != cache->entries.end() && std::time(nullptr) < found->second.until ? found->second.list
                                                                                   : nullptr;
}

void keepList(const Inquiry& inquiry, const std::string& source, const RevocationList& list) {
  const auto now = std::time(nullptr);
  // The earlier limit counts: with a lifetime of 3600 seconds and a next update in 600, the entry
  // lasts 600. With a lifetime of 0 it is never used, since cachedList wants a time before
  // `until`.
  auto until = now + inquiry.sources.listLifetime;
  const ASN1_TIME* nextUpdate = X509_CRL_get0_nextUpdate(list.get());
  if (tm time; nextUpdate != nullptr && ASN1_TIME_to_tm(nextUpdate, &time) == 1)
    until = std::min(until, timegm(&time));

  const std::lock_guard hold(inquiry.cache->mutex);
  // Clears the outdated entries of all sources, which cachedList merely passes over.
  std::erase_if(inquiry.cache->entries, [now](const auto& entry) { return entry.second.until <= now; });
  inquiry.cache->entries[source] = {list, until};
}

Answer askList(Inquiry& inquiry, const std::string& source,
               const std::function<std::optional<std::string>()>& fetch) {
  // A cached list that settles nothing, perhaps outdated by now, is not the last word: the list is
  // then fetched anew.
  const char* why = nullptr;
  if (const auto known = cachedList(inquiry.cache, source))
    if (const auto answer = lookUp(inquiry, known.get(), &why); answer != Answer::none)
      return note(inquiry, source + " (cached)", answer);

  // No lock is held during the transfer, so a slow server does not keep other threads from the
  // cache.
  const auto der = fetch();
  if (!der) return note(inquiry, source, Answer::none, "no list, or one that is too long");
  const RevocationList list(decode(d2i_X509_CRL, *der), X509_CRL_free);
  if (list == nullptr) return note(inquiry, source, Answer::none, "this is no revocation list");
  const auto answer = lookUp(inquiry, list.get(), &why);
  if (answer == Answer::none) return note(inquiry, source, answer, why);
  // Only a list that gave an answer is kept, so one that settles nothing cannot displace a usable
  // entry.
  keepList(inquiry, source, list);
  return note(inquiry, source, answer);
}

std::vector<std::string> distributionPoints(const X509* certificate) {
  const Owned<CRL_DIST_POINTS, CRL_DIST_POINTS_free> points(static_cast<CRL_DIST_POINTS*>(
      X509_get_ext_d2i(certificate, NID_crl_distribution_points, nullptr, nullptr)));
  constexpr int fullName = 0;
  std::vector<std::string> addresses;
  for (int i = 0; i < sk_DIST_POINT_num(points.get()); ++i) {
    const DIST_POINT_NAME* name = sk_DIST_POINT_value(points.get(), i)->distpoint;
    // A point may be named relative to its issuer or have no name at all; neither gives an
    // address.
    if (name == nullptr || name->type != fullName) continue;
    for (int j = 0; j < sk_GENERAL_NAME_num(name->name.fullname); ++j)
      addAddress(sk_GENERAL_NAME_value(name->name.fullname, j), &addresses);
  }
  return addresses;
}

Answer askDistributionPoint(Inquiry& inquiry, const std::string& url) {
  const auto& sources = inquiry.sources;
  return askList(inquiry, url, [&] {
    return url.starts_with("ldap:") ? fetchByLdap(url, sources.ldapVersion)
                                    : fetchByHttp(url, routeOf(sources, sources.largestList));
  });
}

Answer askLdapServer(Inquiry& inquiry, const LdapServer& server) {
  // Nothing is noted for such an entry. The host distributionPointsOnly stands for no server, yet
  // it counts in hasLdapSetting and so switches the distribution points on.
  if (server.host.empty() || server.host == distributionPointsOnly) return Answer::none;
  // The list is looked for under the issuer's name. That name is also part of the cache key, so
  // two issuers on one server have separate entries.
  const auto entry = ldapNameText(X509_get_issuer_name(inquiry.certificate));
  return askList(inquiry, "LDAP " + server.host + "(" + std::to_string(server.port) + ") " + entry,
                 [&] { return fetchByLdap(server, inquiry.sources.ldapVersion, entry); });
}

// ---- The sources in their order ----

bool hasLdapSetting(const RevocationSources& sources) {
  return std::ranges::any_of(sources.ldapServers,
                             [](const auto& server) { return !server.second.host.empty(); });
}

Answer ask(Inquiry& inquiry) {
  const auto& sources = inquiry.sources;
  auto responders = sources.ocspAddresses ? ocspAddresses(inquiry.certificate) : std::vector<std::string>();
  if (!sources.responder.empty()) responders.insert(responders.begin(), sources.responder);
  for (const auto& url : responders)
    if (const auto answer = askResponder(inquiry, url); answer != Answer::none) return answer;

  // Distribution points are asked only when some LDAP host is set, even those with HTTP addresses.
  if (hasLdapSetting(sources) && !sources.noDistributionPoints)
    for (const auto& url : distributionPoints(inquiry.certificate))
      if (const auto answer = askDistributionPoint(inquiry, url); answer != Answer::none) return answer;

  for (const auto& [index, server] : sources.ldapServers)
    if (const auto answer = askLdapServer(inquiry, server); answer != Answer::none) return answer;
  return Answer::none;
}

void addToList(std::string* list, const std::string& certificate) {
  list->append(list->empty() ? "" : "; ").append(certificate);
}

void noteUnknown(const Inquiry& inquiry, UnknownRevocations* unknown) {
  const auto certificate = describe(inquiry.certificate);
  addToList(&unknown->certificates, certificate);
  if (ocspAddresses(inquiry.certificate).empty()) addToList(&unknown->withoutOcspAddress, certificate);
  unknown->log += certificate + "\n" + (inquiry.log.empty() ? "  no source to ask\n" : inquiry.log);
}

}  // namespace

const X509* findRevoked(const KeyRepository& repository, const RevocationSources& sources,
                        RevocationListCache* cache, STACK_OF(X509) * chain, UnknownRevocations* unknown) {
  // Without a source, revocation is not checked at all, and nothing is reported as unknown.
  if (!sources.ocspAddresses && sources.responder.empty() && !hasLdapSetting(sources)) return nullptr;
  // The last certificate is the anchor and has no issuer behind it in the chain: of three, the
  // first two are asked about.
  for (int i = 0; i + 1 < sk_X509_num(chain); ++i) {
    Inquiry inquiry{repository, sources, cache, chain, sk_X509_value(chain, i), sk_X509_value(chain, i + 1)};
    const auto answer = ask(inquiry);
    // The pointer belongs to the chain and is valid as long as that is. The certificates behind it
    // are no longer asked about.
    if (answer == Answer::revoked) return inquiry.certificate;
    if (answer == Answer::none) noteUnknown(inquiry, unknown);
  }
  return nullptr;
}

}  // namespace htv
