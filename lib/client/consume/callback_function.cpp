/*
 * Finds the function behind a callback descriptor, either given directly as a pointer or loaded by
 * library and entry name. The caller's function and library are replaced only on success.
 */
#include "lib/client/consume/callback_function.h"

#include <string>

#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// The name is "library(entry)".
std::int32_t load(const Work* work, std::string_view name, KXCallback* function, CallbackLibrary* library) {
  // "orders(onMessage)" gives the file "orders" and the entry "onMessage". Without a parenthesis
  // the whole name is the file and the entry is empty.
  const std::size_t opening = name.find('(');
  const std::string file(name.substr(0, opening));
  const std::string_view rest =
      opening == std::string_view::npos ? std::string_view() : name.substr(opening + 1);
  const std::string entry(rest.substr(0, rest.find(')')));

  constexpr std::uint32_t loadOptions = 0x90;
  LibraryHandle handle;
  if (const auto code = xcsLoadFunction(file.c_str(), work->Pool, nullptr, &handle, loadOptions);
      code != rcOk)
    return code == rcLibraryNotFound ? KXRC_CALLBACK_LIBRARY_NOT_FOUND : KXRC_CALLBACK_LIBRARY_NOT_LOADED;
  // Owns the library from here on: when the entry is not found, the return unloads it again.
  CallbackLibrary loaded(handle.library, [](void* opened) { xcsUnloadFunction({opened}); });

  void* address = nullptr;
  if (xcsQueryProcAddr(handle, entry.c_str(), &address) != rcOk) return KXRC_CALLBACK_ENTRY_NOT_FOUND;
  *function = reinterpret_cast<KXCallback>(address);
  *library = std::move(loaded);
  return KXRC_NONE;
}

}  // namespace

std::int32_t resolveCallback(const Work* work, const KXCBD& cbd, KXCallback* function,
                             CallbackLibrary* library) {
  const bool hasName = cbd.CallbackName[0] != '\0' && cbd.CallbackName[0] != ' ';
  if (cbd.CallbackFunction == nullptr && hasName)
    return load(work, fieldText(cbd.CallbackName), function, library);
  // A name and a pointer together are refused, as they could disagree.
  if (hasName) return KXRC_CALLBACK_LIBRARY_NOT_FOUND;
  if (cbd.CallbackFunction != nullptr) *function = cbd.CallbackFunction;
  // When the descriptor has neither, the present function stays; only if that is null too is there
  // nothing to call.
  return *function != nullptr ? KXRC_NONE : KXRC_CALLBACK_FUNCTION_MISSING;
}

}  // namespace kx
