/*
 * Sets up the TLS environment for a conversation, or only chooses its certificate label when an
 * environment exists. rssSetupSsl runs a fixed list of steps that share one signature, and the
 * first result other than 0 ends it. The steps here look for their value in the session's TLS
 * options, if these are recent enough to have the field, and otherwise in the work area's
 * configuration; the label also has a channel definition before these and a default after them.
 * What they find is checked and handed to the cccSsl functions, and a bad value is reported
 * through rrxError2.
 */
#include "lib/client/session/tls_settings.h"

#include <cstring>
#include <string>

#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/revocation_settings.h"
#include "lib/comms/tls/tls_reports.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// These numbers identify the functions to FunctionTrace, together with componentClient.
enum TlsSettingFunction : int {
  setCertValPolicy = 704,
  setupSsl = 886,
  setKeyRepository = 888,
  setCryptoHardware = 889,
  setFipsRequired = 890,
  setSuiteB = 1021
};
constexpr int componentOfLabels = 7, setCertLabel = 1;

constexpr ResultCode suiteBValueUnknown = resultCode(0x20009280);
constexpr ResultCode suiteBNoneWithOthers = resultCode(0x20009281);
constexpr ResultCode validationPolicyUnknown = resultCode(0x20009287);
constexpr ResultCode fipsValueUnknown = resultCode(0x20009617);
constexpr ResultCode noKeyRepository = resultCode(0x20009627);

// None when the application gave none, or older ones.
const KXSCO* optionsOf(const Work* work, std::int32_t version = 1) {
  // A caller passes the version that brought in the field it wants to read: 3 for SuiteBPolicy, 4
  // for CertificateValPolicy, 5 for CertificateLabel. With version 3 options the Suite B values
  // are read from them, while policy and label are looked for elsewhere.
  const KXSCO* options = work->pSess == nullptr ? nullptr : work->pSess->TlsOptions;
  return options != nullptr && options->Version >= version ? options : nullptr;
}

// The first character decides, so a field that starts with a blank counts as not given whatever
// follows.
bool isGiven(const char* field) {
  return *field != ' ' && *field != '\0';
}

// ---- The label ----

constexpr std::size_t labelLength = sizeof(KXSCO::CertificateLabel);

// Blanks before a NUL belong to it.
std::string labelIn(const char* field) {
  // The field need not end in a NUL. When strnlen finds one, the text before it is taken as it is;
  // a field filled to its end goes through fieldText.
  const auto length = strnlen(field, labelLength);
  return std::string(length < labelLength ? std::string_view(field, length) : fieldText(field, length));
}

// The prefix is kept even if the user identifier can't be had. User "ABC" gives
// "zylcorvanitekxabc"; a result longer than the label field is cut to its length.
std::string defaultLabel() {
  char user[labelLength];
  std::int32_t length = sizeof user;
  if (xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueUserIdentifier, user, &length) != rcOk) length = 0;
  auto label =
      std::string("zylcorvanitekx").append(user, static_cast<std::size_t>(length)).substr(0, labelLength);
  cccLower(label.data(), label.size());
  return label;
}

// The source only names the place of origin in the trace; it points to a string literal and needs
// no freeing.
struct Label {
  const char* source;
  std::string text;
};

// The first place with a label wins. Definition and options must be new enough, 11 and 5, before
// their label field may be read, and a blank or empty field passes the choice on. The
// configuration is tested for a null pointer only, so an empty configured label is still chosen
// and keeps the default from being used.
Label chooseLabel(const Work* work) {
  const ChannelDefinition* definition = work->pSess == nullptr ? nullptr : work->pSess->Definition;
  if (definition != nullptr && definition->Cd.Version >= 11 && isGiven(definition->Cd.CertificateLabel))
    return {"KXCD", labelIn(definition->Cd.CertificateLabel)};
  if (const KXSCO* options = optionsOf(work, 5); options != nullptr && isGiven(options->CertificateLabel))
    return {"KXSCO", labelIn(options->CertificateLabel)};
  if (const char* configured = work->Configuration.CertificateLabel)
    return {"Config", std::string(configured, strnlen(configured, labelLength))};
  return {"Default", defaultLabel()};
}

// This can't fail, since chooseLabel has a default to fall back on. The label goes to the
// conversation and, if there is a session, into its record too.
std::int32_t rssSetCertLabel(Work* work, CONV* conversation) {
  FunctionTrace trace(componentOfLabels, setCertLabel);
  const auto label = chooseLabel(work);
  traceWithEcho(work, consoleTls, "%s CertificateLabel '%.64s'", label.source, label.text.c_str());
  cccSaveCertificateLabel(conversation, label.text.c_str());
  if (work->pSess != nullptr) setField(work->pSess->CertificateLabel, label.text);
  return 0;
}

// ---- Repository and hardware ----

// The field of the options, else the configured text. It may hold a token's password.
class SettingField {
 public:
  SettingField(const Work* work, char (KXSCO::*field)[256], const char* configured) {
    const KXSCO* options = optionsOf(work);
    // A blank field in the options falls back to the configuration, where any text that isn't null
    // counts as set, even an empty one.
    const char* text = options != nullptr && isGiven(options->*field) ? options->*field : configured;
    isSet_ = text != nullptr;
    setField(text_, isSet_ ? std::string_view(text, strnlen(text, sizeof text_)) : "");
  }
  // explicit_bzero is used because a plain memset of an object about to vanish may be optimised
  // away. Copying is ruled out below so that no second object holds the text.
  ~SettingField() { explicit_bzero(text_, sizeof text_); }
  SettingField(const SettingField&) = delete;
  SettingField& operator=(const SettingField&) = delete;

  bool isSet() const { return isSet_; }
  const char* text() const { return text_; }

 private:
  char text_[256];
  bool isSet_;
};

// A repository is required: with none in the options or the configuration the set-up ends here.
// The text lives only as long as this call, as the destructor wipes it on return.
std::int32_t rssSetKeyRepository(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setKeyRepository);
  const SettingField repository(work, &KXSCO::KeyRepository, work->Configuration.SSLKeyRepository);
  if (!repository.isSet()) return trace.result(rrxError2(&work->Error, noKeyRepository));
  return trace.result(cccSslSetKeyRepository(work, conversation, repository.text()));
}

// Hardware is optional, so a missing setting counts as success.
std::int32_t rssSetCryptoHardware(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setCryptoHardware);
  const SettingField hardware(work, &KXSCO::CryptoHardware, work->Configuration.SSLCryptoHardware);
  return trace.result(hardware.isSet() ? cccSslSetCryptoHardware(work, conversation, hardware.text()) : 0);
}

// ---- Requirements ----

std::int32_t refuseValue(Work* work, ResultCode code, std::string_view value) {
  return rrxError2(&work->Error, code, {.text = {value, channelOfSession(work)}});
}

// Options of version 4 or later settle the matter, and the configuration isn't looked at even if
// their value is refused. A configured name must match exactly: "RFC5280" is accepted, "rfc5280"
// is refused. No configured name means "ANY".
std::int32_t readValidationPolicy(Work* work, std::int32_t* policy) {
  if (const KXSCO* options = optionsOf(work, 4)) {
    *policy = options->CertificateValPolicy;
    if (*policy == KXCERT_VAL_ANY || *policy == KXCERT_VAL_RFC5280) {
      traceWithEcho(work, consoleTls, "KXSCO CertificateValPolicy %d", *policy);
      return 0;
    }
    traceWithEcho(work, consoleTls, "Invalid KXSCO CertificateValPolicy %d", *policy);
    return refuseValue(work, validationPolicyUnknown, std::to_string(*policy));
  }
  const char* configured = work->Configuration.CertificateValPolicy;
  const std::string_view name = configured != nullptr ? configured : "ANY";
  *policy = name == "RFC5280" ? KXCERT_VAL_RFC5280 : KXCERT_VAL_ANY;
  return name == "RFC5280" || name == "ANY" ? 0 : refuseValue(work, validationPolicyUnknown, name);
}

// KXCERT_VAL_ANY asks for nothing special, so the TLS layer is called only for another policy.
std::int32_t rssSetCertValPolicy(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setCertValPolicy);
  std::int32_t policy = KXCERT_VAL_ANY;
  if (const auto result = readValidationPolicy(work, &policy); result != 0) return trace.result(result);
  traceWithEcho(work, consoleTls, "Certificate validation policy %d", policy);
  return trace.result(policy == KXCERT_VAL_ANY ? 0 : cccSslSetValidationPolicy(work, conversation, policy));
}

// What begins with "YES" is taken for it, also when more follows and is complained of.
std::int32_t setConfiguredFips(Work* work, CONV* conversation, std::string_view value) {
  // Only three characters are compared, in upper case, and the size check then finds anything
  // behind them. "yes" and "No" are well formed; "NOPE" gives "NOP", which is neither, and is
  // refused. "YESX" is reported, but the requirement is still set and the result of setting it is
  // returned.
  std::string start(value.substr(0, 3));
  cccUpper(start.data(), start.size());
  const bool yes = start == "YES", no = start == "NO" || start == "NO ";
  const bool wellFormed = (yes || no) && value.size() == start.size();
  const auto result = wellFormed ? 0 : rrxError2(&work->Error, fipsValueUnknown, {.text = {value}});
  return yes ? cccSslSetFipsRequired(work, conversation) : result;
}

// Any options at all take precedence here: FipsRequired 0 in them means not required, even where
// the configuration says "YES".
std::int32_t rssSetFipsRequired(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setFipsRequired);
  const KXSCO* options = optionsOf(work);
  if (options == nullptr) {
    const char* configured = work->Configuration.SSLFipsRequired;
    return trace.result(configured == nullptr ? 0 : setConfiguredFips(work, conversation, configured));
  }
  if (options->FipsRequired == 0) return 0;
  if (options->FipsRequired == 1) return trace.result(cccSslSetFipsRequired(work, conversation));
  return trace.result(
      rrxError2(&work->Error, fipsValueUnknown, {.text = {std::to_string(options->FipsRequired)}}));
}

// The levels are bits gathered by OR, so NONE is accepted only if no other bit is set. NONE given
// twice is still NONE; NONE with 128_BIT is refused.
std::int32_t checkSuiteBLevels(Work* work, std::int32_t levels, const char* source, std::string_view value) {
  if ((levels & KXSUITE_B_NONE) == 0 || levels == KXSUITE_B_NONE) return 0;
  traceWithEcho(work, consoleTls, "%s KX_SUITE_B_NONE invalid with other values", source);
  return refuseValue(work, suiteBNoneWithOthers, value);
}

std::int32_t readSuiteBOptions(Work* work, const KXSCO& options, std::int32_t* levels) {
  // The whole list is put into text before any value is checked, so that a refusal can show all of
  // it and not just the values up to the bad one.
  std::string shown;
  for (const auto value : options.SuiteBPolicy)
    shown.append(shown.empty() ? "" : ", ").append(std::to_string(value));
  for (const auto value : options.SuiteBPolicy) {
    *levels |= value;
    // A zero is an unused place in the array and adds no level.
    if (value == 0 || value == KXSUITE_B_NONE || value == KXSUITE_B_128_BIT || value == KXSUITE_B_192_BIT)
      continue;
    traceWithEcho(work, consoleTls, "KXSCO Suite B value %d unknown", value);
    return refuseValue(work, suiteBValueUnknown, shown);
  }
  return checkSuiteBLevels(work, *levels, "KXSCO", shown);
}

// Words separated by commas; blanks may stand before a word and not behind it.
std::int32_t readSuiteBSetting(Work* work, const char* setting, std::int32_t* levels) {
  constexpr struct Word {
    std::string_view text;
    std::int32_t level;
  } words[] = {{"NONE", KXSUITE_B_NONE}, {"128_BIT", KXSUITE_B_128_BIT}, {"192_BIT", KXSUITE_B_192_BIT}};
  // For "128_BIT, 192_BIT" the first word moves rest by 7 to the comma, the loop step goes past
  // it, strspn skips the blank, and the second word ends at the NUL, where the step must add 0 to
  // stay inside the string. A comma at the very end is accepted; an empty place between two commas
  // is refused, as no word matches there.
  for (const char* rest = setting; *(rest += std::strspn(rest, " ")) != '\0'; rest += *rest == ',' ? 1 : 0) {
    const auto* word = std::ranges::find_if(
        words, [&](const Word& known) { return std::string_view(rest).starts_with(known.text); });
    if (word != std::end(words)) {
      *levels |= word->level;
      rest += word->text.size();
      // A known word must be followed by a comma or the end, which is why "128_BIT ,192_BIT" and
      // "NONEX" are refused.
      if (*rest == ',' || *rest == '\0') continue;
      traceWithEcho(work, consoleTls, "Suite B invalid trailing string: '%s'", rest);
    }
    traceWithEcho(work, consoleTls, "Suite B config value unknown: '%s'", rest);
    return refuseValue(work, suiteBValueUnknown, setting);
  }
  return checkSuiteBLevels(work, *levels, "Config", setting);
}

// Without options of version 3 or later and without a configured text, "NONE" is read, which leads
// to levels that need no call to the TLS layer.
std::int32_t rssSetSuiteB(Work* work, CONV* conversation) {
  FunctionTrace trace(componentClient, setSuiteB);
  const KXSCO* options = optionsOf(work, 3);
  const char* configured = work->Configuration.EncryptionPolicySuiteB;
  std::int32_t levels = 0;
  const auto result = options != nullptr
                          ? readSuiteBOptions(work, *options, &levels)
                          : readSuiteBSetting(work, configured != nullptr ? configured : "NONE", &levels);
  if (result != 0) return trace.result(result);
  traceWithEcho(work, consoleTls, "Suite B security levels 0x%x", static_cast<unsigned>(levels));
  return trace.result(levels == KXSUITE_B_NONE ? 0 : cccSslSetSuiteB(work, conversation, levels));
}

// ---- The set-up ----

// Lets the threads at the gate go on, however the set-up ends.
struct SetUpTurn {
  // The outcome starts as failed, so each early return reports a failure; only rssSetupSsl, after
  // its last step, changes it. The destructor makes the closing call in both cases.
  Work* work;
  CONV* conversation;
  std::int32_t outcome = tlsSetUpFailed;

  ~SetUpTurn() { cccSslEnableWeakCipherSpecs(work, conversation, outcome, nullptr); }
};

}  // namespace

std::int32_t rssSetupSsl(Work* work, CONV* conversation, std::int32_t environmentExists) {
  FunctionTrace trace(componentClient, setupSsl);
  // No turn is made on this path, so the closing call at the gate is left out: a caller who finds
  // an environment has none to end.
  if (environmentExists != 0) return rssSetCertLabel(work, conversation);
  SetUpTurn turn{work, conversation};
  // The order matters at both ends: toolkit and environment are opened before the settings are
  // made, and cccSslInitEnvironment comes after the last of them. A new setting belongs in
  // between.
  for (const auto step :
       {cccSslLoadToolkit, cccSslOpenEnvironment, rssSetKeyRepository, rssSetCertLabel, rssSetRevocation,
        rssSetCertValPolicy, rssSetCryptoHardware, rssSetFipsRequired, rssSetSuiteB, cccSslInitEnvironment})
    if (const auto result = step(work, conversation); result != 0) return trace.result(result);
  turn.outcome = tlsSetUpDone;
  return 0;
}

}  // namespace kx
