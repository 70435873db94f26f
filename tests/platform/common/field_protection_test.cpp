/*
 * Checks the in-place protection of fixed-size fields, with the built-in key, a caller's key and a
 * key read from a file. Saving and restoring must lead back to the same bytes, and a refused call
 * must leave the field as it was. The key file is named by an environment variable, which has to
 * be set before the first save or restore in the process.
 */
#include "platform/common/field_protection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>

#include "tests/temporary_directory.h"

namespace {

using Field = std::array<std::uint8_t, 24>;

// Six characters followed by 18 zero bytes, so the length is the multiple of eight that saving
// requires.
Field secretField() {
  Field field{};
  const std::string text = "secret";
  std::copy(text.begin(), text.end(), field.begin());
  return field;
}

// Pins the stored form. A change that alters these bytes would make fields saved earlier
// impossible to restore.
constexpr Field secretWithBuiltInKey = {0xC6, 0x9A, 0xFE, 0xEF, 0x2A, 0x82, 0xB9, 0xD3,
                                        0x09, 0x92, 0x36, 0xE1, 0xA0, 0x2A, 0x1F, 0xA6,
                                        0xA3, 0xF2, 0xF4, 0xCF, 0x81, 0x5E, 0xD7, 0x6F};

TEST(FieldProtection, TheStoredFormNeverChanges) {
  Field field = secretField();
  EXPECT_EQ(kx::rcOk, kx::xcsSaveData(field.data(), field.size()));
  EXPECT_EQ(secretWithBuiltInKey, field);
  EXPECT_EQ(kx::rcOk, kx::xcsRestoreData(field.data(), field.size()));
  EXPECT_EQ(secretField(), field);
}

TEST(FieldProtection, WithACallersKeyEachBlockStandsByItself) {
  constexpr std::uint8_t key[8] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
  // The field is two equal blocks of eight bytes and so is the result, which shows that a block
  // does not depend on the one before it.
  constexpr std::array<std::uint8_t, 16> expected = {0xD5, 0xD4, 0x4F, 0xF7, 0x20, 0x68, 0x3D, 0x0D,
                                                     0xD5, 0xD4, 0x4F, 0xF7, 0x20, 0x68, 0x3D, 0x0D};
  std::array<std::uint8_t, 16> field{};
  EXPECT_EQ(kx::rcOk, kx::xcsSaveDataEx(field.data(), field.size(), key, 0));
  EXPECT_EQ(expected, field);
  EXPECT_EQ(kx::rcOk, kx::xcsRestoreDataEx(field.data(), field.size(), key, 1));
  EXPECT_EQ((std::array<std::uint8_t, 16>{}), field);
}

TEST(FieldProtection, ALengthThatIsNoMultipleOfEightIsRefused) {
  Field field = secretField();
  // 23 is one short of three blocks; the refusal must come before the first block is changed.
  EXPECT_EQ(kx::rcBadLength, kx::xcsSaveData(field.data(), 23));
  EXPECT_EQ(secretField(), field);
}

// The key is read once a process, so each case has a process of its own.
void useKeyFile(const std::string& path) {
  setenv("ZVT_SAVE_KEY_FILE", path.c_str(), 1);
}

TEST(FieldProtection, AnotherKeyGivesAnotherForm) {
  const TemporaryDirectory directory;
  // Line ends and blanks around the 16 digits are accepted, and so are digits in mixed case.
  useKeyFile(directory.write("key", "\r\n 0123456789abcdEF \n"));
  Field field = secretField();
  EXPECT_EQ(kx::rcOk, kx::xcsSaveData(field.data(), field.size()));
  // Without this check, a key file that is silently ignored would pass, since the round trip works
  // with the built-in key too.
  EXPECT_NE(secretWithBuiltInKey, field);
  EXPECT_NE(secretField(), field);
  EXPECT_EQ(kx::rcOk, kx::xcsRestoreData(field.data(), field.size()));
  EXPECT_EQ(secretField(), field);
}

TEST(FieldProtection, AMalformedKeyIsNotReplacedByTheBuiltInOne) {
  const TemporaryDirectory directory;
  // The length is right and just the last character is no hexadecimal digit. Falling back to the
  // built-in key here would store fields under a key nobody asked for.
  useKeyFile(directory.write("key", "0123456789abcdeg"));
  Field field = secretField();
  EXPECT_EQ(kx::rcKeyUnusable, kx::xcsSaveData(field.data(), field.size()));
  EXPECT_EQ(kx::rcKeyUnusable, kx::xcsRestoreData(field.data(), field.size()));
  EXPECT_EQ(secretField(), field);
}

TEST(FieldProtection, AMissingKeyFileIsNotReplacedByTheBuiltInKey) {
  const TemporaryDirectory directory;
  // Naming a file that is not there is an error, unlike naming none.
  useKeyFile(directory.file("missing"));
  Field field = secretField();
  EXPECT_EQ(kx::rcKeyUnusable, kx::xcsSaveData(field.data(), field.size()));
  EXPECT_EQ(secretField(), field);
}

}  // namespace
