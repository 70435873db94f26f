// What an application does with a queue, through the verbs that it calls.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

#include "tests/queuemanager/queue_manager.h"

namespace bench {

inline void check(std::int32_t compCode, std::int32_t reason) {
  if (compCode != KXCC_OK) throw std::runtime_error("reason " + std::to_string(reason));
}

// An application with one connection and the queue Q.
class Application {
 public:
  explicit Application(const std::string& address, std::int32_t conversationsOfASocket = 0,
                       std::int32_t transport = KXTRANSPORT_TCP, KXSCO* tls = nullptr) {
    KXCD definition = KXCD_DEFAULT;
    definition.Version = 9;
    definition.SharingConversations = conversationsOfASocket;
    definition.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.TransportType = transport;
    definition.MaxMsgLength = 104857600;
    std::string_view("BENCH").copy(definition.ChannelName, sizeof definition.ChannelName);
    address.copy(definition.ConnectionName, sizeof definition.ConnectionName);
    KXCNO options = KXCNO_DEFAULT;
    options.Version = tls == nullptr ? 2 : 4;
    options.TlsConfigPtr = tls;
    if (tls != nullptr)
      std::string_view("ECDHE_RSA_AES_128_GCM_SHA256")
          .copy(definition.SSLCipherSpec, sizeof definition.SSLCipherSpec);
    // A thread has only one connection of its own, and another transport is measured beside TCP/IP.
    if (transport != KXTRANSPORT_TCP) options.Options = KXCNO_HANDLE_SHARE_BLOCK;
    options.ClientConnPtr = &definition;
    KXCONNX("", &options, &hconn, &compCode, &reason);
    check(compCode, reason);

    KXOD descriptor = KXOD_DEFAULT;
    descriptor.ObjectName[0] = 'Q';
    KXOPEN(hconn, &descriptor, KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_, &compCode, &reason);
    check(compCode, reason);
  }
  ~Application() { KXDISC(&hconn, &compCode, &reason); }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  void put(const std::string& data, std::int32_t syncpoint = KXPMO_NO_SYNCPOINT) {
    KXMD descriptor = KXMD_DEFAULT;
    KXPMO options = KXPMO_DEFAULT;
    options.Options = syncpoint;
    KXPUT(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(),
          &compCode, &reason);
    check(compCode, reason);
  }
  // Without a wait for the reply. With an identifier of its own, the message needs none from the queue
  // manager, which gives 255 at a time.
  void send(const std::string& data) {
    KXMD descriptor = KXMD_DEFAULT;
    descriptor.MsgId[0] = 'M';
    KXPMO options = KXPMO_DEFAULT;
    options.Options = KXPMO_SYNCPOINT | KXPMO_ASYNC_RESPONSE;
    KXPUT(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(),
          &compCode, &reason);
    check(compCode, reason);
  }
  void commit() {
    KXCMIT(hconn, &compCode, &reason);
    check(compCode, reason);
  }
  void get(std::string& data) {
    KXMD descriptor = KXMD_DEFAULT;
    KXGMO options = KXGMO_DEFAULT;
    options.Options = KXGMO_NO_SYNCPOINT;
    std::int32_t length;
    KXGET(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(), &length,
          &compCode, &reason);
    check(compCode, reason);
  }

  KXHCONN hconn = KXHCONN_NONE;
  std::int32_t compCode = 0, reason = 0;

 private:
  KXHOBJ queue_ = KXHOBJ_NONE;
};

class QueueManager : public standin::QueueManager {
 public:
  QueueManager() { defineQueue("Q"); }
};

}  // namespace bench
