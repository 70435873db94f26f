// An application that uses everything at once, as a process of its own and through the public header alone.
#pragma once

#include "tests/twb/harness/process.h"

namespace together {

// With the one that publishes, their connections fill a socket.
inline constexpr int Producers = 4, Movers = 5;

inline constexpr char Topic[] = "ticks";

// Producers put "PRODUCER NUMBER ..." on IN, each with a marker on MARKER.PRODUCER, and movers take it to
// OUT. It says "working", and then answers these lines:
//   "progress"  how many messages are produced, and how many publications received
//   "fork"      the exit status of a child that tries a verb and exits
//   "exit"      nothing: it exits in the middle of everything
//   "finish"    how many messages each producer has committed
// When its input ends it disconnects. Whatever is wrong, or left behind then, ends it with status 1.
// The reconnect thread stays for an idle minute, which it sits out only with an argument.
extern const harness::Role busyApplication;

}  // namespace together
