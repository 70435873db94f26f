/*
 * Turns the caller's text into a list of usable local interfaces. vyrGetLocalIf has readWish parse
 * the text into a Wish, then walks the adapters that listAdapters got from getifaddrs, in the
 * system's order. For each one candidateFrom picks an address per kind, adapterFits tests name,
 * index and flags, and if_check_candidate tests the addresses and may put the wanted one into the
 * candidate. The first that passes ends the walk unless all were asked for, and finish then fills
 * in the fields that depend on the text. Refusals go to the record under a drop_place number.
 */
#include "lib/twb/src/network/interfaces.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <limits>
#include <memory>
#include <optional>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

// ---- What the system has ----

struct Adapter {
  std::string name;
  std::uint32_t index;
  unsigned flags;
  std::vector<VyrAddr> addresses;
};

// ifa_addr may be null for an interface without an address, so that is tested before the family is
// read. The family then decides how many bytes may be copied.
VyrAddr addressOf(const ifaddrs& entry) {
  if (entry.ifa_addr == nullptr) return {};
  SocketAddress address;
  if (entry.ifa_addr->sa_family == AF_INET) std::memcpy(&address.ipv4, entry.ifa_addr, sizeof address.ipv4);
  if (entry.ifa_addr->sa_family == AF_INET6) std::memcpy(&address.ipv6, entry.ifa_addr, sizeof address.ipv6);
  return address.address();
}

// In the system's order, with the addresses of one family or, for AF_UNSPEC, of both.
std::vector<Adapter> listAdapters(int family, const VyrLogRecord& record) {
  ifaddrs* entries = nullptr;
  if (getifaddrs(&entries) != 0) {
    vyr_log_text(record, "gaa_3: could not get Ifs info , rc= {0}\n", errno);
    return {};
  }
  // The list is freed on every way out, also by an exception. The adapters keep copies of its
  // strings, so they may outlive it.
  const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owned(entries, freeifaddrs);

  std::vector<Adapter> adapters;
  for (const ifaddrs* entry = entries; entry != nullptr; entry = entry->ifa_next) {
    // A further IPv4 address may be listed under a label such as "eth0:1".
    const std::string name(entry->ifa_name, std::strcspn(entry->ifa_name, ":"));
    auto adapter = std::ranges::find(adapters, name, &Adapter::name);
    // getifaddrs gives an entry per address, so eth0 may come several times: the first entry makes
    // the adapter and sets its flags, later ones add addresses. The iterator is taken anew from
    // insert because growth invalidates the old one.
    if (adapter == adapters.end())
      adapter = adapters.insert(adapter, {name, if_nametoindex(name.c_str()), entry->ifa_flags, {}});
    const VyrAddr address = addressOf(*entry);
    // An adapter without a matching address stays in the list with none, and if_check_candidate
    // refuses it at the latest.
    if (address && (family == AF_UNSPEC || address.family() == family)) adapter->addresses.push_back(address);
  }
  return adapters;
}

// ---- What the caller wants ----

struct Wish {
  int family;
  // Demands an interface that has both IPv4 and IPv6. A family of AF_UNSPEC alone is content with
  // either.
  bool bothFamilies;
  bool multicast;
  bool loopback = false;
  ChosenBy chosenBy = ChosenBy::any;
  VyrAddr address{};
  std::uint32_t index = 0;  // 0: any
  std::string name{};
};

// One of an interface's four addresses, with its texts in the record.
struct AddressKind {
  VyrAddr VyrIfInfo::*field;
  const char* wanted;
  const char* mismatch;
  const char* chosen;
};

// kindOf picks an entry by its position, so the order IPv4, link-local, site-local, global must
// stay. An IPv6 address that is neither link-local nor site-local counts as global.
constexpr AddressKind addressKinds[] = {
    {&VyrIfInfo::ipv4, "              ipv4: {0}\n", "drop_place_5.0: ipv4 address mismatch\n",
     "              ipv4: {0}\n"},
    {&VyrIfInfo::linkLocal, "              link: {0}\n", "drop_place_5.1: link address mismatch\n",
     "         ipv6_link: {0} , scope={1}\n"},
    {&VyrIfInfo::siteLocal, "              site: {0}\n", "drop_place_5.2: site address mismatch\n",
     "         ipv6_site: {0} , scope={1}\n"},
    {&VyrIfInfo::global, "              glob: {0}\n", "drop_place_5.3: glob address mismatch\n",
     "         ipv6_glob: {0} , scope={1}\n"},
};

const AddressKind& kindOf(const VyrAddr& address) {
  return addressKinds[address.length == ipv4Length ? 0
                      : is_ipv6_linklocal(address) ? 1
                      : is_ipv6_sitelocal(address) ? 2
                                                   : 3];
}

// "3" and "3/24" are index 3, "3a" is none. No digits at all are 0.
std::optional<std::uint32_t> indexIn(std::string_view text) {
  const auto digits = text.substr(0, text.find_first_not_of("0123456789"));
  // This is what sends "eth0" on to the name test: it has no leading digits, and the "e" where
  // they end is not one of the permitted characters.
  if (digits.size() < text.size() && std::strchr("\t\n %/", text[digits.size()]) == nullptr)
    return std::nullopt;
  // from_chars leaves the index untouched when the number does not fit, so "4294967296" becomes
  // 4294967295 instead of 0, which would match any interface.
  std::uint32_t index = digits.empty() ? 0 : std::numeric_limits<std::uint32_t>::max();
  std::from_chars(digits.data(), digits.data() + digits.size(), index);
  return index;
}

// The tests run from the narrowest form to the widest: keyword, address, index, and last a name,
// which accepts whatever is left. An interface whose name is all digits can therefore not be
// chosen by name.
bool readWish(std::string_view given, Wish& wish, NetworkError& error, const VyrLogRecord& record) {
  std::string text(given.empty() ? "NONE" : cfg_trim(given));
  // Only the keywords ignore case. The text itself keeps its case, because adapterFits compares
  // interface names exactly.
  const std::string keyword = cfg_to_upper(text);
  if (keyword == "NONE" || keyword == "ANY" || keyword == "ALL") {
    wish.chosenBy = keyword == "ALL" ? ChosenBy::all : ChosenBy::any;
    return true;
  }
  // A loopback keyword is replaced by a numeric address and goes on to the address test below, so
  // "LOCALHOST" ends as ChosenBy::address. Multicast is no longer demanded, since a loopback
  // interface often lacks IFF_MULTICAST.
  if (keyword == "LOOPBACK" || keyword == "LOCALHOST" || (wish.family != AF_INET && text == "::1") ||
      (wish.family != AF_INET6 && text == "127.0.0.1")) {
    wish.loopback = true;
    wish.multicast = false;
    text = wish.family == AF_INET6 ? "::1" : "127.0.0.1";
  }

  vyr_log_text(record, " Checking whether |{0}| is an address\n", text);
  // Parsed for both families on purpose: with IPv4 required, an IPv6 address is recognised here
  // and gets the error about versions instead of being searched for as a name.
  if ((wish.address = string_to_addr(AF_UNSPEC, text))) {
    if (wish.family != AF_UNSPEC && wish.family != wish.address.family())
      return error.set(wrongIpVersion,
                       formatted(" Required interface (%s) is inconsistent with required IPversion (%s)",
                                 text.c_str(), wish.family == AF_INET ? "IPv4" : "IPv6"));
    wish.chosenBy = ChosenBy::address;
    vyr_log_text(record, kindOf(wish.address).wanted, text);
    return true;
  }

  vyr_log_text(record, " Checking whether |{0}| is an interface index\n", text);
  if (const auto index = indexIn(text)) {
    wish.chosenBy = ChosenBy::index;
    wish.index = *index;
    vyr_log_text(record, " vyrGetAddrInfo:  tmp_ifi.index: {0}\n", wish.index);
    return true;
  }

  vyr_log_text(record, " Checking whether |{0}| is an interface name\n", text);
  wish.chosenBy = ChosenBy::name;
  wish.name = text;
  vyr_log_text(record, " vyrGetAddrInfo:  tmp_ifi.name: {0}\n", wish.name);
  return true;
}

// ---- The choice ----

template <typename... Arguments>
bool drop(const VyrLogRecord& record, const char* why, const Arguments&... arguments) {
  vyr_log_text(record, why, arguments...);
  return false;
}

// An index of 0 in the wish passes every adapter, which is also its value when the choice is by
// name, address or keyword.
bool adapterFits(const Adapter& adapter, const Wish& wish, const VyrLogRecord& record) {
  constexpr unsigned up = IFF_UP | IFF_RUNNING;
  vyr_log_text(record, "checking interface ->  name: {0} , index: {1} \n", adapter.name, adapter.index);
  if (wish.chosenBy == ChosenBy::name && adapter.name != wish.name)
    return drop(record, "drop_place_1: name mismatch: _{0}_{1}_\n", wish.name, adapter.name);
  if (wish.index != 0 && adapter.index != wish.index)
    return drop(record, "drop_place_2: index mismatch: _{0}_{1}_{1}\n", wish.index, adapter.index);
  if (wish.multicast && (adapter.flags & IFF_MULTICAST) == 0)
    return drop(record, "drop_place_3: flags mismatch\n");
  // Naming the loopback interface or giving its index is not enough, as readWish sets
  // wish.loopback just for the keywords and the two usual addresses.
  if (!wish.loopback && (adapter.flags & IFF_LOOPBACK) != 0)
    return drop(record, "drop_place_3.1: this is a loopback NI!\n");
  // Both bits are needed: an interface that is switched on but has no link has IFF_UP without
  // IFF_RUNNING.
  if ((adapter.flags & up) != up) return drop(record, "drop_place_3.2: this NI is not Up!\n");
  return true;
}

bool carriesIpv4(const VyrAddr& address) {
  return is_ipv6_v4mapped(address) || is_ipv6_v4compat(address);
}

// Of several addresses of a kind the last one is taken.
VyrIfInfo candidateFrom(const Adapter& adapter) {
  VyrIfInfo candidate;
  candidate.name = adapter.name;
  candidate.index = adapter.index;
  for (const VyrAddr& address : adapter.addresses) candidate.*kindOf(address).field = address;

  if (carriesIpv4(candidate.global)) {
    const auto better = std::ranges::find_if(adapter.addresses, [](const VyrAddr& address) {
      return kindOf(address).field == &VyrIfInfo::global && !carriesIpv4(address);
    });
    if (better != adapter.addresses.end()) candidate.global = *better;
  }
  return candidate;
}

// An IPv4 address of link scope is refused unless the caller asked for an address explicitly.
bool if_check_candidate(VyrIfInfo& candidate, const Adapter& adapter, const Wish& wish,
                        const VyrLogRecord& record) {
  if (wish.address) {
    if (std::ranges::find(adapter.addresses, wish.address) == adapter.addresses.end())
      return drop(record, kindOf(wish.address).mismatch);
    candidate.*kindOf(wish.address).field = wish.address;
  } else if (twbGetAddrScope(candidate.ipv4) == AddressScope::link) {
    return drop(record, "drop_place_5.4: ipv4 addr is linklocal (169.254.x.x)\n");
  }
  if (adapter.addresses.empty() || (wish.bothFamilies && candidate.onlyFamily() != AF_UNSPEC))
    return drop(record, "drop_place_6: no addresses found!\n");
  return true;
}

void finish(VyrIfInfo& chosen, std::string_view text, const Wish& wish, const VyrLogRecord& record) {
  chosen.chosenBy = wish.chosenBy;
  // The caller's own spelling is kept when it is numeric. For a name, an index or a keyword the
  // text is made from the chosen addresses, IPv4 first.
  chosen.addressText = vyr_addr_family(text) != AF_UNSPEC
                           ? std::string(text)
                           : vyr_ntop(chosen.ipv4 ? chosen.ipv4 : chosen.bestIpv6());
  vyr_log_text(record, " vyrGetLocalIf: chosen NIC:\n");
  vyr_log_text(record, "          name: {0}\n", chosen.name);
  vyr_log_text(record, "          index: {0}\n", chosen.index);
  for (const AddressKind& kind : addressKinds)
    if (const VyrAddr& address = chosen.*kind.field)
      vyr_log_text(record, kind.chosen, vyr_ntop(address), chosen.scopeOf(address));
}

}  // namespace

InterfaceChoice vyrGetLocalIf(std::string_view text, bool multicastRequired, int ipVersion,
                              NetworkError& error, const VyrLogRecord& record) {
  vyr_log_text(record, "vyrGetLocalIf: entering get_local_if...{0} uib 0\n",
               text.data() != nullptr ? text : "nil");
  error.set(0, "_not_set_yet_");
  // VYR_IPver_BOTH and an unknown version both give AF_UNSPEC, but only the former sets
  // bothFamilies.
  Wish wish{.family = ipVersion == VYR_IPver_IPv4   ? AF_INET
                      : ipVersion == VYR_IPver_IPv6 ? AF_INET6
                                                    : AF_UNSPEC,
            .bothFamilies = ipVersion == VYR_IPver_BOTH,
            .multicast = multicastRequired};
  if (!readWish(text, wish, error, record)) return {};

  InterfaceChoice choice;
  for (const Adapter& adapter : listAdapters(wish.family, record)) {
    VyrIfInfo candidate = candidateFrom(adapter);
    if (!adapterFits(adapter, wish, record) || !if_check_candidate(candidate, adapter, wish, record))
      continue;
    choice.push_back(std::move(candidate));
    if (wish.chosenBy != ChosenBy::all) break;
  }

  // An empty choice is the sign of failure, not the code, which is 0 here as well. A failed
  // getifaddrs also ends up here, since it yields no adapters.
  if (choice.empty()) error.set(0, " vyrGetLocalIf: failed to obtain local NIC for " + std::string(text));
  for (VyrIfInfo& chosen : choice) finish(chosen, text, wish, record);
  return choice;
}

}  // namespace kx::twb
