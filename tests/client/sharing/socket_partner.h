// The other end of a shared socket: what it sends and reads, and one that answers by itself.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "lib/wire/protocol.h"
#include "tests/comms/tcp/loopback_partner.h"
#include "tests/comms/tcp/tcp_conversation.h"

// The codes as the protocol has them, apart from the library's own names.
enum ActionCode : std::uint32_t { actionStart = 1, actionEnd = 2, actionStarted = 8, actionNoMore = 9 };

// Copies the bytes as they lie in memory, which gives this order on a little-endian machine only.
inline std::string littleEndian(std::uint32_t value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
// Swaps first and then copies: 3 becomes 00 00 00 03.
inline std::string bigEndian(std::uint32_t value) {
  return littleEndian(__builtin_bswap32(value));
}
// Copies instead of casting, since the offset need not be aligned. The caller sees to it that four
// bytes follow the offset.
inline std::uint32_t bigEndianAt(std::string_view segment, std::size_t offset) {
  std::uint32_t value = 0;
  std::memcpy(&value, segment.data() + offset, sizeof value);
  return __builtin_bswap32(value);
}

// Five words, 20 bytes. The conversation comes first on the wire although the code comes first in
// the arguments, and the words are little-endian, unlike the numbers in the segment header.
inline std::string actionBody(std::uint32_t code, std::uint32_t conversation, std::uint32_t parameter1 = 0,
                              std::uint32_t parameter2 = 0) {
  return littleEndian(conversation) + littleEndian(0) + littleEndian(code) + littleEndian(parameter1) +
         littleEndian(parameter2);
}

// A segment of a conversation.
inline std::string memberSegment(std::uint32_t conversation, std::uint32_t request, std::string_view body,
                                 std::uint8_t type = kx::segmentMessage) {
  // The two numbers overwrite eight bytes behind the length with eight others, so the length that
  // makeSegment wrote stays right.
  return makeSegment(body, type, "TSHM").replace(8, 8, bigEndian(conversation) + bigEndian(request));
}
// A segment of the socket.
inline std::string socketSegment(std::uint8_t type, std::uint8_t flags = 0, std::string_view body = {}) {
  // This form has no conversation and request numbers, so the flags stand at their plain offset,
  // without the eight bytes that arrivalAt adds for TSHM.
  auto segment = makeSegment(body, type, "TSHC");
  segment[kx::tshFlags1] = static_cast<char>(flags);
  return segment;
}
inline std::string actionSegment(std::uint32_t code, std::uint32_t conversation = 0,
                                 std::uint32_t parameter1 = 0, std::uint8_t flags = 0) {
  return socketSegment(kx::segmentSocketAction, flags, actionBody(code, conversation, parameter1));
}

// What came in, without its header.
struct Arrival {
  std::string form;  // "TSHM", "TSHC", "TSH "; empty when the socket has ended
  std::uint32_t conversation = 0;
  std::uint32_t request = 0;
  std::uint8_t type = 0;
  std::uint8_t flags = 0;
  std::string body;

  bool ended() const { return form.empty(); }
  // Counts in words of four bytes, as actionBody lays them out: word 2, the code, is at bytes 8 to
  // 11. The body must reach that far, as nothing is checked here.
  std::uint32_t word(int number) const {  // of a socket action
    std::uint32_t value = 0;
    std::memcpy(&value, body.data() + 4 * number, sizeof value);
    return value;
  }
  std::uint32_t actionConversation() const { return word(0); }
  std::uint32_t action() const { return word(2); }
};

// Reads eight bytes for the form and the length, then the rest. The length counts the whole
// segment, so with a length of 48 another 40 bytes are read; it must be at least 8. Fewer than
// eight bytes at the start mean that the socket has ended, which yields an empty form.
inline Arrival arrivalAt(const LoopbackPartner& partner) {
  auto segment = partner.receive(8);
  if (segment.size() < 8) return {};
  segment += partner.receive(bigEndianAt(segment, 4) - 8);
  Arrival arrival;
  arrival.form = segment.substr(0, 4);
  std::size_t header = 0;
  if (arrival.form == "TSHM") {
    arrival.conversation = bigEndianAt(segment, 8);
    arrival.request = bigEndianAt(segment, 12);
    // The conversation and request numbers push the remaining fields eight bytes back.
    header = 8;
  }
  arrival.type = static_cast<std::uint8_t>(segment[header + kx::tshSegmentType]);
  arrival.flags = static_cast<std::uint8_t>(segment[header + kx::tshFlags1]);
  arrival.body = segment.substr(header + kx::tshLength);
  return arrival;
}

// Starts and ends conversations as it is asked to, and sends back what it gets. Closes the socket after the
// last conversation.
class EchoPartner {
 public:
  // The thread uses the socket at once, so socket_ must be initialised first; it is because it is
  // declared before thread_.
  explicit EchoPartner(LoopbackPartner socket) : socket_(std::move(socket)), thread_([this] { serve(); }) {}
  ~EchoPartner() {
    // Breaks off first, so that a thread waiting in a read comes back and can be joined.
    socket_.breakOff();
    thread_.join();
  }

  std::atomic<int> served{0};

 private:
  void serve() {
    // Conversation 1 is there from the beginning; the others are added by a start action.
    std::set<std::uint32_t> conversations{1};
    while (!conversations.empty()) {
      const auto arrival = arrivalAt(socket_);
      if (arrival.ended()) break;
      // Counted before the answer goes out, so whoever has the answer finds its segment counted.
      ++served;
      socket_.send(answerTo(arrival, conversations));
    }
    socket_.breakOff();
  }

  static std::string answerTo(const Arrival& arrival, std::set<std::uint32_t>& conversations) {
    if (arrival.form == "TSHM") {
      EXPECT_TRUE(conversations.contains(arrival.conversation));
      // Goes back under the same conversation and request, so it reaches the one who asked, but
      // with the default type whatever type came in.
      return memberSegment(arrival.conversation, arrival.request, arrival.body);
    }
    if (arrival.type == kx::segmentHeartbeat)
      return (arrival.flags & kx::flowAnswerExpected) != 0 ? socketSegment(kx::segmentHeartbeat) : "";
    const auto id = arrival.actionConversation();
    if (arrival.action() == actionStart) {
      // Starting a conversation that already runs fails the test.
      EXPECT_TRUE(conversations.insert(id).second);
      return memberSegment(id, 0, actionBody(actionStarted, id, 7, 8), kx::segmentSocketAction);
    }
    EXPECT_EQ(actionEnd, arrival.action());
    // Ending an unknown conversation fails the test. When the last one is erased, serve still
    // sends the answer and then leaves its loop.
    EXPECT_EQ(1U, conversations.erase(id));
    return (arrival.flags & kx::flowAnswerExpected) != 0 ? actionSegment(actionEnd, id) : "";
  }

  LoopbackPartner socket_;
  std::thread thread_;
};
