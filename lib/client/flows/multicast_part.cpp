#include "lib/client/flows/multicast_part.h"

#include <algorithm>
#include <cstring>

#include "lib/client/records/session_record.h"

namespace kx {
namespace {

constexpr std::size_t lengthWithHeader = 12;  // eye-catcher, version, length

constexpr std::size_t groupAddress = 124;
constexpr std::size_t groupAddressLength = 264;

}  // namespace

MulticastPart skipMulticastPart(ReplyReader& reply, const RSES& session) {
  if ((session.CapabilityFlags3 & capability3Sharing) == 0) return {};
  const std::size_t place = reply.skip(sizeof(std::int32_t));
  if (const std::int32_t version = reply.number(); version == 0) return {};
  const std::int32_t length = reply.number();
  if (length < static_cast<std::int32_t>(lengthWithHeader) || length > largestMessageLength) {
    reply.refuse();
    return {};
  }
  reply.skip(length - lengthWithHeader);
  return {place, static_cast<std::size_t>(length)};
}

// The group address ends with a NUL in place of its blanks.
MulticastInformation multicastInformation(const ReplyReader& reply, const MulticastPart& part) {
  MulticastInformation information{};
  const std::size_t length = std::min(part.length, sizeof information.bytes);
  std::memcpy(information.bytes, reply.at(part.place, length), length);
  const std::string_view address(information.bytes + groupAddress, groupAddressLength);
  const std::size_t end = std::min(address.find_last_not_of(' ') + 1, address.size() - 1);
  information.bytes[groupAddress + end] = '\0';
  return information;
}

}  // namespace kx
