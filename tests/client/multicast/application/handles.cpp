// Connections, topics and subscriptions.
#include "application.h"

namespace application {

// Lets one call do the whole job: KXSO_MANAGED leaves the queue to the queue manager, so the line
// names none, and the handle of that queue arrives in made->object, beside made->subscription.
// selector and userData are named locals instead of temporaries, so that they last until the call
// has returned.
Outcome subscribe(KXHCONN hconn, const std::string& topic, const Line& line, Handles* made) {
  const std::string selector = line.text("selector"), userData = line.text("userdata");
  KXSD sd = KXSD_DEFAULT;
  // The options of the line are or-ed in, so they can add bits to these two but not take them
  // away.
  sd.Options = KXSO_CREATE | KXSO_MANAGED | static_cast<std::int32_t>(line.setting("options"));
  sd.ObjectString = charv(topic);
  sd.SubUserData = charv(userData);
  sd.SelectionString = charv(selector);
  // Replaces the length that charv set, so a test can send one that does not fit the text:
  // selectorlength=-5 must end in reason 29465.
  sd.SelectionString.StringLength = line.setting("selectorlength", sd.SelectionString.StringLength);
  sd.PubPriority = line.setting("priority", sd.PubPriority);
  // copy stops at the size of the field and adds no terminator. A shorter text leaves the rest of
  // the field as KXSD_DEFAULT set it. The same goes for the next two.
  line.text("correlid").copy(reinterpret_cast<char*>(sd.SubCorrelId), sizeof sd.SubCorrelId);
  line.text("token").copy(reinterpret_cast<char*>(sd.PubAccountingToken), sizeof sd.PubAccountingToken);
  line.text("identity").copy(sd.PubApplIdentityData, sizeof sd.PubApplIdentityData);
  Outcome outcome;
  // With noqueue the call gets no place for the queue handle, which the tests expect to fail with
  // 2019.
  KXSUB(hconn, &sd, line.has("noqueue") ? nullptr : &made->object, &made->subscription, &outcome.compCode,
        &outcome.reason);
  return outcome;
}

// Takes the address, so that the call works on the entry of the map itself and not on a copy. It
// serves both close and unsubscribe, which differ only in the handle they pass.
Outcome close(KXHCONN hconn, KXHOBJ* hobj) {
  Outcome outcome;
  KXCLOSE(hconn, hobj, KXCO_NONE, &outcome.compCode, &outcome.reason);
  return outcome;
}

namespace {

// connect [options=N]
const Command connectCommand("connect", [](const Line& line) -> std::string {
  return connect(&connection, line.setting("options"));
});

const Command disconnectCommand("disconnect", [](const Line&) -> std::string {
  Outcome outcome;
  KXDISC(&connection, &outcome.compCode, &outcome.reason);
  return outcome;
});

// open NAME TOPIC [options=N]
const Command openCommand("open", [](const Line& line) -> std::string {
  // The line's options are or-ed with KXOO_OUTPUT below, so the topic is opened for puts whatever
  // they say.
  KXOD od = KXOD_DEFAULT;
  od.Version = 4;
  od.ObjectType = KXOT_TOPIC;
  od.ObjectString = charv(line[1]);
  Outcome outcome;
  KXOPEN(connection, &od, KXOO_OUTPUT | line.setting("options"), &handles[line[0]].object, &outcome.compCode,
         &outcome.reason);
  return outcome;
});

// subscribe NAME TOPIC [the settings above]
const Command subscribeCommand("subscribe", [](const Line& line) -> std::string {
  // The index creates the entry for a new name even if the subscribe then fails. That is why
  // "handles s" can still answer after a failure, where at() would throw for a name nobody has
  // used.
  return subscribe(connection, line[1], line, &handles[line[0]]);
});

// close NAME: an open topic, or the queue of a subscription
const Command closeCommand("close", [](const Line& line) -> std::string {
  // Only the queue handle goes here; the subscription of the same entry stays until unsubscribe.
  return close(connection, &handles.at(line[0]).object);
});

// unsubscribe NAME
const Command unsubscribeCommand("unsubscribe", [](const Line& line) -> std::string {
  return close(connection, &handles.at(line[0]).subscription);
});

// handles NAME: the two words
const Command handlesCommand("handles", [](const Line& line) {
  return std::to_string(handles.at(line[0]).object) + " " + std::to_string(handles.at(line[0]).subscription);
});

// failed: the outcome of the re-open that ended a reconnection, and the topic
const Command failedCommand("failed", [](const Line&) {
  // The call writes the topic into these 100 bytes through ObjectString and puts its length into
  // StringLength. A length above 100 gives just the 100 bytes, as substr stops at the end.
  std::string topic(100, '\0');
  KXSTS status = KXSTS_DEFAULT;
  status.Version = 2;
  status.ObjectString = {topic.data(), 0, static_cast<std::int32_t>(topic.size()), 0, KXCCSID_DEFAULT};
  Outcome outcome;
  KXSTAT(connection, KXSTAT_RECONNECTION_ERROR, &status, &outcome.compCode, &outcome.reason);
  // Two outcomes are at play. If KXSTAT itself fails, its own codes are the answer; only when it
  // is done do the codes it reported take their place.
  if (outcome.isDone()) outcome = {status.CompCode, status.Reason};
  return std::string(outcome) + " " + topic.substr(0, status.ObjectString.StringLength);
});

// inquire NAME SELECTOR... [room=N]: the outcome, and the integers that were written
const Command inquireCommand("inquire", [](const Line& line) {
  std::vector<std::int32_t> selectors;
  for (std::size_t index = 1; index < line.words.size(); ++index) selectors.push_back(line.number(index));
  // Each value starts as -1, the mark for one that was not written. With two selectors and room=1
  // the call is told of two selectors but of space for one integer, so a test can see what happens
  // when the space is short.
  std::vector<std::int32_t> values(line.setting("room", std::ssize(selectors)), -1);
  Outcome outcome;
  KXINQ(connection, handles.at(line[0]).object, std::ssize(selectors), selectors.data(), std::ssize(values),
        values.data(), 0, nullptr, &outcome.compCode, &outcome.reason);
  std::string answer = outcome;
  for (const std::int32_t value : values)
    if (value != -1) answer += " " + std::to_string(value);
  return answer;
});

}  // namespace
}  // namespace application
