// Making, checking, comparing and tracing channel definitions.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <memory>
#include <string_view>

#include "lib/client/records/channel_definition_record.h"
#include "platform/common/result_codes.h"

namespace kx {

struct Work;

// The interface's default values at the newest version.
ChannelDefinition defaultChannelDefinition();

// Brings the fields of the public structure that stand for the members in line with them.
void settleOwnedFields(ChannelDefinition* definition);

// The value of DefReconnect for definitions that are too old to have one: the configuration's.
std::int32_t defaultReconnectOf(const Work* work);

// A checked copy of what an application or an exit gives, of any version, with all that it leads to. 0, or
// what rcdCheckChannelDef answers.
std::int32_t copyChannelDefinition(Work* work, const KXCD& given, std::unique_ptr<ChannelDefinition>* copy);

// Pads the texts of a definition of the newest version with blanks and checks its fields. 0, or 0x20009498
// with the first wrong field and its value in the error block.
std::int32_t rcdCheckChannelDef(Work* work, KXCD* definition);

constexpr ResultCode wrongDefinitionField = resultCode(0x20009498);
// Makes the field the pending error: wrongDefinitionField.
ResultCode reportWrongField(Work* work, std::string_view field, std::string_view value);

// True when both lead to the same channel in the same way, wherever their texts lie.
bool sameChannelDefinition(const ChannelDefinition& left, const ChannelDefinition& right);

// Into the trace, without the passwords and user identifiers.
void traceChannelDefinition(const char* title, const KXCD& definition);

}  // namespace kx
