// Whole records in a message: destinations, positions, statistics. A table says for each field where it lies,
// how it is held, how it travels and from which protocol version on:
//
//   constexpr twbCMFieldDescriptor table[] = {
//       TWBCM_FIELD(Record, count),
//       TWBCM_FIELD(Record, flag).as(WireType::byte),
//       TWBCM_FIELD(Record, addedLater).from(2603),
//       zeroField("notInThisRecord"),
//   };
#pragma once

#include <cstddef>
#include <forward_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/packets/packet_reader.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::cm {

// ---- Tables ----

enum class MemoryType : std::int16_t {
  none = 0,  // the record has no such field
  int32 = 1,
  int64 = 3,
  inlineText = 4,  // travels escaped
  text = 12,       // a pointer, as the next, `destinations` and `histogram` are; each may be null
  sharedMemory = 14,
  int16 = 15,
  destinations = 17,  // as many as the last integer of 16 or 32 bits before it says
  identifier = 24,    // 8 bytes, taken as a little-endian number
  histogram = 25,
  real = 26,  // a double
};

enum class WireType : std::int16_t {
  u32 = 1,  // of a double: its seconds in whole microseconds
  u64 = 3,
  inlineText = 4,
  text = 12,
  sharedMemory = 14,
  u16 = 15,
  byte = 16,
  destinations = 17,
  histogram = 25,
  real = 26,  // the bits of a double
};

inline constexpr std::int32_t oldestRecordVersion = 2500;
// Whatever the manager's version is.
inline constexpr std::int32_t recordVersion = 2603;

struct twbCMFieldDescriptor {
  MemoryType memory;
  std::uint16_t offset;
  std::uint16_t size;
  WireType wire;
  const char* name;
  std::int32_t minimumVersion = oldestRecordVersion;

  constexpr twbCMFieldDescriptor as(WireType other) const {
    return {memory, offset, size, other, name, minimumVersion};
  }
  constexpr twbCMFieldDescriptor from(std::int32_t version) const {
    return {memory, offset, size, wire, name, version};
  }
};

using FieldTable = std::span<const twbCMFieldDescriptor>;

template <typename Field>
consteval MemoryType memoryTypeOf() {
  using Pointee = std::remove_const_t<std::remove_pointer_t<Field>>;
  if constexpr (std::is_integral_v<Field> && sizeof(Field) > 1)
    return sizeof(Field) == 2   ? MemoryType::int16
           : sizeof(Field) == 4 ? MemoryType::int32
                                : MemoryType::int64;
  else if constexpr (std::is_same_v<Field, double>)
    return MemoryType::real;
  else if constexpr (std::is_same_v<Field, std::uint8_t[8]>)
    return MemoryType::identifier;
  else if constexpr (std::is_array_v<Field> && std::is_same_v<std::remove_extent_t<Field>, char>)
    return MemoryType::inlineText;
  else if constexpr (std::is_pointer_v<Field> && std::is_same_v<Pointee, char>)
    return MemoryType::text;
  else if constexpr (std::is_pointer_v<Field> && std::is_same_v<Pointee, vyrShmInfo>)
    return MemoryType::sharedMemory;
  else if constexpr (std::is_pointer_v<Field> && std::is_same_v<Pointee, vyrTxDestination>)
    return MemoryType::destinations;
  else if constexpr (std::is_pointer_v<Field> && std::is_same_v<Pointee, VyrLatencyReport>)
    return MemoryType::histogram;
  else
    static_assert(sizeof(Field) == 0, "no table can hold a field of this type");
}

// A field travels in its own width unless as() says otherwise.
template <typename Field>
consteval twbCMFieldDescriptor describeField(std::size_t offset, const char* name) {
  constexpr MemoryType memory = memoryTypeOf<Field>();
  return {memory, static_cast<std::uint16_t>(offset), sizeof(Field),
          memory == MemoryType::identifier ? WireType::u64 : static_cast<WireType>(memory), name};
}

#define TWBCM_FIELD(Record, member) \
  ::kx::twb::cm::describeField<decltype(Record::member)>(offsetof(Record, member), #member)

// Travels as 0, or as a missing text or record.
constexpr twbCMFieldDescriptor zeroField(const char* name, WireType wire = WireType::u32) {
  return {MemoryType::none, 0, 0, wire, name};
}

extern const FieldTable destinationTable;   // of vyrTxDestination
extern const FieldTable sharedMemoryTable;  // of vyrShmInfo
extern const FieldTable positionTable;      // of vyrStorePosition
extern const FieldTable histogramTable;     // of VyrLatencyReport

// ---- Records ----

// A failure shows in the writer.
void twbcm_encode_record(FieldTable table, const void* record, PacketWriter& out,
                         std::int32_t version = recordVersion);

// What the pointer fields of decoded records point to.
using DecodedPointees = std::forward_list<std::shared_ptr<void>>;

// False when the message ends early or a text exceeds its field; the record may be filled in part.
[[nodiscard]] bool twbcm_decode_record(FieldTable table, PacketReader& in, void* record,
                                       DecodedPointees& pointees, std::int32_t version = recordVersion);

// ---- Texts ----

// As XML; "*" when that would be longer than 1,023 characters.
std::string twbcm_escape_text(std::string_view text);

// The pieces between commas, without empty ones.
std::vector<std::string> twbcm_split_list(std::string_view text);

}  // namespace kx::twb::cm
