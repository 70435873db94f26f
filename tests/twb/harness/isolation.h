// Keeps a program's packets and shared memory away from the machine that it runs on.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace harness {

// The first thing that a `main` does, before any thread: the call moves only the calling thread, and a user
// namespace is refused to a process that has others. Gives the reason when the system allows no namespaces;
// the program must then send nothing. A program that was started as a `Role` does its part here and ends.
[[nodiscard]] std::optional<std::string> isolate(int argc, char** argv);

// Whether the calling thread has left the network in which the first program started.
bool isIsolated();

// Namespaces are told apart by these numbers.
ino_t outerNetwork();
ino_t networkOfThread(pid_t thread);

}  // namespace harness
