// A request of the service programming interface: three structures in the form that travels.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <tuple>

#include "lib/client/flows/service_provider_blocks.h"
#include "lib/client/verbs/verb_exits.h"
#include "lib/client/verbs/verb_frame.h"

namespace kx {

struct ServiceRequest {
  KXHCONN hconn;
  std::int32_t type;
  KXHOBJ* hobj;  // never null
  // The caller's. The last two change only by what the queue manager returns.
  const void* in;
  void* inOut;
  void* out;

  VerbRequest flow() const {
    return {.Type = requestSpi,
            .ObjectHandle = hobj,
            .SpiVerb = type,
            .SpiInOut = inOut,
            .SpiIn = in,
            .SpiOut = out};
  }
};

// Message protection looks after these requests as after the verbs of the same name.
void servePut(VerbFrame& verb, ServiceRequest& request);
void serveGet(VerbFrame& verb, ServiceRequest& request);
void serveOpen(VerbFrame& verb, ServiceRequest& request);
void serveSubscribe(VerbFrame& verb, ServiceRequest& request);

// Asks again after a reconnection, like most verbs.
void exchangeRepeatedly(VerbFrame& verb, const ServiceRequest& request);

// Unlike a verb, a request also ends with a warning of the hook before it.
template <typename Hook, typename... Addresses>
bool serviceHookBefore(VerbFrame& verb, Hook hook, const std::tuple<Addresses...>& arguments) {
  return hookBefore(verb, hook, arguments) && *verb.compCode == KXCC_OK;
}

}  // namespace kx
