#include "platform/utilities/connect_options_copy.h"

#include <gtest/gtest.h>

#include <cstring>

namespace kx {
namespace {

struct Copied {
  KXCNO options;
  std::int32_t compCode = 0;
  std::int32_t reason = 0;
  explicit Copied(const KXCNO* application) { zutCopyCno(application, &options, &compCode, &reason); }
};

TEST(ConnectOptionsCopy, TakesOnlyWhatTheVersionHas) {
  KXCD definition = KXCD_DEFAULT;
  KXCSP parameters = KXCSP_DEFAULT;
  KXCNO application = KXCNO_DEFAULT;
  application.Options = KXCNO_HANDLE_SHARE_BLOCK;
  application.ClientConnPtr = &definition;
  application.SecurityParmsPtr = &parameters;
  for (const std::int32_t version : {1, 2, 5, 6}) {
    application.Version = version;
    const Copied copy(&application);
    EXPECT_EQ(copy.compCode, KXCC_OK);
    EXPECT_EQ(copy.options.Version, KXCNO_LAST_VERSION);
    EXPECT_EQ(copy.options.Options, KXCNO_HANDLE_SHARE_BLOCK);
    EXPECT_EQ(copy.options.ClientConnPtr, version >= 2 ? &definition : nullptr);
    EXPECT_EQ(copy.options.SecurityParmsPtr, version >= 5 ? &parameters : nullptr);
  }
  EXPECT_EQ(Copied(nullptr).options.Options, KXCNO_NONE);
}

TEST(ConnectOptionsCopy, FindsStructuresGivenByOffset) {
  struct {
    KXCNO options = KXCNO_DEFAULT;
    KXCD definition = KXCD_DEFAULT;
  } application;
  application.options.Version = 2;
  application.options.ClientConnOffset =
      reinterpret_cast<char*>(&application.definition) - reinterpret_cast<char*>(&application.options);

  const Copied copy(&application.options);
  EXPECT_EQ(copy.options.ClientConnPtr, &application.definition);
  EXPECT_EQ(copy.options.ClientConnOffset, 0);

  // Given both ways: the connect refuses it, so both stay to be seen.
  application.options.ClientConnPtr = &application.definition;
  EXPECT_EQ(Copied(&application.options).options.ClientConnOffset, application.options.ClientConnOffset);
}

TEST(ConnectOptionsCopy, RefusesWhatIsNoConnectOptions) {
  KXCNO wrong = KXCNO_DEFAULT;
  for (const std::int32_t version : {0, KXCNO_LAST_VERSION + 1}) {
    wrong.Version = version;
    EXPECT_EQ(Copied(&wrong).reason, KXRC_CONNECT_OPTIONS_INVALID);
  }
  wrong = KXCNO_DEFAULT;
  wrong.StrucId[0] = 'X';
  EXPECT_EQ(Copied(&wrong).reason, KXRC_CONNECT_OPTIONS_INVALID);
}

}  // namespace
}  // namespace kx
