// Verbs whose segments travel compressed, against a queue manager that checks how they are coded.
#include <gtest/gtest.h>

#include "tests/client/flows/sample_client.h"

namespace {

// Runs verbs over connections that differ in how headers and messages are compressed, while the
// queue manager checks the coding. The choices pair a header code with a message code, and a
// client is made for each. Generated text is put and got again through the same client, so that
// both directions are compared by content. A last test damages a compressed reply and expects the
// connection to break.
const std::vector<kx::CompressionSlot>& choices() {
  static const std::vector<kx::CompressionSlot> all{{KXCOMPRESS_SYSTEM, KXCOMPRESS_NONE},
                                                    {KXCOMPRESS_SYSTEM, KXCOMPRESS_RLE},
                                                    {KXCOMPRESS_SYSTEM, KXCOMPRESS_ZLIB_FAST},
                                                    {KXCOMPRESS_NONE, KXCOMPRESS_ZLIB_HIGH}};
  return all;
}

std::int32_t put(SampleClient& client, std::int32_t queue, const std::string& data) {
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  const kx::PutBuffer buffer{data.data(), static_cast<std::int32_t>(data.size())};
  return client.session.call({.Type = kx::requestPut,
                              .ObjectHandle = &queue,
                              .Md = &descriptor,
                              .Pmo = &options,
                              .PutBuffers = &buffer,
                              .PutBufferCount = 1});
}

// The outcome of the verb stays in the client's session. After a failure that leaves the length at
// 0 the result is an empty string. The room has to cover the whole message, or the text comes back
// shortened.
std::string get(SampleClient& client, std::int32_t queue, std::size_t room) {
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  std::string buffer(room, '.');
  std::int32_t length = 0;
  kx::VerbRequest request{.Type = kx::requestGet, .ObjectHandle = &queue, .Md = &descriptor, .Gmo = &options};
  request.Buffer = buffer.data();
  request.BufferLength = static_cast<std::int32_t>(room);
  request.DataLength = &length;
  client.session.call(request);
  return buffer.substr(0, static_cast<std::size_t>(length));
}

// Four of five bytes are blanks, so the text compresses well. The shifted term keeps it from
// repeating exactly: i * 7 alone is 0 modulo 256 again at 1280, but there 1280 >> 9 adds 2.
std::string text(std::size_t length) {
  std::string data(length, ' ');
  for (std::size_t i = 0; i < length; i += 5) data[i] = static_cast<char>(i * 7 + (i >> 9));
  return data;
}

}  // namespace

TEST(CompressedFlows, CarryEveryVerb) {
  SampleQueueManager queueManager;
  for (const kx::CompressionSlot& choice : choices()) {
    for (const VerbSample& sample : verbSamples()) {
      SCOPED_TRACE(testing::Message()
                   << sample.name << ' ' << int{choice.HeaderCode} << ' ' << int{choice.MessageCode});
      // Put anew in every round, because a sample that gets a message may use it up.
      queueManager.put("Q", {.data = "a message"});
      SampleClient client(queueManager, choice);
      const SampleHandles handles = client.prepareFor(sample.step);
      sample.call(client.session, handles);
      // A warning is good enough here; only a failed verb counts.
      EXPECT_NE(client.session.compCode, KXCC_FAILED) << client.session.reason;
    }
  }
  EXPECT_EQ(queueManager.problems(), "");
}

TEST(CompressedFlows, CarryMessagesOfAnyLength) {
  SampleQueueManager queueManager;
  for (const kx::CompressionSlot& choice : choices()) {
    queueManager.defineQueue("P");
    SampleClient client(queueManager, choice);
    client.connect();
    const std::int32_t queue = client.open("P", KXOO_OUTPUT | KXOO_INPUT_SHARED);
    // From nothing at all up to a megabyte. A session takes 32758 bytes in a segment, so 40001
    // bytes do not fit into one uncompressed.
    for (const std::size_t length : {0, 10, 5000, 32758, 40001, 1 << 20}) {
      const std::string data = text(length);
      ASSERT_EQ(put(client, queue, data), 0) << length;
      const bool isCompressed = queueManager.lastRequest(standin::Step::put)[kx::tshFlags2] != 0;
      // Short messages may travel plain, but from 1000 bytes on the request has to be marked as
      // compressed.
      EXPECT_TRUE(isCompressed || length < 1000);
      // Compared inside ASSERT_TRUE, so a failure prints the length and not a megabyte of text.
      ASSERT_TRUE(get(client, queue, length + 10) == data) << length;
    }
  }
  EXPECT_EQ(queueManager.problems(), "");
}

TEST(CompressedFlows, BreakOffAtADamagedMessage) {
  SampleQueueManager queueManager;
  queueManager.put("P", {.data = text(3000)});
  // Inverts one byte near the end of the reply, where the compressed message lies. The edit
  // applies to the next get only.
  queueManager.failNext(standin::Step::get,
                        {.edit = [](standin::Bytes& reply) { reply[reply.size() - 20] ^= 0xFF; }});
  SampleClient client(queueManager, {KXCOMPRESS_SYSTEM, KXCOMPRESS_ZLIB_FAST});
  client.connect();
  const std::int32_t queue = client.open("P", KXOO_INPUT_SHARED);
  // The damaged data must not reach the caller, not even in part: the length stays 0.
  EXPECT_EQ(get(client, queue, 4000), "");
  EXPECT_EQ(client.session.compCode, KXCC_FAILED);
  EXPECT_EQ(client.session.reason, KXRC_CONNECTION_BROKEN);
}
