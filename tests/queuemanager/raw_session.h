/*
 * Builds the requests that tests send and brings a connection to the point where it can open
 * queues. The builders start from a zeroed segment and set only the fields that differ from zero,
 * so a test can change single bytes afterwards. Running supplies the queue manager, and Session
 * does the handshake with it before its constructor returns.
 */
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "tests/queuemanager/queue_manager.h"
#include "tests/queuemanager/raw_client.h"

// Requests of a client at protocol level 13, and a session that is ready for verbs.
namespace raw {

// A queue manager with the queue Q, to which nothing wrong may be sent.
struct Running {
  explicit Running(standin::Options options = {}) : queueManager(std::move(options)) {
    queueManager.defineQueue("Q");
  }
  // Runs before the member is destroyed, so a test fails at its end if the queue manager has noted
  // a problem.
  ~Running() { EXPECT_EQ(queueManager.problems(), ""); }

  standin::QueueManager queueManager;
};

// A failed ASSERT leaves only this function, and the calling test goes on. The bytes are compared
// as int so that a mismatch prints numbers instead of characters.
inline void expectBytes(const Bytes& got, const Bytes& expected) {
  ASSERT_EQ(got.size(), expected.size());
  for (std::size_t i = 0; i < got.size(); ++i) ASSERT_EQ(int{got[i]}, int{expected[i]}) << "at offset " << i;
}

constexpr std::int32_t NoReason = 0;

inline Bytes initialData(std::uint32_t heartbeatInterval = 300) {
  Bytes bytes = segment(1, 0x01, 268);
  set(bytes, 28, "ID  ");
  bytes[32] = 13;
  bytes[33] = 0x25;
  bytes[38] = 50;
  set(bytes, 40, 32758);
  set(bytes, 44, 104857600);
  set(bytes, 48, 999999999);
  set(bytes, 52, "CLIENT.CHANNEL      ");
  bytes[72] = 0xD6;
  set(bytes, 74, std::string_view("\x52\x03", 2));
  set(bytes, 124, static_cast<std::int32_t>(heartbeatInterval));
  bytes[128] = 138;
  for (std::size_t at = 132; at < 150; ++at) bytes[at] = 0xFF;
  bytes[160] = 0x08;
  set(bytes, 176, "KXCC09000002");
  // The fill has to come first, as the next line overwrites its first two bytes. That line gives
  // the length 2 explicitly because its value contains a zero byte.
  for (std::size_t at = 236; at < 256; ++at) bytes[at] = 0xFF;
  set(bytes, 236, std::string_view("\x01\0", 2));
  set(bytes, 256, "twelve bytes");
  return bytes;
}

inline Bytes userIdentifier() {
  Bytes bytes = segment(8, 0x01, 160);
  set(bytes, 28, "UID ");
  set(bytes, 32, "TESTER                  ");
  set(bytes, 56, "tester                                                          ");
  return bytes;
}

inline Bytes connectRequest() {
  Bytes bytes = segment(0x81, 0x30, 376);
  set(bytes, 44, "STANDIN                                         ");
  set(bytes, 92, "raw client                  ");
  set(bytes, 120, 11);
  // The put reply of the first test expects this 11 again as the last byte of the accounting
  // token.
  bytes[155] = 11;
  set(bytes, 156, 3);
  set(bytes, 160, 0x100);
  set(bytes, 164, "FCNO");
  set(bytes, 168, 2);
  set(bytes, 172, 1);
  return bytes;
}

inline Bytes openRequest(std::string_view queue, std::int32_t options) {
  // Header, object descriptor, the options at 444 and the FOPA block of 28 bytes from 448 on: 476
  // in all.
  Bytes bytes = segment(0x83, 0x30, 44 + 400 + 4 + 28);
  set(bytes, 44, "OD  ");
  set(bytes, 48, 4);
  set(bytes, 52, 1);
  set(bytes, 56, queue);
  set(bytes, 44 + 376 + 8, 1024);
  set(bytes, 44 + 376 + 16, -3);
  set(bytes, 444, options);
  set(bytes, 448, "FOPA");
  set(bytes, 452, 1);
  set(bytes, 456, 28);
  return bytes;
}

// Fills the 364 bytes from 44 to 408, so the segment must be at least that long. The options of a
// put or get follow directly.
inline void setDescriptor(Bytes& bytes) {
  set(bytes, 44, "MD  ");
  set(bytes, 48, 2);
  set(bytes, 56, 8);
  set(bytes, 60, -1);
  set(bytes, 68, 546);
  set(bytes, 76, "KXSTR   ");
  set(bytes, 84, -1);
  set(bytes, 88, 2);
  set(bytes, 44 + 348, 1);
  set(bytes, 44 + 360, -1);
}

inline Bytes putRequest(std::int32_t handle, std::string_view data, std::int32_t options = 0) {
  // The data starts at 44 + 364 + 128 + 4 = 540, behind its own length at 536; "hello" makes a
  // segment of 545 bytes.
  Bytes bytes = segment(0x86, 0x30, 44 + 364 + 128 + 4 + data.size());
  set(bytes, 40, handle);
  setDescriptor(bytes);
  set(bytes, 408, "PMO ");
  set(bytes, 412, 1);
  set(bytes, 416, options);
  set(bytes, 536, static_cast<std::int32_t>(data.size()));
  set(bytes, 540, data);
  return bytes;
}

inline Bytes getRequest(std::int32_t handle, std::int32_t options = 0, std::int32_t room = 100) {
  // The request ends with the room for data at 480, the place where the reply has the length of
  // the message.
  Bytes bytes = segment(0x85, 0x30, 44 + 364 + 72 + 4);
  set(bytes, 40, handle);
  setDescriptor(bytes);
  set(bytes, 408, "GMO ");
  set(bytes, 412, 1);
  set(bytes, 416, options);
  set(bytes, 420, -1);  // waits without limit when it waits
  set(bytes, 480, room);
  return bytes;
}

inline Bytes closeRequest(std::int32_t handle) {
  Bytes bytes = segment(0x84, 0x30, 48);
  set(bytes, 40, handle);
  return bytes;
}

// For verbs that need nothing beyond the header, such as the disconnect 0x82 and the commit 0x8A.
inline Bytes plainRequest(std::uint8_t type) {
  return segment(type, 0x30, 44);
}

// Throws for the empty reply of a closed socket, so a lost connection does not pass as reason 0.
inline std::int32_t reason(const Bytes& reply) {
  return number(reply, 36);
}
inline std::int32_t handle(const Bytes& reply) {
  return number(reply, 40);
}

// The message of a get reply.
inline std::string data(const Bytes& reply) {
  // The number may be larger than what was sent, as with a truncated message, so the bytes present
  // set the limit. A negative one turns into a huge length and is limited the same way. A reply
  // shorter than 484 already throws here, before the subtraction could wrap around.
  std::size_t length = static_cast<std::size_t>(number(reply, 480));
  return std::string(text(reply, 484, std::min(length, reply.size() - 484)));
}

class Session : public Client {
 public:
  explicit Session(std::uint16_t port, std::uint32_t heartbeatInterval = 300) : Client(port) {
    // The order is fixed: initial data, user identifier, connect. The user identifier gets no
    // reply, so the next segment read belongs to the connect. A flag byte of 0 means that the
    // proposal was accepted.
    EXPECT_EQ(exchange(initialData(heartbeatInterval)).at(10), 0);
    send(userIdentifier());
    EXPECT_EQ(reason(exchange(connectRequest())), NoReason);
  }

  std::int32_t open(std::string_view queue, std::int32_t options) {
    // The handle is valid only for this connection and goes into its later puts, gets and closes.
    Bytes reply = exchange(openRequest(queue, options));
    EXPECT_EQ(reason(reply), NoReason);
    return handle(reply);
  }
};

}  // namespace raw
