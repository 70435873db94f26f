#include "lib/client/flows/property_part.h"

#include <cstring>

#include "lib/client/properties/message_properties.h"

namespace kx {

PropertyPart::~PropertyPart() {
  rmpTrimPropBuffer(call_.work);
}

void PropertyPart::read(ReplyReader& reply) {
  PropertyPartHeader header;
  reply.copy(&header, sizeof header);
  if (call_.failed()) return;
  if (header.length < static_cast<std::int32_t>(sizeof header) || header.length > largestMessageLength)
    return reply.refuse();

  hasCome_ = true;
  const auto length = static_cast<std::size_t>(header.length);
  char* part = rmpAllocPropBuffer(call_.work, length);
  if (part == nullptr) {
    reply.skip(length - sizeof header);
    return;
  }
  std::memcpy(part, &header, sizeof header);
  reply.copy(part + sizeof header, length - sizeof header);
  part_ = {part, length};
}

void PropertyPart::giveTo(KXHMSG handle, const KXMD& descriptor) {
  rmpSetReceivedProps(call_.connection, part_, handle, &descriptor, nullptr, call_.compCode, call_.reason);
  if (hasCome_ && part_.empty()) notePropertiesDropped(call_.compCode, call_.reason);
}

}  // namespace kx
