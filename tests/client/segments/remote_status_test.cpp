// Errors as numbers on the wire and as messages at this end.
#include "lib/client/segments/remote_status.h"

#include <gtest/gtest.h>

#include "lib/client/records/conversation_block.h"
#include "tests/client/session/session_fixture.h"

namespace {

class RemoteStatus : public SessionTest {
 protected:
  RemoteStatus() {
    work->pSess = &session_;
    session_.Definition = &definition;
    session_.Conversation = &conversation_;
    std::strcpy(conversation_.PeerName, "there(1414)");
    std::strcpy(session_.PartnerQMgrName, "QM1");
  }
  ~RemoteStatus() override { work->pSess = nullptr; }

  std::int32_t report(const std::string& segment, std::int32_t* status = nullptr) {
    work->Error = {};
    return kx::rfpReportRemoteStatus(work, segment.data(), static_cast<std::uint32_t>(segment.size()),
                                     status);
  }
  // The STATUS that goes out for this error.
  std::string build(std::uint32_t code, std::int32_t first = 0, std::int32_t second = 0) {
    work->Error = {};
    work->Error.Code = kx::resultCode(code);
    work->Error.Numbers[0] = first;
    work->Error.Numbers[1] = second;
    auto segment = partnerSegment(5) + std::string(kx::longestStatusData, '?');
    std::uint32_t length = 28;
    kx::rfpBuildStatusCode(work, segment.data(), &length);
    return segment.substr(28, length - 28);
  }

 private:
  kx::RSES session_;
  kx::CONV conversation_{};
};

std::string numbers(std::initializer_list<std::int32_t> values) {
  std::string text;
  for (const auto value : values) text.append(reinterpret_cast<const char*>(&value), sizeof value);
  return text;
}

TEST_F(RemoteStatus, BecomesTheMessageOfItsNumber) {
  struct Case {
    std::int32_t status;
    const char* error;
  };
  constexpr Case cases[]{
      {1, "20009520 0 0 [????][there(1414)][QM1]"},
      {2, "20009547 0 0 [????][][]"},
      {4, "20009526 1 17 [????][there(1414)][QM1]"},
      {6, "20009527 0 0 [????][][]"},
      {7, "10009528 0 0 [????][][]"},
      {8, "00009545 0 0 [????][][]"},
      {19, "20009523 19 17 [????][][]"},
      {21, "20009505 999999999 17 [????][][]"},
      {32, "20009487 0 0 [????][][there(1414)]"},
      {36, "20009296 0 0 [????][kxclient.ini][there(1414)]"},
  };
  for (const auto& [status, error] : cases) {
    EXPECT_EQ(work->Error.Code, report(partnerSegment(5, errorFlag, numbers({12, status, 17}))));
    EXPECT_EQ(error, errorText());
  }
  definition.Cd.ChannelType = KXCHT_RECEIVER;
  EXPECT_EQ(0x10009544, report(partnerStatus(6)));
}

TEST_F(RemoteStatus, IsReadOnlyAsFarAsItCame) {
  struct Case {
    std::string segment;
    std::int32_t result;
    std::int32_t status;
  };
  auto bigEndian = partnerSegment(9, 0, std::string("\0\0\0\x08\0\0\0\x0C", 8));
  bigEndian[8] = 1;
  const Case cases[]{
      {partnerSegment(5, errorFlag), 0, -1},
      {partnerSegment(5, errorFlag, "1234567"), 0, -1},
      {partnerSegment(1, errorFlag, numbers({8, 1})), 0, -1},
      {partnerStatus(20), 0, 20},
      {partnerStatus(-5), 0, -5},
      {bigEndian, kx::resultCode(0x20009523), 12},
  };
  for (const auto& [segment, result, expected] : cases) {
    std::int32_t status = 0;
    EXPECT_EQ(result, report(segment, &status));
    EXPECT_EQ(expected, status);
  }
  // A parameter counts only when the length says so and the segment holds it.
  report(partnerSegment(5, errorFlag, numbers({8, 4, 17})));
  EXPECT_EQ(0, work->Error.Numbers[1]);
  report(partnerSegment(5, errorFlag, numbers({12, 4})));
  EXPECT_EQ(0, work->Error.Numbers[1]);
}

TEST_F(RemoteStatus, TellsThePartnerThePendingError) {
  EXPECT_EQ(numbers({8, 1}), build(0x20009519));
  EXPECT_EQ(numbers({12, 4, 8}), build(0x20009526, 7, 8));
  EXPECT_EQ(numbers({12, 10, 9}), build(0x20009504, 10, 9));
  EXPECT_EQ(numbers({12, 21, 5}), build(0x20009505, 5, 6));
  EXPECT_EQ(numbers({8, 22}), build(0x20009573));
  EXPECT_EQ(numbers({8, 36}), build(0x20009296));
  EXPECT_EQ("", build(0x20009206));
}

}  // namespace
