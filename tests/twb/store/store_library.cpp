// libtwbi.so: replays the file of twbstore, and then follows it. README.md has the commands.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <map>
#include <span>
#include <sstream>
#include <thread>
#include <utility>

#include "lib/twb/include/twbi.h"
#include "tests/twb/store/store_file.h"

// The settings of one connection, filled by twb_defineConnection and read by the retrieval and the
// clock. A command without a value, such as refuse, is stored with an empty one and counts by its
// presence.
struct twbConnection {
  std::string path;
  std::string instance;
  std::map<std::string, std::string> commands;

  bool has(const std::string& command) const { return commands.contains(command); }
  // The fallback is only for an absent command. One that is present needs a number, because
  // std::stoll throws on an empty text.
  std::int64_t number(const std::string& command, std::int64_t otherwise) const {
    return has(command) ? std::stoll(commands.at(command)) : otherwise;
  }
  std::int64_t clockShift() const { return number("shift", 0) * 1'000'000'000; }
};

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int PositionInStream = 1, PositionInTopic = 4;

struct Error {
  int code;
  const char* name;
  const char* text;
};
constexpr Error Refused{4001, "TWB_REFUSED", "The store refuses the connection"};
constexpr Error NoTime{4002, "TWB_NO_TIME", "The store does not tell its time"};
constexpr Error Broken{4003, "TWB_BROKEN", "The retrieval broke off"};
constexpr Error BadCall{4004, "TWB_BAD_CALL", "The arguments are not those of a retrieval"};

// The file is global because twb_getCurrentTime gets no connection to ask.
std::string leapFile;  // of the last connection

// Each thread sees only its own last failure, and a later success does not clear it.
thread_local Error lastError{0, "TWB_OK", "No error"};
std::atomic<twbLogHandler> logHandler = nullptr;

int fail(const Error& error) {
  lastError = error;
  return error.code;
}

void logIfAsked(const twbConnection& connection, const char* text) {
  const twbLogRecord record{"TWBI0042", text, connection.instance.c_str(),
                            static_cast<std::int32_t>(connection.number("log", 0))};
  // The handler is read once, so another thread may replace it between the test and the call.
  if (const twbLogHandler handler = logHandler; handler && connection.has("log")) handler(&record);
}

// The whole records of a file that grows.
class Tail {
 public:
  explicit Tail(const std::string& path) : file_(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
  Tail(const Tail&) = delete;
  ~Tail() { close(file_); }

  bool isOpen() const { return file_ >= 0; }

  // The end of the file and a failed read both give nothing. The descriptor keeps its place, so a
  // later call finds what was appended since, and half a record waits in the buffer for its rest.
  std::optional<store::Record> next() {
    for (;;) {
      if (auto record = store::takeRecord(unread_)) return record;
      char more[64 * 1024];
      const ssize_t length = read(file_, more, sizeof more);
      if (length <= 0) return std::nullopt;
      // The unread part is the end of the buffer. With 100 bytes of which 30 are unread, the first
      // 70 go, and 50 new ones make 80. The view must be set again afterwards, because erasing and
      // appending move the bytes it points to.
      bytes_.erase(0, bytes_.size() - unread_.size());
      unread_ = bytes_.append(more, length);
    }
  }

 private:
  int file_;
  std::string bytes_;
  std::string_view unread_;  // their end
};

// What the positions ask for.
struct Selection {
  std::map<store::Bytes, std::uint64_t> lastOfStream;
  std::optional<std::uint64_t> lastOfTopic;
  // The earliest start time of all positions is kept. The initial maximum makes sure that the
  // first position lowers it.
  std::int64_t from = std::numeric_limits<std::int64_t>::max();

  explicit Selection(std::span<const vyrStorePosition> positions) {
    for (const vyrStorePosition& position : positions) {
      from = std::min(from, position.starttime);
      if (position.start_position == PositionInTopic) lastOfTopic = position.sequence;
      if (position.start_position == PositionInStream)
        lastOfStream[{std::begin(position.stream_id), std::end(position.stream_id)}] = position.sequence;
    }
  }

  bool covers(const store::Record& record) const {
    return lastOfTopic || lastOfStream.contains(record.stream.id) || record.time >= from;
  }
  bool takes(const store::Stream& stream, std::uint64_t number) {
    // The number is compared with the old mark, and the mark then rises to the larger of the two.
    // From a mark of 5, message 6 is taken, and a second 6, perhaps from another stream, is not.
    // The marks of single streams stay fixed.
    if (lastOfTopic) return number > std::exchange(*lastOfTopic, std::max(*lastOfTopic, number));
    const auto last = lastOfStream.find(stream.id);
    return last == lastOfStream.end() || number > last->second;
  }
};

struct Retrieval {
  twbConnection* connection;
  twbMessageHandler onMessage;
  twbEventHandler onEvent;
  void* user;
  Selection selection;
  std::int64_t messagesLeft;  // until it is to fail or to end
  std::chrono::microseconds pause;
};

// Each of these tells whether the retrieval goes on.

bool sendKeepAlive(const Retrieval& retrieval) {
  twbStoreEvent event{};
  event.kind = TWB_KEEPALIVE;
  return retrieval.onEvent(retrieval.connection, &event, retrieval.user) != TWB_END_RETRIEVAL;
}

bool sendStreamEvent(const Retrieval& retrieval, const store::Record& record) {
  const store::Stream& stream = record.stream;
  // A record without messages is an end if its packet is 0. Otherwise the packet is the new
  // reliability, which goes out as the second value.
  const bool ends = record.packet == 0;
  twbStoreEvent event{};
  event.kind = TWB_STREAM_EVENT | static_cast<int>(ends ? VYR_CLOSED_TRANS : VYR_RELIABILITY_CHANGED);
  event.value = stream.port;
  event.second_value = static_cast<std::int32_t>(record.packet);
  event.description =
      ends ? "The stream was closed by its transmitter" : "The stream changed its reliability";
  event.topic_name = stream.topic.c_str();
  event.source_address = stream.source.c_str();
  std::memcpy(event.stream_id, stream.id.data(), sizeof event.stream_id);
  return retrieval.onEvent(retrieval.connection, &event, retrieval.user) != TWB_END_RETRIEVAL;
}

bool sendMessage(Retrieval& retrieval, const store::Record& record, const store::StoredMessage& stored) {
  const store::Stream& stream = record.stream;
  // The content starts with the head. Of 30 bytes with a head of 10, the data pointer skips 10 and
  // the length is 20, so the head lies directly in front of the data. The pointers are good only
  // during the call, since the record goes away afterwards.
  twbStoredMessage message{.data = stored.content.data() + stored.headLength,
                           .length = static_cast<std::int32_t>(stored.content.size() - stored.headLength),
                           .topic_name = stream.topic.c_str(),
                           .msg_sqn = stored.number,
                           .store_time = record.time,
                           .source_address = stream.source.c_str(),
                           .label = stored.label,
                           .stream_id = {},
                           .port = stream.port,
                           .brisk_lane_mode = static_cast<std::int8_t>(stream.tagMode),
                           .msg_properties_enabled = stream.hasProperties,
                           .header_length = static_cast<std::int32_t>(stored.headLength),
                           .packet_sqn = record.packet};
  std::memcpy(message.stream_id, stream.id.data(), sizeof message.stream_id);
  std::this_thread::sleep_for(retrieval.pause);
  // A message that the caller answers with an end is not counted. From 3, the third counted
  // message reaches 0 and stops the retrieval, while -1 counts away from 0 and so sets no limit.
  return retrieval.onMessage(&message, retrieval.user) != TWB_END_RETRIEVAL && --retrieval.messagesLeft != 0;
}

bool sendRecord(Retrieval& retrieval, store::Record& record) {
  // The shift comes before the selection, so start times are compared on the clock that the
  // connection shows.
  record.time += retrieval.connection->clockShift();
  if (!retrieval.selection.covers(record)) return true;
  if (record.messages.empty()) return sendStreamEvent(retrieval, record);
  // A message that is not taken counts as success, and the first send that returns false skips the
  // rest of the record.
  return std::ranges::all_of(record.messages, [&](const store::StoredMessage& message) {
    return !retrieval.selection.takes(record.stream, message.number) ||
           sendMessage(retrieval, record, message);
  });
}

// A keep-alive that comes while the caller knows no stream ends its retrieval, so the first one waits.
void replay(Retrieval& retrieval, Tail& tail, const std::string& topic) {
  auto keepAliveDue = Clock::now() + 200ms;
  for (bool hasCaughtUp = false;;) {
    std::optional<store::Record> record = tail.next();
    if (record && record->stream.topic == topic && !sendRecord(retrieval, *record)) return;
    if (!record) std::this_thread::sleep_for(1ms);
    // Once the end of the file has been seen, this stays true. Keep-alives then go out even while
    // new records arrive, but not during the first replay.
    hasCaughtUp = hasCaughtUp || !record;
    if (!hasCaughtUp || Clock::now() < keepAliveDue) continue;
    if (!sendKeepAlive(retrieval)) return;
    keepAliveDue = Clock::now() + 50ms;
  }
}

}  // namespace

twbConnection* twb_defineConnection(const char* location, const char* options) {
  constexpr std::string_view instanceOption = "instance=";
  twbConnection connection;
  const char* more = std::getenv("TWBI_COMMANDS");
  // The location is a path followed by commands, as in /tmp/s;shift=2;refuse. Those of the
  // environment come last and so replace commands of the same name.
  std::istringstream fields(location + std::string(";") + (more ? more : ""));
  std::getline(fields, connection.path, ';');
  for (std::string command; std::getline(fields, command, ';');) {
    // Without an equals sign both positions are cut to the length. For refuse that is 6, which
    // gives the whole name and an empty value, where a position past the end would make substr
    // throw.
    const std::size_t sign = std::min(command.find('='), command.size());
    connection.commands[command.substr(0, sign)] = command.substr(std::min(sign + 1, command.size()));
  }
  if (!std::string_view(options).starts_with(instanceOption)) return fail(BadCall), nullptr;
  connection.instance = options + instanceOption.size();
  if (connection.has("refuse")) return fail(Refused), nullptr;
  leapFile = connection.has("leap") ? connection.commands.at("leap") : "";
  logIfAsked(connection, "The store has a connection.");
  return new twbConnection(std::move(connection));
}

int twb_freeConnection(twbConnection* connection, int) {
  delete connection;
  return 0;
}

int twb_getStoredMessagesPos(twbConnection* connection, const char*, const char* topic_name,
                             const char* options, twbMessageHandler on_message, twbEventHandler on_event,
                             void* user, const vyrStorePosition* positions, int32_t count) {
  if (topic_name == nullptr || std::string_view(options) != "keepalive" || count < 1) return fail(BadCall);
  logIfAsked(*connection, "The store begins a retrieval.");
  // The retrieval blocks here until the named file exists. Its callbacks later run on this same
  // thread.
  while (connection->has("hang") && access(connection->commands.at("hang").c_str(), F_OK) != 0)
    std::this_thread::sleep_for(1ms);
  Tail tail(connection->path);
  if (!tail.isOpen()) return fail(Broken);

  // If both are given, fail wins over end. A limit of 0 skips the replay entirely.
  Retrieval retrieval{connection,
                      on_message,
                      on_event,
                      user,
                      Selection({positions, static_cast<std::size_t>(count)}),
                      connection->number("fail", connection->number("end", -1)),
                      std::chrono::microseconds(connection->number("slow", 0))};
  if (retrieval.messagesLeft != 0) replay(retrieval, tail, topic_name);
  // Only a limit that has run out is reported as broken. If the caller ended the retrieval itself,
  // messages are left and the result is 0.
  return retrieval.messagesLeft == 0 && connection->has("fail") ? fail(Broken) : 0;
}

int twb_getLastError(twbConnection*, const char** name, const char** text) {
  *name = lastError.name;
  *text = lastError.text;
  return lastError.code;
}

int twb_setLogHandler(twbLogHandler handler, int) {
  logHandler = handler;
  return 0;
}

int64_t twb_getConnectionTime(twbConnection* connection) {
  // The result 0 stands for the failure, and twb_getLastError has the reason.
  if (connection->has("notime")) return fail(NoTime), 0;
  return twb_getCurrentTime() + connection->clockShift();
}

// Nanoseconds become milliseconds and the rest is dropped: 1,999,999 gives 1, and converting back
// gives 1,000,000.
int64_t twb_convertTimeToJTime(int64_t time) {
  return time / 1'000'000;
}

int64_t twb_convertJTimeToTime(int64_t jtime) {
  return jtime * 1'000'000;
}

int64_t twb_getCurrentTime(void) {
  // The file is looked for at each call, so creating it moves a running clock two minutes ahead.
  const bool hasLeapt = !leapFile.empty() && access(leapFile.c_str(), F_OK) == 0;
  return store::nanosecondsSince1970() + std::chrono::nanoseconds(hasLeapt ? 2min : 0min).count();
}
