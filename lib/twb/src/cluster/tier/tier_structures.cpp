/*
 * Zeroes a tier structure, marks its header and writes the defaults, refusing a null pointer or an
 * unknown type before any memory is touched.
 */
#include "lib/twb/src/cluster/tier/tier_structures.h"

#include <cstring>

#include "lib/twb/include/vyr_tier.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

// Takes the structures whose defaults are all zero. For vyrTierParameters the overload below wins,
// since a plain function is preferred to a template that matches equally well.
template <typename Structure>
void setDefaults(Structure&) {}

void setDefaults(vyrTierParameters& tier) {
  // The arrays take their types from the fields, so each copy below has exactly the field's size.
  // Too many values would not compile; too few would leave zeros at the end.
  constexpr decltype(tier.general_words) general = {-1, 0, 524284, 262144, 1};
  constexpr decltype(tier.coordinator_words) coordinator = {208, 500,   10000, 60000, 1, 256,
                                                            64,  30000, 5000,  30000, 1, 4000};
  constexpr decltype(tier.control_words) control = {4051, 5, 60000, 5};
  std::memcpy(tier.general_words, general, sizeof general);
  std::memcpy(tier.coordinator_words, coordinator, sizeof coordinator);
  std::memcpy(tier.control_words, control, sizeof control);
  copyText(tier.general_text, "CHAC");
  copyText(tier.coordinator_library, "libcZOK");
  copyText(tier.control_group, "232.1.1.1");
  copyText(tier.control_topic_name, "PAXTControl");
}

template <typename Structure>
int fill(void* memory) {
  // The zeroing has to come first, as it would wipe the marker and the defaults.
  auto& structure = *static_cast<Structure*>(std::memset(memory, 0, sizeof(Structure)));
  structure.header.marker = VYR_STRUCT_MARKER;
  setDefaults(structure);
  return VYR_SUCCESS;
}

}  // namespace

int paxtInitStructure(int type, void* structure, int /*version*/, int* error) {
  if (structure == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  switch (type) {
    case VYR_STRUCT_TIER_PARAMETERS: return fill<vyrTierParameters>(structure);
    case VYR_STRUCT_TIER_MEMBER: return fill<vyrTierMember>(structure);
    case VYR_STRUCT_TIER_RESERVED_A: return fill<vyrTierReservedA>(structure);
    case VYR_STRUCT_TIER_RESERVED_B: return fill<vyrTierReservedB>(structure);
    case VYR_STRUCT_TIER_RESERVED_C: return fill<vyrTierReservedC>(structure);
    case VYR_STRUCT_TIER_RESERVED_D: return fill<vyrTierReservedD>(structure);
    default: return fail(error, VYR_ERR_BAD_PARAMETER);
  }
}

}  // namespace kx::twb
