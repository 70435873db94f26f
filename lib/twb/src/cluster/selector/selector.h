// The door through which the receiver reaches the message selector.
#pragma once

#include <memory>
#include <span>
#include <string>

struct vyrMessageProperty;
struct vyrMsgSelector;

namespace kx::twb::rx {

struct SelectorInfoRec;

inline std::shared_ptr<SelectorInfoRec> MsgSelCreate(const vyrMsgSelector&, std::string& reason) {
  reason = "Message selectors are not supported";
  return nullptr;
}
inline bool MsgSelEvaluate(SelectorInfoRec&, std::span<const vyrMessageProperty>) {
  return false;
}

}  // namespace kx::twb::rx
