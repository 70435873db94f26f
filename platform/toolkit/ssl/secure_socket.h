// A secure socket, for one thread that reads and one that writes at the same time.
//
// OpenSSL's object works on two buffers in memory and under one mutex, which is never held across a callback:
// a read may wait for minutes. The write turn is taken before that mutex, and held while records are made and
// handed to the write callback, so that they leave in the order of their numbers.
#pragma once

#include <array>
#include <condition_variable>
#include <mutex>
#include <span>

#include "platform/toolkit/ssl/environment.h"

namespace htv {

// What the first handshake found. It does not change afterwards.
struct HandshakeResult {
  std::string serverName;  // that the client asked for
  std::string suite;
  std::int32_t protocol = 0;
  Certificate partner;
  std::unique_ptr<CertificateInfo> partnerInfo;
  Refusal refusal;
  UnknownRevocations unknown;
};

struct SecureSocket : HandleRecord {
  std::shared_ptr<Foundation> foundation{};
  std::vector<Offer> offers{};
  const Identity* identity = nullptr;  // what this end presents
  bool established = false;
  HandshakeResult result{};

  // The reader's own.
  std::string kept{};  // decrypted during a key reset or for a peek
  std::size_t keptOffset = 0;
  bool owesAnswer = false;  // records that a read has made are not out yet

  std::mutex writeTurn{};
  std::string sending{};  // with the write turn: records on their way, of which so many bytes are out
  std::size_t sent = 0;

  std::mutex mutex{};  // guards the rest
  Owned<SSL, SSL_free> connection{};
  // Only the reader fills it, and only while it is empty, so it does that without the mutex.
  std::array<char, 32768> incoming;
  std::span<char> unread{};
  std::string outgoing{};  // records that come after those in `sending`
  Status failure = ok;     // ends the socket for reader and writer
  Status verdict = ok;     // why a callback of the handshake has refused it
  bool sawClientHello = false;
  bool clientResets = false;  // inbound: from the client's hello until the reset is complete
  std::condition_variable resetEnded{};
};

Status runHandshake(SecureSocket* socket);
Status readSocket(SecureSocket* socket, std::span<char> buffer, std::int32_t* received);
Status peekSocket(SecureSocket* socket, std::span<char> buffer, std::int32_t* received);
Status writeSocket(SecureSocket* socket, std::span<const char> data);
Status resetKey(SecureSocket* socket);
// Tells the partner, if the write callback takes that at once.
void sayGoodbye(SecureSocket* socket);

}  // namespace htv
