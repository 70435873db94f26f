/*
 * Turns a stanza of the configuration file into an API exit definition and appends it to the
 * context's list. Values are gathered as optionals first, so that a key left out differs from one
 * given as empty text. A refused line is logged and sets apiExitResult, which is not cleared
 * between stanzas: from then on lines are still checked, but no definition is added.
 */
#include <charconv>
#include <optional>

#include "lib/client/config/client_stanzas.h"
#include "lib/client/config/stanza_settings.h"
#include "platform/common/failure_records.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/trace.h"
#include "platform/utilities/interface_structure_checks.h"

namespace kx {

namespace {

constexpr ResultCode unusableExitValue = resultCode(0x10007076);
constexpr ResultCode missingExitKey = resultCode(0x20007006);

struct ApiExitValues {
  std::optional<std::string> name;
  std::optional<std::string> function;
  std::optional<std::string> module;
  std::optional<std::string> data;
  std::optional<std::int32_t> sequence;
};

// The context keeps the code of the latest refusal. A queue manager's read returns it in the end;
// a client's goes on with the definitions accepted before.
void refuse(cprBrowseContext& context, ResultCode message, const MessageInserts& inserts) {
  writeErrorLog(message, inserts, {__FILE__, __LINE__});
  context.apiExitResult = message;
}

bool isObjectName(const std::string& text) {
  char name[KX_OBJECT_NAME_LENGTH];
  return zutCvtKXNameFromStr(text.c_str(), name) == 0 && zutCheckValidName(name) == 0;
}

// 0 or more, written in decimal, in octal after "0" or in hexadecimal after "0x".
std::optional<std::int32_t> sequenceIn(std::string_view text) {
  // "010" gives 8 and "0x1F" gives 31. A lone "0" is read as octal, with the same result.
  int base = 10;
  if (text.starts_with("0x") || text.starts_with("0X")) {
    base = 16;
    text.remove_prefix(2);
  } else if (text.starts_with('0')) {
    base = 8;
  }
  std::int32_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  // The number must use up the text: in "08" reading stops at the 8, which is no octal digit, and
  // a bare "0x" leaves nothing to read. 2147483648 fails as out of range.
  if (error != std::errc() || end != text.data() + text.size() || number < 0) return std::nullopt;
  return number;
}

// True when the line's value can be used.
bool takeValue(const StanzaLine& line, ApiExitValues* values) {
  if (!line.value) return false;
  const std::string& value = *line.value;
  if (line.key == "Name") {
    if (!isObjectName(value)) return false;
    values->name = value;
  } else if (line.key == "Sequence") {
    const auto sequence = sequenceIn(value);
    if (!sequence) return false;
    values->sequence = sequence;
  } else if (line.key == "Function") {
    values->function = value;
  } else if (line.key == "Module") {
    values->module = value;
  } else {
    // Only Data gets here, as the handler has sorted out unknown keys with a value. A key given
    // twice keeps its last value.
    values->data = value;
  }
  return true;
}

bool isApiExitKey(std::string_view key) {
  for (const std::string_view known : {"Name", "Sequence", "Function", "Module", "Data"}) {
    if (key == known) return true;
  }
  return false;
}

const char* missingKey(const ApiExitValues& values) {
  if (!values.name) return "Name";
  if (!values.sequence) return "Sequence";
  if (!values.function) return "Function";
  if (!values.module) return "Module";
  return nullptr;
}

ApiExitDefinition definitionOf(const ApiExitValues& values) {
  ApiExitDefinition definition{};
  // copy() cuts a longer value and adds no terminator; the zeroed definition supplies the bytes
  // behind a shorter one.
  values.name->copy(definition.Name, sizeof definition.Name);
  values.function->copy(definition.Function, sizeof definition.Function);
  definition.Sequence = *values.sequence;
  values.module->copy(definition.Module, sizeof definition.Module);
  constexpr std::size_t dataLength = sizeof definition.Data - 1;
  values.data.value_or(std::string(dataLength, ' ')).copy(definition.Data, sizeof definition.Data);
  return definition;
}

}  // namespace

int cprApiExitLocalHandler(void* contextPointer, void*, Stanza& stanza) {
  auto& context = *static_cast<cprBrowseContext*>(contextPointer);
  ApiExitValues values;
  for (const StanzaLine& line : stanza.lines) {
    // A line without a value goes to takeValue() whatever its key, and is refused there.
    if (line.value && !isApiExitKey(line.key)) {
      refuse(context, badConfigurationLine,
             {.number = {line.lineNumber}, .text = {stanza.name, line.key, context.fileName}});
    } else if (!takeValue(line, &values)) {
      refuse(context, unusableExitValue,
             {.number = {line.lineNumber},
              .text = {context.fileName, line.key, line.value ? std::string_view(*line.value) : ""}});
    }
  }
  if (context.apiExitResult != 0) return stanzaNext;

  if (const char* missing = missingKey(values)) {
    // A stanza with no lines is reported at its own line number.
    const int firstLine = stanza.lines.empty() ? stanza.lineNumber : stanza.lines.front().lineNumber;
    refuse(context, missingExitKey,
           {.number = {firstLine}, .text = {context.fileName, stanza.name, missing}});
  } else {
    context.apiExits.push_back(definitionOf(values));
  }
  return stanzaNext;
}

}  // namespace kx
