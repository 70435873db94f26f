// A queue manager whose answer to one request is repeated by somebody who understands neither.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <mutex>

#include "bench/bare_exchange.h"

namespace bench {

// Stands between a client and its queue manager and passes on what they say. Once it has recorded an
// exchange, it gives that answer to every request itself, like a PreparedPartner.
class RecordingPartner {
 public:
  explicit RecordingPartner(std::uint16_t queueManager, std::chrono::microseconds delay = {})
      : queueManager_(connectTo(queueManager)), delay_(delay), fromClient_([this] { serve(); }) {}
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
    recorded_ = {requested_, segmentsOf(answered_), delay_};
    isRepeating_ = true;
    requested_ = 0;
    return recorded_;
  }
  double processorSeconds() { return processorSecondsOf(fromClient_); }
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
      const std::string_view bytes(buffer.data(), static_cast<std::size_t>(count));
      if (isRepeating_) {
        answer(client, bytes);
      } else {
        requested_ += bytes.size();
        sendAll(queueManager_, bytes);
      }
    }
    shutdown(queueManager_, SHUT_RDWR);
    fromQueueManager.join();
    close(client);
  }

  // Several conversations may ask at once. What they say is cut by its length, and the answer to each request
  // goes where the request came from: segment by segment, or with the answers to others that came with it.
  void answer(int client, std::string_view requests) {
    std::string together;
    while (!requests.empty()) {
      const auto part = requests.substr(0, recorded_.requestLength - requested_);
      if (requested_ < start_.size()) part.copy(start_.data() + requested_, start_.size() - requested_);
      requests.remove_prefix(part.size());
      requested_ += part.size();
      if (requested_ < recorded_.requestLength) break;
      requested_ = 0;
      stayBusyFor(delay_);
      const bool othersFollow = requests.size() >= recorded_.requestLength;
      for (auto& segment : recorded_.segments) {
        if (segment.starts_with("TSHM")) std::copy(start_.begin() + 8, start_.end(), segment.begin() + 8);
        if (othersFollow || !together.empty())
          together += segment;
        else
          sendAll(client, segment);
      }
    }
    sendAll(client, together);
  }

  void passAnswers(int client) {
    std::vector<char> buffer(1 << 20);
    for (;;) {
      const auto count = recv(queueManager_, buffer.data(), buffer.size(), 0);
      if (count <= 0) break;
      const std::string_view bytes(buffer.data(), static_cast<std::size_t>(count));
      {
        const std::lock_guard lock(mutex_);
        answered_.append(bytes);
      }
      sendAll(client, bytes);
    }
    shutdown(client, SHUT_RDWR);  // the client waits for this end of a shared socket
  }

  Listener listener_;
  int queueManager_;
  std::chrono::microseconds delay_;  // of the answers that it repeats
  std::mutex mutex_;                 // of what is recorded
  std::atomic<std::size_t> requested_ = 0;
  std::string answered_;
  PreparedAnswer recorded_;
  std::array<char, 16> start_{};  // of the request that is answered: its second half is the address
  std::atomic<bool> isRepeating_ = false;
  std::thread fromClient_;
};

}  // namespace bench
