/*
 * Turns the parameters of a call into one completion code and reason. Small checks each give a
 * reason or 0; each zst function lists them in the order in which they count and hands them to
 * answer, which picks the first refusal. Along the way normaliseName writes the property name in
 * UTF-8 to the caller's string, and some functions also fill in a CCSID. These outputs may be
 * written even when the call is refused.
 */
#include "platform/utilities/message_handle_parameter_checks.h"

#include <algorithm>
#include <bit>
#include <initializer_list>
#include <limits>
#include <string_view>

#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_handle_properties.h"
#include "platform/utilities/property_block.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// Every check gives the reason against the call, or 0. The first one counts.
void answer(std::initializer_list<std::int32_t> reasons, std::int32_t* compCode, std::int32_t* reason) {
  // All checks have run by now, since a braced list is evaluated from left to right before the
  // call. So each check must bear a null or wrong parameter, even when an earlier one has already
  // refused.
  const auto* refusal = std::ranges::find_if(reasons, [](std::int32_t found) { return found != KXRC_NONE; });
  *reason = refusal == reasons.end() ? KXRC_NONE : *refusal;
  *compCode = *reason == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
}

template <typename Structure>
std::int32_t checkOptions(const Structure* options, const Structure& defaults, std::int32_t allowed = 0) {
  // The version must be exactly that of the defaults, and no option outside `allowed` may be set:
  // 0 refuses every option, ~0 refuses none.
  const bool good = options && std::ranges::equal(options->StrucId, defaults.StrucId) &&
                    options->Version == defaults.Version && (options->Options & ~allowed) == 0;
  return good ? KXRC_NONE : KXRC_OPTIONS_INVALID;
}

std::int32_t checkGiven(const void* parameter, std::int32_t reason) {
  return parameter ? KXRC_NONE : reason;
}

std::int32_t checkBuffer(std::int32_t length, const void* buffer) {
  if (length < 0) return KXRC_BUFFER_LENGTH_INVALID;
  // A null buffer is accepted with a length of 0.
  return length > 0 && !buffer ? KXRC_BUFFER_MISSING : KXRC_NONE;
}

std::int32_t checkDescriptor(const KXMD* descriptor) {
  const KXMD defaults = KXMD_DEFAULT;
  // Unlike the option structures, a descriptor may have any version for which nativeLength gives a
  // length.
  const bool good = descriptor && std::ranges::equal(descriptor->StrucId, defaults.StrucId) &&
                    nativeLength<KXMD>(descriptor->Version) != 0;
  return good ? KXRC_NONE : KXRC_MESSAGE_DESCRIPTOR_INVALID;
}

std::int32_t checkValue(std::int32_t type, std::int32_t length, const void* value) {
  // A type is a single bit from KXTYPE_STRING to KXTYPE_NULL; a value such as 6, with two bits
  // set, is refused.
  const bool isType =
      std::has_single_bit(static_cast<std::uint32_t>(type)) && type >= KXTYPE_STRING && type <= KXTYPE_NULL;
  if (!isType) return KXRC_OPTIONS_INVALID;
  // A negative result means that the type fixes no length; then only the buffer check applies.
  const std::int32_t fixedLength = propertyValueLength(type);
  if (fixedLength >= 0 && length != fixedLength) return KXRC_BUFFER_LENGTH_INVALID;
  return checkBuffer(length, value);
}

std::int32_t normaliseName(const KXCHARV* name, std::string* normalised) {
  // A missing name is treated as an empty one, and both are refused.
  const std::string_view text = name ? stringText(name, *name) : std::string_view();
  if (text.empty()) return KXRC_OPTIONS_INVALID;
  if (!convertWholeText(name->CodedCharSetId, KXENC_NATIVE, text, KXCCSID_UTF8, KXENC_NATIVE, normalised)) {
    return KXRC_SOURCE_CCSID_INVALID;
  }
  // The limit applies to the UTF-8 form, so a name that is shorter in its own character set may
  // still exceed it.
  return normalised->size() > longestPropertyName ? KXRC_PROPERTY_NAME_TOO_BIG : KXRC_NONE;
}

// The pattern for every name is no name.
std::int32_t checkOneName(const std::string& normalised) {
  return normalised == anyPropertyName ? KXRC_OPTIONS_INVALID : KXRC_NONE;
}

}  // namespace

void zstKXCRTMH_CheckParms(const KXCMHO* options, const KXHMSG* handle, std::int32_t* compCode,
                           std::int32_t* reason) {
  // The handle is checked only for a place to be given, not for what that place holds.
  answer({checkOptions(options, KXCMHO_DEFAULT), checkGiven(handle, KXRC_MESSAGE_HANDLE_INVALID)}, compCode,
         reason);
}

void zstKXDLTMH_CheckParms(const KXHMSG* handle, const KXDMHO* options, std::int32_t* compCode,
                           std::int32_t* reason) {
  answer({checkOptions(options, KXDMHO_DEFAULT), checkGiven(handle, KXRC_MESSAGE_HANDLE_INVALID)}, compCode,
         reason);
}

void zstKXSETMP_CheckParms(const KXSMPO* options, const KXCHARV* name, std::string* normalisedName,
                           const KXPD* descriptor, std::int32_t type, std::int32_t valueLength,
                           const void* value, std::int32_t* valueCcsid, std::int32_t* compCode,
                           std::int32_t* reason) {
  // checkOneName reads the string that normaliseName writes, so it must come after it. The
  // property descriptor may be null; when given, its options are not judged here.
  answer({checkOptions(options, KXSMPO_DEFAULT), normaliseName(name, normalisedName),
          checkOneName(*normalisedName), descriptor ? checkOptions(descriptor, KXPD_DEFAULT, ~0) : KXRC_NONE,
          checkValue(type, valueLength, value)},
         compCode, reason);
  // Set whatever the checks said; without options the caller's value stays as it was.
  if (options) *valueCcsid = ccsidOrProcess(options->ValueCCSID);
}

void zstKXINQMP_CheckParms(const KXIMPO* options, const KXCHARV* name, std::string* normalisedName,
                           const std::int32_t* type, std::int32_t bufferLength, const void* value,
                           const std::int32_t* dataLength, std::int32_t* requestedCcsid,
                           std::int32_t* compCode, std::int32_t* reason) {
  // There is no checkOneName here, so an inquiry may give the pattern for every name.
  answer({checkOptions(options, KXIMPO_DEFAULT, KXIMPO_CONVERT_VALUE | KXIMPO_NEXT),
          normaliseName(name, normalisedName), checkGiven(type, KXRC_OPTIONS_INVALID),
          checkBuffer(bufferLength, value), checkGiven(dataLength, KXRC_DATA_LENGTH_INVALID)},
         compCode, reason);
  if (options) *requestedCcsid = ccsidOrProcess(options->RequestedCCSID);
}

void zstKXDLTMP_CheckParms(const KXDMPO* options, const KXCHARV* name, std::string* normalisedName,
                           std::int32_t* compCode, std::int32_t* reason) {
  answer({checkOptions(options, KXDMPO_DEFAULT), normaliseName(name, normalisedName),
          checkOneName(*normalisedName)},
         compCode, reason);
}

void zstKXBUFMH_CheckParms(const KXBMHO* options, const KXMD* descriptor, std::int32_t length,
                           const void* buffer, const std::int32_t* dataLength, std::int32_t* compCode,
                           std::int32_t* reason) {
  answer({checkOptions(options, KXBMHO_DEFAULT, KXBMHO_REMOVE_HEADER), checkDescriptor(descriptor),
          checkBuffer(length, buffer), checkGiven(dataLength, KXRC_DATA_LENGTH_INVALID)},
         compCode, reason);
}

void zstKXMHBUF_CheckParms(const KXMHBO* options, const KXCHARV* name, std::string* normalisedName,
                           const KXMD* descriptor, std::int32_t bufferLength, const void* buffer,
                           const std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  // Here too the pattern for every name is accepted, but an empty name is not.
  answer({checkOptions(options, KXMHBO_DEFAULT), normaliseName(name, normalisedName),
          checkDescriptor(descriptor), checkBuffer(bufferLength, buffer),
          checkGiven(dataLength, KXRC_DATA_LENGTH_INVALID)},
         compCode, reason);
}

}  // namespace kx
