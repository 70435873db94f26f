/*
 * Sorts connections into numbered classes whose members may share a socket. rcafGetConvClass joins
 * the class with the same definition, TLS options and address, or founds one; the last member to
 * leave through rcafReleaseConvClass erases it. awaitSocketTurn lets the connects of a class go
 * one at a time, and waits without classMutex, so other classes are not held up.
 */
#include "lib/client/connection/conversation_classes.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <string>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/connection/tls_options.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

struct RMCC {
  ChannelDefinition Definition;
  std::unique_ptr<TlsOptions> Tls;
  std::string Address;
  std::int32_t Number;
  std::int32_t UseCount = 0;
  std::unique_ptr<FairLock> Turn = std::make_unique<FairLock>();
};

constinit std::mutex classMutex;  // guards what follows it
std::int32_t lastNumber = 0;

std::list<RMCC>& conversationClasses() {
  static auto& classes = *new std::list<RMCC>;
  return classes;
}

bool belongsTo(const RMCC& known, const ChannelDefinition& definition, const TlsOptions* tls) {
  if (!sameChannelDefinition(known.Definition, definition)) return false;
  if (tls == nullptr || known.Tls == nullptr) return tls == nullptr && known.Tls == nullptr;
  return rcafSameTlsOptions(tls->Options, known.Tls->Options);
}

// The connection must be in a class, as the result of the search is used unchecked. Its own share
// in UseCount keeps the lock in existence after classMutex is released.
FairLock& turnOf(const RKXC& connection) {
  const std::lock_guard lock(classMutex);
  return *std::ranges::find(conversationClasses(), connection.ConvClassNumber.load(), &RMCC::Number)->Turn;
}

}  // namespace

void rcafGetConvClass(RKXC* connection, const ChannelDefinition& definition, const KXSCO* tlsOptions,
                      std::string_view address) {
  // A sole member that asks for its class again gets a new one: class 3 is erased, and if 3 was
  // the last number, the next is 4.
  rcafReleaseConvClass(connection);
  std::unique_ptr<TlsOptions> tls;
  // Without a cipher spec the options are left out, so they do not keep connections apart.
  if (tlsOptions != nullptr && namesCipherSpec(definition.Cd)) rccvCopySCO(*tlsOptions, &tls);
  const std::lock_guard lock(classMutex);
  auto& classes = conversationClasses();
  auto found = std::ranges::find_if(classes, [&](const RMCC& known) {
    return known.Address == address && belongsTo(known, definition, tls.get());
  });
  if (found == classes.end())
    found = classes.insert(found, {definition, std::move(tls), std::string(address), ++lastNumber});
  ++found->UseCount;
  connection->ConvClassNumber = found->Number;
  xtr_parms("pConn -> ConvClassNumber : %d", found->Number);
}

void rcafReleaseConvClass(RKXC* connection) {
  // The exchange lets a second call find 0, so the count is given back once.
  const std::int32_t number = connection->ConvClassNumber.exchange(0);
  if (number == 0) return;
  const std::lock_guard lock(classMutex);
  auto& classes = conversationClasses();
  const auto found = std::ranges::find(classes, number, &RMCC::Number);
  if (found != classes.end() && --found->UseCount == 0) classes.erase(found);
}

SocketTurn awaitSocketTurn(const RKXC& connection, std::int32_t milliseconds) {
  FairLock& turn = turnOf(connection);
  return turn.lockWithin(milliseconds, false) ? SocketTurn(turn, std::adopt_lock) : SocketTurn();
}

}  // namespace kx
