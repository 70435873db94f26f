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

#include "tests/queuemanager/command_server.h"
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

int bindTo(const std::string& host, std::uint16_t& port) {
  int bound = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int on = 1;
  setsockopt(bound, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = inet_addr(host.c_str());
  address.sin_port = htons(port);
  socklen_t length = sizeof address;
  auto generic = reinterpret_cast<sockaddr*>(&address);
  if (bound < 0 || bind(bound, generic, length) != 0 || getsockname(bound, generic, &length) != 0) {
    throw std::system_error(errno, std::generic_category(), "the queue manager has no port");
  }
  port = ntohs(address.sin_port);
  return bound;
}

int listenOn(const std::string& host, std::uint16_t port) {
  int listener = bindTo(host, port);
  if (listen(listener, SOMAXCONN) == 0) return listener;
  throw std::system_error(errno, std::generic_category(), "the queue manager cannot listen");
}

}  // namespace

struct QueueManager::State {
  explicit State(Options options) : core(std::move(options)), port(core.options.port) {}
  ~State() { close(portKeeper); }

  void acceptClients();
  void serve(int descriptor, std::unique_ptr<RecordLink> records);
  void removeGone();

  Core core;
  std::uint16_t port;
  int portKeeper =
      bindTo(core.options.host, port);  // so that the system gives the port to nobody else during a stop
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
  core.journal.count(&Counters::accepted, 1);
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
  if (const auto& server = state_->core.options.commandServer) server->start(state_->core);
  start();
}

QueueManager::~QueueManager() {
  stop();
}

void QueueManager::start() {
  if (state_->listener >= 0) return;
  state_->core.quiescing = false;
  state_->listener = listenOn(state_->core.options.host, state_->port);
  state_->linkListeners.emplace(state_->core.options.links, std::bind_front(&State::serve, state_.get()));
  state_->acceptor = std::thread([state = state_.get()] { state->acceptClients(); });
}

void QueueManager::start(const std::string& identifier) {
  if (state_->listener < 0) state_->core.identifier = identifier;
  start();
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
  return state_->core.options.host + "(" + std::to_string(port()) + ")";
}

void QueueManager::defineQueue(const std::string& name, QueueSettings settings) {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.queues.define(name, std::move(settings));
}

void QueueManager::defineTopic(const std::string& name, const std::string& topicString) {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.topics.stringsByName[name] = topicString;
}

void QueueManager::defineMulticast(const std::string& root, MulticastDefinition definition) {
  if (definition.statisticsKey.empty()) definition.statisticsKey = root.substr(0, 48);
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.topics.multicastByRoot[root] = std::move(definition);
}

void QueueManager::withdrawMulticast(const std::string& root) {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.topics.multicastByRoot.erase(root);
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

std::size_t QueueManager::depth(const std::string& queue) const {
  std::lock_guard lock(state_->core.queues.mutex);
  std::shared_ptr<Queue> source = state_->core.queues.find(queue);
  return source ? source->messages.size() : 0;
}

void QueueManager::inhibitGets(const std::string& queue, bool inhibited) {
  std::lock_guard lock(state_->core.queues.mutex);
  Queue& target = *state_->core.queues.byName.at(queue);
  target.getsInhibited = inhibited;
  wakeWaiting(target);
}

void QueueManager::failStreams(const std::string& queue, std::int32_t reason) {
  std::lock_guard lock(state_->core.queues.mutex);
  Queue& target = *state_->core.queues.byName.at(queue);
  ++target.failures;
  target.failureReason = reason;
  wakeWaiting(target);
}

void QueueManager::quiesce() {
  std::lock_guard lock(state_->core.queues.mutex);
  state_->core.quiescing = true;
  for (const auto& [name, queue] : state_->core.queues.byName) wakeWaiting(*queue);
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

std::vector<StatisticsRun> QueueManager::statistics() const {
  return state_->core.journal.statistics();
}

bool QueueManager::waitUntil(const std::function<bool(const Counters&)>& reached) const {
  return state_->core.journal.waitUntil(reached);
}

}  // namespace standin
