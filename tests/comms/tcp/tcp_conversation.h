// A TCP/IP conversation with a partner on loopback.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/transport_config.h"
#include "lib/wire/protocol.h"
#include "platform/channel/thread_work_area.h"
#include "tests/comms/tcp/loopback_partner.h"

// Builds a header of zeros, fills in eye catcher, length, byte order and type, and appends the
// body. The eye catcher must have four characters, as a longer or shorter one would change the
// header's size and shift the fields.
inline std::string makeSegment(std::string_view body, std::uint8_t type = kx::segmentMessage,
                               std::string_view eyeCatcher = "TSH ") {
  const std::size_t header = eyeCatcher == "TSHM" ? kx::tshmLength : kx::tshLength;
  std::string segment(header, '\0');
  segment.replace(0, 4, eyeCatcher);
  // Counts header and body, and is swapped to big-endian although the segment declares
  // little-endian in its byte order field.
  const std::uint32_t length = __builtin_bswap32(static_cast<std::uint32_t>(header + body.size()));
  std::memcpy(segment.data() + kx::tshSegmentLength, &length, sizeof length);
  // In the longer TSHM header these two fields lie further back by the difference in length; for
  // other eye catchers the offset added is 0.
  segment[header - kx::tshLength + kx::tshByteOrder] = kx::byteOrderLittleEndian;
  segment[header - kx::tshLength + kx::tshSegmentType] = static_cast<char>(type);
  return segment.append(body);
}

// Fixture that owns one conversation at a time. The order is allocate(), initiate(), then accept()
// on the listener; send() and receive() need the conversation to exist.
class TcpConversation : public testing::Test {
 protected:
  TcpConversation() {
    work.Flags = kx::workClientThread;
    config.TransportType = kx::transportTcp;
    config.QMgrName[0] = '*';
  }
  // Runs before the members are destroyed, so the work area is still valid for the release.
  ~TcpConversation() override { free(); }

  void free() {
    // The pointer is cleared as it is handed over, so a second free(), or the destructor after it,
    // does nothing.
    if (conversation != nullptr)
      kx::cccFreeMem(&work, std::exchange(conversation, nullptr), kx::sessionEndFreeOptions);
  }

  void allocate() {
    // Lets a test call connect() repeatedly without losing the former conversation.
    free();
    ASSERT_EQ(0, kx::cccAllocConversation(&work, &config, &conversation, &work.Error));
    conversation->SecureType = kx::securePlain;
    // Padded with blanks to 20 characters, because the copy takes the whole field and adds no
    // terminator.
    std::memcpy(conversation->ChannelName, "TO.PARTNER          ", sizeof conversation->ChannelName);
    conversation->Tcp.Flags = 0;  // names are looked up only where a test wants it
  }

  std::int32_t initiate(std::string_view connectionName) {
    // copy() writes no final zero, so without this a shorter name would keep the tail of a longer
    // one before it.
    std::memset(config.ConnectionName, 0, sizeof config.ConnectionName);
    connectionName.copy(config.ConnectionName, sizeof config.ConnectionName);
    return kx::cccInitiateConversation(&work, &config, conversation, &transferState);
  }

  // Opens the conversation, with the partner at its other end.
  void connect() {
    allocate();
    ASSERT_EQ(0, initiate(listener.address())) << errorText();
    // Accepting after initiate() works on one thread, since the system completes a loopback
    // connection while it is still queued at the listener.
    partner = LoopbackPartner(listener.accept());
  }

  std::int32_t send(const std::string& segment) {
    const auto length = static_cast<std::uint32_t>(segment.size());
    char* block = nullptr;
    // The segment is sent from a block of the conversation's own memory, released again whether or
    // not the send succeeded.
    kx::ccxAllocMem(&conversation->Memory, kx::MemoryKind::segment, length, &block);
    std::memcpy(block, segment.data(), length);
    const auto result = kx::cccSend(&work, conversation, length, block, 0, &transferState);
    kx::ccxFreeMem(&conversation->Memory, block);
    return result;
  }

  std::int32_t receive() {
    std::uint32_t length = 0;
    char* segment = nullptr;
    const auto result = kx::cccReceive(&work, conversation, &length, &segment, &transferState);
    // Copied before the block is released. Without a segment received becomes empty, so no earlier
    // one is mistaken for a new one.
    received = segment == nullptr ? "" : std::string(segment, length);
    kx::ccxFreeMem(&conversation->Memory, segment);
    return result;
  }

  // The conversation's pending error with its inserts.
  std::string errorText() const {
    const auto error = kx::pendingError(&conversation->Memory);
    char code[16];
    // Eight hexadecimal digits, then two decimal numbers and three texts, as in "20009209 0 0
    // [...][TCP/IP][TO.PARTNER]".
    std::snprintf(code, sizeof code, "%08X", static_cast<unsigned>(error.Code));
    return std::string(code) + " " + std::to_string(error.Numbers[0]) + " " +
           std::to_string(error.Numbers[1]) + " [" + error.Texts[0] + "][" + error.Texts[1] + "][" +
           error.Texts[2] + "]";
  }

  kx::Work work;
  kx::TransportConfig config;
  kx::CONV* conversation = nullptr;
  std::uint32_t transferState = 0;
  std::string received;
  LoopbackListener listener;
  LoopbackPartner partner;
};
