/*
 * Checks the TLS options that an application passes and copies them, with their certificate
 * revocation records, into one TlsOptions object. rccvCopySCO checks the header, copies the
 * options and finds the records; rccvCopyAIRs then checks all of the records before it copies the
 * first. Names and records go into vectors of the copy, and pointers and offsets are rewritten to
 * lead there. Traces show masked copies, and the destructor wipes the secret fields.
 * rcafSameTlsOptions compares two sets of options by content.
 */
#include "lib/client/connection/tls_options.h"

#include <string.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string_view>

#include "lib/client/connection/connection_functions.h"
#include "platform/common/text.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

template <std::size_t size>
bool isEmpty(const char (&field)[size]) {
  // Only the first character counts, so a field that starts with a blank is empty whatever
  // follows.
  return field[0] == '\0' || field[0] == ' ';
}

// ---- Trace, without what must stay secret ----

void traceOptions(std::string_view title, const KXSCO& options) {
  if (!traceIsOn()) return;
  // The masking below works on a copy, so the caller's options keep their value. Only the length
  // that belongs to the given version is traced.
  KXSCO shown = wholeCopy(options, KXSCO_DEFAULT);
  std::ranges::fill(shown.CryptoHardware, '*');
  xtr_data_detail(componentClient, connectCopyTlsOptions, title, &shown,
                  nativeLength<KXSCO>(options.Version));
}

std::string shownUrl(const KXAIR& record) {
  return withoutUser(fieldText(record.OCSPResponderURL));
}

void traceRecord(std::string_view title, const KXAIR& record) {
  if (!traceIsOn()) return;
  // Zero suppresses the data, a negative limit shows the whole record, and a positive one cuts it:
  // a limit of 100 shows 100 bytes of a longer record.
  const std::int32_t limit = xihProcess.traceDataLength;
  if (limit == 0) return xtr_FNC_text(componentClient, connectCopyTlsOptions, "< Data suppressed >");
  KXAIR shown = wholeCopy(record, KXAIR_DEFAULT);
  std::ranges::fill(shown.LdapPassword, '*');
  setField(shown.OCSPResponderURL, shownUrl(shown));
  const std::size_t length = nativeLength<KXAIR>(record.Version);
  xtr_data_detail(componentClient, connectCopyTlsOptions, title, &shown,
                  limit > 0 ? std::min<std::size_t>(limit, length) : length);
}

// ---- Records for the revocation of certificates ----

// They follow each other at the length of their own version.
const KXAIR* next(const KXAIR* record) {
  // The version must have been checked before: an unknown one has length 0, and the step would
  // stay on the same record.
  return reinterpret_cast<const KXAIR*>(reinterpret_cast<const char*>(record) +
                                        nativeLength<KXAIR>(record->Version));
}

std::int32_t checkLdapServer(const KXAIR& record) {
  if (isEmpty(record.ConnectionName)) return KXRC_AUTH_INFO_CONNECTION_NAME_INVALID;
  if (record.LdapUserNameLength < 0) return KXRC_LDAP_USER_NAME_LENGTH_INVALID;
  // A name needs exactly one place, and no name needs none. Length 8 with only a pointer gives 1
  // and passes; with pointer and offset it gives 2 and is refused, as is length 0 with either of
  // them.
  const int places = (record.LdapUserNamePtr != nullptr) + (record.LdapUserNameOffset != 0);
  const int expected = record.LdapUserNameLength > 0 ? 1 : 0;
  return places == expected ? 0 : KXRC_LDAP_USER_NAME_INVALID;
}

std::int32_t checkOcspResponder(const KXAIR& record) {
  if (record.Version < 2) {
    xtr_parms("OCSP KXAIRs must be Version 2 or later");
    return KXRC_AUTH_INFO_TYPE_INVALID;
  }
  // The view is bounded by the field, so a URL that fills it needs no terminator.
  const std::string_view url(record.OCSPResponderURL, sizeof record.OCSPResponderURL);
  const auto colon = url.find(':');
  if (colon != std::string_view::npos && url.substr(colon).starts_with("://") &&
      !isEmpty(record.OCSPResponderURL))
    return 0;
  xtr_parms("Bad KXAIR OCSPResponderURL: %.256s", shownUrl(record).c_str());
  return KXRC_OCSP_URL_INVALID;
}

std::int32_t checkRecord(const KXAIR& record) {
  if (std::memcmp(record.StrucId, KXAIR_STRUC_ID, sizeof record.StrucId) != 0) {
    std::uint32_t found = 0;
    std::memcpy(&found, record.StrucId, sizeof found);
    xtr_parms("Bad KXAIR StrucId 0x%x @ %p", found, static_cast<const void*>(&record));
    return KXRC_AUTH_INFO_RECORD_INVALID;
  }
  // This has to come before the trace and the type checks, which rely on a known version for the
  // length and the fields of the record.
  if (nativeLength<KXAIR>(record.Version) == 0) {
    xtr_parms("Bad KXAIR Version %d", record.Version);
    return KXRC_AUTH_INFO_RECORD_INVALID;
  }
  traceRecord("Processing User KXAIR:", record);
  switch (record.AuthInfoType) {
    case KXAIT_CRL_LDAP: return checkLdapServer(record);
    case KXAIT_OCSP: return checkOcspResponder(record);
    default: xtr_parms("Bad KXAIR AuthInfoType %d", record.AuthInfoType); return KXRC_AUTH_INFO_TYPE_INVALID;
  }
}

std::string ldapUserName(const KXAIR& record) {
  if (record.LdapUserNameLength <= 0) return {};
  const char* name = record.LdapUserNamePtr;
  // The offset counts from the record itself, so this works on a record in its original place, or
  // on a copy whose name has become a pointer.
  if (name == nullptr) name = reinterpret_cast<const char*>(&record) + record.LdapUserNameOffset;
  return {name, static_cast<std::size_t>(record.LdapUserNameLength)};
}

void copyRecord(const KXAIR& given, TlsOptions* copy) {
  const std::string& name = copy->LdapUserNames.emplace_back(ldapUserName(given));
  KXAIR& record = copy->Records.emplace_back(KXAIR(KXAIR_DEFAULT));
  // Copies only as many bytes as the given version has. Later fields keep their defaults, which is
  // why the copy can then call itself the last version.
  std::memcpy(&record, &given, nativeLength<KXAIR>(given.Version));
  record.Version = KXAIR_LAST_VERSION;
  record.LdapUserNamePtr = name.empty() ? nullptr : name.data();
  record.LdapUserNameOffset = 0;
  if (given.LdapUserNameOffset != 0)
    xtr_parms("Converted LDAP user offset %d to pointer %p", given.LdapUserNameOffset,
              static_cast<const void*>(record.LdapUserNamePtr));
}

bool sameRecord(const KXAIR& left, const KXAIR& right) {
  // The bytes before the name pointer are compared directly. The pointer itself differs between
  // two copies of the same name, so the names are compared as texts.
  return std::memcmp(&left, &right, offsetof(KXAIR, LdapUserNamePtr)) == 0 &&
         std::ranges::equal(left.LdapPassword, right.LdapPassword) &&
         std::ranges::equal(left.OCSPResponderURL, right.OCSPResponderURL) &&
         ldapUserName(left) == ldapUserName(right);
}

// ---- The options ----

std::int32_t checkOptions(const KXSCO& given) {
  if (std::memcmp(given.StrucId, KXSCO_STRUC_ID, sizeof given.StrucId) != 0) {
    xtr_data_detail(componentClient, connectCopyTlsOptions, "UserKXSCO StrucID", given.StrucId,
                    sizeof given.StrucId);
    return KXRC_TLS_OPTIONS_INVALID;
  }
  if (nativeLength<KXSCO>(given.Version) == 0) {
    xtr_parms("UserKXSCO Version %d", given.Version);
    return KXRC_TLS_OPTIONS_INVALID;
  }
  return 0;
}

std::int32_t findRecords(const KXSCO& given, const KXAIR** first) {
  if (given.AuthInfoRecCount < 0) return KXRC_AUTH_INFO_COUNT_INVALID;
  // True when both places are given or neither is; exactly one is needed. The caller gets here
  // only with a count other than zero.
  if ((given.AuthInfoRecPtr != nullptr) == (given.AuthInfoRecOffset != 0))
    return KXRC_AUTH_INFO_RECORDS_ADDRESS_INVALID;
  *first = given.AuthInfoRecPtr;
  if (*first == nullptr)
    *first = reinterpret_cast<const KXAIR*>(reinterpret_cast<const char*>(&given) + given.AuthInfoRecOffset);
  return 0;
}

}  // namespace

TlsOptions::~TlsOptions() {
  explicit_bzero(Options.CryptoHardware, sizeof Options.CryptoHardware);
  for (KXAIR& record : Records) explicit_bzero(record.LdapPassword, sizeof record.LdapPassword);
}

std::int32_t rccvCopySCO(const KXSCO& given, std::unique_ptr<TlsOptions>* copy) {
  FunctionTrace trace(componentClient, connectCopyTlsOptions);
  // The earlier copy is dropped before anything is read, so given must not be part of it. After a
  // refusal the caller has no copy.
  copy->reset();
  if (const std::int32_t reason = checkOptions(given)) return trace.result(reason);
  traceOptions("User KXSCO", given);

  auto options = std::make_unique<TlsOptions>();
  std::memcpy(&options->Options, &given, nativeLength<KXSCO>(given.Version));
  // Both would still lead to the application's records. They stay empty unless records are copied
  // below.
  options->Options.AuthInfoRecPtr = nullptr;
  options->Options.AuthInfoRecOffset = 0;
  if (given.AuthInfoRecCount != 0) {
    const KXAIR* first = nullptr;
    std::int32_t reason = findRecords(given, &first);
    if (reason == 0) reason = rccvCopyAIRs(first, given.AuthInfoRecCount, options.get());
    // The unfinished options are destroyed on this return, and their destructor wipes what was
    // already copied.
    if (reason != 0) return trace.result(reason);
    options->Options.AuthInfoRecPtr = options->Records.data();
  }
  xtr_parms("Output KXSCO @ %p", static_cast<const void*>(&options->Options));
  traceOptions("Output KXSCO", options->Options);
  *copy = std::move(options);
  return 0;
}

std::int32_t rccvCopyAIRs(const KXAIR* first, std::int32_t count, TlsOptions* copy) {
  xtr_parms("Processing %d KXAIR records @ %p", count, static_cast<const void*>(first));
  const KXAIR* record = first;
  // The check comes before the step to the next record, which needs a valid version. A bad third
  // record is refused before the first one is copied.
  for (std::int32_t i = 0; i < count; ++i, record = next(record))
    if (const std::int32_t reason = checkRecord(*record)) return reason;

  // With room for all at once, no password is left behind in an outgrown block.
  copy->Records.reserve(count);
  // The records point into these strings, and a short text can lie inside the string object
  // itself. If the vector grew and moved its strings, such pointers would be left dangling.
  copy->LdapUserNames.reserve(count);
  record = first;
  for (std::int32_t i = 0; i < count; ++i, record = next(record)) copyRecord(*record, copy);
  xtr_parms("Output KXAIR array @ %p", static_cast<const void*>(copy->Records.data()));
  for (const KXAIR& copied : copy->Records) traceRecord("Output KXAIR", copied);
  return 0;
}

bool rcafSameTlsOptions(const KXSCO& own, const KXSCO& environment) {
  const std::size_t laterFields = offsetof(KXSCO, KeyResetCount);
  // Leaves out the record pointer, which differs between two equal sets of options; the records
  // behind it are compared one by one at the end.
  if (std::memcmp(&own, &environment, offsetof(KXSCO, AuthInfoRecPtr)) != 0 ||
      std::memcmp(&own.KeyResetCount, &environment.KeyResetCount,
                  nativeLength<KXSCO>(environment.Version) - laterFields) != 0)
    return false;
  // The count of own serves for both arrays. With a count of 0 nothing is read and the records are
  // equal.
  return std::equal(own.AuthInfoRecPtr, own.AuthInfoRecPtr + own.AuthInfoRecCount, environment.AuthInfoRecPtr,
                    sameRecord);
}

}  // namespace kx
