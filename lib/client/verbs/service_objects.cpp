// Open and subscribe through the service programming interface. The hooks of message protection see the
// descriptors in the application's form, but what they change in them does not go out.
#include <cstring>

#include "lib/client/flows/structure_records.h"
#include "lib/client/verbs/service_request.h"

namespace kx {
namespace {

LPOO openBlockIn(const SpiBlock& block) {
  return {.Options = block.number(spiOpenOptions)};
}

KXSD subscriptionDescriptorIn(const SpiBlock& block) {
  return ResolveSDStrings(const_cast<char*>(block.data) + spiSubscribeDescriptor,
                          block.lengthFrom(spiSubscribeDescriptor));
}

}  // namespace

void serveOpen(VerbFrame& verb, ServiceRequest& request) {
  SpiBlock block = spiBlockAt(request.in);
  KXOD descriptor = objectDescriptorIn(block);
  KXOD* od = &descriptor;
  LPOO options = openBlockIn(block);
  if (!serviceHookBefore(verb, messageProtectionHooks.skxxOpenBefore,
                         std::tuple(&request.hconn, &od, &options, &request.hobj)))
    return;

  exchangeRepeatedly(verb, request);

  block = spiBlockAt(request.out);
  descriptor = objectDescriptorIn(block);
  od = &descriptor;
  options = openBlockIn(block);
  hookAfter(verb, messageProtectionHooks.skxxOpenAfter,
            std::tuple(&request.hconn, &od, &options, &request.hobj, &verb.connection->ProtectionPolicy));
}

void serveSubscribe(VerbFrame& verb, ServiceRequest& request) {
  SpiBlock block = spiBlockAt(request.in);
  KXSD descriptor = subscriptionDescriptorIn(block);
  KXSD* sd = &descriptor;
  KXHOBJ subscription = block.number(spiSubscribeHandle);
  KXHOBJ* hsub = &subscription;
  if (!serviceHookBefore(verb, messageProtectionHooks.skxxSubBefore,
                         std::tuple(&request.hconn, &sd, &request.hobj, &hsub)))
    return;

  exchangeRepeatedly(verb, request);

  block = spiBlockAt(request.out);
  descriptor = subscriptionDescriptorIn(block);
  sd = &descriptor;
  subscription = block.number(spiSubscribeHandle);
  void* extra = static_cast<char*>(request.out) + spiSubscribeExtra;
  hookAfter(verb, messageProtectionHooks.skxxSubAfter,
            std::tuple(&request.hconn, &sd, extra, &request.hobj, &hsub));
}

}  // namespace kx
