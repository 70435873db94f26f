#include "lib/comms/tls/cipher_spec_choice.h"

#include <string>

#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/tls_reports.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

using namespace htv;

constexpr auto& state = cciSslEnvState;

bool hasFlag(const CipherSpec& row, std::uint32_t flags) {
  return (row.Flags & flags) != 0;
}

std::int32_t refuse(CONV* conversation, ResultCode code, std::string_view detail = {}) {
  return cciReportError2(&conversation->Memory, code, {.text = {channelOrUnknown(conversation), detail}});
}

// ---- Protocols and lists ----

std::int32_t switchProtocols(const Attributes& target, std::uint32_t protocols) {
  const bool ssl30 = (protocols & protocolSsl30) != 0, tls10 = (protocols & protocolTls10) != 0,
             tls12 = (protocols & protocolTls12) != 0;
  const struct {
    EnumAttribute attribute;
    EnumValue value;
    const char* call;
  } switches[] = {
      {HTV_PROTOCOL_SSLV2, HTV_PROTOCOL_SSLV2_OFF, "htv_attrib_set_enum - HTV_PROTOCOL_SSLV2_OFF"},
      {HTV_PROTOCOL_SSLV3, ssl30 ? HTV_PROTOCOL_SSLV3_ON : HTV_PROTOCOL_SSLV3_OFF,
       ssl30 ? "htv_attrib_set_enum - HTV_PROTOCOL_SSLV3_ON"
             : "htv_attrib_set_enum - HTV_PROTOCOL_SSLV3_OFF"},
      {HTV_PROTOCOL_TLSV10, tls10 ? HTV_TRUE : HTV_FALSE,
       tls10 ? "htv_attrib_set_enum - HTV_PROTOCOL_TLSV10 TRUE"
             : "htv_attrib_set_enum - HTV_PROTOCOL_TLSV10 FALSE"},
      {HTV_PROTOCOL_TLSV11, HTV_FALSE, "htv_attrib_set_enum - HTV_PROTOCOL_TLSV11 FALSE"},
      {HTV_PROTOCOL_TLSV12, tls12 ? HTV_TRUE : HTV_FALSE,
       tls12 ? "htv_attrib_set_enum - HTV_PROTOCOL_TLSV12 TRUE"
             : "htv_attrib_set_enum - HTV_PROTOCOL_TLSV12 FALSE"},
  };
  for (const auto& [attribute, value, call] : switches)
    if (const auto result = target.setEnum(attribute, value, call); result != 0) return result;
  return 0;
}

void addSuite(std::string* list, const CipherSpec& row) {
  if (!list->empty()) *list += ',';
  list->append(row.Suite).append(suiteLength - row.Suite.size(), ' ');
}

std::int32_t setList(const Attributes& target, std::uint32_t protocol, const std::string& list) {
  if (list.empty()) return 0;
  traceWithEcho(target.work, consoleTls, "Enabling %s CipherSpec(s): '%s'", protocolName(protocol),
                list.c_str());
  switch (protocol) {
    case protocolSsl30:
      return target.setText(HTV_V3_CIPHER_SPECS_EX, list.c_str(),
                            "htv_attribute_set_buff - HTV_V3_CIPHER_SPECS_EX - cciSslSetCipherSpecs");
    case protocolTls10:
      return target.setText(HTV_TLSV10_CIPHER_SPECS_EX, list.c_str(),
                            "htv_attribute_set_buff - HTV_TLSV10_CIPHER_SPECS_EX - cciSslSetCipherSpecs");
    default:
      return target.setText(HTV_TLSV12_CIPHER_SPECS_EX, list.c_str(),
                            "htv_attribute_set_buff - HTV_TLSV12_CIPHER_SPECS_EX - cciSslSetCipherSpecs");
  }
}

// ---- A channel ----

std::int32_t checkRequirements(Work* work, CONV* conversation, const CipherSpec& row) {
  if (state.bFipsRequired && !hasFlag(row, CIPHERSPEC_FIPS)) {
    traceWithEcho(work, consoleTls, "KX rejecting CipherSpec '%-32s': non-FIPS", row.Name.data());
    return refuse(conversation, fipsNotMet);
  }
  const std::int32_t level = hasFlag(row, CIPHERSPEC_SUITEB_128)   ? 128
                             : hasFlag(row, CIPHERSPEC_SUITEB_192) ? 192
                                                                   : 0;
  const std::int32_t required = state.MinimumSuiteBLevel;
  if (level >= required) return 0;
  traceWithEcho(work, consoleTls, "CipherSpecFlags(0x%x) CipherSpecSuiteBLevel(%d)", row.Flags.load(), level);
  traceWithEcho(work, consoleTls, "KX rejecting CipherSpec '%-32s': not Suite B %d-bit (or better)",
                row.Name.data(), required);
  return refuse(conversation, suiteBNotMet, connectionNameOf(work, conversation));
}

std::int32_t setForChannel(const Attributes& socket, std::string_view cipherSpec) {
  const CipherSpec* row = nullptr;
  if (const auto result = cciSslResolveCipherSpec(socket.work, cipherSpec, &row); result != 0)
    return refuse(socket.conversation, result, cipherSpec);
  socket.conversation->TlsProtocol = row->Protocol;
  if (const auto result = checkRequirements(socket.work, socket.conversation, *row); result != 0)
    return result;
  if (const auto result = switchProtocols(socket, row->Protocol); result != 0) return result;
  std::string list;
  addSuite(&list, *row);
  return setList(socket, row->Protocol, list);
}

// ---- The environment ----

constexpr char usualSignatureAlgorithms[] =
    "HTV_TLS_SIGALG_RSA_WITH_SHA512,HTV_TLS_SIGALG_RSA_WITH_SHA384,HTV_TLS_SIGALG_RSA_WITH_SHA256,"
    "HTV_TLS_SIGALG_RSA_WITH_SHA224,HTV_TLS_SIGALG_RSA_WITH_SHA1,HTV_TLS_SIGALG_ECDSA_WITH_SHA512,"
    "HTV_TLS_SIGALG_ECDSA_WITH_SHA384,HTV_TLS_SIGALG_ECDSA_WITH_SHA256,HTV_TLS_SIGALG_ECDSA_WITH_SHA224,"
    "HTV_TLS_SIGALG_ECDSA_WITH_SHA1,HTV_TLS_SIGALG_DSA_WITH_SHA1";

std::int32_t setSignatureAlgorithms(const Attributes& environment) {
  traceWithEcho(environment.work, consoleTls, "Determining signature algorithms for TLS 1.2 clients");
  static const auto& SigAlgClientList = *[] {
    const char* setting = xcsGetEnv("ZVT_SSL_SIGALG_CLIENT_LIST");
    return new std::string(setting != nullptr ? setting : usualSignatureAlgorithms);
  }();
  if (SigAlgClientList == "UNCHANGED") return 0;
  traceWithEcho(environment.work, consoleTls, "Setting signature algorithms list: '%s'",
                SigAlgClientList.c_str());
  return environment.setText(HTV_SSL_EXTN_SIGALG, SigAlgClientList.c_str(),
                             "htv_attribute_set_buff - HTV_SSL_EXTN_SIGALG - cciSslSetCipherSpecs");
}

std::int32_t setFipsMode(const Attributes& environment) {
  if (state.bFipsRequired)
    return environment.setEnum(HTV_CC_MODE_CONTROL, HTV_CC_MODE_FIPS_ON,
                               "htv_attribute_set_enum - HTV_CC_MODE_FIPS_ON");
  static const bool processingOff = cccIsEnvSet("ZVT_SSL_FIPS_MODE_PROCESSING_OFF");
  static const bool noLoad = cccIsEnvSet("ZVT_SSL_NOLOAD_C");
  if (processingOff) {
    traceWithEcho(environment.work, consoleTls, "Enabling non-FIPS work-around...");
    if (const auto result =
            environment.setEnum(HTV_VEK_FIPS_MODE_PROCESSING, HTV_VEK_FIPS_MODE_PROCESSING_OFF,
                                "htv_attribute_set_enum - HTV_VEK_FIPS_MODE_PROCESSING OFF");
        result != 0)
      return result;
  }
  if (!noLoad) return 0;
  traceWithEcho(environment.work, consoleTls, "Enabling non-FIPS work-around - HTV_VEK_NOLOAD_C...");
  return environment.setEnum(HTV_VEK_NOLOAD_C, HTV_TRUE, "htv_attribute_set_enum - HTV_VEK_NOLOAD_C");
}

// The mode brings its own suites.
std::int32_t setSuiteBMode(const Attributes& environment) {
  const bool only192 = state.MinimumSuiteBLevel == 192;
  traceWithEcho(environment.work, consoleTls,
                only192 ? "Enabling Suite B 192-bit only" : "Enabling Suite B 128-bit and 192-bit");
  const auto result =
      only192 ? environment.setEnum(HTV_SSL_SUITEB_192BIT_MODE_PROCESSING, HTV_TRUE,
                                    "htv_attribute_set_enum - HTV_SSL_SUITEB_192BIT_MODE_PROCESSING TRUE")
              : environment.setEnum(HTV_SSL_SUITEB_128BIT_MODE_PROCESSING, HTV_TRUE,
                                    "htv_attribute_set_enum - HTV_SSL_SUITEB_128BIT_MODE_PROCESSING TRUE");
  if (result == 0)
    traceWithEcho(environment.work, consoleTls, "Suite B mode enabled, not setting any CipherSpecs");
  return result;
}

std::string listOfEnvironment(std::uint32_t protocol) {
  std::string list;
  for (const auto& row : CipherSpecTable)
    if (row.Protocol == protocol && !hasFlag(row, CIPHERSPEC_UNLISTED | CIPHERSPEC_WEAK) &&
        (!state.bFipsRequired || hasFlag(row, CIPHERSPEC_FIPS)))
      addSuite(&list, row);
  return list;
}

std::int32_t setForEnvironment(const Attributes& environment) {
  const std::uint32_t protocols = state.AllowedProtocols;
  traceWithEcho(environment.work, consoleTls, "Environment handle init (all protocols and CipherSpecs)");
  if (const auto result = setSignatureAlgorithms(environment); result != 0) return result;
  if (const auto result = switchProtocols(environment, protocols); result != 0) return result;
  if (protocols == 0) return refuse(environment.conversation, cipherSpecNotUsable);
  if (const auto result = setFipsMode(environment); result != 0) return result;
  if (state.MinimumSuiteBLevel != 0) return setSuiteBMode(environment);

  traceWithEcho(environment.work, consoleTls, "Suite B is not enabled");
  for (const auto& protocol : SslProtocolTable) {
    if ((protocols & protocol.Bit) == 0) continue;
    if (const auto result = setList(environment, protocol.Bit, listOfEnvironment(protocol.Bit)); result != 0)
      return result;
  }
  return 0;
}

}  // namespace

std::int32_t cciSslResolveCipherSpec(const Work* work, std::string_view cipherSpec, const CipherSpec** row) {
  traceWithEcho(work, consoleTls, "Input CipherSpec '%.*s'",
                static_cast<int>(std::min(cipherSpec.size(), cipherSpecLength)), cipherSpec.data());
  const CipherSpec* found = findCipherSpec(cipherSpec);
  if (found == nullptr) return cipherSpecNotUsable;
  const char* name = found->Name.data();
  if ((found->Protocol & state.AllowedProtocols) == 0) {
    traceWithEcho(work, consoleTls, "CipherSpec (%-32s) does not use an allowed protocol", name);
    return cipherSpecNotUsable;
  }
  if (hasFlag(*found, CIPHERSPEC_WEAK) && (work->Flags & workClientThread) == 0) {
    traceWithEcho(work, consoleTls, "CipherSpec (%-32s) is considered WEAK and is not allowed", name);
    return cipherSpecTooWeak;
  }
  traceWithEcho(work, consoleTls, "CipherSpec string resolved (%-32s) to (%-36.36s) Hex(%2s)", name,
                found->Suite.data(), found->Hex.data());
  traceWithEcho(work, consoleTls, "Returning protocol %u (%s)", found->Protocol,
                protocolName(found->Protocol));
  *row = found;
  return 0;
}

void traceCipherSpecRequirements(const Work* work) {
  traceWithEcho(work, consoleTls, "CipherSpec Requirements: FIPS(%s) MinimumSuiteBLevel(%d)",
                trueOrFalse(state.bFipsRequired), state.MinimumSuiteBLevel.load());
}

std::int32_t cciSslSetCipherSpecs(Work* work, CONV* conversation, std::optional<std::string_view> cipherSpec,
                                  htv::Handle handle) {
  if (conversation == nullptr) return rrxError2(&work->Error, internalError);
  traceCipherSpecRequirements(work);
  const Attributes target{work, conversation, handle};
  return cipherSpec ? setForChannel(target, *cipherSpec) : setForEnvironment(target);
}

}  // namespace kx
