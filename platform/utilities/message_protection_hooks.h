// Message protection: hooks around the verbs that may encrypt what goes out and decrypt what comes in.
//
// They run while a connection's bInterceptor is 1 and its InSplExit is 0. Every hook gets the two context
// blocks of the connection and the addresses of the verb's arguments, which it may change. Completion code 2
// from a hook before a put, get, open or subscribe ends the verb: what should be protected must not go out
// unprotected.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_exits.h>

#include <cstdint>

namespace kx {

struct LPOO;

constexpr std::int32_t protectionLostUnitOfWork =
    0x80000;  // bit of KXAXP::Flags, set by skxxGetAfter; clear the word before the call

inline constexpr auto noProtectionHook = [](auto...) {};

struct MessageProtectionHooks {
  void (*skxopInit)(KXAXP*, KXAXC*) = noProtectionHook;

  // The connect options are none for a plain connect.
  void (*skxxConnAfter)(KXAXP*, KXAXC*, const char qmName[48], KXCNO** options, KXHCONN** hconn,
                        std::int32_t partnerCcsid, std::int32_t queueManagerKind, std::int32_t* compCode,
                        std::int32_t* reason) = noProtectionHook;
  void (*skxxDiscAfter)(KXAXP*, KXAXC*) = noProtectionHook;

  void (*skxxOpenBefore)(KXAXP*, KXAXC*, KXHCONN*, KXOD**, LPOO*, KXHOBJ**, std::int32_t* compCode,
                         std::int32_t* reason) = noProtectionHook;
  // Sets the policy word of the connection to 1 to have the hooks of put, get and callbacks run.
  void (*skxxOpenAfter)(KXAXP*, KXAXC*, KXHCONN*, KXOD**, LPOO*, KXHOBJ**, std::int32_t* policy,
                        std::int32_t* compCode, std::int32_t* reason) = noProtectionHook;
  using Close = void (*)(KXAXP*, KXAXC*, KXHCONN*, KXHOBJ**, std::int32_t* options, std::int32_t* compCode,
                         std::int32_t* reason);
  Close skxxCloseBefore = noProtectionHook;
  Close skxxCloseAfter = noProtectionHook;

  using Put = void (*)(KXAXP*, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXPMO**, std::int32_t* length, void** data,
                       std::int32_t* compCode, std::int32_t* reason);
  Put skxxPutBefore = noProtectionHook;
  Put skxxPutAfter = noProtectionHook;
  using Put1 = void (*)(KXAXP*, KXAXC*, KXHCONN*, KXOD**, KXMD**, KXPMO**, std::int32_t* length, void** data,
                        std::int32_t* compCode, std::int32_t* reason);
  Put1 skxxPut1Before = noProtectionHook;
  Put1 skxxPut1After = noProtectionHook;
  using Get = void (*)(KXAXP*, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**, std::int32_t* bufferLength,
                       void** buffer, std::int32_t** dataLength, std::int32_t* compCode,
                       std::int32_t* reason);
  Get skxxGetBefore = noProtectionHook;
  Get skxxGetAfter = noProtectionHook;

  void (*skxxSubBefore)(KXAXP*, KXAXC*, KXHCONN*, KXSD**, KXHOBJ** hobj, KXHOBJ** hsub,
                        std::int32_t* compCode, std::int32_t* reason) = noProtectionHook;
  // `extra` comes with subscriptions of the service programming interface; none for the verb.
  void (*skxxSubAfter)(KXAXP*, KXAXC*, KXHCONN*, KXSD**, void* extra, KXHOBJ** hobj, KXHOBJ** hsub,
                       std::int32_t* compCode, std::int32_t* reason) = noProtectionHook;

  using Cb = void (*)(KXAXP*, KXAXC*, KXHCONN*, std::int32_t* operation, KXCBD**, KXHOBJ*, KXMD**, KXGMO**,
                      std::int32_t* compCode, std::int32_t* reason);
  Cb skxxCbBefore = noProtectionHook;
  Cb skxxCbAfter = noProtectionHook;
  // Answers through completion code, reason and call type of the callback context.
  void (*skxxCallbackBefore)(KXAXP*, KXAXC*, KXHCONN*, KXMD**, KXGMO**, void** buffer,
                             KXCBC**) = noProtectionHook;
};

// None of them does anything until a host or a test replaces them, before the first connect.
extern MessageProtectionHooks messageProtectionHooks;

}  // namespace kx
