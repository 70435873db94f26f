/*
 * Passes each kind of socket event to ccxConnectionEvent and checks what it leaves in the
 * connection that the conversation belongs to. The event finds its way from the conversation
 * through its session to the connection. Each case runs twice, first on a normal connection and
 * then on one that is reconnecting, where nothing may change.
 */
#include "lib/client/connection/connection_events.h"

#include <gtest/gtest.h>

#include "lib/client/records/connection_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

TEST(ConnectionEvents, TellTheConnectionWhatItIsInFor) {
  struct Case {
    SocketEvent event;
    bool reconnectable;
    std::int32_t cause;
    std::uint32_t marks;
  };
  const Case cases[]{
      {SocketEvent::conversationEnded, false, KXRC_CONNECTION_BROKEN, connBroken},
      {SocketEvent::connectionQuiescing, false, KXRC_CONNECTION_QUIESCING, connQuiescing},
      {SocketEvent::queueManagerQuiescing, false, KXRC_QUEUE_MANAGER_QUIESCING, connQuiescing},
      {SocketEvent::noReconnection, true, 0, 0},
      {SocketEvent::reconnectElsewhere, false, 0, 0},
  };
  for (const auto& [event, reconnectable, cause, marks] : cases) {
    SCOPED_TRACE(static_cast<int>(event));
    Work work;
    RKXC connection;
    RSES session;
    CONV member{};
    member.pSess = &session;
    session.Connection = &connection;
    connection.ReconnectStatus = reconnectable ? reconnectPossible : 0;
    EXPECT_EQ(0, ccxConnectionEvent(&work, &member, event));
    EXPECT_EQ(cause, connection.ReconnectCause);
    EXPECT_EQ(marks, connection.Flags);
    // noReconnection starts with reconnectPossible set and must end at 0; the other rows start at
    // 0 and must stay there.
    EXPECT_EQ(reconnectable && event != SocketEvent::noReconnection, connection.ReconnectStatus != 0);
    EXPECT_EQ(nullptr, work.pSess);

    // A connection that is being re-established has left the conversation behind.
    setOption(&member, convReconnecting);
    // The first half has left its marks, so flags and cause are set afresh before the same event
    // comes again.
    connection.Flags = connReconnecting;
    connection.ReconnectCause = 0;
    EXPECT_EQ(0, ccxConnectionEvent(&work, &member, event));
    EXPECT_EQ(0, connection.ReconnectCause);
    EXPECT_EQ(connReconnecting, connection.Flags);
    xcsDestroyThreadMutexSem(&connection.SessionMutex);
  }
}

}  // namespace
}  // namespace kx
