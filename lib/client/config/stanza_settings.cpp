#include "lib/client/config/stanza_settings.h"

#include <algorithm>

#include "platform/channel/console_trace.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

void traceLine(const Work* work, const StanzaLine& line, bool secret) {
  const std::string value = secret ? "********" : withoutUser(*line.value);
  traceWithEcho(work, consoleConfiguration, "  %s = '%s'", line.key.c_str(), value.c_str());
}

}  // namespace

int cprStoreSettings(cprBrowseContext& context, const Stanza& stanza, std::span<const SettingKey> keys,
                     bool strict) {
  for (const StanzaLine& line : stanza.lines) {
    if (line.kind != stanzaKeyLine || !line.value) continue;
    const auto key =
        std::ranges::find_if(keys, [&](auto& known) { return xcsCompareKeyStrings(known.name, line.key); });
    const bool known = key != keys.end() && (key->kind != clientOnly || isClient(context));
    traceLine(context.work, line, key != keys.end() && key->kind == secret);

    const SettingLine setting{context, stanza, line, *line.value};
    const Setting outcome = known ? key->store(setting) : Setting::refused;
    if (outcome == Setting::failed) return stanzaDone;
    if (outcome == Setting::stored) continue;
    if (strict || !isClient(context)) {
      reportBadLine(context.error, setting);
      return stanzaDone;
    }
    xtr_parms("Invalid token '%s' ignored", line.key.c_str());
  }
  return stanzaDone;
}

ResultCode reportBadLine(RERR* error, const SettingLine& line) {
  return rrxError2(
      error, badConfigurationLine,
      {.number = {line.line.lineNumber}, .text = {line.line.key, line.stanza.name, line.context.fileName}});
}

bool startsWith(std::string_view value, char lowerCaseLetter) {
  return !value.empty() && (value.front() | 0x20) == lowerCaseLetter;
}

}  // namespace kx
