/*
 * The code puts its own resolver in place of the system's for the whole test program and checks
 * what the transport makes of its answers. Tests fill the table of hosts first; forward look-ups
 * and reverse look-ups then both read from it, so no test depends on a network. Reverse look-ups
 * are counted and can be held at a gate, which shows when a name is asked for and who has to wait
 * for it. The table, the counter and the gate are shared by all tests, so a test sets the ones it
 * relies on before it acts.
 */
#include "lib/comms/tcp/host_names.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "tests/client/verbs/application.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

// The hosts that the resolver of this test program knows, also for a look-up that outlasts its test.
auto& hosts = *new std::map<std::string, std::vector<std::string>>{{"localhost", {"127.0.0.1"}}};
// Counts calls of getnameinfo only, from whatever thread they come; getaddrinfo does not touch it.
std::atomic<int> nameLookups = 0;
std::atomic<bool> namesAreSlow = false;  // a look-up of a name takes until this is over

// Makes one node in front of next. Node and address are two allocations, which freeaddrinfo below
// releases with the same types. A colon in the text decides for IPv6.
addrinfo* answer(const std::string& text, addrinfo* next) {
  auto* address = new sockaddr_storage{};
  auto* entry = new addrinfo{};
  entry->ai_family = text.find(':') == std::string::npos ? AF_INET : AF_INET6;
  address->ss_family = static_cast<sa_family_t>(entry->ai_family);
  void* place = entry->ai_family == AF_INET
                    ? static_cast<void*>(&reinterpret_cast<sockaddr_in*>(address)->sin_addr)
                    : &reinterpret_cast<sockaddr_in6*>(address)->sin6_addr;
  inet_pton(entry->ai_family, text.c_str(), place);
  entry->ai_addr = reinterpret_cast<sockaddr*>(address);
  entry->ai_next = next;
  return entry;
}

}  // namespace

// These stand in front of the system's resolver in this program.
extern "C" int getaddrinfo(const char* host, const char*, const addrinfo* hints, addrinfo** found) {
  // A host outside the table can only be an address in digits; whether it really is one shows
  // further down.
  const auto known = hosts.find(host);
  const bool isNumeric = known == hosts.end();
  // A name from the table is no numeric address, so a caller that allows nothing else gets the
  // same refusal as from a real resolver.
  if (!isNumeric && (hints->ai_flags & AI_NUMERICHOST) != 0) return EAI_NONAME;
  unsigned char ignored[16];
  // Only the verdict of inet_pton counts here. The 16 bytes are room for an IPv6 address, the
  // larger of the two.
  const int numericFamily = inet_pton(AF_INET, host, ignored) == 1    ? AF_INET
                            : inet_pton(AF_INET6, host, ignored) == 1 ? AF_INET6
                                                                      : 0;
  if (isNumeric && numericFamily == 0) return EAI_NONAME;
  *found = nullptr;
  // Has to live as long as the reference below, which binds to it when the host is an address.
  const std::vector<std::string> own{host};
  const auto& addresses = isNumeric ? own : known->second;
  for (auto text = addresses.rbegin(); text != addresses.rend(); ++text)
    if ((text->find(':') == std::string::npos ? AF_INET : AF_INET6) == hints->ai_family ||
        hints->ai_family == AF_UNSPEC)
      *found = answer(*text, *found);
  // A known host without an address of the wanted family is reported like an unknown one.
  return *found == nullptr ? EAI_NONAME : 0;
}

extern "C" void freeaddrinfo(addrinfo* list) {
  while (list != nullptr) {
    delete reinterpret_cast<sockaddr_storage*>(list->ai_addr);
    // The next node is read before the current one is deleted.
    delete std::exchange(list, list->ai_next);
  }
}

// Finds the host by its address. The caller's flags and the service are ignored, and an address
// that the table lacks comes back as its own digits with success.
extern "C" int getnameinfo(const sockaddr* address, socklen_t, char* name, socklen_t size, char*, socklen_t,
                           int) {
  // Counted before the wait, so a test can see look-ups that are still held.
  ++nameLookups;
  // Returns at once while the gate is open; otherwise it sleeps until answerLookups() has stored
  // false and notified.
  namesAreSlow.wait(true);
  char text[INET6_ADDRSTRLEN];
  inet_ntop(address->sa_family,
            address->sa_family == AF_INET
                ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr)
                : &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr,
            text, sizeof text);
  std::string found = text;
  // Only the first address of a host leads back to its name.
  for (const auto& [host, addresses] : hosts)
    if (addresses.front() == text) found = host;
  std::snprintf(name, size, "%s", found.c_str());
  return 0;
}

namespace {

class HostNames : public TcpConversation {
 protected:
  // The addresses found, IPv4 first.
  std::string resolve(const char* host) {
    kx::HostAddresses addresses;
    const auto result = kx::cciTcpResolveHostName(&work, host, &addresses);
    // Any failure but the expected one becomes "?", so it cannot pass for a host without
    // addresses.
    if (result != 0) return result == kx::hostNotAvailable ? "none" : "?";
    char text[INET6_ADDRSTRLEN];
    std::string found;
    if (addresses.hasV4()) found += inet_ntop(AF_INET, &addresses.v4.sin_addr, text, sizeof text);
    found += "/";
    if (addresses.hasV6()) found += inet_ntop(AF_INET6, &addresses.v6.sin6_addr, text, sizeof text);
    return found;
  }
  // The call rewrites the text in place, so it gets a zero-filled buffer of full partner name
  // length, with one more byte that the copy leaves as terminator.
  std::string describe(std::string_view name) {
    char text[kx::partnerNameLength + 1]{};
    name.copy(text, sizeof text - 1);
    EXPECT_EQ(0, kx::cciTcpGetNameandAddress(&work, conversation, text));
    return text;
  }
};

TEST_F(HostNames, GiveTheFirstAddressOfEachFamily) {
  hosts = {
      {"both", {"10.0.0.1", "10.0.0.2", "fd00::1", "fd00::2"}}, {"new", {"fd00::3"}}, {"old", {"10.0.0.4"}}};
  EXPECT_EQ("10.0.0.1/fd00::1", resolve("both"));
  EXPECT_EQ("/fd00::3", resolve("new"));
  EXPECT_EQ("10.0.0.4/", resolve("old"));
  EXPECT_EQ("10.1.2.3/", resolve("10.1.2.3"));
  EXPECT_EQ("/::1", resolve("::1"));
  EXPECT_EQ("none", resolve("unknown"));

  // From here on IPv6 answers no longer count: "both" keeps its IPv4 half, and ::1 has nothing
  // left.
  setenv("ZVT_NO_IPV6", "", 1);
  EXPECT_EQ("10.0.0.1/", resolve("both"));
  EXPECT_EQ("none", resolve("::1"));
}

TEST_F(HostNames, APartnerWithBothFamiliesIsReachedOverThePreferredOne) {
  hosts = {{"partner.example", {"127.0.0.1", "::1"}}};
  allocate();
  EXPECT_EQ(0, initiate("partner.example(" + std::to_string(listener.port()) + ")")) << errorText();
  EXPECT_EQ(listener.address(), conversation->PeerName);

  // Nobody listens on the IPv6 address.
  allocate();
  conversation->Tcp.IPAddressVersion = 1;
  EXPECT_EQ(kx::hostNotAvailable, initiate("partner.example(" + std::to_string(listener.port()) + ")"));

  // An IPv4 address on this side and a partner with IPv6 alone cannot be joined, which is reported
  // as its own error.
  std::string_view("10.9.9.9").copy(config.LocalAddress, sizeof config.LocalAddress);
  hosts = {{"partner.example", {"::1"}}};
  allocate();
  EXPECT_EQ(kx::addressFamiliesDiffer, initiate("partner.example(1414)"));
  EXPECT_EQ("20009914 0 0 [IPv6][][]", errorText());
}

TEST_F(HostNames, AMessageShowsNameAndAddress) {
  hosts = {{"partner.example", {"10.0.0.1"}}, {"other.example", {"10.0.0.11"}}};
  allocate();
  // Trailing blanks are dropped, and without the flag set below no name is looked up.
  EXPECT_EQ("10.0.0.1(1414)", describe("10.0.0.1(1414)    "));
  EXPECT_EQ(0, nameLookups);

  conversation->Tcp.Flags |= kx::tcpLookupOnError;
  EXPECT_EQ("10.5.5.5(1414)", describe("10.5.5.5(1414)"));
  // The name is cut at its first dot, and the address that it resolves to follows in brackets.
  EXPECT_EQ("partner (10.0.0.1)(1414)", describe("partner.example(1414)"));

  // The name is known from now on, for this partner and no other.
  std::strcpy(conversation->PeerName, "10.0.0.1(1414)");
  nameLookups = 0;
  EXPECT_EQ("partner (10.0.0.1)(1414)", describe("10.0.0.1(1414)"));
  EXPECT_EQ(0, nameLookups);
  std::strcpy(conversation->PeerName, "10.0.0.11(1414)");
  EXPECT_EQ("partner (10.0.0.1)(1414)", describe("10.0.0.1(1414)"));

  // What is being reported stays as it is.
  kx::rrxError2(&work.Error, kx::receiveFailed);
  // A name that cannot be resolved must leave both the caller's text and the error already
  // recorded untouched.
  char unknown[kx::partnerNameLength + 1] = "unknown(5)";
  EXPECT_EQ(kx::hostNotAvailable, kx::cciTcpGetNameandAddress(&work, conversation, unknown));
  EXPECT_STREQ("unknown(5)", unknown);
  EXPECT_EQ(kx::receiveFailed, work.Error.Code);
}

TEST_F(HostNames, OfThePartnerAreLookedUpOnce) {
  hosts = {{"partner.example", {"10.0.0.1"}}};
  allocate();
  // This conversation never connects, so the address to look up is written by hand.
  std::strcpy(conversation->PeerName, "10.0.0.1(1414)");
  nameLookups = 0;
  const auto ask = [&] {
    return kx::cciTcpControl(&work, conversation, kx::TransportQuestion::hostNames, nullptr);
  };
  EXPECT_EQ(0, ask());
  EXPECT_EQ(0, nameLookups) << "nobody wants names";
  conversation->Tcp.Flags |= kx::tcpLookupOnError;
  EXPECT_EQ(0, ask());
  EXPECT_EQ(0, ask());
  // The second question is answered from the name that the first one stored in the conversation.
  EXPECT_EQ(1, nameLookups);
  EXPECT_STREQ("partner.example", conversation->pPeerHostNameList);
}

TEST_F(HostNames, AnAddressFillsItsField) {
  hosts = {{"partner.example", {"10.0.0.1"}}};
  allocate();
  char text[kx::partnerNameLength + 1] = "partner.example(1414)";
  EXPECT_EQ(0, kx::cciTcpGetUniversalAddress(&work, conversation, text));
  EXPECT_EQ("10.0.0.1" + std::string(kx::partnerNameLength - 8, ' '),
            std::string(text, kx::partnerNameLength));
}

using UnknownNames = VerbTest;

TEST_F(UnknownNames, AreExplainedInTheErrorLog) {
  // The words are the system's text for EAI_NONAME, which getaddrinfo above returns for both
  // names.
  constexpr std::string_view resolverSays = "the return code is 11001 (0x2AF9), Name or service not known.";
  const std::pair<std::string_view, std::string_view> names[] = {
      {"unknown.example(1414)", " to unknown.example over TCP/IP"},
      {"127.0.0.1:1414", " to 127.0.0.1:1414 (no host name; an address is written host(port)) over TCP/IP"}};
  application_.disconnect();
  for (const auto& [name, explanation] : names) {
    Application lost(queueManager_);
    // The copy below writes no terminator, so what the field held before must be cleared.
    std::memset(lost.definition.ConnectionName, 0, sizeof lost.definition.ConnectionName);
    name.copy(lost.definition.ConnectionName, sizeof lost.definition.ConnectionName);
    EXPECT_EQ(lost.connect(), failed(KXRC_HOST_NOT_AVAILABLE));
    const std::string log = directory_.read("errors/error.log");
    // The log still holds the message of the first round in the second, so the last one is taken.
    const auto message = log.substr(log.rfind("ZVT9202"));
    EXPECT_NE(message.find(explanation), std::string::npos) << message;
    EXPECT_NE(message.find(resolverSays), std::string::npos) << message;
  }
}

// ---- A resolver that takes its time ----

class SlowNames : public VerbTest {
 protected:
  // Runs before the base class is torn down and also after a failed assertion, so no look-up stays
  // held at the gate.
  ~SlowNames() override { answerLookups(); }
  static void answerLookups() {
    // The value must change before the notification, as a woken waiter checks it again and would
    // go back to sleep.
    namesAreSlow = false;
    namesAreSlow.notify_all();
  }
};

TEST_F(SlowNames, AreLookedUpSideBySideForConnectsThatFail) {
  constexpr int connects = 6;
  standin::QueueManager stopped;
  stopped.stop();
  nameLookups = 0;
  namesAreSlow = true;
  std::vector<std::thread> threads;
  for (int i = 0; i < connects; ++i)
    threads.emplace_back([&] {
      EXPECT_EQ(Application(stopped).connect(KXCNO_NO_CONVERSATION_SHARING).compCode, KXCC_FAILED);
    });
  // Were the look-ups done one after another, the count would stay at 1 while the gate is shut.
  // The loop gives up after 30000 sleeps of a millisecond.
  for (int i = 0; i < 30000 && nameLookups < connects; ++i) kx::sleepMilliseconds(1);
  EXPECT_EQ(connects, nameLookups);
  // Has to come before the joins: a connect that waits for its look-up could not end otherwise.
  answerLookups();
  for (auto& thread : threads) thread.join();
}

TEST_F(SlowNames, DoNotKeepTheNewsOfALostSocketFromItsMembers) {
  namesAreSlow = true;
  queueManager_.failNext(standin::Step::put, {.close = standin::Close::beforeProcessing});
  EXPECT_EQ(application_.put(queue_, "lost"), failed(KXRC_CONNECTION_BROKEN));
  application_.disconnect();
  // With the look-up still held, the put has already failed and the log shows the bare address.
  EXPECT_NE(std::string::npos, directory_.read("errors/error.log").find(queueManager_.address()));

  answerLookups();
  const std::string named = "localhost (127.0.0.1)(" + std::to_string(queueManager_.port()) + ")";
  const auto isNamed = [&] { return directory_.read("errors/error.log").find(named) != std::string::npos; };
  // Each try loses another connection during a commit to get a fresh message, until one carries
  // the name.
  for (int tries = 0; tries < 20 && !isNamed(); ++tries) {  // a busy machine is slow with every look-up
    ASSERT_EQ(application_.connect(), done);
    queueManager_.failNext(standin::Step::commit, {.close = standin::Close::beforeProcessing});
    application_.commit();
    application_.disconnect();
  }
  EXPECT_TRUE(isNamed());
}

}  // namespace
