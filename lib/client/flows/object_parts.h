// The object descriptor with what travels beside it, as open and put one carry it.
#pragma once

#include <string_view>

#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/structure_records.h"

namespace kx {

struct ObjectParts {
  KXOD sent{};  // what the flow carries; the application's descriptor stays as it is
  std::size_t length = 0;
  ObjectRecords records;
  std::string_view objectString;
  std::string_view selectionString;

  // In the reply.
  std::size_t descriptorPlace = 0;
  std::size_t recordsPlace = 0;
  std::size_t responsesPlace = 0;
};

// Takes the verb's descriptor. False when the verb has ended. With `latest` the queue manager gets the newest
// version that it knows, whatever the application's is, and can return the resolved names.
bool CopyODForFlow(VerbCall& call, bool latest, ObjectParts* object);

void addObject(RequestParts& request, const ObjectParts& object);
void skipObject(ReplyReader& reply, ObjectParts* object);

// Gives the application what a complete reply returns. The resolved object string, in the reply.
std::string_view takeObject(const ReplyReader& reply, const ObjectParts& object, KXOD* descriptor);

}  // namespace kx
