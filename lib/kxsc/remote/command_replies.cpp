// The replies of a command server. Nothing that they say about their own length is believed.
#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "lib/kxi/exported_verbs.h"
#include "lib/kxsc/definitions/reasons.h"
#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/identifiers.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "lib/kxsc/remote/command_queues.h"
#include "lib/kxsc/responses/response_messages.h"
#include "platform/channel/secret_traffic.h"

namespace kx {
namespace {

constexpr std::uint32_t messageEarlierReplies = 0x8422;

// ---- Gets ----

// Into the context's ReplyDescriptor, which the last get has overwritten. 0, or the reason.
std::int32_t get(CommandServerContext* context, std::int32_t options, const KXMD& request,
                 WipedBytes* reply) {
  KXMD& descriptor = *context->ReplyDescriptor;
  // Reset each time, or the identifiers of the last reply would take part in the match.
  descriptor = KXMD_DEFAULT;
  descriptor.Version = 2;
  // A reply carries the identifier of its command as its correlation identifier. With a default
  // request this field stays at its default, which is how uscDrainReplies looks for a reply to any
  // command.
  std::ranges::copy(request.MsgId, descriptor.CorrelId);
  KXGMO wishes = KXGMO_DEFAULT;
  wishes.Version = KXGMO_LAST_VERSION;
  wishes.Options = options | KXGMO_CONVERT;
  wishes.WaitInterval = context->Parms->WaitInterval;
  wishes.MatchOptions = KXMO_MSG_ID | KXMO_CORREL_ID;

  // Any reply may repeat a command with its password, also one of an earlier run.
  const SecretTraffic secret;
  reply->resize(commandBufferLength);
  std::int32_t length = 0, compCode, reason;
  reqKXGET(context->ConnectionHandle, context->Parms->ReplyQueueHandle, &descriptor, &wishes,
           commandBufferLength, reply->data(), &length, nullptr, &compCode, &reason);
  // Cut to what has arrived, but never beyond the buffer: a message reported as longer than
  // commandBufferLength gives a view of exactly commandBufferLength bytes.
  reply->resize(std::clamp<std::size_t>(length, 0, commandBufferLength));
  // The completion code is not looked at, so a get that ends with a warning is a failure for the
  // callers. This is stricter than the opens and puts, which accept warnings.
  return reason;
}

// The replies to one command, or one set of them.
class Replies {
 public:
  Replies(CommandServerContext* context, bool announce) : context_(context), announce_(announce) {}

  // Other than 0, the result is that of the reader.
  RepliesOutcome next() {
    // The buffer is used again for each reply, so a view from current() is void after the next
    // call.
    const auto reason = get(context_, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, *context_->RequestDescriptor, &bytes_);
    if (reason == KXRC_NONE) {
      ++count_;
      return {};
    }
    // No message within the wait interval means a late server and a failed command. Any other
    // reason means that replies cannot be read, and raises the code for a failed connection.
    const bool isLate = reason == KXRC_NO_MSG_AVAILABLE;
    noteFailedVerb(context_, reason, isLate ? KXCMD_COMMAND_FAILED : KXCMD_CONNECTION_FAILED);
    return {isLate ? repliesLate : repliesUnreadable, reason};
  }

  std::string_view current() const { return viewOf(bytes_); }
  std::int64_t count() const { return count_; }

  RepliesOutcome refuseAsDamaged() {
    // The command is then counted neither as succeeded nor as failed.
    raiseReturnCode(context_->Parms, KXCMD_CONNECTION_FAILED);
    return {repliesUnreadable};
  }

  // A server that does not understand a command repeats it, so replies are masked, too.
  void print(std::string_view text, Layout layout) {
    std::FILE* stream = context_->Parms->OutStream;
    // The announcement comes once, before the first reply that prints something; the exchange
    // clears the flag.
    if (std::exchange(announce_, false))
      uscEchoCommand(stream, catalogueText(messageEarlierReplies, optionWithoutNumber));
    // Texts may be filled up with NULs: "ABC\0\0" is printed as "ABC". Without a NUL, find gives
    // npos and the whole text is taken.
    uscEchoCommand(stream, withoutSecrets(text.substr(0, text.find('\0'))), layout);
  }

  // Called once for a whole group of replies, not for each reply.
  void countCommand(bool succeeded) {
    CommandToolParms* parms = context_->Parms;
    ++(succeeded ? parms->CommandsSucceeded : parms->CommandsFailed);
    if (!succeeded) raiseReturnCode(parms, KXCMD_COMMAND_FAILED);
  }

 private:
  CommandServerContext* context_;
  bool announce_;
  WipedBytes bytes_;
  std::int64_t count_ = 0;
};

// ---- Responses ----

// False for one that lacks the text which it announces.
bool printResponse(CommandServerContext* context, Replies& replies) {
  // A response is either an escape, whose second parameter is finished text, or parameters that
  // uscFormatMessage must put into words. One whose reason is reasonCommandFailed prints nothing
  // and still counts as whole. The message must have passed isWholePcfMessage before.
  PcfReader reader(replies.current());
  const auto first = reader.next();
  if (first && first->Type == KXCFT_INTEGER && first->Parameter == idEscapeType &&
      first->Value == escapeOfCommandText) {
    const auto text = reader.next();
    if (!text || text->Type != KXCFT_STRING) return false;
    replies.print(text->Data, Layout::lines);
  } else if (reader.header().Reason != reasonCommandFailed) {
    replies.print(uscFormatMessage(context, replies.current()), Layout::lines);
  }
  return true;
}

// ---- Sets of texts ----

struct SetHeader {
  std::uint32_t count = 0;
  std::uint32_t returnCode = 0;
  std::uint32_t reason = 0;

  // Reason 4 counts only together with return code 0.
  bool announcesAnother() const { return returnCode == 0 && reason == 4; }
};

// Reads up to the first character that is no digit of the base: "  12, " gives 12 in base 10. The
// blanks must go first, since from_chars skips none. No digits, or a number too large, gives 0.
// The offset must lie within the text, or substr throws.
std::uint32_t numberAt(std::string_view text, std::size_t offset, int base) {
  text = trimmed(text.substr(offset), " ");
  std::uint32_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number, base);
  return number;
}

std::optional<SetHeader> readSetHeader(std::string_view text) {
  constexpr std::size_t countOffset = 18;
  constexpr std::size_t returnCodeOffset = 35;
  constexpr std::size_t reasonOffset = 52;
  // Ensures that each of the three offsets lies within the text; 53 characters are the fewest
  // accepted.
  if (text.size() <= reasonOffset) return std::nullopt;
  return SetHeader{numberAt(text, countOffset, 10), numberAt(text, returnCodeOffset, 16),
                   numberAt(text, reasonOffset, 16)};
}

bool isSetHeader(const KXMD& descriptor) {
  // The field has a fixed length and need not end with a NUL, so it is compared in full, padding
  // included.
  return std::string_view(descriptor.Format, sizeof descriptor.Format) == KXFMT_COMMAND_1;
}

}  // namespace

RepliesOutcome uscGetPCFReplies(CommandServerContext* context, bool announce) {
  Replies replies(context, announce);
  std::optional<KXPCF> last;
  // The response marked as last tells how many there are, but it may come early. If it has number
  // 3 and is got second, the count of 2 is below 3, and one more is read.
  while (!last || replies.count() < last->MsgSeqNumber) {
    if (const auto outcome = replies.next(); outcome.result != 0) return outcome;
    // The order matters: the message is checked as a whole before its parameters are read.
    if (!isWholePcfMessage(replies.current()) || !printResponse(context, replies))
      return replies.refuseAsDamaged();
    if (const auto header = PcfReader(replies.current()).header(); header.Control == KXCFC_LAST)
      last = header;
  }
  // Success is taken from the last response alone, and a warning there counts as a failed command.
  replies.countCommand(last->CompCode == KXCC_OK);
  return {};
}

RepliesOutcome uscGetStringReplies(CommandServerContext* context, bool announce) {
  Replies replies(context, announce);
  std::optional<SetHeader> header;
  // The header may come at any place in its set, and its count includes itself: with a count of 3,
  // the header and two texts are read.
  while (!header || replies.count() < header->count) {
    if (const auto outcome = replies.next(); outcome.result != 0) return outcome;
    if (isSetHeader(*context->ReplyDescriptor)) {
      header = readSetHeader(replies.current());
      // A count below the number of replies read already cannot be true. This also refuses 0,
      // since the header itself has been counted.
      if (!header || header->count < replies.count()) return replies.refuseAsDamaged();
    }
    replies.print(replies.current(), Layout::twoColumns);
  }
  // The command is not counted yet, as its outcome is in a later set, and the caller must read
  // again. For earlier replies the set is simply whole, and the result 0 lets uscDrainReplies
  // count it.
  if (header->announcesAnother()) return {announce ? 0 : furtherSetFollows};
  replies.countCommand(!replies.current().starts_with("WPD9023E"));
  return {};
}

std::int32_t uscDrainReplies(CommandServerContext* context) {
  // Left-over replies are there already, so no get should wait. The loop ends by break alone,
  // which leads to the line that restores the interval.
  const auto waitInterval = std::exchange(context->Parms->WaitInterval, 0);
  const auto readGroup = takesTextCommands(*context) ? uscGetStringReplies : uscGetPCFReplies;
  const KXMD anyRequest = KXMD_DEFAULT;
  std::int32_t groups = 0;
  KXMD before = KXMD_DEFAULT;
  for (WipedBytes first;;) {
    if (const auto reason = get(context, KXGMO_BROWSE_FIRST, anyRequest, &first); reason != KXRC_NONE) {
      // An empty queue is the usual end here, so KXCMD_OK is passed; a reason that ends the
      // connection still raises its own code.
      noteFailedVerb(context, reason, KXCMD_OK);
      break;
    }
    // A reply that can be seen but not got would come first for ever.
    const KXMD browsed = *context->ReplyDescriptor;
    // The readers match replies against the request's identifier, so the browsed reply's one is
    // put there to get its group. Afterwards the descriptor no longer names the command that was
    // put last.
    std::ranges::copy(browsed.CorrelId, context->RequestDescriptor->MsgId);
    const auto result = readGroup(context, true).result;
    if (result == 0) ++groups;
    // After a failed group, the same descriptor twice in a row means that nothing was taken off
    // the front. If another reply has come to the front, the loop goes on.
    if (result != 0 && std::memcmp(&browsed, &before, sizeof before) == 0) break;
    before = browsed;
  }
  context->Parms->WaitInterval = waitInterval;
  return groups;
}

}  // namespace kx
