// A partner that says what a test wants, also what no queue manager would say.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "tests/comms/tcp/loopback_partner.h"
#include "tests/queuemanager/raw_client.h"
#include "tests/queuemanager/wire.h"

constexpr std::uint8_t errorFlag = 0x02;
constexpr std::uint8_t closeFlag = 0x08;

// A segment with a right header, which a test may spoil afterwards.
inline std::string partnerSegment(std::uint8_t type, std::uint8_t flags = 0, std::string_view data = {}) {
  standin::SegmentHeader header;
  header.length = __builtin_bswap32(static_cast<std::uint32_t>(sizeof header + data.size()));
  header.type = type;
  header.flags = flags;
  header.ccsid = 850;
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(data);
}

// A STATUS that tells why.
inline std::string partnerStatus(std::int32_t code, std::uint8_t flags = errorFlag) {
  const standin::StatusData data{.code = code};
  return partnerSegment(5, flags, {reinterpret_cast<const char*>(&data), sizeof data});
}

inline std::uint8_t typeOf(const std::string& segment) {
  return static_cast<std::uint8_t>(segment[9]);
}
inline std::uint8_t flagsOf(const std::string& segment) {
  return static_cast<std::uint8_t>(segment[10]);
}

inline standin::InitialData initialDataIn(const std::string& segment) {
  standin::InitialData data{};
  std::memcpy(&data, segment.data() + sizeof(standin::SegmentHeader),
              std::min(segment.size() - sizeof(standin::SegmentHeader), sizeof data));
  return data;
}

using InitialDataEdit = std::function<void(standin::InitialData&)>;

// Gives the client's initial data back, with the edit's changes.
inline std::string answerTo(const std::string& proposal, std::uint8_t flags = 0,
                            const InitialDataEdit& edit = {}) {
  auto data = initialDataIn(proposal);
  std::memcpy(data.queueManagerName, "PARTNER", 7);
  if (edit) edit(data);
  const auto length = proposal.size() - sizeof(standin::SegmentHeader);
  return partnerSegment(1, flags, {reinterpret_cast<const char*>(&data), length});
}

// Serves one client. It asks the script what to answer to each segment: "" says nothing, none closes the
// socket.
class ScriptedPartner {
 public:
  using Script = std::function<std::optional<std::string>(const std::string& segment)>;

  explicit ScriptedPartner(Script script) : script_(std::move(script)), thread_([this] { serve(); }) {}
  ~ScriptedPartner() {
    { const raw::Client nobody(listener_.port()); }  // in place of a client that never came
    received();
  }

  std::string address() const { return listener_.address(); }

  // All segments that the client sent until it closed the socket, for which this waits.
  const std::vector<std::string>& received() {
    if (thread_.joinable()) thread_.join();
    return received_;
  }

 private:
  void serve() {
    const LoopbackPartner client(listener_.accept());
    for (;;) {
      auto segment = client.receive(sizeof(standin::SegmentHeader));
      if (segment.size() < sizeof(standin::SegmentHeader)) return;
      std::uint32_t length;
      std::memcpy(&length, segment.data() + 4, sizeof length);
      segment += client.receive(__builtin_bswap32(length) - segment.size());
      received_.push_back(segment);
      const auto answer = script_(segment);
      if (!answer || !client.send(*answer)) return;
    }
  }

  LoopbackListener listener_;
  Script script_;
  std::vector<std::string> received_;
  std::thread thread_;
};
