/*
 * Turns records into message bytes and back by walking a table of field rows. Encoding loads each
 * field into a FieldValue by its memory type and writes it by its wire type; decoding reads by
 * wire type and then stores by memory type. Nested records pass through the same two walkers with
 * tables of their own. Neither names nor tags travel, so the order of the rows is the format, and
 * both ends must walk the same rows for the same version. Memory for decoded texts and nested
 * records belongs to the caller's list of pointees.
 */
#include "lib/twb/src/coordination/record_codec.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

// The eight bytes are copied straight into an integer, so the first byte becomes the lowest. With
// another byte order the same identifier would travel as a different number.
static_assert(std::endian::native == std::endian::little, "an identifier is taken as it lies in memory");

constexpr std::size_t longestEscapedText = 1023;
constexpr double microsecondsPerSecond = 1e6;
// Of its numbers and the lengths of its texts.
constexpr std::size_t shortestDestination = 49;

// Moving a row changes the message for both ends. The last row is skipped on both sides below
// version 2603, so a peer of version 2500 sees a destination that ends with backup_if_id.
constexpr twbCMFieldDescriptor destinationFields[] = {
    TWBCM_FIELD(vyrTxDestination, dest_address),
    TWBCM_FIELD(vyrTxDestination, dest_data_port),
    TWBCM_FIELD(vyrTxDestination, dest_repair_port),
    TWBCM_FIELD(vyrTxDestination, use_shared_memory),
    TWBCM_FIELD(vyrTxDestination, enable_standby),
    TWBCM_FIELD(vyrTxDestination, is_active),
    TWBCM_FIELD(vyrTxDestination, probe_timeout_milli),
    TWBCM_FIELD(vyrTxDestination, network_interface),
    TWBCM_FIELD(vyrTxDestination, shm_info),
    TWBCM_FIELD(vyrTxDestination, backup_network_interface),
    TWBCM_FIELD(vyrTxDestination, backup_in_use),
    TWBCM_FIELD(vyrTxDestination, primary_if_id),
    TWBCM_FIELD(vyrTxDestination, backup_if_id),
    TWBCM_FIELD(vyrTxDestination, lb_partition_id).from(2603),
};

// The rows with as() travel in one byte whatever their width in memory, so their values must fit a
// signed byte to come back unchanged.
constexpr twbCMFieldDescriptor sharedMemoryFields[] = {
    TWBCM_FIELD(vyrShmInfo, is_unicast).as(WireType::byte),
    TWBCM_FIELD(vyrShmInfo, size),
    TWBCM_FIELD(vyrShmInfo, name),
    TWBCM_FIELD(vyrShmInfo, fault_detection_policy).as(WireType::byte),
    TWBCM_FIELD(vyrShmInfo, single_sender).as(WireType::byte),
};

constexpr twbCMFieldDescriptor positionFields[] = {
    TWBCM_FIELD(vyrStorePosition, start_position), TWBCM_FIELD(vyrStorePosition, starttime),
    TWBCM_FIELD(vyrStorePosition, endtime),        TWBCM_FIELD(vyrStorePosition, stream_id),
    TWBCM_FIELD(vyrStorePosition, sequence),
};

constexpr twbCMFieldDescriptor histogramFields[] = {
    TWBCM_FIELD(VyrLatencyReport, elapsed),
    TWBCM_FIELD(VyrLatencyReport, mean),
};

// One field's value on its way between record and message. What is missing is 0, empty or null.
struct FieldValue {
  // Also carries the raw bits of a double or an identifier, not just integers.
  std::int64_t number = 0;
  std::string_view text;
  const void* pointee = nullptr;
};

// ---- Encoding ----

template <typename Value>
Value load(const char* place) {
  Value value;
  std::memcpy(&value, place, sizeof value);
  return value;
}

// Zero, negative and NaN all fail the comparison and give 0. The cap is applied before rounding,
// so the result fits 32 bits: 0.5 becomes 500000, while 5000 seconds would be 5000000000 and
// becomes 4294967295.
std::int64_t wholeMicroseconds(double seconds) {
  constexpr double most = std::numeric_limits<std::uint32_t>::max();
  return seconds > 0 ? std::llround(std::min(seconds * microsecondsPerSecond, most)) : 0;
}

FieldValue valueOf(const twbCMFieldDescriptor& row, const void* record) {
  const char* place = static_cast<const char*>(record) + row.offset;
  FieldValue value;
  switch (row.memory) {
    case MemoryType::none: break;
    case MemoryType::int16: value.number = load<std::int16_t>(place); break;
    case MemoryType::int32: value.number = load<std::int32_t>(place); break;
    case MemoryType::int64:
    case MemoryType::identifier: value.number = load<std::int64_t>(place); break;
    case MemoryType::real:
      // A double sent as u32 is converted to microseconds; otherwise its 64 bits are loaded
      // unchanged as an integer, with no rounding.
      value.number =
          row.wire == WireType::u32 ? wholeMicroseconds(load<double>(place)) : load<std::int64_t>(place);
      break;
    // The length is bounded by the field, so an array without a terminating zero is not read past
    // its end.
    case MemoryType::inlineText: value.text = {place, strnlen(place, row.size)}; break;
    case MemoryType::text:
      // A null pointer leaves the text empty, so null and empty look the same on the wire;
      // keepText turns both into null.
      if (const char* text = load<const char*>(place)) value.text = text;
      break;
    case MemoryType::sharedMemory:
    case MemoryType::destinations:
    case MemoryType::histogram: value.pointee = load<const void*>(place); break;
  }
  return value;
}

void encodeDestinations(const vyrTxDestination* array, std::int64_t count, PacketWriter& out,
                        std::int32_t version) {
  // A null array is announced as 0 whatever the count says. A count of -1 goes out as 4294967295
  // with nothing after it, which decodeField reads as negative and takes as 0.
  out.u32(array != nullptr ? static_cast<std::uint32_t>(count) : 0);
  for (std::int64_t index = 0; array != nullptr && index < count; ++index)
    twbcm_encode_record(destinationTable, &array[index], out, version);
}

void twbcm_encode_field(const twbCMFieldDescriptor& row, const FieldValue& value, PacketWriter& out,
                        std::int64_t count, std::int32_t version) {
  switch (row.wire) {
    case WireType::byte: return out.u8(static_cast<std::uint8_t>(value.number));
    case WireType::u16: return out.u16(static_cast<std::uint16_t>(value.number));
    case WireType::u32: return out.u32(static_cast<std::uint32_t>(value.number));
    case WireType::u64:
    case WireType::real: return out.u64(static_cast<std::uint64_t>(value.number));
    case WireType::inlineText: return writeLongText(out, twbcm_escape_text(value.text));
    case WireType::text: return writeLongText(out, value.text);
    // One byte says whether a record follows.
    case WireType::sharedMemory:
      out.u8(value.pointee != nullptr);
      if (value.pointee != nullptr) twbcm_encode_record(sharedMemoryTable, value.pointee, out, version);
      return;
    case WireType::destinations:
      return encodeDestinations(static_cast<const vyrTxDestination*>(value.pointee), count, out, version);
    case WireType::histogram:
      // Four bytes for none, but two in front of one.
      if (value.pointee == nullptr) return out.u32(0);
      out.u16(1);
      return twbcm_encode_record(histogramTable, value.pointee, out, version);
  }
}

// ---- Decoding ----

struct Decoding {
  PacketReader& in;
  DecodedPointees& pointees;
  std::int32_t version;

  // The list shares ownership of the array, so the returned pointer holds for as long as the
  // caller keeps the list, even after decoding has failed. Elements start out zeroed or
  // default-made, which covers rows that an older version skips.
  template <typename Element>
  Element* makeCleared(std::size_t count) const {
    const auto array = std::make_shared<std::vector<Element>>(count);
    pointees.push_front(array);
    return array->data();
  }
};

// With a count of 0 the pointee stays null. Otherwise decoding stops at the first element that
// fails, and the enclosing record does not receive the pointer, since twbcm_decode_record returns
// before storing it.
template <typename Record>
bool decodeNested(const Decoding& decoding, FieldTable table, std::size_t count, FieldValue& value) {
  if (count == 0) return true;
  Record* records = decoding.makeCleared<Record>(count);
  value.pointee = records;
  return std::all_of(records, records + count, [&](Record& record) {
    return twbcm_decode_record(table, decoding.in, &record, decoding.pointees, decoding.version);
  });
}

bool decodeField(const Decoding& decoding, const twbCMFieldDescriptor& row, FieldValue& value) {
  PacketReader& in = decoding.in;
  switch (row.wire) {
    // Widened with its sign: 0xFF becomes -1, not 255.
    case WireType::byte: value.number = static_cast<std::int8_t>(in.u8()); break;
    case WireType::u16: value.number = in.u16(); break;
    case WireType::u32: value.number = in.u32(); break;
    case WireType::u64:
    case WireType::real: value.number = static_cast<std::int64_t>(in.u64()); break;
    case WireType::inlineText:
    case WireType::text: {
      // The text is a view of the message, not a copy; twbcm_set_field copies it into the record
      // or into the pointees.
      const Bytes text = in.bytes(in.u32());
      value.text = {reinterpret_cast<const char*>(text.data()), text.size()};
      break;
    }
    case WireType::sharedMemory:
      // The comparison serves as the count, 1 or 0. A presence byte other than 1 means that no
      // record follows.
      return decodeNested<vyrShmInfo>(decoding, sharedMemoryTable, in.u8() == 1, value);
    case WireType::destinations: {
      const std::size_t count = static_cast<std::size_t>(std::max(static_cast<std::int32_t>(in.u32()), 0));
      // Checked before memory is taken, so that a false count cannot ask for a huge array. With
      // 490 bytes left at most 490 / 49 = 10 destinations are accepted.
      return count <= in.remaining() / shortestDestination &&
             decodeNested<vyrTxDestination>(decoding, destinationTable, count, value);
    }
    case WireType::histogram:
      return decodeNested<VyrLatencyReport>(decoding, histogramTable, in.u16() != 0, value);
  }
  return true;
}

template <typename Value>
void store(char* place, Value value) {
  std::memcpy(place, &value, sizeof value);
}

// The extra element stays zero from makeCleared and ends the string.
const char* keepText(const Decoding& decoding, std::string_view text) {
  if (text.empty()) return nullptr;
  char* copy = decoding.makeCleared<char>(text.size() + 1);
  text.copy(copy, text.size());
  return copy;
}

// False for a text that exceeds its field.
bool twbcm_set_field(const Decoding& decoding, const twbCMFieldDescriptor& row, const FieldValue& value,
                     void* record) {
  char* place = static_cast<char*>(record) + row.offset;
  // For none, the value has already been read from the message and is dropped here, which keeps
  // the reader in step with the rows.
  switch (row.memory) {
    case MemoryType::none: break;
    case MemoryType::int16: store(place, static_cast<std::int16_t>(value.number)); break;
    case MemoryType::int32: store(place, static_cast<std::int32_t>(value.number)); break;
    case MemoryType::int64:
    case MemoryType::identifier: store(place, value.number); break;
    case MemoryType::real:
      // The reverse of wholeMicroseconds: 500000 becomes 0.5. In the other case the number holds
      // the bits of the double and is stored as it is.
      if (row.wire == WireType::u32)
        store(place, static_cast<double>(value.number) / microsecondsPerSecond);
      else
        store(place, value.number);
      break;
    // One byte is needed for the terminating zero: a field of 16 takes 15 characters, and a text
    // of 16 makes decoding fail.
    case MemoryType::inlineText: copyText(place, row.size, value.text); return value.text.size() < row.size;
    case MemoryType::text: store(place, keepText(decoding, value.text)); break;
    case MemoryType::sharedMemory:
    case MemoryType::destinations:
    case MemoryType::histogram: store(place, value.pointee); break;
  }
  return true;
}

}  // namespace

// Set at compile time, so code that runs during static initialization elsewhere can already use
// the tables.
constinit const FieldTable destinationTable = destinationFields;
constinit const FieldTable sharedMemoryTable = sharedMemoryFields;
constinit const FieldTable positionTable = positionFields;
constinit const FieldTable histogramTable = histogramFields;

void twbcm_encode_record(FieldTable table, const void* record, PacketWriter& out, std::int32_t version) {
  std::int64_t count = 0;
  for (const twbCMFieldDescriptor& row : table) {
    if (version < row.minimumVersion) continue;
    const FieldValue value = valueOf(row, record);
    // Remembers the latest 16- or 32-bit integer as the length of a destinations array that may
    // follow. An integer row put between the two would be taken for the length instead.
    if (row.memory == MemoryType::int32 || row.memory == MemoryType::int16) count = value.number;
    twbcm_encode_field(row, value, out, count, version);
  }
}

bool twbcm_decode_record(FieldTable table, PacketReader& in, void* record, DecodedPointees& pointees,
                         std::int32_t version) {
  const Decoding decoding{in, pointees, version};
  for (const twbCMFieldDescriptor& row : table) {
    if (version < row.minimumVersion) continue;
    FieldValue value;
    // The reader is checked before the value is stored, so a field cut short leaves its place in
    // the record untouched. Fields decoded earlier keep their new values.
    if (!decodeField(decoding, row, value) || !in.ok() || !twbcm_set_field(decoding, row, value, record))
      return false;
  }
  return true;
}

std::string twbcm_escape_text(std::string_view text) {
  std::string escaped = xml_escape(text, true);
  // The limit applies to texts that escaping changed. A plain text of 2,000 characters passes
  // whole, but 1,020 characters with one ampersand grow to 1,024 and become the asterisk.
  return escaped == text || escaped.size() <= longestEscapedText ? escaped : "*";
}

std::vector<std::string> twbcm_split_list(std::string_view text) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    const std::size_t length = std::min(text.find(','), text.size());
    if (length > 0) pieces.emplace_back(text.substr(0, length));
    // Drops the piece and its comma. The last piece has no comma, so the step is capped at what is
    // left: "a,,b" gives "a" and "b" in three rounds.
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return pieces;
}

}  // namespace kx::twb::cm
