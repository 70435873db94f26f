// Creating a segment, attaching to it and leaving it.
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <thread>
#include <utility>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/shared_memory/messages.h"
#include "lib/twb/src/network/shared_memory/region.h"

namespace kx::twb {
namespace {

namespace messages = segment_messages;

// ---- Locks on bytes of the lock object: they belong to no thread, and end with their process ----

enum class Byte {
  gate = 0,  // held while a participant comes or goes
  // Held exclusively by the reader of a unicast segment for as long as it is attached.
  unicastReader = 1,
  presence = 2,  // shared by all participants
};

// The range is passed by reference because F_OFD_GETLK writes its answer into it. A call
// interrupted by a signal is repeated.
bool lockByte(const SharedObject& object, int command, struct flock& range) {
  int result;
  while ((result = fcntl(object.descriptor.get(), command, &range)) != 0 && errno == EINTR) {
  }
  return result == 0;
}

// The enumerator is the byte's offset. The byte need not exist, so a lock object that is still
// empty can be locked. l_pid must be 0 for locks of this sort.
struct flock rangeOf(Byte byte, short type) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = static_cast<off_t>(byte), .l_len = 1, .l_pid = 0};
}

// Does not wait: when another participant holds the byte, it fails with EAGAIN or EACCES in errno.
bool setByteLock(const SharedObject& object, Byte byte, short type) {
  auto range = rangeOf(byte, type);
  return lockByte(object, F_OFD_SETLK, range);
}

// A participant that is frozen at the gate must not keep the others out for ever.
constexpr std::int64_t longestWaitAtGateMilli = 1000;

// Polls every millisecond, since the waiting form of the lock call takes no time limit. The lock
// is tried before the clock is read, so a deadline that has already passed still allows one
// attempt. On failure errno tells the reason, and callers report it.
bool passGateBefore(const SharedObject& object, Deadline deadline) {
  while (!setByteLock(object, Byte::gate, F_WRLCK)) {
    if (errno != EAGAIN && errno != EACCES) return false;
    if (std::chrono::steady_clock::now() >= deadline) {
      errno = ETIMEDOUT;
      return false;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

// Asks whether an exclusive lock on the presence byte could be had, which the shared lock of any
// other participant prevents. One's own lock does not count, so this also works while leaving. A
// failed query reads as not alone, which keeps a segment from being wiped. The answer holds only
// while the caller has the gate.
bool isAlone(const SharedObject& object) {
  auto range = rangeOf(Byte::presence, F_WRLCK);
  return lockByte(object, F_OFD_GETLK, range) && range.l_type == F_UNLCK;
}

// The last participant may have removed the object while we waited at the gate.
bool isLinked(const SharedObject& object) {
  struct stat status;
  // A removed object still works through its descriptor, but newcomers would open another one
  // under the same path and never meet us.
  return fstat(object.descriptor.get(), &status) == 0 && status.st_nlink > 0;
}

// ---- The configuration word ----

constexpr std::uint32_t unicastBit = 0x01;
// configurationOf does not set this bit or infiniBandBit, so a segment that carries either one is
// refused as different.
constexpr std::uint32_t reliabilityBit = 0x02;
constexpr std::uint32_t infiniBandBit = 0x10;
constexpr std::uint32_t bitModeBit = 0x20;
constexpr int policyShift = 6;
constexpr std::uint32_t policyBits = 3 << policyShift;
constexpr std::uint32_t versionBits = 0xFE000000;
constexpr std::uint32_t ourVersion = 0x04000000;

// With unicast and a policy whose value is 1 the word is 0x04000000 | 0x20 | 0x40 | 0x01 =
// 0x04000061. Participants must agree on the whole word, as joinOthers compares it for equality.
std::uint32_t configurationOf(const VyrShmRegion& region) {
  const auto policy = static_cast<std::uint32_t>(region.faultPolicy) << policyShift & policyBits;
  return ourVersion | bitModeBit | policy | (region.unicast ? unicastBit : 0);
}

// Works on the bits that differ. Wanted 0x04000061 against found 0x04000060 leaves 0x01 and gives
// "IS_UNICAST(1) ", where the number is the wanted bit. The version is printed unshifted, so ours
// appears as 67108864.
std::string describeConflict(std::uint32_t wanted, std::uint32_t found) {
  const std::uint32_t differing = wanted ^ found;
  std::string text;
  if (differing & versionBits)
    text += formatted("Version(%d!=%d) ", static_cast<int>(wanted & versionBits),
                      static_cast<int>(found & versionBits));
  for (const auto& [bit, name] : {std::pair{bitModeBit, "Bitmode"},
                                  {unicastBit, "IS_UNICAST"},
                                  {reliabilityBit, "Reliability"},
                                  {infiniBandBit, "USEIB"}})
    if (differing & bit) text += formatted("%s(%u) ", name, wanted & bit);
  if (differing & policyBits)
    text += formatted("fault_detection(%u!=%u) ", (wanted & policyBits) >> policyShift,
                      (found & policyBits) >> policyShift);
  // Reached when just bits without a name differ, such as 0x100.
  return text.empty() ? formatted("Bit diff is 0x%x", differing) : text;
}

// ---- Names and sizes ----

std::string pathOf(const char* prefix, std::string_view name) {
  std::string path = prefix;
  // A shared-memory name may have no slash after the first. The percent sign is escaped too, so
  // that different names keep different paths: "a/b" becomes "a%2Fb", while "a%2Fb" becomes
  // "a%252Fb".
  for (const char character : name)
    path += character == '/' ? "%2F" : character == '%' ? "%25" : std::string(1, character);
  return path;
}

// The whole buffer is hashed, padding included, so it must be zeroed first and its length is part
// of the result.
std::uint32_t hashOf(const std::string& name) {
  char padded[260]{};
  copyText(padded, "g" + name);
  return fnv1a_hash(padded, sizeof padded);
}

// Adds the header and rounds up to whole pages. With pages of 4096 bytes, a wish of 0 gives 408 +
// 4194304 bytes, which is 1025 pages or 4198400. Participants must arrive at the same size,
// because joinOthers compares it with the header's.
std::size_t segmentSizeFor(std::int32_t wanted) {
  constexpr std::int32_t usualRing = 4 << 20, smallestRing = 64 << 10;
  // sysconf gives -1 on failure, and the lower limit keeps the divisor below positive.
  const auto page = static_cast<std::size_t>(std::max(sysconf(_SC_PAGESIZE), 1024L));
  const auto ring = static_cast<std::size_t>(wanted <= 0 ? usualRing : std::max(wanted, smallestRing));
  return (ringStart + ring + page - 1) / page * page;
}

// ---- One attachment under way. Each step logs its failure and sets the error ----

struct Attachment {
  VyrShmRegion& region;
  std::size_t size;
  Logger logger;
  int* error;

  template <typename... Arguments>
  bool refuse(int code, const LogMessage& message, const Arguments&... arguments) const {
    vyr_log(logger, message, arguments...);
    setError(error, code);
    return false;
  }
  // The code is a parameter because not every failure leaves it in errno: posix_fallocate returns
  // it, and some callers supply their own.
  bool callFailed(const char* call, int code, const std::string& subject) const {
    return refuse(VYR_ERR_SHARED_MEMORY, messages::callFailed, call, subject, code, strerrordesc_np(code));
  }
  bool callFailed(const char* call, int code) const { return callFailed(call, code, region.name); }
};

// Another user could read and forge the packets in an object of his.
bool openOwn(const Attachment& attachment, SharedObject& object, int flags) {
  Descriptor opened(shm_open(object.path.c_str(), O_RDWR | O_CLOEXEC | flags, S_IRUSR | S_IWUSR));
  struct stat status;
  if (!opened || fstat(opened.get(), &status) != 0) return attachment.callFailed("shm_open", errno);
  // No call has failed here, so the code is supplied. The descriptor is handed to the object only
  // after this test.
  if (status.st_uid != geteuid()) return attachment.callFailed("shm_open", EACCES);
  object.descriptor = std::move(opened);
  return true;
}

bool map(const Attachment& attachment, SharedObject& object, std::size_t size) {
  void* base = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, object.descriptor.get(), 0);
  if (base == MAP_FAILED) {
    // Saved first, as building the text below may change errno.
    const int code = errno;
    return attachment.callFailed("mmap", code, formatted("%s , %zu", attachment.region.name.c_str(), size));
  }
  // Set only after success, because the destructor unmaps whatever base points to.
  object.base = base;
  object.size = size;
  return true;
}

// The pages are reserved now: a full file system would else kill the process at a later write.
bool mapAfresh(const Attachment& attachment, SharedObject& object, std::size_t size) {
  // Cutting the object to nothing discards what earlier users left. The pages reserved next read
  // as zero, and startAfresh relies on that for the header fields it does not set.
  if (ftruncate(object.descriptor.get(), 0) != 0) return attachment.callFailed("ftruncate", errno);
  int code;
  while ((code = posix_fallocate(object.descriptor.get(), 0, static_cast<off_t>(size))) == EINTR) {
  }
  return code == 0 ? map(attachment, object, size) : attachment.callFailed("posix_fallocate", code);
}

// The least size ensures that the header or the locks can be read at all, since touching a mapping
// beyond the object's end kills the process. joinOthers checks the ring's exact size later.
bool mapAsItIs(const Attachment& attachment, SharedObject& object, std::size_t leastSize) {
  struct stat status;
  if (fstat(object.descriptor.get(), &status) != 0) return attachment.callFailed("fstat", errno);
  const auto size = static_cast<std::size_t>(status.st_size);
  return size >= leastSize ? map(attachment, object, size)
                           : attachment.refuse(VYR_ERR_INTERNAL, messages::unusable);
}

bool passGate(const Attachment& attachment) {
  SharedObject& object = attachment.region.lockObject;
  // One deadline covers all rounds, so objects that keep being removed cannot prolong the wait.
  const Deadline deadline = deadlineIn(longestWaitAtGateMilli);
  do {
    if (!openOwn(attachment, object, O_CREAT)) return false;
    if (!passGateBefore(object, deadline)) return attachment.callFailed("fcntl", errno);
  } while (!isLinked(object));
  return true;
}

// Robust means that when a holder dies, the next to lock is told so instead of waiting for ever.
bool initialise(SharedLock& lock) {
  pthread_mutexattr_t attributes;
  if (pthread_mutexattr_init(&attributes) != 0) return false;
  const bool done = pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED) == 0 &&
                    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST) == 0 &&
                    pthread_mutex_init(&lock.mutex, &attributes) == 0;
  pthread_mutexattr_destroy(&attributes);
  return done;
}

// Objects outlive their users, so whatever they hold is left over.
bool startAfresh(const Attachment& attachment) {
  VyrShmRegion& region = attachment.region;
  // Runs under the gate and with no one else present, so truncating is harmless to others. The
  // byte locks survive it, as they belong to the open descriptor and not to the contents.
  if (!openOwn(attachment, region.ringObject, O_CREAT) ||
      !mapAfresh(attachment, region.ringObject, attachment.size) ||
      !mapAfresh(attachment, region.lockObject, sizeof(SegmentLocks)))
    return false;
  if (!initialise(region.locks().writer) || !std::ranges::all_of(region.locks().readers, initialise))
    return attachment.refuse(VYR_ERR_SHARED_MEMORY, messages::locksNotInitialised, region.name);

  SegmentHeader& header = region.header();
  header.configuration = configurationOf(region);
  header.size = static_cast<std::uint32_t>(attachment.size);
  header.nameHash = hashOf(region.name);
  // Equal offsets and a full count of free bytes make an empty ring. For 4198400 bytes, ringBytes
  // is 4198400 - 4 - 408 = 4197988, and a slot is a quarter of that, 1049497.
  header.oldestOffset = header.writeOffset = ringStart;
  header.freeBytes = region.ringBytes();
  header.slotSize = region.ringBytes() / ringSlots;
  header.faultPolicy = static_cast<std::uint32_t>(region.faultPolicy);
  return true;
}

bool joinOthers(const Attachment& attachment) {
  VyrShmRegion& region = attachment.region;
  // Opened without O_CREAT: someone is present, so a missing ring is an error and not a reason to
  // make one.
  if (!openOwn(attachment, region.ringObject, 0) ||
      !mapAsItIs(attachment, region.ringObject, sizeof(SegmentHeader)) ||
      !mapAsItIs(attachment, region.lockObject, sizeof(SegmentLocks)))
    return false;

  const std::uint32_t wanted = configurationOf(region), found = region.header().configuration;
  // A difference in the unicast or InfiniBand bit counts as the caller's mistake, even beside
  // others: 0x41 gives VYR_ERR_BAD_PARAMETER, 0x40 alone VYR_ERR_INTERNAL.
  if (found != wanted)
    return attachment.refuse(
        ((wanted ^ found) & (unicastBit | infiniBandBit)) != 0 ? VYR_ERR_BAD_PARAMETER : VYR_ERR_INTERNAL,
        messages::configurationDiffers, region.name, describeConflict(wanted, found));
  if (const std::uint32_t size = region.header().size; size != attachment.size)
    return attachment.refuse(VYR_ERR_BAD_PARAMETER, messages::sizeDiffers, region.name, attachment.size,
                             size);
  // The header's word is not enough, because offsets are bounded by the size that was really
  // mapped.
  if (region.ringObject.size != attachment.size || SHM_is_unusable(region))
    return attachment.refuse(VYR_ERR_INTERNAL, messages::unusable);
  return true;
}

bool becomeTheOnlyReader(const Attachment& attachment) {
  const auto tryToLock = [&] {
    return setByteLock(attachment.region.lockObject, Byte::unicastReader, F_WRLCK);
  };
  if (tryToLock()) return true;
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  if (tryToLock()) return true;
  // Saved before logging, which may change errno.
  const int code = errno;
  vyr_log(attachment.logger, messages::unicastTaken, attachment.region.name, code, strerrordesc_np(code));
  return false;
}

// After a failure the region's destructor undoes what was done.
bool attach(const Attachment& attachment, bool reader) {
  // Presence is locked before the gate opens. In the other order a newcomer could pass the gate,
  // find itself alone and truncate a segment in use.
  VyrShmRegion& region = attachment.region;
  if (!passGate(attachment)) return false;
  if (!(isAlone(region.lockObject) ? startAfresh(attachment) : joinOthers(attachment))) return false;
  if (reader && region.unicast && !becomeTheOnlyReader(attachment)) return false;
  // The gate is free before the wait for the writer's lock, so those who come together wait side by side.
  region.attached = setByteLock(region.lockObject, Byte::presence, F_RDLCK) &&
                    setByteLock(region.lockObject, Byte::gate, F_UNLCK);
  if (!region.attached) return attachment.callFailed("fcntl", errno);
  if (enterRing(region, reader)) return true;
  // enterRing fails for two reasons, and the unusable mark tells them apart. What remains is a
  // wait that ran out, hence the supplied ETIMEDOUT.
  return SHM_is_unusable(region) ? attachment.refuse(VYR_ERR_INTERNAL, messages::unusable)
                                 : attachment.callFailed("pthread_mutex_lock", ETIMEDOUT);
}

}  // namespace

SharedObject::~SharedObject() {
  if (base != nullptr) munmap(base, size);
}

VyrShmRegion::~VyrShmRegion() {
  // A forked child shares the open descriptor with its parent, so unlocking here would release the
  // parent's locks.
  if (!lockObject.descriptor || inForkedProcess()) return;
  // Objects that are left behind serve the next participant, who starts them afresh.
  if (passGateBefore(lockObject, deadlineIn(attached ? longestWaitAtGateMilli : 0)) && isLinked(lockObject) &&
      isAlone(lockObject)) {
    // The lock object goes last. Once its path is free, a newcomer can make another with an open
    // gate and create a ring, which a later unlink would then remove.
    if (ringObject.descriptor) shm_unlink(ringObject.path.c_str());
    shm_unlink(lockObject.path.c_str());
  }
  // Not left to the close: a program that is just being started may still share the descriptor.
  for (const Byte byte : {Byte::presence, Byte::unicastReader, Byte::gate})
    setByteLock(lockObject, byte, F_UNLCK);
}

std::shared_ptr<VyrShmRegion> SHM_alloc(const SegmentSettings& settings, Logger logger, int* error) {
  if (settings.name == nullptr) {
    vyr_log(logger, messages::nameMissing);
    setError(error, VYR_ERR_BAD_PARAMETER);
    return nullptr;
  }
  auto region = std::make_shared<VyrShmRegion>();
  region->name = settings.name;
  region->unicast = settings.unicast;
  region->faultPolicy = settings.faultPolicy;
  region->lockObject.path = pathOf("/kx.locks.", region->name);
  region->ringObject.path = pathOf("/kx.ring.", region->name);
  // On failure the region's last owner ends here, and its destructor removes or releases what was
  // set up.
  return attach({*region, segmentSizeFor(settings.ringSize), logger, error}, settings.reader) ? region
                                                                                              : nullptr;
}

const std::string& SHM_name(const VyrShmRegion& region) {
  return region.name;
}

// Counts the header and the rounding to pages, so it exceeds the ring size asked for.
std::uint32_t SHM_size(const VyrShmRegion& region) {
  return static_cast<std::uint32_t>(region.ringObject.size);
}

// The region keeps ownership: the descriptor must not be closed by the caller and is valid while
// the region lives.
int SHM_descriptor(const VyrShmRegion& region) {
  return region.ringObject.descriptor.get();
}

}  // namespace kx::twb
