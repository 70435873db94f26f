/*
 * Decides whether a verb goes to the queue manager or to the multicast layer. Verbs that need a
 * known object have the application's handle looked up, and the handle to send is stored in the
 * call. A verb on a multicast object usually ends here, but a service-provider verb goes on, as
 * does a close unless the object is a multicast local queue. After false nothing is to be sent.
 */
#include "lib/client/flows/object_routing.h"

#include "lib/client/flows/verb_checks.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/records/object_handles.h"

namespace kx {
namespace {

constexpr std::int32_t noObject = -1;

bool isGiven(const std::int32_t* handle) {
  // Null, 0 and -1 all count as no handle.
  return handle != nullptr && *handle != 0 && *handle != noObject;
}

// The application's handle that has to be known, or null.
const std::int32_t* handleToFind(const VerbRequest& verb) {
  switch (verb.Type) {
    case requestClose:
    case requestGet:
    case requestPut:
    case requestSet:
    case requestInquire: return verb.ObjectHandle;
    case requestSubscriptionRequest: return verb.SubscriptionHandle;
    case requestSubscribe: {
      // For a managed subscription the handle is not looked up, whatever value the application
      // left in it.
      const bool isManaged = verb.Sd != nullptr && (verb.Sd->Options & KXSO_MANAGED) != 0;
      return isGiven(verb.ObjectHandle) && !isManaged ? verb.ObjectHandle : nullptr;
    }
    case requestSpi:
      if (verb.SpiVerb == spiPut || verb.SpiVerb == spiGet) return verb.ObjectHandle;
      // Other service-provider verbs skip the lookup, and plainHandle passes on their handle as it
      // is.
      return verb.SpiVerb == spiSubscribe && isGiven(verb.ObjectHandle) ? verb.ObjectHandle : nullptr;
    default: return nullptr;
  }
}

// What is sent when nothing was looked up.
std::int32_t plainHandle(const VerbRequest& verb) {
  const bool takesAny = verb.Type == requestSubscribe || verb.Type == requestSpi;
  // A subscribe with handle -1 is not looked up and sends -1, while a connect sends 0.
  return takesAny && verb.ObjectHandle != nullptr ? *verb.ObjectHandle : 0;
}

// The few verbs that multicast objects know. A close of most of them also goes to the queue manager.
void serveMulticast(VerbCall& call) {
  const ObjectKind kind = call.object->Kind;
  const SegmentType verb = call.verb.Type;
  std::int32_t result = 0;
  if (kind == ObjectKind::multicastPublisher && verb == requestPut) {
    result = rmcPut(call.work, call.connection, call.object, call.verb, call.compCode, call.reason);
  } else if (kind == ObjectKind::multicastLocalQueue && verb == requestInquire) {
    result = rmcInq(call.work, call.connection, call.object, call.verb, call.compCode, call.reason);
  } else if (kind == ObjectKind::multicastLocalQueue && verb == requestClose) {
    result = rmcClose(call.work, call.connection, call.object, call.compCode, call.reason);
  } else if (kind == ObjectKind::multicastSubscription) {
    // A close does not get here for a subscription, because routeByObject lets it through first.
    call.refuse(KXRC_OBJECT_HANDLE_INVALID);
  } else {
    // For example a get on a publisher, which takes nothing but a put here.
    rcafNotOpenReason(verb, call.compCode, call.reason);
  }
  // If the layer has already set a completion code, that outcome stands.
  if (result != 0 && *call.compCode == KXCC_OK) call.breakOff(result);
}

}  // namespace

bool routeByObject(VerbCall& call, bool* servedLocally) {
  const std::int32_t* handle = handleToFind(call.verb);
  if (handle == nullptr) {
    call.serverHandle = plainHandle(call.verb);
    return true;
  }
  call.object = rccFindObjectHandle(call.work, call.connection, handle, call.compCode, call.reason);
  if (call.object == nullptr) return false;
  // LiveHandle is atomic and is loaded once, so that the whole verb works with one value. It may
  // be KXHOBJ_NONE, which closeFlow checks.
  call.serverHandle =
      isMulticast(*call.object) ? call.object->Multicast.LiveHandle.load() : call.object->ServerHandle;

  if (!isMulticast(*call.object) || call.verb.Type == requestSpi) return true;
  // Also set for a close that still goes on to the queue manager, since closeFlow ends the
  // multicast part as well.
  if (servedLocally != nullptr) *servedLocally = true;
  if (call.verb.Type == requestClose && call.object->Kind != ObjectKind::multicastLocalQueue) return true;
  serveMulticast(call);
  return false;
}

}  // namespace kx
