/*
 * Copies an object or subscription descriptor, together with its records and texts, into a single
 * block of storage. copyWithTexts runs the same placing steps twice: a CopyArea without a block
 * first adds up the size, then a second one fills the block. The pointers in the finished copy
 * lead into that block, so it depends neither on the application's buffers nor on further
 * allocations.
 */
#include "lib/client/flows/descriptor_copies.h"

#include <algorithm>
#include <cstring>

#include "platform/common/thread_context.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// Places one thing behind another in a block. Without a block it only counts, so that the same steps tell how
// long the block must be.
class CopyArea {
 public:
  explicit CopyArea(char* block = nullptr) : block_(block) {}

  std::size_t size() const { return size_; }

  // Room for `room` bytes, of which the first are copied; null while it counts.
  char* add(const void* from, std::size_t length, std::size_t room) {
    char* place = block_ != nullptr ? block_ + size_ : nullptr;
    if (place != nullptr) {
      if (length > 0) std::memcpy(place, from, length);
      // The room must be at least the length, or this subtraction would wrap around.
      std::memset(place + length, 0, room - length);
    }
    size_ += room;
    return place;
  }

 private:
  char* block_;
  std::size_t size_ = 0;
};

// The copy points to its own text, and keeps the room that the application's buffer has.
void rcafCopyCharv(const void* structure, const KXCHARV& from, KXCHARV* copy, CopyArea& area) {
  const std::string_view text = stringText(structure, from);
  // The text does not count its closing nul, which has to be copied as well when the length says
  // that a nul ends the string.
  const bool endsWithNul = from.StringLength == stringEndsWithNul && text.data() != nullptr;
  const std::size_t length = text.size() + (endsWithNul ? 1 : 0);
  const std::size_t room = std::max<std::size_t>(length, std::max(from.BufferSize, 0));
  // Rounding up to a multiple of four keeps the next item aligned: 5 characters with their nul and
  // no larger buffer need 6 bytes and get 8.
  char* place = area.add(text.data(), length, (room + 3) & ~std::size_t{3});
  // An empty string gets no pointer, since the place would already belong to the next item.
  copy->StringPtr = room > 0 ? place : nullptr;
  copy->StringLength = from.StringLength;
  copy->StringOffset = 0;
}

// Of a text that was returned, the length may be more than there is.
void copyReturned(const void* structure, KXCHARV from, KXCHARV* copy, CopyArea& area) {
  // A length of 300 with a buffer of 100 becomes 100, and a negative length becomes 0. The
  // parameter is a copy, so the application's structure does not change.
  from.StringLength = std::clamp(from.StringLength, 0, std::max(from.BufferSize, 0));
  rcafCopyCharv(structure, from, copy, area);
}

void copyRecords(const KXOD& from, KXOD* copy, CopyArea& area) {
  if (copy->RecsPresent <= 0) return;
  const void* records = from.ObjectRecPtr;
  // An offset takes precedence over the pointer and counts from the start of the original
  // descriptor, not of the copy.
  if (from.ObjectRecOffset != 0) records = reinterpret_cast<const char*>(&from) + from.ObjectRecOffset;
  const auto count = static_cast<std::size_t>(copy->RecsPresent);
  if (records != nullptr) {
    const std::size_t length = count * sizeof(KXObjectRecord);
    copy->ObjectRecPtr = reinterpret_cast<KXObjectRecord*>(area.add(records, length, length));
  }
  copy->ObjectRecOffset = 0;
  // Response records are not copied; the copy gets zeroed room for them.
  copy->ResponseRecPtr =
      reinterpret_cast<KXResponseRecord*>(area.add(nullptr, 0, count * sizeof(KXResponseRecord)));
  copy->ResponseRecOffset = 0;
}

char* place(const KXOD& from, CopyArea& area) {
  KXOD copy = wholeCopy(from, KXOD{});
  // The descriptor takes the front of the block, so its address is also that of the block. It is
  // written last, once its pointers are set.
  char* start = area.add(nullptr, 0, sizeof copy);
  copyRecords(from, &copy, area);
  if (copy.Version >= 4) {
    rcafCopyCharv(&from, from.ObjectString, &copy.ObjectString, area);
    rcafCopyCharv(&from, from.SelectionString, &copy.SelectionString, area);
    copyReturned(&from, from.ResolvedObjectString, &copy.ResolvedObjectString, area);
  }
  if (start != nullptr) std::memcpy(start, &copy, sizeof copy);
  return start;
}

char* place(const KXSD& from, CopyArea& area) {
  KXSD copy = from;
  char* start = area.add(nullptr, 0, sizeof copy);
  for (const auto text : {&KXSD::ObjectString, &KXSD::SubName, &KXSD::SubUserData, &KXSD::SelectionString})
    rcafCopyCharv(&from, from.*text, &(copy.*text), area);
  copyReturned(&from, from.ResolvedObjectString, &copy.ResolvedObjectString, area);
  if (start != nullptr) std::memcpy(start, &copy, sizeof copy);
  return start;
}

template <typename Structure>
Structure* copyWithTexts(const Structure& structure) {
  CopyArea counted;
  place(structure, counted);
  void* block = nullptr;
  if (xcsGetMemFn(0, componentClient, 0, counted.size(), 0, &block) != rcOk) return nullptr;
  // The steps must match those of the count exactly, so the descriptor must not change between the
  // two passes.
  CopyArea area(static_cast<char*>(block));
  return reinterpret_cast<Structure*>(place(structure, area));
}

}  // namespace

KXOD* rcafCopyOD(const KXOD& descriptor) {
  return copyWithTexts(descriptor);
}

KXSD* rcafCopySD(const KXSD& descriptor) {
  return copyWithTexts(descriptor);
}

}  // namespace kx
