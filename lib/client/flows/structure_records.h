// The variable parts of interface structures: the records of a distribution list, and the strings of a
// subscription descriptor.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>

namespace kx {

struct RSES;

// Arrays of `Count` records each, or null. A structure without records has a count of 0.
template <typename Record>
struct RecordArrays {
  std::int32_t Count = 0;
  Record* Records = nullptr;
  KXResponseRecord* Responses = nullptr;
};
using ObjectRecords = RecordArrays<KXObjectRecord>;
using PutMsgRecords = RecordArrays<void>;  // of putMsgRecLength bytes each

// Where the application says that its records are: at an offset in the structure, or else at an address.
template <typename Record>
Record* recordsAt(const void* structure, std::int32_t offset, Record* address) {
  if (offset == 0) return address;
  return reinterpret_cast<Record*>(static_cast<char*>(const_cast<void*>(structure)) + offset);
}

// Both take the application's own structure, from which offsets count, and give the reason that they set: 0
// when all is well, and only then there are records.
std::int32_t ResolveODRecords(const RSES& session, KXOD& descriptor, ObjectRecords* records,
                              std::int32_t* compCode, std::int32_t* reason);
std::int32_t ResolvePMORecords(const RSES& session, const KXPMO& options, PutMsgRecords* records,
                               std::int32_t* compCode, std::int32_t* reason);

// Length of a put-message record with these fields. The fields below a field's bit lie in front of it.
constexpr std::size_t putMsgRecLength(std::int32_t fields) {
  std::size_t length = 0;
  if (fields & KXPMRF_MSG_ID) length += KX_MSG_ID_LENGTH;
  if (fields & KXPMRF_CORREL_ID) length += KX_MSG_ID_LENGTH;
  if (fields & KXPMRF_GROUP_ID) length += KX_MSG_ID_LENGTH;
  if (fields & KXPMRF_FEEDBACK) length += sizeof(KXMD::Feedback);
  if (fields & KXPMRF_ACCOUNTING_TOKEN) length += sizeof(KXMD::AccountingToken);
  return length;
}

// Calls `use` with the field of each record; false when the records do not have it.
template <typename Use>
bool forEachField(const KXPMO& options, const PutMsgRecords& records, std::int32_t field, Use use) {
  if (records.Records == nullptr || (options.PutMsgRecFields & field) == 0) return false;
  const std::size_t fieldsInFront = putMsgRecLength(options.PutMsgRecFields & (field - 1));
  auto* place = static_cast<unsigned char*>(records.Records) + fieldsInFront;
  for (std::int32_t i = 0; i < records.Count; ++i, place += putMsgRecLength(options.PutMsgRecFields))
    use(place);
  return true;
}

// The application's form of a descriptor that lies in a block as it travels. Strings and records stay in the
// block; what would reach beyond its `length` bytes is left out.
KXSD ResolveSDStrings(void* block, std::size_t length);
KXOD ResolveODStrings(void* block, std::size_t length);

}  // namespace kx
