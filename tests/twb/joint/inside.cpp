/*
 * Reaches past the public interface into the transmitter's own functions, so that tests can set a
 * first sequence number, change a topic's reliability or add an MBU destination. SegmentReaderLock
 * maps the shared locks, takes the first reader's mutex, and keeps both until its destructor
 * unlocks and then unmaps.
 */
#include "tests/twb/joint/inside.h"

#include <fcntl.h>
#include <sys/mman.h>

#include "lib/twb/src/network/shared_memory/region.h"
#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/topic_changes.h"

namespace joint {

using namespace kx::twb;

void setFirstSequence(std::int32_t instance, std::uint32_t sequence) {
  tx::findInstance(instance)->topics.firstSequence = SequenceNumber{sequence};
}

void setReliability(vyrTxTopicHandle topic, int reliability) {
  tx::request_tx_topic_reliability(*tx::holdTopic(topic).topic, reliability, nullptr);
}

int addMbuDestination(vyrTxTopicHandle topic, const vyrTxDestination& destination, int* error) {
  return tx::update_mbu_dest(*tx::holdTopic(topic).topic, destination, error, "test", tx::ChangeKind::add);
}

SegmentReaderLock::SegmentReaderLock() {
  // The mapping stays valid without the descriptor. A failed open also ends at the check below.
  const Descriptor file(open("/dev/shm/kx.locks.joint", O_RDWR));
  locks_ = mmap(nullptr, sizeof(SegmentLocks), PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
  if (locks_ == MAP_FAILED) throw std::runtime_error("the segment has no locks");
  pthread_mutex_lock(&static_cast<SegmentLocks*>(locks_)->readers[0].mutex);
}

SegmentReaderLock::~SegmentReaderLock() {
  pthread_mutex_unlock(&static_cast<SegmentLocks*>(locks_)->readers[0].mutex);
  munmap(locks_, sizeof(SegmentLocks));
}

}  // namespace joint
