// The writer of command and response messages. A message grows as needed.
#pragma once

#include <kxclient/kxi_commands.h>

#include <cstdint>
#include <span>
#include <string_view>

#include "lib/kxsc/pcf/wiped_bytes.h"

namespace kx {

constexpr KXPCF commandHeader(std::int32_t command) {
  return {KXCFT_COMMAND, sizeof(KXPCF), KXPCF_COMMAND_VERSION, command, 1, KXCFC_LAST, 0, 0, 0};
}
constexpr KXPCF responseHeader(std::int32_t command) {
  return {KXCFT_RESPONSE, sizeof(KXPCF), KXPCF_RESPONSE_VERSION, command, 1, KXCFC_LAST, 0, 0, 0};
}

class PcfWriter {
 public:
  explicit PcfWriter(const KXPCF& header = responseHeader(0)) { begin(header); }

  // Anew, without parameters, whatever the header counts.
  void begin(const KXPCF& header);

  KXPCF header() const;
  void setHeader(const KXPCF& header);

  // Each of these is counted in the header.
  void integer(std::int32_t id, std::int32_t value);
  void integerList(std::int32_t id, std::span<const std::int32_t> values);
  void string(std::int32_t id, std::string_view text, std::int32_t ccsid = 0);
  // The texts are cut or filled up with blanks to `length`. `spare` bytes of no meaning follow them.
  void stringList(std::int32_t id, std::span<const std::string_view> texts, std::size_t length,
                  std::size_t spare = 0);
  void bytes(std::int32_t id, std::string_view value);
  void integerFilter(std::int32_t id, std::int32_t comparison, std::int32_t value);
  void stringFilter(std::int32_t id, std::int32_t comparison, std::string_view text);
  void bytesFilter(std::int32_t id, std::int32_t comparison, std::string_view value);

  std::string_view message() const { return viewOf(message_); }
  std::string_view parameters() const { return message().substr(sizeof(KXPCF)); }

 private:
  // Writes the fixed part, and gives the zeroed room for the data behind it.
  char* add(std::int32_t type, std::initializer_list<std::int32_t> fields, std::size_t dataLength);

  WipedBytes message_;
};

constexpr std::int32_t escapeOfCommandText = 1;  // value of idEscapeType

// The text of a command, or of its answer, as a command server takes and gives it.
void writeEscapeText(PcfWriter* writer, std::string_view text);

}  // namespace kx
