// API exits and message-protection hooks around a verb.
//
// Both get the addresses of the verb's arguments, connection handle first, as one tuple. What they leave
// there is what the verb goes on with.
#pragma once

#include <tuple>

#include "lib/client/connection/exit_context.h"
#include "lib/client/verbs/verb_frame.h"
#include "platform/utilities/api_exit_verb_calls.h"
#include "platform/utilities/message_protection_hooks.h"

namespace kx {

inline bool areHooksDue(const VerbFrame& verb) {
  const RKXC* connection = verb.connection;
  return connection != nullptr && connection->bInterceptor == 1 && connection->InSplExit == 0 &&
         (!verb.kind.byPolicy || connection->ProtectionPolicy == 1) &&
         (connection->Flags & connReconnecting) == 0;
}

// A hook may call verbs, which run without hooks.
class HookScope {
 public:
  explicit HookScope(const VerbFrame& verb) : context_(verb.work, verb.connection), hook_(verb.connection) {
    hook_->InSplExit = 1;
  }
  ~HookScope() { hook_->InSplExit = 0; }
  HookScope(const HookScope&) = delete;
  HookScope& operator=(const HookScope&) = delete;

 private:
  ExitContextScope context_;
  RKXC* hook_;
};

inline KXHCONN handleAt(const KXHCONN* hconn) {
  return *hconn;
}
inline KXHCONN handleAt(KXHCONN* const* hconn) {
  return *hconn != nullptr ? **hconn : KXHCONN_NONE;
}

template <typename Exits, typename... Addresses, typename... Suppress>
auto callExits(VerbFrame& verb, const Exits& exits, const std::tuple<Addresses...>& arguments,
               Suppress*... suppress) {
  const auto call = [&](Addresses... addresses) {
    const ExitContextScope context(verb.work, verb.connection);
    return exits(&verb.connection->ApiExits, addresses..., verb.compCode, verb.reason, suppress...);
  };
  return std::apply(call, arguments);
}

// False ends the verb: an exit refused it, or carried it out itself.
template <typename Exits, typename... Addresses>
bool exitsBefore(VerbFrame& verb, const Exits& exits, const std::tuple<Addresses...>& arguments) {
  if (!areExitsDue(*verb.connection, Exits::verbBit)) return true;
  verb.exitsRan = true;
  const KXHCONN hconn = handleAt(std::get<0>(arguments));
  std::int32_t suppress = 0;
  if (callExits(verb, exits, arguments, &suppress) != 0 || suppress != 0) return false;

  verb.succeed();
  if (handleAt(std::get<0>(arguments)) != hconn) verb.fail(KXRC_CONNECTION_HANDLE_INVALID);
  return !verb.failed();
}

template <typename Exits, typename... Addresses>
void exitsAfter(VerbFrame& verb, const Exits& exits, const std::tuple<Addresses...>& arguments) {
  if (verb.exitsRan) catchExceptions(verb, [&] { callExits(verb, exits, arguments); });
}

template <typename Hook, typename... Addresses>
void runHook(VerbFrame& verb, Hook hook, const std::tuple<Addresses...>& arguments) {
  const auto call = [&](Addresses... addresses) {
    const HookScope scope(verb);
    hook(&verb.connection->ExitParameters, &verb.connection->ExitContext, addresses..., verb.compCode,
         verb.reason);
  };
  std::apply(call, arguments);
}

// False ends the verb: what should be protected must not go out unprotected.
template <typename Hook, typename... Addresses>
bool hookBefore(VerbFrame& verb, Hook hook, const std::tuple<Addresses...>& arguments) {
  if (areHooksDue(verb)) runHook(verb, hook, arguments);
  return !verb.failed();
}

// Runs whatever became of the verb, also when no hook ran before it.
template <typename Hook, typename... Addresses>
void hookAfter(VerbFrame& verb, Hook hook, const std::tuple<Addresses...>& arguments) {
  if (areHooksDue(verb)) catchExceptions(verb, [&] { runHook(verb, hook, arguments); });
}

}  // namespace kx
