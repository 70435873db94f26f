/*
 * Holds one table of channel attributes and answers two questions from it. knownChannelSelectors
 * gives the ids of all rows, whatever channel types they belong to, while channelFilterAttributes
 * picks the rows that hold for one channel type and pairs each id with the longest value it may
 * have. Both results keep the order of the table, so a new row reaches both without further
 * changes.
 */
#include "lib/kxsc/definitions/channel_selectors.h"

#include <algorithm>
#include <array>

namespace kx {
namespace {

// Replaces the row's own length, 128 or 32, for the ids that isExitList accepts, once a type other
// than KXCHT_ALL is given.
constexpr std::int32_t longestExitList = 1071;

// Each with the length of its value, and the channel types that have it.
constexpr struct ChannelSelector {
  std::int32_t id;
  std::int32_t length;
  // Searched by value, so the order within a row does not matter. A type that stands in no row,
  // such as 10, has no attributes here.
  std::initializer_list<std::int32_t> types;
} channelSelectors[] = {
    {idChannelDescription, 64, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idQueueManagerName, 48, {5, 6}},
    {idTransmissionQueue, 48, {1, 2, 5}},
    {idMcaName, 20, {1, 2, 4, 5, 8, 9}},
    {idModeName, 8, {1, 2, 4, 5, 6, 8, 9}},
    {idTpName, 64, {1, 2, 4, 5, 6, 8, 9}},
    {idSecurityExit, 128, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idSecurityData, 32, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idUserId, 12, {1, 2, 4, 5, 6, 9}},
    {idPassword, 12, {1, 2, 4, 5, 6, 9}},
    {idMcaUser, 64, {1, 2, 3, 4, 5, 7, 8, 9, 11}},
    {idConnectionName, 264, {1, 2, 4, 5, 6, 8, 9}},
    {idMessageRetryExit, 128, {3, 4, 5, 8}},
    {idMessageRetryData, 32, {3, 4, 5, 8}},
    {idCipherSpec, 32, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idLocalAddress, 48, {1, 2, 4, 5, 6, 8, 9, 11}},
    {idClusterName, 48, {5, 8, 9}},
    {idClusterNamelist, 48, {5, 8, 9}},
    {idPeerName, 1024, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idCertificateLabel, 64, {1, 2, 3, 4, 5, 6, 7, 8, 11}},
    {idTopicRoot, 48, {11}},
    {idMessageExit, 128, {1, 2, 3, 4, 5, 8, 9}},
    {idSendExit, 128, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idReceiveExit, 128, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idMessageData, 32, {1, 2, 3, 4, 5, 8, 9}},
    {idSendData, 32, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idReceiveData, 32, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idAlterationTime, 8, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idAlterationDate, 12, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idChannelName, 20, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idChannelType, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idTransportType, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idBatchSize, 4, {1, 2, 3, 4, 5, 8, 9}},
    {idDisconnectInterval, 4, {1, 2, 5, 7, 8, 9}},
    {idShortRetryCount, 4, {1, 2, 5, 8, 9}},
    {idShortRetryInterval, 4, {1, 2, 5, 8, 9}},
    {idLongRetryCount, 4, {1, 2, 5, 8, 9}},
    {idLongRetryInterval, 4, {1, 2, 5, 8, 9}},
    {idSequenceNumberWrap, 4, {1, 2, 3, 4, 5, 8, 9}},
    {idChannelMaxMessageLength, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 11}},
    {idPutAuthority, 4, {3, 4, 5, 8}},
    {idDataConversion, 4, {1, 2, 5, 8, 9}},
    {idMcaType, 4, {1, 2, 4, 5, 8, 9}},
    {idMessageRetryCount, 4, {3, 4, 5, 8}},
    {idMessageRetryInterval, 4, {3, 4, 5, 8}},
    {idHeartbeatInterval, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idBatchInterval, 4, {1, 2, 5, 8, 9}},
    {idNonPersistentSpeed, 4, {1, 2, 3, 4, 5, 8, 9}},
    {idNetworkPriority, 4, {5, 8}},
    {idSslClientAuthentication, 4, {2, 3, 4, 5, 7, 8, 11}},
    {idBatchHeartbeat, 4, {1, 2, 5, 8, 9}},
    {idKeepAliveInterval, 4, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idHeaderCompression, 8, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idMessageCompression, 64, {1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {idClusterRank, 4, {5, 8, 9}},
    {idClusterPriority, 4, {5, 8, 9}},
    {idClusterWeight, 4, {5, 8, 9}},
    {idChannelMonitoring, 4, {1, 2, 3, 4, 5, 7, 8, 9}},
    {idChannelStatistics, 4, {1, 2, 3, 4, 5, 8, 9}},
    {idSharingConversations, 4, {5, 6, 7}},
    {idPropertyControl, 4, {1, 2, 5, 8, 9}},
    {idMaxInstances, 4, {5, 7, 11}},
    {idMaxInstancesPerClient, 4, {5, 7}},
    {idClientWeight, 4, {5, 6}},
    {idConnectionAffinity, 4, {5, 6}},
    {idBatchDataLimit, 4, {1, 2, 5, 8, 9}},
    {idUseDeadLetterQueue, 4, {1, 2, 3, 4, 5, 8, 9}},
    {idDefaultReconnect, 4, {5, 6}},
    {idPort, 4, {11}},
    {idUseClientId, 4, {11}},
    {idAmqpKeepAlive, 4, {11}},
    {idResetSequence, 4, {1, 2, 3, 4, 5, 8, 9}},
};

// Built at compile time, so the ids lie in static storage. The array takes its size from the table
// and cannot fall out of step with it.
constexpr auto identifiers = [] {
  std::array<std::int32_t, std::size(channelSelectors)> ids{};
  std::ranges::transform(channelSelectors, ids.begin(), &ChannelSelector::id);
  return ids;
}();

// Both ranges include their ends. The test holds only while no foreign id lies between
// idMessageExit and idReceiveExit, or between idMessageData and idReceiveData.
bool isExitList(std::int32_t id) {
  return (id >= idMessageExit && id <= idReceiveExit) || (id >= idMessageData && id <= idReceiveData);
}

}  // namespace

// The span refers to the static array, so it stays valid for the whole run and callers need not
// copy it.
std::span<const std::int32_t> knownChannelSelectors() {
  return identifiers;
}

// For type 11 the result has idPort with 4 bytes but not idSendExit, whose row lacks 11. Where
// idSendExit is in the result, it keeps its 128 bytes under KXCHT_ALL and gets 1071 under another
// type.
std::vector<TakenParameter> channelFilterAttributes(std::int32_t type) {
  std::vector<TakenParameter> attributes;
  for (const auto& [id, length, types] : channelSelectors)
    if (std::ranges::count(types, type) != 0)
      attributes.push_back({id, type != KXCHT_ALL && isExitList(id) ? longestExitList : length});
  return attributes;
}

}  // namespace kx
