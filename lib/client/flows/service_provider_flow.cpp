#include <cstring>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/connection/object_handle_record.h"
#include "lib/client/flows/reply_handles.h"
#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/service_provider_blocks.h"
#include "lib/client/flows/structure_records.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/session/session_record.h"

namespace kx {
namespace {

// Places in the structures.
constexpr std::size_t putOptions = 12;  // put, in
constexpr std::size_t putDataLength = 16;
constexpr std::size_t openOptions = 20;  // open, in and out
constexpr std::size_t openDefPersistence = 28;
constexpr std::size_t openDefPutResponse = 32;
constexpr std::size_t openDefReadAhead = 36;
constexpr std::size_t subscribeHandle = 12;  // subscribe, in and out
constexpr std::size_t subscribeDefReadAhead = 72;
constexpr std::size_t subscribeDescriptor = 212;
constexpr std::size_t subscribeOptions = subscribeDescriptor + offsetof(KXSD, Options);

constexpr std::int32_t putWithoutReply = 0x8;  // bit of the put's options

constexpr std::size_t fixedReplyFields = 12;

std::size_t openDescriptor(const SpiBlock& block) {
  return block.version == 1 ? 44 : 100;
}

KXOD objectDescriptorIn(const SpiBlock& block) {
  const std::size_t place = openDescriptor(block);
  return ResolveODStrings(const_cast<char*>(block.data) + place, block.lengthFrom(place));
}

bool wantsReadAhead(const VerbCall& call, const SpiBlock& in) {
  if (call.verb.SpiVerb == spiOpen) return opensForInput(in.number(openOptions));
  return call.verb.SpiVerb == spiSubscribe && subscribesToManagedQueue(in.number(subscribeOptions));
}

// Both structures of the reply, or false when they do not lie in it.
bool findReturned(const ReplyReader& reply, SpiBlocks* returned) {
  std::size_t place = verbHeaderLength + fixedReplyFields;
  for (SpiBlock* block : {&returned->inOut, &returned->out}) {
    *block = spiBlockAt(reply.at(place, 0), reply.length() - place);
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
                      .Options = blocks.out.number(openOptions),
                      .ServerHandle = serverHandle,
                      .DefPersistence = blocks.out.number(openDefPersistence),
                      .DefPutResponseType = blocks.out.number(openDefPutResponse),
                      .DefReadAhead = blocks.out.number(openDefReadAhead)};
  std::memcpy(opened.Name, asked.ObjectName, sizeof opened.Name);
  std::memcpy(opened.QMgrName, asked.ObjectQMgrName, sizeof opened.QMgrName);
  const RMOH* object = rcafOpenReplyToHandle(call, opened, offered);
  if (object != nullptr) *call.verb.ObjectHandle = object->ClientHandle;
}

void takeSubscribed(VerbCall& call, const SpiBlocks& blocks, std::int32_t serverHandle,
                    OfferedQueue& offered) {
  const KXSD descriptor = ResolveSDStrings(const_cast<char*>(blocks.out.data) + subscribeDescriptor,
                                           blocks.out.lengthFrom(subscribeDescriptor));
  const RMOH* subscription = rcafSubReplyToHandles(call,
                                                   {.Descriptor = &descriptor,
                                                    .Options = blocks.in.number(subscribeOptions),
                                                    .ServerSubscription = blocks.out.number(subscribeHandle),
                                                    .ServerQueue = serverHandle,
                                                    .SentQueue = call.serverHandle,
                                                    .Destination = *call.verb.ObjectHandle,
                                                    .DefReadAhead = blocks.out.number(subscribeDefReadAhead)},
                                                   offered);
  if (subscription == nullptr || blocks.out.lengthFrom(subscribeHandle) < sizeof subscription->ClientHandle)
    return;
  std::memcpy(static_cast<char*>(call.verb.SpiOut) + subscribeHandle, &subscription->ClientHandle,
              sizeof subscription->ClientHandle);
  if (subscription->ManagedQueue != nullptr)
    *call.verb.ObjectHandle = subscription->ManagedQueue->ClientHandle;
}

}  // namespace

void serviceProviderFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  SpiBlocks blocks;
  if (!checkSpiBlocks(call, &blocks)) return;
  const bool isPut = verb.SpiVerb == spiPut;
  if (isPut && blocks.in.number(putDataLength) > call.session->Definition->Cd.MaxMsgLength)
    return call.refuse(KXRC_DATA_LENGTH_INVALID);
  const std::int32_t queueOptions =
      verb.SpiVerb == spiOpen ? blocks.in.number(openOptions) : managedQueueOptions;
  OfferedQueue offered(call, wantsReadAhead(call, blocks.in), queueOptions);
  if (call.failed()) return;

  RequestParts request;
  addSpiBlocks(request, call, blocks);
  const auto replyLength = static_cast<std::size_t>(blocks.inOut.length + blocks.out.length);
  if (!sendRequest(call, request, verbHeaderLength + fixedReplyFields + replyLength)) return;
  if (isPut && (blocks.in.number(putOptions) & putWithoutReply) != 0) {
    call.session->ReceivedLast = 1;
    return;
  }

  ReplyReader reply(call);
  SpiBlocks returned;
  if (!reply.finish()) return;
  if (!findReturned(reply, &returned)) return reply.refuse();
  takeSpiBlock(returned.inOut, verb.SpiInOut, blocks.inOut);
  takeSpiBlock(returned.out, verb.SpiOut, blocks.out);
  blocks.out.length = std::min(blocks.out.length, returned.out.length);
  if (verb.SpiVerb == spiOpen) takeOpened(call, blocks, reply.objectHandle(), offered);
  if (verb.SpiVerb == spiSubscribe) takeSubscribed(call, blocks, reply.objectHandle(), offered);
}

}  // namespace kx
