/*
 * Checks that TLS options are copied in depth and compared by content. The input imitates an older
 * program, whose shorter records lead to user names by offsets instead of pointers. Each copy is
 * checked after its source was overwritten or destroyed, so it cannot lean on the caller's memory.
 */
#include "lib/client/connection/tls_options.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>

#include "platform/utilities/structure_lengths.h"
#include "tests/client/connection/connect_fixture.h"

namespace kx {
namespace {

// Records of the first version, as an older program lays them out: one directly after the other, with the
// user names behind them.
struct OlderApplication {
  // This is the length of a version 1 record, and the step from one record to the next. Indexing
  // the block as an array of today's structure would miss the second record.
  static constexpr std::size_t recordLength = nativeLength<KXAIR>(1);
  KXSCO options = KXSCO_DEFAULT;
  alignas(KXAIR) char records[2 * recordLength];
  char users[2][4] = {{'a', 'n', 'n', 'a'}, {'b', 'e', 'r', 't'}};

  OlderApplication() {
    options.AuthInfoRecCount = 2;
    // Offsets count from the start of the options, which are the first member, so the offset
    // within this structure serves as it is.
    options.AuthInfoRecOffset = offsetof(OlderApplication, records);
    for (int i = 0; i < 2; ++i) {
      KXAIR record = KXAIR_DEFAULT;
      setField(record.ConnectionName, i == 0 ? "first" : "second");
      std::ranges::fill(record.LdapPassword, '~');
      record.LdapUserNameLength = sizeof users[i];
      // Counts from the record that holds it. For the second one this is users + 4 - records -
      // recordLength, which leads from records + recordLength to "bert".
      record.LdapUserNameOffset = offsetof(OlderApplication, users) + i * sizeof users[i] -
                                  offsetof(OlderApplication, records) - i * recordLength;
      std::memcpy(records + i * recordLength, &record, recordLength);
    }
  }
};

TEST(TlsOptions, AreCopiedWithAllThatTheyLeadTo) {
  auto application = std::make_unique<OlderApplication>();
  std::unique_ptr<TlsOptions> copy;
  ASSERT_EQ(rccvCopySCO(application->options, &copy), 0);
  std::ranges::fill(application->records, '?');
  std::ranges::fill(application->users[0], '?');

  EXPECT_EQ(copy->Options.SuiteBPolicy[0], KXSUITE_B_NONE);
  const KXAIR* records = copy->Options.AuthInfoRecPtr;
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(records[i].Version, 2);
    EXPECT_EQ(std::string(records[i].ConnectionName, 6), i == 0 ? "first " : "second");
    EXPECT_EQ(std::string(records[i].LdapUserNamePtr, records[i].LdapUserNameLength),
              i == 0 ? "anna" : "bert");
    // A version 1 record has no such field, so the copy, now of version 2, must show it empty.
    EXPECT_EQ(records[i].OCSPResponderURL[0], '\0');
  }
}

TEST(TlsOptions, AreComparedByWhatTheySay) {
  const auto copyOf = [](auto change) {
    OlderApplication application;
    change(application);
    std::unique_ptr<TlsOptions> copy;
    EXPECT_EQ(rccvCopySCO(application.options, &copy), 0);
    return copy;
  };
  const auto first = copyOf([](auto&) {});
  const auto same = copyOf([](auto&) {});
  EXPECT_TRUE(rcafSameTlsOptions(first->Options, same->Options));
  const auto otherRepository = copyOf([](auto& application) { application.options.KeyRepository[0] = 'x'; });
  EXPECT_FALSE(rcafSameTlsOptions(first->Options, otherRepository->Options));
  // Changes "bert" to "xert", which only a comparison that follows the records to their user names
  // can notice.
  const auto otherUser = copyOf([](auto& application) { application.users[1][0] = 'x'; });
  EXPECT_FALSE(rcafSameTlsOptions(first->Options, otherUser->Options));
  const auto newer = copyOf([](auto& application) {
    application.options.Version = 5;
    application.options.FipsRequired = 1;
  });
  EXPECT_FALSE(rcafSameTlsOptions(newer->Options, first->Options));
}

}  // namespace
}  // namespace kx
