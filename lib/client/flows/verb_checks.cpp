/*
 * Holds the checks that can end a verb without an exchange: whether the session can carry it,
 * which reason fits an object not opened for it, and whether its put options can be sent. Results
 * go out through the completion code and reason. The check of put options leaves both untouched
 * when it finds nothing to refuse.
 */
#include "lib/client/flows/verb_checks.h"

#include "lib/client/records/connection_record.h"
#include "lib/client/records/session_record.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::uint32_t smallestSegmentSize = 376;  // a whole connect request

// Logical order, and bits that have no meaning.
constexpr std::uint32_t notReconnectablePutOptions = 0xE3588019;

std::int32_t notOpenReason(SegmentType verb) {
  switch (verb) {
    case requestGet: return KXRC_NOT_OPEN_FOR_INPUT;
    case requestPut: return KXRC_NOT_OPEN_FOR_OUTPUT;
    case requestSet: return KXRC_NOT_OPEN_FOR_SET;
    case requestInquire: return KXRC_NOT_OPEN_FOR_INQUIRE;
    default: return KXRC_OBJECT_HANDLE_INVALID;
  }
}

// The text is for the trace, and its presence is the refusal; null lets the options pass.
const char* descriptorForOutputRefusal(const KXPMO& options) {
  if ((options.Options & KXPMO_MD_FOR_OUTPUT_ONLY) == 0) return nullptr;
  if (options.Version < 3) return "KXPMO_MD_FOR_OUTPUT_ONLY and KXPMO <= 3";
  // One of the two handles is enough.
  if (options.OriginalMsgHandle == 0 && options.NewMsgHandle == 0)
    return "KXPMO_MD_FOR_OUTPUT_ONLY and no proerty handle provided";
  return nullptr;
}

}  // namespace

bool checkSession(VerbCall& call) {
  if (call.session == nullptr || call.session->Conversation == nullptr) {
    call.refuse(KXRC_CONNECTION_BROKEN);
  } else if (call.session->MaxSize < smallestSegmentSize) {
    call.refuse(KXRC_BUFFER_LENGTH_INVALID);
  }
  // Asks the completion code, so a verb that had failed before this call gets false as well.
  return !call.failed();
}

void rcafNotOpenReason(SegmentType verb, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = notOpenReason(verb);
}

void rcafCheckPutOptions(const RKXC* connection, const KXPMO& options, std::int32_t* compCode,
                         std::int32_t* reason) {
  if (const char* refusal = descriptorForOutputRefusal(options)) {
    xtr_parms("%s", refusal);
    *compCode = KXCC_FAILED;
    *reason = KXRC_MESSAGE_DESCRIPTOR_INVALID;
    // Leaves at once, so that the second check cannot replace this reason.
    return;
  }
  // The mask applies only where a reconnect is possible, and a single bit of it is enough to
  // refuse.
  if ((connection->ReconnectStatus & reconnectPossible) != 0 &&
      (static_cast<std::uint32_t>(options.Options) & notReconnectablePutOptions) != 0) {
    *compCode = KXCC_FAILED;
    *reason = KXRC_OPTION_NOT_RECONNECTABLE;
  }
}

}  // namespace kx
