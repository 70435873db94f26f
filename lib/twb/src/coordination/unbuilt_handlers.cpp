// Stands in for the handlers that are not built yet: each drops its message.
#include "lib/twb/src/coordination/handlers.h"

namespace kx::twb::cm {

// A weak definition gives way to a strong one of the same function in the link, without a
// duplicate symbol error.
[[gnu::weak]] bool handleMapMessage(twbCMClientInstance&, ReceivedMessage&) {
  return false;
}
[[gnu::weak]] bool handleMapRemoved(twbCMClientInstance&, ReceivedMessage&) {
  return false;
}
[[gnu::weak]] bool handleStoreLocation(twbCMClientInstance&, ReceivedMessage&) {
  return false;
}
[[gnu::weak]] bool handleAcknowledgement(twbCMClientInstance&, ReceivedMessage&) {
  return false;
}
[[gnu::weak]] bool handleManagerRequest(twbCMClientInstance&, ReceivedMessage&) {
  return false;
}
[[gnu::weak]] void twbcm_cli_restore_maps(twbCMNode&) {}
[[gnu::weak]] void twbcm_cli_restore_topic_records(twbCMNode&) {}
// The result is a period, not a success flag, so even with nothing to monitor the caller gets the
// idle period back.
[[gnu::weak]] std::int32_t twbcm_cli_check_monitoring(twbCMClientInstance&) {
  return periods.idleMonitoringMilli;
}

}  // namespace kx::twb::cm
