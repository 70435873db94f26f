// The service-provider verbs: as flows of their own, and as the one segment that may go over a connection in
// use.
#include <gtest/gtest.h>

#include "lib/client/flows/service_provider_blocks.h"
#include "lib/wire/structure_wire_forms.h"
#include "tests/client/flows/sample_client.h"

namespace {

struct Block {
  // These 12 bytes are the header of each structure, and length counts them as well. The output of
  // 48 thus has room for nine numbers.
  char id[4];
  std::int32_t version, length;
  std::int32_t contents[90]{};
};

class ServiceProviderTest : public testing::Test {
 protected:
  // Goes straight to the one-segment flow, while the tests with SpiStructures below take the way
  // through the session. The codes stay in the fixture, as the flow reports through them.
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

TEST_F(ServiceProviderTest, TheOutputStructureIsFilled) {
  EXPECT_EQ(call(), 0);
  EXPECT_EQ(compCode, KXCC_OK);
  EXPECT_EQ(output.contents[0], 255);
  EXPECT_EQ(queueManager.problems(), "");
}

TEST_F(ServiceProviderTest, ARequestIsFilledOnASharedSocket) {
  session.session.ConvPerSocket = 10;
  // 56 bytes of headers, 12 of the user's structure and 61 of input make 129, which is filled up
  // to 132.
  input.length = 61;
  call();
  const auto request = queueManager.lastRequest(standin::Step::serviceProvider);
  EXPECT_EQ(request.size(), 132U);
  // The length inside the segment must count the filling as well. It is big-endian, so a value
  // below 256 stands in the last of its four bytes.
  EXPECT_EQ(request[kx::apiCallLength + 3], 132);
}

TEST_F(ServiceProviderTest, WhatCannotBeSentIsRefused) {
  EXPECT_EQ(call(9), KXRC_NOT_SUPPORTED);
  // Each wrong value is set right again before the next, so that only one is in the request at a
  // time.
  output.version = 2;
  EXPECT_EQ(call(), KXRC_NOT_SUPPORTED);
  output.version = 1;
  input.length = 7;
  EXPECT_EQ(call(), KXRC_BUFFER_LENGTH_INVALID);
  input.length = 20;
  session.session.MaxSize = 376;
  // 376 - 56 - 20 would just fill the segment; the one more makes it 377.
  user.length = 376 - 56 - 20 + 1;
  EXPECT_EQ(call(), KXRC_BUFFER_LENGTH_INVALID);
  EXPECT_EQ(queueManager.requests(standin::Step::serviceProvider), 0);
}

TEST_F(ServiceProviderTest, APartnerThatGivesUpIsNoReply) {
  queueManager.failNext(standin::Step::serviceProvider, {.status = standin::Status{1}});
  EXPECT_EQ(call(), KXRC_CONNECTION_BROKEN);
  EXPECT_EQ(compCode, KXCC_FAILED);
  // A status in place of the reply must not be copied into the caller's structure.
  EXPECT_EQ(output.contents[0], 0);
}

// The three structures of a verb, with its letter in their identifiers.
class SpiStructures {
 public:
  // Makes three zeroed blocks and writes a header into each: 'O' as the letter gives SPOU, SPOI
  // and SPOO. The length in a header is that of its block, so every block needs at least the room
  // of a header.
  SpiStructures(char letter, std::size_t inOutLength, std::size_t inLength, std::size_t outLength)
      : inOut(inOutLength), in(inLength), out(outLength) {
    const std::pair<std::vector<char>*, char> blocks[] = {{&inOut, 'U'}, {&in, 'I'}, {&out, 'O'}};
    for (const auto& [block, direction] : blocks) {
      const kx::SpiHeader header{{'S', 'P', letter, direction}, 1, static_cast<std::int32_t>(block->size())};
      std::memcpy(block->data(), &header, sizeof header);
    }
  }

  // Puts the wire form of a structure into a block. The version decides how many bytes are
  // written, and nothing checks that they fit, so the block must be made large enough beforehand.
  template <typename Structure>
  static void write(std::vector<char>& block, std::size_t place, const Structure& structure) {
    kx::toWire(structure, block.data() + place, kx::wireLength<Structure>(structure.Version));
  }
  // Copies the bytes because a place in a block of characters need not be aligned for a number.
  static void number(std::vector<char>& block, std::size_t place, std::int32_t value) {
    std::memcpy(block.data() + place, &value, sizeof value);
  }

  // The structures go in by address and the answers come back into the same blocks, where the
  // tests read them.
  std::int32_t call(FlowSession& session, std::int32_t verb, std::int32_t* handle) {
    return session.call({.Type = kx::requestSpi,
                         .ObjectHandle = handle,
                         .SpiVerb = verb,
                         .SpiInOut = inOut.data(),
                         .SpiIn = in.data(),
                         .SpiOut = out.data()});
  }

  std::vector<char> inOut, in, out;
};

TEST_F(ServiceProviderTest, ObjectsAndMessagesWorkAsWithTheOrdinaryVerbs) {
  KXOD object = KXOD_DEFAULT;
  object.Version = 4;
  std::strcpy(object.ObjectName, "Q");
  object.ResolvedObjectString.BufferSize = 1024;
  // The descriptor starts at 44, which leaves it 400 of the 444 bytes.
  SpiStructures open('O', 12, 444, 444);
  open.number(open.in, kx::spiOpenOptions, KXOO_OUTPUT | KXOO_INPUT_SHARED);
  open.write(open.in, 44, object);
  std::int32_t queue = -1;
  ASSERT_EQ(open.call(session, kx::spiOpen, &queue), 0);
  // The client has to keep a record as after an ordinary open, or the verbs below could not use
  // the handle.
  ASSERT_NE(session.object(queue), nullptr);
  EXPECT_STREQ(session.object(queue)->ObjectName, "Q");
  EXPECT_STREQ(session.object(queue)->ObjectDescriptor->ObjectName, "Q");

  KXMD descriptor = KXMD_DEFAULT;
  // "Q" already holds a message from the start. The same descriptor goes into the get, so that its
  // identifier picks the message put here.
  std::memcpy(descriptor.MsgId, "an identifier", 13);
  // The block holds the header of 12, the message descriptor of 324 and the put options of 128,
  // one behind the other.
  SpiStructures put('P', 12 + 324 + 128, kx::spiPutData + 4, 12);
  put.write(put.inOut, kx::spiMessageDescriptor, descriptor);
  put.write(put.inOut, kx::spiMessageDescriptor + 324, KXPMO KXPMO_DEFAULT);
  put.number(put.in, kx::spiPutDataLength, 4);
  std::memcpy(put.in.data() + kx::spiPutData, "data", 4);
  ASSERT_EQ(put.call(session, kx::spiPut, &queue), 0);

  SpiStructures get('G', 12 + 324 + 72, 24, kx::spiGetData + 6);
  get.write(get.inOut, kx::spiMessageDescriptor, descriptor);
  get.write(get.inOut, kx::spiMessageDescriptor + 324, KXGMO KXGMO_DEFAULT);
  // The buffer is larger than the message, so the length read below must be 4, that of the
  // message, and not 6.
  get.number(get.in, kx::spiGetBufferLength, 6);
  ASSERT_EQ(get.call(session, kx::spiGet, &queue), 0);
  EXPECT_EQ(std::string(get.out.data() + kx::spiGetData, 4), "data");
  EXPECT_EQ(kx::spiBlockAt(get.out.data()).number(kx::spiGetDataLength), 4);
  // A handle from the service-provider open is closed by the ordinary verb, as both use the same
  // table.
  EXPECT_EQ(session.call({.Type = kx::requestClose, .ObjectHandle = &queue}), 0);
  EXPECT_EQ(queueManager.problems(), "");
}

TEST_F(ServiceProviderTest, ASubscriptionGetsItsHandles) {
  KXSD subscription = KXSD_DEFAULT;
  std::strcpy(subscription.ObjectName, "NEWS");
  subscription.Options = KXSO_CREATE | KXSO_MANAGED;
  subscription.ResolvedObjectString.BufferSize = 1024;
  SpiStructures subscribe('B', 12, 524, 524);
  subscribe.write(subscribe.in, kx::spiSubscribeDescriptor, subscription);
  std::int32_t queue = -1;
  ASSERT_EQ(subscribe.call(session, kx::spiSubscribe, &queue), 0);
  // Only the queue's handle comes back through the request; that of the subscription has to be
  // read from the output block.
  const std::int32_t handle = kx::spiBlockAt(subscribe.out.data()).number(kx::spiSubscribeHandle);
  ASSERT_NE(session.object(handle), nullptr);
  // Both handles must lead to records that are tied together, as after an ordinary subscribe.
  EXPECT_EQ(session.object(handle)->ManagedQueue, session.object(queue));
  EXPECT_EQ(queueManager.problems(), "");
}

}  // namespace
