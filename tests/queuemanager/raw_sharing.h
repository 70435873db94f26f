#pragma once

#include "tests/queuemanager/raw_session.h"

// The same client on a socket that conversations share.
namespace raw {

constexpr std::int32_t InputAndOutput = 0x1 | 0x10;

inline std::string bigEndian(std::int32_t value) {
  value = static_cast<std::int32_t>(htonl(static_cast<std::uint32_t>(value)));
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

// A segment of a conversation, filled up to a multiple of 4.
inline Bytes addressed(std::int32_t conversation, std::int32_t request, Bytes segment) {
  segment.resize((segment.size() + 3) / 4 * 4);
  segment.insert(segment.begin(), 8, 0);
  set(segment, 0,
      "TSHM" + bigEndian(static_cast<std::int32_t>(segment.size())) + bigEndian(conversation) +
          bigEndian(request));
  return segment;
}

inline Bytes action(std::int32_t number, std::int32_t conversation, std::uint8_t flags = 0,
                    std::int32_t first = 0, std::int32_t second = 0) {
  Bytes segment = raw::segment(12, flags, 48);
  set(segment, 0, "TSHC");
  set(segment, 28, conversation);
  set(segment, 36, number);
  set(segment, 40, first);
  set(segment, 44, second);
  return segment;
}

inline Bytes heartbeat(std::uint8_t flags) {
  Bytes segment = raw::segment(9, flags, 28);
  set(segment, 0, "TSHC");
  return segment;
}

// A client with a socket for several conversations, of which the first is connected.
class Sharing : public Client {
 public:
  explicit Sharing(standin::QueueManager& queueManager, std::uint8_t level = 13)
      : Client(queueManager.port()) {
    Bytes proposal = initialData(1);
    set(proposal, 156, 10);
    if (level == 9) {
      proposal[32] = 9;
      proposal.resize(188);
      set(proposal, 4, bigEndian(188));
    }
    Bytes answer = exchange(proposal);
    EXPECT_EQ(text(answer, 0, 4), "TSH ");
    EXPECT_EQ(number(answer, 156), 3);
    if (level == 13) connect(1);
  }

  void join(std::int32_t conversation) {
    Bytes answer = exchange(action(1, conversation, 0, 77, 88));
    Bytes expected = segment(12, 0, 48);
    set(expected, 28, conversation);
    set(expected, 36, 8);
    set(expected, 40, text(answer, 48, 8));
    expectBytes(answer, addressed(conversation, 0, expected));
  }

  void connect(std::int32_t conversation) {
    EXPECT_EQ(number(exchange(addressed(conversation, 0, connectRequest())), 44), 0);
  }

  std::int32_t open(std::int32_t conversation) {
    return number(exchange(addressed(conversation, 0, openRequest("Q", InputAndOutput))), 48);
  }
};

struct SharingManager : Running {
  SharingManager() : Running({.conversationsPerSocket = 3}) {}
};

}  // namespace raw
