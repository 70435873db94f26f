/*
 * Starts runkxlsr.EXE from the programs directory with a list of options closed by NULs.
 * startListenerProgram finds the path, puts it before the caller's options and starts the program
 * inside a subpool that it holds just for that call.
 */
#include "lib/remote/listener/listener_program.h"

#include <cstring>

#include "lib/client/records/conversation_results.h"
#include "platform/common/host_services.h"
#include "platform/common/message_catalogue.h"

namespace kx {
namespace {

constexpr std::uint32_t messageOption = 0xF0000002;

std::int32_t findProgram(std::string* path) {
  char directory[261];
  // Goes in as the size of the buffer.
  std::int32_t length = sizeof directory;
  const auto code = xcsQueryValue(valueProgramsDirectory, directory, &length);
  if (isFailure(code)) {
    xcsDisplayMessageForSubpoolError(xcsIC_SYSTEM_SUBPOOL, code, {}, messageOption, {__FILE__, __LINE__});
    return code;
  }
  *path = std::string(directory) + "\\runkxlsr.EXE";
  return 0;
}

}  // namespace

std::string commonListenerOptions(const TransportConfig& config, std::string_view transport) {
  std::string options;
  const auto& name = config.QMgrName;  // its filling is part of the option
  // A name that fills its field has no terminator, so strnlen bounds it. A leading NUL or blank
  // means no name, and then "-m" is left out.
  if (name[0] != '\0' && name[0] != ' ') addOption(&options, "-m", {name, strnlen(name, sizeof name)});
  addOption(&options, "-t", transport);
  return options;
}

std::int32_t startListenerProgram(Work* work, CONV* conversation, const std::string& options,
                                  std::string_view transport) {
  std::string path;
  if (const auto result = findProgram(&path); result != 0) return result;
  std::string arguments;
  addOption(&arguments, path);
  arguments += options;

  SubPool pool;
  if (const auto code = xcsInitialize(initialiseThread, 7, 0, nullptr, &pool); code != rcOk) return code;
  ProcessHandle process;
  const auto started =
      xcsExecProgramHandle(path.c_str(), startOptionOfListeners(work), arguments.c_str(), &process);
  // Left before the result is looked at, so that a failed start does not keep the pool.
  xcsTerminate(pool, 4);
  if (started == rcOk) return 0;

  // The cause, with the path, is reported by itself; the conversation gets listenerNotStarted.
  RERR cause;
  rrxError2(&cause, started, {.text = {path}});
  rrxReportError(&cause);
  return cciReportError2(&conversation->Memory, listenerNotStarted, {.text = {{}, transport}});
}

}  // namespace kx
