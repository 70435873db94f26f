// What the toolkit decides in a handshake: version and suite, its own certificate, whether the partner's will
// do. All of it runs with the socket's mutex held, or before a second thread knows the socket.
#pragma once

#include <openssl/ssl.h>

#include "platform/toolkit/toolkit_interface.h"

namespace htv {

struct SecureSocket;

void setHandshakeCallbacks(SSL_CTX* context);

// Before and after the first handshake.
Status prepareHandshake(SecureSocket* socket);
void concludeHandshake(SecureSocket* socket);

// Why the last call of OpenSSL failed. Empties the thread's error queue.
Status failureOfHandshakeOrRecord(const SecureSocket& socket);

}  // namespace htv
