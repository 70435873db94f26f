#include <algorithm>
#include <cstdlib>
#include <functional>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "tests/comms/tcp/tcp_conversation.h"
#include "tests/temporary_directory.h"

namespace {

class AcceptedConnections : public TcpConversation {
 protected:
  // The conversation is the inbound end, the partner connects.
  void accept() {
    allocate();
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const auto address = loopbackAddress(listener.port());
    ASSERT_EQ(0, ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    partner = LoopbackPartner(socket);
    config.AcceptedHandle = listener.accept();
    ASSERT_EQ(0, kx::cccAcceptConversation(&work, &config, conversation)) << errorText();
  }
  std::int32_t socketOption(int option) const {
    std::int32_t value = 0;
    socklen_t length = sizeof value;
    getsockopt(conversation->Socket, SOL_SOCKET, option, &value, &length);
    return value;
  }
};

TEST_F(AcceptedConnections, BelongToTheConversationAndNameBothEnds) {
  accept();
  EXPECT_EQ(kx::noSocket, config.AcceptedHandle);
  EXPECT_STREQ("127.0.0.1", conversation->PeerName);
  EXPECT_EQ(listener.address(), conversation->LocalAddress);
  EXPECT_EQ(0, std::string(conversation->TraceRemoteAddress).find("127.0.0.1("));
  EXPECT_EQ(0U, conversation->Outbound);

  EXPECT_EQ(0, send(makeSegment("hello")));
  EXPECT_EQ(makeSegment("hello"), partner.receive(makeSegment("hello").size()));
  partner.send(makeSegment("there"));
  EXPECT_EQ(0, receive());

  // The end of the conversation is the end of the connection.
  free();
  EXPECT_EQ("", partner.receive(1));
}

TEST_F(AcceptedConnections, ATlsHandshakeNeedsAKeyRepository) {
  accept();
  partner.send(std::string("\x16\x03\x01\x00\x4A\x01\x00\x00", 8));
  EXPECT_EQ(kx::resultCode(0x20009627), receive());
}

TEST_F(AcceptedConnections, BuffersFollowTheConfiguration) {
  connect();
  const auto sized = [this](kx::SocketBufferKind kind) {
    EXPECT_EQ(0, kx::cciTcpSetBuffers(&work, conversation, kind));
    return std::pair(socketOption(SO_SNDBUF), socketOption(SO_RCVBUF));
  };
  // A client leaves sizes that are large enough to the system.
  const auto before = std::pair(socketOption(SO_SNDBUF), socketOption(SO_RCVBUF));
  EXPECT_EQ(before, sized(kx::SocketBufferKind::client));

  // The system counts its own needs in, so sizes are compared among themselves.
  conversation->Tcp.SndBuffSize = 20000;
  conversation->Tcp.RcvBuffSize = 40000;
  const auto standard = sized(kx::SocketBufferKind::standard);
  EXPECT_LT(standard.first, standard.second);
  const auto receivingEnd = sized(kx::SocketBufferKind::receivingEnd);
  EXPECT_EQ(receivingEnd, std::pair(standard.second, standard.first));
}

TEST_F(AcceptedConnections, EachSettingOfTheFileReachesTheSocket) {
  const TemporaryDirectory directory;
  const auto file = directory.write("client.ini",
                                    "TCP:\nLinger=yes\nKeepAlive=yes\n"
                                    "SndBuffSize=10000\nRcvBuffSize=15000\n"
                                    "RcvSndBuffSize=20000\nRcvRcvBuffSize=25000\n"
                                    "ClntSndBuffSize=30000\nClntRcvBuffSize=35000\n"
                                    "SvrSndBuffSize=40000\nSvrRcvBuffSize=45000\n");
  setenv("KXCLNTCF", file.c_str(), 1);
  connect();
  EXPECT_EQ(1, socketOption(SO_LINGER));
  EXPECT_EQ(1, socketOption(SO_KEEPALIVE));

  std::vector<std::int32_t> sizes;
  using enum kx::SocketBufferKind;
  for (const auto kind : {standard, receivingEnd, client, server}) {
    EXPECT_EQ(0, kx::cciTcpSetBuffers(&work, conversation, kind));
    sizes.insert(sizes.end(), {socketOption(SO_SNDBUF), socketOption(SO_RCVBUF)});
  }
  EXPECT_EQ(sizes.end(), std::ranges::adjacent_find(sizes, std::greater_equal())) << "as in the file";
}

TEST_F(AcceptedConnections, TheNameInACertificateBecomesTheChannels) {
  kx::ChannelDefinition definition{};
  definition.TlsPeerName = "CN=old";
  kx::RSTE status;
  kx::RSES session;
  session.StatusEntry = &status;
  work.pSess = &session;
  EXPECT_EQ(0, kx::cciSetChannelPeerName(&work, "CN=partner,O=x", 10, &definition, true));
  EXPECT_EQ("CN=partner", definition.TlsPeerName);
  EXPECT_EQ("CN=partner ", std::string(status.PartnerSubjectName, 11));
  work.pSess = nullptr;
}

TEST(BadData, WhatBrowsersAndTerminalsSendNeedsNoRecord) {
  using namespace std::string_literals;
  const struct {
    std::string data;
    bool recorded;
  } cases[] = {
      {"GET /index.html", false},
      {"GET ", true},
      {"POST /a", false},
      {"POST x", true},
      {"\r\n\r\n", false},
      {"\x04\x04\x04\x04 and more", false},
      {"\xFF\xF4\xFF\xFD\x06"s, false},
      {"\xFF\xFB\x1F\xFF\xFB\x20\xFF\xFB\x18\xFF\xFB\x27\xFF\xFD\x01\xFF"s, false},
      {"\xFF\xFB\x1F\xFF\xFB\x20\xFF\xFB\x18\xFF\xFB\x27\xFF\xFD\x01"s, true},
      {"TSH ", true},
  };
  for (const auto& [data, recorded] : cases)
    EXPECT_EQ(recorded, kx::cciTcpCheckBadData(8, 1, data.data(), static_cast<std::uint32_t>(data.size())))
        << data;
}

}  // namespace
