/*
 * Checks that structures of the client interface survive the way to their wire form and back, in
 * each version that has a wire length. On the wire a pointer takes four bytes and is sent as
 * zeros, while natively it takes eight and may need filler in front, so offsets drift apart. The
 * tables of pointers give both offsets, and the typed tests use them to treat those places apart
 * from the plain bytes. Structures are filled with a byte pattern first, so that a shifted, lost
 * or overwritten field shows up in a comparison.
 */
#include "lib/wire/structure_wire_forms.h"

#include <gtest/gtest.h>
#include <kxclient/kxi.h>

#include <cstring>
#include <vector>

#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

struct Pointer {
  std::size_t wire, native;
  std::size_t fill = 0;  // bytes in front that only align it
};

// The general template has no body, so a structure added to the list of types needs its own table
// before the tests link.
template <typename Structure>
std::vector<Pointer> pointers();
template <>
std::vector<Pointer> pointers<KXPMO>() {
  return {{144, offsetof(KXPMO, PutMsgRecPtr)}, {148, offsetof(KXPMO, ResponseRecPtr)}};
}
template <>
std::vector<Pointer> pointers<KXOD>() {
  return {{192, offsetof(KXOD, ObjectRecPtr)},
          {196, offsetof(KXOD, ResponseRecPtr)},
          {336, offsetof(KXOD, ObjectString)},
          {356, offsetof(KXOD, SelectionString)},
          {376, offsetof(KXOD, ResolvedObjectString)}};
}
template <>
std::vector<Pointer> pointers<KXSD>() {
  // Wire offset 116 is no multiple of 8, so the native structure has 4 filler bytes before the
  // pointer. Where no fill is given, the pointer follows directly on the field before it.
  return {{116, offsetof(KXSD, ObjectString), 4},
          {136, offsetof(KXSD, SubName)},
          {156, offsetof(KXSD, SubUserData)},
          {268, offsetof(KXSD, SelectionString), 4},
          {292, offsetof(KXSD, ResolvedObjectString), 4}};
}
template <>
std::vector<Pointer> pointers<KXSTS>() {
  return {{224, offsetof(KXSTS, ObjectString)}, {244, offsetof(KXSTS, SubName)}};
}
template <>
std::vector<Pointer> pointers<KXCD>() {
  return {{1516, offsetof(KXCD, MsgExitPtr), 4},       {1520, offsetof(KXCD, MsgUserDataPtr)},
          {1524, offsetof(KXCD, SendExitPtr)},         {1528, offsetof(KXCD, SendUserDataPtr)},
          {1532, offsetof(KXCD, ReceiveExitPtr)},      {1536, offsetof(KXCD, ReceiveUserDataPtr)},
          {1540, offsetof(KXCD, ClusterPtr)},          {1560, offsetof(KXCD, LongMCAUserIdPtr)},
          {1564, offsetof(KXCD, LongRemoteUserIdPtr)}, {1680, offsetof(KXCD, SSLPeerNamePtr)}};
}

// No two neighbouring bytes are equal, and none is 0.
template <typename Structure>
Structure filled(std::int32_t version) {
  Structure structure;
  auto* bytes = reinterpret_cast<unsigned char*>(&structure);
  // The values run from 1 to 251 and repeat only after 251 bytes, so a field copied from a place
  // nearby does not match by chance.
  for (std::size_t i = 0; i < sizeof structure; ++i) bytes[i] = static_cast<unsigned char>(i * 7 % 251 + 1);
  // The version goes in last, as the pattern has overwritten it and the length depends on it.
  structure.Version = version;
  return structure;
}

template <typename Structure>
class WireFormTest : public testing::Test {};
using Structures = testing::Types<KXPMO, KXOD, KXSD, KXSTS, KXCD>;
TYPED_TEST_SUITE(WireFormTest, Structures);

TYPED_TEST(WireFormTest, EveryVersionGoesToTheWireAndBack) {
  // The loop ends at the first version without a wire length, so a newly supported version is
  // tested without a change here.
  for (std::int32_t version = 1; wireLength<TypeParam>(version) > 0; ++version) {
    SCOPED_TRACE(version);
    const TypeParam structure = filled<TypeParam>(version);
    const std::size_t end = wireLength<TypeParam>(version);
    // The buffer is 8 bytes longer than the form, but toWire is told of only 4 of them. It must
    // fill those with zeros and leave the last 4 as they are.
    std::vector<char> wire(end + 8, 'x');

    toWire(structure, wire.data(), end + 4);
    for (const Pointer& pointer : pointers<TypeParam>()) {
      // Pointers of later versions lie behind the end of this one and have no place on the wire.
      if (pointer.wire < end) {
        EXPECT_EQ(std::memcmp(&wire[pointer.wire], "\0\0\0\0", 4), 0) << pointer.wire;
      }
    }
    EXPECT_EQ(std::string(&wire[end], 8), std::string("\0\0\0\0xxxx", 8));

    TypeParam expected = structure;
    TypeParam back = readWire<TypeParam>(wire.data(), end);
    for (const Pointer& pointer : pointers<TypeParam>()) {
      // The pointer is copied out bytewise, and must be null after reading even though the
      // original held the pattern.
      void* address;
      std::memcpy(&address, reinterpret_cast<char*>(&back) + pointer.native, sizeof address);
      EXPECT_EQ(address, nullptr) << pointer.native;
      for (TypeParam* form : {&back, &expected})
        std::memset(reinterpret_cast<char*>(form) + pointer.native - pointer.fill, 0, pointer.fill + 8);
    }
    // Pointers and their filler were cleared on both sides, since the wire cannot carry them. What
    // remains must agree up to the native length of this version.
    EXPECT_EQ(std::memcmp(&back, &expected, nativeLength<TypeParam>(version)), 0);
  }
}

TYPED_TEST(WireFormTest, AReplyLeavesPointersAndWhatLiesBehindTheCallersVersionAlone) {
  for (std::int32_t version = 1; wireLength<TypeParam>(version) > 0; ++version) {
    SCOPED_TRACE(version);
    std::vector<char> wire(2000, 'x');  // as a reply of a later version
    TypeParam callers = filled<TypeParam>(version);
    const TypeParam before = callers;

    fromWire(wire.data(), wire.size(), callers);

    const auto same = [&](std::size_t place, std::size_t length) {
      return std::memcmp(reinterpret_cast<const char*>(&callers) + place,
                         reinterpret_cast<const char*>(&before) + place, length) == 0;
    };
    // The reply has other bytes in the place of the version, yet the caller's version must stand,
    // as it tells how much room the caller has.
    EXPECT_EQ(callers.Version, version);
    for (const Pointer& pointer : pointers<TypeParam>())
      EXPECT_TRUE(same(pointer.native, 8)) << pointer.native;
    const std::size_t end = nativeLength<TypeParam>(version);
    EXPECT_TRUE(same(end, sizeof(TypeParam) - end));
    // Without this, a fromWire that did nothing would pass the checks above.
    EXPECT_FALSE(same(0, end));
  }
}

TEST(WireForms, AReplyKeepsWhatOnlyTheFlowHadChanged) {
  const std::vector<char> wire(176, 'x');
  KXPMO callers = KXPMO_DEFAULT;
  callers.Version = 3;
  callers.Options = KXPMO_SYNCPOINT;
  callers.ContextHandle = 7;
  callers.PutMsgRecOffset = 200;
  callers.NewMsgHandle = 5;

  fromWire(wire.data(), wire.size(), callers);

  EXPECT_EQ(std::string(callers.StrucId, 4), KXPMO_STRUC_ID);
  // These fields hold the caller's input, so the x bytes of the reply must not reach them.
  // ReturnedText is output and must take them.
  EXPECT_EQ(callers.Options, KXPMO_SYNCPOINT);
  EXPECT_EQ(callers.ContextHandle, 7);
  EXPECT_EQ(callers.PutMsgRecOffset, 200);
  EXPECT_EQ(callers.NewMsgHandle, 5);
  EXPECT_EQ(callers.ReturnedText[95], 'x');
}

TEST(WireForms, AnUnknownVersionHasNoLengthAndTakesNothingBack) {
  const std::vector<char> wire(400, 'x');
  KXOD callers = filled<KXOD>(KXOD_LAST_VERSION + 1);
  const KXOD before = callers;

  fromWire(wire.data(), wire.size(), callers);

  EXPECT_EQ(std::memcmp(&callers, &before, sizeof callers), 0);
  // The length 0 is also what ends the loops over versions in the tests above.
  EXPECT_EQ(wireLength<KXOD>(KXOD_LAST_VERSION + 1), 0U);
  EXPECT_EQ(wireLength<KXOD>(0), 0U);
}

}  // namespace
}  // namespace kx
