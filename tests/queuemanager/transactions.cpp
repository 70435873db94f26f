// The calls of a transaction manager. Units of work that it controls are branches, named by their identifier.
#include <algorithm>

#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

enum ReturnValue : std::int32_t { XaOk = 0, XaUnknownBranch = -4, XaWrongOrder = -6 };
enum Flag : std::int32_t { XaJoin = 0x00200000, XaResume = 0x08000000, XaOnePhase = 0x40000000 };

struct CompactIdentifier {
  std::int32_t format;
  std::uint8_t globalLength;
  std::uint8_t branchLength;
};
constexpr std::size_t IdentifierHeader = 6;
constexpr int LongestIdentifier = 128;

// The identifier as it came, which serves as the name of the branch.
std::string readIdentifier(FlowReader& reader) {
  FlowReader ahead = reader;
  auto head = ahead.structure<CompactIdentifier>(IdentifierHeader);
  int data = head.globalLength + head.branchLength;
  expect(data <= LongestIdentifier, "a transaction identifier is too long");
  auto bytes = reader.bytes((IdentifierHeader + static_cast<std::size_t>(data) + 3) / 4 * 4);
  return {bytes.begin(), bytes.end()};
}

void readInformation(FlowReader& reader) {
  std::uint8_t length = reader.bytes(1)[0];
  reader.bytes(length);
  expect(reader.bytes(1)[0] == 0, "the information of a transaction manager does not end with a zero");
}

std::int32_t start(Conversation& conversation, const std::string& name, std::int32_t flags) {
  std::shared_ptr<Branch>& branch = conversation.core.branches[name];
  bool joins = flags & (XaJoin | XaResume);
  if (!joins && branch) return XaWrongOrder;
  if (joins && !branch) {
    conversation.core.branches.erase(name);
    return XaUnknownBranch;
  }
  if (!joins) branch = std::make_shared<Branch>(Branch{{}, &conversation, false});
  conversation.branch = branch;
  return XaOk;
}

std::int32_t finish(Core& core, const std::string& name, Step step, std::int32_t flags) {
  auto found = core.branches.find(name);
  if (found == core.branches.end()) return XaUnknownBranch;
  Branch& branch = *found->second;
  switch (step) {
    case Step::xaPrepare: branch.prepared = true; return XaOk;
    case Step::xaCommit:
      if (!branch.prepared && !(flags & XaOnePhase)) return XaWrongOrder;
      core.queues.commit(branch.unitOfWork);
      break;
    default: core.queues.backOut(branch.unitOfWork);
  }
  core.branches.erase(found);
  return XaOk;
}

std::vector<std::string> preparedBranches(const Core& core, std::int32_t most) {
  std::vector<std::string> names;
  for (const auto& [name, branch] : core.branches) {
    if (branch->prepared && static_cast<std::int32_t>(names.size()) < most) names.push_back(name);
  }
  return names;
}

Bytes recover(Conversation& conversation, FlowReader& reader, const Fault& fault) {
  std::vector<std::string> names = preparedBranches(conversation.core, reader.number());
  ReplyWriter reply = replyTo(conversation, static_cast<std::uint8_t>(Step::xaRecover), Done, 0, fault);
  auto count = numberOr(fault, Field::branchCount, static_cast<std::int32_t>(names.size()));
  if (isPromised(count, names.size())) names.resize(static_cast<std::size_t>(count), std::string(8, '\0'));
  reply.number(count);
  for (std::string& name : names) {
    char& globalLength = name[offsetof(CompactIdentifier, globalLength)];
    globalLength = static_cast<char>(numberOr(fault, Field::globalIdentifierLength, globalLength));
    reply.bytes(name.data(), name.size());
  }
  return reply.finish();
}

}  // namespace

Bytes answerTransaction(Conversation& conversation, const Flow& request, const Fault& fault) {
  ApiHeader header = apiHeaderOf(request);
  std::int32_t flags = header.reason;
  FlowReader reader(request);
  std::int32_t value = XaOk;
  std::lock_guard lock(conversation.core.queues.mutex);
  switch (Step step = static_cast<Step>(request.type)) {
    case Step::xaOpen:
    case Step::xaClose: readInformation(reader); break;
    case Step::xaStart: value = start(conversation, readIdentifier(reader), flags); break;
    case Step::xaEnd:
      value = conversation.core.branches.contains(readIdentifier(reader)) ? XaOk : XaUnknownBranch;
      conversation.branch.reset();
      break;
    case Step::xaRecover: return recover(conversation, reader, fault);
    case Step::xaComplete: {
      reader.number();
      ReplyWriter reply = replyTo(conversation, request.type, Done, 0, fault);
      reply.number(reader.number());
      return reply.finish();
    }
    default: value = finish(conversation.core, readIdentifier(reader), step, flags);
  }
  reader.expectEnd();
  return shortReply(conversation, request.type, {value, 0});
}

}  // namespace standin
