// The streams that feed a tier's topic receiver: it pauses with the last, and resumes or restarts with the
// next.
#pragma once

#include "lib/twb/src/cluster/tier/records.h"

namespace kx::twb::tier {

// The receiver's on_event; its user word is the PaxtReceiver. Every event goes on to the application.
void onTopicEvent(const vyrEvent* event, void* topic);

// False while a new stream would restart the topic before all that came up to its pause is processed.
bool paxtRxNewStreamCheck(const PaxtReceiver& topic, std::uint64_t streamId);

}  // namespace kx::twb::tier
