// A channel table file of the test's own.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <memory>
#include <stdexcept>
#include <string>

#include "lib/client/channels/table_file.h"
#include "tests/temporary_directory.h"

// Every change waits for the disk, so the tables of these tests lie in memory where that is possible.
struct TemporaryFilesInMemory {
  TemporaryFilesInMemory() {
    if (access("/dev/shm", W_OK) == 0) setenv("TMPDIR", "/dev/shm", 1);
  }
};

class TableFixture : public testing::Test, TemporaryFilesInMemory {
 protected:
  std::unique_ptr<kx::rfiFILE> open(kx::TableUse use) {
    std::unique_ptr<kx::rfiFILE> file;
    const auto code = kx::rfiOpenFile(path_, use, 0, &file);
    if (code != 0) throw std::runtime_error("the open gave " + std::to_string(code));
    return file;
  }

  // Every connect reads a table that has just changed. With a time ahead of the clock it stays new.
  void setAge(std::int64_t seconds) const {
    const timespec changed = {std::time(nullptr) - seconds, 0};
    const timespec times[] = {changed, changed};
    if (utimensat(AT_FDCWD, path_.c_str(), times, 0) != 0) throw std::runtime_error("it keeps its time");
  }

  TemporaryDirectory directory_;
  std::string path_ = directory_.file("table");
};
