// The part of a put or a get in which message properties travel.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <span>

#include "lib/client/flows/reply_reader.h"

namespace kx {

// What travels in place of a message handle.
constexpr KXHMSG propertiesFollow = 1;  // also a bit of a handle that comes back
constexpr KXHMSG propertiesWelcome = 2;

// One flow's use of the session's buffer for the part.
class PropertyPart {
 public:
  explicit PropertyPart(VerbCall& call) : call_(call) {}
  ~PropertyPart();
  PropertyPart(const PropertyPart&) = delete;
  PropertyPart& operator=(const PropertyPart&) = delete;

  void read(ReplyReader& reply);
  bool hasCome() const { return hasCome_; }
  // Once the reply is complete. Where no part has come, the handle is left without properties.
  void giveTo(KXHMSG handle, const KXMD& descriptor);

 private:
  VerbCall& call_;
  bool hasCome_ = false;
  std::span<char> part_;  // empty also when there was no storage for it
};

}  // namespace kx
