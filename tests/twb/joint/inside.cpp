#include "tests/twb/joint/inside.h"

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

}  // namespace joint
