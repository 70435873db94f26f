// A socket that conversations share, with members that a test adds, uses and ends.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/connection/connection_events.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/session_attributes.h"
#include "lib/client/session/session_storage.h"
#include "lib/client/sharing/segment_routing.h"
#include "lib/client/sharing/shared_connections.h"
#include "tests/client/sharing/socket_partner.h"
#include "tests/temporary_directory.h"

// One thread's conversation, with what the thread needs for it.
class Member {
 public:
  // The session is reachable through the member and through its work, and both pointers have to
  // name the same one; leave() replaces them together.
  Member() {
    kx::xcsInitialize(kx::initialiseBlockOnly, 0, 0, nullptr, nullptr);
    kx::cccAllocWork("", &work);
    work->Flags |= kx::workClientThread;
    session = work->pSess = kx::newSession();
  }
  ~Member() {
    // Releasing the session needs the work, so the work goes last.
    kx::rccReleaseSession(work, session);
    kx::cccFreeWork(&work);
  }
  Member(const Member&) = delete;
  Member& operator=(const Member&) = delete;

  // Null until the member has opened or joined a socket. The send, receive and exchange below must
  // not be called before.
  kx::CONV* conversation() const { return session->Conversation; }

  std::int32_t join(const kx::CONV* shared) {
    // Static, so it outlives every member that joined with it. Its initialisation is guarded by
    // the language, as members may join from several threads at once.
    static const kx::ChannelDefinition definition = kx::defaultChannelDefinition();
    const auto result = kx::ccxJoinConversation(work, shared, &definition);
    // This also covers a result of 0 without a conversation, when no socket had room, so callers
    // check both.
    if (conversation() == nullptr) return result;
    kx::RSES* opener = conversation()->pPrimaryConv->pSess;
    // A member that joins negotiates nothing itself; it takes over what the opener of the socket
    // agreed with the partner.
    kx::rmsCopySessionAttrs(session, opener);
    session->PrimarySession = opener;
    return result;
  }

  // Afterwards it can join again.
  void leave() {
    kx::rccReleaseSession(work, session);
    session = work->pSess = kx::newSession();
  }

  std::int32_t send(std::string_view body, std::uint8_t type = kx::segmentMessage) const {
    char* block = newSegment(body, type);
    const auto result = kx::cccSend(work, conversation(), length(body), block, 0, &session->TransferState);
    // The block stays with the sender, whether the send worked or not, and has to be freed before
    // the conversation is gone.
    kx::ccxFreeMem(&conversation()->Memory, block);
    return result;
  }
  // Leaves the body as it was if no segment came.
  std::int32_t receive(std::string* body) const {
    std::uint32_t received = 0;
    char* segment = nullptr;
    const auto result = kx::cccReceive(work, conversation(), &received, &segment, &session->TransferState);
    return take(result, segment, received, body);
  }
  std::int32_t exchange(std::string_view body, std::string* reply) const {
    char* block = newSegment(body, kx::segmentMessage);
    std::uint32_t received = 0;
    char* segment = nullptr;
    const auto result = kx::ccxExchange(work, conversation(), length(body), block, &received, &segment);
    kx::ccxFreeMem(&conversation()->Memory, block);
    return take(result, segment, received, reply);
  }

  kx::Work* work = nullptr;
  kx::RSES* session = nullptr;

 private:
  // Lengths on the wire include the header, while bodies are counted without it.
  static std::uint32_t length(std::string_view body) {
    return static_cast<std::uint32_t>(kx::tshLength + body.size());
  }
  char* newSegment(std::string_view body, std::uint8_t type) const {
    char* block = nullptr;
    kx::ccxAllocMem(&conversation()->Memory, kx::MemoryKind::segment, length(body), &block);
    const auto segment = makeSegment(body, type);
    std::memcpy(block, segment.data(), segment.size());
    return block;
  }
  // Checks a received segment, copies its body out and frees it, then passes the result on. A
  // result other than 0 may still come with a segment.
  std::int32_t take(std::int32_t result, const char* segment, std::uint32_t received,
                    std::string* body) const {
    if (segment == nullptr) return result;
    // Callers see the plain form, even where the segment travelled in the form for several
    // conversations.
    EXPECT_EQ("TSH ", std::string(segment, 4));
    // The length in the header, highest byte first at offset 4, must agree with the length
    // reported.
    EXPECT_EQ(received, bigEndianAt({segment, received}, 4));
    body->assign(segment + kx::tshLength, received - kx::tshLength);
    kx::ccxFreeMem(&conversation()->Memory, segment);
    return result;
  }
};

// Provides the listener, the partner and the steps from a plain connection to a shared socket. A
// test declares its members, calls share() for the first and lets others join it. Members are
// local to the test, so they leave before the fixture's own partner is destroyed; a test that
// wants no long wait ends the partner or answers first.
class SharedSocket : public testing::Test {
 protected:
  static constexpr std::uint32_t mostConversations = 10;

  SharedSocket() {
    dataDirectory();
    config.TransportType = kx::transportTcp;
    config.QMgrName[0] = '*';
    listener.address().copy(config.ConnectionName, sizeof config.ConnectionName);
  }

  // Opens a socket for the member, with the partner at its other end.
  void open(Member& member) {
    kx::RSES* session = member.session;
    session->Definition = &definition;
    ASSERT_EQ(0, kx::rscAllocStatusEntry(&definition, &session->StatusEntry, member.work));
    ASSERT_EQ(0, kx::cccAllocConversation(member.work, &config, &session->Conversation, &member.work->Error));
    kx::CONV* conversation = session->Conversation;
    conversation->SecureType = kx::securePlain;
    conversation->Tcp.Flags = 0;
    // The name is set before connecting, so that whatever is reported about the conversation from
    // then on can show it.
    kx::cccSetChannelName(conversation, &definition);
    ASSERT_EQ(0, kx::cccInitiateConversation(member.work, &config, conversation, &session->TransferState));
    // The system completes a connection to a listening socket before it is accepted, so one thread
    // can do both in turn. The assignment replaces the partner of an earlier socket.
    partner = LoopbackPartner(listener.accept());
  }

  // The partner's answer, and whatever came behind it, is there when sharing starts.
  void share(Member& member, std::int32_t heartbeatInterval = 0, std::string_view behindAnswer = {}) {
    open(member);
    // One send carries both, so the segments behind the answer may already have been read from the
    // socket when its thread begins.
    ASSERT_TRUE(partner.send(makeSegment("answer").append(behindAnswer)));
    ASSERT_EQ(0, startSharing(member, heartbeatInterval));
    // Only from here on do segments carry the number of their conversation; the answer still came
    // in the plain form.
    kx::ccxSetTshmMode(member.conversation(), true);
    kx::ccxSetMaxConvs(member.conversation(), mostConversations);
    kx::ccxSetConvClass(member.work, member.conversation(), 1);
  }

  // Once the answer that allows it has come.
  std::int32_t startSharing(Member& member, std::int32_t heartbeatInterval = 0) const {
    kx::RSES* session = member.session;
    kx::CONV* conversation = session->Conversation;
    std::uint32_t length = 0;
    char* answer = nullptr;
    EXPECT_EQ(0, kx::cccReceive(member.work, conversation, &length, &answer, &session->TransferState));
    // The primary session is separate from the member's own and starts with a copy of its
    // attributes.
    session->PrimarySession = kx::newSession();
    kx::rmsCopySessionAttrs(session->PrimarySession, session);
    kx::ccxSetSession(conversation, session);
    // The session and the callback have to be in place before sharing starts, because the socket's
    // thread may deliver data at once.
    kx::ccxSetDataCallback(conversation, dataArrived);
    const auto result = kx::ccxStartSharing(member.work, conversation, heartbeatInterval, onEvent);
    // Checked only after sharing has started, to show that the thread's reading doesn't overwrite
    // a segment still in use.
    EXPECT_EQ("answer", std::string(answer + kx::tshLength, length - kx::tshLength));
    kx::ccxFreeMem(&conversation->Memory, answer);
    return result;
  }

  // These are static because the callback is a plain function that knows no fixture. They keep
  // their values from test to test, so a test that changes one puts it back.
  static inline std::function<void(kx::CONV* member, std::uint32_t request, std::string_view body)> onData;
  static inline std::int32_t answerToData = 0;
  static inline bool takesFollowers = false;
  static inline int callsWithData = 0;
  static std::int32_t dataArrived(kx::Work* work, kx::CONV* member, std::uint32_t request,
                                  std::uint32_t length, char* segment) {
    ++callsWithData;
    // The first segment is handed in by the caller. Each follower that is taken replaces length
    // and segment, and the loop ends when there is none.
    do {
      if (onData) onData(member, request, {segment + kx::tshLength, length - kx::tshLength});
    } while (takesFollowers && kx::ccxTakeFollower(work, member, request, &length, &segment));
    return answerToData;
  }

  // Read when sharing starts, so a test that wants its own callback sets it before share().
  kx::ConnectionEventCallback onEvent = kx::ccxConnectionEvent;
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  kx::TransportConfig config;
  LoopbackListener listener;
  LoopbackPartner partner;
};
