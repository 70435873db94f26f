// A conversation over a local link, below the verbs.
#pragma once

#include <cstdio>
#include <cstring>

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/conversation_results.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

// Owns one conversation block together with the work area and configuration that every call on it
// needs. The constructor allocates the block and the destructor frees it, hence no copies. Tests
// may change the public config before initiate or listen, and read received or errorText
// afterwards.
class LinkConversation {
 public:
  // An LU 6.2 conversation has the TP name QM1.
  explicit LinkConversation(kx::TransportKind transportType) {
    work.Flags = kx::workClientThread;
    config.TransportType = transportType;
    config.QMgrName[0] = '*';
    kx::setField(config.Lu62.TpName, "QM1");
    if (kx::cccAllocConversation(&work, &config, &block, &work.Error) != 0) std::abort();
    block->SecureType = kx::securePlain;
  }
  ~LinkConversation() { kx::cccFreeMem(&work, block, kx::sessionEndFreeOptions); }
  LinkConversation(const LinkConversation&) = delete;
  LinkConversation& operator=(const LinkConversation&) = delete;

  std::int32_t initiate(std::string_view partner) {
    kx::setField(config.ConnectionName, partner);
    return kx::cccInitiateConversation(&work, &config, block, &transferState);
  }
  std::int32_t listen() { return block->Transport.Listen(&work, block, &config); }

  // Taken by value because cccSend gets a writable pointer; the caller's string stays unchanged
  // for a later comparison.
  std::int32_t send(std::string segment) {
    return kx::cccSend(&work, block, static_cast<std::uint32_t>(segment.size()), segment.data(), 0,
                       &transferState);
  }
  // The library allocates the segment, so it is copied and then given back to the block's memory.
  // When none came, received becomes empty and keeps nothing of an earlier call.
  std::int32_t receive() {
    std::uint32_t length = 0;
    char* segment = nullptr;
    const auto result = kx::cccReceive(&work, block, &length, &segment, &transferState);
    received = segment == nullptr ? "" : std::string(segment, length);
    kx::ccxFreeMem(&block->Memory, segment);
    return result;
  }

  // The pending error with its inserts.
  std::string errorText() const {
    const auto error = kx::pendingError(&block->Memory);
    char text[1000];
    std::snprintf(text, sizeof text, "%08X %d %d [%s][%s][%s]", static_cast<unsigned>(error.Code),
                  error.Numbers[0], error.Numbers[1], error.Texts[0], error.Texts[1], error.Texts[2]);
    return text;
  }

  kx::Work work;
  kx::TransportConfig config;
  kx::CONV* block = nullptr;
  std::uint32_t transferState = 0;
  std::string received;
};

// Its header states `stated` bytes, or the truth.
inline std::string segmentOf(std::size_t length, char filling = 'x', std::size_t stated = 0) {
  // The length must be at least 8, as the tag and the length word are written over the filling.
  // segmentOf(99, 'x', 100) gives 99 bytes that claim 100. A stated 0 means the true length.
  std::string segment(length, filling);
  const std::uint32_t word = __builtin_bswap32(static_cast<std::uint32_t>(stated != 0 ? stated : length));
  std::memcpy(segment.data(), "TSH ", 4);
  std::memcpy(segment.data() + 4, &word, sizeof word);
  return segment;
}
