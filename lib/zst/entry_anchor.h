// The chain of constant tables behind reqKXInterface. Other components find the library's functions through
// it, by eye-catcher and position, so entries never move.
//
//   reqKXInterface -> "IEP " (kxi.h) -> "ZIEP" -> "ZCEP", "ZZEP", "ZLEP", "ZBEP"
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <cstddef>
#include <cstdint>

namespace kx {

// An entry of a table without types. A cast at the place of use, and no function, keeps the table constant
// data.
#define KX_ENTRY(function) reinterpret_cast<KXEntryPoint>(function)

template <std::size_t ReservedWords, std::size_t Count>
struct EntryTable {
  char EyeCatcher[4];
  std::int32_t Version;
  std::int32_t Reserved[ReservedWords];
  KXEntryPoint Entries[Count];
};

using CommonServiceEntries = EntryTable<1, 43>;  // "ZCEP"
using FurtherEntries = EntryTable<3, 19>;        // "ZZEP"
using UnsupportedEntries = EntryTable<1, 68>;    // "ZLEP"
using BigEndianEntries = EntryTable<1, 25>;      // "ZBEP"

struct EntryAnchor {
  char EyeCatcher[4];  // "ZIEP"
  std::int32_t Version;
  std::int32_t Reserved[2];
  // For transaction managers with a long of 32 bits, and for those of this system
  const xa_switch32_t* StaticSwitch32;
  const xa_switch32_t* DynamicSwitch32;
  const xa_switch_t* StaticSwitch;
  const xa_switch_t* DynamicSwitch;
  const CommonServiceEntries* CommonServices;
  const FurtherEntries* Further;
  const UnsupportedEntries* Unsupported;
  const BigEndianEntries* BigEndian;
};

// Filled where its adapters are, in common_service_entries.cpp.
extern const CommonServiceEntries commonServiceEntries;

}  // namespace kx
