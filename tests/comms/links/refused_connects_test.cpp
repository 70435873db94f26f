// What an application and its error log are told when a connect over a local link fails.
#include "lib/comms/spx/spx_address.h"
#include "tests/comms/links/over_links.h"

namespace {

using Connects = LinkTest;

TEST_F(Connects, SayWhyTheyFail) {
  standin::QueueManager queueManager(onAllLinks({.links = {.luUser = "alice", .luPassword = "wonderland"}}));
  const struct {
    LinkTransport transport;
    const char* partner;
    const char* tpName;
    std::int32_t reason;
    const char* message;
  } cases[] = {
      {netbios, "NOBODY", "", 2538, "9202"},
      {spx, "1(5E87)", "", 2538, "9202"},
      {spx, "2", "", 2538, "9202"},
      {spx, "7.1", "", 2538, "9201"},
      {spx, "1.0000000000001", "", 2539, "9203"},
      {lu62, "LOCAL.LU", "NOBODY", 2538, "9202"},
      {lu62, "OTHER.LU", "QM1", 2538, "9201"},
      {lu62, "LOCAL.LU", "QM1", 2538, "9204"},
      {lu62, "UNKNOWN", "", 2539, "9203"},
  };
  for (const auto& [transport, partner, tpName, reason, message] : cases) {
    SCOPED_TRACE(std::string(partner) + " " + tpName);
    const auto logged = errorLog().size();
    Application application(queueManager);
    useTransport(&application.definition, transport);
    fillField(application.definition.ConnectionName, partner);
    fillField(application.definition.TpName, tpName);
    EXPECT_EQ(application.connect(), failed(reason));
    const auto told = errorLog().substr(logged);
    EXPECT_NE(told.find(std::string("ZVT") + message), std::string::npos) << told;
    EXPECT_NE(told.find(transport.name), std::string::npos) << told;
  }
  EXPECT_EQ(queueManager.problems(), "");
}

TEST_F(Connects, NeedALocalNetbiosName) {
  standin::QueueManager queueManager(onAllLinks());
  unsetenv("KXNAME");
  Application application(queueManager);
  useTransport(&application.definition, netbios);
  EXPECT_EQ(application.connect().compCode, KXCC_FAILED);
  EXPECT_NE(errorLog().find("ZVT9227"), std::string::npos) << errorLog();
}

// Libraries are looked for, and the trace is switched on, once in a process.
class FirstConnects : public LinkTest {
 protected:
  FirstConnects() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

  static void inOwnProcess(void (*steps)()) {
    EXPECT_EXIT((steps(), std::exit(HasFailure() ? 1 : 0)), testing::ExitedWithCode(0), "");
  }
};

TEST_F(FirstConnects, NameACpicLibraryThatIsMissing) {
  inOwnProcess([] {
    standin::QueueManager queueManager(onAllLinks());
    Application application(queueManager);
    useTransport(&application.definition, lu62);
    configure("LU62:\nLibrary1=nosuchcpic\n");
    EXPECT_EQ(application.connect(), failed(2539));
    EXPECT_NE(errorLog().find("CPI-C could not be loaded: nosuchcpic"), std::string::npos) << errorLog();

    configure("LU62:\nLibrary1=wsock32\n");
    EXPECT_EQ(application.connect(), failed(2539));
    EXPECT_NE(errorLog().find("could not be loaded: WinCPICStartup"), std::string::npos) << errorLog();

    configure("LU62:\nLibrary1=wsock32\nLibrary2=wcpic32\n");
    EXPECT_EQ(application.connect(), done);
    EXPECT_EQ(application.disconnect(), done);
  });
}

TEST_F(FirstConnects, LeaveNoPasswordInAnyRecord) {
  inOwnProcess([] {
    setenv("ZVT_TRACE", ("on,detail,data=-1,file=" + dataDirectory().file("trace")).c_str(), 1);
    // This one takes the logon's password as it is. The user is long enough to push it into SPX's second
    // piece.
    const std::string user(600, 'u');
    standin::QueueManager queueManager(
        onAllLinks({.level = 12,
                    .user = user,
                    .password = "Qz7logon",
                    .links = {.luUser = "alice", .luPassword = "Qz7partner"}}));
    for (const auto& transport : {netbios, spx, lu62}) {
      configure(std::string(transport.stanza) + ":\nCommsTraceBufferSize=100000\n");
      Application application(queueManager);
      useTransport(&application.definition, transport);
      fillField(application.definition.UserIdentifier, "alice");
      fillField(application.definition.Password, "Qz7partner");
      application.logOnAs(user, "Qz7logon");
      ASSERT_EQ(application.connect(), done) << errorLog();
      queueManager.failNext(standin::Step::commit, {.edit = [](standin::Bytes& reply) { reply[0] = 'X'; }});
      EXPECT_EQ(application.commit(), failed(2009));
      application.disconnect();
    }
    std::string all;
    for (const auto& file : std::filesystem::recursive_directory_iterator(dataDirectory().path()))
      if (file.is_regular_file())
        all += dataDirectory().read(file.path().string().substr(dataDirectory().path().size()));
    for (const char* expected : {"SNA userid is alice", "Dump of Transmission Segment Header"})
      EXPECT_NE(all.find(expected), std::string::npos) << expected;
    for (const char* secret : {"Qz7", "517a37", "517A37"})
      EXPECT_EQ(all.find(secret), std::string::npos) << secret;
  });
}

TEST_F(Connects, FindAnLu62PartnerThroughSideInformation) {
  standin::QueueManager queueManager(onAllLinks());
  dataDirectory().write("links/side-information",
                        "Destination:\nName=OTHER\nPartnerLU=OTHER.LU\nTPName=QM1\n"
                        "Destination:\nName=ORDERS\nPartnerLU=LOCAL.LU\nMode=BATCH\nTPName=QM1\n");
  setenv("KXSERVER", "CH/LU62/ORDERS", 1);
  Application application(queueManager);
  KXCONN("", &application.hconn, &application.answer.compCode, &application.answer.reason);
  unsetenv("KXSERVER");
  EXPECT_EQ(application.answer, done) << errorLog();
  EXPECT_EQ(application.disconnect(), done);
}

TEST(SpxAddresses, AreReadInHexadecimalOrRefused) {
  const std::pair<const char*, const char*> cases[] = {
      {"00000001.00A0C9123456(5E87)", "00000001.00A0C9123456 5E87"},
      {"c9123456 and more", "00000000.0000C9123456 5E86"},
      {"0xA.1(0x1f)", "0000000A.000000000001 001F"},
      {"123456789.1", "refused"},
      {"1.1234567890123", "refused"},
      {"1(12345)", "refused"},
      {"1.0x1", "refused"},
      {"host(1414)", "refused"},
      {"1(-1)", "refused"},
      {"1()", "refused"},
  };
  for (const auto& [text, expected] : cases) {
    const auto address = kx::parseSpxAddress(text, 0x5E86);
    char socket[8] = "";
    if (address) std::snprintf(socket, sizeof socket, " %02X%02X", address->Socket[0], address->Socket[1]);
    EXPECT_EQ(address ? kx::spxAddressText(*address) + socket : "refused", expected) << text;
  }
}

}  // namespace
