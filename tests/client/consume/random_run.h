// What long runs with random choices have in common: KX_TEST_SECONDS makes one longer, and KX_TEST_SEED
// repeats its choices.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <random>

inline int setting(const char* name, int otherwise) {
  const char* text = getenv(name);
  return text != nullptr ? atoi(text) : otherwise;
}

// For all threads of a run.
class Chance {
 public:
  Chance() { std::printf("seed %u\n", seed_); }
  int below(int limit) {
    const std::lock_guard hold(mutex_);
    return static_cast<int>(random_() % static_cast<unsigned>(limit));
  }

 private:
  const unsigned seed_ =
      static_cast<unsigned>(setting("KX_TEST_SEED", static_cast<int>(std::random_device()() >> 1)));
  std::mutex mutex_;
  std::mt19937 random_{seed_};
};
