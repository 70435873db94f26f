// What the client takes from its configuration file and the environment; one for each work area.
// A number is -1 while nothing has set it. Texts belong to the process and are never freed.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

// Declared ahead, since the block below points to the list before its definition.
struct ApiExitDefinitions;

// Single bits of ConfigurationBlock::Flags, to be joined with |. A new one needs a bit of its own;
// the next free one is 0x200.
constexpr std::uint32_t configRetryAllOff = 0x001;
constexpr std::uint32_t configNoPipelining = 0x002;
constexpr std::uint32_t configPipelineAnyway = 0x004;
constexpr std::uint32_t configAutomaticPipelineDelay = 0x008;
constexpr std::uint32_t configStopEvent = 0x010;
constexpr std::uint32_t configInputValidation = 0x020;
constexpr std::uint32_t configClientConversion = 0x040;
constexpr std::uint32_t configChannelAuthWarnings = 0x080;
constexpr std::uint32_t configImmediateRetry = 0x100;

// Bits of ConfigurationBlock::TlsFlags, a separate word, so their values may repeat those above:
// 0x02 means something else in Flags.
constexpr std::uint32_t tlsCheckOcspExtensions = 0x02;
constexpr std::uint32_t tlsCheckCrlExtensions = 0x04;
constexpr std::uint32_t tlsStrictBasicConstraints = 0x08;
constexpr std::uint32_t tlsUseIoEvents = 0x10;
constexpr std::uint32_t tlsOutboundServerName = 0x20;
constexpr std::uint32_t tlsAllowSslV3 = 0x40;
constexpr std::uint32_t tlsWeakCipherList = 0x80;

// Values of KXIBindType.
constexpr std::int32_t bindFastPath = 1;
constexpr std::int32_t bindStandard = 0x100;

// Has the same width as the plain numbers in the block, and its unset is the same -1.
enum class PutOneMode : std::int32_t {
  unset = -1,
  synchronous = 0,
  asynchronous = 1,
  asynchronousInUnitOfWork = 2
};
// Has no value for "not set". The block starts with compatible, so a missing setting looks just
// like that choice.
enum class PasswordProtectionSetting : std::int32_t { always = 1, compatible = 2, optional = 3 };

// Each member has a starting value, so a new block reads as "nothing set". The unsigned numbers
// are the exception to -1: they start at 0, apart from Convert and the two 16-bit ones. A copy of
// the block shares its texts and exit list with the original.
struct ConfigurationBlock {
  // To be set after the other members, or a half-filled block passes for a complete one.
  std::uint32_t Read = 0;  // 1 once the block is complete
  std::uint32_t Flags = 0;
  std::int32_t MaxChannels = -1;
  std::int32_t MaxActiveChannels = -1;
  std::int32_t MaxTries = -1;
  std::int32_t MaxTriesIntvl = -1;
  std::uint32_t MaxActiveChannelsGiven = 0;
  std::int32_t ChinitDiscint = -1;
  std::uint32_t Convert = 1;
  std::int32_t MaxInitiators = -1;
  std::int32_t KXIBindType = -1;
  // The 16-bit form of the -1 mark. Compare with 0xFFFF: the member widens to 65535, which never
  // equals -1.
  std::uint16_t AdoptNewMCA = 0xFFFF;
  std::uint16_t AdoptNewMCACheck = 0xFFFF;
  std::int32_t AdoptNewMCATimeout = -1;
  std::int32_t QueueCacheSize = -1;
  std::int32_t PipeLineDelay = -1;
  std::int32_t Priority = -1;
  std::int32_t NpmBatchInt = -1;
  std::int32_t CCSID = -1;
  // Null while nothing has set it, as for the other texts, so test before use.
  const char* ServerConnectionParms = nullptr;
  const char* ChannelDefinitionDirectory = nullptr;
  const char* ChannelDefinitionFile = nullptr;
  std::int32_t QueueManagerBypassInterval = -1;  // seconds
  std::int32_t PPOptThreads = -1;
  std::int32_t PPMaxThreads = -1;
  std::int32_t PPOptProcesses = -1;
  std::int32_t PPMinProcesses = -1;
  std::int32_t PPMaxProcesses = -1;
  std::int32_t ACMaxThreads = -1;
  std::int32_t ACConnsPerThread = -1;
  std::int32_t ACMsgsPerCallback = -1;
  // Five seconds are 5000 here, but 5 in the members counted in seconds.
  std::int32_t ACThreadSleepTimeout = -1;  // milliseconds
  std::int32_t ACThreadIdleTimeout = -1;   // milliseconds
  // Widen before turning it into bytes: 2097152 * 1024 is 2^31, one more than an int32 holds.
  std::int32_t MaximumSize = -1;           // read-ahead buffer in kilobytes
  std::int32_t UpdatePercentage = -1;
  std::int32_t PurgeTime = -1;  // seconds
  const char* CertificateLabel = nullptr;
  const char* CertificateValPolicy = nullptr;
  const char* EncryptionPolicySuiteB = nullptr;
  const char* SSLFipsRequired = nullptr;
  std::int32_t SSLKeyResetCount = -1;
  const char* SSLCryptoHardware = nullptr;
  const char* SSLKeyRepository = nullptr;
  std::uint32_t TlsFlags = 0;
  std::int32_t OCSPAuthentication = -1;
  const char* SSLHTTPProxyName = nullptr;
  std::int32_t ClientRevocationChecks = -1;
  const char* AllowWeakCipherSpec = nullptr;
  std::int32_t DefRecon = -1;
  std::int32_t KXReconnectTimeout = -1;  // seconds
  PutOneMode PutOne = PutOneMode::unset;
  const ApiExitDefinitions* ApiExits = nullptr;
  std::int32_t BlockedAddressDelay = -1;  // seconds
  PasswordProtectionSetting PasswordProtection = PasswordProtectionSetting::compatible;
  std::int32_t DisableClientZEV = -1;
  std::int32_t DNSLookupWarnInterval = -1;  // seconds
  std::uint32_t ChlauthEarlyAdopt = 0;
  std::uint32_t CacheCCDTNever = 0;
  std::uint32_t CacheCCDTAlways = 0;
  std::int32_t CCDTUrlWarnInterval = -1;  // seconds
  std::uint32_t ChadEarlyCreate = 0;
  std::uint32_t ChadEarlyStartEvent = 0;
};

// The API exits that the ApiExitLocal stanzas name. Texts that fill their field have no terminator.
struct ApiExitDefinition {
  // Read with a bound, such as "%.48s": a name of 48 characters runs straight on into Function.
  char Name[48];
  char Function[48];
  std::int32_t Sequence;
  char Module[260];
  char Data[33];

  // Compares the arrays whole, including what follows a terminator. Equal texts count as equal
  // only if the rest of the field was filled alike, for instance with zeros.
  bool operator==(const ApiExitDefinition&) const = default;
};

struct ApiExitDefinitions {
  char EyeCatcher[4]{'Z', 'C', 'F', 'G'};
  // The number of elements at Entries. Loops go by it, since Entries is null in an empty list.
  std::size_t Count = 0;
  const ApiExitDefinition* Entries = nullptr;
};

}  // namespace kx
