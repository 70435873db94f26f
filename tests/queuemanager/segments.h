#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "tests/queuemanager/fault.h"
#include "tests/queuemanager/wire.h"

// Flows and the segments they travel in.
namespace standin {

enum SegmentType : std::uint8_t {
  SegmentInitial = 1,
  SegmentStatus = 5,
  SegmentSecurity = 6,
  SegmentUserIdentifier = 8,
  SegmentHeartbeat = 9,
  SegmentAuthentication = 10,
  SegmentRenegotiate = 11,
  SegmentSocketAction = 12,
  SegmentMessageAhead = 13,
  SegmentRequestMessages = 14,
  SegmentNotification = 15,  // from a client: a control flow
  SegmentStatistics = 16,
  FirstVerb = 0x81,
  LastVerb = 0x8F,
  FirstTransactionCall = 0xA1,
  LastTransactionCall = 0xAA,
  ReplyToVerb = 0x10,  // added to the request's type
};

enum SegmentFlag : std::uint8_t {
  FlagAnswerWanted = 0x01,
  FlagError = 0x02,
  FlagChannelEnds = 0x08,
  FlagFirst = 0x10,
  FlagLast = 0x20,
  FlagKeyIsReset = 0x40,
};

// A client broke the protocol; its connection ends.
struct ProtocolError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// A verb fails before it has done anything.
struct VerbRefused {
  std::int32_t reason;
};

inline void expect(bool right, const char* otherwise) {
  if (!right) throw ProtocolError(otherwise);
}

inline std::uint32_t bigEndian(std::uint32_t value) {
  return __builtin_bswap32(value);
}

inline bool isTransactionCall(std::uint8_t type) {
  return type >= FirstTransactionCall && type <= LastTransactionCall;
}
inline bool isVerb(std::uint8_t type) {
  return (type >= FirstVerb && type <= LastVerb) || isTransactionCall(type);
}

constexpr std::size_t fillAfter(std::size_t length) {
  return (4 - length % 4) % 4;
}

inline SegmentHeader headerOf(std::span<const std::uint8_t> segment) {
  SegmentHeader header;
  std::memcpy(&header, segment.data(), sizeof header);
  return header;
}

// One request: its first segment whole, then the data of the others.
struct Flow {
  std::uint8_t type = 0;
  std::span<const std::uint8_t> bytes;
  std::vector<std::size_t> cuts;  // where the data of the other segments begin
  bool isFilled = false;          // up to a multiple of 4, as on shared sockets
};

// Takes a request apart in order, and throws a ProtocolError where it is not laid out as it must be.
class FlowReader {
 public:
  explicit FlowReader(const Flow& flow, std::size_t start = FirstPart) : flow_(flow), at_(start) {}

  std::int32_t number() { return structure<std::int32_t>(); }

  // The first bytes of a structure, as many as its version has; the rest is zero.
  template <class T>
  T structure(std::size_t length = sizeof(T)) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memset(static_cast<void*>(&value), 0, sizeof value);
    std::memcpy(static_cast<void*>(&value), bytes(length).data(), length);
    return value;
  }

  // A structure of the application, which may have got its eye-catcher wrong.
  template <class T>
  T checked(const char* eyeCatcher, std::size_t length, std::int32_t reason) {
    T value = structure<T>(length);
    if (std::memcmp(value.eyeCatcher, eyeCatcher, 4) != 0) throw VerbRefused{reason};
    return value;
  }

  void expectUncut(std::size_t length) const;  // before a structure that must stay in one segment

  std::span<const std::uint8_t> bytes(std::size_t length);

  // A text with the zeros that fill it up to a multiple of 4. It must lie where its descriptor says, counted
  // from the start of the structure that holds the descriptor.
  std::string text(const StringDescriptor& text, std::size_t structure);

  std::int32_t versionAhead() const;  // the second word of the structure that comes next
  std::size_t position() const { return at_; }
  void expectEnd();

 private:
  void fill(std::size_t length);
  std::size_t segmentStart() const;

  const Flow& flow_;
  std::size_t at_;
};

// Writes a reply and cuts it into segments on the way.
class ReplyWriter {
 public:
  ReplyWriter(std::uint8_t type, std::uint16_t ccsid, std::size_t segmentSize);

  void bytes(const void* data, std::size_t length);
  void number(std::int32_t value) { bytes(&value, sizeof value); }
  void text(std::string_view value);  // filled up to a multiple of 4

  struct Place {
    std::size_t at = 0;      // in the bytes that go out
    std::size_t offset = 0;  // in the reply, which leaves the headers of further segments out
  };
  Place uncut(const void* data, std::size_t length);

  // Adds a text that a string descriptor in a structure written before returns.
  void returnText(Place structure, std::size_t descriptorOffset, std::int32_t room, std::string_view value,
                  const Fault& fault);

  std::size_t offset() const;
  void change(std::size_t at, std::int32_t value);

  Bytes finish();

 private:
  void nextSegment();
  std::size_t room() const { return segmentSize_ - (out_.size() - starts_.back()); }

  SegmentHeader header_;
  std::size_t segmentSize_;
  std::vector<std::size_t> starts_;
  Bytes out_;
};

// A segment that is a flow of its own: STATUS, HEARTBEAT, SECURITY, INITIAL.
Bytes singleSegment(std::uint8_t type, std::uint8_t flags, std::uint16_t ccsid, const void* data = nullptr,
                    std::size_t length = 0);

}  // namespace standin
