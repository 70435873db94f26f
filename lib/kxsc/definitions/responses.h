// How a handler answers: with an error response for each fault, or with a response for each definition.
#pragma once

#include <cstdint>
#include <source_location>
#include <span>
#include <string>
#include <string_view>

#include "lib/kxsc/definitions/reasons.h"
#include "lib/kxsc/pcf/command_context.h"
#include "lib/kxsc/pcf/identifiers.h"

namespace kx {

// Outputs the context's Response. 0, or why it could not.
std::int32_t pcfSendResponse(CommandServerContext* context);

// ---- Errors ----

// The one integer that an error response may carry.
struct ErrorDetail {
  std::int32_t id = 0;
  std::int32_t value = 0;
};

constexpr ErrorDetail naming(std::int32_t parameter) {
  return {idParameterInError, parameter};
}

// These give false, for the handler to return. A code that is pending in the inserts replaces the message of
// the reason.
bool pcfSendErrorResponse(CommandServerContext* context, std::int32_t reason, ErrorDetail detail = {},
                          const RERR* inserts = nullptr);
bool refuseWithTexts(CommandServerContext* context, std::int32_t reason, std::string_view first,
                     std::string_view second = {});
// For a message that the parser never makes. Leaves a failure record.
bool refuseAsInternalError(CommandServerContext* context, std::int32_t identifier,
                           std::source_location place = std::source_location::current());

// The reason for a failure of the channel table. A code without a reason of its own becomes the detail.
std::int32_t pcfMapReturnCode(ResultCode code, ErrorDetail* detail);

// ---- Definitions ----

struct AttributeValue {
  std::int32_t id;
  std::string_view field{};              // integers, or a text up to its NUL
  std::span<const std::string> items{};  // of a list of exits, or of their data
};

// Adds those attributes that are selected, in their own order. A channel's password is masked.
void pcfBuildResponseParms(PcfWriter* response, std::span<const AttributeValue> attributes,
                           std::span<const std::int32_t> selected);

// Each response waits for the next one, so that the last can be marked. False: it could not be sent.
class ResponseSeries {
 public:
  ResponseSeries(CommandServerContext* context, std::span<const std::int32_t> selected)
      : context_(context), selected_(selected) {}

  bool add(std::span<const AttributeValue> attributes);
  bool sendWaiting(std::int32_t control);
  bool isEmpty() const { return isEmpty_; }

 private:
  CommandServerContext* context_;
  std::span<const std::int32_t> selected_;
  bool isEmpty_ = true;
  bool oneWaits_ = false;
};

}  // namespace kx
