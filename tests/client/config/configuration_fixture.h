// A client whose configuration file is the test's own.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <vector>

#include "lib/client/config/configuration.h"
#include "platform/common/trace.h"
#include "tests/temporary_directory.h"

class ConfigurationFixture : public testing::Test {
 protected:
  // No file of the machine that runs the test may count.
  void SetUp() override {
    // The directories are made before anything points at them: chdir into a missing "work" would
    // fail the assertion below and end SetUp before the variables are set.
    for (const char* place : {"work", "data", "home"}) mkdir(directory_.file(place).c_str(), 0700);
    ASSERT_EQ(0, chdir(directory_.file("work").c_str()));
    setenv("ZVT_DATA_DIRECTORY", directory_.file("data").c_str(), 1);
    setenv("HOME", directory_.file("home").c_str(), 1);
    setenv("KXCLNTCF", directory_.file("client.ini").c_str(), 1);
    work_.Flags = kx::workClientThread;
  }

  void writeFile(std::string_view content) { directory_.write("client.ini", content); }

  std::int32_t readClient() {
    return kx::cprReadClientConfig(&work_, "*", &work_.Configuration, &work_.Error);
  }

  // Returns what the action traced, one line of text for each call of the sink.
  std::string traceOf(auto action) {
    std::string lines;
    kx::setTraceSink([&](std::string_view line) { lines.append(line).append("\n"); });
    action();
    // The sink refers to the local string by reference, so it is taken out before the function
    // returns; a later trace call would write to a string that is gone.
    kx::setTraceSink({});
    return lines;
  }

  TemporaryDirectory directory_;
  kx::Work work_;
};
