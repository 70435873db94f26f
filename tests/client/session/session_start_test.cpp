#include "tests/client/session/session_fixture.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

using StartedSession = SessionTest;

TEST_F(StartedSession, AgreesWithAPartnerOfEveryLevel) {
  for (int level = 13; level >= 2; --level) {
    SCOPED_TRACE("level " + std::to_string(level));
    standin::QueueManager partner({.level = level});
    ASSERT_EQ(0, start(partner.address())) << errorText();
    EXPECT_EQ(level, session().ProtocolLevel);
    end();
    EXPECT_TRUE(partner.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(1, partner.requests(standin::Step::userIdentifier));
    EXPECT_EQ("", partner.problems());
  }
}

}  // namespace
