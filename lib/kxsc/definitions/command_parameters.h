// A handler's reading of its command. Every wrong parameter gets an error response of its own, and the
// reading goes on as long as the message can be followed. False: the command has failed.
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/kxsc/definitions/responses.h"
#include "lib/kxsc/pcf/pcf_reader.h"

namespace kx {

struct TakenParameter {
  std::int32_t id;
  std::int32_t longest = sizeof(std::int32_t);  // bytes of its value, or of each text of a list
};
using TakenParameters = std::span<const TakenParameter>;

const TakenParameter* findTaken(TakenParameters taken, std::int32_t id);

// A better reason than "not taken".
struct Refusal {
  std::int32_t id;
  std::int32_t reason;
};

struct ParameterRules {
  TakenParameters taken{};
  std::span<const Refusal> refusals{};
  bool takesForce = false;
  bool takesReplace = false;
  std::int32_t errorOfFilter = 0;  // an internal error; with none, filters are passed over
};

struct CommandValues {
  std::vector<PcfParameter> recorded;  // in the order of their arrival; the two flags are not among them
  std::optional<bool> force;
  std::optional<bool> replace;
  std::list<std::string> converted;  // where texts lie that are no longer those of the message

  const PcfParameter* find(std::int32_t id) const;
};

bool checkParameterCount(CommandServerContext* context, const PcfReader& reader, std::int32_t least,
                         std::int32_t most);

bool pcfGetParms(CommandServerContext* context, PcfReader* reader, std::int32_t count,
                 const ParameterRules& rules, CommandValues* values);

// All the parameters of the rules, which must come in their order.
bool getLeadingParms(CommandServerContext* context, PcfReader* reader, const ParameterRules& rules,
                     CommandValues* values);

// The attributes that a DISPLAY asks for. `all` stands for all that are known, and may be 0.
bool pcfGetAttrSelectors(CommandServerContext* context, PcfReader* reader, std::int32_t all,
                         std::int32_t listId, std::span<const std::int32_t> known,
                         std::vector<std::int32_t>* selectors);

bool checkNothingLeft(CommandServerContext* context, const PcfReader& reader);

// Whether the structure has the length that its fields ask for.
bool hasSoundStructure(const PcfParameter& parameter);

// Of a single value or of a list. The texts come without the blanks at their ends.
std::vector<std::int32_t> integersOf(const PcfParameter& parameter);
std::vector<std::string> textsOf(const PcfParameter& parameter);

}  // namespace kx
