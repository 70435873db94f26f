// Bytes that may hold a password, and leave nothing behind in memory that others get.
#pragma once

#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

namespace kx {

template <typename T>
struct WipingAllocator {
  using value_type = T;

  WipingAllocator() = default;
  template <typename Other>
  WipingAllocator(const WipingAllocator<Other>&) {}

  T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
  void deallocate(T* block, std::size_t count) {
    // Unlike memset on a block about to be freed, this clear may not be optimised away. It covers
    // the whole capacity, and a vector that grows gives its old block back through here, too.
    explicit_bzero(block, count * sizeof(T));
    std::allocator<T>().deallocate(block, count);
  }
  // No state, so one allocator may free what another has allocated.
  bool operator==(const WipingAllocator&) const = default;
};

using WipedBytes = std::vector<char, WipingAllocator<char>>;

inline std::string_view viewOf(const WipedBytes& bytes) {
  // Valid until the vector is next changed or destroyed.
  return {bytes.data(), bytes.size()};
}

inline void append(WipedBytes* bytes, std::string_view more) {
  // The new text must not be a view into the same vector.
  bytes->insert(bytes->end(), more.begin(), more.end());
}

}  // namespace kx
