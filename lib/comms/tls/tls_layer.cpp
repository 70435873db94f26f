#include "lib/comms/tls/tls_layer.h"

#include "lib/comms/tls/tls_operations.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

void cciSslBindOperations(CONV* conversation) {
  conversation->Secure = {
      .EnableWeakCipherSpecs = cciSslEnableWeakCipherSpecs,
      .LoadToolkit = cciSslLoadToolkit,
      .OpenEnvironment = cciSslOpenEnvironment,
      .SetKeyRepository = cciSslSetKeyRepository,
      .SetCrlDistributionPoints = cciSslSetCrlDistributionPoints,
      .SetLdapServers = cciSslSetLdapServers,
      .SetValidationPolicy = cciSslSetValidationPolicy,
      .SetCryptoHardware = cciSslSetCryptoHardware,
      .SetFipsRequired = cciSslSetFipsRequired,
      .SetSuiteB = cciSslSetSuiteB,
      .InitEnvironment = cciSslInitEnvironment,
      .SecureConversation = cciSslSecureConversation,
      .CheckConversation = cciSslCheckConversation,
      .SecureSend = cciSslSecureSend,
      .SecureReceive = cciSslSecureReceive,
      .CloseSecureSocket = cciSslCloseSecureSocket,
      .NullOperation = cciSslNullOperation,
      .ResetSecretKey = cciSslResetSecretKey,
      .SetOcspChecking = cciSslSetOcspChecking,
      .SetOcspUrl = cciSslSetOcspUrl,
  };
}

std::int32_t cciSslAcceptHandshake(Work* work, CONV* conversation) {
  conversation->SecureType = secureTls;
  if (const auto result = conversation->pSslBindHook(work, conversation); result != 0) return result;
  std::int32_t exists = 0;
  if (const auto result = cciSslEnableWeakCipherSpecs(work, conversation, tlsSetUpBegins, &exists);
      result != 0)
    return result;
  if (const auto result = conversation->pSslSetupHook(work, conversation, exists); result != 0) {
    rriCommsError(work, &conversation->Memory, result);
    rrxReportError(&work->Error);
    return result;
  }
  return cciSslOpenSecureSocket(work, conversation, SocketEnd::inbound);
}

}  // namespace kx
