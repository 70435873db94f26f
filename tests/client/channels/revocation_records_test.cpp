/*
 * Lists of LDAP servers and of responder URLs are put into a channel table and read back through
 * the same open file. The tests write with the two put calls and compare what the get calls
 * return, together with the notes on description and time. One test looks at the bytes on disk to
 * see that the logon is not there in plain text. The last one spoils the content held in memory
 * and asks only that reading stays within the list it was given.
 */
#include "lib/client/channels/revocation_records.h"

#include <gtest/gtest.h>

#include <cstring>
#include <ctime>
#include <random>

#include "lib/client/channels/stored_definition.h"
#include "tests/client/channels/table_fixture.h"

namespace {

// Each copy stops at the size of its field, so a text that fills the field gets no closing zero.
// All other bytes stay zero, which lets entries be compared byte for byte.
kx::rfiLdapCrlEntry crlEntry(std::string_view server, std::string_view user, std::string_view password) {
  kx::rfiLdapCrlEntry entry{};
  server.copy(entry.ConnectionName, sizeof entry.ConnectionName);
  entry.AuthInfoType = 1;
  user.copy(entry.LdapUserName, sizeof entry.LdapUserName);
  password.copy(entry.LdapPassword, sizeof entry.LdapPassword);
  return entry;
}

kx::OcspUrl ocspUrl(std::string_view text) {
  kx::OcspUrl url{};
  text.copy(url.data(), url.size());
  return url;
}

class RevocationRecords : public TableFixture {
 protected:
  std::unique_ptr<kx::rfiFILE> file_ = open(kx::TableUse::update);
  // Starts at a value that no test expects, so that a get call which leaves the count alone is
  // noticed.
  std::size_t count_ = 99;
};

TEST_F(RevocationRecords, KeepLdapServersWithTheirLogonProtected) {
  const std::string description = "servers" + std::string(57, ' ');
  const std::string longPassword(32, 'p');
  const kx::rfiLdapCrlEntry given[] = {crlEntry("ldap(389)", "user", ""),
                                       crlEntry("", "cn=a longer name", longPassword)};
  // The logon is protected in the record only: the caller's entries must still hold their plain
  // text after the put.
  const std::string before(reinterpret_cast<const char*>(given), sizeof given);
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), given, description.c_str()));
  EXPECT_EQ(before, std::string(reinterpret_cast<const char*>(given), sizeof given));

  const std::string bytes = directory_.read("table");
  EXPECT_EQ(std::string::npos, bytes.find("user"));
  EXPECT_EQ(std::string::npos, bytes.find("pppppp"));
  const std::size_t record = bytes.find("{000SSL_CRL_DATA000}");
  // Places count from the key. The word at 1640 is the length of ldap(389), which is 9. After its
  // 4 bytes, the 9 letters and 8 more bytes comes the length of the user.
  EXPECT_EQ(9, bytes[record + 1640]);
  EXPECT_EQ(8, bytes[record + 1640 + 4 + 9 + 8]) << "four characters take eight bytes";

  kx::rfiLdapCrlEntry entries[10];
  kx::RevocationNotes notes;
  ASSERT_EQ(0, kx::rfiGetCRLData(file_.get(), entries, &count_, &notes));
  ASSERT_EQ(2U, count_);
  EXPECT_EQ(before, std::string(reinterpret_cast<const char*>(entries), sizeof given));
  EXPECT_EQ(description, std::string(notes.Description, 64));
  // The time in the notes is in microseconds, the clock's in seconds.
  EXPECT_NEAR(static_cast<double>(std::time(nullptr)), static_cast<double>(notes.AlterationTime / 1000000),
              60);

  // With room for one of two entries the count goes from 2 to 0, not to the number that would have
  // fitted.
  EXPECT_EQ(kx::tableListTooSmall, kx::rfiGetCRLData(file_.get(), {entries, 1}, &count_));
  EXPECT_EQ(0U, count_);
}

TEST_F(RevocationRecords, KeepResponderUrls) {
  const kx::OcspUrl given[] = {ocspUrl("http://one and more"), ocspUrl(std::string(256, 'u'))};
  ASSERT_EQ(0, kx::rfiPutOCSPData(file_.get(), given, nullptr));
  kx::OcspUrl urls[3];
  kx::RevocationNotes notes;
  ASSERT_EQ(0, kx::rfiGetOCSPData(file_.get(), urls, &count_, &notes));
  ASSERT_EQ(2U, count_);
  EXPECT_STREQ("http://one", urls[0].data());
  EXPECT_EQ(given[1], urls[1]);
  EXPECT_EQ(std::string(64, ' '), std::string(notes.Description, 64));
  EXPECT_EQ(kx::tableListTooSmall, kx::rfiGetOCSPData(file_.get(), {urls, 1}, &count_));
}

TEST_F(RevocationRecords, AreReplacedAndRemovedOneWithoutTheOther) {
  const kx::rfiLdapCrlEntry servers[] = {crlEntry("one", "", ""), crlEntry("two", "", "")};
  const kx::OcspUrl urls[] = {ocspUrl("http://responder")};
  ASSERT_EQ(0, kx::rfiPutOCSPData(file_.get(), urls, nullptr));
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), servers, nullptr));
  // A put replaces the whole list: one server is left, not three.
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), {servers, 1}, nullptr));
  kx::rfiLdapCrlEntry entries[2];
  ASSERT_EQ(0, kx::rfiGetCRLData(file_.get(), entries, &count_));
  EXPECT_EQ(1U, count_);
  // An empty list removes the servers, and removing them twice is no error. The URLs stay, as the
  // last read shows.
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), {}, nullptr));
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), {}, nullptr)) << "there is none any more";
  kx::RevocationNotes notes;
  ASSERT_EQ(0, kx::rfiGetCRLData(file_.get(), entries, &count_, &notes));
  EXPECT_EQ(0U, count_);
  // Without servers there is no record to take a time from, and the notes give that of the table.
  EXPECT_EQ(kx::rfiGetFileTime(*file_), notes.AlterationTime);
  kx::OcspUrl read[1];
  ASSERT_EQ(0, kx::rfiGetOCSPData(file_.get(), read, &count_));
  EXPECT_EQ(1U, count_);
}

TEST_F(RevocationRecords, MutatedOnesAreReadWithoutHarm) {
  const kx::rfiLdapCrlEntry servers[] = {crlEntry("one", "user", "word"), crlEntry("two", "", "")};
  const kx::OcspUrl urls[] = {ocspUrl("http://responder"), ocspUrl("http://second")};
  ASSERT_EQ(0, kx::rfiPutCRLData(file_.get(), servers, nullptr));
  ASSERT_EQ(0, kx::rfiPutOCSPData(file_.get(), urls, nullptr));
  const std::string sound = file_->content;
  std::mt19937 random(1);
  for (int round = 0; round < 10000; ++round) {
    file_->content = sound;
    // The changes keep the size of the content, so the segments noted in the records stay right in
    // every round. A record begins 20 bytes after its segment.
    for (const kx::TableRecord& record : file_->records) {
      for (int change = 0; change < 2; ++change) {
        constexpr std::size_t places[] = {20, 1492, 1636, 1640, 1644, 1648, 1652, 1656, 1672};
        // Half of the words are below 2000, close to real lengths; the others can be anything in
        // 32 bits, so that sums may overflow, too.
        const std::uint32_t word = random() % 2 == 0 ? random() : random() % 2000;
        std::memcpy(file_->content.data() + record.segment + 20 + places[random() % std::size(places)], &word,
                    4);
      }
    }
    kx::rfiLdapCrlEntry entries[3];
    kx::OcspUrl read[3];
    kx::rfiGetCRLData(file_.get(), entries, &count_);
    EXPECT_LE(count_, 3U);
    kx::rfiGetOCSPData(file_.get(), read, &count_);
    EXPECT_LE(count_, 3U);
  }
}

}  // namespace
