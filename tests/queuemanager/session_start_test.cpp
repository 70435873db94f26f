/*
 * Checks the answers a client gets up to its connect, mostly byte by byte over a raw connection to
 * a queue manager that the test starts with the options it needs. The initial data come first,
 * then the user identifier with the authentication, and the connect request last, which is where a
 * refused user shows. A security exchange is forced by a fault set before the client connects. The
 * test of password protection needs no connection and calls the function directly.
 */
#include <gtest/gtest.h>

#include "tests/queuemanager/raw_session.h"

using raw::Bytes;
using standin::Step;

namespace {

// Both lengths are written twice, and the password follows the user without a gap. For "anna" and
// "secret" the segment has 62 bytes, with the user at 52 and the password at 56.
Bytes authentication(std::string_view user, std::string_view password) {
  Bytes bytes = raw::segment(10, 0x30, 52 + user.size() + password.size());
  raw::set(bytes, 28, "CAUT");
  raw::set(bytes, 32, 1);
  for (std::size_t at : {36, 44}) raw::set(bytes, at, static_cast<std::int32_t>(user.size()));
  for (std::size_t at : {40, 48}) raw::set(bytes, at, static_cast<std::int32_t>(password.size()));
  raw::set(bytes, 52, user);
  raw::set(bytes, 52 + user.size(), password);
  return bytes;
}

// Initial data that ask for no password protection, as over TLS.
Bytes unprotected() {
  Bytes bytes = raw::initialData();
  bytes[236] = 0;
  return bytes;
}

}  // namespace

TEST(SessionStart, LowersWhatTheClientProposes) {
  raw::Running running({.level = 9, .maxSegmentSize = 4096});
  raw::Client client(running.queueManager.port());
  Bytes answer = client.exchange(raw::initialData());
  EXPECT_EQ(answer.size(), 188u);
  EXPECT_EQ(answer[10], 0x02);
  EXPECT_EQ(answer[32], 9);
  EXPECT_EQ(answer[35], 0x08 | 0x04);
  EXPECT_EQ(raw::number(answer, 40), 4096);

  // The second proposal takes over the lowered level 9 and 4096 bytes and is cut to the 188 bytes
  // of the answer, so both flag bytes come back as 0.
  Bytes second = raw::initialData();
  second.resize(188);
  raw::set(second, 4, static_cast<std::int32_t>(htonl(188)));
  raw::set(second, 40, 4096);
  second[32] = 9;
  answer = client.exchange(second);
  EXPECT_EQ(answer[10], 0);
  EXPECT_EQ(answer[35], 0);
}

TEST(SessionStart, AcceptsOnlyItsUser) {
  raw::Running running({.user = "anna", .password = "secret"});
  for (std::string_view password : {"secret", "Secret"}) {
    raw::Client client(running.queueManager.port());
    EXPECT_EQ(client.exchange(unprotected()).at(236), 0);
    // Sent without waiting, because a user identifier gets no answer; the next answer is that to
    // the authentication.
    client.send(raw::userIdentifier());
    Bytes answer = client.exchange(authentication("anna", password));
    bool right = password == "secret";
    EXPECT_EQ(answer.size(), right ? 28u : 36u);
    EXPECT_EQ(answer[9], 5);
    EXPECT_EQ(answer[10], right ? 0 : 0x02);
    // The 28 bytes sent for the right password end before offset 32, so the reason is read just
    // for the wrong one.
    EXPECT_EQ(right ? 22 : raw::number(answer, 32), 22);
    EXPECT_EQ(raw::reason(client.exchange(raw::connectRequest())), right ? 0 : 2035);
  }
}

// Table and random bytes chosen so that the keys of the three passes are 0123456789ABCDEF, FEDCBA9876543210
// and 1122334455667788.
TEST(SessionStart, RemovesPasswordProtection) {
  const standin::PasswordTable table = {0x01 ^ 1, 0x23 ^ 1, 0x45 ^ 1, 0x67 ^ 1, 0x89 ^ 1, 0xAB ^ 1,
                                        0xCD ^ 1, 0xEF ^ 1, 0xFE ^ 1, 0xDC ^ 1, 0xBA ^ 1, 0x98 ^ 1,
                                        0x76 ^ 2, 0x54 ^ 2, 0x32 ^ 2, 0x10 ^ 2, 0x11 ^ 2, 0x22 ^ 2,
                                        0x33 ^ 2, 0x44 ^ 2, 0x55 ^ 2, 0x66 ^ 2, 0x77 ^ 2, 0x88 ^ 2};
  const std::uint8_t client[12] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
  const std::uint8_t own[12] = {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2};
  // The length 8 is given because the padding stays in the result, and a string made from the
  // literal alone would end at the first zero.
  EXPECT_EQ(standin::removeProtection("\xD6\xA9\xDB\xB0\xA0\x7D\x02\x26", table, client, own),
            std::string("secret\0\0", 8));
}

TEST(SessionStart, RunsASecurityExchange) {
  raw::Running running;
  running.queueManager.failNext(Step::initialData, {.securityMessage = Bytes{'h', 'i'}});
  raw::Client client(running.queueManager.port());
  // The length 2 stands at 28 and the text at 32, which makes 34 bytes. The client then replies
  // with 32 bytes, a message without text, and gets a segment of type 1 instead of another of type
  // 6.
  Bytes expected = raw::segment(6, 0x01, 34);
  raw::set(expected, 28, 2);
  raw::set(expected, 32, "hi");
  raw::expectBytes(client.exchange(raw::initialData()), expected);
  EXPECT_EQ(client.exchange(raw::segment(6, 0x01, 32)).at(9), 1);
}

// A client that proposes sharing reads a multicast part from then on, also when its socket is not shared.
TEST(SessionStart, RefusesSharingAndStillSendsMulticastParts) {
  raw::Running running({.conversationsPerSocket = 0});
  raw::Client client(running.queueManager.port());
  Bytes proposal = raw::initialData();
  raw::set(proposal, 156, 10);
  proposal[160] |= 0x02;
  Bytes answer = client.exchange(proposal);
  // Turning sharing down is not flagged as an error: byte 10 stays 0 and the number at 156 drops
  // from 10 to 0.
  EXPECT_EQ(answer[10], 0);
  EXPECT_EQ(raw::number(answer, 156), 0);
  EXPECT_EQ(answer[160], 0x0A);
  client.exchange(raw::connectRequest());
  Bytes open = raw::openRequest("Q", 0x10);
  Bytes reply = client.exchange(open);
  ASSERT_EQ(reply.size(), open.size() + 8);
  EXPECT_EQ(raw::text(reply, open.size(), 8), std::string(8, '\0'));
}
