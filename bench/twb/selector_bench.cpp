// A topic whose selector wants every message, against one without a selector.
#include "bench/twb/topic_pair.h"
#include "tests/twb/selector/properties.h"

using namespace bench;

namespace {

bool measure() {
  const vyrMessageProperty properties[] = {selecting::number("quantity", 40),
                                           selecting::text("city", "Lisbon"), selecting::real("price", 99.5)};
  vyrMsgSelector selector{};
  selector.selector = "quantity > 10 AND city LIKE 'L%bo_'";
  auto sending = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  sending.transport = VYR_TRANSPORT_UDP_UNICAST;
  sending.enable_msg_properties = sending.is_late_join = 1;
  std::strcpy(sending.dest_address, "10.77.0.2");

  Flow plain, selecting;
  plain.properties = selecting.properties = properties;
  Ends ends;
  plain.open(ends, "plain", sending);
  selecting.open(ends, "selecting", sending, &selector);
  return compare("a comparison and a LIKE", selecting, plain, 0.75, 0.95);
}

}  // namespace

int main(int argc, char** argv) {
  return runIsolated(argc, argv, measure);
}
