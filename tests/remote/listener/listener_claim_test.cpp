#include "lib/remote/listener/listener_claim.h"

#include <gtest/gtest.h>

#include <cstring>

#include "lib/client/records/conversation_results.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

TransportConfig configOf(TransportKind transport) {
  TransportConfig config;
  config.TransportType = transport;
  return config;
}

std::string claimedName(const TransportConfig& wanted) {
  const TemporaryDirectory directory;
  setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  Work work;
  TransportConfig config = wanted;
  EXPECT_EQ(0, cclCreateListenerEvent(&work, &config));
  closeListenerEvent(&config);
  const std::filesystem::directory_iterator files(directory.path());
  return files == std::filesystem::directory_iterator() ? "" : files->path().filename().string();
}

TEST(ListenerClaim, IsNamedAfterTransportAndAddress) {
  auto tcp = configOf(transportTcp);
  tcp.ListenFamily = listenOnV6;
  tcp.Tcp.Port = 5000;
  std::strcpy(tcp.LocalAddress, "2001:db8::7");
  EXPECT_EQ("kxm.lsr.tcp.23.5000.2001:db8::7", claimedName(tcp));
  std::memset(tcp.LocalAddress, 'a', sizeof tcp.LocalAddress);
  EXPECT_EQ("kxm.lsr.tcp.23.5000." + std::string(48, 'a'), claimedName(tcp));

  auto spx = configOf(transportSpx);
  spx.Spx.Socket = 0x5E86;
  EXPECT_EQ("kxm.lsr.spx.5E86", claimedName(spx));

  auto netbios = configOf(transportNetbios);
  std::memset(netbios.Netbios.LocalName, ' ', sizeof netbios.Netbios.LocalName);
  netbios.Netbios.LocalName[0] = 'N';
  EXPECT_EQ("kxm.lsr.netbios.N", claimedName(netbios));

  auto lu62 = configOf(transportLu62);
  std::memset(lu62.Lu62.TpName, 'P', sizeof lu62.Lu62.TpName);
  EXPECT_EQ("kxm.lsr.lu62." + std::string(64, 'P'), claimedName(lu62));
}

TEST(ListenerClaim, FailsForAnUnknownTransportAndWithoutADirectory) {
  const TemporaryDirectory directory;
  setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
  Work work;
  auto config = configOf(TransportKind{9});
  EXPECT_EQ(internalError, cclCreateListenerEvent(&work, &config));

  setenv("ZVT_DATA_DIRECTORY", directory.file("missing").c_str(), 1);
  config.TransportType = transportTcp;
  EXPECT_EQ(communicationsFailed, cclCreateListenerEvent(&work, &config));
  EXPECT_STREQ("CreateEvent", work.Error.Texts[0]);
  EXPECT_EQ(-1, config.ListenerEvent);
}

}  // namespace
}  // namespace kx
