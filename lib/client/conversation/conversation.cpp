// The life of a conversation, from its settings to its end.
#include "lib/client/conversation/conversation.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <unordered_set>
#include <utility>

#include "lib/client/config/configuration.h"
#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/sharing/member_operations.h"

namespace kx {

constinit std::mutex ConversationCountMutex;
constinit ConversationTotals conversationTotals;

namespace {

constexpr std::uint32_t firstReceiveRoom = 4000;

// The blocks that cccFreeMem may touch. Kept until the process ends, when threads may still free some.
std::unordered_set<const CONV*>& liveConversations() {
  static auto& conversations = *new std::unordered_set<const CONV*>;
  return conversations;
}

// BlockingReceive also goes into the totals, where timeoutFor reads it, so a new TCP/IP
// conversation changes the time-outs that others compute later, but none already set.
void takeTcpSettings(const TcpSettings& settings, CONV* conversation) {
  conversation->Tcp = settings;
  std::lock_guard hold(ConversationCountMutex);
  conversationTotals.BlockingReceive = settings.BlockingReceive;
}

std::int32_t traceBufferSizeOf(const TransportConfig* config) {
  switch (config->TransportType) {
    case transportTcp: return config->Tcp.CommsTraceBufferSize;
    case transportLu62: return config->Lu62.CommsTraceBufferSize;
    case transportNetbios: return config->Netbios.CommsTraceBufferSize;
    case transportSpx: return config->Spx.CommsTraceBufferSize;
  }
  return 0;
}

// Entering the set comes first because it can fail for lack of storage, and the count must then
// stay as it was. The mutex is not recursive, so it is taken here only after enterConversation has
// let it go.
bool countIn(const CONV* conversation) {
  if (!enterConversation(conversation)) return false;
  std::lock_guard hold(ConversationCountMutex);
  ++conversationTotals.ConversationCount;
  xtr_parms("Conversation count = %d", conversationTotals.ConversationCount);
  return true;
}

// False for a block that is gone or that another call is freeing.
bool beginFree(CONV* conversation, std::uint32_t options) {
  std::lock_guard hold(ConversationCountMutex);
  // The set is asked before the block is read, because a freed block's options must not be
  // touched. convBeingFreed is set under the same lock, so of two threads that free finally only
  // one goes on. Without freeFinally no mark is left, and a later final call still passes.
  if (!liveConversations().contains(conversation) || hasOption(conversation, convBeingFreed)) return false;
  if ((options & freeFinally) != 0) setOption(conversation, convBeingFreed);
  return true;
}

// A failure is recorded in the conversation's memory but not returned, so closeTransport goes on
// to the transport regardless. The entry is null where no TLS operations are bound.
void closeSecureSocket(Work* work, CONV* conversation) {
  if (conversation->Secure.CloseSecureSocket == nullptr) return;
  const auto result = conversation->Secure.CloseSecureSocket(work, conversation);
  if (result == 0) return;
  conversation->SecureHandle = nullptr;
  rriCommsError(work, &conversation->Memory, result);
}

void tracePartner(const CONV* conversation, const char* direction) {
  if (conversation->PeerName[0] != '\0')
    xtr_parms("Address of remote system (%s): '%.20s'", direction, conversation->PeerName);
}

}  // namespace

// ---- The conversations of the process ----

bool enterConversation(const CONV* conversation) {
  std::lock_guard hold(ConversationCountMutex);
  // The set itself is created inside the try on first use, so a failure of that allocation ends in
  // false as well.
  try {
    liveConversations().insert(conversation);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// ConversationCount stays as it is, so leaving ends no transport. From then on cccFreeMem does
// nothing for this pointer.
void leaveConversation(const CONV* conversation) {
  std::lock_guard hold(ConversationCountMutex);
  liveConversations().erase(conversation);
}

std::int32_t countOut(Work* work, const CONV* conversation) {
  // Held to the end, so that no conversation can be counted in while the end routines below run.
  std::lock_guard hold(ConversationCountMutex);
  auto& totals = conversationTotals;
  liveConversations().erase(conversation);
  --totals.ConversationCount;
  xtr_parms("Conversation count = %d", totals.ConversationCount);
  if (conversation->SecureCounted != 0) {
    --totals.SslConversationCount;
    xtr_parms("SSL Conversation count = %d", totals.SslConversationCount);
    if (totals.SslConversationCount == 0) cccFreeSavedSslOptions();
  }

  // Only client threads end anything. With three conversations, one of them under TLS, ending the
  // TLS one leaves 2 and 0 and runs clbEndSecure; ending a plain one leaves 2 and 1 and returns 0.
  if ((work->Flags & workClientThread) == 0) return 0;
  if (totals.ConversationCount == 0) return clbEndTransports(work);
  std::int32_t unloaded = 0;
  return totals.SslConversationCount == 0 ? clbEndSecure(work, &unloaded) : 0;
}

std::int32_t closeTransport(Work* work, CONV* conversation, std::uint32_t options) {
  // TLS is closed ahead of the convClosing test: after a first call without freeFinally, which
  // closes only the transport, the final call must still close TLS, though FreeConversation does
  // not run twice.
  if ((options & freeFinally) != 0) closeSecureSocket(work, conversation);
  if (hasOption(conversation, convClosing)) return 0;
  setOption(conversation, convClosing);
  return conversation->Transport.FreeConversation(work, conversation, options);
}

// ---- One conversation ----

std::int32_t cccAllocConversation(Work* work, TransportConfig* config, CONV** conversation, RERR* error) {
  FunctionTrace trace(componentCommunications, conversationAlloc);
  *conversation = nullptr;
  if (const auto result = cprReadTransportConfig(work, config, error); result != 0)
    return trace.result(result);
  CONV* made = nullptr;
  if (const auto result = clbBindTransport(work, config, &made, config->TransportType, error); result != 0)
    return trace.result(result);

  made->Memory.CommsTraceBufferSize = std::max(traceBufferSizeOf(config), 0);
  if (config->TransportType == transportTcp) takeTcpSettings(config->Tcp, made);
  if (!countIn(made)) {
    // Freed directly, since cccFreeMem would not find the block in the set and would do nothing.
    clbFreeBlock(made);
    return trace.result(rrxError2(error, channelNoStorage));
  }
  *conversation = made;
  return 0;
}

std::int32_t cccInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                     std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, conversationInitiate);
  const auto result = conversation->Transport.InitiateConversation(work, config, conversation, transferState);
  waitWhileKilled(work);
  work->Flags &= ~workInTransportCall;
  tracePartner(conversation, "outgoing");
  if (result != 0) return trace.result(result);
  conversation->RecvSpan = firstReceiveRoom;
  conversation->Outbound = 1;
  return 0;
}

std::int32_t cccAcceptConversation(Work* work, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, conversationAccept);
  const auto result = conversation->Transport.AcceptConversation(work, config, conversation);
  work->Flags &= ~workInTransportCall;
  tracePartner(conversation, "incoming");
  if (result != 0) return trace.result(result);
  conversation->RecvSpan = firstReceiveRoom;
  // setTimeout gives an inbound primary 5 seconds more, so a time-out of 20 gets a limit of 25. It
  // reads this field, which must therefore be set first.
  conversation->Outbound = 0;
  waitWhileKilled(work);
  return 0;
}

std::int32_t cccFreeMem(Work* work, CONV* conversation, std::uint32_t options) {
  FunctionTrace trace(componentCommunications, conversationFree);
  if (!beginFree(conversation, options)) return 0;
  if (hasOption(conversation, convShared)) return trace.result(ccxFreeMember(work, conversation));

  const auto result = closeTransport(work, conversation, options);
  if ((options & freeFinally) == 0) return trace.result(result);

  // countOut still reads SecureCounted, so the block is freed after it, even when closing failed.
  // The transport's failure outranks one from countOut.
  const auto ended = countOut(work, conversation);
  clbFreeBlock(conversation);
  return trace.result(result != 0 ? result : ended);
}

void cccFreeSavedSslOptions() {
  FunctionTrace trace(componentCommunications, conversationFreeSavedSslOptions);
  // Taking the pointer out of the totals first leaves nothing for a second call to free.
  KXSCO* options = std::exchange(conversationTotals.SavedSslOptions, nullptr);
  if (options == nullptr) return;
  for (std::int32_t i = 0; options->AuthInfoRecPtr != nullptr && i < options->AuthInfoRecCount; ++i) {
    auto& record = options->AuthInfoRecPtr[i];
    // A compiler may drop a plain memset on memory that is about to be freed, hence
    // explicit_bzero. The user names go before the array that points to them.
    explicit_bzero(record.LdapPassword, sizeof record.LdapPassword);
    xcsFreeMemFn(0, componentCommunications, 0, const_cast<char*>(record.LdapUserNamePtr));
  }
  xcsFreeMemFn(0, componentCommunications, 0, options->AuthInfoRecPtr);
  explicit_bzero(options->CryptoHardware, sizeof options->CryptoHardware);
  xcsFreeMemFn(0, componentCommunications, 0, options);
}

void cccSetChannelName(CONV* conversation, const ChannelDefinition* definition) {
  // Copies the whole fixed-size field without looking for a terminator, so the source field must
  // be at least as long.
  std::memcpy(conversation->ChannelName, definition->Cd.ChannelName, sizeof conversation->ChannelName);
}

}  // namespace kx
