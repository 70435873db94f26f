// The wire between the hosts of a network. One thread copies each frame to the hosts that it is meant for, as
// the rule allows, and keeps a record of what was sent.
#pragma once

#include <memory>

#include "tests/twb/harness/host.h"
#include "tests/twb/harness/rules.h"

namespace harness {

using FrameTest = std::function<bool(const Frame&)>;

class Wire {
 public:
  explicit Wire(const std::vector<Host>& hosts);
  ~Wire();

  // Once this returns the old rule is called no more. Without a rule everything passes.
  void setRule(Rule rule);
  // No frame of any kind reaches or leaves a host that is cut off.
  void cutOff(int host, bool cut = true);

  // The record has each frame once, whatever became of it. Frames that are still on their way to the wire are
  // taken in first, so it holds all that was sent before the call.
  std::vector<Frame> frames(const FrameTest& wanted = nullptr);
  std::vector<Packet> packets(Type type);
  std::size_t count(Type type);
  // The first such frame of the record, which may be there already. It has been passed on, or dropped.
  std::optional<Frame> waitFor(const FrameTest& wanted, Duration limit = Patience);
  std::optional<Frame> waitFor(Type type, std::uint32_t sequence, Duration limit = Patience);
  void forget();
  // For long runs, whose record would fill the memory.
  void stopRecording();

  // Packets that the rule dropped on their way to that host.
  std::size_t dropped(Type type, int to);
  // Frames that came faster than the wire could take them. A test that counts packets expects 0.
  std::size_t overruns();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace harness
