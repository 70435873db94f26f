/*
 * Carries out NetBIOS commands over local stream sockets. Netbios hands each control block to
 * carryOut, which picks the function for its command; these share one adapter of names and
 * numbered sessions behind a single lock. A name must be added before it can call or listen, and a
 * successful call or listen writes the session number that send, receive and hang-up look up.
 * Waits on a link happen without the lock, on shared pointers.
 */
#include "platform/links/netbios_face.h"

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <string>

#include "platform/links/link_records.h"

namespace kx {
namespace {

constexpr std::string_view network = "netbios";
constexpr std::size_t largestLimit = 254;

// Keeps its number until it is hung up, also after its end: else its owner could reach another's session.
struct Session {
  RecordLink Link;
  std::atomic<std::uint8_t> Ended = netbiosOk;  // what every further command answers
};

struct Adapter {
  std::mutex Lock;  // for all of it; never held over a wait on a link
  std::condition_variable SessionFreed;
  std::size_t MostSessions = largestLimit;
  std::size_t MostNames = largestLimit;
  std::size_t SessionsOpening = 0;  // they count towards the limit, and have no number yet
  // Goes up with each reset. A command that gave up the lock compares it with the value from
  // before, and cancels itself if they differ, since the tables it relied on are gone.
  std::uint64_t Resets = 0;
  std::map<std::uint8_t, std::shared_ptr<Session>> Sessions;
  std::map<std::string, std::shared_ptr<LinkListener>> Names;  // with a listener from the first LISTEN on

  // Counting the openings too keeps two commands from both taking the last place while their links
  // are being set up.
  bool hasFreeSession() const { return Sessions.size() + SessionsOpening < MostSessions; }
};

// Kept until the process ends, when threads may still wait in a command.
Adapter& theAdapter() {
  static auto& adapter = *new Adapter;
  return adapter;
}

// Takes all 16 bytes, zeros and blanks included, so names that differ just in padding are
// different names.
std::string nameIn(const char (&field)[netbiosNameLength]) {
  return {field, sizeof field};
}

// ---- Names ----

std::size_t limitFrom(char given) {
  // The cast comes first because char may be signed: 10 stays 10, while 0 and 255 both give 254.
  const std::size_t limit = static_cast<std::uint8_t>(given);
  return limit == 0 || limit > largestLimit ? largestLimit : limit;
}

std::uint8_t reset(Adapter& adapter, const NCB& ncb) {
  const std::lock_guard hold(adapter.Lock);
  // The shutdown wakes threads that wait on these sockets; their own shared pointers keep the
  // objects alive once the tables are cleared. SessionsOpening is left alone, because each opening
  // takes itself off the count.
  for (const auto& [number, session] : adapter.Sessions) shutdown(session->Link.Socket.get(), SHUT_RDWR);
  for (const auto& [name, listener] : adapter.Names)
    if (listener != nullptr) shutdown(listener->Socket.get(), SHUT_RDWR);
  adapter.Sessions.clear();
  adapter.Names.clear();
  adapter.MostSessions = limitFrom(ncb.CallName[resetSessionsByte]);
  adapter.MostNames = limitFrom(ncb.CallName[resetNamesByte]);
  ++adapter.Resets;
  adapter.SessionFreed.notify_all();
  return netbiosOk;
}

std::uint8_t addName(Adapter& adapter, const NCB& ncb) {
  const std::lock_guard hold(adapter.Lock);
  if (adapter.Names.contains(nameIn(ncb.Name))) return netbiosNameThereAlready;
  if (adapter.Names.size() >= adapter.MostNames) return netbiosNameTableFull;
  // Nothing is claimed on the network yet: a name that another listener holds shows up at the
  // first LISTEN.
  adapter.Names.emplace(nameIn(ncb.Name), nullptr);
  return netbiosOk;
}

// ---- Opening a session ----

// Holds the place of a session while its link is opened, and gives the adapter's lock up for that time.
class OpeningSession {
 public:
  // Needs the lock held. The members are initialised before this body, so resets_ is read under
  // the lock and a failed allocation leaves the count unchanged.
  OpeningSession(Adapter& adapter, std::unique_lock<std::mutex>& hold) : adapter_(adapter), hold_(hold) {
    ++adapter_.SessionsOpening;
    hold_.unlock();
  }
  ~OpeningSession() {
    // After enter the lock is held already. The caller's unique_lock is declared before this
    // object, so it outlives it and does the last unlock.
    if (!hold_) hold_.lock();
    --adapter_.SessionsOpening;
    adapter_.SessionFreed.notify_all();
  }
  OpeningSession(const OpeningSession&) = delete;
  OpeningSession& operator=(const OpeningSession&) = delete;

  RecordLink* link() { return &session_->Link; }

  std::uint8_t enter(NCB* ncb) {
    hold_.lock();
    if (adapter_.Resets != resets_) return netbiosCancelled;
    // Takes the lowest free number: with 1 and 3 in use it gives 2. The reserved place leaves at
    // most 253 sessions present, so the search ends by 254 and never wraps to 0.
    ncb->SessionNumber = 1;
    while (!adapter_.Sessions.try_emplace(ncb->SessionNumber, session_).second) ++ncb->SessionNumber;
    return netbiosOk;
  }

 private:
  Adapter& adapter_;
  std::unique_lock<std::mutex>& hold_;
  const std::uint64_t resets_ = adapter_.Resets;
  const std::shared_ptr<Session> session_ = std::make_shared<Session>();
};

std::uint8_t call(Adapter& adapter, NCB* ncb) {
  std::unique_lock hold(adapter.Lock);
  if (!adapter.Names.contains(nameIn(ncb->Name))) return netbiosNameNotAdded;
  if (!adapter.hasFreeSession()) return netbiosSessionTableFull;
  OpeningSession session(adapter, hold);
  switch (callOverLink({network, nameIn(ncb->CallName)}, ncb->Name, session.link())) {
    case CallOutcome::accepted: return session.enter(ncb);
    case CallOutcome::systemFailed: return netbiosNoResources;
    default: return netbiosNobodyListens;
  }
}

std::uint8_t claimName(const std::string& name, std::shared_ptr<LinkListener>* listener) {
  // The caller's pointer is set on success alone, so after a failure the next LISTEN tries the
  // name again.
  auto made = std::make_shared<LinkListener>();
  if (const int error = listenOnLink({network, name}, made.get()); error != 0)
    return error == EADDRINUSE ? netbiosNameTaken : netbiosNoResources;
  *listener = std::move(made);
  return netbiosOk;
}

std::uint8_t listenForCaller(Adapter& adapter, NCB* ncb) {
  std::unique_lock hold(adapter.Lock);
  const auto name = adapter.Names.find(nameIn(ncb->Name));
  if (name == adapter.Names.end()) return netbiosNameNotAdded;
  if (name->second == nullptr)
    if (const auto code = claimName(name->first, &name->second); code != netbiosOk) return code;

  // The wait below releases the lock, and a reset may then clear Names. This copy keeps the
  // listener alive where the iterator would be invalid.
  const auto listener = name->second;
  const auto resets = adapter.Resets;
  adapter.SessionFreed.wait(hold, [&] { return adapter.hasFreeSession() || adapter.Resets != resets; });
  if (adapter.Resets != resets) return netbiosCancelled;
  OpeningSession session(adapter, hold);
  return acceptOverLink(*listener, ncb->CallName, session.link()) ? session.enter(ncb) : netbiosCancelled;
}

// ---- Using a session ----

std::uint8_t codeOfEnd(RecordKind end) {
  return end == RecordKind::normalEnd ? netbiosSessionClosed : netbiosSessionAborted;
}

std::uint8_t sendMessage(Session& session, NCB* ncb) {
  if (sendRecord(session.Link, RecordKind::data, {ncb->Buffer, ncb->Length})) return netbiosOk;
  // Ended is not set here, so a later receive still goes to the link instead of being answered at
  // once.
  return codeOfEnd(endThatWaits(session.Link));
}

std::uint8_t receiveMessage(Session& session, NCB* ncb) {
  // Length becomes 0 before anything can fail, so an ended session reports no bytes. If 60 bytes
  // are taken of a record of 100, Length is 60, DataLeft is 40 and the answer is
  // netbiosIncomplete.
  const std::span room(ncb->Buffer, std::exchange(ncb->Length, 0));
  const auto kind = nextRecord(&session.Link, longestNetbiosMessage);
  std::uint32_t count = 0;
  // A data record that breaks off lands here too, and codeOfEnd turns its kind into
  // netbiosSessionAborted.
  if (kind != RecordKind::data || !takeData(&session.Link, room, &count))
    return session.Ended = codeOfEnd(kind);
  ncb->Length = static_cast<std::uint16_t>(count);
  return session.Link.DataLeft == 0 ? netbiosOk : netbiosIncomplete;
}

std::uint8_t onSession(Adapter& adapter, NCB* ncb, std::uint8_t (*command)(Session&, NCB*)) {
  std::unique_lock hold(adapter.Lock);
  const auto found = adapter.Sessions.find(ncb->SessionNumber);
  if (found == adapter.Sessions.end()) return netbiosNoSuchSession;
  // With its own pointer the command can run unlocked while another thread hangs up or resets.
  const auto session = found->second;
  hold.unlock();
  return session->Ended != netbiosOk ? session->Ended.load() : command(*session, ncb);
}

std::uint8_t hangUp(Adapter& adapter, const NCB& ncb) {
  const std::lock_guard hold(adapter.Lock);
  // Taking the entry out frees the number for the next session, even if a command on this one is
  // still running.
  const auto session = adapter.Sessions.extract(ncb.SessionNumber);
  if (session.empty()) return netbiosNoSuchSession;
  endLink(session.mapped()->Link, RecordKind::normalEnd);
  adapter.SessionFreed.notify_all();
  return netbiosOk;
}

std::uint8_t carryOut(Adapter& adapter, NCB* ncb) {
  switch (ncb->Command) {
    case NetbiosCommand::reset: return reset(adapter, *ncb);
    case NetbiosCommand::addName: return addName(adapter, *ncb);
    case NetbiosCommand::call: return call(adapter, ncb);
    case NetbiosCommand::listen: return listenForCaller(adapter, ncb);
    case NetbiosCommand::send: return onSession(adapter, ncb, sendMessage);
    case NetbiosCommand::receive: return onSession(adapter, ncb, receiveMessage);
    case NetbiosCommand::hangUp: return hangUp(adapter, *ncb);
  }
  return netbiosIllegalCommand;
}

}  // namespace

std::uint8_t Netbios(NCB* ncb) {
  try {
    return ncb->ReturnCode = carryOut(theAdapter(), ncb);
  } catch (const std::bad_alloc&) {
    return ncb->ReturnCode = netbiosNoResources;
  }
}

}  // namespace kx
