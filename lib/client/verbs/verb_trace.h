// The lines that a verb writes about its arguments and results. Ask traceIsOn() before the first of them.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "lib/client/verbs/verb_frame.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {

// What stands in an activity line for an argument that was not given.
constexpr auto noValue = static_cast<std::int32_t>(0xDEADDEAD);

// Heads of the two parts, in front of the work and behind it.
void traceStart(const VerbFrame& verb, const char* name);
void traceEnd(const VerbFrame& verb, const char* name);

void traceText(const VerbFrame& verb, std::string_view text);
void traceNumber(const VerbFrame& verb, std::string_view title, std::int32_t value);
void traceData(const VerbFrame& verb, std::string_view title, const void* data, std::size_t length);

// "Name:" with a dump, or "Name: NULL".
void traceIfGiven(const VerbFrame& verb, std::string_view name, const void* data, std::size_t length);
template <typename Structure>
void traceStructure(const VerbFrame& verb, std::string_view name, const Structure* structure) {
  std::size_t length = sizeof(Structure);
  if constexpr (requires { structure->Version; }) {
    if (structure != nullptr && nativeLength<Structure>(structure->Version) != 0)
      length = nativeLength<Structure>(structure->Version);
  }
  traceIfGiven(verb, name, structure, length);
}

// An argument that may be wrong: nothing is read for a length below 1, and no more than `most` bytes.
void traceArray(const VerbFrame& verb, std::string_view title, const void* data, std::int64_t length,
                std::int64_t most);

// A text that a descriptor gives, if it gives one.
void traceString(const VerbFrame& verb, std::string_view title, const void* structure, const KXCHARV& string);

// With the object records; the strings of the descriptor only on request.
void traceObject(const VerbFrame& verb, const KXOD* descriptor, bool withStrings);
// What became of each object, once the reason tells that there were several answers.
void traceObjectResponses(const VerbFrame& verb, const KXOD* descriptor);
void tracePutOptions(const VerbFrame& verb, const KXPMO* options);
void tracePutResponses(const VerbFrame& verb, const KXPMO* options);

// As much of a message as the setting of the trace allows.
void traceMessage(const VerbFrame& verb, const void* data, std::int32_t length);
// Data of a message of `whole` bytes. A length that the put is going to refuse says nothing about the buffer.
void traceDataToPut(const VerbFrame& verb, const void* data, std::int32_t length, std::int64_t whole);

void traceOutcomeToCome(const VerbFrame& verb);
void traceOutcome(const VerbFrame& verb);

}  // namespace kx
