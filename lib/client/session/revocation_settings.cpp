/*
 * Collects the LDAP servers and OCSP responders that can tell whether a certificate is revoked,
 * and passes them to the TLS environment. rssSetRevocation has findSources fill one Sources
 * object, from the connect's TLS options or else from the channel table, then sets the servers and
 * after them the responders. ClientRevocationChecks changes this path: disabled leaves the lists
 * empty, and optional turns a failure into success after passing on what is still usable.
 */
#include "lib/client/session/revocation_settings.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/revocation_records.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tls/tls_reports.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"
#include "platform/directory/directory_channel_definitions.h"

namespace kx {
namespace {

enum RevocationFunction : int { setLdapServers = 887, setRevocation = 891, setOcsp = 892 };

constexpr ResultCode revocationRecordsNotRead = resultCode(0x20009516);
constexpr ResultCode ldapServerNotValid = resultCode(0x20009628);

// Values of ClientRevocationChecks.
constexpr std::int32_t checksOptional = 1, checksDisabled = 2;

// A list of fixed size for each kind of source. The counts tell how many entries from the front
// are filled; the rest stay zero.
struct Sources {
  rfiLdapCrlEntry servers[10]{};
  std::size_t serverCount = 0;
  OcspUrl urls[1]{};
  std::size_t urlCount = 0;

  // The server entries hold LDAP passwords. explicit_bzero is not optimized away, as a plain
  // memset before the end of an object's life could be.
  ~Sources() { explicit_bzero(servers, sizeof servers); }
};

// Also takes a field that is filled to its last character and so has no terminator.
template <std::size_t size>
std::string_view upToNul(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

// ---- The options ----

void addServer(Sources* sources, const KXAIR& record) {
  // Further servers are left out without an error once all ten places are taken.
  if (sources->serverCount == std::size(sources->servers)) return;
  auto& server = sources->servers[sources->serverCount++];
  server.AuthInfoType = KXAIT_CRL_LDAP;
  setField(server.ConnectionName, upToNul(record.ConnectionName));
  // The user name comes as a pointer with a length, unlike the fixed fields around it, so no
  // terminator is looked for.
  setField(server.LdapUserName,
           {record.LdapUserNamePtr, static_cast<std::size_t>(record.LdapUserNameLength)});
  setField(server.LdapPassword, upToNul(record.LdapPassword));
}

// There is one place, so the first responder counts and later ones are passed over. The URL is
// copied without a terminator; the zeros from the initialization follow it if it is shorter than
// the field.
void addUrl(Sources* sources, const KXAIR& record) {
  if (sources->urlCount == std::size(sources->urls)) return;
  std::ranges::copy(upToNul(record.OCSPResponderURL), sources->urls[sources->urlCount++].begin());
}

// The record is taken by value, so that the password can be wiped before the record goes into the
// failure report without touching the application's own record.
std::int32_t reportUnknownRecord(KXAIR record) {
  explicit_bzero(record.LdapPassword, sizeof record.LdapPassword);
  xcsFFSTFn({"revocation_settings", __LINE__}, componentClient, setRevocation, 1, internalError, {},
            {{"KXAIR", &record, sizeof record}});
  return internalError;
}

// Needs a record count above zero, which findSources has checked: a negative one would become an
// enormous size in the span.
std::int32_t readOptions(const Work* work, const KXSCO& options, Sources* sources) {
  // Eleven matches the places in Sources, ten servers and one responder. Of twelve records the
  // last is not looked at, so an unknown type there goes unnoticed.
  constexpr std::int32_t mostRecords = 11;
  for (const auto& record : std::span(options.AuthInfoRecPtr, static_cast<std::size_t>(std::min(
                                                                  options.AuthInfoRecCount, mostRecords)))) {
    traceWithEcho(work, consoleTls, "KXAIR @ %p version %d type %d", address(&record), record.Version,
                  record.AuthInfoType);
    if (record.AuthInfoType == KXAIT_CRL_LDAP)
      addServer(sources, record);
    else if (record.AuthInfoType == KXAIT_OCSP)
      addUrl(sources, record);
    else
      return reportUnknownRecord(record);
  }
  return 0;
}

// ---- The channel table ----

// It has no channels, but what it has to say about revocation may just be being copied.
bool isEmptyFile(const ChannelTable& table) {
  // Only a file whose content has not been fetched counts here, and only with a size of zero.
  return table.File != nullptr && !table.File->fetched && table.File->state.size == 0;
}

// Reads from the table's file or, when there is none, through the directory's function. An empty
// file is an error, so that it does not pass for a table without sources. With neither a file nor
// that function the lists stay empty and the result is 0.
std::int32_t readRecords(Work* work, const ChannelTable& table, Sources* sources) {
  std::int32_t code = 0;
  std::string detail;
  if (isEmptyFile(table)) {
    code = tableCutOff;
  } else if (table.File != nullptr) {
    code = rfiGetCRLData(table.File.get(), sources->servers, &sources->serverCount);
    if (code == 0) code = rfiGetOCSPData(table.File.get(), sources->urls, &sources->urlCount);
  } else if (const auto ask = directoryChannelDefinitions().ldapCrlServers) {
    std::int32_t count = 0;
    code = ask(table.DirectoryHandle, &count, sources->servers, work);
    // The count may be larger than the list: 14 reported servers are cut to the 10 that there is
    // room for.
    sources->serverCount = std::min(static_cast<std::size_t>(count), std::size(sources->servers));
    detail = std::to_string(code);
  }
  if (code == 0) return 0;
  return rrxError2(&work->Error, revocationRecordsNotRead,
                   {.number = {code}, .text = {withoutUser(table.Origin.Name), detail}});
}

// An application that gives TLS options need not have a table. One that cannot be read may name a responder
// which says "revoked".
std::int32_t readTable(Work* work, bool mayBeMissing, Sources* sources) {
  ChannelTable* opened = nullptr;
  // Only the complete absence of a table is forgiven, and only to an application that gave TLS
  // options. Any other failure to open one is returned.
  if (const auto result = rcdOpenChannelTable(work, TableUse::read, "*", &opened); result != 0) {
    if (!mayBeMissing || result != noTableAnywhere) return result;
    // The failed opening is forgiven, so its error must not stay pending in the work area.
    work->Error = {};
    return 0;
  }
  const auto close = [work](ChannelTable* table) { rcdCloseChannelTable(work, table); };
  // Keeps the table open while readRecords works on it and closes it on return, whether the
  // reading succeeded or not.
  const std::unique_ptr<ChannelTable, decltype(close)> table(opened, close);
  return readRecords(work, *table, sources);
}

// One source is used, not a mixture: options with at least one record keep the table from being
// opened. When checks are disabled the result is 0 with empty lists, and rssSetRevocation still
// goes on to its settings for certificate extensions.
std::int32_t findSources(Work* work, Sources* sources) {
  if (work->Configuration.ClientRevocationChecks == checksDisabled) {
    traceWithEcho(work, consoleTls, "Revocation Checks have been disabled in kxclient.ini");
    return 0;
  }
  const KXSCO* options = work->pSess == nullptr ? nullptr : work->pSess->TlsOptions;
  if (options != nullptr && options->AuthInfoRecCount > 0) return readOptions(work, *options, sources);
  return readTable(work, options != nullptr, sources);
}

// ---- Passing them on ----

// "host" or "host(port)".
std::int32_t setServer(Work* work, CONV* conversation, std::int32_t number, const rfiLdapCrlEntry& server) {
  // The standard port of LDAP. "ldap1" gives host ldap1 with port 389, and "ldap1(1389)" or "ldap1
  // (1389)" the same host with port 1389. Empty parentheses or a negative number give port 0, and
  // an opening parenthesis that is never closed is an error.
  constexpr std::int32_t usualPort = 389;
  const std::string text(upToNul(server.ConnectionName));
  const auto opening = text.find('(');
  if (opening != std::string::npos && text.find(')', opening) == std::string::npos)
    return rrxError2(&work->Error, ldapServerNotValid, {.text = {text}});
  const auto port =
      opening == std::string::npos ? usualPort : std::max(std::atoi(text.c_str() + opening + 1), 0);
  return cccSslSetLdapServers(work, conversation, number, text.substr(0, text.find_first_of("( ")).c_str(),
                              port, server.LdapUserName, server.LdapPassword);
}

std::int32_t setDistributionPoints(Work* work, CONV* conversation) {
  return cccSslSetCrlDistributionPoints(work, conversation,
                                        (work->Configuration.TlsFlags & tlsCheckCrlExtensions) != 0);
}

// *set counts the servers that the environment has got.
std::int32_t rssSetLdapServers(Work* work, CONV* conversation, std::span<const rfiLdapCrlEntry> servers,
                               std::int32_t* set) {
  FunctionTrace trace(componentClient, setLdapServers);
  // The setting for distribution points is made only where there is no server of our own to set.
  if (servers.empty()) return trace.result(setDistributionPoints(work, conversation));
  for (const auto& server : servers) {
    // Servers are numbered from 1. *set grows only after a success: if the third fails it stays at
    // 2, and that is how rssSetRevocation learns that some are already in place.
    if (const auto result = setServer(work, conversation, *set + 1, server); result != 0)
      return trace.result(result);
    ++*set;
  }
  return 0;
}

std::int32_t rssSetOcsp(Work* work, CONV* conversation, std::span<const OcspUrl> urls) {
  FunctionTrace trace(componentClient, setOcsp);
  // Set even without a URL, because the flag concerns responders named in the certificates. The
  // URLs follow only if this succeeds.
  auto result =
      cccSslSetOcspChecking(work, conversation, (work->Configuration.TlsFlags & tlsCheckOcspExtensions) != 0);
  for (std::int32_t number = 1; const auto& field : urls) {
    if (result != 0) break;
    const auto text = fieldText(field.data(), field.size());
    // The URL ends at the first blank; without one, find returns npos and substr takes the whole
    // text.
    const std::string url(text.substr(0, text.find(' ')));
    traceWithEcho(work, consoleTls, "OCSP URL '%s'", withoutUser(url).c_str());
    result = cccSslSetOcspUrl(work, conversation, number++, url.c_str());
  }
  return trace.result(result);
}

}  // namespace

std::int32_t rssSetRevocation(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setRevocation);
  const auto sources = std::make_unique<Sources>();
  std::int32_t serversSet = 0;
  auto result = findSources(work, sources.get());
  // A source that failed half-way may have left a responder behind. It is dropped before the span
  // is built, so that the second attempt further down cannot use it either.
  if (result != 0) sources->urlCount = 0;
  const std::span urls(sources->urls, sources->urlCount);
  if (result == 0)
    result = rssSetLdapServers(work, conversation, {sources->servers, sources->serverCount}, &serversSet);
  if (result == 0) result = rssSetOcsp(work, conversation, urls);
  if (result == 0 || work->Configuration.ClientRevocationChecks != checksOptional)
    return trace.result(result);

  // What is optional are the sources that could not be had. The others are still asked.
  traceWithEcho(work, consoleTls,
                "Revocation Checks are configured optional in kxclient.ini, masking failure.");
  // If a server was set before the failure, this is left out, as it is in rssSetLdapServers. The
  // results of this call and the next are not looked at, and any error they leave pending is
  // cleared below.
  if (serversSet == 0) setDistributionPoints(work, conversation);
  rssSetOcsp(work, conversation, urls);
  work->Error = {};
  return 0;
}

}  // namespace kx
