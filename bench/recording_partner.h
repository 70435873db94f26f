// A queue manager whose answer to one request is repeated by somebody who understands neither.
#pragma once

#include <atomic>
#include <cstring>
#include <mutex>

#include "bench/bare_exchange.h"

namespace bench {

// Stands between a client and its queue manager and passes on what they say. Once it has recorded an
// exchange, it gives that answer to every request itself, like a PreparedPartner.
class RecordingPartner {
 public:
  explicit RecordingPartner(std::uint16_t queueManager)
      : queueManager_(connectTo(queueManager)), fromClient_([this] { serve(); }) {}
  // The client has disconnected before.
  ~RecordingPartner() {
    listener_.stop();
    fromClient_.join();
    close(queueManager_);
  }
  RecordingPartner(const RecordingPartner&) = delete;
  RecordingPartner& operator=(const RecordingPartner&) = delete;

  std::string connectionName() const { return "127.0.0.1(" + std::to_string(listener_.port()) + ")"; }

  // From now on every request gets the answer that this one gets.
  template <typename Exchange>
  PreparedAnswer repeat(const Exchange& exchange) {
    {
      const std::lock_guard lock(mutex_);
      requested_ = 0;
      answered_.clear();
    }
    exchange();
    const std::lock_guard lock(mutex_);
    recorded_ = {requested_, segmentsOf(answered_)};
    isRepeating_ = true;
    requested_ = 0;
    return recorded_;
  }
  void passOn() { isRepeating_ = false; }

 private:
  static std::vector<std::string> segmentsOf(const std::string& answer) {
    std::vector<std::string> segments;
    for (std::size_t at = 0; at < answer.size(); at += segments.back().size()) {
      constexpr std::size_t lengthField = 4;  // behind the eye-catcher, with the highest byte first
      std::uint32_t length;
      std::memcpy(&length, answer.data() + at + lengthField, sizeof length);
      segments.push_back(answer.substr(at, __builtin_bswap32(length)));
    }
    return segments;
  }

  void serve() {
    const OnProcessor place(partnerProcessor);
    const int client = listener_.accept();
    std::thread fromQueueManager([this, client] { passAnswers(client); });
    std::vector<char> buffer(1 << 20);
    for (;;) {
      const auto count = recv(client, buffer.data(), buffer.size(), 0);
      if (count <= 0) break;
      requested_ += static_cast<std::size_t>(count);
      if (!isRepeating_) {
        sendAll(queueManager_, {buffer.data(), static_cast<std::size_t>(count)});
      } else if (requested_ == recorded_.requestLength) {
        requested_ = 0;
        for (const auto& segment : recorded_.segments) sendAll(client, segment);
      }
    }
    shutdown(queueManager_, SHUT_RDWR);
    fromQueueManager.join();
    close(client);
  }

  void passAnswers(int client) {
    std::vector<char> buffer(1 << 20);
    for (;;) {
      const auto count = recv(queueManager_, buffer.data(), buffer.size(), 0);
      if (count <= 0) return;
      const std::string_view bytes(buffer.data(), static_cast<std::size_t>(count));
      {
        const std::lock_guard lock(mutex_);
        answered_.append(bytes);
      }
      sendAll(client, bytes);
    }
  }

  Listener listener_;
  int queueManager_;
  std::mutex mutex_;  // of what is recorded
  std::atomic<std::size_t> requested_ = 0;
  std::string answered_;
  PreparedAnswer recorded_;  // constant while it is repeated
  std::atomic<bool> isRepeating_ = false;
  std::thread fromClient_;
};

}  // namespace bench
