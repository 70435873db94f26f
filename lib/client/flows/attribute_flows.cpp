// Inquire and set.
#include <algorithm>
#include <cstring>

#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/verb_flows.h"

namespace kx {
namespace {

constexpr std::size_t shortestInquireReply = 57;

// Selectors, integers and characters come in this order, each with its own count in front of all.
void addCounts(RequestParts& request, const VerbRequest& verb) {
  request.value(verb.SelectorCount);
  request.value(verb.IntAttrCount);
  request.value(verb.CharAttrLength);
  request.bytes(verb.Selectors, verb.SelectorCount * sizeof(std::int32_t));
}

// As much as the application has room for.
void takeAttributes(const ReplyReader& reply, std::size_t place, std::size_t length, void* to,
                    std::size_t room) {
  // Attributes beyond the room are dropped without an error. With nothing to take memcpy is not
  // called, so the target may then be null.
  const std::size_t taken = std::min(length, room);
  if (taken > 0) std::memcpy(to, reply.at(place, taken), taken);
}

}  // namespace

void inquireFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  const std::size_t integersRoom = verb.IntAttrCount * sizeof(std::int32_t);
  const auto charactersRoom = static_cast<std::size_t>(verb.CharAttrLength);
  // The fixed part plus the most that the request can bring back: 2 selectors, 1 integer and 48
  // characters make 57 + 8 + 4 + 48 = 117 bytes.
  const std::size_t replyLength =
      shortestInquireReply + verb.SelectorCount * sizeof(std::int32_t) + integersRoom + charactersRoom;
  RequestParts request;
  addCounts(request, verb);
  if (!sendRequest(call, request, replyLength)) return;

  ReplyReader reply(call);
  // Initializers in braces run from left to right, so the three reads keep the order of selectors,
  // integers and characters.
  const std::int32_t counts[] = {reply.number(), reply.number(), reply.number()};
  // A negative count would turn into a huge length in the conversions below.
  if (std::any_of(std::begin(counts), std::end(counts), [](std::int32_t count) { return count < 0; }))
    return reply.refuse();
  const std::size_t integersLength = counts[1] * sizeof(std::int32_t);
  const auto charactersLength = static_cast<std::size_t>(counts[2]);
  // The returned selectors are passed over. The next two skips also yield the places where their
  // parts begin.
  reply.skip(counts[0] * sizeof(std::int32_t));
  const std::size_t integers = reply.skip(integersLength);
  const std::size_t characters = reply.skip(charactersLength);
  // The application's buffers stay untouched unless the whole reply is accepted.
  if (!reply.finish()) return;

  takeAttributes(reply, integers, integersLength, verb.IntAttrs, integersRoom);
  takeAttributes(reply, characters, charactersLength, verb.CharAttrs, charactersRoom);
}

void setFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  RequestParts request;
  addCounts(request, verb);
  // The values follow the selectors, in the order of the counts in front.
  request.bytes(verb.IntAttrs, verb.IntAttrCount * sizeof(std::int32_t));
  request.bytes(verb.CharAttrs, static_cast<std::size_t>(verb.CharAttrLength));
  if (!sendRequest(call, request)) return;
  // No attributes come back, so only the outcome is taken.
  ReplyReader(call).finish();
}

}  // namespace kx
