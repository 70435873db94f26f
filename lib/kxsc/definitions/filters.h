// The WHERE of a DISPLAY. It is checked, and its attribute is shown; it selects nothing.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/kxsc/definitions/command_parameters.h"

namespace kx {

struct FilterDescriptor {
  std::int32_t Type = 0;  // 0: the command has no filter
  std::int32_t Parameter = 0;
  std::int32_t Operator = 0;
  std::int32_t AttrLength = 0;
  std::int32_t IntegerValue = 0;
  std::int32_t CodedCharSetId = 0;
  std::string_view ValueBytes{};  // in the command
};

// Reads on to the next filter, which may name one of the attributes. False: the command has failed.
bool pcfCheckFilter(CommandServerContext* context, PcfReader* reader, TakenParameters attributes,
                    FilterDescriptor* filter);

}  // namespace kx
