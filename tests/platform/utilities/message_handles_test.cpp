#include "platform/utilities/message_handles.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/common/thread_context.h"

namespace kx {
namespace {

class MessageHandles : public testing::Test {
 protected:
  ~MessageHandles() override { zstDeleteMessageHandleResources(&connection_); }

  KXHMSG create(HandleContext* context) {
    KXHMSG handle = KXHMSG_NONE;
    zstCreateMessageHandle(context, &handle, &compCode_, &reason_);
    EXPECT_EQ(compCode_, KXCC_OK);
    return handle;
  }
  MessageHandleHold acquire(KXHMSG handle) {
    compCode_ = reason_ = 0;
    return zstAcquireMessageHandle(handle, &connection_, &compCode_, &reason_);
  }
  void set(KXHMSG handle, std::string_view name, std::string_view value) {
    const MessageHandleHold hold = acquire(handle);
    ASSERT_EQ(setProperty(&hold->Properties, {.Name = name, .Value = value}), rcOk);
  }
  std::string merge(KXHMSG original, KXHMSG changed, KXMD* descriptor) {
    const MessageHandleHold one = acquire(original), two = acquire(changed);
    const MergedProperties merged =
        zstMergeMessageHandles(one.get(), two.get(), descriptor, &compCode_, &reason_);
    std::string text;
    Property property;
    const std::string_view entries = propertyEntries(merged.Data, merged.Length);
    for (std::size_t position = 0; readProperty(entries, &position, &property);) {
      text.append(property.Name).append("=").append(property.Value).append(" ");
    }
    if (merged.ToFree) xcsFreeMemFn(0, 0, 0, const_cast<void*>(merged.Data));
    return text;
  }

  HandleContext connection_;
  std::int32_t compCode_ = 0, reason_ = 0;
};

TEST_F(MessageHandles, BelongToAConnectionOrTheProcess) {
  KXHMSG own = create(&connection_), common = create(nullptr);
  EXPECT_NE(own, common);
  EXPECT_TRUE(acquire(own));
  EXPECT_TRUE(acquire(common));
  EXPECT_FALSE(zstAcquireMessageHandle(own, nullptr, &compCode_, &reason_));
  for (const KXHMSG wrong : {KXHMSG{KXHMSG_NONE}, KXHMSG{KXHMSG_UNUSABLE}, common + 1}) {
    EXPECT_FALSE(acquire(wrong));
    EXPECT_EQ(reason_, KXRC_MESSAGE_HANDLE_INVALID);
  }

  const KXHMSG old = common;
  zstDeleteMessageHandle(&connection_, &common, &compCode_, &reason_);
  EXPECT_EQ(common, KXHMSG_UNUSABLE);
  EXPECT_FALSE(acquire(old));
}

TEST_F(MessageHandles, StayWhileAConsumerUsesThem) {
  KXHMSG handle = create(&connection_);
  ++acquire(handle)->Consumers;
  zstDeleteMessageHandle(&connection_, &handle, &compCode_, &reason_);
  EXPECT_EQ(reason_, KXRC_OBJECT_IN_USE);
  --acquire(handle)->Consumers;
  compCode_ = KXCC_OK;
  zstDeleteMessageHandle(&connection_, &handle, &compCode_, &reason_);
  EXPECT_EQ(compCode_, KXCC_OK);
}

TEST_F(MessageHandles, MergeForAPut) {
  const KXHMSG original = create(&connection_), changed = create(nullptr);
  KXMD descriptor = KXMD_DEFAULT;
  descriptor.Priority = 7;
  storeDescriptor(acquire(changed).get(), descriptor);
  KXMD sent{};
  EXPECT_EQ(merge(original, changed, &sent), "");
  EXPECT_EQ(sent.Version, 2);
  EXPECT_EQ(sent.Priority, 7);
  EXPECT_EQ(sent.MsgSeqNumber, 1);

  set(original, "a", "1");
  set(original, "b", "2");
  EXPECT_EQ(merge(original, changed, &sent), "a=1 b=2 ");
  set(changed, "a", "3");
  set(changed, "c", "4");
  EXPECT_EQ(merge(original, changed, &sent), "a=3 b=2 c=4 ");
  EXPECT_EQ(merge(changed, changed, &sent), "a=3 c=4 ");
}

// One thread puts with the handles in one order, the other in the reverse one.
TEST_F(MessageHandles, ServeSeveralThreads) {
  const KXHMSG own = create(&connection_), common = create(nullptr);
  set(own, "own", "1");
  set(common, "common", "2");
  const auto putOften = [this](KXHMSG original, KXHMSG changed) {
    for (int round = 0; round < 2000; ++round) {
      std::int32_t compCode = 0, reason = 0;
      const auto one = zstAcquireMessageHandle(original, &connection_, &compCode, &reason);
      const auto two = zstAcquireMessageHandle(changed, &connection_, &compCode, &reason);
      ASSERT_EQ(setProperty(&two->Properties, {.Name = "round", .Value = std::to_string(round)}), rcOk);
      KXHMSG passing = KXHMSG_NONE;
      zstCreateMessageHandle(nullptr, &passing, &compCode, &reason);
      zstDeleteMessageHandle(nullptr, &passing, &compCode, &reason);
      ASSERT_EQ(compCode, KXCC_OK);
    }
  };
  std::thread other(putOften, own, common);
  putOften(common, own);
  other.join();
}

}  // namespace
}  // namespace kx
