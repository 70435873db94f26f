/*
 * Builds the responses to a command in the context's Response and sends them. Errors go out at
 * once, in a response that takes the place of the current one only while it is sent. Definitions
 * go through a ResponseSeries, which holds each response back until the next one or the final
 * sendWaiting, so that its control field can still change. All of them start in beginResponse,
 * which draws the sequence numbers from one counter in the context.
 */
#include "lib/kxsc/definitions/responses.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/responses/response_formatter.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

constexpr int functionHandleCommand = 70;

// A row of several codes counts up the reasons with them.
constexpr struct {
  // The first code of the row; the codes that follow it map to the reasons that follow, so
  // {0x20009507, 4025, 3} also turns 0x20009509 into 4027.
  std::uint32_t code;
  std::int32_t reason;
  std::uint32_t count = 1;
} reasonsOfCodes[] = {
    {0x20006026, 0x20006026}, {0x20009201, 4009, 9},    {0x20009211, 4018}, {0x20009215, 4019},
    {0x20009217, 4020},       {0x20009220, 3092},       {0x20009223, 3092}, {0x20009227, 3093},
    {0x20009496, 2537},       {0x20009502, 3034},       {0x20009503, 4024}, {0x20009507, 4025, 3},
    {0x20009510, 4028, 3},    {0x20009513, 0x20009513}, {0x20009514, 4031}, {0x20009516, 2208},
    {0x20009518, 4032},       {0x20009519, 4032},       {0x20009520, 4033}, {0x20009522, 3062},
    {0x20009524, 4034, 2},    {0x20009530, 4036, 2},    {0x20009532, 4063}, {0x20009534, 4038, 2},
    {0x20009536, 4065},       {0x20009539, 2537},       {0x20009540, 4040}, {0x20009541, 3049},
    {0x20009543, 3062},       {0x20009547, 3376},       {0x20009558, 2537}, {0x20009573, 2537},
    {0x20809901, 4032},       {0x20809903, 4042},
};

void beginResponse(CommandServerContext* context, PcfWriter* response, std::int32_t reason) {
  KXPCF header = responseHeader(context->Command);
  header.MsgSeqNumber = context->ResponseSeqNumber++;
  // A default: sendWaiting overwrites it for definitions, while an error response goes out with
  // it.
  header.Control = KXCFC_NOT_LAST;
  header.CompCode = reason == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
  header.Reason = reason;
  response->begin(header);

  const KXMD* request = context->RequestDescriptor;
  KXMD* reply = context->ReplyDescriptor;
  // Without both descriptors there is no message id to set.
  if (request == nullptr || reply == nullptr) return;
  if ((request->Report & KXRO_PASS_MSG_ID) != 0)
    std::ranges::copy(request->MsgId, reply->MsgId);
  else
    std::ranges::fill(reply->MsgId, 0);
}

void addIntegers(PcfWriter* response, const AttributeValue& attribute) {
  // The field holds raw bytes, and copying them into an array gives them the alignment of
  // integers. Anything beyond 16 values is cut off. 4 bytes give a single integer, 8 bytes a list
  // of two.
  std::int32_t values[16];  // as many as there are choices of compression
  const auto count = attribute.field.copy(reinterpret_cast<char*>(values), sizeof values) / sizeof *values;
  if (count == 1)
    response->integer(attribute.id, values[0]);
  else
    response->integerList(attribute.id, {values, count});
}

void addExitList(PcfWriter* response, const AttributeValue& attribute, std::size_t itemLength) {
  // Only two or more items make a list. One item goes out as a plain string, and none as a string
  // of blanks, both brought to exactly itemLength.
  if (attribute.items.size() > 1) {
    const std::vector<std::string_view> items(attribute.items.begin(), attribute.items.end());
    return response->stringList(attribute.id, items, itemLength);
  }
  std::string item = attribute.items.empty() ? "" : attribute.items.front();
  item.resize(itemLength, ' ');
  response->string(attribute.id, item);
}

std::string_view maskOf(std::string_view password) {
  constexpr std::string_view asterisks = "************";
  if (password.find_first_not_of(' ') == std::string_view::npos) return " ";
  // One asterisk for each character before the first blank, up to the length of the constant: "abc
  // " becomes "***". Without a blank, find gives npos and the size decides.
  return asterisks.substr(0, std::min(password.size(), password.find(' ')));
}

void addAttribute(PcfWriter* response, const AttributeValue& attribute) {
  // Identifiers are ordered by kind, so this one comparison separates integers from texts.
  if (attribute.id <= lastIntegerId) return addIntegers(response, attribute);
  const auto text = attribute.field.substr(0, attribute.field.find('\0'));
  switch (attribute.id) {
    case idSendExit:
    case idReceiveExit: return addExitList(response, attribute, KX_EXIT_NAME_LENGTH);
    case idSendData:
    case idReceiveData: return addExitList(response, attribute, KX_EXIT_DATA_LENGTH);
    case idPassword: return response->string(attribute.id, maskOf(text));
    default: return response->string(attribute.id, text);
  }
}

}  // namespace

std::int32_t pcfSendResponse(CommandServerContext* context) {
  std::int32_t compCode, reason;
  uscFormatResponse(context, &compCode, &reason);
  return reason;
}

bool pcfSendErrorResponse(CommandServerContext* context, std::int32_t reason, ErrorDetail detail,
                          const RERR* inserts) {
  PcfWriter response;
  beginResponse(context, &response, reason);
  if (detail.id != 0) response.integer(detail.id, detail.value);
  if (context->NoErrorResponse != 0) return false;

  // The context may hold a response that is still being built or waits in a series. It is parked
  // in the local variable and put back after the sending.
  std::swap(context->Response, response);
  context->Inserts = inserts;
  pcfSendResponse(context);
  // The inserts may live on the caller's stack, as in refuseWithTexts, so the pointer must not
  // outlast this call.
  context->Inserts = nullptr;
  std::swap(context->Response, response);
  return false;
}

bool refuseWithTexts(CommandServerContext* context, std::int32_t reason, std::string_view first,
                     std::string_view second) {
  RERR inserts;
  // A longer text is cut, and the last byte of the field is left alone.
  first.copy(inserts.Texts[0], sizeof inserts.Texts[0] - 1);
  second.copy(inserts.Texts[1], sizeof inserts.Texts[1] - 1);
  return pcfSendErrorResponse(context, reason, {}, &inserts);
}

bool refuseAsInternalError(CommandServerContext* context, std::int32_t identifier,
                           std::source_location place) {
  // The record takes the low 16 bits of the identifier as its code and the full value among its
  // numbers.
  xcsFFSTFn({place.file_name(), static_cast<int>(place.line())}, componentCommands, functionHandleCommand,
            identifier & 0xFFFF, KXRC_UNEXPECTED_ERROR,
            {.number = {identifier, context->Command}, .text = {}});
  return pcfSendErrorResponse(context, KXRC_UNEXPECTED_ERROR, {idErrorIdentifier, identifier});
}

std::int32_t pcfMapReturnCode(ResultCode code, ErrorDetail* detail) {
  *detail = {};
  for (const auto& row : reasonsOfCodes) {
    // The subtraction is unsigned, so a code below the row wraps to a huge step and fails the same
    // test as one above it. For 0x20009203 the step from 0x20009201 is 2, which gives 4009 + 2 =
    // 4011.
    const auto step = static_cast<std::uint32_t>(code) - row.code;
    if (step < row.count) return row.reason + static_cast<std::int32_t>(step);
  }
  *detail = {idErrorIdentifier, code};
  return KXRC_UNEXPECTED_ERROR;
}

void pcfBuildResponseParms(PcfWriter* response, std::span<const AttributeValue> attributes,
                           std::span<const std::int32_t> selected) {
  // The outer loop runs over the attributes, so an identifier that is selected twice adds nothing
  // twice, and one without an attribute is passed over.
  for (const auto& attribute : attributes)
    if (std::ranges::find(selected, attribute.id) != selected.end()) addAttribute(response, attribute);
}

bool ResponseSeries::add(std::span<const AttributeValue> attributes) {
  // The waiting response occupies the same context Response, so it has to leave before the new one
  // is begun.
  if (!sendWaiting(KXCFC_NOT_LAST)) return false;
  beginResponse(context_, &context_->Response, KXRC_NONE);
  pcfBuildResponseParms(&context_->Response, attributes, selected_);
  isEmpty_ = false;
  oneWaits_ = true;
  return true;
}

bool ResponseSeries::sendWaiting(std::int32_t control) {
  // The flag is cleared before the sending, so a response that fails is not tried again. With
  // nothing waiting this is a success, and control goes unused.
  if (!std::exchange(oneWaits_, false)) return true;
  KXPCF header = context_->Response.header();
  header.Control = control;
  context_->Response.setHeader(header);
  const auto reason = pcfSendResponse(context_);
  // The failure to send is itself reported, and the false that comes back ends the series.
  return reason == KXRC_NONE || pcfSendErrorResponse(context_, reason);
}

}  // namespace kx
