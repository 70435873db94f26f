/*
 * Checks two records that are filled from data owned by others: the issuer name in a session's
 * status entry, and the TLS options saved for the process. The first test hangs a session on the
 * shared work area, allocates its entry and saves the peer's name twice. The second copies options
 * into conversationTotals, spoils the source and then clears the copy with a null pointer.
 */
#include "lib/client/records/channel_status.h"

#include <gtest/gtest.h>

#include <mutex>

#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/session/session_attributes.h"
#include "tests/client/session/session_fixture.h"

namespace {

using ChannelStatus = SessionTest;

TEST_F(ChannelStatus, ShowsThePartnersCertificateName) {
  kx::RSES session;
  session.Definition = &definition;
  work->pSess = &session;
  ASSERT_EQ(0, kx::rscAllocStatusEntry(&definition, &session.StatusEntry, work));
  std::string name(300, 'n');
  session.PartnerIssuerName = name.data();
  // 300 characters exceed the field and are cut to 256. The following 10 have to be padded with
  // blanks, or the rest of the longer name would still show.
  for (const std::uint32_t length : {300, 10}) {
    session.PartnerIssuerNameLength = length;
    kx::rssSavePeerField(work);
    const std::string shown(session.StatusEntry->PartnerIssuerName, 256);
    EXPECT_EQ(std::string(std::min(length, 256U), 'n'), shown.substr(0, shown.find(' ')));
  }
  kx::rscFreeStatusEntry(session.StatusEntry);
  // The work area outlives this local session, so it must not keep the pointer.
  work->pSess = nullptr;
}

// The process keeps its own copy of everything that the application's options lead to.
TEST_F(ChannelStatus, KeepsTheTlsOptionsOfTheProcess) {
  // The first record ends where OCSPResponderURL would begin, so a copy that took both for the
  // full size would read into the second.
  struct {
    KXSCO options = KXSCO_DEFAULT;
    struct {
      char record[offsetof(KXAIR, OCSPResponderURL)];
    } first;
    KXAIR second = KXAIR_DEFAULT;
    char name[6] = "admin";
  } given;
  KXAIR first = KXAIR_DEFAULT;
  // The offset counts from the start of its record, not from that of the options.
  first.LdapUserNameOffset =
      static_cast<std::int32_t>(offsetof(decltype(given), name) - offsetof(decltype(given), first));
  first.LdapUserNameLength = 5;
  std::memcpy(given.first.record, &first, sizeof given.first);
  given.second.Version = 2;
  given.second.LdapUserNameLength = 0;
  std::strcpy(given.second.OCSPResponderURL, "http://responder");
  given.options.Version = 5;
  given.options.AuthInfoRecCount = 2;
  given.options.AuthInfoRecOffset = offsetof(decltype(given), first);

  ASSERT_EQ(0, kx::rmsCopySslOptions(work, &given.options));
  // Overwrites the source, so a copy that still pointed there would show question marks instead of
  // "admin".
  std::memset(given.name, '?', sizeof given.name);
  const auto& copy = *kx::conversationTotals.SavedSslOptions;
  EXPECT_EQ(0, copy.AuthInfoRecOffset);
  EXPECT_EQ("admin", std::string(copy.AuthInfoRecPtr[0].LdapUserNamePtr, 5));
  EXPECT_EQ(0, copy.AuthInfoRecPtr[0].LdapUserNameOffset);
  EXPECT_EQ(nullptr, copy.AuthInfoRecPtr[1].LdapUserNamePtr);
  EXPECT_STREQ("http://responder", copy.AuthInfoRecPtr[1].OCSPResponderURL);

  EXPECT_EQ(0, kx::rmsCopySslOptions(work, nullptr));
  EXPECT_EQ(nullptr, kx::conversationTotals.SavedSslOptions);
}

}  // namespace
