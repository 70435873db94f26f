#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tests/queuemanager/queue_manager.h"

namespace standin {

struct Core;
struct Queue;

struct CommandReply {
  std::string bytes;
  std::string format;
};
using CommandReplies = std::vector<CommandReply>;

// An escape response for each line.
CommandReplies escapeReplies(const std::vector<std::string>& lines, bool succeeded = true);
// A header, and a text for each line. The reason 4 announces a further set.
CommandReplies textReplies(const std::vector<std::string>& lines, int returnCode = 0, int reason = 0);

// Answers what is put on the command queue: texts with a product identifier "KXJW...", else escape commands.
// By itself it knows PING QMGR, DEFINE QLOCAL(name) and DISPLAY QLOCAL(name).
//
// Hand it to one queue manager in its options, and use it as long as that lives.
class CommandServer {
 public:
  using Answer = std::function<CommandReplies(const std::string& command)>;

  // In place of its own answers. The function must not call the queue manager.
  void answerWith(Answer answer);
  void holdReplies();
  void releaseReplies();
  std::vector<std::string> commands() const;  // as they came

  // For the queue manager. The last two are called with the mutex of the queues held, which guards all here.
  void start(Core& core);
  bool serves(const Queue& queue) const;
  void take(const Message& request);

 private:
  CommandReplies ownAnswer(const std::string& command);
  void deliver();

  Core* core_ = nullptr;
  bool takesTexts_ = false;
  Answer answer_;
  bool holding_ = false;
  std::vector<std::string> commands_;
  std::vector<std::pair<std::string, Message>> waiting_;  // with the name of their queue
};

}  // namespace standin
