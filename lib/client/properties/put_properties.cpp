// The properties of a put's two handles, in the three forms in which they leave.
#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "lib/client/flows/exchange_engine.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_handles.h"
#include "platform/utilities/property_rules_header.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

void fail(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
}

// Holds both handles for as long as their properties are read.
class MergedHandles {
 public:
  // Merges the properties and settles which descriptor is sent. On a failure the codes are set and
  // block() is empty, so callers can go on to ask for it.
  MergedHandles(RKXC* connection, const KXPMO& options, KXMD* callers, KXMD* descriptor,
                std::int32_t* compCode, std::int32_t* reason) {
    // The second handle is not tried when the first fails. KXHMSG_NONE counts as acquired and
    // leaves its hold empty, so a put may name just one of the two.
    if (!acquire(connection, options.OriginalMsgHandle, &original_, compCode, reason) ||
        !acquire(connection, options.NewMsgHandle, &changed_, compCode, reason))
      return;
    merged_ = zstMergeMessageHandles(original_.get(), changed_.get(), descriptor, compCode, reason);
    if (*compCode == KXCC_FAILED || callers == nullptr) return;
    // The caller's descriptor is input here and replaces the one that the merge took from the
    // handles.
    if ((options.Options & KXPMO_MD_FOR_OUTPUT_ONLY) == 0) {
      *descriptor = wholeCopy(*callers, KXMD_DEFAULT);
      return;
    }
    // For output only, the direction turns round: the caller receives the handles' descriptor. Its
    // version is saved first because the copy overwrites that field.
    const std::int32_t version = callers->Version;
    // Copies only as many bytes as the caller's version has; a whole KXMD could run past the end
    // of an older, shorter structure.
    std::memcpy(callers, descriptor, nativeLength<KXMD>(version));
    callers->Version = version;
  }
  ~MergedHandles() {
    // The merge may give a block that it allocated or one that it did not, and ToFree tells which.
    // Every view from block() ends here.
    if (merged_.ToFree) xcsFreeMemFn(0, componentClient, 0, const_cast<void*>(merged_.Data));
  }
  // A copy would free the same block a second time.
  MergedHandles(const MergedHandles&) = delete;
  MergedHandles& operator=(const MergedHandles&) = delete;

  // Empty without properties, and after a failure.
  std::string_view block() const {
    // A block that consists of its header alone holds no properties.
    if (merged_.Length <= propertyBlockHeaderLength) return {};
    return {static_cast<const char*>(merged_.Data), merged_.Length};
  }

 private:
  static bool acquire(RKXC* connection, KXHMSG handle, MessageHandleHold* hold, std::int32_t* compCode,
                      std::int32_t* reason) {
    if (handle == KXHMSG_NONE) return true;
    *hold = zstAcquireMessageHandle(handle, &connection->MessageHandles, compCode, reason);
    return static_cast<bool>(*hold);
  }

  MessageHandleHold original_;
  MessageHandleHold changed_;
  MergedProperties merged_;
};

// Grows like the property buffer but to the exact length, and the old contents are lost. The
// result belongs to the session and stays valid until a longer request replaces it.
char* allocPutDataBuffer(Work* work, std::size_t length) {
  RSES* session = work->pSess;
  if (length <= session->PutDataBufferSize) return session->PutDataBuffer;
  xcsFreeMemFn(0, componentClient, 0, std::exchange(session->PutDataBuffer, nullptr));
  session->PutDataBufferSize = 0;
  void* buffer = nullptr;
  if (xcsGetMemFn(0, componentClient, 0, length, 0, &buffer) != rcOk) {
    rrxError2(&work->Error, channelNoStorage);
    return nullptr;
  }
  session->PutDataBufferSize = length;
  return session->PutDataBuffer = static_cast<char*>(buffer);
}

}  // namespace

std::span<const char> rmpMergePutProps(Work* work, RKXC* connection, const KXPMO& options, KXMD* callers,
                                       KXMD* descriptor, std::int32_t* compCode, std::int32_t* reason) {
  // Has to live until the block is copied, as the view below points into what it holds.
  const MergedHandles handles(connection, options, callers, descriptor, compCode, reason);
  const std::string_view block = handles.block();
  // Also the way out after a failed merge; the caller tells the two apart by the completion code.
  if (block.empty()) return {};
  const std::size_t length = sizeof(PropertyPartHeader) + block.size();
  // The limit covers header and block together, and is tested before the length is narrowed to 32
  // bits. A block of 100 bytes makes a part of 112.
  if (length > largestMessageLength) {
    fail(KXRC_DATA_LENGTH_INVALID, compCode, reason);
    return {};
  }
  char* part = rmpAllocPropBuffer(work, length);
  if (part == nullptr) {
    fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
    return {};
  }
  const PropertyPartHeader header{.length = static_cast<std::int32_t>(length)};
  std::memcpy(part, &header, sizeof header);
  std::ranges::copy(block, part + sizeof header);
  return {part, length};
}

PutBuffer rmpPreparePutProps(Work* work, RKXC* connection, const KXPMO& options, KXMD* callers,
                             KXMD* descriptor, std::span<const PutBuffer> message, std::int32_t* compCode,
                             std::int32_t* reason) {
  const MergedHandles handles(connection, options, callers, descriptor, compCode, reason);
  // Leaves before the descriptor is changed further.
  if (*compCode == KXCC_FAILED) return {};
  // No queue manager looks for it behind the header.
  descriptor->CodedCharSetId = ccsidOrProcess(descriptor->CodedCharSetId);
  // Asked for only now, so that the character set is also settled for a put without properties,
  // which gets no data back from here.
  const std::string_view block = handles.block();
  if (block.empty()) return {};

  const std::string_view entries = propertyEntries(block.data(), static_cast<std::uint32_t>(block.size()));
  std::size_t length = rulesHeaderLength(entries);
  // Adds up the header and all pieces of the message: a header of 200 bytes with pieces of 50 and
  // 30 needs 280.
  for (const PutBuffer& buffer : message) length += static_cast<std::size_t>(buffer.Length);
  if (length > largestMessageLength) {
    fail(KXRC_DATA_LENGTH_INVALID, compCode, reason);
    return {};
  }
  char* data = allocPutDataBuffer(work, length);
  if (data == nullptr) {
    fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
    return {};
  }
  // Needs the final character set from above, because the descriptor is made to name the header
  // from here on.
  writeRulesHeader(data, entries, descriptor);
  // The same length as in the sum above, so the pieces, copied in their given order, end exactly
  // at the end of the buffer.
  char* end = data + rulesHeaderLength(entries);
  for (const PutBuffer& buffer : message)
    end = std::copy_n(static_cast<const char*>(buffer.Data), buffer.Length, end);
  return {data, static_cast<std::int32_t>(length)};
}

std::string rmpMergePutHandles(RKXC* connection, const KXPMO& options, KXMD* callers, KXMD* descriptor,
                               std::int32_t* compCode, std::int32_t* reason) {
  // The string is built before the temporary goes, at the end of this statement, and perhaps frees
  // the block.
  return std::string(MergedHandles(connection, options, callers, descriptor, compCode, reason).block());
}

}  // namespace kx
