#include "tests/client/sharing/shared_socket.h"

#include <vector>

namespace {

TEST_F(SharedSocket, AMemberSendsAndReceives) {
  Member first;
  share(first);
  EchoPartner echo(std::move(partner));
  std::string reply;
  EXPECT_EQ(0, first.send("question"));
  EXPECT_EQ(0, first.receive(&reply));
  EXPECT_EQ("question", reply);
  EXPECT_EQ(0, first.exchange("other", &reply));
  EXPECT_EQ("other", reply);
  first.leave();
}

TEST_F(SharedSocket, ManyThreadsComeAndGo) {
  Member first;
  share(first);
  EchoPartner echo(std::move(partner));
  std::vector<std::thread> threads;
  for (std::uint32_t i = 1; i < mostConversations; ++i)
    threads.emplace_back([&, i] {
      Member member;
      std::string reply;
      for (int round = 0; round < 50; ++round) {
        ASSERT_EQ(0, member.join(first.conversation()));
        ASSERT_NE(nullptr, member.conversation());
        for (int message = 0; message < 20; ++message) {
          const std::string text(static_cast<std::size_t>(i * 1000 + message), static_cast<char>('a' + i));
          if (message % 3 == 0) {
            ASSERT_EQ(0, member.exchange(text, &reply));
          } else {
            ASSERT_EQ(0, member.send(text));
            ASSERT_EQ(0, member.receive(&reply));
          }
          ASSERT_EQ(text, reply);
        }
        member.leave();
      }
    });
  for (auto& thread : threads) thread.join();
  first.leave();
}

}  // namespace
