/*
 * Stores attributes in Settings and reads them back. Most texts and numbers find their field
 * through placeOfText and placeOfNumber, which setters and getters share; those that need parsing
 * or a special null are handled before that. Enumerations are checked against two tables, recorded
 * in choices, and then applied to the fields they govern. The order of calls matters for LDAP,
 * because host, user, password and port go to the server that ldapIndex names at that moment.
 */
#include "platform/toolkit/ssl/settings.h"

#include <algorithm>
#include <cstring>

#include "platform/toolkit/ssl/suites.h"

namespace htv {
namespace {

// With ldapIndex still at 1 a host goes to server 1; once HTV_LDAP_SERVER_INDEX is set to 2, the
// next one goes to server 2, and reading follows the same index.
LdapServer& currentLdapServer(Settings& settings) {
  return settings.revocation.ldapServers[settings.ldapIndex];
}

// ---- Buffers ----

std::string* placeOfText(Settings& settings, std::int32_t attribute) {
  // Passwords and the list of server names have no entry here, so getBuffer answers
  // unknownAttribute for them. HTV_USER_DATA and HTV_SSL_EXTN_SIGALG are here for reading, as
  // setBuffer handles them before it looks.
  switch (attribute) {
    case HTV_USER_DATA: return &settings.userData;
    case HTV_KEYRING_FILE: return &settings.repository;
    case HTV_KEYRING_STASH_FILE: return &settings.stashFile;
    case HTV_LDAP_SERVER: return &currentLdapServer(settings).host;
    case HTV_LDAP_USER: return &currentLdapServer(settings).user;
    case HTV_PKCS11_DRIVER_PATH: return &settings.token.driver;
    case HTV_PKCS11_TOKEN_LABEL: return &settings.token.label;
    case HTV_OCSP_URL: return &settings.revocation.responder;
    case HTV_OCSP_PROXY_SERVER_NAME: return &settings.revocation.proxyHost;
    case HTV_SSL_EXTN_SERVERNAME_REQUEST: return &settings.serverName;
    case HTV_V3_CIPHER_SPECS_EX: return &settings.ssl30Suites;
    case HTV_TLSV10_CIPHER_SPECS_EX: return &settings.tls10Suites;
    case HTV_TLSV12_CIPHER_SPECS_EX: return &settings.tls12Suites;
    case HTV_SSL_EXTN_SIGALG: return &settings.signatureNames;
    default: return nullptr;
  }
}

// The first entry for a name wins.
Status addServerName(Settings* settings, std::string_view entry) {
  // An entry is a name, a zero, a label and a zero. For shop and red the zeros are at 4 and 8, and
  // the label starts at 5. The second zero must lie within the entry, since the label is read up
  // to it as a C string.
  const auto endOfName = entry.find('\0');
  const auto endOfLabel = endOfName == std::string_view::npos ? endOfName : entry.find('\0', endOfName + 1);
  // An empty name is refused, an empty label is not. The caller of setBuffer has to give the
  // length: with 0, strlen stops at the first zero and the label is cut off.
  if (endOfName == 0 || endOfLabel == std::string_view::npos) return unknownAttribute;
  settings->labelsByServerName.emplace(entry.substr(0, endOfName), entry.data() + endOfName + 1);
  return ok;
}

Status setSignatureAlgorithms(Settings* settings, std::string_view names) {
  auto list = signatureList(names);
  // A refused list returns before either field changes, so the names and their translation stay in
  // step.
  if (!list) return unknownAttribute;
  settings->signatureNames = names;
  settings->signatureAlgorithms = std::move(*list);
  return ok;
}

// ---- Numbers ----

std::int32_t* placeOfNumber(Settings& settings, std::int32_t attribute) {
  switch (attribute) {
    case HTV_FD: return &settings.descriptor;
    case HTV_LDAP_SERVER_PORT: return &currentLdapServer(settings).port;
    case HTV_LDAP_SERVER_INDEX: return &settings.ldapIndex;
    case HTV_CRL_CACHE_ENTRY_LIFETIME: return &settings.revocation.listLifetime;
    case HTV_OCSP_PROXY_SERVER_PORT: return &settings.revocation.proxyPort;
    case HTV_LDAP_SERVER_VERSION: return &settings.revocation.ldapVersion;
    case HTV_OCSP_MAX_RESPONSE_SIZE: return &settings.revocation.largestOcspAnswer;
    case HTV_HTTP_CDP_MAX_RESPONSE_SIZE: return &settings.revocation.largestList;
    default: return nullptr;
  }
}

// ---- Enumerations ----

// The values that an attribute has besides true and false.
constexpr struct Choice {
  EnumAttribute attribute;
  EnumValue value;
  // What setChoice returns for this pair. Anything but ok marks a value that is known but cannot
  // be had, such as HTV_CC_MODE_FIPS_ON with noFipsMode.
  Status answer = ok;
} choices[] = {
    {HTV_CLIENT_AUTH_TYPE, HTV_CLIENT_AUTH_FULL},
    {HTV_SESSION_TYPE, HTV_CLIENT_SESSION},
    {HTV_SESSION_TYPE, HTV_SERVER_SESSION_WITH_CL_AUTH},
    {HTV_PROTOCOL_SSLV2, HTV_PROTOCOL_SSLV2_OFF},
    {HTV_PROTOCOL_SSLV3, HTV_PROTOCOL_SSLV3_ON},
    {HTV_PROTOCOL_SSLV3, HTV_PROTOCOL_SSLV3_OFF},
    {HTV_ACCELERATOR_RAINBOW_CS, HTV_ACCELERATOR_RAINBOW_CS_ON, driverNotLoaded},
    {HTV_ACCELERATOR_RAINBOW_CS, HTV_ACCELERATOR_RAINBOW_CS_OFF},
    {HTV_ACCELERATOR_NCIPHER_NF, HTV_ACCELERATOR_NCIPHER_NF_ON, driverNotLoaded},
    {HTV_ACCELERATOR_NCIPHER_NF, HTV_ACCELERATOR_NCIPHER_NF_OFF},
    {HTV_SERVER_AUTH_TYPE, HTV_SERVER_AUTH_FULL},
    {HTV_LDAP_REQUIRED_AT_INIT, HTV_LDAP_REQUIRED_AT_INIT_OFF},
    {HTV_PKCS11_ACCELERATOR_MODE, HTV_PKCS11_SYMMETRIC_CIPHER_ON, driverNotLoaded},
    {HTV_PKCS11_ACCELERATOR_MODE, HTV_PKCS11_SYMMETRIC_CIPHER_OFF},
    {HTV_CC_MODE_CONTROL, HTV_CC_MODE_FIPS_ON, noFipsMode},
    {HTV_CC_MODE_CONTROL, HTV_CC_MODE_STRICT_BASIC_CONST_ON},
    {HTV_CC_MODE_CONTROL, HTV_CC_MODE_ENFORCE_RIP_ON},
    {HTV_VEK_FIPS_MODE_PROCESSING, HTV_VEK_FIPS_MODE_PROCESSING_OFF},
    {HTV_PKIX_CERT_VALIDATION_MODE, HTV_PKIX_CERT_VALIDATION_MODE_ON},
    {HTV_USE_SOC_MUTEX, HTV_USE_SOC_MUTEX_ON},
    {HTV_USE_SESSION_PROTECTION_IO, HTV_USE_SESSION_PROTECTION_IO_ON},
};

// Those about renegotiation have no effect: it is always the secure kind, with the same certificate.
constexpr EnumAttribute switches[] = {HTV_OCSP_ENABLE,
                                      HTV_URI_CDP_DISABLE,
                                      HTV_PROTOCOL_TLSV10,
                                      HTV_PROTOCOL_TLSV11,
                                      HTV_PROTOCOL_TLSV12,
                                      HTV_ALLOW_ABBREVIATED_RENEGOTIATION,
                                      HTV_ALLOW_ANY_RENEGOTIATION,
                                      HTV_ALLOW_ONLY_EXTENDED_RENEGOTIATION,
                                      HTV_RENEGOTIATION_PEER_IDENTITY_CHECK,
                                      HTV_SSL_SUITEB_128BIT_MODE_PROCESSING,
                                      HTV_SSL_SUITEB_192BIT_MODE_PROCESSING,
                                      HTV_CRYPTOTEST_ENABLE,
                                      HTV_ENFORCE_TDEA_RESTRICTION,
                                      HTV_STRICTCHECK_CBCPADBYTES,
                                      HTV_USE_IO_EVENTS,
                                      HTV_ENFORCE_GCM_RESTRICTION,
                                      HTV_HTTP_POLL_ENABLE,
                                      HTV_VEK_NOLOAD_C};

Status checkChoice(std::int32_t attribute, std::int32_t value) {
  if (std::ranges::find(switches, attribute) != std::end(switches))
    return value == HTV_TRUE || value == HTV_FALSE ? ok : unknownAttribute;
  const auto* found = std::ranges::find_if(
      choices, [&](const Choice& choice) { return choice.attribute == attribute && choice.value == value; });
  return found == std::end(choices) ? unknownAttribute : found->answer;
}

void switchSuiteB(ChainRules* rules, SuiteB level, bool on) {
  // Switching a level off clears it only if it is the one in force: with bits192 set, bits128 off
  // changes nothing. Switching bits128 and then bits192 on leaves bits192, and switching that off
  // gives off, not bits128.
  if (on)
    rules->suiteB = level;
  else if (rules->suiteB == level)
    rules->suiteB = SuiteB::off;
}

void applyChoice(Settings* settings, std::int32_t attribute, std::int32_t value) {
  const bool on = value == HTV_TRUE;
  auto& rules = settings->chainRules;
  switch (attribute) {
    case HTV_SESSION_TYPE: settings->inbound = value == HTV_SERVER_SESSION_WITH_CL_AUTH; break;
    case HTV_CC_MODE_CONTROL:
      // Several modes can arrive one after another under the same attribute, so a later
      // HTV_CC_MODE_ENFORCE_RIP_ON must not clear the strict rule. No value takes it back.
      rules.strictBasicConstraints |= value == HTV_CC_MODE_STRICT_BASIC_CONST_ON;
      break;
    case HTV_PKIX_CERT_VALIDATION_MODE: rules.rfc5280 = true; break;
    case HTV_OCSP_ENABLE: settings->revocation.ocspAddresses = on; break;
    case HTV_URI_CDP_DISABLE: settings->revocation.noDistributionPoints = on; break;
    case HTV_PROTOCOL_TLSV10: settings->tls10 = on; break;
    case HTV_PROTOCOL_TLSV12: settings->tls12 = on; break;
    case HTV_SSL_SUITEB_128BIT_MODE_PROCESSING: switchSuiteB(&rules, SuiteB::bits128, on); break;
    case HTV_SSL_SUITEB_192BIT_MODE_PROCESSING: switchSuiteB(&rules, SuiteB::bits192, on); break;
    case HTV_USE_IO_EVENTS: settings->ioEvents = on; break;
    default: break;
  }
}

}  // namespace

Status setBuffer(Settings* settings, std::int32_t attribute, const char* buffer, std::int32_t length) {
  if (length < 0) return unknownAttribute;
  std::string_view bytes;
  // A length of 0 means that the text ends at its zero. A null buffer gives empty bytes whatever
  // the length.
  if (buffer != nullptr)
    bytes = {buffer, length > 0 ? static_cast<std::size_t>(length) : std::strlen(buffer)};
  // For the seven bytes abc, zero, xyz the text is abc, while HTV_USER_DATA keeps all seven.
  const auto text = bytes.substr(0, bytes.find('\0'));

  switch (attribute) {
    case HTV_USER_DATA: settings->userData = bytes; return ok;
    case HTV_SSL_EXTN_SERVERNAME_LIST: return addServerName(settings, bytes);
    case HTV_LDAP_USER_PW: currentLdapServer(*settings).password = text; return ok;
    case HTV_PKCS11_TOKEN_PWD: settings->token.password = text; return ok;
    case HTV_KEYRING_LABEL:
      // A null buffer removes the label, which selects the default certificate; an empty text is a
      // label of its own.
      settings->label = buffer == nullptr ? std::nullopt : std::optional(std::string(text));
      return ok;
    case HTV_SSL_EXTN_SIGALG: return setSignatureAlgorithms(settings, text);
    default: break;
  }
  std::string* place = placeOfText(*settings, attribute);
  if (place == nullptr) return unknownAttribute;
  *place = text;
  return ok;
}

Status getBuffer(Settings& settings, std::int32_t attribute, const std::string** buffer) {
  // Null with ok says that no label is set, unlike null with unknownAttribute below. Otherwise the
  // caller gets a pointer into settings, not a copy, so a later set shows through it.
  if (attribute == HTV_KEYRING_LABEL) {
    *buffer = settings.label ? &*settings.label : nullptr;
    return ok;
  }
  *buffer = placeOfText(settings, attribute);
  return *buffer == nullptr ? unknownAttribute : ok;
}

Status setNumber(Settings* settings, std::int32_t attribute, std::int32_t value) {
  if (attribute == HTV_V3_SIDCACHE_SIZE) return ok;  // sessions are never cached
  std::int32_t* place = placeOfNumber(*settings, attribute);
  // Negative values are refused for each number with a field, so a descriptor cannot be set back
  // to its initial -1 this way.
  if (place == nullptr || value < 0) return unknownAttribute;
  *place = value;
  return ok;
}

Status getNumber(Settings& settings, std::int32_t attribute, std::int32_t* value) {
  const std::int32_t* place = placeOfNumber(settings, attribute);
  if (place == nullptr && attribute != HTV_V3_SIDCACHE_SIZE) return unknownAttribute;
  *value = place == nullptr ? 0 : *place;
  return ok;
}

Status setChoice(Settings* settings, std::int32_t attribute, std::int32_t value) {
  // The check comes first so that a refused value neither replaces the recorded one nor touches a
  // field.
  if (const auto status = checkChoice(attribute, value); status != ok) return status;
  settings->choices[attribute] = value;
  applyChoice(settings, attribute, value);
  return ok;
}

Status getChoice(const Settings& settings, std::int32_t attribute, std::int32_t* value) {
  // The answer comes from choices alone. An attribute without an entry there gives
  // unknownAttribute, even where its field has a default, as tls12 does.
  const auto found = settings.choices.find(attribute);
  if (found == settings.choices.end()) return unknownAttribute;
  *value = found->second;
  return ok;
}

}  // namespace htv
