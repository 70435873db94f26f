/*
 * Sends heartbeats and tells incoming ones apart by their flag: requests are answered with the
 * opposite flag, and answers lower the count of unanswered ones. beginInterval has to run before
 * sendHeartbeatWhenDue, since the next time starts out as never.
 */
#include "tests/queuemanager/heartbeats.h"

#include "tests/queuemanager/channel_exits.h"
#include "tests/queuemanager/shared_socket.h"

namespace standin {

namespace {

constexpr int ReversedLevel = 9;  // there the flag marks answers, on shared sockets

// The flag value that marks a request. At level 9 on a shared socket it is false, so a set flag
// there is an answer.
bool flagOfRequests(const Conversation& conversation) {
  return !conversation.socket.isShared() || conversation.agreed.level != ReversedLevel;
}

void send(const Conversation& conversation, bool flag) {
  Bytes segment = singleSegment(SegmentHeartbeat, flag ? FlagAnswerWanted : 0, conversation.ccsid);
  // On a shared socket the segment goes out as control data and passes no conversation's send
  // exit.
  bool isOfSocket = conversation.socket.isShared();
  conversation.socket.send(isOfSocket ? control(std::move(segment))
                                      : throughSendExit(conversation, std::move(segment)));
}

}  // namespace

void sendHeartbeat(Heartbeats& heartbeats, const Conversation& conversation) {
  ++heartbeats.unanswered;
  send(conversation, flagOfRequests(conversation));
}

void takeHeartbeat(Heartbeats& heartbeats, const Conversation& conversation, const SegmentHeader& header) {
  bool flag = header.flags & FlagAnswerWanted;
  if (flag == flagOfRequests(conversation)) {
    // Only requests use up a planned heartbeat fault; answers from the client don't.
    if (!conversation.core.faults.take(SegmentHeartbeat).noReply) send(conversation, !flag);
    return;
  }
  expect(heartbeats.unanswered > 0, "a heartbeat is answered that was not sent");
  --heartbeats.unanswered;
}

void beginInterval(Heartbeats& heartbeats, const Conversation& conversation) {
  std::chrono::seconds interval(conversation.agreed.heartbeatInterval);
  // An interval of 0 turns heartbeats off.
  heartbeats.next = interval.count() == 0 ? Clock::time_point::max() : Clock::now() + interval;
}

void sendHeartbeatWhenDue(Heartbeats& heartbeats, const Conversation& conversation) {
  if (Clock::now() < heartbeats.next) return;
  sendHeartbeat(heartbeats, conversation);
  beginInterval(heartbeats, conversation);
}

}  // namespace standin
