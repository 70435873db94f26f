/*
 * Holds the tables that tie each key of a stanza to the function that stores its value, and the
 * handlers that the browse calls with a stanza. A handler hands its table to cprStoreSettings();
 * the function of a key writes to the configuration block and answers whether the line was stored,
 * was refused or makes the stanza fail. Reconnect delays and the exit directory are kept for the
 * whole process instead of in the block. Defaults and limits are left to applyDefaults(), which
 * runs after the stanzas.
 */
#include "lib/client/config/client_stanzas.h"

#include <kxclient/kxi.h>

#include <atomic>
#include <string>

#include "lib/client/config/configuration.h"
#include "lib/client/config/stanza_settings.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

using Config = ConfigurationBlock;

// Threads can fetch the pointer while another one reads the file, hence the atomic. It stays null
// until a ReconDelay line is read.
constinit std::atomic<const char*> reconnectDelays{nullptr};

// ---- CHANNELS ----

constexpr SettingKeyword<std::uint16_t> adoptNewMcaKeywords[] = {
    {"NO", 0}, {"SVR", 2}, {"SDR", 1}, {"RCVR", 4}, {"CLUSRCVR", 8}, {"FASTPATH", 0x10}, {"ALL", 0xF}};
// The values of the words in a list are combined bit by bit. ALL sets all 16 bits, which is more
// than QM, ADDRESS and NAME together, as these make 13.
constexpr SettingKeyword<std::uint16_t> adoptNewMcaCheckKeywords[] = {
    {"QM", 1}, {"ADDRESS", 4}, {"NAME", 8}, {"ALL", 0xFFFF}};

// For the administrator, whatever becomes of the read.
void logBadLine(const SettingLine& line) {
  // A separate error record leaves the one in the context untouched: the line is logged, but the
  // read does not fail because of it and the block can still be cached.
  RERR error;
  reportBadLine(&error, line);
  rrxReportError(&error);
}

// The values of a list of words, separated by blanks and commas. A word that is not known ends the list, and
// for a queue manager the stanza. A client has no use for the list, but for the lines behind it.
template <std::size_t count>
Setting cprParseKeywordList(const SettingLine& line, const SettingKeyword<std::uint16_t> (&keywords)[count],
                            std::uint16_t* mask) {
  // "SVR, RCVR" gives 2 | 4 = 6. NO has the value 0 and adds nothing, so "NO,SVR" is the same as
  // "SVR", and an empty list leaves the mask at 0.
  constexpr std::string_view separators = " ,";
  *mask = 0;
  for (std::string_view rest = line.value;;) {
    // With nothing but separators left the search gives npos; min() turns that into the whole
    // length, so that the rest becomes empty and the loop ends.
    rest.remove_prefix(std::min(rest.find_first_not_of(separators), rest.size()));
    if (rest.empty()) return Setting::stored;
    const auto word = rest.substr(0, rest.find_first_of(separators));
    std::uint16_t value;
    if (!storeKeyword(word, keywords, &value)) {
      // The words before the unknown one stay in the mask: a client's "SVR,X,RCVR" gives 2. The
      // context's error record is filled only for a queue manager.
      if (isClient(line.context)) {
        logBadLine(line);
        return Setting::stored;
      }
      reportBadLine(line.context.error, line);
      return Setting::failed;
    }
    *mask |= value;
    rest.remove_prefix(word.size());
  }
}

Setting storeMaxActiveChannels(const SettingLine& line) {
  // applyDefaults() fills an unset MaxActiveChannels, so afterwards this mark is what still tells
  // that the file named it. It is set before the number is looked at.
  line.context.configuration->MaxActiveChannelsGiven = 1;
  return number<&Config::MaxActiveChannels>(line);
}

Setting storePipeLineLength(const SettingLine& line) {
  // Sets or clears the bit, so a later line undoes an earlier one. A length of 1 means no
  // pipelining, 2 and up allow it, as for KXPIPELINELENGTH.
  setBit<&Config::Flags, configNoPipelining>(line, leadingNumber(line.value) < 2);
  return Setting::stored;
}

Setting storePipeLineDelay(const SettingLine& line) {
  // A number must begin with 1 to 9, so "0" and "-5" are refused like unknown words. "20" stores
  // 20 and switches the automatic delay off; "AUTO" switches it on and leaves the number as it
  // was, 50 from setStartValues() if no line changed it.
  const bool isNumber = !line.value.empty() && line.value.front() >= '1' && line.value.front() <= '9';
  if (!isNumber && !xcsCompareKeyStrings(line.value, "AUTO")) return Setting::refused;
  if (isNumber) line.context.configuration->PipeLineDelay = leadingNumber(line.value);
  setBit<&Config::Flags, configAutomaticPipelineDelay>(line, !isNumber);
  return Setting::stored;
}

Setting storeBindType(const SettingLine& line) {
  constexpr SettingKeyword<std::int32_t> keywords[] = {
      {"STANDARD", bindStandard}, {"SHARED", bindStandard}, {"FASTPATH", bindFastPath}};
  return storeKeyword(line.value, keywords, &line.context.configuration->KXIBindType) ? Setting::stored
                                                                                      : Setting::refused;
}

Setting storePasswordProtection(const SettingLine& line) {
  using enum PasswordProtectionSetting;
  constexpr SettingKeyword<PasswordProtectionSetting> keywords[] = {
      {"ALWAYS", always}, {"COMPATIBLE", compatible}, {"OPTIONAL", optional}};
  return storeKeyword(line.value, keywords, &line.context.configuration->PasswordProtection)
             ? Setting::stored
             : Setting::refused;
}

Setting storePut1DefaultAlwaysSync(const SettingLine& line) {
  // This key and Put1AsyncPut write the same field, so the later line wins. Yes means synchronous
  // here and asynchronous there, and No here stores the same mode as Syncpoint there.
  constexpr SettingKeyword<PutOneMode> keywords[] = {{"No", PutOneMode::asynchronousInUnitOfWork},
                                                     {"Yes", PutOneMode::synchronous}};
  return storeKeyword(line.value, keywords, &line.context.configuration->PutOne) ? Setting::stored
                                                                                 : Setting::refused;
}

Setting storePut1AsyncPut(const SettingLine& line) {
  constexpr SettingKeyword<PutOneMode> keywords[] = {{"Yes", PutOneMode::asynchronous},
                                                     {"No", PutOneMode::synchronous},
                                                     {"Syncpoint", PutOneMode::asynchronousInUnitOfWork}};
  return storeKeyword(line.value, keywords, &line.context.configuration->PutOne) ? Setting::stored
                                                                                 : Setting::refused;
}

Setting storeDefRecon(const SettingLine& line) {
  constexpr SettingKeyword<std::int32_t> keywords[] = {{"NO", 0},
                                                       {"YES", KXCNO_RECONNECT},
                                                       {"QMGR", KXCNO_RECONNECT_Q_MGR},
                                                       {"DISABLED", KXCNO_RECONNECT_DISABLED}};
  return storeKeyword(line.value, keywords, &line.context.configuration->DefRecon) ? Setting::stored
                                                                                   : Setting::refused;
}

Setting storeCacheCCDT(const SettingLine& line) {
  // The two fields are written together, so that each word undoes the other one from an earlier
  // line. Any other word is accepted without effect.
  const bool always = xcsCompareKeyStrings(line.value, "ALWAYS");
  if (always || xcsCompareKeyStrings(line.value, "NEVER")) {
    line.context.configuration->CacheCCDTAlways = always ? 1 : 0;
    line.context.configuration->CacheCCDTNever = always ? 0 : 1;
  }
  return Setting::stored;
}

Setting storeChlauthEarlyAdopt(const SettingLine& line) {
  // This can only switch on: "no" is accepted but does not undo an earlier line.
  if (startsWith(line.value, 'y') || startsWith(line.value, 'e')) {
    line.context.configuration->ChlauthEarlyAdopt = 1;
  }
  return Setting::stored;
}

Setting storeConvert(const SettingLine& line) {
  if (startsWith(line.value, 'n')) line.context.configuration->Convert = 0;
  return Setting::stored;
}

Setting storeReconDelay(const SettingLine& line) {
  // The text that an earlier line stored is not freed here, as another thread may still be using
  // it.
  reconnectDelays = keepText(line.value);
  return Setting::stored;
}

// A key that is known and not supported: the administrator hears of it whoever reads the file.
Setting refuseClientIdle(const SettingLine& line) {
  logBadLine(line);
  return Setting::stored;
}

// A new key also needs its default in client_configuration.cpp and its line in docs/settings.md.
constexpr SettingKey channelsKeys[] = {
    {"MaxChannels", number<&Config::MaxChannels>},
    {"MaxActiveChannels", storeMaxActiveChannels},
    {"MaxTries", number<&Config::MaxTries>},
    {"MaxTriesIntvl", number<&Config::MaxTriesIntvl>},
    {"ChinitDiscint", number<&Config::ChinitDiscint>},
    {"MaxInitiators", number<&Config::MaxInitiators>},
    {"AdoptNewMCATimeout", number<&Config::AdoptNewMCATimeout>},
    {"ACMaxThreads", number<&Config::ACMaxThreads>},
    {"ACConnsPerThread", number<&Config::ACConnsPerThread>},
    {"ACMsgsPerCallback", number<&Config::ACMsgsPerCallback>},
    {"ACThreadSleepTimeout", number<&Config::ACThreadSleepTimeout>},
    {"ACThreadIdleTimeout", number<&Config::ACThreadIdleTimeout>},
    {"QueueCacheSize", number<&Config::QueueCacheSize>},
    {"Priority", number<&Config::Priority>},
    {"NpmBatchInt", number<&Config::NpmBatchInt>},
    {"PPOptThreads", number<&Config::PPOptThreads>},
    {"PPMaxThreads", number<&Config::PPMaxThreads>},
    {"PPOptProcesses", number<&Config::PPOptProcesses>},
    {"PPMinProcesses", number<&Config::PPMinProcesses>},
    {"PPMaxProcesses", number<&Config::PPMaxProcesses>},
    {"BlockedAddressDelay", number<&Config::BlockedAddressDelay>},
    {"DNSLookupWarnInterval", number<&Config::DNSLookupWarnInterval>},
    {"CCDTUrlWarnInterval", number<&Config::CCDTUrlWarnInterval>},
    {"CCSID", number<&Config::CCSID>, clientOnly},
    {"QueueManagerBypassInterval", number<&Config::QueueManagerBypassInterval>, clientOnly},
    {"KXReconnectTimeout", number<&Config::KXReconnectTimeout>, clientOnly},

    {"RetryAll", bitOn<&Config::Flags, configRetryAllOff, 'n'>},
    {"ImmediateRetry", bitUnlessNo<&Config::Flags, configImmediateRetry>},
    {"StopEvent", bitOn<&Config::Flags, configStopEvent, 'a'>},
    {"Convert", storeConvert},
    {"ClientConvert", bitOn<&Config::Flags, configClientConversion, 'y'>},
    {"ChlauthIssueWarn", bitOn<&Config::Flags, configChannelAuthWarnings, 'y'>},
    {"ChlauthEarlyAdopt", storeChlauthEarlyAdopt},
    {"ChadEarlyCreate", switchOn<&Config::ChadEarlyCreate>},
    {"ChadEarlyStartEvent", switchOn<&Config::ChadEarlyStartEvent>},
    {"InputValidate", bitOff<&Config::Flags, configInputValidation, 'n'>},
    {"PipeLineAnyway", bitOn<&Config::Flags, configPipelineAnyway, 'y'>},
    {"PipeLineLength", storePipeLineLength},
    {"PipeLineDelay", storePipeLineDelay},

    {"KXIBindType", storeBindType},
    {"PasswordProtection", storePasswordProtection},
    {"CacheCCDT", storeCacheCCDT},
    {"Put1DefaultAlwaysSync", storePut1DefaultAlwaysSync, clientOnly},
    {"Put1AsyncPut", storePut1AsyncPut, clientOnly},
    {"DefRecon", storeDefRecon, clientOnly},
    {"AdoptNewMCA",
     [](auto& line) {
       // ALL is 0xF, which is SVR, SDR, RCVR and CLUSRCVR together. FASTPATH lies outside it:
       // "ALL,FASTPATH" gives 0x1F.
       return cprParseKeywordList(line, adoptNewMcaKeywords, &line.context.configuration->AdoptNewMCA);
     }},
    {"AdoptNewMCACheck",
     [](auto& line) {
       return cprParseKeywordList(line, adoptNewMcaCheckKeywords,
                                  &line.context.configuration->AdoptNewMCACheck);
     }},

    {"ServerConnectionParms", keptText<&Config::ServerConnectionParms>, clientOnly},
    {"ChannelDefinitionDirectory", keptText<&Config::ChannelDefinitionDirectory>, clientOnly},
    {"ChannelDefinitionFile", keptText<&Config::ChannelDefinitionFile>, clientOnly},
    {"ReconDelay", storeReconDelay},
    {"ClientIdle", refuseClientIdle},
};

// ---- SSL ----

Setting storeRevocationChecks(const SettingLine& line) {
  constexpr SettingKeyword<std::int32_t> keywords[] = {{"Optional", 1}, {"Disabled", 2}};
  // The field is cleared first because the answer of storeKeyword() is not looked at: a word that
  // is not in the table then means 0 and not what an earlier line said.
  line.context.configuration->ClientRevocationChecks = 0;
  storeKeyword(line.value, keywords, &line.context.configuration->ClientRevocationChecks);
  return Setting::stored;
}

Setting storeOcspAuthentication(const SettingLine& line) {
  constexpr SettingKeyword<std::int32_t> keywords[] = {{"Optional", 2}, {"Warn", 1}};
  line.context.configuration->OCSPAuthentication = 0;
  storeKeyword(line.value, keywords, &line.context.configuration->OCSPAuthentication);
  return Setting::stored;
}

// Any word but "yes" switches these checks off, and some of them sound like yes.
template <std::uint32_t check>
Setting storeCheck(const SettingLine& line) {
  // The line is only logged, and the value is used all the same: "true" for OCSPCheckExtensions
  // clears a bit that setStartValues() had set.
  if (!startsWith(line.value, 'y') && !startsWith(line.value, 'n')) logBadLine(line);
  return bitIfYes<&Config::TlsFlags, check>(line);
}

Setting storeProxyName(const SettingLine& line) {
  // The value can carry a user; the trace shows it without, while the stored text stays complete.
  xtr_parms("SSLHTTPProxyName INI parameter has been read (%s)", withoutUser(line.value).c_str());
  return keptText<&Config::SSLHTTPProxyName>(line);
}

Setting storeWeakCipherSpec(const SettingLine& line) {
  xtr_parms("SSLWeakCipher INI parameter has been read (%s)", line.line.value->c_str());
  setBit<&Config::TlsFlags, tlsWeakCipherList>(line, true);
  return keptText<&Config::AllowWeakCipherSpec>(line);
}

// AltHTVit is accepted as a known key and has no effect. AllowOutboundSNI is on from the start
// values and needs a no to go off, whereas AllowSSLV3 needs a yes to go on.
constexpr SettingKey sslKeys[] = {
    {"CertificateLabel", keptText<&Config::CertificateLabel>},
    {"CertificateValPolicy", keptText<&Config::CertificateValPolicy>},
    {"EncryptionPolicySuiteB", keptText<&Config::EncryptionPolicySuiteB>},
    {"SSLFipsRequired", keptText<&Config::SSLFipsRequired>},
    {"SSLKeyResetCount", number<&Config::SSLKeyResetCount>},
    {"SSLCryptoHardware", keptText<&Config::SSLCryptoHardware>, secret},
    {"SSLKeyRepository", keptText<&Config::SSLKeyRepository>},
    {"ClientRevocationChecks", storeRevocationChecks},
    {"AltHTVit", [](auto&) { return Setting::stored; }},
    {"AllowOutboundSNI", bitUnlessNo<&Config::TlsFlags, tlsOutboundServerName>},
    {"CDPCheckExtensions", storeCheck<tlsCheckCrlExtensions>},
    {"StrictBasicConstraintsValidation", storeCheck<tlsStrictBasicConstraints>},
    {"OCSPAuthentication", storeOcspAuthentication},
    {"OCSPCheckExtensions", storeCheck<tlsCheckOcspExtensions>},
    {"SSLHTTPProxyName", storeProxyName},
    {"AllowSSLV3", bitIfYes<&Config::TlsFlags, tlsAllowSslV3>},
    {"AllowWeakCipherSpec", storeWeakCipherSpec},
};

// ---- MessageBuffer, Security, ClientExitPath ----

constexpr SettingKey messageBufferKeys[] = {
    {"MaximumSize", number<&Config::MaximumSize>},
    {"UpdatePercentage", number<&Config::UpdatePercentage>},
    {"PurgeTime", number<&Config::PurgeTime>},
};

Setting storeDisableClientZEV(const SettingLine& line) {
  constexpr SettingKeyword<std::int32_t> keywords[] = {{"Yes", 1}, {"No", 0}};
  storeKeyword(line.value, keywords, &line.context.configuration->DisableClientZEV);
  return Setting::stored;
}

constexpr SettingKey securityKeys[] = {{"DisableClientZEV", storeDisableClientZEV}};

// A directory that does not fit would name another one when cut.
Setting storeExitPath(const SettingLine& line) {
  auto& path = xihProcess.exitDefaultPath;
  if (line.value.size() >= sizeof path) return Setting::refused;
  // copy() returns the number of characters copied, which is the index of the terminator: "/exits"
  // fills 0 to 5 and the zero goes to 6. The size check above keeps one byte free for it.
  path[line.value.copy(path, sizeof path)] = '\0';
  return Setting::stored;
}

// The directory for 64-bit libraries counts, the general one only without it.
constexpr SettingKey exitPathKeys[] = {
    {"ExitsDefaultPath",
     [](auto& line) { return xihProcess.exitPathGiven ? Setting::stored : storeExitPath(line); }},
    {"ExitsDefaultPath64",
     [](auto& line) {
       // Marked before the path is stored, so that an ExitsDefaultPath line further down is passed
       // over, while one further up is overwritten; the order of two usable lines makes no
       // difference. A directory refused here still blocks general ones that follow.
       xihProcess.exitPathGiven = true;
       return storeExitPath(line);
     }},
};

cprBrowseContext& readOf(void* context) {
  return *static_cast<cprBrowseContext*>(context);
}

}  // namespace

const char* cprReconnectDelays() {
  return reconnectDelays;
}

int cprChannelsHandler(void* context, void*, Stanza& stanza) {
  return cprStoreSettings(readOf(context), stanza, channelsKeys);
}

int cprSslHandler(void* context, void*, Stanza& stanza) {
  return cprStoreSettings(readOf(context), stanza, sslKeys);
}

int cprMessageBufferHandler(void* context, void*, Stanza& stanza) {
  return cprStoreSettings(readOf(context), stanza, messageBufferKeys);
}

int cprSecurityHandler(void* context, void*, Stanza& stanza) {
  // A stanza without the key thus gives 0, while a file without the stanza leaves the block's
  // initial value.
  readOf(context).configuration->DisableClientZEV = 0;
  return cprStoreSettings(readOf(context), stanza, securityKeys, true);
}

int cprClientExitPathHandler(void* context, void*, Stanza& stanza) {
  const int answer = cprStoreSettings(readOf(context), stanza, exitPathKeys);
  // During the stanza this mark says that the 64-bit key was seen; from here on it says that there
  // is a directory at all, whichever key gave it. In a further stanza of this name only
  // ExitsDefaultPath64 could then replace the directory.
  xihProcess.exitPathGiven = xihProcess.exitDefaultPath[0] != '\0';
  return answer;
}

}  // namespace kx
