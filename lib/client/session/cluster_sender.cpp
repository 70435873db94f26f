#include "lib/client/session/cluster_sender.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string_view>

#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_results.h"
#include "lib/kxsc/execute_command.h"
#include "platform/channel/thread_work_area.h"
#include "platform/utilities/interface_structure_checks.h"

namespace kx {
namespace {

constexpr std::size_t channelNameLength = 20;

constinit std::mutex commandMutex;

// Padded with blanks, as names stand in commands.
struct ChannelName {
  char text[channelNameLength + 1];

  explicit ChannelName(std::string_view name) {
    name = name.substr(0, name.find('\0'));
    std::memset(text, ' ', channelNameLength);
    text[channelNameLength] = '\0';
    name.copy(text, channelNameLength);
  }

  // Anything else could end the name within a command and go on with another one.
  bool isUsable() const {
    char name[KX_OBJECT_NAME_LENGTH];
    std::memset(name, ' ', sizeof name);
    std::memcpy(name, text, channelNameLength);
    return zutCheckValidName(name) == 0;
  }
};

template <typename... Names>
std::int32_t execute(CommandServerContext* context, const char* format, Names... names) {
  char command[256];
  std::snprintf(command, sizeof command, format, names...);
  const std::lock_guard lock(commandMutex);
  return uscExecuteCommand(context, command);
}

// Apart from the pending error, which belongs to the session that ends.
std::int32_t report(ResultCode code, const ChannelName& first, const ChannelName& second,
                    std::string_view reply) {
  RERR error;
  rrxError2(&error, code, {.text = {first.text, second.text, reply}});
  rrxReportError(&error);
  return code;
}

}  // namespace

std::int32_t rmsDefineClusterSender(Work* work, const char partnerChannelName[20], const char* channelName) {
  FunctionTrace trace(componentClient, sessionDefineClusterSender);
  const ChannelName partner({partnerChannelName, channelNameLength});
  const ChannelName own(channelName);
  if (!partner.isUsable() || !own.isUsable())
    return trace.result(
        report(clusterSenderNotDefined, partner, own, "one of the names is missing or not a channel name"));

  CommandServerContext context;
  context.ConnectionHandle = work->Hconn;
  std::ranges::copy(work->Identity, context.QMgrName);
  if (execute(&context, "DEFINE CHANNEL('%s') CHLTYPE(CLUSSDR) LIKE('%s')", partner.text, own.text) != 0)
    return trace.result(report(clusterSenderNotDefined, partner, own, context.OutputLine));
  if (execute(&context, "DELETE CHANNEL('%s')", own.text) != 0)
    return trace.result(report(clusterSenderNotReplaced, own, partner, context.OutputLine));
  return 0;
}

}  // namespace kx
