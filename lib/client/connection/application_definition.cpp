/*
 * Checks channel definitions and copies those that pass. The copying function runs the tracing one
 * first, so both turn down the same input, and one helper traces and reports the field at fault.
 */
#include "lib/client/connection/application_definition.h"

#include <cstddef>
#include <string>

#include "lib/client/connection/connection_functions.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

std::int32_t refuse(Work* work, const KXCD& given, const char* field, std::int32_t value) {
  xtr_parms("KXCD @ %p", static_cast<const void*>(&given));
  // Only the bytes before ReceiveUserData go to the trace.
  xtr_FNC_data(componentClient, connectCheckDefinition, "KXCD", &given, offsetof(KXCD, ReceiveUserData));
  return reportWrongField(work, field, std::to_string(value));
}

}  // namespace

std::int32_t rccvTraceChannelDef(Work* work, const KXCD& given) {
  if (nativeLength<KXCD>(given.Version) == 0) return refuse(work, given, "Version", given.Version);
  if (given.ChannelType != KXCHT_CLIENT_CONNECTION)
    return refuse(work, given, "ChannelType", given.ChannelType);
  return 0;
}

std::int32_t rccvCopyChannelDef(Work* work, const KXCD& given, std::unique_ptr<ChannelDefinition>* copy) {
  std::int32_t result = rccvTraceChannelDef(work, given);
  if (result == 0) result = copyChannelDefinition(work, given, copy);
  // The copy is looked at only when both steps before have succeeded.
  if (result == 0) xtr_parms("KXCDChanDefLength=%d", (*copy)->Cd.StrucLength);
  return result;
}

}  // namespace kx
