// Counts what a thread asks of its sockets and of the heap, by taking the place of the system's functions in
// the whole program. Only one file of a program can include this.
#pragma once

#include <malloc.h>
#include <poll.h>
#include <sys/socket.h>
#include <time.h>

#include <cstddef>
#include <cstdint>

namespace bench {

struct Calls {
  int sends = 0;
  int reads = 0;
  int waits = 0;
  int allocations = 0;
  std::int64_t heapBytes = 0;  // now in use

  Calls& operator+=(const Calls& more) {
    sends += more.sends;
    reads += more.reads;
    waits += more.waits;
    allocations += more.allocations;
    heapBytes += more.heapBytes;
    return *this;
  }
};
// constinit guarantees that the zeros need no code to run first, which matters because malloc is
// called before main and early in every thread.
constinit inline thread_local Calls calls;

// Counts the usable size, which can exceed the size asked for; released() subtracts the same
// measure, so the two balance. A block freed by another thread lowers that thread's heapBytes,
// which can thus become negative.
inline void* allocated(void* block) {
  ++calls.allocations;
  calls.heapBytes += static_cast<std::int64_t>(malloc_usable_size(block));
  return block;
}
inline void released(void* block) {
  calls.heapBytes -= static_cast<std::int64_t>(malloc_usable_size(block));
}

}  // namespace bench

extern "C" {

// The C library's own entry points. Calling malloc from the replacement below would only lead back
// into it.
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);
void __libc_free(void* block);

void* malloc(std::size_t size) noexcept {
  return bench::allocated(__libc_malloc(size));
}
void* calloc(std::size_t count, std::size_t size) noexcept {
  return bench::allocated(__libc_calloc(count, size));
}
void* realloc(void* block, std::size_t size) noexcept {
  // The old size has to be read before the call, since the block may be gone afterwards.
  bench::released(block);
  return bench::allocated(__libc_realloc(block, size));
}
void free(void* block) noexcept {
  bench::released(block);
  __libc_free(block);
}

ssize_t send(int socket, const void* data, std::size_t length, int flags) {
  ++bench::calls.sends;
  // Without an address sendto does what send does, and it is not replaced here, so the call cannot
  // return to this function. recv and poll use the same way out.
  return sendto(socket, data, length, flags, nullptr, 0);
}
ssize_t recv(int socket, void* buffer, std::size_t length, int flags) {
  ++bench::calls.reads;
  return recvfrom(socket, buffer, length, flags, nullptr, nullptr);
}
int poll(pollfd* sockets, nfds_t count, int milliseconds) {
  ++bench::calls.waits;
  // 1500 ms become 1 s and 500,000,000 ns. A negative time means no limit, which ppoll expects as
  // a null pointer.
  const timespec limit{milliseconds / 1000, milliseconds % 1000 * 1000000L};
  return ppoll(sockets, count, milliseconds < 0 ? nullptr : &limit, nullptr);
}
}
