// One row for each verb and object.
#pragma once

#include "lib/kxsc/language/clauses.h"
#include "lib/kxsc/language/parameter_building.h"

namespace kx {

enum class Takes : std::uint8_t { nothing, attributes, someAttributes };

// What DEFINE becomes with LIKE.
struct Copy {
  std::int32_t code = 0;
  std::int32_t sourceId = 0;
  std::int32_t targetId = 0;
};

// An integer that the object's keyword stands for.
struct Implied {
  std::int32_t id = 0;
  std::int32_t value = 0;
  int slot = 2;
  bool unlessGiven = false;
};

enum class NameSelected : std::uint8_t { never, always, withoutAttributes };

// When a DISPLAY of a specific name shows all attributes.
enum class ShowsAll : std::uint8_t { never, whenBare, whenRestricted, whenBareOrRestricted };

// Which attributes a DISPLAY asks for besides those that were named.
struct DisplayRule {
  std::int32_t listId = 0;
  NameSelected name = NameSelected::never;
  ShowsAll all = ShowsAll::whenBare;
  std::int32_t whenBare[2]{};
  bool thoseAlways = false;  // also beside named ones
  Clauses selectors{};
};

using ParseStep = bool (*)(UpyParseState* parse);

struct Command {
  VerbCode verb;
  Word object;
  std::int32_t code;
  TextPlace name{};
  Takes takes = Takes::nothing;
  Clauses clauses{};
  bool takesSharedClauses = true;
  const TypeChoice* type = nullptr;
  Copy copy{};
  Implied implied{};
  DisplayRule display{};
  bool (*readName)(UpyParseState* parse, const CommandToken& object) = nullptr;  // where it is not one text
  ParseStep check = nullptr;  // when all is read, and the name is in its place
};

std::span<const Command> allCommands();
const Command* findCommand(VerbCode verb, Word object);

// verbNone for a word that is no verb.
VerbCode verbCodeOf(Word verb);
std::uint32_t objectCodeOf(Word object);

// DEFINE with LIKE under another name: "verb FROMx(source) TOx(target) ...".
struct CopyVerb {
  Word verb;
  Word source;
  Word target;
  Word object;
};
const CopyVerb* findCopyVerb(Word verb);

}  // namespace kx
