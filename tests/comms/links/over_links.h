// The three transports that run over local links, as rows of a table.
#pragma once

#include <filesystem>
#include <vector>

#include "lib/client/records/transport_config.h"
#include "tests/client/verbs/application.h"

struct LinkTransport {
  const char* name;  // in the error log
  const char* stanza;
  kx::TransportKind type;
  const char* partner;
  bool bigBuffer = false;
};

inline constexpr LinkTransport netbios{"NetBIOS", "NETBIOS", kx::transportNetbios, "QM1"};
inline constexpr LinkTransport netbiosInOneStep{"NetBIOS", "NETBIOS", kx::transportNetbios, "QM1", true};
inline constexpr LinkTransport spx{"SPX", "SPX", kx::transportSpx, "00000001.000000000001(5E86)"};
inline constexpr LinkTransport lu62{"CPI-C", "LU62", kx::transportLu62, "LOCAL.LU"};

inline void PrintTo(const LinkTransport& transport, std::ostream* out) {
  *out << transport.stanza << (transport.bigBuffer ? "inOneStep" : "");
}

// The pauses that the library would have made, in seconds. The tests' build replaces them by this record.
std::vector<unsigned> takePauses();

inline standin::Options onAllLinks(standin::Options options = {}) {
  options.links.netbiosName = "QM1";
  options.links.spxSocket = 0x5E86;
  options.links.tpName = "QM1";
  return options;
}

template <std::size_t size>
void fillField(char (&field)[size], std::string_view text) {
  std::fill(field + text.copy(field, size), field + size, ' ');
}

inline void useTransport(KXCD* definition, const LinkTransport& transport) {
  definition->Version = KXCD_LAST_VERSION;
  definition->TransportType = transport.type;
  fillField(definition->ConnectionName, transport.partner);
  if (transport.type == kx::transportLu62) fillField(definition->TpName, "QM1");
}

// Without the file of failure records, which stays open from the first one on.
inline std::ptrdiff_t openDescriptors() {
  return std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), [](const auto& entry) {
    std::error_code closedMeanwhile;
    return std::filesystem::read_symlink(entry, closedMeanwhile).parent_path().filename() != "errors";
  });
}

// Links, configuration and records are the process's own.
class LinkTest : public testing::Test {
 protected:
  LinkTest() {
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    setenv("KXNOSTANZACACHE", "1", 1);
    setenv("KXNAME", "CLIENT", 1);
    unsetenv("KXNBBIGBUFF");
    configure("");
    std::filesystem::remove(dataDirectory().file("errors/error.log"));
    takePauses();
  }

  static void configure(const std::string& stanzas) {
    dataDirectory().write("client.ini",
                          stanzas + (stanzas.starts_with("NETBIOS") ? "" : "NETBIOS:\n") + "NumSess=8\n");
  }
  static std::string errorLog() { return dataDirectory().read("errors/error.log"); }
};

class OverEachLink : public LinkTest, public testing::WithParamInterface<LinkTransport> {
 protected:
  OverEachLink() {
    if (GetParam().bigBuffer) setenv("KXNBBIGBUFF", "1", 1);
  }
};
