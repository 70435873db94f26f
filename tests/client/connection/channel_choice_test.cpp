/*
 * Checks the order in which rcafSelectChannels offers the candidates of a list. A test describes
 * channels by name, weight and affinity, listOf turns them into a candidate list, and order asks
 * for one selection and joins the names with blanks. Selection may be random, so some tests repeat
 * it on one list and count the results.
 */
#include "lib/client/connection/channel_choice.h"

#include <string>
#include <vector>

#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "tests/client/connection/connect_fixture.h"

namespace kx {
namespace {

struct Channel {
  const char* name;
  std::int32_t weight = 0;
  std::int32_t affinity = KXAFFINITY_NONE;
};

class ChannelChoice : public testing::Test {
 protected:
  CandidateList listOf(const std::vector<Channel>& channels) {
    std::vector<KXCD> definitions;
    for (const Channel& channel : channels) {
      KXCD& definition = definitions.emplace_back(clientDefinition("host", channel.name));
      definition.ClientChannelWeight = channel.weight;
      definition.ConnectionAffinity = channel.affinity;
    }
    // Addresses are taken in a second pass, because emplace_back can move the definitions while
    // the vector grows.
    std::vector<KXCD*> addresses;
    for (KXCD& definition : definitions) addresses.push_back(&definition);
    CandidateList list;
    EXPECT_EQ(
        rcafBuildListFromPreconnect(&work, {addresses.data(), static_cast<int>(addresses.size())}, &list), 0);
    return list;
  }

  std::string order(const CandidateList& list) {
    std::string names;
    for (const rcafCHANNELENTRY* candidate : rcafSelectChannels(&work, *list))
      names.append(fieldText(candidate->Definition.Cd.ChannelName)).append(" ");
    return names;
  }

  Work work;
};

TEST_F(ChannelChoice, KeepsTheOrderOfChannelsWithoutWeight) {
  // Channels of weight 0 come first, in the order given; W, with weight 1, follows them.
  EXPECT_EQ(order(listOf({{"C"}, {"W", 1}, {"A"}, {"B"}})), "C A B W ");
}

TEST_F(ChannelChoice, IsAlwaysTheSameWithAffinity) {
  constexpr auto affinity = KXAFFINITY_PREFERRED;
  const std::vector<Channel> channels = {{"A", 10, affinity}, {"B", 20, affinity}, {"C", 30, affinity},
                                         {"D", 40, affinity}, {"E", 50, affinity}, {"F", 60, affinity}};
  const std::string first = order(listOf(channels));
  // Six names of one letter, each with a blank, make 12 characters, so no channel is missing.
  EXPECT_EQ(first.size(), 12);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(order(listOf(channels)), first);
}

TEST_F(ChannelChoice, FollowsTheWeightsWithoutAffinity) {
  const CandidateList list = listOf({{"LIGHT", 30}, {"HEAVY", 70}});
  int heavyFirst = 0;
  for (int i = 0; i < 2000; ++i) heavyFirst += order(list) == "HEAVY LIGHT ";
  // HEAVY should lead in 70 of 100 selections, or 1400 of 2000. The standard deviation is about
  // 20, so chance alone hardly reaches the margin of 200.
  EXPECT_NEAR(heavyFirst, 1400, 200);
}

TEST_F(ChannelChoice, LeavesWhatFailedLatelyForTheEnd) {
  const CandidateList list = listOf({{"A", 1}, {"B", 99}, {"C", 1}});
  rcafCHANNELENTRY* failed = rcafFindSpecificChannel(*list, clientDefinition("", "B").ChannelName);
  failed->FailureTime = xcsQueryTime();
  work.Configuration.QueueManagerBypassInterval = 300;
  // Weight 99 of 101 would put B first nearly always, but its failure is more recent than the
  // interval.
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(order(list).ends_with("B "));
  work.Configuration.QueueManagerBypassInterval = 0;
  int first = 0;
  for (int i = 0; i < 100; ++i) first += order(list).starts_with("B ");
  // With an interval of 0 the failure no longer counts, and about 98 of 100 are expected.
  EXPECT_GT(first, 50);
}

}  // namespace
}  // namespace kx
