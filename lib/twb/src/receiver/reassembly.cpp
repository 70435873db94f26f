/*
 * Joins the pieces of messages, each message in one heap buffer. addPiece finds the entry by its
 * first packet or appends a new one, and moves it out of the queue once its byte count reaches the
 * total. ReceivedRanges turns overlaps away before the copy, so no byte counts twice.
 */
#include "lib/twb/src/receiver/reassembly.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace kx::twb::rx {
namespace {

constexpr std::uint64_t lifetimeMilli = 60000;

PieceResult::Outcome copyInto(Reassembly& message, const Piece& piece) {
  const auto length = static_cast<std::uint32_t>(piece.bytes.size());
  if (piece.total != message.total || !message.received.add(piece.offset, piece.offset + length))
    return PieceResult::refused;
  std::memcpy(message.buffer->area() + piece.offset, piece.bytes.data(), length);
  message.bytes += length;
  ++message.pieces;
  return PieceResult::stored;
}

PieceResult::Outcome startMessage(FragmentQueue& queue, const Piece& piece) {
  Reassembly message{piece.firstPacket, piece.total, allocateHeapBuffer(piece.total)};
  if (!message.buffer) return PieceResult::noMemory;
  // The outcome can be ignored: the total is the piece's own, and a message without ranges
  // overlaps nothing.
  copyInto(message, piece);
  queue.push_back(std::move(message));
  return PieceResult::stored;
}

}  // namespace

bool ReceivedRanges::add(std::uint32_t begin, std::uint32_t end) {
  const auto next = std::ranges::lower_bound(later_, begin, {}, &Range::begin);
  std::uint32_t& endBefore = next == later_.begin() ? fromStart_ : std::prev(next)->end;
  const bool hasNext = next != later_.end();
  if (begin < endBefore || (hasNext && end > next->begin)) return false;

  // With 0-100 and 200-300 held, adding 100-200 joins both: fromStart_ becomes 300 and the later
  // range is erased.
  const bool joinsBefore = begin == endBefore, joinsNext = hasNext && end == next->begin;
  if (joinsBefore) endBefore = joinsNext ? next->end : end;
  if (joinsBefore && joinsNext) later_.erase(next);
  if (!joinsBefore && joinsNext) next->begin = begin;
  if (!joinsBefore && !joinsNext) later_.insert(next, {begin, end});
  return true;
}

PieceResult addPiece(FragmentQueue& queue, const Piece& piece, double receiveTime, std::uint64_t now) noexcept
    try {
  // An index outlives the push_back, which may move the entries. For a new message it is the old
  // size, where startMessage puts the entry.
  const auto index = std::ranges::find(queue, piece.firstPacket, &Reassembly::firstPacket) - queue.begin();
  PieceResult result{index < std::ssize(queue) ? copyInto(queue[index], piece) : startMessage(queue, piece)};
  if (result.outcome != PieceResult::stored) return result;

  Reassembly& message = queue[index];
  message.expiry = now + lifetimeMilli;
  if (message.buffer->receiveTime == 0) message.buffer->receiveTime = receiveTime;
  if (message.bytes == message.total) {
    result.completed = std::move(message);
    queue.erase(queue.begin() + index);
  }
  return result;
} catch (const std::bad_alloc&) {
  return {PieceResult::noMemory};
}

}  // namespace kx::twb::rx
