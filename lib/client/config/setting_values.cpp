#include "lib/client/config/setting_values.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <set>

#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr std::string_view digits = "0123456789";

std::optional<std::string> copied(const char* value) {
  if (value == nullptr) return std::nullopt;
  return value;
}

}  // namespace

const char* keepText(std::string_view text) {
  static std::mutex mutex;
  static auto* const texts = new std::set<std::string, std::less<>>;
  const std::lock_guard lock(mutex);
  auto place = texts->find(text);
  if (place == texts->end()) place = texts->emplace(text).first;
  return place->c_str();
}

std::optional<std::string> environmentText(const char* name) {
  return copied(std::getenv(name));
}

std::optional<std::string> environmentPath(const char* name) {
  return copied(secure_getenv(name));
}

bool cprParseNumber(std::int32_t* field, std::string_view text) {
  if (text.find_first_not_of(digits) != std::string_view::npos) return false;
  std::int32_t number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc::result_out_of_range) {
    xtr_parms("Number %.*s is too large", static_cast<int>(text.size()), text.data());
    return true;
  }
  if (*field == -1) *field = number;
  return true;
}

std::optional<std::int32_t> takeNumber(std::string_view* text) {
  text->remove_prefix(std::min(text->find_first_not_of(" \t"), text->size()));
  std::int32_t number = 0;
  const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
  if (error == std::errc::invalid_argument) return std::nullopt;
  if (error == std::errc::result_out_of_range) {
    number = text->starts_with('-') ? std::numeric_limits<std::int32_t>::min()
                                    : std::numeric_limits<std::int32_t>::max();
  }
  text->remove_prefix(static_cast<std::size_t>(end - text->data()));
  return number;
}

}  // namespace kx
