// The calls of a transaction manager. Units of work that it controls are branches, named by their identifier.
#include <algorithm>

#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

// Sent as the first part of the result, with 0 as the second, so a call that fails here still gets
// an ordinary short reply.
enum ReturnValue : std::int32_t {
  XaOk = 0,
  XaReadOnly = 3,
  XaRolledBack = 100,
  XaUnknownBranch = -4,
  XaInvalid = -5,
  XaWrongOrder = -6,
  XaDuplicate = -8,
  XaOutside = -9,
};
enum Flag : std::int32_t {
  XaJoin = 0x00200000,
  XaEndScan = 0x00800000,
  XaStartScan = 0x01000000,
  XaSuspend = 0x02000000,
  XaSuccess = 0x04000000,
  XaResume = 0x08000000,
  XaFail = 0x20000000,
  XaOnePhase = 0x40000000,
};
using Association = Branch::Association;

struct CompactIdentifier {
  std::int32_t format;
  std::uint8_t globalLength;
  std::uint8_t branchLength;
};
// The fields take 6 bytes, but the size of the structure is 8 because of its alignment, so sizeof
// would read too far.
constexpr std::size_t IdentifierHeader = 6;
constexpr int LongestIdentifier = 128;

// The identifier as it came, which serves as the name of the branch.
std::string readIdentifier(FlowReader& reader) {
  // A copy looks at the lengths, so the reader itself still stands at the start and takes header
  // and data in one piece.
  FlowReader ahead = reader;
  auto head = ahead.structure<CompactIdentifier>(IdentifierHeader);
  int data = head.globalLength + head.branchLength;
  expect(data <= LongestIdentifier, "a transaction identifier is too long");
  // Rounded up to a multiple of 4: 5 + 4 bytes of data make 6 + 9 = 15, so 16 are read. The
  // padding becomes part of the name.
  auto bytes = reader.bytes((IdentifierHeader + static_cast<std::size_t>(data) + 3) / 4 * 4);
  return {bytes.begin(), bytes.end()};
}

void readInformation(FlowReader& reader) {
  std::uint8_t length = reader.bytes(1)[0];
  reader.bytes(length);
  expect(reader.bytes(1)[0] == 0, "the information of a transaction manager does not end with a zero");
}

// ---- A conversation and its branches ----

std::int32_t open(Conversation& conversation, bool opens) {
  // While a branch is active here, opening again changes nothing, and closing is out of order
  // until the branch is ended or suspended.
  if (conversation.branch) return opens ? XaOk : XaWrongOrder;
  // Becomes true with a close that follows an open and stays so through further closes. A close
  // without an earlier open leaves it false, and an open clears it.
  conversation.closedForXa = !opens && (conversation.openForXa || conversation.closedForXa);
  conversation.openForXa = opens;
  conversation.scanned.reset();
  return XaOk;
}

// A conversation that never joined the branch counts as ended, so callers need not tell the two
// apart.
Association associationOf(const Branch& branch, const Conversation& conversation) {
  auto member = branch.members.find(&conversation);
  return member == branch.members.end() ? Association::ended : member->second;
}

// These bytes are a format of -1, which marks the null identifier.
bool isNull(const std::string& name) {
  return name.starts_with("\xFF\xFF\xFF\xFF");
}

// Associates the conversation with a new branch, or with a known one when the flags say join or
// resume. Work done outside a branch must be committed or backed out first.
std::int32_t start(Conversation& conversation, const std::string& name, std::int32_t flags) {
  std::int32_t way = flags & (XaJoin | XaResume);
  if (way == (XaJoin | XaResume) || isNull(name)) return XaInvalid;
  if (conversation.branch) return XaWrongOrder;
  if (!conversation.unitOfWork.changes.empty()) return XaOutside;
  auto& branches = conversation.core.branches;
  // A plain start needs an unknown name, a join or resume a known one.
  if (branches.contains(name) != (way != 0)) return way != 0 ? XaUnknownBranch : XaDuplicate;

  std::shared_ptr<Branch>& branch = branches[name];
  if (!branch) branch = std::make_shared<Branch>();
  bool isSuspended = associationOf(*branch, conversation) == Association::suspended;
  // A suspended conversation must resume and cannot join, and one that is not suspended cannot
  // resume. A branch just created passes this test, so no empty one is left behind.
  if (branch->prepared || isSuspended != (way == XaResume)) return XaWrongOrder;
  // When the branch can only be rolled back, the member is marked ended, so that it does not block
  // the rollback in isInOrder.
  branch->members[&conversation] = branch->rollbackOnly ? Association::ended : Association::active;
  if (branch->rollbackOnly) return XaRolledBack;
  conversation.branch = branch;
  return XaOk;
}

std::int32_t end(Conversation& conversation, Branch& branch, std::int32_t flags) {
  if (flags != XaSuspend && flags != XaSuccess && flags != XaFail) return XaInvalid;
  Association before = associationOf(branch, conversation);
  if (before == Association::ended || (before == Association::suspended && flags == XaSuspend))
    return XaWrongOrder;
  // A suspended conversation already let go of the branch, and may since have started another,
  // which must stay.
  if (before == Association::active) conversation.branch.reset();
  if (flags == XaFail) branch.rollbackOnly = true;
  // A suspend on a branch that is marked for rollback ends the association instead, as there is
  // nothing worth resuming.
  bool suspends = flags == XaSuspend && !branch.rollbackOnly;
  branch.members[&conversation] = suspends ? Association::suspended : Association::ended;
  return branch.rollbackOnly ? XaRolledBack : XaOk;
}

// ---- The outcome of a branch, which any conversation may bring about ----

bool isInOrder(const Branch& branch, Step step, std::int32_t flags) {
  // A suspended member counts as at work too, so it must end before the branch can be decided.
  auto isAtWork = [](const auto& member) { return member.second != Association::ended; };
  if (std::ranges::any_of(branch.members, isAtWork)) return false;
  switch (step) {
    case Step::xaPrepare: return !branch.prepared;
    // With the one-phase flag the branch must not be prepared; without it, it must be.
    case Step::xaCommit: return branch.prepared == !(flags & XaOnePhase);
    case Step::xaRollback: return true;
    default: return false;  // it never decides on its own, so there is nothing to forget
  }
}

// Decides the branch and removes it, except after a successful prepare with changes, which keeps
// it for a later commit or rollback. A prepare or commit of a branch marked for rollback backs it
// out and reports that.
std::int32_t finish(Core& core, const std::string& name, Step step, std::int32_t flags) {
  Branch& branch = *core.branches.at(name);
  if (!isInOrder(branch, step, flags)) return XaWrongOrder;
  std::int32_t value = XaOk;
  if (step == Step::xaRollback || branch.rollbackOnly) {
    core.queues.backOut(branch.unitOfWork);
    if (step != Step::xaRollback) value = XaRolledBack;
  } else if (step == Step::xaCommit) {
    core.queues.commit(branch.unitOfWork);
  } else if (branch.unitOfWork.changes.empty()) {
    // With no changes there is no second phase: the branch is erased below, and a later commit
    // finds it unknown.
    value = XaReadOnly;
  } else {
    branch.prepared = true;
    return XaOk;
  }
  core.branches.erase(name);
  return value;
}

std::int32_t actOnBranch(Conversation& conversation, const std::string& name, Step step, std::int32_t flags) {
  if (!conversation.openForXa) return XaWrongOrder;
  if (step == Step::xaStart) return start(conversation, name, flags);
  auto found = conversation.core.branches.find(name);
  if (found == conversation.core.branches.end()) return XaUnknownBranch;
  return step == Step::xaEnd ? end(conversation, *found->second, flags)
                             : finish(conversation.core, name, step, flags);
}

// ---- Recovery ----

std::vector<std::string> scan(Conversation& conversation, std::int32_t most) {
  // Needs a scan in progress, which recover checks. The position is the last name returned and not
  // an iterator, so branches may come and go between calls; the map's order lets the next call go
  // on after that name.
  std::vector<std::string> names;
  const auto& branches = conversation.core.branches;
  for (auto at = branches.upper_bound(*conversation.scanned); at != branches.end(); ++at) {
    if (static_cast<std::int32_t>(names.size()) == most) break;
    if (at->second->prepared) names.push_back(*(conversation.scanned = at->first));
  }
  return names;
}

Bytes recover(Conversation& conversation, FlowReader& reader, std::int32_t flags, const Fault& fault) {
  constexpr auto type = static_cast<std::uint8_t>(Step::xaRecover);
  std::int32_t most = reader.number();
  reader.expectEnd();
  if (!conversation.openForXa) return shortReply(conversation, type, {XaWrongOrder, 0});
  // The empty string sorts before the names of branches, so the scan begins with the first.
  if (flags & XaStartScan) conversation.scanned = "";
  if (most < 0 || !conversation.scanned) return shortReply(conversation, type, {XaInvalid, 0});
  std::vector<std::string> names = scan(conversation, most);
  // Cleared after the scan, so one call may both start and end it.
  if (flags & XaEndScan) conversation.scanned.reset();

  ReplyWriter reply = replyTo(conversation, type, Done, 0, fault);
  auto count = numberOr(fault, Field::branchCount, static_cast<std::int32_t>(names.size()));
  // When a test changes the count, the list is cut or filled with zeroed entries of 8 bytes to
  // agree with it, if isPromised allows.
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
  // For these calls the reason field carries the flags, which is why checkApiHeader lets it differ
  // from 0 for them.
  std::int32_t flags = header.reason;
  FlowReader reader(request);
  std::int32_t value = XaOk;
  // Held for the whole call, since branches are shared by conversations and the helpers take no
  // lock themselves.
  std::lock_guard lock(conversation.core.queues.mutex);
  switch (Step step = static_cast<Step>(request.type)) {
    case Step::xaOpen:
    case Step::xaClose:
      readInformation(reader);
      value = open(conversation, step == Step::xaOpen);
      break;
    case Step::xaRecover: return recover(conversation, reader, flags, fault);
    case Step::xaComplete: {
      // The first number is skipped and the second is echoed in the reply.
      reader.number();
      Result result{conversation.openForXa ? XaOk : XaWrongOrder, 0};
      ReplyWriter reply = replyTo(conversation, request.type, result, 0, fault);
      reply.number(reader.number());
      return reply.finish();
    }
    default: value = actOnBranch(conversation, readIdentifier(reader), step, flags);
  }
  reader.expectEnd();
  return shortReply(conversation, request.type, {value, 0});
}

}  // namespace standin
