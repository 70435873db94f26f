/*
 * Tests how a channel definition that an application hands in is checked, copied, compared and
 * traced. Most tests start from one valid client definition, change some fields and pass it to the
 * check or the copy. Failures are read from the work area's Error, whose first two texts hold the
 * name and the value of the wrong field. The copies are examined after the application's memory
 * has changed or gone, because they must stand on their own.
 */
#include "lib/client/channels/channel_definition.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"

namespace {

// Passes the check as it stands, as the first case of TheFirstWrongFieldIsNamed shows, so an error
// comes from what a test changes in it.
KXCD clientDefinition() {
  KXCD cd = KXCD_DEFAULT;
  cd.Version = KXCD_LAST_VERSION;
  cd.ChannelType = KXCHT_CLIENT_CONNECTION;
  std::strcpy(cd.ChannelName, "APP.SVRCONN");
  std::strcpy(cd.ConnectionName, "host(1414)");
  return cd;
}

class ChannelDefinitions : public testing::Test {
 protected:
  // Gives the definition as an application of that version does: the structure ends with its last field.
  std::unique_ptr<kx::ChannelDefinition> copy(KXCD cd, std::int32_t version = KXCD_LAST_VERSION) {
    cd.Version = version;
    const std::size_t length = kx::nativeLength<KXCD>(version);
    // The block ends where the structure of that version ends, so reading a later field would
    // leave the allocation. It is freed on return, so the copy must not point into it.
    const std::unique_ptr<char[]> given(new char[length]);
    std::memcpy(given.get(), &cd, length);
    std::unique_ptr<kx::ChannelDefinition> definition;
    // An ASSERT cannot stand in a function that returns a value. Callers must expect null after a
    // failure.
    EXPECT_EQ(0, kx::copyChannelDefinition(&work_, *reinterpret_cast<const KXCD*>(given.get()), &definition));
    return definition;
  }

  kx::Work work_;
};

TEST_F(ChannelDefinitions, TheFirstWrongFieldIsNamed) {
  // An empty field name means that the definition is good. When two fields are wrong, the case
  // fixes which is found first: with MaxMsgLength -1 and TransportType 7 it is TransportType. A
  // list is named without the index, and the value is that of the wrong element, so HdrCompList[1]
  // = 1 gives "1".
  const struct {
    void (*change)(KXCD& cd);
    const char* field;
    const char* value;
  } cases[] = {
      {[](KXCD&) {}, "", ""},
      {[](KXCD& cd) { cd.BatchSize = cd.SeqNumberWrap = 0; }, "", ""},  // not looked at for clients
      {[](KXCD& cd) { cd.SSLPeerNameLength = 1025; }, "SSLPeerNameLength", "1025"},
      {[](KXCD& cd) { cd.SSLPeerNameLength = 10; }, "SSLPeerNameLength", "10"},
      {[](KXCD& cd) { cd.SSLPeerNamePtr = reinterpret_cast<char*>(0x10); }, "SSLPeerNamePtr", "0x10"},
      {[](KXCD& cd) { std::memset(cd.ChannelName, ' ', 20); }, "ChannelName", "0"},
      {[](KXCD& cd) { cd.MaxMsgLength = -1, cd.TransportType = 7; }, "TransportType", "7"},
      {[](KXCD& cd) { cd.ChannelType = KXCHT_SENDER, cd.BatchSize = 0; }, "BatchSize", "0"},
      {[](KXCD& cd) { cd.ChannelType = 77, cd.SeqNumberWrap = 99; }, "SeqNumberWrap", "99"},
      {[](KXCD& cd) { cd.ChannelType = KXCHT_CLUSTER_SENDER, cd.NetworkPriority = 10; }, "NetworkPriority",
       "10"},
      {[](KXCD& cd) { cd.MsgExitsDefined = 2; }, "MsgExitPtr", "(nil)"},
      {[](KXCD& cd) { cd.SendExitsDefined = 101; }, "SendExitsDefined", "101"},
      {[](KXCD& cd) { cd.ChannelMonitoring = -3; }, "", ""},
      {[](KXCD& cd) { cd.ChannelMonitoring = -1; }, "ChannelMonitoring", "-1"},
      {[](KXCD& cd) { cd.HdrCompList[1] = 1; }, "HdrCompList", "1"},
      {[](KXCD& cd) { cd.MsgCompList[3] = KXCOMPRESS_ANY; }, "MsgCompList", "268435455"},
      {[](KXCD& cd) { cd.ChannelType = KXCHT_SERVER_CONNECTION, cd.MsgCompList[3] = KXCOMPRESS_ANY; }, "",
       ""},
      {[](KXCD& cd) { cd.ConnectionAffinity = 2; }, "ConnectionAffinity", "2"},
  };
  for (const auto& testCase : cases) {
    KXCD cd = clientDefinition();
    testCase.change(cd);
    // Cleared so that the texts compared below cannot be those of the case before.
    work_.Error = {};
    const bool wrong = *testCase.field != '\0';
    EXPECT_EQ(wrong ? kx::wrongDefinitionField : 0, kx::rcdCheckChannelDef(&work_, &cd));
    EXPECT_STREQ(testCase.field, work_.Error.Texts[0]);
    EXPECT_STREQ(testCase.value, work_.Error.Texts[1]) << testCase.field;
    // The check writes into the definition it is given, even when it finds a wrong field.
    EXPECT_EQ(std::string(48, ' '), std::string(cd.QMgrName, 48)) << "texts are padded in any case";
  }
}

TEST_F(ChannelDefinitions, OfEveryVersionAreCopiedAsFarAsTheyReach) {
  // Fills DefReconnect for structures that end before that field. From version 10 on the field is
  // given, and its KXDEFRECONNECT_NO wins over this setting.
  work_.Configuration.DefRecon = KXCNO_RECONNECT_Q_MGR;
  KXCD given = clientDefinition();
  std::strcpy(given.CertificateLabel, "label");
  given.SharingConversations = 3;
  given.HeartbeatInterval = 7;
  for (std::int32_t version = 1; version <= KXCD_LAST_VERSION; ++version) {
    const auto copied = copy(given, version);
    ASSERT_NE(nullptr, copied);
    EXPECT_EQ(KXCD_LAST_VERSION, copied->Cd.Version);
    // A field newer than the given version takes its default: version 3 ends before
    // HeartbeatInterval and gets 300, version 4 brings the 7.
    EXPECT_EQ(version >= 4 ? 7 : 300, copied->Cd.HeartbeatInterval);
    EXPECT_EQ(version >= 9 ? 3 : 10, copied->Cd.SharingConversations);
    EXPECT_EQ(version >= 10 ? KXDEFRECONNECT_NO : KXDEFRECONNECT_QUEUE_MANAGER, copied->Cd.DefReconnect);
    EXPECT_STREQ(version >= 11 ? "label" : "", copied->Cd.CertificateLabel);
  }
  // These lie on both sides of the valid versions. They go to the function directly because copy()
  // expects success and needs a length for the version.
  for (const std::int32_t version : {0, 12}) {
    std::unique_ptr<kx::ChannelDefinition> none;
    given.Version = version;
    EXPECT_EQ(kx::wrongDefinitionField, kx::copyChannelDefinition(&work_, given, &none));
    EXPECT_EQ(nullptr, none);
    EXPECT_STREQ("Version", work_.Error.Texts[0]);
  }
}

TEST_F(ChannelDefinitions, OwnWhatTheApplicationsLeadTo) {
  KXCD given = clientDefinition();
  // Three slots of 10 characters, matched by position with three of 4 in userData. The second name
  // begins with a blank and counts as empty, so it is dropped together with its data "skip".
  // "three" keeps "thr" and does not move up to the data of the dropped slot.
  std::string names =
      std::string("one") + std::string(7, ' ') + " hidden   " + "three" + std::string(5, '\0');
  std::string userData = "    skipthr ";
  std::string peerName = "CN=partner";
  std::string userId(100, 'u');
  given.ExitNameLength = 10;
  given.ExitDataLength = 4;
  given.SendExitsDefined = 3;
  given.SendExitPtr = names.data();
  given.SendUserDataPtr = userData.data();
  // A single exit stands in the structure itself, without a list. The copy turns it into a list of
  // one and sets MsgExitsDefined to 1.
  std::strcpy(given.MsgExit, "lib(single)");
  std::strcpy(given.MsgUserData, "data");
  given.SSLPeerNamePtr = peerName.data();
  given.SSLPeerNameLength = 10;
  given.LongMCAUserIdPtr = userId.data();
  given.LongMCAUserIdLength = 100;
  const auto copied = copy(given);
  // A copy that had kept the pointers would now show question marks.
  names.assign(names.size(), '?');
  peerName.assign(peerName.size(), '?');

  const std::vector<kx::ChannelExit> send = {{"one", ""}, {"three", "thr"}};
  const std::vector<kx::ChannelExit> message = {{"lib(single)", "data"}};
  EXPECT_EQ(send, copied->Exits.Send);
  EXPECT_EQ(message, copied->Exits.Message);
  EXPECT_EQ(1, copied->Cd.MsgExitsDefined);
  EXPECT_EQ("CN=partner", copied->TlsPeerName);
  EXPECT_EQ(10, copied->Cd.SSLPeerNameLength);
  // Of the 100 characters given, 64 are kept.
  EXPECT_EQ(std::string(64, 'u'), copied->LongMCAUserId);
  // The pointers are cleared although the length stays, so nobody can follow them into the
  // application's memory. The texts are in TlsPeerName and Exits.
  EXPECT_EQ(nullptr, copied->Cd.SSLPeerNamePtr);
  EXPECT_EQ(nullptr, copied->Cd.SendExitPtr);
}

TEST_F(ChannelDefinitions, AreTheSameByContent) {
  // The strings given here end with the call, so the comparison can rest only on what the copy
  // took over.
  const auto make = [&](std::string peerName, std::string exitName) {
    KXCD given = clientDefinition();
    given.SSLPeerNamePtr = peerName.data();
    given.SSLPeerNameLength = static_cast<std::int32_t>(peerName.size());
    // Fills the slot with NULs up to its full length, since the copy reads a whole slot and not up
    // to the first NUL of a short string.
    exitName.resize(KX_EXIT_NAME_LENGTH);
    std::string userData(KX_EXIT_DATA_LENGTH, ' ');
    given.ReceiveExitsDefined = 1;
    given.ReceiveExitPtr = exitName.data();
    given.ReceiveUserDataPtr = userData.data();
    return copy(given);
  };
  const auto first = make("CN=a", "exit");
  EXPECT_TRUE(kx::sameChannelDefinition(*first, *make("CN=a", "exit")));
  EXPECT_FALSE(kx::sameChannelDefinition(*first, *make("CN=b", "exit")));
  EXPECT_FALSE(kx::sameChannelDefinition(*first, *make("CN=a", "other")));
  auto other = make("CN=a", "exit");
  other->Cd.HeartbeatInterval = 1;
  EXPECT_FALSE(kx::sameChannelDefinition(*first, *other));
}

TEST_F(ChannelDefinitions, AreTracedWithoutTheirSecrets) {
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  std::memcpy(definition.Cd.UserIdentifier, "aaaaaaaaaaaa", 12);
  std::memcpy(definition.Cd.Password, "bbbbbbbbbbbb", 12);
  std::memcpy(definition.Cd.RemotePassword, "cccccccccccc", 12);
  std::memcpy(definition.Cd.ChannelName, "shown", 5);
  std::string lines;
  kx::setTraceSink([&](std::string_view line) { lines.append(line).append("\n"); });
  kx::traceChannelDefinition("rrxCHANNEL", definition.Cd);
  // The sink refers to the local lines, so it must be gone before they are.
  kx::setTraceSink({});
  // Shows that something was traced at all; without it the search for secrets would also succeed
  // on an empty text.
  EXPECT_NE(std::string::npos, lines.find("shown"));
  for (const char* secret : {"aaa", "bbb", "ccc"}) EXPECT_EQ(std::string::npos, lines.find(secret)) << lines;
}

}  // namespace
