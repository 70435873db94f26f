// A queue manager that has something for every sample, and a client of it.
#pragma once

#include <gtest/gtest.h>

#include "tests/client/flows/verb_samples.h"
#include "tests/queuemanager/queue_manager.h"
#include "tests/queuemanager/raw_session.h"

struct SampleQueueManager : standin::QueueManager {
  // The attributes, the topic and the waiting message let an inquire, a subscribe and a get on "Q"
  // succeed without further preparation. The capabilities given here are what a client finds in
  // its session after the connect.
  SampleQueueManager() : QueueManager({.compression = 15, .capabilities = 1}) {
    defineQueue("Q", {.attributes = {{{10, 5}}, {{2013, "a text"}}}});
    defineTopic("NEWS", "news/today");
    put("Q", {.data = "a message"});
  }
};

class SampleClient {
 public:
  // Before its connect, which a sample may do.
  explicit SampleClient(standin::QueueManager& queueManager, kx::CompressionSlot compression = {})
      : socket(queueManager.port()) {
    constexpr std::size_t headerCompression = 132, messageCompression = 134, thirdCapabilities = 160;
    raw::Bytes initial = raw::initialData();
    initial[headerCompression] = compression.HeaderCode;
    initial[messageCompression] = compression.MessageCode;
    // The session must compress as the initial data announced, so the same choice goes to both
    // places.
    session.session.Compression[0] = compression;
    initial[thirdCapabilities] |= kx::capability3Sharing;  // open and subscribe get a multicast part
    // at() throws if the reply is too short to have this byte.
    EXPECT_EQ(socket.exchange(initial).at(10), 0);
    socket.send(raw::userIdentifier());
    session.session.CapabilityFlags3 = kx::capability3Sharing;
  }

  SampleHandles connect() {
    KXCNO options = KXCNO_DEFAULT;
    EXPECT_EQ(session.call({.Type = kx::requestConnect,
                            .QMgrName = "STANDIN                                         ",
                            .Cno = &options}),
              0);
    // Values in braces are evaluated from left to right, so the queue is opened before the
    // subscription is made.
    return {open("Q", KXOO_INPUT_SHARED | KXOO_BROWSE | KXOO_OUTPUT | KXOO_INQUIRE | KXOO_SET), subscribe()};
  }

  // With all that has to come before the step.
  SampleHandles prepareFor(standin::Step step) {
    if (step == standin::Step::connect) return {};
    const SampleHandles handles = connect();
    // Compares by the order of the steps: from xaStart on, the resource manager has to be open.
    if (step >= standin::Step::xaStart) session.call({.Type = kx::requestXaOpen, .XaInfo = ""});
    return handles;
  }

  // A name must fit into ObjectName with its NUL, as nothing checks its length. If the call fails,
  // the test is marked as failed and -1 comes back.
  std::int32_t open(const char* name, std::int32_t options) {
    KXOD descriptor = KXOD_DEFAULT;
    std::strcpy(descriptor.ObjectName, name);
    std::int32_t handle = -1;
    EXPECT_EQ(
        session.call(
            {.Type = kx::requestOpen, .ObjectHandle = &handle, .Od = &descriptor, .OpenOptions = options}),
        0);
    return handle;
  }

  // Gives only the handle of the subscription; the managed queue is reached through the
  // subscription's record.
  std::int32_t subscribe() {
    KXSD descriptor = KXSD_DEFAULT;
    char topic[] = "news";
    descriptor.Options = KXSO_CREATE | KXSO_MANAGED;
    descriptor.ObjectString = {topic, 0, 0, 4, KXCCSID_DEFAULT};
    std::int32_t queue = -1, handle = -1;
    EXPECT_EQ(session.call({.Type = kx::requestSubscribe,
                            .ObjectHandle = &queue,
                            .Sd = &descriptor,
                            .SubscriptionHandle = &handle}),
              0);
    return handle;
  }

  // Declared before the session, whose two functions use it. They hold the address of this client,
  // which therefore must stay where it is.
  raw::Client socket;
  raw::Bytes lastReply;
  FlowSession session{{[this](const raw::Bytes& segment) { socket.send(segment); },
                       [this] { return lastReply = socket.receive(); }}};
};
