// Whether a thread of the process waits for something.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <fstream>
#include <string>
#include <thread>

// True once the system has shown the thread asleep for a while: a thread that only was not scheduled counts
// as running.
inline bool sleeps(pid_t thread) {
  for (int i = 0; i < 20; ++i) {
    std::ifstream status("/proc/self/task/" + std::to_string(thread) + "/stat");
    std::string number, name, state;
    status >> number >> name >> state;
    if (state != "S") return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}
