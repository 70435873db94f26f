/*
 * Describes texts that travel behind a structure and fetches the ones that a reply returns. Both
 * directions share one kind of descriptor, which gives the offset from the structure, the length
 * and the character set. takeReturnedText finds its source through returnedText, which reaches
 * into the reply only through `at`, so a descriptor that points outside the reply gives an empty
 * text.
 */
#include "lib/client/flows/returned_texts.h"

#include <algorithm>
#include <cstring>

#include "platform/channel/thread_work_area.h"
#include "platform/common/thread_context.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr std::int32_t ccsidOfLastResort = 850;

// At both levels a value of 0 or less counts as not set.
std::int32_t ownCcsid(const Work* work) {
  if (work->Configuration.CCSID > 0) return work->Configuration.CCSID;
  const std::int32_t process = xihProcess.codePage.load(std::memory_order_relaxed).ccsid;
  return process > 0 ? process : ccsidOfLastResort;
}

// What the queue manager put into the reply: no more than the room that the request had told.
std::int32_t sentLength(const KXCHARV& returned) {
  // A negative length or size becomes 0, so the later cast to an unsigned length cannot wrap.
  // StringLength 50 with BufferSize 20 gives 20.
  return std::max(std::min(returned.StringLength, returned.BufferSize), 0);
}

}  // namespace

std::int32_t describeSentText(const Work* work, std::string_view text, std::int32_t offset,
                              KXCHARV* descriptor) {
  descriptor->StringOffset = offset;
  descriptor->StringLength = static_cast<std::int32_t>(text.size());
  if (descriptor->CodedCharSetId == KXCCSID_PROCESS || descriptor->CodedCharSetId == KXCCSID_DEFAULT)
    descriptor->CodedCharSetId = ownCcsid(work);
  // Rounds up as the fill of a text part does: offset 100 and 5 bytes give 108.
  return (offset + descriptor->StringLength + 3) & ~3;
}

std::string_view returnedText(const ReplyReader& reply, std::size_t structure, const KXCHARV& returned) {
  if (returned.StringOffset <= 0) return {};
  const auto length = static_cast<std::size_t>(sentLength(returned));
  const char* text = reply.at(structure + static_cast<std::size_t>(returned.StringOffset), length);
  return text != nullptr ? std::string_view(text, length) : std::string_view();
}

void takeReturnedText(const ReplyReader& reply, std::size_t structure, const KXCHARV& returned,
                      const void* applicationStructure, KXCHARV* text) {
  const std::string_view came = returnedText(reply, structure, returned);
  // A text that had no room in the reply is not missing and keeps its full length; one that should
  // be there but cannot be found gets length 0.
  const bool isMissing = came.empty() && sentLength(returned) > 0;
  text->StringLength = isMissing ? 0 : std::max(returned.StringLength, 0);
  text->CodedCharSetId = returned.CodedCharSetId;

  char* buffer = stringAddress(applicationStructure, *text);
  const std::size_t room = buffer != nullptr ? std::max(text->BufferSize, 0) : 0;
  const std::size_t copied = std::min(came.size(), room);
  // With 10 bytes and room for 4, bytes 6 to 9 are copied.
  if (copied > 0) std::memcpy(buffer, came.data() + came.size() - copied, copied);
}

}  // namespace kx
