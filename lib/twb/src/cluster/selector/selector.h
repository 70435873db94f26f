// The door through which the receiver reaches the message selector.
#pragma once

#include <memory>
#include <span>

struct vyrMessageProperty;
struct vyrMsgSelector;

namespace kx::twb::rx {

struct SelectorInfoRec;

// Null, with the reason cut to `errorText`, for a selector that is refused. The result points to nothing of
// the caller's, and its last holder frees it.
std::shared_ptr<SelectorInfoRec> MsgSelCreate(const vyrMsgSelector* selector, std::span<char> errorText);

// Whether a message with these properties is selected. Allocates nothing. It writes into the selector, so one
// thread at a time may call it.
bool MsgSelEvaluate(SelectorInfoRec& selector, std::span<const vyrMessageProperty> properties);

}  // namespace kx::twb::rx
