/*
 * Checks that connections with equal channel definitions share a class number, that different ones
 * do not, and that a class ends when its last connection releases it.
 */
#include "lib/client/connection/conversation_classes.h"

#include <gtest/gtest.h>

#include "lib/client/channels/channel_definition.h"

namespace kx {
namespace {

TEST(ConversationClasses, GoByTheContentsOfDefinitions) {
  RKXC connections[3];
  const auto classOf = [&](int connection, const char* peerName) {
    ChannelDefinition definition = defaultChannelDefinition();
    definition.TlsPeerName = peerName;
    rcafGetConvClass(&connections[connection], definition);
    return connections[connection].ConvClassNumber.load();
  };
  const std::int32_t number = classOf(0, "CN=one");
  EXPECT_NE(number, 0);
  EXPECT_EQ(classOf(1, "CN=one"), number);
  EXPECT_NE(classOf(2, "CN=two"), number);
  EXPECT_EQ(classOf(0, "CN=one"), number) << "a repeated connect counts once";

  // One release for each connection is enough, although connection 0 asked for its class twice.
  // Had the repeat been counted, the class would survive and keep its number.
  for (RKXC& connection : connections) rcafReleaseConvClass(&connection);
  EXPECT_EQ(connections[0].ConvClassNumber, 0);
  EXPECT_NE(classOf(0, "CN=one"), number) << "the class went with its last connection";
  rcafReleaseConvClass(&connections[0]);
}

}  // namespace
}  // namespace kx
