// Both ends of a link in one process, through the faces.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <future>

#include "platform/common/text.h"
#include "platform/links/cpic_face.h"
#include "platform/links/link_records.h"
#include "platform/links/netbios_face.h"
#include "tests/temporary_directory.h"

namespace {

using namespace kx;

class Links : public testing::Test {
 protected:
  // A data directory whose path is longer than a socket address.
  Links() {
    std::filesystem::create_directory(data);
    setenv("ZVT_DATA_DIRECTORY", data.c_str(), 1);
  }

  const std::string data = dataDirectory().file(std::string(200, 'd'));
};

TEST_F(Links, KeepAnyNameInsideTheirPrivateFolder) {
  // The slashes and dots would lead out of the folder if the name were used as a path.
  const LinkAddress address{"cpic", "../../outside/of the folder"};
  // Optional, so that the first listener can be ended while the second object lives on to take
  // over the address.
  std::optional<LinkListener> first(std::in_place);
  LinkListener second;
  ASSERT_EQ(listenOnLink(address, &*first), 0);
  EXPECT_EQ(listenOnLink(address, &second), EADDRINUSE);
  EXPECT_EQ(connectLink(Descriptor(newLinkSocket()).get(), address), 0);
  EXPECT_EQ(std::filesystem::status(data + "/links").permissions(), std::filesystem::perms::owner_all);

  first.reset();
  // Once the listener is gone a call is refused, and the address is free for the next one.
  EXPECT_EQ(connectLink(Descriptor(newLinkSocket()).get(), address), ECONNREFUSED);
  EXPECT_EQ(listenOnLink(address, &second), 0);
}

TEST_F(Links, DropCallersThatSendNoOpening) {
  const LinkAddress address{"netbios", "PATIENT"};
  LinkListener listener;
  ASSERT_EQ(listenOnLink(address, &listener), 0);
  const Descriptor silent(newLinkSocket()), wrong(newLinkSocket());
  ASSERT_EQ(connectLink(silent.get(), address), 0);
  ASSERT_EQ(connectLink(wrong.get(), address), 0);
  ASSERT_EQ(send(wrong.get(), "\xFF\xFF\xFF\xFF\x01", 5, 0), 5);
  RecordLink calling, accepted;
  // Both bad callers are connected before this one, so the accept has to get past them first. The
  // call runs in its own thread because it ends only when the other side has accepted.
  auto call = std::async([&] { return callOverLink(address, std::string_view("good"), &calling); });
  char opening[4];
  ASSERT_TRUE(acceptOverLink(listener, opening, &accepted));
  EXPECT_EQ(std::string_view(opening, 4), "good");
  EXPECT_EQ(call.get(), CallOutcome::accepted);
  // Reading 0 bytes means that the other side closed the connection, so the silent caller was
  // really dropped.
  EXPECT_EQ(recv(silent.get(), opening, 1, 0), 0);
}

// The name goes through setField, but the partner is copied as it stands, so a partner's name must
// already be padded to its full length.
NCB issue(NetbiosCommand command, std::string_view name, std::string_view partner = {}) {
  NCB ncb{.Command = command};
  setField(ncb.Name, name);
  std::ranges::copy(partner, ncb.CallName);
  Netbios(&ncb);
  return ncb;
}

NCB onSession(NetbiosCommand command, const NCB& session, std::span<char> bytes = {}) {
  NCB ncb{.Command = command,
          .SessionNumber = session.SessionNumber,
          .Buffer = bytes.data(),
          .Length = static_cast<std::uint16_t>(bytes.size())};
  Netbios(&ncb);
  return ncb;
}

TEST_F(Links, GiveNetbiosItsNamesSessionsAndMessages) {
  using enum NetbiosCommand;
  constexpr std::string_view server = "SERVER          ";
  // A reset takes its limits from CallName, here 2 sessions and 2 names, and the length is given
  // because one of the bytes is zero. The third name is refused below, and so is a second call, as
  // both ends of the first one take a session.
  issue(reset, "", {"\x02\x00\x02", 3});
  EXPECT_EQ(issue(call, "CLIENT", server).ReturnCode, netbiosNameNotAdded);
  EXPECT_EQ(issue(addName, "CLIENT").ReturnCode, netbiosOk);
  EXPECT_EQ(issue(addName, "CLIENT").ReturnCode, netbiosNameThereAlready);
  EXPECT_EQ(issue(addName, server).ReturnCode, netbiosOk);
  EXPECT_EQ(issue(addName, "THIRD").ReturnCode, netbiosNameTableFull);
  EXPECT_EQ(issue(call, "CLIENT", server).ReturnCode, netbiosNobodyListens);

  auto listening = std::async([&] { return issue(listen, server, "*"); });
  NCB caller;
  // The listen runs in another thread and may not be in place yet, so the call is repeated until
  // somebody listens.
  do caller = issue(call, "CLIENT", server);
  while (caller.ReturnCode == netbiosNobodyListens);
  const NCB called = listening.get();
  ASSERT_EQ(caller.ReturnCode, netbiosOk);
  EXPECT_EQ(fieldText(called.CallName), "CLIENT");
  EXPECT_EQ(issue(call, "CLIENT", server).ReturnCode, netbiosSessionTableFull);

  std::string text = "one message", room(8, '.');
  EXPECT_EQ(onSession(send, caller, text).ReturnCode, netbiosOk);
  // Hanging up does not discard what was sent: the partner can still receive the message and
  // learns of the end afterwards.
  EXPECT_EQ(onSession(hangUp, caller).ReturnCode, netbiosOk);
  EXPECT_EQ(onSession(hangUp, caller).ReturnCode, netbiosNoSuchSession);
  // The message has 11 bytes and the room 8, so "one mess" comes first and is marked incomplete.
  // The remaining 3 bytes, "age", then overwrite only the start of the room, which leaves "age
  // mess".
  EXPECT_EQ(onSession(receive, called, room).ReturnCode, netbiosIncomplete);
  EXPECT_EQ(onSession(receive, called, room).Length, 3);
  EXPECT_EQ(room, "age mess");
  EXPECT_EQ(onSession(send, called, text).ReturnCode, netbiosSessionClosed);
  EXPECT_EQ(onSession(receive, called, room).ReturnCode, netbiosSessionClosed);

  listening = std::async([&] { return issue(listen, server, "*"); });
  issue(reset, "");
  // The reset may come before or after the listen has begun, so only the failure is certain and
  // not its code.
  EXPECT_NE(listening.get().ReturnCode, netbiosOk);
  EXPECT_EQ(onSession(receive, called, room).ReturnCode, netbiosNoSuchSession);
}

// One end of a conversation. The id is filled by cminit on the calling side and by cmaccp on the
// accepting side, and must be set before send or receive is used.
struct CpicEnd {
  std::int32_t send(std::string_view data) const {
    const auto length = static_cast<std::int32_t>(data.size());
    std::int32_t ignored, code;
    cpic::cmsend(id, data.data(), &length, &ignored, &code);
    return code;
  }
  // The data, "turn", or the return code.
  std::string receive(std::int32_t room) const {
    std::string data(static_cast<std::size_t>(room), '\0');
    std::int32_t ignored, length, status, code;
    cpic::cmrcv(id, data.data(), &room, &ignored, &length, &status, &ignored, &code);
    if (code != CM_OK) return std::to_string(code);
    // A change of turn is told by the status and not by data, so it is looked at before the text
    // is cut to the length received.
    return status == CM_SEND_RECEIVED ? "turn" : data.substr(0, static_cast<std::size_t>(length));
  }

  char id[cpicIdLength];
};

TEST_F(Links, GiveCpicItsTurnsAndEnds) {
  const std::int32_t two = 2, eight = 8;
  std::int32_t code = 0;
  cpic::cmsltp("TP      ", &eight, &code);
  ASSERT_EQ(code, CM_OK);
  // Each way of ending is paired with the code that the partner's next receive must return.
  for (const auto& [type, end] :
       {std::pair(CM_DEALLOCATE_FLUSH, "18"), std::pair(CM_DEALLOCATE_ABEND, "17")}) {
    CpicEnd caller, called;
    // Accepting waits for a caller, so it needs a thread of its own while this one allocates the
    // conversation.
    auto accepting = std::async([&] {
      std::int32_t accepted;
      cpic::cmaccp(called.id, &accepted);
    });
    cpic::cminit(caller.id, "        ", &code);
    cpic::cmspln(caller.id, "LOCAL.LU", &eight, &code);
    cpic::cmstpn(caller.id, "TP", &two, &code);
    cpic::cmallc(caller.id, &code);
    accepting.get();
    ASSERT_EQ(code, CM_OK);

    // The accepting end starts as the receiver and may not send before it is given the turn.
    EXPECT_EQ(called.send("early"), CM_PROGRAM_STATE_CHECK);
    EXPECT_EQ(caller.send("first"), CM_OK);
    EXPECT_EQ(caller.send("second"), CM_OK);
    // No room yields no data and uses nothing up, so "first" is still complete for the next
    // receive.
    EXPECT_EQ(called.receive(0), "");
    EXPECT_EQ(called.receive(100), "first");
    // A record longer than the room is handed out in parts: 3 of the 6 characters now, "ond" with
    // the next call.
    EXPECT_EQ(called.receive(3), "sec");
    EXPECT_EQ(called.receive(100), "ond");
    // By receiving, the caller gives up its turn and then waits for the reply, so this has to run
    // beside the called end.
    auto reply = std::async([&] { return caller.receive(100); });
    EXPECT_EQ(called.receive(0), "turn");
    EXPECT_EQ(called.send("reply"), CM_OK);
    EXPECT_EQ(reply.get(), "reply");

    cpic::cmsdt(called.id, &type, &code);
    cpic::cmdeal(called.id, &code);
    EXPECT_EQ(caller.receive(100), end);
    // The end is reported once. After that the conversation is gone for the caller as well, and
    // its id is no longer accepted.
    EXPECT_EQ(caller.receive(100), "24");
    EXPECT_EQ(called.send("late"), CM_PROGRAM_PARAMETER_CHECK);
  }
}

}  // namespace
