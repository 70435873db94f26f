/*
 * Opens the channel table in a work area of its own and turns failures into error responses. A
 * caller may locate the table first, then opens it and passes each result through succeeded or
 * fileSucceeded. The destructor closes what was opened.
 */
#include "lib/kxsc/definitions/open_table.h"

#include "lib/client/config/configuration.h"
#include "lib/kxsc/definitions/responses.h"
#include "platform/common/text.h"

namespace kx {

OpenTable::OpenTable(CommandServerContext* context) : context_(context) {
  work_.Thread = xihQueryThreadEntry2();
  setField(work_.Identity, "");
}

OpenTable::~OpenTable() {
  if (table_ != nullptr) rcdCloseChannelTable(&work_, table_);
}

void OpenTable::locateAsConnectsDo() {
  work_.Flags |= workClientThread;
  cprReadClientConfig(&work_, "*", &work_.Configuration, &work_.Error);
  forgetFailure();
}

ResultCode OpenTable::open(TableUse use) {
  return rcdOpenChannelTable(&work_, use, "*", &table_);
}

bool OpenTable::succeeded(ResultCode result) {
  if (result == rcOk) return true;
  ErrorDetail detail;
  const auto reason = pcfMapReturnCode(result, &detail);
  pcfSendErrorResponse(context_, reason, detail, &work_.Error);
  // Only after the sending, which is handed work_.Error as its inserts.
  forgetFailure();
  return false;
}

bool OpenTable::fileSucceeded(std::int32_t code) {
  // Needs an open table, as the message names its origin.
  return code == 0 || succeeded(rrxError2(&work_.Error, tableFailed,
                                          {.number = {code}, .text = {withoutUser(table_->Origin.Name)}}));
}

}  // namespace kx
