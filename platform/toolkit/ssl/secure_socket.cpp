/*
 * Carries TLS over the caller's read and write callbacks while OpenSSL itself works on memory.
 * Received bytes go from fill into unread, where takeIncoming feeds them to OpenSSL; the records
 * it makes collect in outgoing, and flush moves them to sending and hands them out. converse
 * drives the first handshake and a key reset by alternating a step, flush and fill, while ordinary
 * reads alternate readOnce and fill. Reader and writer share failure and resetEnded, on which a
 * writer waits out a reset. runHandshake has to come first, since it creates the connection.
 */
#include "platform/toolkit/ssl/secure_socket.h"

#include <openssl/err.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/toolkit/ssl/handshake.h"
#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

using Hold = std::unique_lock<std::mutex>;

constexpr std::size_t largestRecord = SSL3_RT_MAX_PLAIN_LENGTH;
// 256 << 20 is 268,435,456 bytes. takeResetStep gives up with noMemory beyond it, so a partner
// that keeps sending during a reset cannot make kept grow without end.
constexpr std::size_t mostKept = 256 << 20;

// ---- The two buffers, as OpenSSL sees them ----

SecureSocket* socketOf(BIO* buffers) {
  return static_cast<SecureSocket*>(BIO_get_data(buffers));
}

int takeIncoming(BIO* buffers, char* place, int size) {
  auto& unread = socketOf(buffers)->unread;
  BIO_clear_retry_flags(buffers);
  if (unread.empty()) {
    // The retry flag makes SSL_get_error say SSL_ERROR_WANT_READ, which judge takes as a wish for
    // more bytes. Without it an empty buffer would end the socket as a failure.
    BIO_set_retry_read(buffers);
    return -1;
  }
  const auto length = std::min(unread.size(), static_cast<std::size_t>(size));
  std::memcpy(place, unread.data(), length);
  unread = unread.subspan(length);
  return static_cast<int>(length);
}

int addOutgoing(BIO* buffers, const char* data, int length) {
  SecureSocket* socket = socketOf(buffers);
  BIO_clear_retry_flags(buffers);
  // An exception must not pass through OpenSSL's C code, so it ends here as -1 without a retry
  // flag, and verdict keeps the reason.
  try {
    socket->outgoing.append(data, static_cast<std::size_t>(length));
    return length;
  } catch (const std::bad_alloc&) {
    socket->verdict = noMemory;
    return -1;
  }
}

const BIO_METHOD* bufferMethod() {
  static const BIO_METHOD* const method = [] {
    BIO_METHOD* own = made(BIO_meth_new(BIO_TYPE_SOURCE_SINK, "htv buffers"));
    BIO_meth_set_read(own, takeIncoming);
    BIO_meth_set_write(own, addOutgoing);
    BIO_meth_set_ctrl(own, [](BIO*, int request, long, void*) { return long{request == BIO_CTRL_FLUSH}; });
    return own;
  }();
  return method;
}

void makeConnection(SecureSocket* socket) {
  socket->connection.reset(made(SSL_new(socket->foundation->context.get())));
  BIO* buffers = made(BIO_new(bufferMethod()));
  BIO_set_data(buffers, socket);
  BIO_set_init(buffers, 1);
  SSL_set_bio(socket->connection.get(), buffers, buffers);
  SSL_set_app_data(socket->connection.get(), socket);
}

// ---- The callbacks, without the mutex ----

// The first failure stays.
Status fail(SecureSocket* socket, Status status) {
  const int error = errno;
  {
    const Hold hold(socket->mutex);
    if (socket->failure == ok) socket->failure = status;
  }
  socket->resetEnded.notify_all();
  errno = error;
  return status;
}

// After OpenSSL has asked for more, which it does only when it has taken all.
Status fill(SecureSocket* socket) {
  const auto& settings = socket->settings;
  // errno starts at 0 so that an old would-block value does not turn a real failure of the
  // callback into readWouldBlock.
  errno = 0;
  const int count = settings.io.read(settings.descriptor, socket->incoming.data(),
                                     static_cast<int>(socket->incoming.size()), settings.userData.data());
  if (count <= 0) return count < 0 && errno == wouldBlockError ? readWouldBlock : inputOutputFailed;
  const Hold hold(socket->mutex);
  socket->unread = std::span(socket->incoming).first(static_cast<std::size_t>(count));
  return ok;
}

// With the write turn. A record that broke off leaves nothing that the partner could read on from.
Status flush(SecureSocket* socket) {
  const auto& settings = socket->settings;
  for (;;) {
    // Records leave from sending until sent reaches its end, and only then do the newer ones in
    // outgoing take their place, which keeps the order. If the callback takes 16,000 of 40,000
    // bytes, the next turn of the loop offers the other 24,000.
    if (socket->sent == socket->sending.size()) {
      socket->sending.clear();
      socket->sent = 0;
      const Hold hold(socket->mutex);
      if (socket->outgoing.empty()) return ok;
      socket->sending.swap(socket->outgoing);
    }
    const auto length = std::min<std::size_t>(socket->sending.size() - socket->sent, INT32_MAX);
    errno = 0;
    const int count = settings.io.write(settings.descriptor, socket->sending.data() + socket->sent,
                                        static_cast<int>(length), settings.userData.data());
    // mustWrite leaves sending and sent as they are, so the next flush goes on at the same byte.
    if (count <= 0)
      return count < 0 && errno == wouldBlockError ? mustWrite : fail(socket, inputOutputFailed);
    socket->sent += static_cast<std::size_t>(count);
  }
}

// ---- OpenSSL, with the mutex ----

// After a call that gave nothing: ok when it only wants more bytes, else the failure, which stays.
Status judge(SecureSocket* socket, int result) {
  // SSL_get_error also looks at this thread's error queue, so it has to follow the failed call
  // directly, under the same hold of the mutex.
  const int error = SSL_get_error(socket->connection.get(), result);
  if (error == SSL_ERROR_WANT_READ) return ok;
  socket->failure = error == SSL_ERROR_ZERO_RETURN ? closedByPartner : failureOfHandshakeOrRecord(*socket);
  socket->resetEnded.notify_all();
  return socket->failure;
}

Status decrypt(SecureSocket* socket, std::span<char> buffer, std::size_t* length) {
  *length = 0;
  if (socket->failure != ok) return socket->failure;
  const int result = SSL_read_ex(socket->connection.get(), buffer.data(), buffer.size(), length);
  return result == 1 ? ok : judge(socket, result);
}

bool isBetweenHandshakes(const SecureSocket& socket) {
  const SSL* connection = socket.connection.get();
  // Both are asked because after SSL_renegotiate the old handshake still counts as finished until
  // the new one begins.
  return SSL_is_init_finished(connection) == 1 && SSL_renegotiate_pending(connection) == 0;
}

// ---- Handshakes ----

// With the write turn: takes steps until one says that it is complete. The callbacks wait meanwhile.
Status converse(SecureSocket* socket, auto step) {
  // The flush comes before fill, since the partner cannot answer records that it has not received.
  // A callback that would block counts as a failure here and ends the socket.
  for (;;) {
    bool complete = false, wantsMore = true;
    Status status = ok;
    {
      const Hold hold(socket->mutex);
      status = step(&complete, &wantsMore);
    }
    const auto flushed = flush(socket);  // after a failure, its alert
    if (status != ok) return fail(socket, status);
    if (flushed != ok) return fail(socket, inputOutputFailed);
    if (complete) return ok;
    if (wantsMore && fill(socket) != ok) return fail(socket, inputOutputFailed);
  }
}

// Data that was on its way when the reset began makes SSL_do_handshake fail, so reads drive it.
Status takeResetStep(SecureSocket* socket, bool* complete, bool* wantsMore) {
  char data[largestRecord];
  std::size_t length = 0;
  if (const auto status = decrypt(socket, data, &length); status != ok) return status;
  if (socket->kept.size() - socket->keptOffset + length > mostKept) return noMemory;
  try {
    socket->kept.append(data, length);
  } catch (const std::bad_alloc&) {
    return noMemory;
  }
  *complete = isBetweenHandshakes(*socket);
  *wantsMore = length == 0;
  // While data comes out, unread may hold further records, so wantsMore stays false until a read
  // yields nothing; a fill before that would overwrite them.
  return ok;
}

// ---- Reading ----

std::size_t copyKept(const SecureSocket& socket, std::span<char> buffer) {
  return socket.kept.copy(buffer.data(), buffer.size(), socket.keptOffset);
}

void dropKept(SecureSocket* socket, std::size_t length) {
  socket->keptOffset += length;
  if (socket->keptOffset < socket->kept.size()) return;
  // Swapping with a new string gives the memory back, which clear need not do, and kept can be
  // large after a reset. It has to become empty here because readSocket and peekSocket go by that.
  std::string().swap(socket->kept);
  socket->keptOffset = 0;
}

// The client of an inbound socket waits for the answer to its reset. All that an outbound socket may owe is
// an alert, which the next write takes along as well: its reader must not wait for a writer that waits for
// the partner.
Status sendAnswer(SecureSocket* socket) {
  Hold turn(socket->writeTurn, std::defer_lock);
  if (socket->settings.inbound)
    turn.lock();
  else if (!turn.try_lock())
    return ok;
  const auto status = flush(socket);
  if (!socket->settings.inbound) return ok;
  // While the callback refuses the rest, this flag makes the next readOnce try again, even if that
  // read makes no new records.
  socket->owesAnswer = status == mustWrite;
  return status;
}

// One look at what has come: a length of 0 when more is needed.
Status readOnce(SecureSocket* socket, std::span<char> buffer, std::size_t* length) {
  Status status = ok;
  bool hasAnswer = socket->owesAnswer, wasReset = false;
  {
    const Hold hold(socket->mutex);
    const auto before = socket->outgoing.size();
    const bool wasInHandshake = !isBetweenHandshakes(*socket);
    status = decrypt(socket, buffer, length);
    hasAnswer |= socket->outgoing.size() > before;
    if (status == ok && isBetweenHandshakes(*socket)) {
      wasReset = std::exchange(socket->clientResets, false);
      if (wasInHandshake) socket->resetEnded.notify_all();
    }
  }
  const auto answered = hasAnswer ? sendAnswer(socket) : ok;
  if (wasReset && socket->settings.onReset != nullptr)
    socket->settings.onReset(static_cast<HandleRecord*>(socket));
  // Data or a failure of the read itself goes first. A mustWrite hidden by data is not lost, as
  // owesAnswer brings it up again at the next read.
  return status != ok || *length > 0 ? status : answered;
}

Status readFresh(SecureSocket* socket, std::span<char> buffer, std::size_t* length) {
  for (;;) {
    if (const auto status = readOnce(socket, buffer, length); status != ok || *length > 0) return status;
    if (const auto status = fill(socket); status != ok) return status;
  }
}

// ---- Writing ----

// Nothing can be encrypted in the middle of a reset that the reader carries out for the client. The reader
// needs the write turn for that, so it is given back meanwhile.
Status awaitEndOfReset(SecureSocket* socket, Hold* turn, Hold* hold) {
  constexpr std::chrono::seconds longestReset{60};
  const auto mayGoOn = [socket] { return socket->failure != ok || isBetweenHandshakes(*socket); };
  while (!mayGoOn()) {
    turn->unlock();
    if (!socket->resetEnded.wait_for(*hold, longestReset, mayGoOn)) socket->failure = inputOutputFailed;
    // The mutex is released first because the turn comes before it; waiting for the turn with the
    // mutex held could deadlock with a thread in flush.
    hold->unlock();
    turn->lock();
    hold->lock();
  }
  return socket->failure;
}

Status encrypt(SecureSocket* socket, std::span<const char> data, Hold* turn) {
  Hold hold(socket->mutex);
  // An empty write makes no record, but writeSocket still flushes, which sends on what an earlier
  // mustWrite left behind.
  if (data.empty()) return socket->failure;
  if (const auto status = awaitEndOfReset(socket, turn, &hold); status != ok) return status;
  std::size_t taken = 0;
  const int result = SSL_write_ex(socket->connection.get(), data.data(), data.size(), &taken);
  if (result == 1) return ok;
  // judge answers ok when OpenSSL wants to read, but the data was not encrypted then, so the
  // writer must not be told ok.
  return judge(socket, result) != ok ? socket->failure : socket->failure = internalFailure;
}

}  // namespace

Status runHandshake(SecureSocket* socket) {
  const auto& settings = socket->settings;
  if (socket->connection != nullptr || settings.io.read == nullptr || settings.io.write == nullptr)
    return wrongState;
  makeConnection(socket);
  if (const auto status = prepareHandshake(socket); status != ok) return status;
  if (settings.ioEvents && settings.io.control != nullptr)
    settings.io.control(settings.descriptor, HTV_SET_NON_BLOCKING, settings.userData.data());

  const Hold turn(socket->writeTurn);
  const auto status = converse(socket, [socket](bool* complete, bool*) {
    const int result = SSL_do_handshake(socket->connection.get());
    *complete = result == 1;
    return *complete ? ok : judge(socket, result);
  });
  if (status == ok) concludeHandshake(socket);
  return status;
}

Status readSocket(SecureSocket* socket, std::span<char> buffer, std::int32_t* received) {
  std::size_t length = 0;
  Status status = ok;
  // What is in kept arrived before anything still to be decrypted, so it goes out first, even if
  // the socket has failed meanwhile.
  if (socket->kept.empty()) {
    status = readFresh(socket, buffer, &length);
  } else {
    length = copyKept(*socket, buffer);
    dropKept(socket, length);
  }
  *received = static_cast<std::int32_t>(length);
  return status;
}

Status peekSocket(SecureSocket* socket, std::span<char> buffer, std::int32_t* received) {
  if (socket->kept.empty()) {
    socket->kept.reserve(largestRecord);  // first, so that nothing is read and then lost
    char data[largestRecord];
    std::size_t length = 0;
    if (const auto status = readFresh(socket, data, &length); status != ok) return status;
    socket->kept.assign(data, length);
  }
  *received = static_cast<std::int32_t>(copyKept(*socket, buffer));
  return ok;
}

Status writeSocket(SecureSocket* socket, std::span<const char> data) {
  Hold turn(socket->writeTurn);
  const auto status = encrypt(socket, data, &turn);
  return status != ok ? status : flush(socket);
}

// Must not run beside a read, since takeResetStep fills kept, which readSocket uses without the
// mutex.
Status resetKey(SecureSocket* socket) {
  SSL* connection = socket->connection.get();
  const Hold turn(socket->writeTurn);
  {
    const Hold hold(socket->mutex);
    if (socket->failure != ok) return socket->failure;
    trace("Key reset");
    // OpenSSL refuses SSL_renegotiate while this option is set. It is lifted for the length of the
    // reset and put back after converse, whether that succeeded or not.
    SSL_clear_options(connection, SSL_OP_NO_RENEGOTIATION);
    if (SSL_renegotiate(connection) != 1) return socket->failure = failureOfHandshakeOrRecord(*socket);
  }
  const auto status = converse(socket, [socket](bool* complete, bool* wantsMore) {
    return takeResetStep(socket, complete, wantsMore);
  });
  const Hold hold(socket->mutex);
  SSL_set_options(connection, SSL_OP_NO_RENEGOTIATION);
  return status;
}

void sayGoodbye(SecureSocket* socket) {
  const Hold turn(socket->writeTurn);
  {
    const Hold hold(socket->mutex);
    // A partner that has closed still gets our closing alert. After any other failure, or inside a
    // handshake, none is made.
    const bool sound = socket->failure == ok || socket->failure == closedByPartner;
    if (!socket->established || !sound || !isBetweenHandshakes(*socket)) return;
    SSL_shutdown(socket->connection.get());
  }
  flush(socket);
}

}  // namespace htv
