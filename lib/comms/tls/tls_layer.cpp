#include "lib/comms/tls/tls_layer.h"

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

std::int32_t cciSslBindOperations(Work* work, CONV* conversation) {
  MessageInserts inserts{
      .text = {std::string_view(conversation->ChannelName, sizeof conversation->ChannelName)}};
  if (work->pSess != nullptr && work->pSess->Definition != nullptr) {
    const auto& definition = work->pSess->Definition->Cd;
    inserts.text[0] = {definition.ChannelName, sizeof definition.ChannelName};
    inserts.text[1] = {definition.SSLCipherSpec, sizeof definition.SSLCipherSpec};
  }
  return cciReportError2(&conversation->Memory, cipherSpecNotUsable, inserts);
}

std::int32_t rssSetupSsl(Work* work, CONV* conversation, std::int32_t) {
  return cciSslBindOperations(work, conversation);
}

std::int32_t cciSslAcceptHandshake(Work*, CONV*) {
  return badDataReceived;
}

std::int32_t cciSslSecureEndComms(Work*, std::int32_t* unloaded) {
  *unloaded = 1;
  return 0;
}

}  // namespace kx
