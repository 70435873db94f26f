// Ends a process in the middle of its writes to files.
#pragma once

#include <functional>

// Runs the action in a child process that is killed at its n-th write or truncation (from 0): before it, or,
// for a write, when half of it is done. False when the action ended before.
bool runInterrupted(int n, bool halfDone, const std::function<void()>& action);
