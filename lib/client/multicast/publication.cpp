/*
 * Readies one message for multicast and gives it to the library's transmitter. cumBuildPutMessage
 * drives the steps: it settles the character set in the put's descriptor, converts the data if the
 * publisher's definition asks for it, has the property records built and submits both together.
 * The order counts, because conversion may change the descriptor and the records are taken from it
 * afterwards. The records hold pointers into the put context, so the context must outlive the
 * submit. Their vector belongs to the Work and serves one put after another.
 */
#include "lib/client/multicast/publication.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <string>

#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/code_pages.h"
#include "platform/common/failure_records.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

// The two symbolic values mean something only on this side, so they become a real number before
// anything reads the field: that of the session if there is one, otherwise that of the process. An
// explicit number stays.
void settleCcsid(const Work* work, KXMD* descriptor) {
  if (descriptor->CodedCharSetId != KXCCSID_PROCESS && descriptor->CodedCharSetId != KXCCSID_DEFAULT) return;
  descriptor->CodedCharSetId = work->pSess != nullptr ? work->pSess->LocalCcsid : processCcsid();
}

// Two codes are expected and get reasons of their own. The rest first leave a failure record with
// the code, since the caller sees only the general reason.
std::int32_t refuseTargetCcsid(ResultCode code, std::int32_t* compCode, std::int32_t* reason) {
  if (code == rcUnknownCcsid) return cumFail(KXRC_TARGET_CCSID_INVALID, compCode, reason);
  if (code == rcNoStorage) return cumFail(KXRC_STORAGE_SHORTAGE, compCode, reason);
  xcsFFSTSFn({"publication", __LINE__}, componentClient, multicastPut, 1, code,
             {.text = {"Unexpected failure from xcsQueryCCSIDType"}});
  return cumFail(KXRC_UNEXPECTED_ERROR, compCode, reason);
}

// After a warning, *converted and the descriptor hold what they were given.
std::int32_t convertData(const cumTxPublisher& publisher, std::string_view data, KXMD* descriptor,
                         std::string* converted, std::int32_t* compCode, std::int32_t* reason) {
  // Character set and encoding are settled apart. If the definition names only a character set,
  // the numbers still keep the encoding of the descriptor.
  const std::int32_t ccsid =
      publisher.Ccsid == ccsidAsPublished ? descriptor->CodedCharSetId : publisher.Ccsid;
  const std::int32_t encoding =
      publisher.Encoding == encodingAsPublished ? descriptor->Encoding : publisher.Encoding;
  CcsidClass target{};
  if (const ResultCode code = xcsQueryCCSIDType(ccsid, &target); code != rcOk)
    return refuseTargetCcsid(code, compCode, reason);

  constexpr std::size_t largestRoom = INT32_MAX;
  auto length = static_cast<std::int32_t>(data.size());
  converted->assign(data);
  // The first room is a guess: 100 bytes start with 300 for UTF-8 and with 200 otherwise, then 600
  // or 400 if that was too little. The last try has INT32_MAX bytes, because the lengths passed on
  // have 32 bits. A retry needs the data, the length and the descriptor as they were before the
  // failed try.
  for (std::size_t room = data.size() * (target.encoding == CcsidEncoding::utf8 ? 3 : 2);; room *= 2) {
    converted->resize(std::min(room, largestRoom));
    vpiConvertData(encoding, ccsid, false, descriptor, converted->data(),
                   static_cast<std::int32_t>(converted->size()), &length, compCode, reason);
    if (*reason != KXRC_CONVERTED_DATA_TOO_BIG || room >= largestRoom) break;
  }
  converted->resize(static_cast<std::size_t>(length));
  return *compCode == KXCC_FAILED ? rcAdapterFailed : 0;
}

std::int32_t submit(const cumTxPublisher& publisher, std::string_view data,
                    const std::vector<vyrMessageProperty>& properties, std::int32_t* compCode,
                    std::int32_t* reason) {
  vyrTxMessage message;
  int error = 0;
  if (vyrInitStructure(VYR_STRUCT_TX_MESSAGE, &message, VYR_API_VERSION, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  message.fast_ack = publisher.Flush;
  message.data = data.data();
  message.data_length = static_cast<std::int32_t>(data.size());
  // Without records, the pointer and the count stay as the library initialised them.
  if (!properties.empty()) {
    message.properties = properties.data();
    message.property_count = static_cast<std::int32_t>(properties.size());
  }
  if (vyrTxSubmitMessage(&publisher.Topic->Library, &message, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  return 0;
}

}  // namespace

// Made at the first use and kept by the Work, so that later puts find the vector's storage and the
// identity again.
PublicationMemory& publicationMemory(Work* work) {
  if (work->Publication == nullptr) work->Publication = std::make_shared<PublicationMemory>();
  return *work->Publication;
}

std::int32_t cumBuildPutMessage(Work* work, const cumTxPublisher& publisher, std::string_view data,
                                cumPutContext* put, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  settleCcsid(work, &put->Descriptor);

  std::string converted;
  if (publisher.Ccsid != ccsidAsPublished || publisher.Encoding != encodingAsPublished) {
    if (const auto code = convertData(publisher, data, &put->Descriptor, &converted, compCode, reason))
      return code;
    // The view now points into the local string, which lives until the submit has returned.
    // Without conversion it stays on the bytes of the caller and nothing is copied.
    data = converted;
  }
  std::vector<vyrMessageProperty>& properties = publicationMemory(work).Properties;
  if (const auto code =
          cumBuildPutProperties(publisher.Topic->PropertyControl, put, &properties, compCode, reason))
    return code;
  return submit(publisher, data, properties, compCode, reason);
}

}  // namespace kx
