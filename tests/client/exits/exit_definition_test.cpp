// What exits see of a channel definition, and what stays of their changes.
#include "lib/client/exits/exit_definition.h"

#include <gtest/gtest.h>

#include <cstring>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/exits/auto_definition_exit.h"
#include "lib/client/records/session_results.h"
#include "tests/client/exits/exit_fixture.h"

namespace {

TEST(ExitDefinition, KeepsWhatAnExitChanges) {
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  definition.TlsPeerName = "CN=before";
  definition.Exits.Send = {{"library(exit)", ""}};
  settleOwnedFields(&definition);
  kx::SeenDefinition seen;
  showDefinition(&definition, nullptr, &seen);
  EXPECT_EQ("CN=before", std::string(seen.Cd.SSLPeerNamePtr, seen.Cd.SSLPeerNameLength));

  char peerName[] = "CN=after";
  seen.Cd.SSLPeerNamePtr = peerName;
  seen.Cd.SSLPeerNameLength = 8;
  seen.Cd.HeartbeatInterval = 7;
  seen.Cd.Version = 1;
  seen.Cd.SendExitsDefined = 99;
  std::strcpy(seen.LongMCAUserId, "alice");
  seen.Cd.LongMCAUserIdLength = 5;
  keepChanges(seen, &definition);
  EXPECT_EQ("CN=after", definition.TlsPeerName);
  EXPECT_EQ("alice", definition.LongMCAUserId);
  EXPECT_EQ(7, definition.Cd.HeartbeatInterval);
  EXPECT_EQ(KXCD_LAST_VERSION, definition.Cd.Version);
  EXPECT_EQ(1, definition.Cd.SendExitsDefined);
  EXPECT_EQ(nullptr, definition.Cd.SSLPeerNamePtr);
}

TEST(ExitDefinition, HasOneUserInBothFields) {
  char elsewhere[] = "bob.the.builder@example.org   ";
  const struct {
    const char* what;
    void (*change)(kx::SeenDefinition& seen, char* other);
    const char* shortId;
    const char* longId;
    std::uint8_t securityId;
  } cases[]{
      {"nothing", [](auto&, auto) {}, "ALICE", "alice@example.org", 1},
      {"short", [](auto& seen, auto) { setField(seen.Cd.MCAUserIdentifier, "BOB"); }, "BOB", "BOB", 0},
      {"long, in place", [](auto& seen, auto) { seen.LongMCAUserId[0] = 'A'; }, "Alice", "Alice@example.org",
       0},
      {"long, elsewhere",
       [](auto& seen, auto other) {
         seen.Cd.LongMCAUserIdPtr = other;
         seen.Cd.LongMCAUserIdLength = 30;
       },
       "bob.the.buil", "bob.the.builder@example.org", 0},
      {"no more", [](auto& seen, auto) { seen.Cd.LongMCAUserIdLength = -1; }, "", "", 0},
      {"with its security identifier",
       [](auto& seen, auto) {
         setField(seen.Cd.MCAUserIdentifier, "BOB");
         seen.Cd.MCASecurityId[0] = 2;
       },
       "BOB", "BOB", 2},
  };
  for (const auto& [what, change, shortId, longId, securityId] : cases) {
    SCOPED_TRACE(what);
    kx::ChannelDefinition definition = kx::defaultChannelDefinition();
    definition.LongMCAUserId = "alice@example.org";
    settleOwnedFields(&definition);
    setField(definition.Cd.MCAUserIdentifier, "ALICE");
    definition.Cd.MCASecurityId[0] = 1;
    kx::SeenDefinition seen;
    showDefinition(&definition, nullptr, &seen);

    kx::McaIdentity identity;
    rexSaveMcaIdentity(seen, &identity);
    change(seen, elsewhere);
    rexReconcileMcaIdentity(identity, &seen);
    keepChanges(seen, &definition);
    EXPECT_EQ(shortId, kx::fieldText(definition.Cd.MCAUserIdentifier));
    EXPECT_EQ(longId, definition.LongMCAUserId);
    EXPECT_EQ(securityId, definition.Cd.MCASecurityId[0]);
  }
}

class AutoDefinitionExit : public SessionTest {
 protected:
  AutoDefinitionExit() {
    definition.Cd.ChannelType = KXCHT_CLUSTER_SENDER;
    definition.Exits.Send = {scripted(""), scripted("")};
    definition.AlterationTime = 5;
    EXPECT_EQ(0, start(partner.address())) << errorText();
    kx::freeExitArea(work->pSess);
    exits.takeCalls();
  }

  // With these orders for the exit.
  std::int32_t define(const char* order) {
    kx::rexEXIT exit;
    EXPECT_EQ(0, kx::rexInitAutoDefExit(work, sampleExit("defining"), &exit));
    setField(exit.UserData, order);
    const auto result = kx::rexCallAutoDefExit(work, &exit);
    kx::rexTermAutoDefExit(work, &exit);
    return result;
  }

  standin::QueueManager partner;
  ExitWatch exits;
};

TEST_F(AutoDefinitionExit, ChangesAllButWhatTheChannelIs) {
  EXPECT_EQ(0, define("")) << errorText();
  EXPECT_EQ((Calls{"16.1/11", "16.1/18", "16.1/12"}), exits.takeCalls());
  EXPECT_EQ("TO.STANDIN", kx::fieldText(agreed.Cd.ChannelName));
  EXPECT_EQ(7, agreed.Cd.HeartbeatInterval);
  EXPECT_EQ("CN=partner", agreed.TlsPeerName);
  EXPECT_EQ(5U, agreed.AlterationTime);
  EXPECT_TRUE(agreed.Exits.Send.empty());
}

TEST_F(AutoDefinitionExit, LeavesTheDefinitionAloneWhenItFails) {
  EXPECT_EQ(kx::resultCode(0x20009403), define("refuse"));
  EXPECT_EQ(0U, errorText().find("20009403 277 0 [TO.STANDIN")) << errorText();
  EXPECT_EQ(kx::exitFailed, define("spoil"));
  EXPECT_EQ(2U, agreed.Exits.Send.size());
  EXPECT_EQ("", agreed.TlsPeerName);
}

TEST_F(AutoDefinitionExit, IsCalledByTheStartOfAClusterSenderAlone) {
  const auto startWith = [&](const std::string& exit) {
    end();
    work->pSess = kx::newSession();
    setField(work->pSess->AutoDefinitionExit, exit);
    exits.takeCalls();
    return start(partner.address());
  };
  EXPECT_EQ(0, startWith(sampleExit("defining"))) << errorText();
  EXPECT_EQ((Calls{"16.1/11", "16.1/18", "16.1/12"}), exits.takeCalls());
  EXPECT_EQ("CN=partner", agreed.TlsPeerName);

  EXPECT_EQ(kx::definitionExitNotLoaded, startWith("missing(exit)"));
  EXPECT_NE(std::string::npos, errorText().find("[missing(exit)]")) << errorText();
  definition.Cd.ChannelType = KXCHT_CLIENT_CONNECTION;
  EXPECT_EQ(0, startWith("missing(exit)"));

  end();
  work->pSess = kx::newSession();  // without a status entry there is no channel to report on
  work->Error = {};
  kx::rexEXIT exit;
  EXPECT_EQ(kx::definitionExitNotLoaded, kx::rexInitAutoDefExit(work, "missing(exit)", &exit));
  EXPECT_EQ(0, work->Error.Code);
}

}  // namespace
