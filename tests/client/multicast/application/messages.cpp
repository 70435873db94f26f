// Puts and gets.
#include <algorithm>
#include <chrono>
#include <optional>
#include <thread>

#include "application.h"

namespace application {

// The same number and size give the same bytes, so receive can build what publish sent and needs
// no copy of it. Without a size the length follows from the number and lies between 1 and 2000:
// number 0 gives 1 byte, number 1 gives 1 + 7919 % 2000 = 1920.
std::string numberedMessage(long number, long size) {
  std::string message(size != 0 ? size : 1 + number * 7919 % 2000, '\0');
  auto state = static_cast<std::uint64_t>(number + 1) * 0x9E3779B97F4A7C15;
  // The unsigned product wraps at 64 bits, which is well defined. The top byte is taken because
  // the low bits of such a generator repeat after a short period.
  for (char& byte : message) byte = static_cast<char>((state = state * 6364136223846793005 + 1) >> 56);
  return message;
}

// The handle belongs to the shared connection, so an object of this class may be made only after
// connect. The commands keep it as a local, which deletes it before the next line is read.
MessageHandle::MessageHandle() {
  KXCMHO options = KXCMHO_DEFAULT;
  Outcome outcome;
  KXCRTMH(connection, &options, &handle_, &outcome.compCode, &outcome.reason);
}

MessageHandle::~MessageHandle() {
  KXDMHO options = KXDMHO_DEFAULT;
  Outcome outcome;
  KXDLTMH(connection, &handle_, &options, &outcome.compCode, &outcome.reason);
}

void MessageHandle::set(const std::string& name, std::int32_t type, const std::string& value) const {
  KXSMPO options = KXSMPO_DEFAULT;
  KXPD descriptor = KXPD_DEFAULT;
  KXCHARV text = charv(name);
  Outcome outcome;
  KXSETMP(connection, handle_, &options, &text, &descriptor, type, std::ssize(value), value.data(),
          &outcome.compCode, &outcome.reason);
}

// Gives the value, or the reason in angle brackets, so that a test can compare either as text: a
// property that is not there shows as <2471>. A caller that does not care for the type passes
// null, and the type then goes to anyType.
std::string MessageHandle::inquire(const std::string& name, std::int32_t* type) const {
  KXIMPO options = KXIMPO_DEFAULT;
  KXPD descriptor = KXPD_DEFAULT;
  KXCHARV text = charv(name);
  std::string value(4096, '\0');
  std::int32_t anyType = 0, length = 0;
  Outcome outcome;
  KXINQMP(connection, handle_, &options, &text, &descriptor, type != nullptr ? type : &anyType,
          std::ssize(value), value.data(), &length, &outcome.compCode, &outcome.reason);
  return outcome.isDone() ? value.substr(0, length) : "<" + std::to_string(outcome.reason) + ">";
}

namespace {

Outcome put(KXHOBJ topic, const std::string& data, const Line& line, KXHMSG properties = KXHMSG_NONE) {
  KXMD md = KXMD_DEFAULT;
  line.text("msgid").copy(reinterpret_cast<char*>(md.MsgId), sizeof md.MsgId);
  KXPMO pmo = KXPMO_DEFAULT;
  pmo.Version = 3;
  // Here the options of the line replace the default and are not added to it, so a line that sets
  // options must include KXPMO_NO_SYNCPOINT if it still wants that.
  pmo.Options = line.setting("options", KXPMO_NO_SYNCPOINT);
  pmo.OriginalMsgHandle = properties;
  Outcome outcome;
  KXPUT(connection, topic, &md, &pmo, std::ssize(data), data.data(), &outcome.compCode, &outcome.reason);
  return outcome;
}

// The data keep their size, as the room for the message.
Outcome get(KXHOBJ queue, KXHMSG handle, std::int32_t wait, KXMD* md, std::string* room,
            std::int32_t* length) {
  *md = KXMD_DEFAULT;
  md->Version = 2;
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Version = 4;
  // The handle decides where properties go: into it if there is one, otherwise they are left out
  // and the room holds only the data.
  gmo.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT |
                (handle != KXHMSG_NONE ? KXGMO_PROPERTIES_IN_HANDLE : KXGMO_NO_PROPERTIES);
  gmo.WaitInterval = wait;
  // Whatever message is next will do, with no regard to identifiers. The await command leaves this
  // field at its default instead.
  gmo.MatchOptions = KXMO_NONE;
  gmo.MsgHandle = handle;
  Outcome outcome;
  // The whole room is offered each time, and length tells how much of it counts. Callers must look
  // at no more than that, since bytes of an earlier message may follow.
  KXGET(connection, queue, md, &gmo, std::ssize(*room), room->data(), length, &outcome.compCode,
        &outcome.reason);
  return outcome;
}

// put NAME TEXT [options=N] [msgid=TEXT] [property=NAME value=TEXT]
const Command putCommand("put", [](const Line& line) -> std::string {
  if (!line.has("property")) return put(handles.at(line[0]).object, line[1], line);
  // Lives until the put has returned, as the call reads the properties through it.
  const MessageHandle properties;
  properties.set(line.text("property"), KXTYPE_STRING, line.text("value"));
  return put(handles.at(line[0]).object, line[1], line, properties);
});

// publish NAME FIRST COUNT [size=N] [pause=MICROSECONDS]: numbered messages
const Command publishCommand("publish", [](const Line& line) -> std::string {
  // FIRST 5 and COUNT 3 send the messages 5, 6 and 7. The first put that is not done ends the
  // command, and the answer names its number.
  for (long number = line.number(1); number < line.number(1) + line.number(2); ++number) {
    const Outcome outcome =
        put(handles.at(line[0]).object, numberedMessage(number, line.setting("size")), line);
    if (!outcome.isDone()) return "message " + std::to_string(number) + ": " + std::string(outcome);
    std::this_thread::sleep_for(std::chrono::microseconds(line.setting("pause")));
  }
  return "done";
});

// get NAME [PROPERTY...] [wait=MILLISECONDS]: the text of the next message, and the values of those
// properties
const Command getCommand("get", [](const Line& line) -> std::string {
  const MessageHandle properties;
  std::string room(100000, '\0');
  std::int32_t length = 0;
  KXMD md;
  const Outcome outcome =
      get(handles.at(line[0]).object, properties, line.setting("wait", Patience), &md, &room, &length);
  if (!outcome.isDone()) return outcome;
  // Cuts the room to the message before anything is appended, so that the values follow the text
  // and not the zero bytes behind it. A message "sound" with the property colour then answers
  // "sound red".
  room.resize(length);
  for (std::size_t index = 1; index < line.words.size(); ++index)
    room += " " + properties.inquire(line[index]);
  return room;
});

// get-plain NAME: with no word about properties; the format and the data, with blanks for what is no text
const Command getPlainCommand("get-plain", [](const Line& line) -> std::string {
  // Unlike get above, this sets no version and no option about properties, so the defaults of the
  // library apply to both.
  KXMD md = KXMD_DEFAULT;
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT;
  gmo.WaitInterval = Patience;
  std::string room(10000, '\0');
  std::int32_t length = 0;
  Outcome outcome;
  KXGET(connection, handles.at(line[0]).object, &md, &gmo, std::ssize(room), room.data(), &length,
        &outcome.compCode, &outcome.reason);
  if (!outcome.isDone()) return outcome;
  room.resize(length);
  // Control characters would break the answer, which has to be one line. Where char is signed,
  // bytes from 0x80 up compare as negative and turn into blanks too.
  std::ranges::replace_if(
      room, [](char byte) { return byte < ' '; }, ' ');
  // The format is a field of fixed width with no terminator, hence the explicit size. Its padding
  // stays in the answer.
  return std::string(md.Format, sizeof md.Format) + room;
});

// await NAME MSGID MILLISECONDS: the outcome of a get for that identifier
const Command awaitCommand("await", [](const Line& line) -> std::string {
  KXMD md = KXMD_DEFAULT;
  // An identifier shorter than the field leaves the rest as KXMD_DEFAULT has it, just as put does
  // with msgid, so the same text gives the same identifier on both sides.
  line[1].copy(reinterpret_cast<char*>(md.MsgId), sizeof md.MsgId);
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_NO_PROPERTIES;
  gmo.WaitInterval = line.number(2);
  char room[2000];
  std::int32_t length = 0;
  Outcome outcome;
  KXGET(connection, handles.at(line[0]).object, &md, &gmo, sizeof room, room, &length, &outcome.compCode,
        &outcome.reason);
  return outcome;
});

// skip-to NAME TEXT: gets whatever comes before that message, and that one
const Command skipCommand("skip-to", [](const Line& line) -> std::string {
  const MessageHandle properties;
  std::string room(1000000, '\0');
  // Ends at the wanted text or at a get that fails, for instance when Patience runs out. A mere
  // warning does not end it. Tests use this to get past a number of messages that they cannot
  // predict.
  for (KXMD md;;) {
    std::int32_t length = 0;
    const Outcome outcome = get(handles.at(line[0]).object, properties, Patience, &md, &room, &length);
    if (outcome.compCode == KXCC_FAILED || room.compare(0, length, line[1]) == 0) return outcome;
  }
});

// receive NAME FIRST COUNT [size=N] [topic=TOPIC]: the next messages must be these numbered ones. With a
// topic they are got with a message handle, and must have been published there.
const Command receiveCommand("receive", [](const Line& line) -> std::string {
  // Holds a handle only if a topic is given, so the two forms of the command cover both ways of
  // getting: with properties in a handle, and without any.
  std::optional<MessageHandle> properties;
  if (line.has("topic")) properties.emplace();
  // 2000 is the longest message that numberedMessage makes without a size, so the room fits either
  // kind.
  std::string room(std::max(line.setting("size"), 2000L), '\0');
  for (long number = line.number(1); number < line.number(1) + line.number(2); ++number) {
    const std::string which = "message " + std::to_string(number) + ": ";
    std::int32_t length = 0;
    KXMD md;
    const Outcome outcome = get(handles.at(line[0]).object, properties ? KXHMSG{*properties} : KXHMSG_NONE,
                                Patience, &md, &room, &length);
    if (!outcome.isDone()) return which + std::string(outcome);
    // Compares exactly the bytes received, so a message that is too short or too long fails as
    // well as one with wrong content or out of turn.
    if (room.compare(0, length, numberedMessage(number, line.setting("size"))) != 0)
      return which + "other data, " + std::to_string(length) + " bytes";
    if (properties && properties->inquire("KXTopicString") != line.text("topic"))
      return which + "from " + properties->inquire("KXTopicString");
  }
  return "done";
});

}  // namespace
}  // namespace application
