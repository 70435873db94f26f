/*
 * Gathers the log texts of the late join and of durable subscriptions as compile-time constants,
 * each with a number, a level and a format text. A caller hands the constant to vyr_log, followed
 * by the values, and {0}, {1} and so on pick those values by index. A change to a placeholder
 * therefore has to go together with each call that uses the constant. Nothing here has state, and
 * the sections follow the course of a late join from creation to going live.
 */
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::rx::late_join_messages {

// ---- Creation ----

inline constexpr LogMessage acceptStreamNotSupported{
    17301, Level::error, "The accept_stream callback is not supported for message store late join topics."};
inline constexpr LogMessage onDataNotSupported{
    17302, Level::error, "The on_data callback is not supported for message store late join topics."};
// Differs from noPositions: this one is for a parameter that is null and names the topic, while
// the other takes no value.
inline constexpr LogMessage positionsAreNull{
    17305, Level::error,
    "The ms_latejoin_position configuration parameter is NULL for topic {0}. This parameter cannot be NULL "
    "when using message store late join."};
inline constexpr LogMessage noPositions{17320, Level::error,
                                        "No positions were specified for message store late join topics."};
inline constexpr LogMessage creating{17999, Level::detail,
                                     "twb_mslj_create(): topic={0} num_pos={1} pos_type={2} start_time={3}"};
inline constexpr LogMessage libraryNotLoaded{17306, Level::error,
                                             "VYR was unable to load the twbi library. The error is: {0}."};
inline constexpr LogMessage locationNotResolved{
    17307, Level::error, "VYR was unable to resolve the message store location. The error code is {0}."};
// Has the layout of retrievalFailed: the store's connection, then the error's name, its code in
// brackets and its text.
inline constexpr LogMessage connectionNotDefined{
    17308, Level::error,
    "VYR was unable to define connection to the message store {0}. The error is {1}({2}) : {3}."};
inline constexpr LogMessage threadNotStarted{
    17310, Level::error, "VYR was unable to start message store retrieve thread. The error code is {0}."};

// ---- Retrieval ----

inline constexpr LogMessage threadStarted{17501, Level::information,
                                          "VYR started retrieve thread for topic {0}."};
// The last thing retrieveThread does, after the store connection is freed. threadStarted is logged
// before the thread waits for mayProceed, so the pair also appears for a thread that is stopped
// before it asks the store.
inline constexpr LogMessage threadStopped{17502, Level::information,
                                          "VYR stopped retrieve thread for topic {0}."};
// endEarly logs this even when the store returned 0, because the retrieval was not done by then.
// The error shown is whatever the store reported last.
inline constexpr LogMessage retrievalFailed{
    17309, Level::error,
    "VYR was unable to retrieve message from the message store {0}. The error is {1}({2}) : {3}."};
// The index picks the value, not the place in the text: {3} and {4}, the stream and the message
// number, are read first but passed last.
inline constexpr LogMessage messageAfterTheEnd{
    17633, Level::trace,
    "A message ({3} : {4}) received from message store for topic {0}. retrieveDone={1}, stopped={2}."};
// {3} is the whole kind of the event, without the mask that takeStoreEvent applies to get the
// type.
inline constexpr LogMessage eventAfterTheEnd{
    17634, Level::trace,
    "Event {3} received from message store for topic {0}. retrieveDone={1}, stopped={2}."};
// Logged before the message is handled, so it also appears for messages that are then dropped as
// old or unwanted. It tells of arrivals, not of deliveries.
inline constexpr LogMessage storedMessage{
    17750, Level::moreDetail,
    "on_mslj_message(): sid={0} topic={1} msg_sqn={2} retrieveDone={3} allowLive={4}"};
// Logged once the keepalive has been handled, so retrieveDone may be true because this very event
// finished the retrieval. numOfKnownStreams is the size of the whole table and need not equal the
// sum of the other three counts. takeKeepAlive passes a constant 0 for suspended.
inline constexpr LogMessage keepAlive{
    17603, Level::trace,
    "TWB_KEEPALIVE event received from message store for topic {0}. "
    "numOfKnownStreams={1},numOfLiveStreams={2},numOfClosedStreams={3},numOfRejectedStreams={4},retrieveDone="
    "{5}, stopped={6},suspended={7}."};
inline constexpr LogMessage streamCreated{17609, Level::detail,
                                          "createStreamInfo(): {0} {1} [{2}]:{3} ({4}, {5})"};
// Logged when acceptStream has refused the stream and its state is already rejected.
inline constexpr LogMessage streamRejected{
    17652, Level::detail,
    "acceptStream ({0} from [{1}]:{2}) was processed by MSLJ for topic {3}. The stream was rejected."};

// ---- Going live ----

inline constexpr LogMessage livePacket{
    17650, Level::moreDetail,
    "mslj_on_packet(): sid={0} topic={1} packet_sqn={2} msg_sqn={3} retrieveDone={4} allowLive={5}"};
inline constexpr LogMessage liveEvent{
    17651, Level::detail, "mslj_on_event(): sid={0} topic={1} type={2}({3}) retrieveDone={4} allowLive={5}"};
// Takes five values where liveEvent takes six, since allowLive is left out.
inline constexpr LogMessage eventOfUnknownStream{
    17654, Level::detail,
    "mslj_on_event(): sid={0} topic={1} type={2}({3}) retrieveDone={4}. Unknown stream."};
inline constexpr LogMessage checkingStream{
    17660, Level::detail, "checkStreamState(): sid={0} topic={1} retrieveDone={2} streamState={3}"};
inline constexpr LogMessage checkingTopic{
    17659, Level::moreDetail, "checkStreamStateHA(): sid={0} topic={1} msg_range=[{2} {3}] retrieveDone={4}"};
// Takes ten values, {0} to {9}, more than any other text here, so the order of the arguments needs
// the most care.
inline constexpr LogMessage streamMeetsLive{
    17601, Level::detail,
    "Stream ({0} from [{1}]:{2}) for MSLJ topic {3} become live. The first live packet sqn is: {4}({5}). The "
    "last mslj packet was {6}({7}).Current mslj packet is {8}({9})."};
// The two ranges show whether the store reached the live messages: stored [90, 119] and live [120,
// 130] meet, while a live range from 125 would leave 120 to 124 missing.
inline constexpr LogMessage topicMeetsLive{17621, Level::detail,
                                           "HA MSLJ topic {0} become live. The live messages sqn range is: "
                                           "[{1}, {2}]. The mslj messages sqn range is [{3}, {4}]."};
inline constexpr LogMessage streamGoesLive{17658, Level::detail,
                                           "goLive(): sid={0} topic={1} retrieveDone={2} rc={3}"};
inline constexpr LogMessage topicGoesLive{17657, Level::detail,
                                          "goLiveHA(): curr_sid={0} live_sid={1} topic={2} retrieveDone={3}"};
inline constexpr LogMessage streamAnnounced{
    17602, Level::detail,
    "New stream ({0} from [{1}]:{2}) was processed by MSLJ for topic {3}. The first message sqn is: {4}"};
inline constexpr LogMessage raisingForStream{17655, Level::detail,
                                             "raiseLiveEvent(): sid={0} topic={1} retrieveDone={2}"};
inline constexpr LogMessage raisingForTopic{17659, Level::detail,
                                            "raiseLiveEventHA(): msgSqn={0} retrieveDone={1}"};
inline constexpr LogMessage packetDelivered{
    17901, Level::trace, "deliverLiveData(): {0}({1}) pckt_sqn={2} num_msgs={3} msgs=({4}:{5})"};
inline constexpr LogMessage eventDelivered{17902, Level::trace,
                                           "deliverLiveData(): {0}({1}) evt_type={2} : {3} "};

// ---- Durable subscription ----

inline constexpr LogMessage durableAcceptStreamNotSupported{
    17311, Level::error, "The accept_stream callback is not supported for durable subscription topics."};
// Durable subscriptions have their own numbers for the two refused callbacks, 17311 and 17312, so
// that a log tells them from 17301 and 17302 of the plain late join.
inline constexpr LogMessage durableOnDataNotSupported{
    17312, Level::error, "The on_data callback is not supported for durable subscription topics."};
// An error, whereas noStoredPosition and startsLive report the lack of a position as a mere
// detail.
inline constexpr LogMessage positionRequired{
    17313, Level::error, "VYR was unable to retrieve last position for topic {0} with object_name {1}."};
inline constexpr LogMessage noStoredPosition{
    17325, Level::detail, "twb_ds_create(): No last position found in CM for topic {0} ({1})."};
inline constexpr LogMessage startsLive{
    17315, Level::detail, "twb_ds_create(): No last position defined for topic {0} ({1}) - going to live."};
inline constexpr LogMessage startPositions{17314, Level::detail,
                                           "twb_ds_create(): The start position for topic {0} ({1}) are:"};
// No connection comes first here, so the error's parts have indexes one lower than in
// retrievalFailed.
inline constexpr LogMessage storeTimeUnknown{
    17316, Level::error, "VYR was unable to get message store time. The error is {0}({1}) : {2}."};
inline constexpr LogMessage storeTime{17317, Level::detail,
                                      "twb_ds_create(): The current store time is: {0} ({1})."};
inline constexpr LogMessage positionRecorded{17319, Level::trace, "dsCallback(): sid={0} sqn={1} time={2}"};
// A bare format text without number or level, so it cannot stand where a LogMessage is expected.
// The spaces at both ends keep several entries apart when they are joined.
inline constexpr const char* startPosition = " [start_time={0}, sid={1}, sqn={2}, start_position={3}] ";

}  // namespace kx::twb::rx::late_join_messages
