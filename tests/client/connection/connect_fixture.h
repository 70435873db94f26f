// Connects to the test queue manager through the connect worker, below the verbs.
#pragma once

#include <stdlib.h>

#include <string>
#include <string_view>

#include "lib/client/connection/connect_worker.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "tests/client/connection/client_thread.h"
#include "tests/queuemanager/queue_manager.h"
#include "tests/temporary_directory.h"

namespace kx {

// Yields a TCP client definition at the latest version, which a test then spoils or completes as
// it needs.
inline KXCD clientDefinition(std::string_view address, std::string_view channel = "TO.STANDIN") {
  KXCD definition = KXCD_DEFAULT;
  definition.Version = KXCD_LAST_VERSION;
  definition.ChannelType = KXCHT_CLIENT_CONNECTION;
  definition.TransportType = KXTRANSPORT_TCP;
  setField(definition.ChannelName, channel);
  setField(definition.ConnectionName, address);
  return definition;
}

// The result points at the caller's definition and does not copy it, so the definition must live
// until the connect is over.
inline KXCNO optionsFor(KXCD* definition, std::int32_t options = KXCNO_NONE) {
  KXCNO result = KXCNO_DEFAULT;
  result.Version = KXCNO_LAST_VERSION;
  result.Options = options;
  result.ClientConnPtr = definition;
  return result;
}

struct Connected {
  RKXC* record = nullptr;
  std::int32_t hconn = 0;
  Outcome outcome;
};

// Leaves the connection idle, as the verb does.
inline Connected connectTo(Work* work, const ConnectRequest& request) {
  Connected connected;
  LookupEntry* token = nullptr;
  connected.record = rcafConnect(work, request, &connected.hconn, &token, &connected.outcome.compCode,
                                 &connected.outcome.reason);
  // Called after a refusal as well, when the record is null.
  rccReleaseConnection(work, connected.record, token);
  return connected;
}

// Counts by walking the table of connections that the whole process shares, so connections of
// other threads are included.
inline int connectionsInTable() {
  int count = 0;
  zutLookupIterate(
      zutCommonAnchor().Connections, LookupWalk::locked,
      [](LookupTable*, LookupEntry*, void* counter) {
        ++*static_cast<int*>(counter);
        return false;
      },
      &count);
  return count;
}

class ConnectTest : public testing::Test {
 protected:
  ConnectTest() {
    // No file of the machine that runs the test may count.
    setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
    // The file need not exist. A derived fixture can write it in its own constructor, which runs
    // after this one and before a connect.
    setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
  }

  Work* work() { return useClient(); }

  Connected connect(KXCNO* options, const char* qmName = "") {
    return connectTo(work(), {.QMgrName = qmName, .Options = options});
  }
  // Takes the definition by value, so the caller's copy stays as it was. The copy and the options
  // end with this call, while the connection goes on.
  Connected connect(KXCD definition, std::int32_t options = KXCNO_NONE) {
    KXCNO cno = optionsFor(&definition, options);
    return connect(&cno);
  }

  // After a failed connect, or once all connections are ended.
  void expectNothingLeft() {
    // Looks at the shared table, at the thread's chain and at the work area, since a connection is
    // entered in all three.
    EXPECT_EQ(connectionsInTable(), 0);
    EXPECT_EQ(work()->Thread->connectionChain, nullptr);
    EXPECT_EQ(work()->CurrentConnection, nullptr);
    EXPECT_EQ(work()->pSess, nullptr);
    // The queue manager may notice a closed socket a little later than the client closes it, hence
    // the wait.
    EXPECT_TRUE(queueManager.waitUntil([](const auto& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager.problems(), "");
  }

  // The connection works, and ends well.
  void expectConnected(const Connected& connected, Outcome outcome = done) {
    // A null record ends this function here, before it is dereferenced below.
    ASSERT_NE(connected.record, nullptr) << connected.outcome;
    EXPECT_EQ(connected.outcome, outcome);
    EXPECT_EQ(connected.record->Hconn, connected.hconn);
    // Ends the connection from the calling thread, so the connected value cannot be used again.
    EXPECT_EQ(disconnect(work(), connected.hconn), done);
  }
  void expectRefused(const Connected& connected, std::int32_t reason) {
    EXPECT_EQ(connected.outcome, failed(reason));
    EXPECT_EQ(connected.record, nullptr);
    EXPECT_EQ(connected.hconn, KXHCONN_NONE);
    // Makes this check fit only where no other connection is open.
    expectNothingLeft();
  }

  TemporaryDirectory directory;
  standin::QueueManager queueManager;
};

}  // namespace kx
