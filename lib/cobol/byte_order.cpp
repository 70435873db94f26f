#include "lib/cobol/byte_order.h"

#include "lib/client/flows/structure_records.h"

namespace kx {
namespace {

void reverse(void* value, std::size_t width) {
  auto* bytes = static_cast<unsigned char*>(value);
  std::reverse(bytes, bytes + width);
}

// Does the step while the structure is in the library's order.
template <typename Structure, typename Step>
void swapAround(Structure* structure, ByteTurn turn, const Step& step) {
  if (structure == nullptr) return;
  if (!turn.back) zsbSwap<Structure>(structure, turn);
  step(lengthInUse<Structure>(structure->Version));
  if (turn.back) zsbSwap<Structure>(structure, turn);
}

// ---- Records ----

// A record is as long as its own version.
void zsbSwapAIRs(KXAIR* records, std::int32_t count, ByteTurn turn) {
  if (records == nullptr) return;
  auto* next = reinterpret_cast<char*>(records);
  for (; count > 0; --count) {
    auto* record = reinterpret_cast<KXAIR*>(next);
    swapAround(record, turn, [&](std::size_t length) { next += length; });
  }
}

// Of the fields that a put-message record may have, the feedback is the only integer.
void swapFeedback(const KXPMO& options) {
  const std::int32_t fields = options.PutMsgRecFields;
  auto* record = static_cast<char*>(recordsAt(&options, options.PutMsgRecOffset, options.PutMsgRecPtr));
  if (record == nullptr || (fields & KXPMRF_FEEDBACK) == 0) return;
  const std::size_t inFront = putMsgRecLength(fields & (KXPMRF_FEEDBACK - 1));
  for (std::int32_t left = options.RecsPresent; left > 0; --left, record += putMsgRecLength(fields))
    reverse(record + inFront, sizeof(KXMD::Feedback));
}

// The verb fills them only when the messages of a list have different outcomes.
template <typename Structure>
void swapResponses(const Structure& structure, ByteTurn turn) {
  if (!turn.back || turn.reason != KXRC_MULTIPLE_REASONS) return;
  KXResponseRecord* responses = recordsAt(&structure, structure.ResponseRecOffset, structure.ResponseRecPtr);
  if (responses == nullptr) return;
  for (std::int32_t i = 0; i < structure.RecsPresent; ++i) {
    zsbSwap(&responses[i].CompCode, turn);
    zsbSwap(&responses[i].Reason, turn);
  }
}

}  // namespace

void zsbSwapIntegers(void* structure, std::span<const Integers> integers, std::size_t length) {
  auto* start = static_cast<char*>(structure);
  for (const auto& [offset, count, width] : integers)
    for (std::size_t at = offset; at < offset + std::size_t{count} * width && at < length; at += width)
      reverse(start + at, width);
}

void zsbSwap(KXCNO* options, ByteTurn turn) {
  swapAround(options, turn, [&](std::size_t length) {
    if (length > offsetof(KXCNO, ClientConnPtr))
      zsbSwap(recordsAt(options, options->ClientConnOffset, options->ClientConnPtr), turn);
    if (length > offsetof(KXCNO, TlsConfigOffset))
      zsbSwap(recordsAt(options, options->TlsConfigOffset, options->TlsConfigPtr), turn);
    if (length > offsetof(KXCNO, SecurityParmsPtr))
      zsbSwap(recordsAt(options, options->SecurityParmsOffset, options->SecurityParmsPtr), turn);
  });
}

void zsbSwap(KXSCO* options, ByteTurn turn) {
  swapAround(options, turn, [&](std::size_t) {
    zsbSwapAIRs(recordsAt(options, options->AuthInfoRecOffset, options->AuthInfoRecPtr),
                options->AuthInfoRecCount, turn);
  });
}

void zsbSwap(KXOD* descriptor, ByteTurn turn) {
  swapAround(descriptor, turn, [&](std::size_t length) {
    if (length > offsetof(KXOD, RecsPresent)) swapResponses(*descriptor, turn);
  });
}

void zsbSwap(KXPMO* options, ByteTurn turn) {
  swapAround(options, turn, [&](std::size_t length) {
    if (length <= offsetof(KXPMO, RecsPresent)) return;
    swapFeedback(*options);
    swapResponses(*options, turn);
  });
}

void zsbSwap(KXCHARV* string, ByteTurn) {
  if (string != nullptr) zsbSwapIntegers(string, integersOf<KXCHARV>, sizeof *string);
}

void zsbSwap(std::int32_t* word, ByteTurn) {
  if (word != nullptr) reverse(word, sizeof *word);
}

void zsbSwap(KXHMSG* message, ByteTurn) {
  if (message != nullptr) reverse(message, sizeof *message);
}

void zsbSwap(std::span<std::int32_t> words, ByteTurn turn) {
  for (std::int32_t& word : words) zsbSwap(&word, turn);
}

void zsbSwapPropertyValue(std::int32_t type, void* value, std::int32_t length) {
  std::int32_t width = 0;
  switch (type) {
    case KXTYPE_INT16: width = 2; break;
    case KXTYPE_BOOLEAN:
    case KXTYPE_INT32:
    case KXTYPE_FLOAT32: width = 4; break;
    case KXTYPE_INT64:
    case KXTYPE_FLOAT64: width = 8; break;
    default: return;
  }
  if (value != nullptr && length >= width) reverse(value, static_cast<std::size_t>(width));
}

}  // namespace kx
