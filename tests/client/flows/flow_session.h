// A connection whose session was made by hand, so that verbs can be tried without the layers around the
// flows.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/compression/segment_compression.h"
#include "lib/client/connection/connection_storage.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "tests/queuemanager/raw_client.h"
#include "tests/temporary_directory.h"

// The other end of the conversation, whatever it is. Both speak in whole segments; an empty one means that
// the partner is gone.
struct Partner {
  // Gets each segment that the session sends, as a copy of its own.
  std::function<void(const raw::Bytes&)> take;
  // Asked whenever the session waits for a segment.
  std::function<raw::Bytes()> give;
};

class FlowSession {
 public:
  explicit FlowSession(Partner partner) : partner_(std::move(partner)) {
    dataDirectory();
    std::memcpy(conversation_.block.EyeCatcher, "CONV", 4);
    // The transport functions are handed only the conversation block, so this is their way back to
    // the session.
    conversation_.owner = this;
    kx::CONV& conversation = conversation_.block;
    conversation.TransportType = kx::transportTcp;
    conversation.MaxSize = 0x7FFFFFFF;
    conversation.SecureType = kx::securePlain;
    conversation.Transport.Send = send;
    conversation.Transport.Receive = receive;

    definition.Cd.MaxMsgLength = kx::largestMessageLength;
    work.Flags |= kx::workReadsClientConfig;
    session.Flags = kx::sessionLaterVersions;
    session.StatusEntry = &status;
    session.Definition = &definition;
    session.Conversation = &conversation;
    session.Kind = kx::sessionKindClient;
    // Starts as if the previous reply had been read to its end. Tests look here for 1 after a
    // complete reply and for 0 after one that broke off.
    session.ReceivedLast = 1;
    session.MaxSize = 32758;
    session.LocalCcsid = 850;
    session.Connection = &connection;

    kx::zutLookupCreateEx(&connection.ObjectHandles);
    std::memset(connection.ApplicationName, ' ', sizeof connection.ApplicationName);
    // Ten characters in a field filled with blanks. Puts that make their own context are expected
    // to show this name.
    std::memcpy(connection.ApplicationName, "flows test", 10);
    connection.UseCount = 2;  // keeps the session when the exchange breaks off
    connection.pSess = work.pSess = &session;
  }
  ~FlowSession() {
    // The handles go first, while the table that holds them still exists.
    kx::rccFreeObjectHandles(&work, &connection);
    kx::zutLookupFree(connection.ObjectHandles);
    kx::xcsDestroyThreadMutexSem(&connection.SessionMutex);
    kx::freeCompression(&session);
    kx::xcsFreeMemFn(0, 0, 0, session.PropertyBuffer);
    kx::emptyConversationMemory(&conversation_.block.Memory);
  }
  // The records point at each other inside this object, and the conversation points back at it, so
  // a copy would refer to the original.
  FlowSession(const FlowSession&) = delete;
  FlowSession& operator=(const FlowSession&) = delete;

  // The reason of the verb; what else it says is in the members.
  std::int32_t call(kx::VerbRequest request) {
    // Cleared so that no answer from an earlier verb remains.
    servedLocally = false;
    // The return value is kept apart from the reason: when the partner closes in good order, it is
    // 0 although the reason says that the connection is broken.
    failure = kx::rcafCallQMgr(&work, &connection, &servedLocally, request, &compCode, &reason);
    return reason;
  }

  // Uses the same compCode and reason as call(), so read the outcome of a verb before looking up a
  // handle.
  kx::RMOH* object(std::int32_t handle) {
    return kx::rccFindObjectHandle(&work, &connection, &handle, &compCode, &reason);
  }

  bool isBroken() const { return (connection.Flags & kx::connBroken) != 0; }

  kx::Work work;
  kx::RKXC connection;
  kx::RSES session;
  kx::RSTE status;
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  std::int32_t compCode = 0;
  std::int32_t reason = 0;
  std::int32_t failure = 0;
  bool servedLocally = false;

 private:
  // The block has to stay the first member, because ownerOf() turns its address into that of the
  // whole structure.
  struct OwnedConversation {
    kx::CONV block{};
    FlowSession* owner = nullptr;
  };
  static FlowSession* ownerOf(kx::CONV* conversation) {
    // Holds only for a block that lies in an OwnedConversation.
    return reinterpret_cast<OwnedConversation*>(conversation)->owner;
  }

  static std::int32_t send(kx::Work*, kx::CONV* conversation, std::uint32_t length, const char* segment,
                           std::uint32_t*) {
    ownerOf(conversation)->partner_.take(raw::Bytes(segment, segment + length));
    // Sending cannot fail here; a partner that is gone shows at the next receive.
    return 0;
  }

  // Each segment has a block of just its length, which is gone when the next one comes.
  static std::int32_t receive(kx::Work*, kx::CONV* conversation, std::uint32_t* length, char** segment,
                              std::uint32_t*) {
    FlowSession* owner = ownerOf(conversation);
    const raw::Bytes bytes = owner->partner_.give();
    // Length and segment are left untouched, so the caller must look at the result first.
    if (bytes.empty()) return kx::conversationBroken;
    // This releases the previous segment. As the block has no spare bytes, a memory checker can
    // notice a read past the end.
    owner->received_ = std::make_unique<char[]>(bytes.size());
    std::memcpy(owner->received_.get(), bytes.data(), bytes.size());
    *length = static_cast<std::uint32_t>(bytes.size());
    *segment = owner->received_.get();
    return 0;
  }

  Partner partner_;
  OwnedConversation conversation_;
  // Owns the segment last handed out; the client gets a bare pointer to it.
  std::unique_ptr<char[]> received_;
};
