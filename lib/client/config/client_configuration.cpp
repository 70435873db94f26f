/*
 * Fills a configuration block layer by layer: start values, the stanzas of the file, defaults and
 * limits for what these left unset or out of range, and last the environment. A later layer
 * overwrites an earlier one, so the order in readBlock() decides which source wins. A finished
 * block is put in the cache, from which later reads take it without opening the file. A queue
 * manager name that begins with an asterisk makes it a client's read, which goes on after failures
 * of the stanzas other than lack of storage and takes in more stanzas and variables.
 */
#include <algorithm>
#include <deque>
#include <mutex>
#include <new>

#include "lib/client/config/client_stanzas.h"
#include "lib/client/config/configuration.h"
#include "lib/client/config/stanza_cache.h"
#include "lib/client/config/stanza_search.h"
#include "lib/client/config/stanza_settings.h"
#include "platform/channel/console_trace.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionReadClientConfig = 1101;

constinit StanzaCache<ConfigurationBlock> cache;

// These fields get their defaults before the file is read, since a bit switched off there could
// not be told from an unset one afterwards. 13 is 1 + 4 + 8, the keywords QM, ADDRESS and NAME of
// AdoptNewMCACheck; a line with that key replaces it.
void setStartValues(ConfigurationBlock* block, bool clientRead) {
  *block = {};
  block->Flags = configNoPipelining | configAutomaticPipelineDelay | configImmediateRetry;
  if (!clientRead) block->Flags |= configInputValidation;
  block->AdoptNewMCA = 0;
  block->AdoptNewMCACheck = 13;
  block->PipeLineDelay = 50;
  block->TlsFlags = tlsCheckOcspExtensions | tlsUseIoEvents | tlsOutboundServerName;
  block->OCSPAuthentication = 0;
}

// ---- The file ----

ResultCode browse(cprBrowseContext& context, const char* stanzaName, StanzaHandler handler) {
  traceWithEcho(context.work, consoleConfiguration, "QM.INI %s:", stanzaName);
  const ResultCode result = cprBrowseStanza(context.work, context.work->Identity, context.error,
                                            &context.fileName, stanzaName, handler, &context);
  if (result == rcNoSuchStanza || result == rcNoSuchFile) xtr_parms("QM.INI stanza not found");
  return result;
}

// A client goes on without what cannot be read; the settings of a queue manager must be complete.
ResultCode readStanzas(cprBrowseContext& context, bool clientRead) {
  constexpr struct {
    const char* name;
    StanzaHandler handler;
    bool clientOnly = false;
  } stanzas[] = {
      {"CHANNELS", cprChannelsHandler},
      {"ApiExitLocal", cprApiExitLocalHandler},
      {"SSL", cprSslHandler},
      {"MessageBuffer", cprMessageBufferHandler, true},
      {"Security", cprSecurityHandler, true},
  };
  for (const auto& stanza : stanzas) {
    if (stanza.clientOnly && !clientRead) continue;
    const ResultCode result = browse(context, stanza.name, stanza.handler);
    if (result == rcNoStorage) return rrxError2(context.error, result);
    // For a queue manager a missing stanza is harmless, but a missing file is a failure.
    if (clientRead || result == rcOk || result == rcNoSuchStanza) continue;
    // A handler may have reported the cause in the error already; that report is kept and not
    // overwritten by the general one.
    return context.error->Code == 0 ? rrxError2(context.error, result) : result;
  }
  return clientRead ? rcOk : context.apiExitResult;
}

// Like all that a configuration leads to, the list lives as long as the process; equal lists are one.
const ApiExitDefinitions* cprBuildApiExitConfig(std::vector<ApiExitDefinition> exits) {
  // The definitions point into the entries of the same element, so the two must stay together.
  struct KeptExits {
    std::vector<ApiExitDefinition> entries;
    ApiExitDefinitions definitions;
  };
  static std::mutex mutex;
  // A deque, because appending to it moves no element: pointers handed out earlier stay valid. It
  // is never deleted, so they also hold while the process ends.
  static auto* const kept = new std::deque<KeptExits>;
  const std::lock_guard lock(mutex);
  auto place = std::ranges::find(*kept, exits, &KeptExits::entries);
  if (place == kept->end()) {
    place = kept->insert(kept->end(), {std::move(exits), {}});
    place->definitions.Count = place->entries.size();
    place->definitions.Entries = place->entries.data();
  }
  return &place->definitions;
}

// ---- Defaults and limits ----

void applyDefaults(ConfigurationBlock* block, bool clientRead) {
  // Zero counts as unset here, whereas ifNegative() keeps it as a choice: MaxTries = 0 becomes 2,
  // but Priority = 0 stays 0.
  const auto unlessPositive = [](std::int32_t& field, std::int32_t value) {
    if (field <= 0) field = value;
  };
  const auto ifNegative = [](std::int32_t& field, std::int32_t value) {
    if (field < 0) field = value;
  };
  unlessPositive(block->MaxChannels, 100);
  unlessPositive(block->MaxInitiators, 3);
  block->MaxInitiators = std::min(block->MaxInitiators, 3);
  unlessPositive(block->MaxTries, 2);
  unlessPositive(block->MaxTriesIntvl, 1);
  ifNegative(block->ChinitDiscint, 600);
  // MaxChannels must be settled first. With 200 channels, an unset limit becomes 200 and one of
  // 500 is cut to 200.
  unlessPositive(block->MaxActiveChannels, block->MaxChannels);
  block->MaxActiveChannels = std::min(block->MaxActiveChannels, block->MaxChannels);
  ifNegative(block->KXIBindType, bindStandard);
  unlessPositive(block->AdoptNewMCATimeout, 60);
  ifNegative(block->QueueCacheSize, 200);
  ifNegative(block->Priority, 3);
  ifNegative(block->NpmBatchInt, 1000);
  ifNegative(block->ACConnsPerThread, 3);
  ifNegative(block->ACMsgsPerCallback, 5);
  ifNegative(block->ACThreadSleepTimeout, 2000);
  ifNegative(block->ACThreadIdleTimeout, 30000);
  ifNegative(block->QueueManagerBypassInterval, 300);
  ifNegative(block->BlockedAddressDelay, 30);
  ifNegative(block->DNSLookupWarnInterval, 3);
  ifNegative(block->CCDTUrlWarnInterval, 10);
  ifNegative(block->DefRecon, 0);
  ifNegative(block->KXReconnectTimeout, 1800);
  if (block->PutOne == PutOneMode::unset) block->PutOne = PutOneMode::synchronous;
  ifNegative(block->PPOptThreads, 64);
  ifNegative(block->PPMaxThreads, 100);
  ifNegative(block->PPOptProcesses, 100);
  ifNegative(block->PPMinProcesses, 1);
  // PPOptThreads = 150 with no maximum given would be above the default of 100, so the maximum
  // rises to 150.
  block->PPMaxThreads = std::max(block->PPMaxThreads, block->PPOptThreads);
  if (!clientRead) return;
  ifNegative(block->MaximumSize, 100);
  ifNegative(block->UpdatePercentage, 20);
  block->UpdatePercentage = std::min(block->UpdatePercentage, 100);
  ifNegative(block->PurgeTime, 600);
}

// ---- The environment, which wins over the file and is not limited ----

void replaceText(const char** field, const std::optional<std::string>& value) {
  if (value) *field = keepText(*value);
}

void replaceNumber(std::int32_t* field, const char* variable) {
  if (const auto value = environmentText(variable)) *field = leadingNumber(*value);
}

// The variable holds up to four numbers with colons between them, and reading stops where the
// pattern does: "10:20" sets PPOptThreads to 10 and PPMaxThreads to 20 and leaves both process
// counts alone. KXNOREMPOOL comes last and so overrules the PPOptThreads from KXREMPOOL.
void readPoolSizes(ConfigurationBlock* block) {
  const std::string value = environmentText("KXREMPOOL").value_or("");
  std::string_view rest = value;
  for (std::int32_t* field :
       {&block->PPOptThreads, &block->PPMaxThreads, &block->PPOptProcesses, &block->PPMaxProcesses}) {
    const auto number = takeNumber(&rest);
    if (!number) break;
    *field = *number;
    if (!rest.starts_with(':')) break;
    rest.remove_prefix(1);
  }
  replaceNumber(&block->PPMinProcesses, "KXREMPOOLMIN");
  if (xcsIsEnvironment("KXNOREMPOOL")) block->PPOptThreads = 0;
}

void readPipelineLength(ConfigurationBlock* block) {
  std::int32_t length = -1;
  const auto value = environmentText("KXPIPELINELENGTH");
  if (!value || !cprParseNumber(&length, *value) || length < 0) return;
  // 0 and 1 switch pipelining off; 2 or more clears the bit that setStartValues() had set. Text
  // that is no number, or a negative one, has already left the file's choice in place.
  block->Flags = length < 2 ? block->Flags | configNoPipelining : block->Flags & ~configNoPipelining;
}

void readTlsSwitches(ConfigurationBlock* block) {
  if (xcsIsEnvironment("ZVT_SSL_OCSP_NO_CHECK_AIA")) block->TlsFlags &= ~tlsCheckOcspExtensions;
  if (xcsIsEnvironment("ZVT_SSL_DISABLE_URI_CDP")) block->TlsFlags &= ~tlsCheckCrlExtensions;
  if (const auto value = environmentText("ZVT_SSL_USE_IO_EVENTS")) {
    block->TlsFlags =
        leadingNumber(*value) == 0 ? block->TlsFlags & ~tlsUseIoEvents : block->TlsFlags | tlsUseIoEvents;
  }
  if (const auto value = environmentText("ZVT_SSL_WEAK_CIPHER_ENABLE")) {
    block->AllowWeakCipherSpec = keepText(*value);
    block->TlsFlags |= tlsWeakCipherList;
  }
}

void readClientTlsSettings(ConfigurationBlock* block) {
  replaceText(&block->CertificateLabel, environmentText("KXCERTLABL"));
  replaceText(&block->CertificateValPolicy, environmentText("KXCERTVPOL"));
  replaceText(&block->EncryptionPolicySuiteB, environmentText("KXSUITEB"));
  replaceText(&block->SSLFipsRequired, environmentText("KXSSLFIPS"));
  replaceText(&block->SSLCryptoHardware, environmentPath("KXSSLCRYP"));
  replaceText(&block->SSLKeyRepository, environmentPath("KXSSLKEYR"));
  // Here the file wins.
  if (const auto value = environmentText("KXSSLRESET")) cprParseNumber(&block->SSLKeyResetCount, *value);
  if (block->SSLKeyResetCount == -1) block->SSLKeyResetCount = 0;
}

void applyEnvironment(const cprBrowseContext& context, bool clientRead) {
  ConfigurationBlock* const block = context.configuration;
  readPoolSizes(block);
  readPipelineLength(block);
  replaceNumber(&block->CCSID, "KXCCSID");
  if (isClient(context)) {
    replaceText(&block->ChannelDefinitionDirectory, environmentPath("KXCHLLIB"));
    replaceText(&block->ChannelDefinitionFile, environmentPath("KXCHLTAB"));
    replaceNumber(&block->QueueManagerBypassInterval, "KX_QMGR_BYPASS_INT");
  }
  readTlsSwitches(block);
  if (!clientRead) return;
  readClientTlsSettings(block);
  // Overrules Put1DefaultAlwaysSync and Put1AsyncPut of the file.
  if (xcsIsEnvironment("KXPUT1DEFSYNC")) block->PutOne = PutOneMode::synchronous;
}

// ---- The whole read ----

ResultCode readBlock(cprBrowseContext& context, bool clientRead) {
  setStartValues(context.configuration, clientRead);
  if (const ResultCode result = readStanzas(context, clientRead); result != rcOk) return result;
  if (!context.apiExits.empty()) {
    context.configuration->ApiExits = cprBuildApiExitConfig(std::move(context.apiExits));
  }
  applyDefaults(context.configuration, clientRead);
  applyEnvironment(context, clientRead);
  // Set last, so that a read that failed on the way does not count as done.
  context.configuration->Read = 1;
  return rcOk;
}

// The directory of the exits is the same for all threads, so one of them reads it.
void readExitPath(cprBrowseContext& context) {
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  // A thread that waited for the lock finds the work done. The mark is set even when the browse
  // returns a failure, so the stanza is not looked for again.
  if (xihProcess.clientExitPathRead) return;
  browse(context, "ClientExitPath", cprClientExitPathHandler);
  xihProcess.clientExitPathRead = true;
}

ResultCode readConfiguration(cprBrowseContext& context, bool clientRead) {
  // A block that is already filled is used as it is; otherwise the cache is tried before the file.
  const bool fromFile = context.configuration->Read == 0 && !cache.take(context.configuration);
  if (fromFile) {
    if (const ResultCode result = readBlock(context, clientRead); result != rcOk) return result;
  }
  // The exit directory is kept in xihProcess and not in the block, so a cached block does not
  // bring it.
  if (clientRead) readExitPath(context);
  // A client's read can get this far with an error on record. Such a block is not cached, so the
  // next read of an unfilled block tries the file again.
  if (fromFile && context.error->Code == 0) cache.fill(*context.configuration);
  xtr_FNC_data(componentClient, functionReadClientConfig, "Configuration Block", context.configuration,
               sizeof(ConfigurationBlock));
  return context.error->Code;
}

}  // namespace

// Lack of storage anywhere below becomes a result code here, so no bad_alloc reaches the caller.
// The name must not be null, as its first character is read.
std::int32_t cprReadClientConfig(Work* work, const char* qmName, ConfigurationBlock* block, RERR* error) {
  FunctionTrace trace(componentClient, functionReadClientConfig);
  ResultCode result;
  try {
    cprBrowseContext context{.work = work, .error = error, .configuration = block};
    result = readConfiguration(context, *qmName == '*');
  } catch (const std::bad_alloc&) {
    result = rrxError2(error, channelNoStorage);
  }
  trace.result(result);
  return result;
}

}  // namespace kx
