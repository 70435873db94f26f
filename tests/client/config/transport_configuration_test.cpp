/*
 * Checks what cprReadTransportConfig puts into a TransportConfig for TCP, LU 6.2, SPX and NetBIOS.
 * Values can come from built-in defaults, a stanza of client.ini, environment variables, or fields
 * that the caller filled in before the call. The tests arrange these sources first, then read
 * through readTransport and compare the fields. The order of writing and reading matters for TCP,
 * because a stanza that was read once is kept and later changes to the file do not show.
 */
#include <cstring>

#include "tests/client/config/configuration_fixture.h"

namespace {

class TransportConfiguration : public ConfigurationFixture {
 protected:
  // Sets the type and the first character of the queue manager's name and leaves the other fields
  // alone, so a test can fill in an address or a program name beforehand and see whether it
  // survives. With "*" a missing file is no error, unlike with a real name.
  std::int32_t readTransport(kx::TransportKind type, kx::TransportConfig* config) {
    config->TransportType = type;
    config->QMgrName[0] = '*';
    return kx::cprReadTransportConfig(&work_, config, &work_.Error);
  }
};

TEST_F(TransportConfiguration, WithoutAFileEachTransportHasItsDefaults) {
  kx::TransportConfig tcp;
  ASSERT_EQ(0, readTransport(kx::transportTcp, &tcp));
  EXPECT_STREQ("wsock32", tcp.Tcp.Library1);
  EXPECT_EQ(32756, tcp.Tcp.MaxTranSize);
  EXPECT_EQ(32756, tcp.Tcp.SndBuffSize);
  EXPECT_EQ(2048, tcp.Tcp.RcvBuffSize);
  EXPECT_EQ(100, tcp.Tcp.ListenerBacklog);
  // -1 lies outside the range of port numbers, so it cannot be confused with a configured port.
  EXPECT_EQ(-1, tcp.Tcp.Port);
  EXPECT_EQ(0, tcp.Tcp.IPAddressVersion);
  EXPECT_EQ(1, tcp.Tcp.ReadsExpire);
  EXPECT_EQ(0U, tcp.Tcp.OptionFlags);
  EXPECT_EQ(kx::tcpLookupOnError, tcp.Tcp.Flags);

  kx::TransportConfig lu62;
  ASSERT_EQ(0, readTransport(kx::transportLu62, &lu62));
  EXPECT_EQ(32762, lu62.Lu62.MaxTranSize);
  EXPECT_STREQ("wcpic32", lu62.Lu62.Library1);

  kx::TransportConfig spx;
  ASSERT_EQ(0, readTransport(kx::transportSpx, &spx));
  EXPECT_EQ(0x5E86, spx.Spx.Socket);
  EXPECT_EQ(5, spx.Spx.ListenerBacklog);
  EXPECT_EQ(65534, spx.Spx.MaxTranSize);
}

TEST_F(TransportConfiguration, TheTcpStanzaIsReadOnce) {
  writeFile(
      "TCP:\nMaxTranSize=1000\nPort=1500\nPort=1600\nLinger=yes\nBlockingReceiveTimeout=+30\n"
      "DNSLookupOnError=no\nLocalAddress=10.0.0.1\nKeepAlive=yes\n");
  kx::TransportConfig first;
  ASSERT_EQ(0, readTransport(kx::transportTcp, &first));
  // The 1000 of the file is below the least size and is raised to 4000. The send buffer, which the
  // file does not mention, follows the same value, as both are 32756 by default.
  EXPECT_EQ(4000, first.Tcp.MaxTranSize);
  EXPECT_EQ(4000, first.Tcp.SndBuffSize);
  // Of two entries with the same key the first counts: 1500, not 1600.
  EXPECT_EQ(1500, first.Tcp.Port);
  // KeepAlive=yes of the stanza has a field of its own and adds no bit here.
  EXPECT_EQ(kx::tcpLinger, first.Tcp.OptionFlags);
  EXPECT_EQ('+', first.Tcp.BlockingReceive.prefix);
  EXPECT_EQ(30, first.Tcp.BlockingReceive.seconds);
  EXPECT_EQ(0U, first.Tcp.Flags);
  EXPECT_EQ(1, first.Tcp.KeepAlive);
  EXPECT_STREQ("10.0.0.1", first.LocalAddress);

  // If the file were read again, the port would be 1700. It stays 1500, and the timeout stays 30
  // although the variable now says 10.
  writeFile("TCP:\nPort=1700\n");
  setenv("KXRCVBLKTO", "10", 1);
  kx::TransportConfig second;
  // Nine bytes are the eight characters and the terminating null.
  std::memcpy(second.LocalAddress, "10.0.0.2", 9);
  second.AcceptedHandle = 12;
  ASSERT_EQ(0, readTransport(kx::transportTcp, &second));
  EXPECT_EQ(1500, second.Tcp.Port);
  EXPECT_EQ(30, second.Tcp.BlockingReceive.seconds);
  EXPECT_STREQ("10.0.0.2", second.LocalAddress) << "the channel's own address counts";
  EXPECT_EQ(12, second.AcceptedHandle);
}

TEST_F(TransportConfiguration, VariablesWinOverTheTcpStanza) {
  // With this variable set, a read takes the current values, so the changes of KX_COMM in the loop
  // show. In the test above, a variable set after the first read had no effect.
  setenv("KXNOSTANZACACHE", "", 1);
  writeFile("TCP:\nLinger=yes\nIPAddressVersion=KXIPADDR_IPV6\nBlockingReceiveTimeout=x3\n");
  setenv("KXIPADDRV", "kxipaddr_ipv6", 1);
  setenv("KXRCVBLKTO", "10", 1);
  setenv("KXRCVBLKMIN", "4", 1);
  setenv("KX_LCLADDR", "10.0.0.3", 1);
  const struct {
    const char* variable;
    std::uint32_t options;
  } cases[] = {{"keepalive,linger", kx::tcpKeepAlive | kx::tcpLinger},
               {"nokeepalive", kx::tcpNoKeepAlive},
               {"peekcheck", kx::tcpPeekCheck},
               {"", 0}};
  // KX_COMM replaces the options of the stanza and does not add to them: "nokeepalive" yields that
  // one bit, although the file says Linger=yes.
  for (const auto& testCase : cases) {
    setenv("KX_COMM", testCase.variable, 1);
    kx::TransportConfig config;
    ASSERT_EQ(0, readTransport(kx::transportTcp, &config));
    EXPECT_EQ(testCase.options, config.Tcp.OptionFlags) << testCase.variable;
    EXPECT_EQ(0, config.Tcp.IPAddressVersion);
    EXPECT_EQ(0, config.Tcp.BlockingReceive.prefix);
    EXPECT_EQ(10, config.Tcp.BlockingReceive.seconds);
    EXPECT_EQ(4, config.Tcp.BlockingReceive.least);
    EXPECT_STREQ("10.0.0.3", config.LocalAddress);
  }
}

TEST_F(TransportConfiguration, OtherTransportsHaveTheirStanzas) {
  writeFile(
      "TCP:\nMaxTranSize=5000\nLU6.2:\nMaxTranSize=6000\nTPName=program\nLocalLU=LU1\n"
      "NETBIOS:\nLocalName=file\nNumSess=9\nSPX:\nSocket=1f\nKeepAlive=yes\n");
  kx::TransportConfig lu62;
  // Fills the whole field and leaves no terminator, so the field is compared by character and not
  // as a string.
  std::memset(lu62.Lu62.TpName, 'T', sizeof lu62.Lu62.TpName);
  ASSERT_EQ(0, readTransport(kx::transportLu62, &lu62));
  // Taken from the LU6.2 stanza; the 5000 belongs to TCP.
  EXPECT_EQ(6000, lu62.Lu62.MaxTranSize);
  EXPECT_EQ('T', lu62.Lu62.TpName[0]) << "the channel's own program counts";
  // Names in this field are padded with blanks, hence the comparison of four characters for a name
  // of three.
  EXPECT_EQ("LU1 ", std::string(lu62.Lu62.LocalLU, 4));

  kx::TransportConfig spx;
  ASSERT_EQ(0, readTransport(kx::transportSpx, &spx));
  // The digits are hexadecimal without a prefix: 1f is 1 * 16 + 15 = 31.
  EXPECT_EQ(0x1F, spx.Spx.Socket);
  EXPECT_EQ(1, spx.Spx.KeepAlive);

  setenv("KXNAME", "variable", 1);
  kx::TransportConfig netbios;
  ASSERT_EQ(0, readTransport(kx::transportNetbios, &netbios));
  EXPECT_EQ("variable ", std::string(netbios.Netbios.LocalName, 9));
  // KXNAME replaces just the name; the number of sessions still comes from the file.
  EXPECT_EQ(9, netbios.Netbios.NumSess);
  EXPECT_EQ(1, netbios.Netbios.NumNames);
}

TEST_F(TransportConfiguration, AnSpxSocketIsHexadecimalOrPassedOver) {
  // The prefix 0x and the case of the digits make no difference. A prefix without digits, a value
  // above FFFF such as 15E87, or a character that is no digit leaves the default 0x5E86, and the
  // read still succeeds.
  const std::pair<const char*, std::int32_t> cases[] = {
      {"5e87", 0x5E87}, {"0x5E87", 0x5E87}, {"0x", 0x5E86}, {"15E87", 0x5E86}, {"5E87h", 0x5E86}};
  for (const auto& [text, socket] : cases) {
    writeFile("SPX:\nSocket=" + std::string(text) + "\n");
    kx::TransportConfig spx;
    ASSERT_EQ(0, readTransport(kx::transportSpx, &spx));
    EXPECT_EQ(socket, spx.Spx.Socket) << text;
  }
}

TEST_F(TransportConfiguration, WhatIsMissingIsAnError) {
  kx::TransportConfig config;
  EXPECT_EQ(kx::resultCode(0x20009223), readTransport(kx::TransportKind{7}, &config));
  // Cleared so that the next check sees what its own call reports.
  work_.Error = {};
  // NetBIOS has no defaults to fall back on, unlike the other three transports, so a missing
  // stanza is an error that names the stanza.
  EXPECT_EQ(kx::resultCode(0x20009227), readTransport(kx::transportNetbios, &config));
  EXPECT_STREQ("NETBIOS", work_.Error.Texts[0]);
  work_.Error = {};
  config.TransportType = kx::transportSpx;
  // Overwrites the "*". For a named queue manager the missing client.ini is an error.
  std::memcpy(config.QMgrName, "QM1", 3);
  EXPECT_EQ(kx::rcNoSuchFile, kx::cprReadTransportConfig(&work_, &config, &work_.Error));
}

TEST_F(TransportConfiguration, TheTraceHidesTheLogon) {
  kx::TransportConfig config;
  std::memcpy(config.Lu62.UserIdentifier, "username    ", 12);
  std::memcpy(config.Lu62.Password, "secretword  ", 12);
  const std::string trace = traceOf([&] { readTransport(kx::transportLu62, &config); });
  // Shows that the block was traced at all; without this, an empty trace would pass the checks for
  // hidden text.
  EXPECT_NE(std::string::npos, trace.find("Transport Parameter Block"));
  EXPECT_NE(std::string::npos, trace.find("****"));
  // Looks for parts of the values, so that a value that is masked in part or split up by the dump
  // is found too.
  for (const char* part : {"user", "secr", "word"}) EXPECT_EQ(std::string::npos, trace.find(part)) << part;
}

}  // namespace
