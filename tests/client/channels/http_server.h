// A small HTTP server on loopback that always answers with the same file.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <string>
#include <thread>

// One thread takes connections one after the other and answers each with the texts set last. The
// test changes these from its own thread, so they are guarded by mutex_, while the counter and the
// silence are atomic. Construction starts the thread and destruction ends it.
class HttpServer {
 public:
  HttpServer() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    // The port is left 0, so the system picks a free one; getsockname then tells which.
    bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    listen(socket_, 8);
    socklen_t length = sizeof address;
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
  }
  ~HttpServer() {
    // A thread that waits in silence would not get back to accept, and the join would hang.
    speak();
    // Makes the blocked accept fail, which ends the loop. The socket is closed only after the
    // join, so its number cannot be reused while the thread still uses it.
    shutdown(socket_, SHUT_RDWR);
    thread_.join();
    close(socket_);
  }

  std::string url(const std::string& user = "") const {
    return "http://" + user + "127.0.0.1:" + std::to_string(port_) + "/table";
  }

  // What it answers; the time is as HTTP writes it, or empty.
  void answer(const std::string& status, const std::string& lastModified, const std::string& body) {
    const std::lock_guard lock(mutex_);
    head_ = "HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
            "\r\n";
    if (!lastModified.empty()) head_ += "Last-Modified: " + lastModified + "\r\n";
    head_ += "\r\n";
    body_ = body;
  }

  // Its answers wait from now on, until it shall speak again.
  void fallSilent() { isSilent_ = true; }
  void speak() {
    isSilent_ = false;
    isSilent_.notify_all();
  }

  // The status for requests that ask for the head alone.
  void answerHeads(const std::string& status) {
    const std::lock_guard lock(mutex_);
    headStatus_ = status;
  }

  int fetches() const { return fetches_; }  // without the requests for the head alone

 private:
  void serve() {
    for (int client; (client = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(client)) {
      std::string request;
      char part[1024];
      while (request.find("\r\n\r\n") == std::string::npos) {
        const ssize_t length = read(client, part, sizeof part);
        if (length <= 0) break;
        request.append(part, static_cast<std::size_t>(length));
      }
      const bool headOnly = request.starts_with("HEAD");
      // Counted before the wait, so a test can see that a request has arrived while its answer is
      // held back.
      if (!headOnly) ++fetches_;
      // Waits without the lock, so that answer() can still change the texts meanwhile.
      isSilent_.wait(true);
      const std::lock_guard lock(mutex_);
      std::string answer = headOnly ? head_ : head_ + body_;
      if (headOnly && !headStatus_.empty())
        answer = "HTTP/1.1 " + headStatus_ + "\r\nConnection: close\r\n\r\n";
      for (std::size_t sent = 0; sent < answer.size();) {
        // May send a part only, hence the loop. The flag keeps a client that has hung up from
        // ending the test program by SIGPIPE.
        const ssize_t length = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
        if (length <= 0) break;
        sent += static_cast<std::size_t>(length);
      }
    }
  }

  int socket_;
  int port_ = 0;
  std::mutex mutex_;
  std::string head_;
  std::string headStatus_;
  std::string body_;
  std::atomic<int> fetches_{0};
  std::atomic<bool> isSilent_{false};
  std::thread thread_;
};
