// One missing packet on its way through back-off, NAK, confirmation (NCF) and repair.
#pragma once

#include "lib/twb/src/receiver/stream.h"

namespace kx::twb::rx {

enum class NakState { NAK_BACKOFF, NAK_WAIT_NCF, NAK_WAIT_DATA };

// Times are those of the instance clock. Under the stream lock.
struct vyrNakElement {
  SequenceNumber sequence;
  NakState state = NakState::NAK_BACKOFF;
  std::uint64_t created = 0;
  std::uint64_t timer = 0;  // when it acts next
  std::uint64_t nakTime = 0;
  std::uint64_t deadline = never;
  std::uint64_t delayEventTime = never;  // also once the delay is reported
  std::uint32_t ncfRetries = 0;
  std::uint32_t dataRetries = 0;
  std::uint8_t seen = 0;  // what was overheard since its last step
  std::uint64_t seenTime = 0;

  std::uint32_t retries() const { return ncfRetries + dataRetries; }
};

// What a step needs besides the element and its stream.
struct NakContext {
  const RxAdvanced& settings;
  std::uint64_t now;
  Logger logger = nullptr;
  bool logsInDetail = false;
};

enum class NakStep { retire, wait, sendNak };

// `seen` is what was overheard about the packet before it was missed.
vyrNakElement makeNakElement(SequenceNumber sequence, std::uint8_t seen, vyrRxStream& stream,
                             const NakContext& context);

NakStep check_nak_element(vyrNakElement& element, vyrRxStream& stream, const NakContext& context);

// Counts an element whose packet has come or was passed by the trail.
void countOvertaken(const vyrNakElement& element, vyrRxStream& stream, std::uint64_t now);

// Moves the stream's time-outs towards three times what repairs took, once there are enough samples.
void adaptTimeouts(vyrRxStream& stream, const NakContext& context);

}  // namespace kx::twb::rx
