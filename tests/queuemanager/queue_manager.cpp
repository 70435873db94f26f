#include "tests/queuemanager/queue_manager.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "tests/queuemanager/connection.h"
#include "tests/queuemanager/links.h"

namespace standin {

namespace {

// A client that is being served, on a thread of its own.
struct Client {
  Client(int descriptor, std::unique_ptr<RecordLink> records) : socket(descriptor, std::move(records)) {}

  ClientSocket socket;
  std::atomic<bool> gone = false;
  std::thread thread;
};

int listenOn(std::uint16_t& port) {
  int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  socklen_t length = sizeof address;
  auto generic = reinterpret_cast<sockaddr*>(&address);
  if (listener < 0 || bind(listener, generic, length) != 0 || listen(listener, SOMAXCONN) != 0 ||
      getsockname(listener, generic, &length) != 0) {
    throw std::system_error(errno, std::generic_category(), "the queue manager cannot listen");
  }
  port = ntohs(address.sin_port);
  return listener;
}

}  // namespace

struct QueueManager::State {
  explicit State(Options options) : core(std::move(options)), port(core.options.port) {}

  void acceptClients();
  void serve(int descriptor, std::unique_ptr<RecordLink> records);
  void removeGone();

  Core core;
  std::uint16_t port;
  int listener = -1;
  std::thread acceptor;
  std::mutex mutex;  // guards the clients
  std::list<Client> clients;
  std::optional<LinkListeners> linkListeners;
};

void QueueManager::State::acceptClients() {
  while (true) {
    int descriptor = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (descriptor < 0 && (errno == EINTR || errno == ECONNABORTED)) continue;
    if (descriptor < 0) return;
    serve(descriptor, nullptr);
  }
}

void QueueManager::State::serve(int descriptor, std::unique_ptr<RecordLink> records) {
  std::lock_guard lock(mutex);
  removeGone();
  core.journal.count(&Counters::sockets, 1);
  Client& client = clients.emplace_back(descriptor, std::move(records));
  client.thread = std::thread([this, &client] {
    serveClient(core, client.socket);
    client.socket.shutDown();
    client.gone = true;
    core.journal.count(&Counters::sockets, -1);
  });
}

void QueueManager::State::removeGone() {
  clients.remove_if([](Client& client) {
    if (!client.gone) return false;
    client.thread.join();
    return true;
  });
}

QueueManager::QueueManager(Options options) : state_(std::make_unique<State>(std::move(options))) {
  start();
}

QueueManager::~QueueManager() {
  stop();
}

void QueueManager::start() {
  if (state_->listener >= 0) return;
  state_->listener = listenOn(state_->port);
  state_->linkListeners.emplace(state_->core.options.links, std::bind_front(&State::serve, state_.get()));
  state_->acceptor = std::thread([state = state_.get()] { state->acceptClients(); });
}

void QueueManager::stop() {
  if (state_->listener < 0) return;
  state_->linkListeners.reset();
  shutdown(state_->listener, SHUT_RDWR);
  state_->acceptor.join();
  close(std::exchange(state_->listener, -1));
  resume();
  breakConnections();
  for (Client& client : state_->clients) client.thread.join();
  state_->clients.clear();
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.queues.loseNonPersistent();
}

void QueueManager::breakConnections() {
  std::lock_guard lock(state_->mutex);
  for (Client& client : state_->clients) client.socket.shutDown();
}

std::uint16_t QueueManager::port() const {
  return state_->port;
}

std::string QueueManager::address() const {
  return "127.0.0.1(" + std::to_string(port()) + ")";
}

void QueueManager::defineQueue(const std::string& name, QueueSettings settings) {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.queues.define(name, std::move(settings));
}

void QueueManager::defineTopic(const std::string& name, const std::string& topicString) {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.topics.stringsByName[name] = topicString;
}

void QueueManager::put(const std::string& queue, Message message) {
  Core& core = state_->core;
  std::lock_guard lock(core.queues.mutex);
  std::shared_ptr<Queue> target = core.queues.find(queue);
  if (!target) target = core.queues.define(queue, {});
  MessageDescriptor& descriptor = message.descriptor;
  if (isZero(descriptor.messageId)) {
    std::memcpy(descriptor.messageId, core.newIdentifier('M').data(), sizeof descriptor.messageId);
  }
  if (descriptor.persistence == 2) descriptor.persistence = target->settings.defaultPersistence;
  core.queues.put(target, std::make_shared<const Message>(std::move(message)), nullptr);
}

std::vector<Message> QueueManager::messages(const std::string& queue) const {
  std::lock_guard lock(state_->core.queues.mutex);
  std::vector<Message> there;
  std::shared_ptr<Queue> source = state_->core.queues.find(queue);
  if (!source) return there;
  for (const auto& [number, queued] : source->messages) {
    if (!queued.owner) there.push_back(*queued.message);
  }
  return there;
}

void QueueManager::failNext(Step step, Fault fault) {
  state_->core.faults.add(step, std::move(fault));
}

void QueueManager::sendUnasked(const Bytes& segments) {
  std::lock_guard lock(state_->mutex);
  for (Client& client : state_->clients) {
    if (client.socket.isShared()) client.socket.send(segments);
  }
}

void QueueManager::stall() {
  state_->core.stalled = true;
}

void QueueManager::resume() {
  state_->core.stalled = false;
  state_->core.stalled.notify_all();
}

std::string QueueManager::problems() const {
  return state_->core.journal.problems();
}

Counters QueueManager::counters() const {
  return state_->core.journal.counters();
}

int QueueManager::requests(Step step) const {
  return state_->core.journal.requests(static_cast<std::uint8_t>(step));
}

Bytes QueueManager::lastRequest(Step step) const {
  return state_->core.journal.lastRequest(static_cast<std::uint8_t>(step));
}

bool QueueManager::waitUntil(const std::function<bool(const Counters&)>& reached) const {
  return state_->core.journal.waitUntil(reached);
}

}  // namespace standin
