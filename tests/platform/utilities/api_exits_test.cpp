#include <gtest/gtest.h>
#include <kxclient/kxi_exits.h>

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "platform/utilities/api_exit_loading.h"
#include "platform/utilities/api_exit_verb_calls.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

constexpr const char* sampleModule = KX_BUILD_DIRECTORY "/sample_api_exit";

ApiExitDefinition definition(char digit, std::int32_t sequence, const char* module = sampleModule) {
  ApiExitDefinition made{};
  std::memset(made.Name, 'N', sizeof made.Name);  // fills its field
  std::strcpy(made.Function, "sampleApiExit");
  std::strcpy(made.Module, module);
  made.Sequence = sequence;
  made.Data[0] = digit;
  return made;
}

std::vector<ApiExitDefinition> configured;

// Stands for the verb that an exit uses while it starts.
void connectFromExit(const char*, KXHCONN*, std::int32_t* compCode, std::int32_t* reason) {
  ApiExitBlock other;
  const KXAXP parameters = KXAXP_DEFAULT;
  const KXAXC context = KXAXC_DEFAULT;
  const ApiExitDefinitions definitions{.Count = configured.size(), .Entries = configured.data()};
  EXPECT_EQ(zutLoadApiExits(&other, &parameters, &context, &definitions, compCode, reason), 0);
  EXPECT_EQ(other.Count, 0);
}

class ApiExits : public testing::Test {
 protected:
  ApiExits() {
    entryPoints_.KXXEP = zfpKXXEP;
    entryPoints_.KXZEP = zfpKXZEP;
    entryPoints_.KXCONN = connectFromExit;
    parameters_.ConfigHandle = &entryPoints_;
  }
  ~ApiExits() override { zutUnloadApiExits(&exits_); }

  std::int32_t load(const std::vector<ApiExitDefinition>& exits) {
    configured = exits;
    const ApiExitDefinitions definitions{.Count = configured.size(), .Entries = configured.data()};
    return zutLoadApiExits(&exits_, &parameters_, &context_, &definitions, &compCode_, &reason_);
  }

  // What reaches the queue manager.
  std::string put(std::string text) {
    compCode_ = reason_ = suppress_ = 0;
    length_ = static_cast<std::int32_t>(text.size());
    data_ = text.data();
    result_ = zutCallApiExitsBeforePut(&exits_, &hconn_, &hobj_, &md_, &pmo_, &length_, &data_, &compCode_,
                                       &reason_, &suppress_);
    return {static_cast<char*>(data_), static_cast<std::size_t>(length_)};
  }

  KXIEP entryPoints_{};
  KXAXP parameters_ = KXAXP_DEFAULT;
  KXAXC context_ = KXAXC_DEFAULT;
  ApiExitBlock exits_;
  std::int32_t compCode_ = 0, reason_ = 0, suppress_ = 0, result_ = 0;
  KXHCONN hconn_ = 3;
  KXHOBJ hobj_ = 1;
  KXMD* md_ = nullptr;
  KXPMO* pmo_ = nullptr;
  std::int32_t length_ = 0;
  void* data_ = nullptr;
};

TEST_F(ApiExits, ChangePutsSuppressGetsAndConvert) {
  ASSERT_EQ(load({definition('1', 0)}), 0);
  EXPECT_EQ(exits_.Count, 1);
  EXPECT_EQ(exits_.Registered, KXAXV_PUT | KXAXV_GET | KXAXV_GET_DATA_CONVERSION);
  EXPECT_EQ(exits_.Configuration, apiExitConvertsData);

  EXPECT_EQ(put("data"), "data1");
  EXPECT_EQ(result_, 0);
  EXPECT_EQ(exits_.Gate, 0);

  KXGMO* gmo = nullptr;
  char buffer[] = "data";
  void* address = buffer;
  std::int32_t bufferLength = sizeof buffer, dataLength = 4, *dataLengthAddress = &dataLength;
  EXPECT_EQ(zutCallApiExitsBeforeGet(&exits_, &hconn_, &hobj_, &md_, &gmo, &bufferLength, &address,
                                     &dataLengthAddress, &compCode_, &reason_, &suppress_),
            0);
  EXPECT_NE(suppress_, 0);
  EXPECT_EQ(reason_, KXRC_GET_INHIBITED);

  suppress_ = 0;
  zutCallApiExitsDataConvGet(&exits_, &hconn_, &hobj_, &md_, &gmo, &bufferLength, &address,
                             &dataLengthAddress, &compCode_, &reason_, &suppress_);
  EXPECT_NE(suppress_, 0);
  EXPECT_STREQ(buffer, "DATA");

  // A verb that the exit did not register for.
  suppress_ = 0;
  EXPECT_EQ(zutCallApiExitsBeforeCmit(&exits_, &hconn_, &compCode_, &reason_, &suppress_), 0);
  EXPECT_EQ(suppress_, 0);
}

TEST_F(ApiExits, RunBySequenceAndBackAfterTheVerb) {
  ASSERT_EQ(load({definition('3', 9), definition('1', -1), definition('2', 9)}), 0);
  EXPECT_EQ(put("data"), "data132");
  zutCallApiExitsAfterPut(&exits_, &hconn_, &hobj_, &md_, &pmo_, &length_, &data_, &compCode_, &reason_);
  EXPECT_EQ(reason_, 231);
}

TEST_F(ApiExits, EndTheVerbOrTheirOwnCalls) {
  ASSERT_EQ(load({definition('1', 1), definition('2', 2)}), 0);
  EXPECT_EQ(put("bad"), "bad1");
  EXPECT_NE(result_, 0);
  EXPECT_EQ(compCode_, KXCC_FAILED);
  EXPECT_EQ(reason_, KXRC_UNEXPECTED_ERROR);

  EXPECT_EQ(put("last"), "last12");  // only the first exit saw its last message
  EXPECT_EQ(put("data"), "data2");
}

TEST_F(ApiExits, FailTheConnectWhenOneCannotStart) {
  EXPECT_NE(load({definition('1', 1), definition('0', 2)}), 0);
  EXPECT_EQ(compCode_, KXCC_FAILED);
  EXPECT_EQ(reason_, KXRC_RESOURCE_UNAVAILABLE);
  EXPECT_EQ(exits_.Count, 0);
  EXPECT_EQ(exits_.Registered, 0U);

  reason_ = 0;
  const TemporaryDirectory& directory = dataDirectory();
  EXPECT_NE(load({definition('1', 1), definition('2', 2, KX_BUILD_DIRECTORY "/no_such_exit")}), 0);
  EXPECT_EQ(reason_, KXRC_UNEXPECTED_ERROR);
  EXPECT_EQ(exits_.Count, 0);
  EXPECT_NE(directory.read("errors/error.log").find("no_such_exit(sampleApiExit) cannot"), std::string::npos);
}

TEST_F(ApiExits, RegisterOnlyFromAnExit) {
  KXXEP(&entryPoints_, KXAXPH_BEFORE, KXAXV_PUT, nullptr, &compCode_, &reason_);
  EXPECT_EQ(reason_, KXRC_NOT_ALLOWED_HERE);
  KXZEP(&entryPoints_, KXAXPH_BEFORE, KXAXV_PUT, &compCode_, &reason_);
  EXPECT_EQ(reason_, KXRC_NOT_ALLOWED_HERE);
}

}  // namespace
}  // namespace kx
