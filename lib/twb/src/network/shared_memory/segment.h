// Packets between processes of one machine, through a ring in shared memory. The writer never waits for a
// reader: one that falls behind loses the oldest packets. Nor does anybody wait for long for a participant
// that is frozen with a lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "lib/twb/src/foundation/log.h"
#include "lib/twb/src/foundation/poll_wait.h"
#include "lib/twb/src/foundation/threads.h"

namespace kx::twb {

// One participant's attachment. The last participant to let go removes the segment.
struct VyrShmRegion;

// What follows when a participant dies while it holds a lock.
enum class FaultPolicy {
  ignore = 0,
  makeUnusable = 1,  // every later write and read of every participant fails
  recover = 2,       // so does 3
};

// All participants must agree on size, mode and policy.
struct SegmentSettings {
  const char* name = nullptr;
  std::int32_t ringSize = 0;  // 0 or less: 4 MB; else at least 64 KB
  bool unicast = false;       // one reader only
  FaultPolicy faultPolicy = FaultPolicy::ignore;
  bool reader = false;  // sees what is written after it has attached
};

// Creates the segment or attaches to it, within a second or, beside a busy writer, ten. Null, with the reason
// logged and a VYR_ERR_ code; the code stays as it is when another reader has a unicast segment.
std::shared_ptr<VyrShmRegion> SHM_alloc(const SegmentSettings& settings, Logger logger, int* error);

// Gives the length, or -1 when the segment is unusable or the packet larger than the ring. Also -1 when
// another writer is frozen with its lock, or the one reader of a full ring is.
int SHM_write(VyrShmRegion& region, const void* packet, std::size_t length, const StopCheck& stop = {});

// How a reader waits for a packet.
struct SegmentWait {
  const VyrPollTimer& poll;
  const StopCheck& stop;
};

// Gives the whole length of the packet, of which as much as fits is copied. 0 when there is none and the
// caller does not wait, is stopped or the region is closed. -1 when the segment is unusable.
int SHM_read(VyrShmRegion& region, void* buffer, std::size_t size, const SegmentWait* wait = nullptr);

// Ends this participant's waits, for good.
void SHM_close(VyrShmRegion& region);

bool SHM_is_unusable(const VyrShmRegion& region);
bool SHM_fits(const VyrShmRegion& region, std::size_t length);
const std::string& SHM_name(const VyrShmRegion& region);
std::uint32_t SHM_size(const VyrShmRegion& region);
std::uint32_t SHM_waits(const VyrShmRegion& region);
// Stands for the port in texts.
int SHM_descriptor(const VyrShmRegion& region);

}  // namespace kx::twb
