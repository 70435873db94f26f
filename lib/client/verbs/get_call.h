// A get on its way through the verb.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <tuple>

#include "lib/client/verbs/verb_frame.h"

namespace kx {

struct GetCall {
  KXHCONN hconn;
  KXHOBJ hobj;
  KXMD* md;
  KXGMO* gmo;
  std::int32_t bufferLength;
  void* buffer;
  std::int32_t* dataLength;
  const std::int32_t* getData;  // options for messages that were read ahead, or none

  // What the application wants the data converted to; the message's own values take their place.
  std::int32_t encoding = 0;
  std::int32_t ccsid = 0;
  bool convertsHere = false;  // and not in the queue manager

  auto addresses() { return std::tuple(&hconn, &hobj, &md, &gmo, &bufferLength, &buffer, &dataLength); }
};

// Message protection of a message that has come.
void unprotect(VerbFrame& verb, GetCall& get);
// Unprotects and converts the message, and runs the exits behind the get.
void rreqGetAfter(VerbFrame& verb, GetCall& get);

}  // namespace kx
