// What the receiver calls in place of the application's callbacks; `user` is the context.
#pragma once

#include "lib/twb/include/vyr_receiver.h"

namespace kx::twb::rx {

void mslj_on_packet(vyrPacket* packet, void* user);
void mslj_on_event(const vyrEvent* event, void* user);

}  // namespace kx::twb::rx
