/*
 * Checks how a connect finds another connection to share or to wait for, and how a record stays
 * usable while others work with it. A successful find counts the user in SharingConnects and
 * rccEndSharingConnect takes that back, so the two have to be paired; a disconnect waits for the
 * last user. The fixture makes two connections that could share, and the tests change their flags,
 * options and class from there.
 */
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/records/connection_identifier.h"

#include <atomic>
#include <thread>

#include "tests/client/connection/client_thread.h"

namespace kx {
namespace {

constexpr std::uint32_t options = KXCNO_HANDLE_SHARE_NO_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE;
constexpr std::int32_t convClass = 7;

class ConnectionSharing : public testing::Test {
 protected:
  ConnectionSharing()
      : work_(useClient()), seeker_(connect(work_, options)), other_(connect(work_, options)) {
    seeker_->ConvClassNumber = other_->ConvClassNumber = convClass;
  }
  ~ConnectionSharing() override {
    for (const RKXC* connection : {seeker_, other_}) disconnect(work_, connection->Hconn);
  }

  Work* work_;
  RKXC* seeker_;
  RKXC* other_;
};

TEST_F(ConnectionSharing, FindsWhatTheStateOfAConnectionAllows) {
  enum Use { none, share, waitFor };
  // The defaults fit the seeker, so each row shows what one difference does. An established
  // connection can be shared, and one that is still connecting can be waited for.
  const struct {
    std::uint32_t flags;
    Use use;
    std::uint32_t connectOptions = options;
    std::int32_t inClass = convClass;
  } cases[] = {
      {connEstablished, share},
      {connConnecting, waitFor},
      {0, none},
      {connEstablished | connBroken, none},
      {connEstablished | connQuiescing, none},
      {connEstablished | connReconnecting, none},
      {connConnecting | connDeleting, none},
      {connEstablished, none, options & ~KXCNO_ALL_CONVERSATIONS_SHARE},
      {connEstablished, none, options, convClass + 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    other_->Flags = c.flags;
    other_->ConnectOptions = c.connectOptions;
    other_->ConvClassNumber = c.inClass;
    RKXC *toShare = nullptr, *toWaitFor = nullptr;
    rccFindShareableConnection(seeker_, &toShare, &toWaitFor);
    EXPECT_EQ(toShare, c.use == share ? other_ : nullptr);
    EXPECT_EQ(toWaitFor, c.use == waitFor ? other_ : nullptr);
    // Both kinds of find count as a use, which has to be ended before the next row expects 0 or 1
    // again.
    EXPECT_EQ(other_->SharingConnects, c.use == none ? 0 : 1);
    if (c.use != none) rccEndSharingConnect(other_);
  }
  other_->Flags = connEstablished;
}

// Each has found its first address closed, and others may be waiting for it.
TEST_F(ConnectionSharing, LetsNoTwoConnectsWaitForEachOther) {
  // The order matters: the seeker starts first, so the other may wait for it but not the reverse.
  // If both could wait, neither would ever finish.
  for (RKXC* connection : {seeker_, other_}) rccStartConnecting(connection);
  RKXC *toShare = nullptr, *toWaitFor = nullptr;
  rccFindShareableConnection(seeker_, &toShare, &toWaitFor);
  EXPECT_EQ(toWaitFor, nullptr);
  rccFindShareableConnection(other_, &toShare, &toWaitFor);
  ASSERT_EQ(toWaitFor, seeker_);  // it came first
  rccEndSharingConnect(seeker_);
  for (RKXC* connection : {seeker_, other_}) rccEndConnecting(connection, true);
}

TEST_F(ConnectionSharing, WakesWhoWaitsForAConnect) {
  rccStartConnecting(other_);
  // The flag appears when the seeker has been told to wait, so the connect cannot end before there
  // is someone to wake.
  std::thread connecting([&] {
    while ((other_->Flags & connOthersWait) == 0) std::this_thread::yield();
    rccEndConnecting(other_, true);
  });
  RKXC *toShare = nullptr, *toWaitFor = nullptr;
  rccFindShareableConnection(seeker_, &toShare, &toWaitFor);
  ASSERT_EQ(toWaitFor, other_);
  EXPECT_EQ(xcsWaitThreadEvent(toWaitFor->ConnectEvent, waitWithoutLimit), rcOk);
  EXPECT_EQ(other_->Flags, connEstablished);
  rccEndSharingConnect(toWaitFor);
  connecting.join();
}

TEST_F(ConnectionSharing, KeepsAConnectionUntilTheLastUserIsDone) {
  // The text has 23 characters and fills the 24 bytes with its terminator.
  const unsigned char identifier[24] = "queue manager gave this";
  RKXC* target = connect(work_, options);
  rccSetConnectionId(target, identifier);
  std::atomic<bool> found = false, finished = false;
  std::thread user([&, hconn = target->Hconn] {
    Outcome outcome;
    RKXC* used = rccFindSpiConnection(identifier, &outcome.compCode, &outcome.reason);
    EXPECT_EQ(outcome, done);
    found = true;
    while ((used->Flags & connDeleting) == 0) std::this_thread::yield();
    EXPECT_EQ(used->Hconn, hconn);
    finished = true;
    rccEndSharingConnect(used);
  });
  while (!found) std::this_thread::yield();
  // The user holds on until it sees connDeleting, so the disconnect has to set that flag first and
  // then wait. As finished is set before the use ends, it must be true on return.
  disconnect(work_, target->Hconn);
  EXPECT_TRUE(finished);
  user.join();

  Outcome outcome;
  EXPECT_EQ(rccFindSpiConnection(identifier, &outcome.compCode, &outcome.reason), nullptr);
  EXPECT_EQ(outcome, failed(KXRC_CONNECTION_ID_UNKNOWN));
}

TEST_F(ConnectionSharing, KnowsTheFirstIdentifierAfterAReconnection) {
  const unsigned char first[24] = "first", second[24] = "second";
  rccSetConnectionId(other_, first);
  // Under this flag a new identifier is kept beside the first one instead of replacing it, so both
  // lead to the connection.
  other_->Flags |= connReconnecting;
  rccSetConnectionId(other_, second);
  other_->Flags = connEstablished;
  for (const auto* identifier : {first, second}) {
    Outcome outcome;
    EXPECT_EQ(rccFindSpiConnection(identifier, &outcome.compCode, &outcome.reason), other_);
    rccEndSharingConnect(other_);
  }
}

}  // namespace
}  // namespace kx
