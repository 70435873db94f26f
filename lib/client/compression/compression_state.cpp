/*
 * Gives one compression or decompression at a time the use of a session's state and of a staging
 * buffer. A CompressionTurn takes the session's lock, makes the state and the buffer at their
 * first use, and lets the lock go when it ends; both stay with the session until freeCompression.
 * Callers look at result() first, since state() and staging() follow pointers that may be null
 * after a failure.
 */
#include "lib/client/compression/compression_state.h"

#include <algorithm>
#include <new>
#include <utility>

#include "lib/client/compression/compression_functions.h"
#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::size_t longestTlsRecord = 16284;
constexpr int receiveThreadsBuffer = 2;

MutexHandle lockOf(RSES* session) {
  xcsCreateThreadMutexSemX(&session->CompressionLock, 0, 0);
  return session->CompressionLock;
}

int directionOf(const Work* work) {
  return (work->Flags & workCompressionSlot) != 0 ? 1 : 0;
}

// Room for the longest segment of either direction, and for the few bytes by which coding may lengthen it.
std::size_t stagingSize(const RSES& session) {
  std::size_t segment = session.MaxSize;
  const CONV* conversation = session.Conversation;
  if (conversation != nullptr && conversation->SecureType == secureTls)
    segment = std::max({segment, std::size_t{conversation->MaxSize}, longestTlsRecord});
  // Covers zlib's growth of a thousandth and 12 bytes: 16284 bytes need 12 + 16284 + 16 + 1 =
  // 16313. The size stays what it was at the buffer's first use.
  return 12 + segment + segment / 1000 + 1;
}

void* allocate(std::size_t size) {
  void* block = nullptr;
  const auto code = xcsGetMemFn(0, componentCommunications, compressionCompressSegment, size, 0, &block);
  return code == rcOk ? block : nullptr;
}

// Runs under the session's lock, or two threads could each make a state and one would be lost.
CompressionState* stateOf(RSES* session) {
  if (session->Compressor != nullptr) return session->Compressor;
  void* block = allocate(sizeof(CompressionState));
  if (block != nullptr) session->Compressor = new (block) CompressionState;
  return session->Compressor;
}

bool isOnReceiveThread(const RSES& session) {
  const CONV* conversation = session.Conversation;
  return conversation != nullptr && conversation->pPrimaryConv != nullptr &&
         isReceiveThread(conversation->pPrimaryConv);
}

}  // namespace

// The hold is the first member, so the lock is taken before the agreed code is copied and is
// released last.
CompressionTurn::CompressionTurn(Work* work)
    : hold_(lockOf(work->pSess)),
      choices_(&work->pSess->Compression[directionOf(work)]),
      agreedMessageCode_(work->pSess->AgreedMessageCode) {
  RSES* session = work->pSess;
  state_ = hold_.result() == rcOk ? stateOf(session) : nullptr;
  if (state_ != nullptr) {
    staging_ = &state_->Staging[isOnReceiveThread(*session) ? receiveThreadsBuffer : directionOf(work)];
    if (staging_->data == nullptr) {
      staging_->size = stagingSize(*session);
      staging_->data = static_cast<char*>(allocate(staging_->size));
    }
    if (staging_->data != nullptr) return;
  }
  // Reached when the lock, the state or the buffer could not be had.
  result_ = rrxError2(&work->Error, channelNoStorage);
}

std::uint8_t CompressionTurn::partnersMessageCode() const {
  return choices_->MessageCode != KXCOMPRESS_NONE ? choices_->MessageCode : agreedMessageCode_;
}

// Takes no lock, so no turn may be running: it would go on with freed memory. The buffers go
// first, as their addresses are in the state.
void freeCompression(RSES* session) {
  CompressionState* state = std::exchange(session->Compressor, nullptr);
  if (state != nullptr) {
    for (const StagingBuffer& staging : state->Staging)
      xcsFreeMemFn(0, componentCommunications, 0, staging.data);
    xcsFreeMemFn(0, componentCommunications, 0, state);
  }
  if (session->CompressionLock != nullptr) xcsDestroyThreadMutexSem(&session->CompressionLock);
}

}  // namespace kx
