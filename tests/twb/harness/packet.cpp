/*
 * Turns a Packet into bytes and back. The layout is a common header, a part that depends on the
 * type, the options if there are any, and the payload; encode and decode walk through it in the
 * same order. The two bytes at ChecksumOffset hold a checksum on raw IP and the packet's length on
 * other carriers. That is why seal and decodeChecked need the carrier, and how takePacket finds
 * the end of a packet in a stream.
 */
#include "tests/twb/harness/packet.h"

#include <algorithm>

#include "tests/twb/harness/options.h"

namespace harness {
namespace {

// After two ports of two bytes each, the type and the options byte.
constexpr std::size_t ChecksumOffset = 6;
constexpr std::size_t OptionHead = 4;
// Set in the type byte of the final option. What remains of the byte is the type.
constexpr std::uint8_t LastOption = 0x80;

void require(bool condition, const char* complaint) {
  if (!condition) throw Malformed(complaint);
}

// Adds the bytes as 16-bit words, high byte first; an odd last byte counts as a high one. Folding
// is repeated because it can carry again: 0x1FFFF becomes 0x10000 and then 1.
std::uint16_t onesComplementSum(std::string_view bytes) {
  std::uint64_t sum = 0;
  const auto* byte = reinterpret_cast<const unsigned char*>(bytes.data());
  for (std::size_t place = 0, size = bytes.size(); place < size; ++place) {
    sum += place % 2 == 0 ? byte[place] << 8 : byte[place];
  }
  while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
  return sum;
}

// Family 1 is IPv4, 2 is IPv6. The word between family and address is reserved in some places and
// carries a destination id in others.
Bytes encodeAddress(const std::string& text, std::uint16_t word = 0) {
  const Bytes address = addressBytes(text);
  return u16(address.size() == 4 ? 1 : 2) + u16(word) + address;
}

// Without a place for the word, the caller declares it reserved, and then it must be 0.
std::string decodeAddress(Reader& in, std::uint16_t* word = nullptr) {
  const std::uint16_t family = in.u16();
  require(family == 1 || family == 2, "unknown address family");
  const std::uint16_t following = in.u16();
  require(word != nullptr || following == 0, "a reserved field is not 0");
  if (word != nullptr) *word = following;
  return addressText(in.take(family == 1 ? 4 : 16));
}

// An options byte that is set decides alone, even against the list of options. A decoded packet
// has one, so it follows what was received. Without it, data and spm packets carry a block even
// when it is empty.
bool carriesOptions(const Packet& packet) {
  if (packet.optionsByte) return (*packet.optionsByte & OptionsPresent) != 0;
  return packet.isData() || packet.type == Type::spm || !packet.options.empty();
}

std::uint8_t usualOptionsByte(const Packet& packet) {
  if (packet.isData() || packet.type == Type::spm) return OptionsPresent;
  return packet.options.empty() ? 0 : OptionsPresent | OptionsForNetwork;
}

Bytes encodeOptions(const std::vector<Option>& options) {
  Bytes all;
  for (const Option& option : options) {
    require(option.data.size() + OptionHead <= 255, "an option is too long");
    // Compares addresses, not contents, so that an equal option earlier in the list is not marked
    // as the last.
    const std::uint8_t mark = &option == &options.back() ? LastOption : 0;
    all += u8(static_cast<std::uint8_t>(option.type) | mark) + u8(option.data.size() + OptionHead) +
           u16(option.word) + option.data;
  }
  // The total counts this head too: one option with 4 bytes of data takes 8, so the total is 12.
  // An empty list is the head alone, marked as last.
  return u8(options.empty() ? LastOption : 0) + u8(OptionHead) + u16(all.size() + OptionHead) + all;
}

std::vector<Option> decodeOptions(Reader& packet) {
  // This first byte also steers the loop below: with the mark of the last option, none follows.
  std::uint8_t type = packet.u8();
  require((type & ~LastOption) == 0 && packet.u8() == OptionHead,
          "the options do not begin with their length");
  const std::size_t total = packet.u16();
  require(total >= OptionHead, "the options are shorter than their head");

  std::vector<Option> options;
  Reader in(packet.take(total - OptionHead));
  // The mark ends the loop, not the length. The check after it makes sure that both agree.
  while ((type & LastOption) == 0) {
    type = in.u8();
    const std::size_t length = in.u8();
    require(length >= OptionHead, "an option is shorter than its head");
    const std::uint16_t word = in.u16();
    options.push_back({static_cast<OptionType>(type & ~LastOption), in.bytes(length - OptionHead), word});
  }
  in.expectEnd();
  return options;
}

Bytes encodeFixedPart(const Packet& packet) {
  if (packet.isData()) return u32(packet.trail);
  if (packet.type == Type::spm) return u32(packet.trail) + u32(packet.lead) + encodeAddress(packet.source);
  return encodeAddress(packet.source, packet.destinationId) + encodeAddress(packet.group);
}

void decodeFixedPart(Reader& in, Packet& packet) {
  switch (packet.type) {
    case Type::odata:
    case Type::rdata: packet.trail = in.u32(); return;
    case Type::spm:
      packet.trail = in.u32();
      packet.lead = in.u32();
      packet.source = decodeAddress(in);
      return;
    case Type::nak:
    case Type::ncf:
    case Type::ack:
      // For an ncf the word is reserved and must be 0; a nak or ack keeps its destination id
      // there.
      packet.source = decodeAddress(in, packet.type == Type::ncf ? nullptr : &packet.destinationId);
      packet.group = decodeAddress(in);
      return;
  }
  // Reached by type bytes that match no case, since decode casts the byte without a check.
  throw Malformed("unknown packet type");
}

}  // namespace

bool Packet::has(OptionType wanted) const {
  return std::ranges::count(options, wanted, &Option::type) > 0;
}

// Gives the first of that type. The reference points into `options` and does not outlive a change
// of the list.
const Option& Packet::option(OptionType wanted) const {
  const auto found = std::ranges::find(options, wanted, &Option::type);
  if (found == options.end())
    throw Malformed("no option of type " + std::to_string(static_cast<int>(wanted)));
  return *found;
}

// Replaces in place, so the order on the wire stays; a new type goes to the end.
void Packet::set(const Option& option) {
  const auto found = std::ranges::find(options, option.type, &Option::type);
  if (found == options.end()) return options.push_back(option);
  *found = option;
}

void Packet::remove(OptionType unwanted) {
  std::erase_if(options, [&](const Option& option) { return option.type == unwanted; });
}

std::vector<OptionType> Packet::optionTypes() const {
  std::vector<OptionType> types;
  for (const Option& option : options) types.push_back(option.type);
  return types;
}

// The last two of the six gsi bytes are the port.
std::uint16_t Packet::repairPort() const {
  return Reader(std::string_view(gsi).substr(4)).u16();
}

// The packet's own number comes first: a nak for 7 with the list 9, 12 asks for 7, 9, 12. An ack's
// number is no request, so only its list counts.
std::vector<std::uint32_t> Packet::requested() const {
  std::vector<std::uint32_t> numbers;
  if (has(OptionType::nakList)) numbers = nakListOf(*this);
  if (type != Type::ack) numbers.insert(numbers.begin(), sequence);
  return numbers;
}

Bytes encode(const Packet& packet, Carrier carrier) {
  Bytes bytes = u16(packet.sourcePort) + u16(packet.destinationPort) + u8(static_cast<int>(packet.type)) +
                u8(packet.optionsByte.value_or(usualOptionsByte(packet))) + u16(0) + packet.gsi +
                u16(packet.payload.size()) + u32(packet.sequence) + encodeFixedPart(packet);
  if (carriesOptions(packet)) bytes += encodeOptions(packet.options);
  bytes += packet.payload;
  // Sealing comes last because it covers all the bytes. Data over UDP keeps the 0 written above,
  // which decodeChecked accepts.
  if (carrier != Carrier::udp || !packet.isData()) seal(bytes, carrier);
  return bytes;
}

// Checks the structure only and stores the checksum field unjudged; decodeChecked judges it.
Packet decode(std::string_view bytes) {
  Reader in(bytes);
  Packet packet;
  packet.sourcePort = in.u16();
  packet.destinationPort = in.u16();
  packet.type = static_cast<Type>(in.u8());
  packet.optionsByte = in.u8();
  packet.checksum = in.u16();
  packet.gsi = in.bytes(6);
  const std::size_t payloadLength = in.u16();
  packet.sequence = in.u32();
  decodeFixedPart(in, packet);
  if (carriesOptions(packet)) packet.options = decodeOptions(in);
  require(packet.isData() || payloadLength == 0, "only data packets have a payload");
  packet.payload = in.bytes(payloadLength);
  in.expectEnd();
  return packet;
}

Packet decodeChecked(std::string_view bytes, Carrier carrier) {
  Packet packet = decode(bytes);
  if (carrier == Carrier::rawIp) {
    require(hasRightChecksum(bytes), "wrong checksum");
  } else {
    const bool mayBeBlank = carrier == Carrier::udp && packet.isData();
    // A packet of 40 bytes must say 40 here; only data over UDP may say 0 instead.
    require(packet.checksum == bytes.size() || (mayBeBlank && packet.checksum == 0), "wrong length field");
  }
  return packet;
}

void seal(Bytes& packet, Carrier carrier) {
  if (packet.size() < ChecksumOffset + 2) return;
  // The field must be 0 while the sum is taken, or its old value would enter the new checksum.
  packet.replace(ChecksumOffset, 2, u16(carrier == Carrier::rawIp ? 0 : packet.size()));
  if (carrier != Carrier::rawIp) return;
  const std::uint16_t checksum = ~onesComplementSum(packet);
  // A 0 would mean that there is no checksum. In ones' complement 0xFFFF is also zero, so the sum
  // still comes out right.
  packet.replace(ChecksumOffset, 2, u16(checksum == 0 ? 0xFFFF : checksum));
}

// With the checksum included, the sum is all ones: 0x1234 for the rest and 0xEDCB for the field
// give 0xFFFF. The packet must reach at least to the field, which decodeChecked ensures by
// decoding first.
bool hasRightChecksum(std::string_view packet) {
  return packet.substr(ChecksumOffset, 2) != u16(0) && onesComplementSum(packet) == 0xFFFF;
}

// The stream must begin at the start of a packet. Nothing is removed until the packet is complete:
// of 50 bytes with a length of 40, the first 40 are returned and 10 stay.
std::optional<Bytes> takePacket(Bytes& stream) {
  if (stream.size() < ChecksumOffset + 2) return std::nullopt;
  const std::size_t length = Reader(std::string_view(stream).substr(ChecksumOffset)).u16();
  // A length of 0 would take nothing from the stream, and a caller that loops would never end.
  require(length >= ChecksumOffset + 2, "a packet in a stream is shorter than its length field");
  if (stream.size() < length) return std::nullopt;
  Bytes packet = stream.substr(0, length);
  stream.erase(0, length);
  return packet;
}

}  // namespace harness
