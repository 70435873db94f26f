#include "lib/client/verbs/verb_trace.h"

#include <algorithm>
#include <cstdio>

#include "lib/client/flows/structure_records.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr std::int32_t mostRecords = 256;
constexpr std::int64_t longestString = 65536;

// A structure's records, when its version has any.
template <typename Structure>
std::int32_t recordCount(const Structure* structure) {
  if (structure == nullptr || structure->Version < 2) return 0;
  return std::clamp(structure->RecsPresent, 0, mostRecords);
}

void traceRecords(const VerbFrame& verb, std::string_view name, const void* records, std::int32_t count,
                  std::size_t length) {
  if (records == nullptr) return traceIfGiven(verb, name, nullptr, 0);
  for (std::int32_t i = 0; i < count; ++i)
    traceIfGiven(verb, name, static_cast<const char*>(records) + i * length, length);
}

}  // namespace

void traceStart(const VerbFrame& verb, const char* name) {
  traceText(verb, "__________");
  xtr_parms("%s >>", name);
}

void traceEnd(const VerbFrame& verb, const char* name) {
  traceText(verb, "__________");
  xtr_parms("%s <<", name);
}

void traceText(const VerbFrame& verb, std::string_view text) {
  xtr_text_api(componentClient, verb.kind.function, text);
}

void traceData(const VerbFrame& verb, std::string_view title, const void* data, std::size_t length) {
  traceText(verb, title);
  xtr_data_api(componentClient, verb.kind.function, data, length);
}

void traceNumber(const VerbFrame& verb, std::string_view title, std::int32_t value) {
  traceData(verb, title, &value, sizeof value);
}

void traceIfGiven(const VerbFrame& verb, std::string_view name, const void* data, std::size_t length) {
  char title[64];
  std::snprintf(title, sizeof title, "%.*s:%s", static_cast<int>(name.size()), name.data(),
                data != nullptr ? "" : " NULL");
  traceText(verb, title);
  if (data != nullptr) xtr_data_api(componentClient, verb.kind.function, data, length);
}

void traceArray(const VerbFrame& verb, std::string_view title, const void* data, std::int64_t length,
                std::int64_t most) {
  if (data == nullptr || length <= 0) {
    traceText(verb, title);
    return traceText(verb, "NULL");
  }
  traceData(verb, title, data, static_cast<std::size_t>(std::min(length, most)));
}

void traceString(const VerbFrame& verb, std::string_view title, const void* structure,
                 const KXCHARV& string) {
  if (string.StringLength == 0) return;
  const std::string_view text = stringText(structure, string);
  if (!text.empty()) traceData(verb, title, text.data(), std::min<std::size_t>(text.size(), longestString));
}

void traceObject(const VerbFrame& verb, const KXOD* descriptor, bool withStrings) {
  traceStructure(verb, "Objdesc", descriptor);
  if (const std::int32_t count = recordCount(descriptor)) {
    const auto* records = recordsAt(descriptor, descriptor->ObjectRecOffset, descriptor->ObjectRecPtr);
    traceRecords(verb, "ObjectRecd", records, count, sizeof *records);
  }
  if (!withStrings || descriptor == nullptr || descriptor->Version < 4) return;
  traceString(verb, "ObjectString:", descriptor, descriptor->ObjectString);
  traceString(verb, "SelectionString:", descriptor, descriptor->SelectionString);
}

void traceObjectResponses(const VerbFrame& verb, const KXOD* descriptor) {
  const std::int32_t count = recordCount(descriptor);
  if (count == 0 || *verb.reason != KXRC_MULTIPLE_REASONS) return;
  const auto* responses = recordsAt(descriptor, descriptor->ResponseRecOffset, descriptor->ResponseRecPtr);
  traceRecords(verb, "ResponseRecd", responses, count, sizeof *responses);
}

void tracePutOptions(const VerbFrame& verb, const KXPMO* options) {
  traceStructure(verb, "Putmsgopts", options);
  if (const std::int32_t count = recordCount(options))
    traceRecords(verb, "Putmsgrecd", recordsAt(options, options->PutMsgRecOffset, options->PutMsgRecPtr),
                 count, putMsgRecLength(options->PutMsgRecFields));
}

void tracePutResponses(const VerbFrame& verb, const KXPMO* options) {
  const std::int32_t count = recordCount(options);
  if (count == 0 || *verb.reason != KXRC_MULTIPLE_REASONS) return;
  const auto* responses = recordsAt(options, options->ResponseRecOffset, options->ResponseRecPtr);
  if (responses != nullptr) traceRecords(verb, "ResponseRecd", responses, count, sizeof *responses);
}

void traceMessage(const VerbFrame& verb, const void* data, std::int32_t length) {
  constexpr std::int32_t whole = -1;
  constexpr std::int32_t end =
      64;  // what is shown of the start and of the end when nothing else is asked for
  const auto dump = [&](std::int32_t from, std::int32_t size) {
    xtr_data_api(componentClient, verb.kind.function, static_cast<const char*>(data) + from,
                 static_cast<std::size_t>(size));
  };
  const std::int32_t wanted = tracedDataLength();
  if (data == nullptr || length <= 0) return traceText(verb, "NULL");
  if (wanted == 0) return traceText(verb, "< Data suppressed >");
  if (wanted > 0) return dump(0, std::min(wanted, length));
  if (wanted == whole || length < 2 * end) return dump(0, length);
  dump(0, end);
  traceText(verb, "..............");
  dump(length - end, end);
}

void traceDataToPut(const VerbFrame& verb, const void* data, std::int32_t length, std::int64_t whole) {
  const RSES* session = verb.failed() ? nullptr : verb.work->pSess;
  if (session == nullptr || whole < 0 || whole > session->Definition->Cd.MaxMsgLength)
    return traceText(verb, "< Data suppressed >");
  traceMessage(verb, data, length);
}

void traceOutcomeToCome(const VerbFrame& verb) {
  traceText(verb, "Compcode      : Output Parm");
  traceText(verb, "Reason        : Output Parm");
}

void traceOutcome(const VerbFrame& verb) {
  traceNumber(verb, "Compcode:", *verb.compCode);
  traceNumber(verb, "Reason:", *verb.reason);
}

}  // namespace kx
