/*
 * A server connection given as channel/transport/addresses, in the variable KXSERVER or in the
 * configuration, is turned into channel definitions. The helper sets the variable, opens the table
 * once for a test and reads the first definition; further ones come from the same table, one for
 * each address. The tests check the defaults, which source wins, and the code and text of the
 * error for a wrong form.
 */
#include "lib/client/channels/server_connection.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include "lib/client/channels/channel_table.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace {

class ServerConnection : public testing::Test {
 protected:
  ~ServerConnection() override {
    if (table_ != nullptr) kx::rcdCloseChannelTable(&work_, table_);
  }

  // The definition of the first address.
  std::int32_t read(const char* value) {
    // The variable is set before the table is opened. Later calls in a test keep the open table
    // and change only the variable, and the error is cleared so that the text of an earlier case
    // is not taken for a new one.
    setenv("KXSERVER", value, 1);
    if (table_ == nullptr) kx::rcdOpenChannelTable(&work_, kx::TableUse::read, "!", &table_);
    work_.Error = {};
    return kx::rcdReadFirstChannelDef(&work_, table_, nullptr, &definition_);
  }

  kx::Work work_;
  kx::ChannelTable* table_ = nullptr;
  std::unique_ptr<kx::ChannelDefinition> definition_;
};

TEST_F(ServerConnection, GivesADefinitionForEachAddress) {
  setenv("KXCHLLIB", "/nowhere", 1);
  // The transport may be in small letters. The addresses are one(1414), two and an empty one, as
  // the text after the next slash does not count.
  ASSERT_EQ(0, read("APP.SVRCONN/tcp/one(1414),two,/ignored"));
  const KXCD& cd = definition_->Cd;
  EXPECT_EQ("APP.SVRCONN         ", std::string(cd.ChannelName, 20));
  EXPECT_EQ(KXTRANSPORT_TCP, cd.TransportType);
  EXPECT_EQ(KXCHT_CLIENT_CONNECTION, cd.ChannelType);
  EXPECT_EQ(KXCD_LAST_VERSION, cd.Version);
  EXPECT_EQ('*', cd.QMgrName[0]);
  EXPECT_EQ(1, cd.HeartbeatInterval);
  EXPECT_EQ(104857600, cd.MaxMsgLength);
  EXPECT_EQ(10, cd.SharingConversations);
  EXPECT_EQ("one(1414)", kx::fieldText(cd.ConnectionName));
  // No file is behind this table, so the directory that does not exist does no harm.
  EXPECT_TRUE(table_->Origin.Name.empty());

  for (const char* address : {"two", ""}) {
    ASSERT_EQ(0, kx::rcdReadNextChannelDef(&work_, table_, &definition_));
    EXPECT_EQ(address, kx::fieldText(definition_->Cd.ConnectionName));
  }
  // After the last address the old definition is taken away, too, not left in place.
  EXPECT_EQ(kx::noFurtherDefinition, kx::rcdReadNextChannelDef(&work_, table_, &definition_));
  EXPECT_EQ(nullptr, definition_);
}

TEST_F(ServerConnection, ComesFromTheConfigurationWithoutTheVariable) {
  // An empty variable counts as none.
  setenv("KXSERVER", "", 1);
  work_.Configuration.ServerConnectionParms = "CONFIGURED/TCP/host";
  work_.Configuration.DefRecon = KXCNO_RECONNECT;
  ASSERT_EQ(0, kx::rcdParseServerConnParms(&work_, 0, &definition_));
  EXPECT_EQ("CONFIGURED", kx::fieldText(definition_->Cd.ChannelName));
  EXPECT_EQ(KXDEFRECONNECT_YES, definition_->Cd.DefReconnect);
  // The configuration is still set here, but the variable comes first.
  ASSERT_EQ(0, read("VARIABLE/TCP/host"));
  EXPECT_EQ("VARIABLE", kx::fieldText(definition_->Cd.ChannelName));
}

TEST_F(ServerConnection, IsCheckedForItsForm) {
  // 264 characters are the longest address; the case with one more is refused.
  const std::string address(264, 'a');
  const struct {
    std::string value;
    std::uint32_t result;
    const char* text;
  } cases[] = {
      {"A", 0x20009566, "A"},
      {"A/TCP", 0x20009566, "A/TCP"},
      {"A/TCPIP/host", 0x20009221, "TCPIP"},
      {"A/LONGERTHAN9/host", 0x20009221, "LONGERTHAN9"},
      {"A/TCP/" + address, 0, ""},
      {"A/TCP/" + address + "a", 0x20009566, "A/TCP/aaa"},
      {"A/LU62/lu", 0, ""},
      {"A/LU62/lu/mode", 0x20009566, "A/LU62/lu/mode"},
      {"A/LU62/lu/mode/program", 0, ""},
      {"A/LU62/lu/mode/program/x", 0x20009566, "A/LU62/lu/mode/program/x"},
  };
  for (const auto& testCase : cases) {
    EXPECT_EQ(kx::resultCode(testCase.result), read(testCase.value.c_str())) << testCase.value;
    // The error text has to begin with the expected one. It is the whole value for a wrong form
    // and the transport alone for an unknown one; an empty expectation fits any text.
    EXPECT_EQ(0U, std::string_view(work_.Error.Texts[0]).find(testCase.text)) << work_.Error.Texts[0];
  }
}

TEST_F(ServerConnection, MayNameTheProgramOfAnLu62Partner) {
  // A fourth part is accepted here as a lone asterisk, while the x in the cases above is refused.
  // The mode is cut to 8 characters and the user identifier filled up with blanks to 12.
  ASSERT_EQ(0, read("A/LU62/lu/longermode/program/*"));
  EXPECT_EQ("longermo", std::string(definition_->Cd.ModeName, 8));
  EXPECT_EQ("program", kx::fieldText(definition_->Cd.TpName));
  EXPECT_EQ("*           ", std::string(definition_->Cd.UserIdentifier, 12));
}

}  // namespace
