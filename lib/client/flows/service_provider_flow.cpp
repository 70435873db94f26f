/*
 * Runs a service-provider verb as a request of one or more segments and a reply that is read as a
 * whole. serviceProviderFlow checks the application's structures, prepares the queue offer, sends,
 * and copies the returned in/out and out structures back as far as there is room. After an open or
 * a subscribe it records the server's handles and gives the application client handles instead.
 * This last step reads the out structure from the application's memory, so it has to follow the
 * copying.
 */
#include <cstring>

#include "lib/client/flows/reply_handles.h"
#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/service_provider_blocks.h"
#include "lib/client/flows/structure_records.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

// Lies between the verb header and the first structure of the reply.
constexpr std::size_t fixedReplyFields = 12;

bool wantsReadAhead(const VerbCall& call, const SpiBlock& in) {
  if (call.verb.SpiVerb == spiOpen) return opensForInput(in.number(spiOpenOptions));
  return call.verb.SpiVerb == spiSubscribe && subscribesToManagedQueue(in.number(spiSubscribeOptions));
}

// Both structures of the reply, or false when they do not lie in it.
bool findReturned(const ReplyReader& reply, SpiBlocks* returned) {
  // For a place that the reply does not reach, `at` gives null. spiBlockAt looks at that before
  // the room and answers with length 0, which ends the search.
  std::size_t place = verbHeaderLength + fixedReplyFields;
  for (SpiBlock* block : {&returned->inOut, &returned->out}) {
    *block = spiBlockAt(reply.at(place, 0), reply.length() - place);
    // The stated length also decides where the next structure begins, so it must cover the
    // shortest header and lie wholly within the reply.
    if (block->length < shortestSpiBlock ||
        reply.at(place, static_cast<std::size_t>(block->length)) == nullptr)
      return false;
    place += static_cast<std::size_t>(block->length);
  }
  return true;
}

void takeOpened(VerbCall& call, const SpiBlocks& blocks, std::int32_t serverHandle, OfferedQueue& offered) {
  const KXOD asked = objectDescriptorIn(blocks.in);
  const KXOD descriptor = objectDescriptorIn(blocks.out);
  OpenedObject opened{.Descriptor = &descriptor,
                      .Options = blocks.out.number(spiOpenOptions),
                      .ServerHandle = serverHandle,
                      .DefPersistence = blocks.out.number(spiOpenDefPersistence),
                      .DefPutResponseType = blocks.out.number(spiOpenDefPutResponse),
                      .DefReadAhead = blocks.out.number(spiOpenDefReadAhead)};
  // The names are those that were asked for in the request; the descriptor and the defaults come
  // from the returned structure.
  std::memcpy(opened.Name, asked.ObjectName, sizeof opened.Name);
  std::memcpy(opened.QMgrName, asked.ObjectQMgrName, sizeof opened.QMgrName);
  const RMOH* object = rcafOpenReplyToHandle(call, opened, offered);
  // Without an object the application's handle stays unchanged.
  if (object != nullptr) *call.verb.ObjectHandle = object->ClientHandle;
}

void takeSubscribed(VerbCall& call, const SpiBlocks& blocks, std::int32_t serverHandle,
                    OfferedQueue& offered) {
  // A structure of 212 bytes or fewer leaves length 0 for the descriptor.
  const KXSD descriptor = ResolveSDStrings(const_cast<char*>(blocks.out.data) + spiSubscribeDescriptor,
                                           blocks.out.lengthFrom(spiSubscribeDescriptor));
  const RMOH* subscription =
      rcafSubReplyToHandles(call,
                            {.Descriptor = &descriptor,
                             .Options = blocks.in.number(spiSubscribeOptions),
                             .ServerSubscription = blocks.out.number(spiSubscribeHandle),
                             .ServerQueue = serverHandle,
                             .SentQueue = call.serverHandle,
                             .Destination = *call.verb.ObjectHandle,
                             .DefReadAhead = blocks.out.number(spiSubscribeDefReadAhead)},
                            offered);
  // The handle is written into the application's own structure, so the part that was returned must
  // have room for all of it behind place 12.
  if (subscription == nullptr ||
      blocks.out.lengthFrom(spiSubscribeHandle) < sizeof subscription->ClientHandle)
    return;
  // Replaces the server's subscription handle, which the copying has just put there, with the
  // client's.
  std::memcpy(static_cast<char*>(call.verb.SpiOut) + spiSubscribeHandle, &subscription->ClientHandle,
              sizeof subscription->ClientHandle);
  // Only a managed queue gives the application a new queue handle; otherwise the one it passed in
  // stays.
  if (subscription->ManagedQueue != nullptr)
    *call.verb.ObjectHandle = subscription->ManagedQueue->ClientHandle;
}

}  // namespace

void serviceProviderFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  SpiBlocks blocks;
  if (!checkSpiBlocks(call, &blocks)) return;
  const bool isPut = verb.SpiVerb == spiPut;
  // An in structure too short to hold the length counts as 0 here.
  if (isPut && blocks.in.number(spiPutDataLength) > call.session->Definition->Cd.MaxMsgLength)
    return call.refuse(KXRC_DATA_LENGTH_INVALID);
  const std::int32_t queueOptions =
      verb.SpiVerb == spiOpen ? blocks.in.number(spiOpenOptions) : managedQueueOptions;
  // Made before the request is sent and kept until the reply has been turned into handles, which
  // needs it. Making it can already end the verb, hence the check behind it.
  OfferedQueue offered(call, wantsReadAhead(call, blocks.in), queueOptions);
  if (call.failed()) return;

  RequestParts request;
  addSpiBlocks(request, call, blocks);
  const auto replyLength = static_cast<std::size_t>(blocks.inOut.length + blocks.out.length);
  if (!sendRequest(call, request, verbHeaderLength + fixedReplyFields + replyLength)) return;
  // Must leave before a ReplyReader exists, because its constructor waits for a reply and this put
  // gets none.
  if (isPut && (blocks.in.number(spiPutOptions) & spiPutWithoutReply) != 0) {
    call.session->ReceivedLast = 1;
    return;
  }

  ReplyReader reply(call);
  SpiBlocks returned;
  if (!reply.finish()) return;
  // Possible only after finish, since `at` works on a complete reply. The blocks found point into
  // the reader's bytes, so the reader must outlive the copying below.
  if (!findReturned(reply, &returned)) return reply.refuse();
  takeSpiBlock(returned.inOut, verb.SpiInOut, blocks.inOut);
  takeSpiBlock(returned.out, verb.SpiOut, blocks.out);
  // Later reads must end where the returned data end. With room for 200 and 120 returned, bytes
  // 120 to 199 still hold what the application had there.
  blocks.out.length = std::min(blocks.out.length, returned.out.length);
  if (verb.SpiVerb == spiOpen) takeOpened(call, blocks, reply.objectHandle(), offered);
  if (verb.SpiVerb == spiSubscribe) takeSubscribed(call, blocks, reply.objectHandle(), offered);
}

}  // namespace kx
