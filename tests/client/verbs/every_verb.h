// One call of every verb that asks the queue manager. Everything that it lets the library write to has a
// block of just its own length.
#pragma once

#include <ostream>
#include <span>

#include "tests/client/verbs/application.h"

struct VerbCall {
  const char* name;
  standin::Step step;
  Answer (*call)(Application& application, KXHOBJ queue);
  std::size_t dispensable = 0;  // so many bytes at the end of the reply may be missing
};
inline std::ostream& operator<<(std::ostream& out, const VerbCall& verb) {
  return out << verb.name;
}

std::span<const VerbCall> everyVerb();
