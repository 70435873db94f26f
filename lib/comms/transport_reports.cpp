/*
 * Turns a failed platform call into an error report on the conversation, with the inserts chosen
 * by the result code.
 */
#include "lib/comms/transport_reports.h"

#include <cstring>

#include "platform/common/text.h"

namespace kx {

std::string_view channelOrUnknown(const CONV* conversation) {
  // The length is bounded by the field, because a name that fills it has no null.
  const std::string_view name(conversation->ChannelName,
                              strnlen(conversation->ChannelName, sizeof conversation->ChannelName));
  return name.empty() ? "????" : trimmed(name, " ");
}

ResultCode reportCall(CONV* conversation, ResultCode code, const FailedCall& failed,
                      std::source_location place) {
  const auto partner = code == communicationsFailed ? std::string_view() : trimmed(failed.partner, " ");
  const auto last = code == hostNotAvailable ? channelOrUnknown(conversation) : failed.call;
  // The place is the caller's, so the report does not point here.
  return cciReportError2(&conversation->Memory, code,
                         {.number = {failed.error, failed.error}, .text = {partner, failed.transport, last}},
                         place);
}

}  // namespace kx
