/*
 * Copies what one session has negotiated into another session record, as startSharing does for the
 * primary session before the receive thread runs. Most members are simply assigned. Some go
 * through renew, and ProtocolLevel goes through sharedWord, because another thread may be reading
 * the target meanwhile.
 */
#include "lib/client/session/session_attributes.h"

#include <algorithm>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

// For what the receive thread of a shared socket reads in its record, also while that is copied again: values
// that stay the same are not written.
template <typename Value>
void renew(Value& to, const Value& from) {
  // Even writing an equal value would be a data race with a thread that reads the member without a
  // lock; comparing first leaves just reads on both sides.
  if (to != from) to = from;
}

}  // namespace

void rmsCopySessionAttrs(RSES* to, const RSES* from) {
  FunctionTrace trace(componentClient, sessionCopyAttributes);
  to->Flags = from->Flags;
  renew(to->StatusEntry, from->StatusEntry);
  renew(to->Definition, from->Definition);
  to->Kind = from->Kind;
  to->CapabilityFlags1 = from->CapabilityFlags1;
  to->CapabilityFlags2 = from->CapabilityFlags2;
  to->CapabilityFlags3 = from->CapabilityFlags3;
  to->MaxSize = from->MaxSize;
  to->ConversionRequired = from->ConversionRequired;
  renew(to->LocalCcsid, from->LocalCcsid);
  to->PartnerCcsid = from->PartnerCcsid;
  // Unlike the renewed members this one is stored even if it is unchanged, so the write itself has
  // to go through sharedWord.
  sharedWord(to->ProtocolLevel).store(from->ProtocolLevel);
  std::ranges::copy(from->PartnerQMgrName, to->PartnerQMgrName);
  std::ranges::copy(from->QMgrId, to->QMgrId);
  renew(to->SSLResetCount, from->SSLResetCount);
  std::ranges::copy(from->Compression, to->Compression);
  to->AgreedMessageCode = from->AgreedMessageCode;
  // Only the pointer is copied. Both records then lead to the same name, so it must be freed
  // through just one of them.
  to->PartnerIssuerName = from->PartnerIssuerName;
  to->PartnerIssuerNameLength = from->PartnerIssuerNameLength;
  to->ConvPerSocket = from->ConvPerSocket;
  to->CapabilityFlags = from->CapabilityFlags;
  to->PasswordProtection = from->PasswordProtection;
  std::ranges::copy(from->ClientRandom, to->ClientRandom);
  std::ranges::copy(from->PartnerRandom, to->PartnerRandom);
}

}  // namespace kx
