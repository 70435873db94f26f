/*
 * Reads the multicast definition from an open or subscribe reply and decides whether an object can
 * go on with it. While the reply is being read, just the place and length of the part are noted;
 * the definition is decoded from there when it is needed. For an object that is opened again it is
 * compared with the definition in the record, and a different road refuses the verb.
 */
#include "lib/client/flows/multicast_part.h"

#include <algorithm>
#include <cstring>

#include "lib/client/flows/reply_handles.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

constexpr std::size_t lengthWithHeader = 12;  // eye-catcher, version, length

// The part as it travels. Its integers are in this machine's order, whatever the partner's is.
struct DefinitionPart {
  char header[lengthWithHeader];
  char statisticsKey[48];
  char unread1[64];
  char groupAddress[264];  // padded with blanks
  char unread2[4];
  std::int32_t dataPort;
  std::int32_t minimalHistoryKBytes;
  std::int32_t ccsid;
  std::int32_t encoding;
  std::int32_t lateJoin;
  std::int32_t heartbeatMilli;
  MCPROP propertyControl;
  char unread3[8];
  std::int32_t statisticsInterval;
};
// The part is copied as raw bytes, so the layout has to be exact: 12 + 48 + 64 + 264 + 4 puts
// dataPort at 392.
static_assert(sizeof(DefinitionPart) == 432 && offsetof(DefinitionPart, dataPort) == 392);

MulticastInformation definitionIn(const ReplyReader& reply, const MulticastPart& place) {
  DefinitionPart part{};
  // A shorter part leaves the remaining members 0, and a longer one is cut. With 396 bytes the
  // port is there, but the ccsid is 0.
  const std::size_t length = std::min(place.length, sizeof part);
  std::memcpy(&part, reply.at(place.place, length), length);
  MulticastInformation definition{.DataPort = part.dataPort,
                                  .MinimalHistoryKBytes = part.minimalHistoryKBytes,
                                  .Ccsid = part.ccsid,
                                  .Encoding = part.encoding,
                                  .LateJoin = part.lateJoin,
                                  .HeartbeatMilli = part.heartbeatMilli,
                                  .PropertyControl = part.propertyControl,
                                  .StatisticsInterval = part.statisticsInterval};
  std::memcpy(definition.StatisticsKey, part.statisticsKey, sizeof definition.StatisticsKey);
  const std::string_view address(part.groupAddress, sizeof part.groupAddress);
  // For an address of blanks alone the search gives npos, and npos + 1 is 0, so the result is
  // empty. The last byte is kept for the terminating null.
  address.copy(definition.GroupAddress,
               std::min(address.find_last_not_of(' ') + 1, sizeof definition.GroupAddress - 1));
  return definition;
}

bool isSameRoad(const RMOH& object, const ReplyReader& reply, const MulticastPart& part) {
  // If one side is without multicast, the roads agree just when the other is without it, too.
  if (part.length == 0 || !isMulticast(object)) return (part.length != 0) == isMulticast(object);
  const MulticastInformation told = definitionIn(reply, part), &used = object.Multicast.Definition;
  // Port and group decide; a changed heartbeat or history size is accepted.
  return told.DataPort == used.DataPort && std::string_view(told.GroupAddress) == used.GroupAddress;
}

}  // namespace

MulticastPart skipMulticastPart(ReplyReader& reply, const RSES& session) {
  // Without this capability the part is not in the reply, and skipping anything would lose the
  // place.
  if ((session.CapabilityFlags3 & capability3Sharing) == 0) return {};
  const std::size_t place = reply.skip(sizeof(std::int32_t));
  // Version 0 means that no definition follows, not even a length.
  if (const std::int32_t version = reply.number(); version == 0) return {};
  const std::int32_t length = reply.number();
  // The length includes the 12 bytes just read, so a smaller one would make the skip below
  // negative. For 432, another 420 are skipped.
  if (length < static_cast<std::int32_t>(lengthWithHeader) || length > largestMessageLength) {
    reply.refuse();
    return {};
  }
  reply.skip(length - lengthWithHeader);
  return {place, static_cast<std::size_t>(length)};
}

bool acceptRoad(VerbCall& call, const ReplyReader& reply, const MulticastPart& part) {
  const RMOH* object = reopenedObject(call);
  // A first open has no earlier road to compare with.
  if (object == nullptr || isSameRoad(*object, reply, part)) return true;
  call.refuse(KXRC_MULTICAST_CONFIGURATION_ERROR);
  return false;
}

void takeMulticastPart(const ReplyReader& reply, const MulticastPart& part, RMOH* object) {
  object->Multicast.Definition = definitionIn(reply, part);
  // Requests for a multicast object carry this handle, which routeByObject takes instead of
  // ServerHandle.
  object->Multicast.LiveHandle = object->ServerHandle;
}

}  // namespace kx
