// The calls of API exits around a verb, one pair of functions a verb.
//
// A verb makes them while exits are loaded, the gate is down, its bit is set in the block and the connection
// is not reconnecting. Each gets the exit block, then the arguments of the exits' function type in
// kxi_exits.h.
//
// Before: the exits may change all that the arguments lead to. The caller passes a suppress word of 0 as the
// last argument; when that or the result is not 0 afterwards, the verb ends with the completion code and
// reason that the exits left. After: the exits may change the outcome.
#pragma once

#include <kxclient/kxi_exits.h>

#include <cstdint>
#include <functional>
#include <tuple>

#include "platform/utilities/api_exit_block.h"

namespace kx {

using CallVerbFunction = std::function<void(KXEntryPoint function, KXAXP* parameters, KXAXC* context)>;

// Runs the functions that the exits registered for the phase of the verb. `suppress` is null after a verb.
std::int32_t runApiExits(ApiExitBlock* exits, std::int32_t phase, std::int32_t verb,
                         const CallVerbFunction& call, std::int32_t* compCode, std::int32_t* reason,
                         std::int32_t* suppress);

template <typename Function, std::int32_t verb>
struct ApiExitCalls;

template <typename... Arguments, std::int32_t verb>
struct ApiExitCalls<void (*)(KXAXP*, KXAXC*, Arguments...), verb> {
  static std::int32_t run(ApiExitBlock* exits, std::int32_t phase, Arguments... arguments,
                          std::int32_t* suppress) {
    const auto call = [&](KXEntryPoint function, KXAXP* parameters, KXAXC* context) {
      reinterpret_cast<void (*)(KXAXP*, KXAXC*, Arguments...)>(function)(parameters, context, arguments...);
    };
    const auto all = std::tie(arguments...);
    return runApiExits(exits, phase, verb, std::ref(call), std::get<sizeof...(Arguments) - 2>(all),
                       std::get<sizeof...(Arguments) - 1>(all), suppress);
  }

  struct Before {
    static constexpr std::int32_t verbBit = verb;
    std::int32_t operator()(ApiExitBlock* exits, Arguments... arguments, std::int32_t* suppress) const {
      return run(exits, KXAXPH_BEFORE, arguments..., suppress);
    }
  };
  struct After {
    void operator()(ApiExitBlock* exits, Arguments... arguments) const {
      run(exits, KXAXPH_AFTER, arguments..., nullptr);
    }
  };
};

template <typename Function, std::int32_t verb>
using BeforeVerb = typename ApiExitCalls<Function, verb>::Before;
template <typename Function, std::int32_t verb>
using AfterVerb = typename ApiExitCalls<Function, verb>::After;

// Both connect verbs; the options of the plain one are none.
inline constexpr BeforeVerb<KXConnExit, KXAXV_CONN> zutCallApiExitsBeforeConn;
inline constexpr AfterVerb<KXConnExit, KXAXV_CONN> zutCallApiExitsAfterConn;
inline constexpr BeforeVerb<KXDiscExit, KXAXV_DISC> zutCallApiExitsBeforeDisc;
inline constexpr AfterVerb<KXDiscExit, KXAXV_DISC> zutCallApiExitsAfterDisc;
inline constexpr BeforeVerb<KXOpenExit, KXAXV_OPEN> zutCallApiExitsBeforeOpen;
inline constexpr AfterVerb<KXOpenExit, KXAXV_OPEN> zutCallApiExitsAfterOpen;
inline constexpr BeforeVerb<KXCloseExit, KXAXV_CLOSE> zutCallApiExitsBeforeClose;
inline constexpr AfterVerb<KXCloseExit, KXAXV_CLOSE> zutCallApiExitsAfterClose;
inline constexpr BeforeVerb<KXPutExit, KXAXV_PUT> zutCallApiExitsBeforePut;
inline constexpr AfterVerb<KXPutExit, KXAXV_PUT> zutCallApiExitsAfterPut;
inline constexpr BeforeVerb<KXPut1Exit, KXAXV_PUT1> zutCallApiExitsBeforePut1;
inline constexpr AfterVerb<KXPut1Exit, KXAXV_PUT1> zutCallApiExitsAfterPut1;
inline constexpr BeforeVerb<KXGetExit, KXAXV_GET> zutCallApiExitsBeforeGet;
inline constexpr AfterVerb<KXGetExit, KXAXV_GET> zutCallApiExitsAfterGet;
// A set suppress word tells that an exit converted the data.
inline constexpr BeforeVerb<KXGetExit, KXAXV_GET_DATA_CONVERSION> zutCallApiExitsDataConvGet;
inline constexpr BeforeVerb<KXInqExit, KXAXV_INQ> zutCallApiExitsBeforeInq;
inline constexpr AfterVerb<KXInqExit, KXAXV_INQ> zutCallApiExitsAfterInq;
inline constexpr BeforeVerb<KXInqExit, KXAXV_SET> zutCallApiExitsBeforeSet;
inline constexpr AfterVerb<KXInqExit, KXAXV_SET> zutCallApiExitsAfterSet;
inline constexpr BeforeVerb<KXBeginExit, KXAXV_BEGIN> zutCallApiExitsBeforeBegin;
inline constexpr AfterVerb<KXBeginExit, KXAXV_BEGIN> zutCallApiExitsAfterBegin;
inline constexpr BeforeVerb<KXCmitExit, KXAXV_CMIT> zutCallApiExitsBeforeCmit;
inline constexpr AfterVerb<KXCmitExit, KXAXV_CMIT> zutCallApiExitsAfterCmit;
inline constexpr BeforeVerb<KXCmitExit, KXAXV_BACK> zutCallApiExitsBeforeBack;
inline constexpr AfterVerb<KXCmitExit, KXAXV_BACK> zutCallApiExitsAfterBack;
inline constexpr BeforeVerb<KXStatExit, KXAXV_STAT> zutCallApiExitsBeforeStat;
inline constexpr AfterVerb<KXStatExit, KXAXV_STAT> zutCallApiExitsAfterStat;
inline constexpr BeforeVerb<KXCbExit, KXAXV_CB> zutCallApiExitsBeforeCb;
inline constexpr AfterVerb<KXCbExit, KXAXV_CB> zutCallApiExitsAfterCb;
inline constexpr BeforeVerb<KXCtlExit, KXAXV_CTL> zutCallApiExitsBeforeCtl;
inline constexpr AfterVerb<KXCtlExit, KXAXV_CTL> zutCallApiExitsAfterCtl;
inline constexpr BeforeVerb<KXSubExit, KXAXV_SUB> zutCallApiExitsBeforeSub;
inline constexpr AfterVerb<KXSubExit, KXAXV_SUB> zutCallApiExitsAfterSub;
inline constexpr BeforeVerb<KXSubrqExit, KXAXV_SUBRQ> zutCallApiExitsBeforeSubrq;
inline constexpr AfterVerb<KXSubrqExit, KXAXV_SUBRQ> zutCallApiExitsAfterSubrq;
// The delivery of a message or an event to a function of the application; a set suppress word spares it. The
// exits after it run all the same.
inline constexpr BeforeVerb<KXCallbackExit, KXAXV_CALLBACK> zutCallApiExitsBeforeCallback;
inline constexpr AfterVerb<KXCallbackExit, KXAXV_CALLBACK> zutCallApiExitsAfterCallback;

}  // namespace kx
