// What a connect puts into the environment between its open and its initialisation.
#include <kxclient/kxi.h>

#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/tls_operations.h"
#include "lib/comms/tls/tls_reports.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

using namespace htv;

// Turns the channel's TLS options into attributes of the environment: key repository, revocation
// checking, validation policy and cryptographic hardware. Most public functions hand a lambda to
// inEnvironment, which holds the mutex and refuses the work if there is no environment; the lambda
// sets its attributes one by one and returns the first result that is not 0. The functions share
// bAIARevocationOnly, which is cleared once LDAP servers, distribution points or an OCSP URL are
// configured. Size limits and the proxy can also come from environment variables.
constexpr std::size_t settingLength = 256, ldapUserLength = 1024, ldapPasswordLength = 32;

// Holds the mutex until change has returned, so a group of attributes goes in without another
// holder of the mutex coming between them. When the work is refused, change is not run at all.
std::int32_t inEnvironment(Work* work, CONV* conversation, auto change) {
  const MutexHold hold(environmentMutex());
  return isRefusedForWantOfEnvironment(work) ? noTlsEnvironment
                                             : change(environmentAttributes(work, conversation));
}

// The toolkit would read an empty text that has a length of 0 up to a NUL.
std::int32_t setPart(const Attributes& environment, BufferAttribute attribute, std::string_view text,
                     const char* call) {
  // An empty view may still point at other text. From HTV_PKCS11=d;t;; the password is cut as an
  // empty view that starts at the last semicolon, and the toolkit would read that semicolon as
  // part of it.
  return environment.setBuffer(attribute, text.empty() ? "" : text.data(), text.size(), call);
}

// ---- Sizes of what is fetched ----

// The least size is the toolkit's own, and is not passed on.
struct SizeLimit {
  // Without the variable the limit is the most allowed. For OCSP, with bounds 20480 and 204800, a
  // setting of 50000 stays as it is, 100 rises to 20480 and 999999 falls to 204800. A text that is
  // not a number reads as 0 and so also gives the least.
  SizeLimit(const char* variable, std::int32_t least, std::int32_t most) : bytes(most) {
    if (const char* text = xcsGetEnv(variable))
      bytes = static_cast<std::int32_t>(std::clamp<long>(std::strtol(text, nullptr, 10), least, most));
    // Also true when the variable asks for exactly the least, or for less.
    isToolkitsOwn = bytes == least;
  }
  std::int32_t bytes;
  // Callers skip the attribute when this is set, and then only trace the size.
  bool isToolkitsOwn;
};

// Reads the variable once per process. It is a function so that cciSslSetOcspChecking can use the
// same limit inside its lambda and in the trace after it.
const SizeLimit& ocspLimit() {
  static const SizeLimit limit("ZVT_SSL_MAX_OCSP_RESPONSE_SIZE", 20480, 204800);
  return limit;
}

std::int32_t cciSslSetHttpCdpMaxResponseSize(const Attributes& environment) {
  FunctionTrace trace(componentCommunications, tlsSetHttpCdpMaxResponseSize);
  // From 200 KiB to 20 MiB, read once per process.
  static const SizeLimit limit("ZVT_SSL_MAX_HTTP_CDP_RESPONSE_SIZE", 204800, 20971520);
  // The trace below shows the size even when it is not passed on, but not when setting it failed.
  if (!limit.isToolkitsOwn)
    if (const auto result =
            environment.setNumber(HTV_HTTP_CDP_MAX_RESPONSE_SIZE, limit.bytes,
                                  "htv_attribute_set_numeric_value - HTV_HTTP_CDP_MAX_RESPONSE_SIZE");
        result != 0)
      return trace.result(result);
  traceWithEcho(environment.work, consoleTls, "HTV_HTTP_CDP_MAX_RESPONSE_SIZE: '%d'", limit.bytes);
  return 0;
}

// ---- LDAP ----

// A password counts only with a user.
std::int32_t setLdapLogin(const Attributes& environment, const char* user, const char* password) {
  // Only the first character is looked at, so a field filled with blanks and one that starts with
  // a NUL both count as empty.
  const auto isEmpty = [](const char* field) { return *field == ' ' || *field == '\0'; };
  if (isEmpty(user)) return 0;
  const auto result = setPart(environment, HTV_LDAP_USER, fieldText(user, ldapUserLength),
                              "htv_attribute_set_buffer - HTV_LDAP_USER");
  // A user without a password is complete, and the result is then 0.
  if (result != 0 || isEmpty(password)) return result;
  return setPart(environment, HTV_LDAP_USER_PW, fieldText(password, ldapPasswordLength),
                 "htv_attribute_set_buffer - HTV_LDAP_USER_PW");
}

// ---- The proxy ----

std::optional<std::string> proxySetting(const Work* work) {
  char variable[260];
  // The variable takes precedence; the configured name is looked at only when the variable gives
  // nothing.
  if (cccGetEnv("KXSSLPROXY", variable, sizeof variable) != nullptr) {
    // Only the trace gets the text through withoutUser; the caller receives it whole.
    traceWithEcho(work, consoleTls, "KXSSLPROXY (Env Variable) value is (%s)", withoutUser(variable).c_str());
    return variable;
  }
  const char* configured = work->Configuration.SSLHTTPProxyName;
  // No value at all tells setProxy to leave the proxy attributes alone.
  if (configured == nullptr) return {};
  traceWithEcho(work, consoleTls, "SSLHTTPProxyNAME (INI parameter) value is (%s)",
                withoutUser(configured).c_str());
  return configured;
}

// Never fails: a port that is missing, not closed by a parenthesis or out of range is traced and
// replaced by 80. So proxy(8080) gives 8080, while proxy, proxy(8080 and proxy(70000) each give
// 80.
std::int32_t proxyPort(const Work* work, const std::string& proxy) {
  constexpr std::int32_t usualPort = 80, lastPort = 65535;
  const auto opening = proxy.find('(');
  if (opening == std::string::npos) {
    traceWithEcho(work, consoleTls,
                  "SSL PROXY does not contain port details. Choosing the default port - 80");
    return usualPort;
  }
  if (proxy.find(')', opening) == std::string::npos) {
    traceWithEcho(work, consoleTls, "Invalid port format.. Choosing default port - 80");
    return usualPort;
  }
  // strtol stops at the closing parenthesis by itself, so the digits need not be cut out first.
  const long port = std::strtol(proxy.c_str() + opening + 1, nullptr, 10);
  if (port >= 0 && port <= lastPort) return static_cast<std::int32_t>(port);
  traceWithEcho(work, consoleTls, "OCSP Port number specified is not valid. Using default port - 80");
  return usualPort;
}

// "host" or "host(port)".
std::int32_t setProxy(const Attributes& environment) {
  constexpr std::size_t longestHost = 255;
  const auto proxy = proxySetting(environment.work);
  if (!proxy) return 0;
  // Without a parenthesis find gives npos, the largest value, so the minimum is 255 and the whole
  // name up to that length is taken. From proxy(8080) the result is proxy.
  const auto host = proxy->substr(0, std::min(proxy->find('('), longestHost));
  // Read from the full text, since the host has already lost its parentheses.
  const auto port = proxyPort(environment.work, *proxy);
  traceWithEcho(environment.work, consoleTls, "OCSP Hostname = (%s), OCSP port = (%d)",
                withoutUser(host).c_str(), port);
  const auto result = environment.setText(HTV_OCSP_PROXY_SERVER_NAME, host.c_str(),
                                          "htv_attribute_set_buffer - HTV_OCSP_PROXY_SERVER_NAME");
  if (result != 0) return result;
  return environment.setNumber(HTV_OCSP_PROXY_SERVER_PORT, port,
                               "htv_attribute_set_numeric_value - HTV_OCSP_PROXY_SERVER_PORT");
}

// ---- Cryptographic hardware ----

struct TokenSetting {
  // These are views into the channel's setting, which must outlive the token.
  std::string_view driver, label, password;
  // Stays off unless takeMode finds the word that turns it on.
  EnumValue mode = HTV_PKCS11_SYMMETRIC_CIPHER_OFF;
};

// Empty also when no semicolon follows.
std::string_view takeField(std::string_view* text) {
  // Cuts off the text up to the first semicolon and moves the caller's view past it: drv;tok;pw;
  // gives drv and leaves tok;pw; behind. Without a semicolon the caller's view does not move.
  const auto end = text->find(';');
  if (end == std::string_view::npos) return {};
  const auto field = text->substr(0, end);
  text->remove_prefix(end + 1);
  return field;
}

// A password may hold semicolons, so what follows the last of them is the mode only if it reads like one.
void takeMode(const Work* work, TokenSetting* token) {
  // With pw;SYMMETRIC_CIPHER_ON the mode is on and the password becomes pw. With a;b the last word
  // is no mode, so the password remains a;b.
  const auto last = token->password.rfind(';');
  if (last == std::string_view::npos) return;
  const auto word = token->password.substr(last + 1);
  const bool on = word == "SYMMETRIC_CIPHER_ON";
  if (!on && word != "SYMMETRIC_CIPHER_OFF")
    return traceWithEcho(work, consoleTls,
                         "SSLCRYP_SYMMETRIC_CIPHER is not supplied/valid, treat as part of password");
  traceWithEcho(work, consoleTls, on ? "SSLCRYP_SYMMETRIC_CIPHER_ON" : "SSLCRYP_SYMMETRIC_CIPHER_OFF");
  if (on) token->mode = HTV_PKCS11_SYMMETRIC_CIPHER_ON;
  // Both words are cut off, the one for off as well, though it leaves the mode at its default.
  token->password = token->password.substr(0, last);
}

// "HTV_PKCS11=driver;token;password;", and perhaps the mode with another semicolon.
std::optional<TokenSetting> readTokenSetting(const Work* work, std::string_view text) {
  constexpr std::string_view prefix = "HTV_PKCS11=";
  // No result sends the caller on to try the accelerator keywords.
  if (!text.starts_with(prefix)) return {};
  text.remove_prefix(prefix.size());
  TokenSetting token;
  token.driver = takeField(&text);
  token.label = takeField(&text);
  // Searched from the end, because the password may hold semicolons: of a;b; the password is a;b.
  // Whatever follows the last semicolon is dropped.
  const auto end = text.rfind(';');
  // Driver, label and the closing semicolon are required, but the password may be empty.
  if (token.driver.empty() || token.label.empty() || end == std::string_view::npos) return {};
  token.password = text.substr(0, end);
  takeMode(work, &token);
  token.password = fieldText(token.password.data(), token.password.size());
  return token;
}

// Stops at the first failure, so the accelerator mode is set only once driver, label and password
// are in place.
std::int32_t setToken(const Attributes& environment, const TokenSetting& token) {
  auto result = setPart(environment, HTV_PKCS11_DRIVER_PATH, token.driver,
                        "htv_attribute_set_buffer - HTV_PKCS11_DRIVER_PATH");
  if (result == 0)
    result = setPart(environment, HTV_PKCS11_TOKEN_LABEL, token.label,
                     "htv_attribute_set_buffer - HTV_PKCS11_TOKEN_LABEL");
  if (result == 0)
    result = setPart(environment, HTV_PKCS11_TOKEN_PWD, token.password,
                     "htv_attribute_set_buffer - HTV_PKCS11_TOKEN_PWD");
  if (result != 0) return result;
  // Set in both cases, so that off is stated too and does not depend on the toolkit's default.
  return environment.setEnum(HTV_PKCS11_ACCELERATOR_MODE, token.mode,
                             "htv_attribute_set_enum - HTV_PKCS11_ACCELERATOR_MODE");
}

// Each keyword stands for one attribute and one value; the keyword must match exactly, case
// included.
constexpr struct Accelerator {
  std::string_view keyword;
  EnumAttribute attribute;
  EnumValue value;
} accelerators[] = {
    {"HTV_ACCELERATOR_NCIPHER_NF_OFF", HTV_ACCELERATOR_NCIPHER_NF, HTV_ACCELERATOR_NCIPHER_NF_OFF},
    {"HTV_ACCELERATOR_NCIPHER_NF_ON", HTV_ACCELERATOR_NCIPHER_NF, HTV_ACCELERATOR_NCIPHER_NF_ON},
    {"HTV_ACCELERATOR_RAINBOW_CS_OFF", HTV_ACCELERATOR_RAINBOW_CS, HTV_ACCELERATOR_RAINBOW_CS_OFF},
    {"HTV_ACCELERATOR_RAINBOW_CS_ON", HTV_ACCELERATOR_RAINBOW_CS, HTV_ACCELERATOR_RAINBOW_CS_ON},
};

// However the setting is misspelt, a password would stand behind its second semicolon.
std::string_view withoutTokenPassword(std::string_view setting) {
  // From HTV_PKCS11=d;t;pw; this leaves HTV_PKCS11=d;t for the message.
  const auto first = setting.find(';');
  return first == std::string_view::npos ? setting : setting.substr(0, setting.find(';', first + 1));
}

}  // namespace

std::int32_t cciSslSetKeyRepository(Work* work, CONV* conversation, const char* repository) {
  FunctionTrace trace(componentCommunications, tlsSetKeyRepository);
  // The repository is named without an extension: for a stem of key the two files are key.kdb and
  // key.sth.
  const std::string stem(fieldText(repository, settingLength));
  return trace.result(inEnvironment(work, conversation, [&](const Attributes& environment) {
    const auto result = environment.setText(HTV_KEYRING_FILE, (stem + ".kdb").c_str(),
                                            "htv_attribute_set_buffer - keyring file");
    if (result != 0) return result;
    return environment.setText(HTV_KEYRING_STASH_FILE, (stem + ".sth").c_str(),
                               "htv_attribute_set_buffer - keyring stash file");
  }));
}

std::int32_t cciSslSetCrlDistributionPoints(Work* work, CONV* conversation, bool check) {
  FunctionTrace trace(componentCommunications, tlsSetCrlDistributionPoints);
  traceWithEcho(work, consoleTls, "Check CrlDistributionPoint Extensions: %s", trueOrFalse(check));
  return trace.result(inEnvironment(work, conversation, [&](const Attributes& environment) {
    // Without the check no attribute is changed, but a missing environment has already been
    // reported by then.
    if (!check) return 0;
    auto result = cciSslSetHttpCdpMaxResponseSize(environment);
    if (result == 0)
      result = environment.setText(HTV_LDAP_SERVER, distributionPointsOnly,
                                   "htv_attribute_set_buffer - HTV_LDAP_SERVER URI");
    // Cleared only when both settings succeeded.
    if (result == 0) cciSslEnvState.bAIARevocationOnly = false;
    return result;
  }));
}

std::int32_t cciSslSetLdapServers(Work* work, CONV* conversation, std::int32_t record, const char* host,
                                  std::int32_t port, const char* user, const char* password) {
  FunctionTrace trace(componentCommunications, tlsSetLdapServers);
  return trace.result(inEnvironment(work, conversation, [&](const Attributes& environment) {
    // The size limit belongs to the environment and not to a server, so only the first record sets
    // it.
    auto result = record == 1 ? cciSslSetHttpCdpMaxResponseSize(environment) : 0;
    if (result != 0) return result;
    // Cleared before the server's attributes are set, so it stays cleared if one of them fails.
    cciSslEnvState.bAIARevocationOnly = false;
    // The index must come first, because the calls for host, port and login do not say which
    // server they mean.
    result = environment.setNumber(HTV_LDAP_SERVER_INDEX, record,
                                   "htv_attribute_set_numeric_value - HTV_LDAP_SERVER_INDEX");
    if (result == 0)
      result = environment.setText(HTV_LDAP_SERVER, host, "htv_attribute_set_buffer - HTV_LDAP_SERVER");
    if (result == 0)
      result = environment.setNumber(HTV_LDAP_SERVER_PORT, port,
                                     "htv_attribute_set_numeric_value - HTV_LDAP_SERVER_PORT");
    return result != 0 ? result : setLdapLogin(environment, user, password);
  }));
}

std::int32_t cciSslSetValidationPolicy(Work* work, CONV* conversation, std::int32_t policy) {
  FunctionTrace trace(componentCommunications, tlsSetValidationPolicy);
  return trace.result(inEnvironment(work, conversation, [&](const Attributes& environment) {
    // Only RFC5280 changes an attribute. ANY and unknown values are traced, leave the toolkit's
    // mode as it is and give 0.
    if (policy == KXCERT_VAL_RFC5280) {
      traceWithEcho(work, consoleTls, "Certificate Validation Policy: RFC5280");
      return environment.setEnum(HTV_PKIX_CERT_VALIDATION_MODE, HTV_PKIX_CERT_VALIDATION_MODE_ON,
                                 "htv_attribute_set_enum - HTV_PKIX_CERT_VALIDATION_MODE");
    }
    if (policy == KXCERT_VAL_ANY)
      traceWithEcho(work, consoleTls, "Certificate Validation Policy: ANY");
    else
      traceWithEcho(work, consoleTls, "Certificate Validation Policy: UNKNOWN (0x%x)",
                    static_cast<unsigned>(policy));
    return 0;
  }));
}

std::int32_t cciSslSetCryptoHardware(Work* work, CONV* conversation, const char* setting) {
  FunctionTrace trace(componentCommunications, tlsSetCryptoHardware);
  const auto text = fieldText(setting, settingLength);
  // The token form is tried first, and a setting that does not read as one falls through to the
  // keywords.
  if (const auto token = readTokenSetting(work, text))
    return trace.result(inEnvironment(
        work, conversation, [&](const Attributes& environment) { return setToken(environment, *token); }));

  // The length of the two longest keywords, those ending in OFF, so characters beyond it do not
  // count.
  constexpr std::size_t keywordLength = 30;
  const auto* found =
      std::ranges::find(accelerators, fieldText(setting, keywordLength), &Accelerator::keyword);
  if (found != std::end(accelerators))
    return trace.result(
        environmentAttributes(work, conversation)
            .setEnum(found->attribute, found->value, "htv_attribute_set_enum - Crypto Accelerators"));
  // Neither form fitted. The message shows the setting only up to its second semicolon.
  return trace.result(cciReportError2(&conversation->Memory, cryptoHardwareNotValid,
                                      {.text = {channelOfSession(work), withoutTokenPassword(text)}}));
}

std::int32_t cciSslSetOcspChecking(Work* work, CONV* conversation, bool check) {
  FunctionTrace trace(componentCommunications, tlsSetOcspChecking);
  traceWithEcho(work, consoleTls, "Check AuthorityInfoAccess Extensions: %s", trueOrFalse(check));
  // The attribute is set for both answers, and the proxy and size limit follow whether checking is
  // on or off.
  const auto outcome = inEnvironment(work, conversation, [&](const Attributes& environment) {
    auto result = environment.setEnum(HTV_OCSP_ENABLE, check ? HTV_TRUE : HTV_FALSE,
                                      "htv_attribute_set_enum - HTV_OCSP_ENABLE");
    if (result == 0) result = setProxy(environment);
    if (result != 0 || ocspLimit().isToolkitsOwn) return result;
    return environment.setNumber(HTV_OCSP_MAX_RESPONSE_SIZE, ocspLimit().bytes,
                                 "htv_attribute_set_numeric_value - HTV_OCSP_MAX_RESPONSE_SIZE");
  });
  // Traced outside the lambda, so the limit is shown even if the settings were refused or failed.
  traceWithEcho(work, consoleTls, "HTV_OCSP_MAX_RESPONSE_SIZE: '%d'", ocspLimit().bytes);
  return trace.result(outcome);
}

std::int32_t cciSslSetOcspUrl(Work* work, CONV* conversation, std::int32_t, const char* url) {
  FunctionTrace trace(componentCommunications, tlsSetOcspUrl);
  return trace.result(inEnvironment(work, conversation, [&](const Attributes& environment) {
    // Cleared before the URL is set, and so whatever the toolkit answers.
    cciSslEnvState.bAIARevocationOnly = false;
    return environment.setText(HTV_OCSP_URL, url, "htv_attribute_set_enum - HTV_OCSP_URL");
  }));
}

}  // namespace kx
