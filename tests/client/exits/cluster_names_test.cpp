#include "lib/client/exits/cluster_names.h"

#include "lib/client/channels/channel_definition.h"
#include "lib/client/exits/exit_definition.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/utilities/cluster_cache.h"
#include "tests/client/verbs/application.h"

namespace {

std::string padded(std::string name) {
  name.resize(48, ' ');
  return name;
}

// A channel that starts on a thread whose work area has a connection to its queue manager.
class ClusterNames : public VerbTest {
 protected:
  // What an exit sees, or the failure with its reason.
  std::string namesOf(std::int32_t type, const char* name, std::int32_t flags = 0) {
    kx::Work* work = kx::xihQueryThreadEntry2()->workArea;
    work->Hconn = application_.hconn;
    work->pSess = &session;
    kx::ChannelDefinition definition = kx::defaultChannelDefinition();
    definition.Cd.ChannelType = type;
    definition.ExtensionName = name;
    definition.ExtensionFlags = flags;
    const auto result = kx::rexBuildNameList(&definition, work);
    EXPECT_EQ(work->pSess, &session);
    work->Hconn = KXHCONN_NONE;
    if (result != 0) return std::to_string(result) + " " + std::to_string(work->Error.Numbers[0]);
    kx::SeenDefinition seen;
    showDefinition(&definition, nullptr, &seen);
    return {static_cast<const char*>(seen.Cd.ClusterPtr),
            static_cast<std::size_t>(seen.Cd.ClustersDefined) * 48};
  }

  kx::RSES session;
};

TEST_F(ClusterNames, ComeFromTheCacheOrTheDefinition) {
  EXPECT_EQ(namesOf(KXCHT_CLIENT_CONNECTION, "EAST", kx::extensionNamesCluster), "");
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, "EAST", kx::extensionNamesCluster), padded("EAST"));
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, " ", kx::extensionNamesCluster), "");

  const kx::ClusterCacheRecord west{"WEST", kx::clusterIsJoined, nullptr}, left{"LEFT", 0, &west};
  const kx::ClusterCacheRecord channel{"CHANNEL", kx::clusterIsJoined, &left};
  session.ClusterCache = &channel;
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, "EAST", kx::extensionNamesCluster), std::string(west.Name, 48));
}

TEST_F(ClusterNames, ComeFromANamelist) {
  const std::string names = padded("EAST") + padded("WEST");
  queueManager_.defineQueue("BOTH", {.attributes = {{{KXIA_NAME_COUNT, 2}}, {{KXCA_NAMES, names}}}});
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, "BOTH"), names);
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, "NONE"), std::to_string(kx::namelistNotOpened) + " 2085");
  queueManager_.failNext(standin::Step::inquire, {.skip = 1, .result = standin::Result{KXCC_FAILED, 2035}});
  EXPECT_EQ(namesOf(KXCHT_CLUSTER_SENDER, "BOTH"), std::to_string(kx::namelistNotRead) + " 2035");
  EXPECT_EQ(queueManager_.counters().handles, 1);
}

}  // namespace
