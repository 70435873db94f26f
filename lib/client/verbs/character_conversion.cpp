// The verb that data-conversion exits call for the texts of a message. It is called directly and converts
// here.
#include "lib/client/verbs/verb_frame.h"
#include "lib/kxi/exported_verbs.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "platform/utilities/message_data_conversion.h"

namespace kx {
namespace {

constexpr VerbKind conversionVerb{.function = 910};

struct TextToConvert {
  std::int32_t options;
  std::int32_t sourceCcsid;
  std::int32_t sourceLength;
  const void* source;
  std::int32_t targetCcsid;
  std::int32_t targetLength;
  void* target;
  std::int32_t* dataLength;
};

void convert(VerbFrame& verb, const TextToConvert& text) {
  constexpr std::int32_t knownOptions = 0x337;
  if ((text.options & ~knownOptions) != 0) return verb.fail(KXRC_OPTIONS_INVALID);
  if ((text.sourceLength > 0 && text.source == nullptr) || (text.targetLength > 0 && text.target == nullptr))
    return verb.fail(KXRC_BUFFER_MISSING);
  if (text.dataLength == nullptr) return verb.fail(KXRC_DATA_LENGTH_INVALID);
  constexpr std::int32_t encoding = 0xF;
  vxtConvertCharsFn(text.sourceCcsid, text.options >> 4 & encoding, text.sourceLength, text.source,
                    text.targetCcsid, text.options >> 8 & encoding, text.targetLength, text.target,
                    text.dataLength, verb.compCode, verb.reason);
}

// Needs the connection only to be one. A channel exit may hold up the very verb that has it.
void checkConnection(VerbFrame& verb, KXHCONN hconn) {
  if (!isInChannelExit(verb.work)) return lockConnection(verb, hconn);
  beginWithoutConnection(verb);
  if (zutLookupGet(zutCommonAnchor().Connections, LookupBy::assignedHandle, hconn, nullptr, nullptr,
                   nullptr) != rcOk)
    verb.fail(KXRC_CONNECTION_HANDLE_INVALID);
}

void convertText(KXHCONN hconn, const TextToConvert& text, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{conversionVerb, compCode, reason};
  if (!enterVerb(verb)) return;
  const NestedVerbScope nested(verb);
  checkConnection(verb, hconn);
  carryOut(verb, [&] { convert(verb, text); });
}

}  // namespace
}  // namespace kx

void reqKXXCNVC(KXHCONN hconn, std::int32_t options, std::int32_t sourceCcsid, std::int32_t sourceLength,
                const void* source, std::int32_t targetCcsid, std::int32_t targetLength, void* target,
                std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  kx::convertText(hconn,
                  {options, sourceCcsid, sourceLength, source, targetCcsid, targetLength, target, dataLength},
                  compCode, reason);
}
