/*
 * Fills in the report of a failed socket call and the partner's name that goes with it.
 */
#include "lib/comms/tcp/tcp_reports.h"

#include <cstring>

#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/text.h"

namespace kx {

ResultCode reportFailedCall(CONV* conversation, ResultCode code, std::int32_t error, std::string_view call,
                            std::string_view partner, std::source_location place) {
  return cciReportError2(&conversation->Memory, code,
                         {.number = {error, error}, .text = {partner, tcpName, call}}, place);
}

TcpPartnerText::TcpPartnerText(Work* work, CONV* conversation) {
  // PeerName is copied first and remains the text for a shared socket; for others
  // cciTcpGetNameandAddress is given the text to work on.
  std::memcpy(text, conversation->PeerName, sizeof text);
  if (!hasOption(conversation, convPrimary)) cciTcpGetNameandAddress(work, conversation, text);
}

}  // namespace kx
