// The receiver's side of topics that get their past from a message store: late join, and durable
// subscription. "Retrieval" is whichever of the two a topic has, if any.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

struct StoreLocation;

// ---- With the API mutex ----

// Steps of a topic's creation. They give 0 or a VYR_ERR_ code.
int createRetrieval(VyrRxInstance& instance, vyrRxTopic& topic);
int startRetrieval(VyrRxInstance& instance, vyrRxTopic& topic);
// Once the topic is in the table: a callback may use its handle, and live packets are not missed.
void letRetrievalProceed(vyrRxTopic& topic);

// False while it is still at work.
bool stopRetrieval(vyrRxTopic& topic, std::int32_t timeoutMilli);
void freeRetrieval(vyrRxTopic& topic);

// ---- Without it ----

// A stream has sent its first data packet. With the stream lock.
void noteStreamWithData(vyrRxStream& stream);
// The filters have dropped a whole packet of the stream, up to its next message.
void noteUnwantedPacket(vyrRxStream& stream);

// The application has returned a packet of a durable topic.
void updateDurablePosition(vyrRxTopic& topic, const vyrPacket& packet);

// Keeps a replay from running away from the application of an on_data topic. Ends with the topic or instance.
void awaitRoomForStoredPacket(const VyrRxInstance& instance, vyrRxTopic& topic);

// The on_packet to which a retrieval delivers when the application uses on_data; `user` is the topic. A
// packet with VYR_PACKET_FROM_STORE stays the caller's, and any other is taken over.
void copy_out_packet(vyrPacket* packet, void* user);

// Acknowledges a live packet of which only a copy was kept. The word is the packet's instance_handle.
int vyrAckMsgById(std::uint32_t handleWord, vyrRxStream* stream, std::uint32_t sequence,
                  int* error = nullptr);

int _vyrRxGetStoreLocation(const std::int32_t* handle, const vyrRxTopicParameters* parameters,
                           StoreLocation* location, int* error, bool lock);

}  // namespace kx::twb::rx
