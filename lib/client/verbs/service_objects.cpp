// Open and subscribe through the service programming interface. The hooks of message protection see the
// descriptors in the application's form. What they change there goes out, but not into the caller's
// structure.
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "lib/client/flows/structure_records.h"
#include "lib/client/verbs/service_request.h"
#include "lib/wire/structure_wire_forms.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// textsPlace, putBack and layTexts all go by this list, so a text left out of it would neither be
// moved nor get a new offset. Its order is also the order in which layTexts lays the texts.
constexpr KXCHARV KXOD::*textsOfObject[] = {&KXOD::ObjectString, &KXOD::SelectionString,
                                            &KXOD::ResolvedObjectString};
constexpr KXCHARV KXSD::*textsOfSubscription[] = {&KXSD::ObjectString, &KXSD::SubName, &KXSD::SubUserData,
                                                  &KXSD::SelectionString, &KXSD::ResolvedObjectString};

LPOO openBlockIn(const SpiBlock& block) {
  return {.Options = block.number(spiOpenOptions)};
}

KXSD subscriptionDescriptorIn(const SpiBlock& block) {
  return ResolveSDStrings(const_cast<char*>(block.data) + spiSubscribeDescriptor,
                          block.lengthFrom(spiSubscribeDescriptor));
}

// ---- What a hook changes before the request ----

std::vector<char> copyOf(const void* structure) {
  const SpiBlock block = spiBlockAt(structure);
  return {block.data, block.data + block.lengthFrom(0)};
}

// The records stay where they are in the block, so their count and offsets must be those of the
// block again, whatever the hook's descriptor holds. The overload for subscriptions has nothing to
// keep and lets putBack serve both kinds.
void keepRecords(const KXOD& given, KXOD* sent) {
  sent->RecsPresent = given.RecsPresent;
  sent->ObjectRecOffset = given.ObjectRecOffset;
  sent->ResponseRecOffset = given.ResponseRecOffset;
}
void keepRecords(const KXSD&, KXSD*) {}

// Any differing byte counts, so a new offset, length or character set is a change even when the
// characters are the same.
bool isSame(const KXCHARV& left, const KXCHARV& right) {
  return std::memcmp(&left, &right, sizeof left) == 0;
}

// Where the descriptor and its records end: in front of the first text.
template <typename Structure, std::size_t count>
std::size_t textsPlace(const Structure& given, KXCHARV Structure::*const (&texts)[count], std::size_t room) {
  // Offsets count from the start of the descriptor, and zero or less means no text. With a room of
  // 400 and offsets 0, 360 and 344 the texts begin at 344; without any text the place is the room
  // itself.
  std::size_t place = room;
  for (const auto text : texts)
    if (const std::int32_t offset = (given.*text).StringOffset; offset > 0)
      place = std::min(place, static_cast<std::size_t>(offset));
  // An offset that points into the descriptor is raised to the descriptor's end, so cutting at the
  // result never cuts the descriptor. Both sides are limited by the room, and so is the result.
  return std::max(place, std::min(wireLength<Structure>(given.Version), room));
}

// Lays the texts behind everything else, one after the other.
template <typename Structure, std::size_t count>
void layTexts(const Structure& before, const Structure& changed, KXCHARV Structure::*const (&texts)[count],
              std::size_t place, Structure* sent, std::vector<char>* in) {
  // The subtraction needs a block that reaches beyond place, which putBack checks before it calls.
  const std::size_t room = in->size() - place;
  const Structure given = readWire<Structure>(in->data() + place, room);
  const std::size_t firstText = textsPlace(given, texts, room);
  std::string behind;
  for (const auto text : texts) {
    KXCHARV& string = sent->*text;
    // An offset in the text counts from the hook's structure, so the base address has to be
    // changed and not sent, although both hold the same fields.
    const std::string_view value = stringText(&changed, string);
    if (value.empty() && isSame(string, before.*text)) {  // room for a text, maybe
      string = given.*text;
      continue;
    }
    // The offset counts from the descriptor, not from the block. With firstText 344, a first text
    // of 5 characters gets offset 344 and the next one 352.
    string.StringOffset = value.empty() ? 0 : static_cast<std::int32_t>(firstText + behind.size());
    string.StringLength = static_cast<std::int32_t>(value.size());
    // Pads with zeros to a multiple of four, so 5 becomes 8. The append takes effect before the
    // argument of resize is evaluated, so the size already includes the new text.
    behind.append(value).resize((behind.size() + 3) & ~std::size_t{3});
  }
  // Drops the old texts but keeps the descriptor and its records. This must wait until the loop
  // has collected the values, as one of them may still lie in this buffer.
  in->resize(place + firstText);
  in->insert(in->end(), behind.begin(), behind.end());
  // The block has grown or shrunk, and the length in its header has to follow.
  const auto length = static_cast<std::int32_t>(in->size());
  std::memcpy(in->data() + offsetof(SpiHeader, length), &length, sizeof length);
}

// Puts the descriptor back into the structure that it came from.
template <typename Structure, std::size_t count>
void putBack(const Structure& before, const Structure& changed, KXCHARV Structure::*const (&texts)[count],
             std::size_t place, std::vector<char>* in) {
  if (in->size() <= place) return;
  const Structure given = readWire<Structure>(in->data() + place, in->size() - place);
  Structure sent = wholeCopy(changed, before);
  // The layout in the block was chosen by the given version, and the length written at the end is
  // derived from it, so a version set by the hook is not taken over.
  sent.Version = given.Version;
  keepRecords(given, &sent);
  // If no text was touched, the given offsets are still right and the block keeps its size. One
  // changed text is enough to have all of them laid anew.
  const auto isUnchanged = [&](const auto text) { return isSame(sent.*text, before.*text); };
  if (std::ranges::all_of(texts, isUnchanged))
    for (const auto text : texts) sent.*text = given.*text;
  else
    layTexts(before, changed, texts, place, &sent, in);
  toWire(sent, in->data() + place, std::min(wireLength<Structure>(given.Version), in->size() - place));
}

// False means that nothing may be sent. On success request.in points into the vector, which
// therefore has to live until the exchange is over.
bool protectOpen(VerbFrame& verb, ServiceRequest& request, std::vector<char>* in) {
  *in = copyOf(request.in);
  const SpiBlock block = spiBlockAt(in->data(), in->size());
  const KXOD before = objectDescriptorIn(block);
  KXOD descriptor = before;
  KXOD* od = &descriptor;
  LPOO options = openBlockIn(block);
  if (!serviceHookBefore(verb, messageProtectionHooks.skxxOpenBefore,
                         std::tuple(&request.hconn, &od, &options, &request.hobj)))
    return false;
  // The hook gets the address of od and may point it at another descriptor, so the result is read
  // through od and not from the local copy.
  putBack(before, *od, textsOfObject, objectDescriptorPlace(block), in);
  request.in = in->data();
  return true;
}

bool protectSubscribe(VerbFrame& verb, ServiceRequest& request, std::vector<char>* in) {
  *in = copyOf(request.in);
  const SpiBlock block = spiBlockAt(in->data(), in->size());
  const KXSD before = subscriptionDescriptorIn(block);
  KXSD descriptor = before;
  KXSD* sd = &descriptor;
  KXHOBJ subscription = block.number(spiSubscribeHandle);
  KXHOBJ* hsub = &subscription;
  if (!serviceHookBefore(verb, messageProtectionHooks.skxxSubBefore,
                         std::tuple(&request.hconn, &sd, &request.hobj, &hsub)))
    return false;
  putBack(before, *sd, textsOfSubscription, spiSubscribeDescriptor, in);
  // putBack may have moved the buffer, so its address is taken afresh. The handle is read through
  // hsub, which the hook may have redirected.
  if (in->size() > spiSubscribeDescriptor) std::memcpy(in->data() + spiSubscribeHandle, hsub, sizeof *hsub);
  request.in = in->data();
  return true;
}

}  // namespace

void serveOpen(VerbFrame& verb, ServiceRequest& request) {
  std::vector<char> changedIn;
  if (areHooksDue(verb) && !protectOpen(verb, request, &changedIn)) return;

  exchangeRepeatedly(verb, request);

  const SpiBlock block = spiBlockAt(request.out);
  KXOD descriptor = objectDescriptorIn(block);
  KXOD* od = &descriptor;
  LPOO options = openBlockIn(block);
  hookAfter(verb, messageProtectionHooks.skxxOpenAfter,
            std::tuple(&request.hconn, &od, &options, &request.hobj, &verb.connection->ProtectionPolicy));
}

void serveSubscribe(VerbFrame& verb, ServiceRequest& request) {
  std::vector<char> changedIn;
  if (areHooksDue(verb) && !protectSubscribe(verb, request, &changedIn)) return;

  exchangeRepeatedly(verb, request);

  const SpiBlock block = spiBlockAt(request.out);
  KXSD descriptor = subscriptionDescriptorIn(block);
  KXSD* sd = &descriptor;
  KXHOBJ subscription = block.number(spiSubscribeHandle);
  KXHOBJ* hsub = &subscription;
  // Handed over as a plain address into the caller's output structure, so what the hook writes
  // there arrives directly. The subscribe verb passes null in this place.
  void* extra = static_cast<char*>(request.out) + spiSubscribeExtra;
  hookAfter(verb, messageProtectionHooks.skxxSubAfter,
            std::tuple(&request.hconn, &sd, extra, &request.hobj, &hsub));
}

}  // namespace kx
