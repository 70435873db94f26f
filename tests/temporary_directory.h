// A directory for the files of one test, removed with everything in it when the test ends.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

class TemporaryDirectory {
 public:
  TemporaryDirectory() : path_((std::filesystem::temp_directory_path() / "kxtest.XXXXXX").string()) {
    if (mkdtemp(path_.data()) == nullptr) throw std::filesystem::filesystem_error("mkdtemp", {});
  }
  ~TemporaryDirectory() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

  const std::string& path() const { return path_; }
  std::string file(std::string_view name) const { return path_ + "/" + std::string(name); }

  // A new file each time: cutting a file that was just written makes the file system put it on the disk
  // first.
  std::string write(std::string_view name, std::string_view content) const {
    std::filesystem::remove(file(name));
    std::ofstream(file(name), std::ios::binary | std::ios::trunc) << content;
    return file(name);
  }

  std::string read(std::string_view name) const {
    std::ifstream stream(file(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

 private:
  std::string path_;
};

// For a process that a test starts and that ends without clearing up: its temporary files go with this.
class TemporaryFilesOfChild {
 public:
  TemporaryFilesOfChild() { setenv("TMPDIR", directory_.path().c_str(), 1); }
  ~TemporaryFilesOfChild() { setenv("TMPDIR", before_.c_str(), 1); }
  TemporaryFilesOfChild(const TemporaryFilesOfChild&) = delete;
  TemporaryFilesOfChild& operator=(const TemporaryFilesOfChild&) = delete;

 private:
  const std::string before_ = std::filesystem::temp_directory_path();
  const TemporaryDirectory directory_;
};

// Where the process keeps its records, from the first call until it ends.
inline const TemporaryDirectory& dataDirectory() {
  static const TemporaryDirectory directory;
  static const int set = setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  return set == 0 ? directory : throw std::filesystem::filesystem_error("setenv", {});
}
