#include "tests/queuemanager/command_server.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <utility>

#include "tests/queuemanager/conversation.h"

namespace standin {

namespace {

// A header with two parameters, up to the text of the second one.
struct Escape {
  std::int32_t type;  // 1: command, 2: response
  std::int32_t headerLength = 36;
  std::int32_t version = 1;
  std::int32_t command = 38;
  std::int32_t sequenceNumber = 1;
  std::int32_t last = 1;
  std::int32_t completionCode = 0;
  std::int32_t reason = 0;
  std::int32_t parameters = 2;
  std::int32_t kind[4] = {3, 16, 1017, 1};
  std::int32_t textType = 4;
  std::int32_t textStructureLength = 0;
  std::int32_t textIdentifier = 3014;
  std::int32_t ccsid = 0;
  std::int32_t textLength = 0;
};
static_assert(sizeof(Escape) == 72);

std::string withText(Escape escape, std::string text) {
  escape.textLength = static_cast<std::int32_t>(text.size());
  text.resize((text.size() + 3) / 4 * 4);
  escape.textStructureLength = static_cast<std::int32_t>(20 + text.size());
  return std::string(reinterpret_cast<const char*>(&escape), sizeof escape) + text;
}

std::optional<std::string> textOfEscape(const std::string& message) {
  Escape escape{};
  if (message.copy(reinterpret_cast<char*>(&escape), sizeof escape) < sizeof escape) return std::nullopt;
  std::string text = message.substr(sizeof escape, static_cast<std::size_t>(escape.textLength));
  std::string proper = withText({.type = 1}, text);
  if (proper.size() != message.size() || proper.compare(0, sizeof escape, message, 0, sizeof escape) != 0)
    return std::nullopt;
  return text;
}

std::string commandQueue(bool takesTexts) {
  return takesTexts ? "SYSTEM.COMMAND.INPUT" : "SYSTEM.ADMIN.COMMAND.QUEUE";
}

// What stands in the parentheses behind the words; empty when the command is another one.
std::string nameBehind(const std::string& words, const std::string& command) {
  if (!command.starts_with(words + "(") || !command.ends_with(')')) return "";
  return command.substr(words.size() + 1, command.size() - words.size() - 2);
}

}  // namespace

CommandReplies escapeReplies(const std::vector<std::string>& lines, bool succeeded) {
  CommandReplies replies;
  for (const std::string& line : lines) {
    Escape escape{.type = 2};
    escape.sequenceNumber = static_cast<std::int32_t>(replies.size() + 1);
    escape.last = replies.size() + 1 == lines.size();
    escape.completionCode = succeeded ? 0 : 2;
    escape.reason = succeeded ? 0 : 3008;
    replies.push_back({withText(escape, line), "KXADMIN"});
  }
  return replies;
}

CommandReplies textReplies(const std::vector<std::string>& lines, int returnCode, int reason) {
  char header[80];  // the numbers begin at 18, 35 and 52
  std::snprintf(header, sizeof header, "WPDN205I    COUNT=%8zu, RETURN=%08X, REASON=%08X", lines.size() + 1,
                static_cast<unsigned>(returnCode), static_cast<unsigned>(reason));
  CommandReplies replies = {{header, "KXCMD1"}};
  for (const std::string& line : lines) replies.push_back({line, "KXSTR"});
  return replies;
}

void CommandServer::answerWith(Answer answer) {
  std::lock_guard lock(core_->queues.mutex);
  answer_ = std::move(answer);
}

void CommandServer::holdReplies() {
  std::lock_guard lock(core_->queues.mutex);
  holding_ = true;
}

void CommandServer::releaseReplies() {
  std::lock_guard lock(core_->queues.mutex);
  holding_ = false;
  deliver();
}

std::vector<std::string> CommandServer::commands() const {
  std::lock_guard lock(core_->queues.mutex);
  return commands_;
}

void CommandServer::start(Core& core) {
  core_ = &core;
  takesTexts_ = core.syncpointByDefault();
  core.queues.define(commandQueue(takesTexts_), {});
  core.queues.define("SYSTEM.DEFAULT.MODEL.QUEUE", {.model = true});
}

bool CommandServer::serves(const Queue& queue) const {
  return queue.name == commandQueue(takesTexts_);
}

void CommandServer::take(const Message& request) {
  const MessageDescriptor& asked = request.descriptor;
  std::optional<std::string> command = takesTexts_ ? request.data : textOfEscape(request.data);
  if (!command || textOf(asked.format) != (takesTexts_ ? "KXSTR" : "KXADMIN") || asked.messageType != 1)
    return core_->journal.problem("a command has the wrong layout, format or message type");
  commands_.push_back(*command);

  for (CommandReply& reply : answer_ ? answer_(*command) : ownAnswer(*command)) {
    Message message{std::move(reply.bytes)};
    MessageDescriptor& descriptor = message.descriptor;
    descriptor.messageType = 2;
    descriptor.persistence = 0;
    descriptor.ccsid = asked.ccsid;
    setText(descriptor.format, reply.format);
    std::memcpy(descriptor.messageId, core_->newIdentifier('M').data(), sizeof descriptor.messageId);
    std::ranges::copy(asked.messageId, descriptor.correlationId);
    waiting_.emplace_back(textOf(asked.replyToQ), std::move(message));
  }
  if (!holding_) deliver();
}

void CommandServer::deliver() {
  for (auto& [name, message] : std::exchange(waiting_, {})) {
    if (std::shared_ptr<Queue> queue = core_->queues.find(name))
      core_->queues.put(queue, std::make_shared<const Message>(std::move(message)), nullptr);
  }
}

CommandReplies CommandServer::ownAnswer(const std::string& command) {
  std::string defined = nameBehind("DEFINE QLOCAL", command);
  std::shared_ptr<Queue> shown = core_->queues.find(nameBehind("DISPLAY QLOCAL", command));
  std::string answer;
  if (command == "PING QMGR") {
    answer = "The queue manager is there.";
  } else if (!defined.empty() && !core_->queues.find(defined)) {
    core_->queues.define(defined, {});
    answer = "The queue is now defined.";
  } else if (shown) {
    answer = "QUEUE(" + shown->name + ") CURDEPTH(" + std::to_string(shown->messages.size()) + ")";
  } else {
    return takesTexts_ ? textReplies({"WPD9023E The command has failed."}, 12, 8)
                       : escapeReplies({"The command has failed."}, false);
  }
  return takesTexts_ ? textReplies({answer}) : escapeReplies({answer});
}

}  // namespace standin
