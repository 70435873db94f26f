/*
 * Makes conversation blocks and ties them to the operations of their transport and of TLS.
 * clbBindTransport clears a new block and copies one of four constant tables into it, so that
 * callers reach the transport through the block's own function pointers. Binding TCP/IP or TLS
 * also leaves an end routine in conversationTotals. countOut, in conversation.cpp, has
 * clbEndTransports and clbEndSecure run these routines when the counts reach zero. The end
 * routines are shared by the whole process and guarded by ConversationCountMutex, while a block
 * under construction belongs to its caller alone.
 */
#include "lib/client/conversation/conversation_binding.h"

#include <cstring>
#include <ctime>
#include <new>
#include <utility>

#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/transport_config.h"
#include "lib/client/session/tls_settings.h"
#include "lib/comms/lu62/lu62_transport.h"
#include "lib/comms/netbios/netbios_transport.h"
#include "lib/comms/spx/spx_transport.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/tls_layer.h"
#include "lib/comms/transport_reports.h"

namespace kx {
namespace {

// Of the four tables only this one fills CloseSocket, GetLocalHostName and Control, so code that
// serves other transports has to test these entries for null.
constexpr TransportFunctionTable tcpOperations{
    .InitiateConversation = cciTcpInitiateConversation,
    .AcceptConversation = cciTcpAcceptConversation,
    .Send = cciTcpSend,
    .Receive = cciTcpReceive,
    .FreeConversation = cciTcpFreeConversation,
    .CloseSocket = cciTcpCloseSocket,
    .SetBuffers = cciTcpSetBuffers,
    .GetNameandAddress = cciTcpGetNameandAddress,
    .GetUniversalAddress = cciTcpGetUniversalAddress,
    .Listen = cciTcpListen,
    .StartListener = cciTcpStartListener,
    .StartResponder = cciTcpStartResponder,
    .Unused = nullptr,
    .InitProcess = cciTcpInitProcess,
    .TermProcess = cciTcpTermProcess,
    .GetLocalHostName = cciTcpGetLocalHostName,
    .Control = cciTcpControl,
};

// cciNullFunction fills GetNameandAddress, InitProcess and TermProcess, which can therefore be
// called for all four transports without a null test.
constexpr TransportFunctionTable netbiosOperations{
    .InitiateConversation = cciNetbiosInitiateConversation,
    .AcceptConversation = cciNetbiosAcceptConversation,
    .Send = cciNetbiosSend,
    .Receive = cciNetbiosReceive,
    .FreeConversation = cciNetbiosFreeConversation,
    .CloseSocket = nullptr,
    .SetBuffers = cciNetbiosSetBuffers,
    .GetNameandAddress = cciNullFunction,
    .GetUniversalAddress = cciNetbiosGetUniversalAddress,
    .Listen = cciNetbiosListen,
    .StartListener = cciNetbiosStartListener,
    .StartResponder = cciNetbiosStartResponder,
    .Unused = nullptr,
    .InitProcess = cciNullFunction,
    .TermProcess = cciNullFunction,
    .GetLocalHostName = nullptr,
    .Control = nullptr,
};

constexpr TransportFunctionTable spxOperations{
    .InitiateConversation = cciSpxInitiateConversation,
    .AcceptConversation = cciSpxAcceptConversation,
    .Send = cciSpxSend,
    .Receive = cciSpxReceive,
    .FreeConversation = cciSpxFreeConversation,
    .CloseSocket = nullptr,
    .SetBuffers = cciSpxSetBuffers,
    .GetNameandAddress = cciSpxGetNameandAddress,
    .GetUniversalAddress = cciSpxGetUniversalAddress,
    .Listen = cciSpxListen,
    .StartListener = cciSpxStartListener,
    .StartResponder = cciSpxStartResponder,
    .Unused = nullptr,
    .InitProcess = cciSpxInitProcess,
    .TermProcess = cciSpxTermProcess,
    .GetLocalHostName = nullptr,
    .Control = nullptr,
};

// LU 6.2 has process routines of its own, but like NetBIOS it uses cciNullFunction for
// GetNameandAddress.
constexpr TransportFunctionTable lu62Operations{
    .InitiateConversation = cciLu62InitiateConversation,
    .AcceptConversation = cciLu62AcceptConversation,
    .Send = cciLu62Send,
    .Receive = cciLu62Receive,
    .FreeConversation = cciLu62FreeConversation,
    .CloseSocket = nullptr,
    .SetBuffers = cciLu62SetBuffers,
    .GetNameandAddress = cciNullFunction,
    .GetUniversalAddress = cciLu62GetUniversalAddress,
    .Listen = cciLu62Listen,
    .StartListener = cciLu62StartListener,
    .StartResponder = cciLu62StartResponder,
    .Unused = nullptr,
    .InitProcess = cciLu62InitProcess,
    .TermProcess = cciLu62TermProcess,
    .GetLocalHostName = nullptr,
    .Control = nullptr,
};

std::int32_t bindTcp(Work* work, TransportConfig* config, CONV* conversation) {
  conversation->Transport = tcpOperations;
  conversation->pSslBindHook = cccSslBind;
  conversation->pSslSetupHook = rssSetupSsl;
  // Set before cciTcpInitialize, which may fail: 0 can be a real descriptor, so a cleared field
  // would not show that there is no socket.
  conversation->Socket = noSocket;
  {
    // The block scope lets the mutex go before cciTcpInitialize, which could otherwise hold up the
    // whole process. The hook stays registered even if that call fails.
    std::lock_guard hold(ConversationCountMutex);
    conversationTotals.TransportEndHook = cciTcpTerminate;
  }
  return cciTcpInitialize(work, config, conversation);
}

// The type is read from the block, so it must be set before this call. Only TCP/IP registers a
// TransportEndHook, and NetBIOS has no initialization that could fail.
std::int32_t bindOperations(Work* work, TransportConfig* config, CONV* conversation) {
  switch (conversation->TransportType) {
    case transportTcp: return bindTcp(work, config, conversation);
    case transportNetbios: conversation->Transport = netbiosOperations; return 0;
    case transportSpx:
      conversation->Transport = spxOperations;
      conversation->Socket = noSocket;
      return cciSpxInitialize(work, config, conversation);
    case transportLu62:
      conversation->Transport = lu62Operations;
      conversation->CpicConversationId = noCpicConversation;
      return cciLu62Initialize(work, config, conversation);
  }
  // Reached for a value outside the four kinds. The operation table is still empty then, and the
  // failure makes clbBindTransport free the block.
  return cciReportError2(&conversation->Memory, transportUnknown,
                         {.number = {conversation->TransportType}, .text = {}});
}

}  // namespace

std::int32_t clbBindTransport(Work* work, TransportConfig* config, CONV** conversation,
                              TransportKind transportType, RERR* error) {
  FunctionTrace trace(componentCommunications, conversationBindTransport);
  *conversation = nullptr;
  void* block = nullptr;
  if (xcsGetMemFn(0, componentCommunications, conversationBindTransport, sizeof(CONV), 0, &block) != rcOk)
    return trace.result(rrxError2(error, channelNoStorage));

  // The braces clear the raw storage, so that clbFreeBlock finds defined pointers even when
  // binding fails at once.
  auto* bound = new (block) CONV{};
  std::memcpy(bound->EyeCatcher, conversationEyeCatcher, sizeof bound->EyeCatcher);
  bound->TransportType = transportType;
  // Counts the time since the last send from the block's creation, not from the epoch.
  bound->LastSendTime = std::time(nullptr);
  const auto result = bindOperations(work, config, bound);
  if (result == 0) {
    *conversation = bound;
    return 0;
  }
  // The details of the failure lie in the block's own memory, so they are passed on before the
  // block is freed.
  rriCommsError(work, &bound->Memory, result);
  clbFreeBlock(bound);
  return trace.result(result);
}

// Releases memory only: it closes no connection and leaves the set and the counts alone. A
// conversation that was counted in must go through closeTransport and countOut first.
void clbFreeBlock(CONV* conversation) {
  emptyConversationMemory(&conversation->Memory);
  xcsFreeMemFn(0, componentCommunications, 0, conversation->pPeerHostNameList);
  xcsFreeMemFn(0, componentCommunications, 0, conversation->CertificateMap);
  // Spoils the eye-catcher, so that freed storage is not taken for a live block.
  conversation->EyeCatcher[0] = '?';
  xcsFreeMemFn(0, componentCommunications, 0, conversation);
}

// Works from the parameters alone, without a block. A type outside the four does nothing.
void clbDropAccepted(TransportConfig* config) {
  switch (config->TransportType) {
    case transportTcp: return cciTcpDropAccepted(config);
    case transportNetbios: return cciNetbiosDropAccepted(config);
    case transportSpx: return cciSpxDropAccepted(config);
    case transportLu62: return cciLu62DropAccepted(config);
  }
}

std::int32_t clbBindSecure(Work*, CONV* conversation) {
  FunctionTrace trace(componentCommunications, conversationBindSecure);
  // Cleared first, so that a plain conversation has null entries; closeSecureSocket tests for
  // that.
  conversation->Secure = {};
  if (conversation->SecureType == securePlain) return 0;
  if (conversation->SecureType == secureTls) {
    // Written without taking the mutex, because the caller holds it and it cannot be locked twice
    // by one thread.
    conversationTotals.SecureEndHook = cciSslSecureEndComms;
    cciSslBindOperations(conversation);
    return 0;
  }
  return trace.result(cciReportError2(
      &conversation->Memory, stateNotAllowed,
      {.number = {static_cast<std::int32_t>(conversation->SecureType)}, .text = {"unknown secure type"}}));
}

std::int32_t clbEndTransports(Work* work) {
  FunctionTrace trace(componentCommunications, conversationEndTransports);
  // The exchange makes the routine run once for each registration; the next bindTcp registers it
  // again.
  const auto hook = std::exchange(conversationTotals.TransportEndHook, nullptr);
  return trace.result(hook == nullptr ? 0 : hook(work));
}

std::int32_t clbEndSecure(Work* work, std::int32_t* unloaded) {
  FunctionTrace trace(componentCommunications, conversationEndSecure);
  const auto hook = conversationTotals.SecureEndHook;
  // Returns without writing to unloaded, so the caller has to set it beforehand, as countOut does
  // with 0.
  if (hook == nullptr) return 0;
  const auto result = hook(work, unloaded);
  // The hook is kept until the routine reports an unload, so a later call can try again. The
  // report counts even when the result is a failure.
  if (*unloaded != 0) conversationTotals.SecureEndHook = nullptr;
  return trace.result(result);
}

}  // namespace kx
