// The memory of one parse: a chain of blocks, each between two eye-catchers.
#pragma once

#include <cstddef>
#include <span>

namespace kx {

class UpyStorage {
 public:
  UpyStorage() = default;
  ~UpyStorage() {
    while (newest_ != nullptr) upyFreeAll();
  }
  UpyStorage(const UpyStorage&) = delete;
  UpyStorage& operator=(const UpyStorage&) = delete;

  // Not cleared. Throws std::bad_alloc.
  std::span<char> upyAlloc(std::size_t size);

  // Wipes and frees the blocks. False at a damaged one, which is not freed; those behind it wait for the next
  // call.
  bool upyFreeAll();

 private:
  struct Block;
  Block* newest_ = nullptr;
};

}  // namespace kx
