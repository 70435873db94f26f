// The channel table for the time of one command. It is locked until the object ends.
#pragma once

#include <cstdint>

#include "lib/client/channels/channel_table.h"
#include "lib/kxsc/pcf/command_context.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

class OpenTable {
 public:
  explicit OpenTable(CommandServerContext* context);
  ~OpenTable();
  OpenTable(const OpenTable&) = delete;
  OpenTable& operator=(const OpenTable&) = delete;

  // Before the open: the configuration counts, too, and not only KXCHLLIB and KXCHLTAB.
  void locateAsConnectsDo();
  ResultCode open(TableUse use);

  Work* work() { return &work_; }
  ChannelTable* table() const { return table_; }
  // None where the definitions come from a directory service.
  rfiFILE* file() const { return table_->File.get(); }

  // These are true for the code 0, and else send the error response: for a result of the functions on
  // definitions, and for a plain code of the file.
  bool succeeded(ResultCode result);
  bool fileSucceeded(std::int32_t code);

  // A failure that was expected must not lend its message to a later response.
  void forgetFailure() { work_.Error = {}; }

 private:
  CommandServerContext* context_;
  Work work_;  // never the thread's, whose configuration may be read already
  ChannelTable* table_ = nullptr;
};

}  // namespace kx
