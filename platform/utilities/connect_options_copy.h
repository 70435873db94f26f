// The connect's own copy of the application's options, and the hook that may change it before the connect.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

// Fills the copy at the newest version; fields that the application's version lacks are 0. Structures given
// by offset get their address, unless they are given both ways: that is refused later, for its own reason.
// Non-zero with 2, 2139 for a wrong identifier or version. None gives the default options.
std::int32_t zutCopyCno(const KXCNO* application, KXCNO* copy, std::int32_t* compCode, std::int32_t* reason);

// What the hook hands to the connect: channel definitions to try in place of any others.
struct PreconnectContext {
  KXCD** Definitions = nullptr;
  std::int32_t Count = 0;
};

constexpr std::size_t preconnectNameSize = 49;  // 48 characters and a NUL

// Looks up or changes where a connect goes. A process without one connects as the application says.
struct PreconnectHook {
  void (*start)(PreconnectContext* context, const KXIEP* entryPoints, char name[preconnectNameSize],
                KXCNO* options, std::int32_t* compCode, std::int32_t* reason) = nullptr;
  void (*end)(PreconnectContext* context, const KXIEP* entryPoints) = nullptr;
};

// Set it before the first connect of the process.
extern PreconnectHook preconnectHook;

// Non-zero, or completion code 2, ends the connect.
std::int32_t zutPreconnect(PreconnectContext* context, const KXIEP* entryPoints,
                           char name[preconnectNameSize], KXCNO* options, std::int32_t* compCode,
                           std::int32_t* reason);
// Called on every way out of a connect, also when zutPreconnect never ran.
void zutPreconnectTerm(PreconnectContext* context, const KXIEP* entryPoints);

}  // namespace kx
