// The receiver's side of topic mapping: a coordination manager says where a topic is sent.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// ---- With the API mutex. The first two are steps of a topic's creation, and give 0 or a VYR_ERR_ code ----

// Asks the manager, if the topic wants that, for its entries. May change its parameters.
int resolveTopicMap(VyrRxInstance& instance, vyrRxTopic& topic);

// Opens the ports and joins the groups of the topic's entries. Those that cannot be used are dropped.
int applyTopicMap(VyrRxInstance& instance, vyrRxTopic& topic);

// Leaves those groups; the ports stay.
void removeTopicMap(VyrRxInstance& instance, vyrRxTopic& topic);

// ---- For the client of the manager ----

struct RxTopicInfo {
  std::string name;
  std::int32_t protocol = 0;
  std::int32_t reliability = 0;
  std::int32_t brisklaneMode = 0;
  bool properties = false;
  std::int32_t filterByStreamMode = 0;
  std::vector<MapEntry> entries;
  std::shared_ptr<twbCMTopicMap> map;
};

// The identifier is 4,096 times the instance plus the topic's slot. 0, -1, or VYR_BUSY.
int get_rx_topic_info(RxTopicInfo& info, std::int32_t identifier);

}  // namespace kx::twb::rx
