/*
 * Converts interface structures between the native layout with eight-byte pointers and the form in
 * flows, where a pointer is four zero bytes. For each structure a table of runs names the
 * stretches between the pointers, and toWire and readWire copy along it in ascending order.
 * fromWire takes a reply back: it reads over a full-size copy of the caller's structure, lets
 * keepCallers restore what belongs to the caller, and returns only as much as the caller's version
 * has. Compile-time checks compare the tables with the lengths of both forms, so totals that do
 * not add up stop the build.
 */
#include "lib/wire/structure_wire_forms.h"

#include <kxclient/kxi.h>
#include <kxclient/kxi_commands.h>
#include <kxclient/kxi_exits.h>
#include <kxclient/kxi_xa.h>

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>
#include <type_traits>

#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// A stretch without pointers. It is the same in both forms and only lies elsewhere.
struct Run {
  // The first two are offsets from the start of each form, the third a number of bytes.
  std::size_t wire, native, length;
};

// Has no general definition, so a structure without a table of its own does not compile. The runs
// of a table must ascend, because the copy loops stop at the first one that begins too late.
template <typename Structure>
struct WireForm;

template <>
struct WireForm<KXMD> {
  static constexpr std::size_t pointers = 0;
  static constexpr Run runs[] = {{0, 0, longestWireLength<KXMD>}};
};

template <>
struct WireForm<KXGMO> {
  static constexpr std::size_t pointers = 0;
  static constexpr Run runs[] = {{0, 0, longestWireLength<KXGMO>}};
};

template <>
struct WireForm<KXPMO> {
  static constexpr std::size_t pointers = 2;
  // Two pointers fill wire bytes 144 to 151. Version 2 ends at 152, so it includes the pointers
  // but nothing of the second run.
  static constexpr Run runs[] = {
      {0, 0, 144},
      {152, offsetof(KXPMO, OriginalMsgHandle), 24},
  };
};

template <>
struct WireForm<KXOD> {
  static constexpr std::size_t pointers = 5;
  // The gaps are at 192 (two pointers), 336, 356 and 376 (one each). A string descriptor begins
  // with its pointer, which is why its run starts at StringOffset.
  static constexpr Run runs[] = {
      {0, 0, 192},
      {200, offsetof(KXOD, AlternateSecurityId), 136},
      {340, offsetof(KXOD, ObjectString.StringOffset), 16},
      {360, offsetof(KXOD, SelectionString.StringOffset), 16},
      {380, offsetof(KXOD, ResolvedObjectString.StringOffset), 16},
      {396, offsetof(KXOD, ResolvedType), 4},
  };
};

template <>
struct WireForm<KXSD> {
  static constexpr std::size_t pointers = 5;
  static constexpr Run runs[] = {
      {0, 0, 116},
      {120, offsetof(KXSD, ObjectString.StringOffset), 16},
      {140, offsetof(KXSD, SubName.StringOffset), 16},
      {160, offsetof(KXSD, SubUserData.StringOffset), 16},
      {176, offsetof(KXSD, SubCorrelId), 92},
      {272, offsetof(KXSD, SelectionString.StringOffset), 16},
      {288, offsetof(KXSD, ReservedWord), 4},
      {296, offsetof(KXSD, ResolvedObjectString.StringOffset), 16},
  };
};

template <>
struct WireForm<KXSTS> {
  static constexpr std::size_t pointers = 2;
  static constexpr Run runs[] = {
      {0, 0, 224},
      {228, offsetof(KXSTS, ObjectString.StringOffset), 16},
      {248, offsetof(KXSTS, SubName.StringOffset), 16},
      {264, offsetof(KXSTS, OpenOptions), 8},
  };
};

template <>
struct WireForm<KXCD> {
  static constexpr std::size_t pointers = 10;
  // The gaps hold seven, two and one pointers. Version 4 ends at 1540, within the first gap, so
  // its last 24 bytes on the wire are zeros.
  static constexpr Run runs[] = {
      {0, 0, 1516},
      {1544, offsetof(KXCD, ClustersDefined), 16},
      {1568, offsetof(KXCD, MCASecurityId), 112},
      {1684, offsetof(KXCD, SSLPeerNameLength), 256},
  };
};

// ---- Checks of the tables above and of the public headers behind them ----

static_assert(sizeof(void*) == 8 && CHAR_BIT == 8 && std::endian::native == std::endian::little);

// offsetof relies on standard layout, and memcpy on trivially copyable types.
template <typename... Structures>
constexpr bool plainData = ((std::is_standard_layout_v<Structures> &&
                             std::is_trivially_copyable_v<Structures>)&&...);

static_assert(plainData<KXCHARV, KXCNO, KXCD, KXSCO, KXAIR, KXCSP, KXOD, KXObjectRecord, KXResponseRecord,
                        KXMD, KXPMO, KXGMO, KXSD, KXSRO, KXSTS, KXCBC, KXCBD, KXCTLO, KXBO>);
static_assert(plainData<KXCMHO, KXDMHO, KXDMPO, KXBMHO, KXMHBO, KXSMPO, KXIMPO, KXPD, KXIEP, KXCXP, KXAXP,
                        KXAXC, XID, XID32, xa_switch_t, xa_switch32_t, KXPCF, CommandToolParms>);

// The same in both forms
static_assert(std::ranges::equal(wireLengths<KXMD>, versionEnds<KXMD>));
static_assert(std::ranges::equal(wireLengths<KXGMO>, versionEnds<KXGMO>));
static_assert(sizeof(KXSRO) == 16 && sizeof(KXObjectRecord) == 96 && sizeof(KXResponseRecord) == 8);
static_assert(sizeof(KXPCF) == 36 && sizeof(XID32) == 140 && sizeof(XID) == 152);

static_assert(sizeof(KXAIR) % alignof(KXAIR) == 0);  // the records stand in arrays

template <typename Structure>
constexpr bool runsFit() {
  using Form = WireForm<Structure>;
  std::size_t wireEnd = 0, nativeEnd = 0, copied = 0;
  for (const Run& run : Form::runs) {
    // Runs may not overlap in either form, and a gap on the wire must be a whole number of
    // pointers. The order test comes first because the subtraction is unsigned.
    if (run.wire < wireEnd || run.native < nativeEnd || (run.wire - wireEnd) % 4 != 0) return false;
    wireEnd = run.wire + run.length;
    nativeEnd = run.native + run.length;
    copied += run.length;
  }
  // Runs and pointers together must fill the longest wire form: for KXOD 380 bytes + 4 * 5 = 400.
  // The last run must end where the newest native version ends, and both length tables must list
  // equally many versions.
  return copied + 4 * Form::pointers == longestWireLength<Structure> &&
         nativeEnd == versionEnds<Structure>.back() &&
         std::size(wireLengths<Structure>) == versionEnds<Structure>.size();
}
static_assert(runsFit<KXMD>() && runsFit<KXGMO>());
static_assert(runsFit<KXPMO>() && runsFit<KXOD>() && runsFit<KXSD>() && runsFit<KXSTS>() && runsFit<KXCD>());

template <typename Structure>
constexpr std::size_t nativePlace(std::size_t wire) {
  for (const Run& run : WireForm<Structure>::runs)
    if (wire >= run.wire && wire < run.wire + run.length) return run.native + wire - run.wire;
  // An offset within a pointer gap belongs to no run. Offset 0 gives 0 as well.
  return 0;
}
// 160 is 8 bytes into the run that begins at 152, hence 8 bytes behind OriginalMsgHandle.
static_assert(nativePlace<KXPMO>(160) == offsetof(KXPMO, NewMsgHandle));
static_assert(nativePlace<KXOD>(396) == offsetof(KXOD, ResolvedType));
static_assert(nativePlace<KXCD>(1876) == offsetof(KXCD, CertificateLabel));

// ---- What the caller keeps when a reply comes back ----

void keepCallers(const KXMD& callers, KXMD& returned) {
  returned.Version = callers.Version;
}

void keepCallers(const KXGMO& callers, KXGMO& returned) {
  returned.Version = callers.Version;
  returned.Options = callers.Options;
  returned.MsgHandle = callers.MsgHandle;
}

void keepCallers(const KXPMO& callers, KXPMO& returned) {
  returned.Version = callers.Version;
  returned.Options = callers.Options;
  returned.ContextHandle = callers.ContextHandle;
  returned.RecsPresent = callers.RecsPresent;
  returned.PutMsgRecFields = callers.PutMsgRecFields;
  returned.PutMsgRecOffset = callers.PutMsgRecOffset;
  returned.ResponseRecOffset = callers.ResponseRecOffset;
  returned.OriginalMsgHandle = callers.OriginalMsgHandle;
  returned.NewMsgHandle = callers.NewMsgHandle;
}

void keepCallers(const KXOD& callers, KXOD& returned) {
  returned.Version = callers.Version;
  returned.RecsPresent = callers.RecsPresent;
  returned.ObjectRecOffset = callers.ObjectRecOffset;
  returned.ResponseRecOffset = callers.ResponseRecOffset;
  // Each assignment restores a whole descriptor, its pointer included. What the reply put into the
  // ResolvedObjectString descriptor is therefore dropped here.
  returned.ObjectString = callers.ObjectString;
  returned.SelectionString = callers.SelectionString;
  returned.ResolvedObjectString = callers.ResolvedObjectString;
}

void keepCallers(const KXSD& callers, KXSD& returned) {
  returned.Version = callers.Version;
  returned.ObjectString = callers.ObjectString;
  returned.SubName = callers.SubName;
  returned.SubUserData = callers.SubUserData;
  returned.SelectionString = callers.SelectionString;
  returned.ResolvedObjectString = callers.ResolvedObjectString;
}

void keepCallers(const KXSTS& callers, KXSTS& returned) {
  returned.Version = callers.Version;
  returned.ObjectString = callers.ObjectString;
  returned.SubName = callers.SubName;
}

void keepCallers(const KXCD& callers, KXCD& returned) {
  returned.Version = callers.Version;
  // Pointers are narrower on the wire, so a length taken from there would not fit the native
  // structure.
  returned.StrucLength = callers.StrucLength;
}

}  // namespace

template <typename Structure>
void toWire(const Structure& structure, void* wire, std::size_t length) {
  // The loop writes runs only, so the zeros in pointer gaps and behind the version's end come from
  // here.
  std::memset(wire, 0, length);
  // A version that does not exist has length 0 and yields zeros only. A KXOD of version 1 ends at
  // 168: its first run is cut from 192 to 168 bytes, and the second, at 200, ends the loop.
  const std::size_t end = std::min(length, wireLength<Structure>(structure.Version));
  for (const Run& run : WireForm<Structure>::runs) {
    if (run.wire >= end) return;
    std::memcpy(static_cast<char*>(wire) + run.wire, reinterpret_cast<const char*>(&structure) + run.native,
                std::min(run.length, end - run.wire));
  }
}

template <typename Structure>
void readWire(const void* wire, std::size_t length, Structure* structure) {
  // The limit is `length`, not the structure's Version, so the target needs memory for all that
  // `length` covers. Pointers are in no run and stay untouched.
  for (const Run& run : WireForm<Structure>::runs) {
    if (run.wire >= length) return;
    std::memcpy(reinterpret_cast<char*>(structure) + run.native, static_cast<const char*>(wire) + run.wire,
                std::min(run.length, length - run.wire));
  }
}

template <typename Structure>
Structure readWire(const void* wire, std::size_t length) {
  Structure structure{};
  readWire(wire, length, &structure);
  return structure;
}

template <typename Structure>
void fromWire(const void* wire, std::size_t length, Structure& structure) {
  // A caller with an early version may own less memory than the whole structure, so the reply is
  // merged in full-size copies and not in place.
  const Structure callers = wholeCopy(structure, Structure{});
  Structure returned = callers;
  readWire(wire, length, &returned);
  // Has to follow readWire, which has just overwritten these fields with those of the reply.
  keepCallers(callers, returned);
  if constexpr (requires { returned.StrucId; }) std::ranges::copy(callers.StrucId, returned.StrucId);
  // Version is still the caller's here, so a longer reply is cut to what the caller has.
  std::memcpy(&structure, &returned, nativeLength<Structure>(structure.Version));
}

// The templates are defined in this source file, so others can only link to what is instantiated
// here. A new structure needs a line below, besides its wire lengths, its WireForm and its
// keepCallers.
#define KX_INSTANTIATE(Structure)                                        \
  template void toWire<Structure>(const Structure&, void*, std::size_t); \
  template void readWire(const void*, std::size_t, Structure*);          \
  template Structure readWire<Structure>(const void*, std::size_t);      \
  template void fromWire<Structure>(const void*, std::size_t, Structure&)

KX_INSTANTIATE(KXMD);
KX_INSTANTIATE(KXGMO);
KX_INSTANTIATE(KXPMO);
KX_INSTANTIATE(KXOD);
KX_INSTANTIATE(KXSD);
KX_INSTANTIATE(KXSTS);
KX_INSTANTIATE(KXCD);

}  // namespace kx
