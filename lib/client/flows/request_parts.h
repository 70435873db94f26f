// What a request consists of, behind its headers. The parts are read where they lie when the request is sent,
// so they must stay there until then.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "lib/wire/protocol.h"
#include "lib/wire/structure_wire_forms.h"

namespace kx {

struct PutBuffer;
struct VerbCall;

struct RequestPart {
  enum class Kind { value, bytes, text, message, structure } kind;
  std::size_t length;
  const void* data = nullptr;
  std::int32_t value = 0;  // of a message: the number of its buffers
  void (*write)(const void* structure, char* wire, std::size_t length) = nullptr;
};

class RequestParts {
 public:
  static constexpr std::size_t mostParts = 13;  // a put one with everything needs them all

  void value(std::int32_t value) { add({RequestPart::Kind::value, sizeof value, nullptr, value}); }
  // Bytes that may go on in the next segment.
  void bytes(const void* data, std::size_t length) { add({RequestPart::Kind::bytes, length, data}); }
  // With fill up to the next multiple of 4.
  void text(std::string_view text) { add({RequestPart::Kind::text, text.size(), text.data()}); }
  // The data of a message, out of one buffer or several.
  void message(const PutBuffer* buffers, std::int32_t count, std::size_t length) {
    add({RequestPart::Kind::message, length, buffers, count});
  }
  // Put into the form that travels when it is sent, and never cut.
  template <typename Structure>
  void structure(const Structure& structure, std::size_t length) {
    add({RequestPart::Kind::structure, length, &structure, 0,
         [](const void* from, char* wire, std::size_t size) {
           toWire(*static_cast<const Structure*>(from), wire, size);
         }});
    longestStructure_ = std::max(longestStructure_, length);
  }

  std::span<const RequestPart> parts() const { return {parts_.data(), count_}; }
  // Of the whole request, with its headers and the fill of texts.
  std::size_t length() const { return length_; }
  std::size_t longestStructure() const { return longestStructure_; }

  bool isSecret = false;  // nothing of it stays in the buffer of its segments

 private:
  void add(const RequestPart& part) {
    parts_[count_++] = part;
    length_ += part.kind == RequestPart::Kind::text ? (part.length + 3) & ~std::size_t{3} : part.length;
  }

  std::array<RequestPart, mostParts> parts_;
  std::size_t count_ = 0;
  std::size_t length_ = verbHeaderLength;
  std::size_t longestStructure_ = 0;
};

// Sends the request of the verb in as many segments as it needs. `replyLength` tells the queue manager how
// long the reply may be, where it may be longer than the request. False when the verb has ended.
bool sendRequest(VerbCall& call, const RequestParts& parts, std::size_t replyLength = 0);

}  // namespace kx
