/*
 * Lists the NetBIOS and CPI-C functions under the names by which transports look them up, as
 * tables for the registry of built-in libraries.
 */
#include "platform/sockets/link_libraries.h"

#include "platform/links/cpic_face.h"
#include "platform/links/netbios_face.h"

namespace kx {

std::span<const LibraryFunction> netbiosFunctions() {
  static const LibraryFunction functions[] = {entry("Netbios", Netbios)};
  return functions;
}

std::span<const LibraryFunction> cpicFunctions() {
  // entry drops the function's type, so whoever calls through the address must use the same
  // signature. Static storage keeps the returned span valid after the call.
  static const LibraryFunction functions[] = {
      entry("WinCPICStartup", cpic::WinCPICStartup),
      entry("cminit", cpic::cminit),
      entry("cmallc", cpic::cmallc),
      entry("cmepln", cpic::cmepln),
      entry("cmsltp", cpic::cmsltp),
      entry("cmaccp", cpic::cmaccp),
      entry("cmwait", cpic::cmwait),
      entry("cmsdt", cpic::cmsdt),
      entry("cmdeal", cpic::cmdeal),
      entry("cmrcv", cpic::cmrcv),
      entry("cmsend", cpic::cmsend),
      entry("cmflus", cpic::cmflus),
      entry("cmstpn", cpic::cmstpn),
      entry("cmspln", cpic::cmspln),
      entry("cmsmn", cpic::cmsmn),
      entry("xcscsp", cpic::xcscsp),
      entry("xcscst", cpic::xcscst),
      entry("xcscsu", cpic::xcscsu),
  };
  return functions;
}

}  // namespace kx
