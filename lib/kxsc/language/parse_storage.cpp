/*
 * Keeps the memory of a parse as a chain, newest block first. upyAlloc marks both ends of a block;
 * upyFreeAll checks the marks before it wipes and frees.
 */
#include "lib/kxsc/language/parse_storage.h"

#include <cstring>
#include <new>
#include <utility>

namespace kx {
namespace {

constexpr char eyeCatcher[8] = "upyStor";

}  // namespace

// The data follow, and then the eye-catcher once more.
struct UpyStorage::Block {
  char EyeCatcher[sizeof eyeCatcher];
  Block* Older;
  std::size_t Size;

  char* data() { return reinterpret_cast<char*>(this + 1); }
  bool isIntact() {
    return std::memcmp(EyeCatcher, eyeCatcher, sizeof eyeCatcher) == 0 &&
           std::memcmp(data() + Size, eyeCatcher, sizeof eyeCatcher) == 0;
  }
};

std::span<char> UpyStorage::upyAlloc(std::size_t size) {
  newest_ = new (operator new(sizeof(Block) + size + sizeof eyeCatcher)) Block{{}, newest_, size};
  std::memcpy(newest_->EyeCatcher, eyeCatcher, sizeof eyeCatcher);
  std::memcpy(newest_->data() + size, eyeCatcher, sizeof eyeCatcher);
  return {newest_->data(), size};
}

bool UpyStorage::upyFreeAll() {
  while (newest_ != nullptr) {
    // Leaves the chain before the check, so a damaged block is passed over next time and the
    // destructor's loop ends.
    Block* const block = std::exchange(newest_, newest_->Older);
    if (!block->isIntact()) return false;
    block->EyeCatcher[sizeof eyeCatcher - 1] = '?';
    // A memset just before the delete could be optimised away.
    explicit_bzero(block->data(), block->Size);
    operator delete(block);
  }
  return true;
}

}  // namespace kx
