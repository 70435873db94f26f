// The service-provider verb that is one segment, whatever else the connection does.
#include <gtest/gtest.h>

#include "tests/client/flows/sample_client.h"

namespace {

struct Block {
  // The length in a block counts these 12 bytes of header too: 12 is a header alone, 20 has two
  // numbers behind it. The spare contents let a test raise a length without leaving the block.
  char id[4];
  std::int32_t version, length;
  std::int32_t contents[90]{};
};

class ServiceProviderExchangeTest : public testing::Test {
 protected:
  // Calls the flow directly, past the session's own call, and keeps both codes for the test.
  std::int32_t call(std::int32_t verb = kx::spiReserveTags) {
    std::int32_t handle = -1;
    kx::VerbRequest request{.Type = kx::requestSpi, .ObjectHandle = &handle, .SpiVerb = verb};
    request.SpiInOut = &user;
    request.SpiIn = &input;
    request.SpiOut = &output;
    failure = kx::rcafSPIFlow(&session.work, &session.connection, request, &compCode, &reason);
    return reason;
  }

  SampleQueueManager queueManager;
  SampleClient client{queueManager};
  FlowSession& session = client.session;
  SampleHandles handles = client.connect();
  Block user{{'S', 'P', 'R', 'U'}, 1, 12};
  Block input{{'S', 'P', 'R', 'I'}, 1, 20, {24, 255}};
  Block output{{'S', 'P', 'R', 'O'}, 1, 48};
  std::int32_t compCode = 0, reason = 0, failure = 0;
};

TEST_F(ServiceProviderExchangeTest, TheOutputStructureIsFilled) {
  EXPECT_EQ(call(), 0);
  EXPECT_EQ(compCode, KXCC_OK);
  // The second number of the input comes back as the first of the output.
  EXPECT_EQ(output.contents[0], 255);
  EXPECT_EQ(queueManager.problems(), "");
}

TEST_F(ServiceProviderExchangeTest, WhatCannotBeSentIsRefused) {
  EXPECT_EQ(call(9), KXRC_NOT_SUPPORTED);
  output.version = 2;
  EXPECT_EQ(call(), KXRC_NOT_SUPPORTED);
  // Each fault is put right before the next one, so that every refusal has a single cause.
  output.version = 1;
  input.length = 7;
  EXPECT_EQ(call(), KXRC_BUFFER_LENGTH_INVALID);
  input.length = 20;
  session.session.MaxSize = 376;
  // 301 + 20 + 56 is 377, one byte more than a segment may have.
  user.length = 376 - 56 - 20 + 1;
  EXPECT_EQ(call(), KXRC_BUFFER_LENGTH_INVALID);
  EXPECT_EQ(queueManager.requests(standin::Step::serviceProvider), 0);
}

TEST_F(ServiceProviderExchangeTest, APartnerThatGivesUpIsNoReply) {
  // The partner answers with a status instead of a reply to the verb, and the output must stay as
  // it was.
  queueManager.failNext(standin::Step::serviceProvider, {.status = standin::Status{1}});
  EXPECT_EQ(call(), KXRC_CONNECTION_BROKEN);
  EXPECT_EQ(compCode, KXCC_FAILED);
  EXPECT_EQ(output.contents[0], 0);
}

}  // namespace
