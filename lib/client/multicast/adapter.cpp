/*
 * Ties the client to the multicast library: it starts the library, turns its error numbers into a
 * completion code and reason, and finds a work area for threads on which it calls back. Library
 * errors pass through cumMapError to cumFail, which keeps the first failure. For an event,
 * cumBeginEvent gets its work area from cumCallbackWork and may hand on a null.
 */
#include "lib/client/multicast/adapter.h"

#include <kxclient/kxi.h>

#include <atomic>
#include <new>

#include "lib/client/connection/thread_work.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/text.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Set only after both start calls have returned, so a thread that reads true without the mutex
// finds the library started.
constinit std::atomic<bool> isLibraryStarted{false};

}  // namespace

// Once the library runs, the first test returns without taking the mutex. The mutex is not
// recursive, so a thread that already holds it must not call this.
std::int32_t cumStartLibrary(std::int32_t* compCode, std::int32_t* reason) {
  if (isLibraryStarted) return 0;
  const std::lock_guard hold(libraryStartMutex);
  // Another thread may have finished the start while this one waited for the mutex.
  if (isLibraryStarted) return 0;
  try {
    twb::vyr_os_description();
    twb::vyr_log_lib_init();
  } catch (const std::bad_alloc&) {
    // The flag stays false, so a later call tries the start again.
    return cumFail(KXRC_RESOURCE_UNAVAILABLE, compCode, reason);
  }
  isLibraryStarted = true;
  return 0;
}

// Several errors share a reason, and one that is not listed still gets the general multicast
// reason.
std::int32_t cumMapError(int libraryError) {
  switch (libraryError) {
    case VYR_ERR_MEMORY: return KXRC_STORAGE_SHORTAGE;
    case VYR_ERR_SOCKET:
    case VYR_ERR_SOCKET_CREATE:
    case VYR_ERR_TOPIC_INVALID:
    case VYR_ERR_TOO_MANY_INSTANCES:
    case VYR_ERR_TOO_MANY_STREAMS: return KXRC_RESOURCE_UNAVAILABLE;
    case VYR_ERR_PACKET_SEND: return KXRC_MULTICAST_SEND_ERROR;
    case VYR_ERR_CONFIG_ENTRY:
    case VYR_ERR_BAD_PARAMETER: return KXRC_MULTICAST_CONFIGURATION_ERROR;
    case VYR_ERR_INTERFACE:
    case VYR_ERR_LOCAL_INTERFACE: return KXRC_MULTICAST_INTERFACE_ERROR;
    case VYR_ERR_BAD_ADDRESS: return KXRC_MULTICAST_ADDRESS_INVALID;
    default: return KXRC_MULTICAST_ERROR;
  }
}

// Reads the completion code first, so the caller must have set it. If it already says failed, the
// earlier reason stays, but the result is rcAdapterFailed all the same.
std::int32_t cumFail(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  if (*compCode != KXCC_FAILED) {
    *compCode = KXCC_FAILED;
    *reason = why;
  }
  return rcAdapterFailed;
}

std::int32_t cumLibraryFailed(int libraryError, std::int32_t* compCode, std::int32_t* reason) {
  if (traceIsOn()) {
    // Filled with zeros, so that it prints as empty if the library writes nothing.
    char text[100]{};
    vyr_error_text(libraryError, text, sizeof text);
    xtr_parms("Vyr.Error %s", text);
  }
  return cumFail(cumMapError(libraryError), compCode, reason);
}

// Gives an empty string rather than null, so the result can go straight into a %s.
const char* cumEventName(std::int32_t type) {
  switch (type) {
    case VYR_PACKET_LOSS: return "VYR_PACKET_LOSS";
    case VYR_HEARTBEAT_TIMEOUT: return "VYR_HEARTBEAT_TIMEOUT";
    case VYR_VERSION_CONFLICT: return "VYR_VERSION_CONFLICT";
    case VYR_RELIABILITY: return "VYR_RELIABILITY";
    case VYR_CLOSED_TRANS: return "VYR_CLOSED_TRANS";
    case VYR_STREAM_ERROR: return "VYR_STREAM_ERROR";
    case VYR_NEW_SOURCE: return "VYR_NEW_SOURCE";
    case VYR_RECEIVE_QUEUE_TRIMMED: return "VYR_RECEIVE_QUEUE_TRIMMED";
    case VYR_PACKET_LOSS_NACK_EXPIRE: return "VYR_PACKET_LOSS_NACK_EXPIRE";
    case VYR_ACK_RETRIES_EXCEEDED: return "VYR_ACK_RETRIES_EXCEEDED";
    case VYR_STREAM_SUSPEND_NACK: return "VYR_STREAM_SUSPEND_NACK";
    case VYR_STREAM_RESUME_NACK: return "VYR_STREAM_RESUME_NACK";
    case VYR_STREAM_EXPELLED: return "VYR_STREAM_EXPELLED";
    case VYR_FIRST_MESSAGE: return "VYR_FIRST_MESSAGE";
    case VYR_LATE_JOIN_FAILURE: return "VYR_LATE_JOIN_FAILURE";
    case VYR_MESSAGE_LOSS: return "VYR_MESSAGE_LOSS";
    case VYR_SEND_PACKET_FAILURE: return "VYR_SEND_PACKET_FAILURE";
    case VYR_REPAIR_DELAY: return "VYR_REPAIR_DELAY";
    case VYR_MEMORY_ALERT_ON: return "VYR_MEMORY_ALERT_ON";
    case VYR_MEMORY_ALERT_OFF: return "VYR_MEMORY_ALERT_OFF";
    case VYR_NACK_ALERT_ON: return "VYR_NACK_ALERT_ON";
    case VYR_NACK_ALERT_OFF: return "VYR_NACK_ALERT_OFF";
    case VYR_REPAIR_ALERT_ON: return "VYR_REPAIR_ALERT_ON";
    case VYR_REPAIR_ALERT_OFF: return "VYR_REPAIR_ALERT_OFF";
    case VYR_RELIABILITY_CHANGED: return "VYR_RELIABILITY_CHANGED";
    case VYR_HANDSHAKE_ESTABLISH_SUCCESS: return "VYR_HANDSHAKE_ESTABLISH_SUCCESS";
    case VYR_HANDSHAKE_ESTABLISH_FAILURE: return "VYR_HANDSHAKE_ESTABLISH_FAILURE";
    case VYR_HANDSHAKE_TIMEOUT: return "VYR_HANDSHAKE_TIMEOUT";
    case VYR_ACK_TIMEOUT_ALERT_ON: return "VYR_ACK_TIMEOUT_ALERT_ON";
    case VYR_ACK_TIMEOUT_ALERT_OFF: return "VYR_ACK_TIMEOUT_ALERT_OFF";
    case VYR_STREAM_REJECTED_AT_DESTINATION: return "VYR_STREAM_REJECTED_AT_DESTINATION";
    default: return "";
  }
}

Work* cumCallbackWork() {
  // Comes first, so that a forked process neither looks up a thread entry nor sets up a work area.
  if (inForkedProcess()) return nullptr;
  ThreadControlBlock* thread = xihQueryThreadEntry2();
  Work* work = thread != nullptr ? thread->workArea : nullptr;
  // An existing work area is used again only when it is marked as the client's. Otherwise, also
  // when the thread has no entry yet, one is set up below.
  if (work != nullptr && (work->Flags & workClientThread) != 0) {
    xtrEstablishTraceStatus();
    return work;
  }
  // These codes stay local: the caller learns of a failure only from the null result.
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rccInitThreadWork(thread, &work, &compCode, &reason);
  return compCode != KXCC_FAILED ? work : nullptr;
}

// The caller must be ready for null, in which case the event is not traced either.
Work* cumBeginEvent(const vyrEvent& event) {
  Work* work = cumCallbackWork();
  if (work != nullptr && traceIsOn())
    xtr_parms("%d %s %s", event.type, cumEventName(event.type), event.source_addr);
  return work;
}

}  // namespace kx
