// Lets the library find its listener program in a directory of the test's. One file of a test program
// includes this.
#pragma once

#include <dlfcn.h>
#include <spawn.h>

#include <string>

inline std::string programsDirectory;

// Stands in for the C library's.
extern "C" int posix_spawn(pid_t* process, const char* path, const posix_spawn_file_actions_t* actions,
                           const posix_spawnattr_t* attributes, char* const arguments[],
                           char* const environment[]) {
  static const auto spawn = reinterpret_cast<decltype(&posix_spawn)>(dlsym(RTLD_NEXT, "posix_spawn"));
  std::string program = path;
  if (program.ends_with("/runkxlsr")) program = programsDirectory + "/runkxlsr";
  return spawn(process, program.c_str(), actions, attributes, arguments, environment);
}
