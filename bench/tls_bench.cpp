// What a channel under TLS costs, beside the same bytes in the same records sent by plain SSL_write and
// SSL_read to the same partner. Both take turns, so that whatever else the machine does meets both.
#include <malloc.h>
#include <openssl/pkcs12.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <list>
#include <mutex>

#include "bench/application.h"
#include "bench/bare_exchange.h"
#include "bench/counted_calls.h"
#include "tests/comms/tls/authority.h"
#include "tests/temporary_directory.h"

namespace {

using namespace bench;
using Context = std::shared_ptr<SSL_CTX>;
using Connection = std::shared_ptr<SSL>;

// ---- Keys ----

struct Keys {
  Keys() {
    const std::shared_ptr<STACK_OF(X509)> issuers(sk_X509_new_null(), [](auto* list) { sk_X509_free(list); });
    sk_X509_push(issuers.get(), root.x509.get());
    const std::shared_ptr<PKCS12> file(
        PKCS12_create("bench", "me", client.key.get(), client.x509.get(), issuers.get(), 0, 0, 0, 0, 0),
        PKCS12_free);
    directory.write("key.kdb", pki::written([&](BIO* out) { i2d_PKCS12_bio(out, file.get()); }));
    chmod(directory.write("key.sth", "bench\n").c_str(), 0600);
  }

  // Both ends check the other's certificate.
  Context contextOf(const pki::Certificate& own) const {
    Context context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
    SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_cipher_list(context.get(), "ECDHE-RSA-AES128-GCM-SHA256");
    SSL_CTX_set_options(context.get(), SSL_OP_NO_TICKET);
    SSL_CTX_set_mode(context.get(), SSL_MODE_NO_AUTO_CHAIN);
    SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_OFF);
    SSL_CTX_use_cert_and_key(context.get(), own.x509.get(), own.key.get(), nullptr, 1);
    X509_STORE_add_cert(SSL_CTX_get_cert_store(context.get()), root.x509.get());
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    return context;
  }

  const TemporaryDirectory& directory = dataDirectory();
  pki::Certificate root = pki::issue(pki::authority("Root"), nullptr);
  pki::Certificate server = pki::issue(pki::named("server", pki::rsaKey()), &root);
  pki::Certificate client = pki::issue(pki::named("client"), &root);
};

Connection connectionOn(const Context& context, int socket) {
  SSL* connection = SSL_new(context.get());
  SSL_set_fd(connection, socket);
  return {connection, [socket](SSL* ended) {
            SSL_free(ended);
            close(socket);
          }};
}

// ---- The partner ----

std::uint32_t segmentLength(const char* segment) {
  std::uint32_t length;
  std::memcpy(&length, segment + 4, sizeof length);
  return __builtin_bswap32(length);
}

// One thread that ends TLS and passes on to the queue manager. Once it has recorded an exchange, it gives
// that answer to every request of every client itself, a record for each segment.
class Partner {
 public:
  Partner(Context context, std::uint16_t queueManager)
      : context_(std::move(context)), queueManager_(queueManager) {
    sockaddr_in address = loopback(0);
    socklen_t length = sizeof address;
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(listener_, 16) != 0)
      throw std::runtime_error("cannot listen on loopback");
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
    port = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
  }
  ~Partner() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  struct Exchange {
    std::vector<std::string> request, answer;  // by records
  };
  Exchange repeat(const std::function<void()>& verb) {
    setMode(Mode::recording);
    verb();
    setMode(Mode::repeating);
    return recorded_;
  }
  void passOn() { setMode(Mode::passing); }

  std::uint16_t port = 0;

 private:
  enum class Mode { passing, recording, repeating };
  struct Client {
    Connection connection;
    int queueManager = -1;  // from its first segment that is passed on
    std::string answers = {};
    std::size_t records = 0;
  };

  void setMode(Mode mode) {
    const std::lock_guard hold(mutex_);
    if (mode == Mode::recording) recorded_ = {};
    mode_ = mode;
  }

  bool takeRecord(Client& client) {
    char record[16384];
    const int length = SSL_read(client.connection.get(), record, sizeof record);
    if (length <= 0) return false;
    const std::string_view request(record, static_cast<std::size_t>(length));
    if (mode_ == Mode::recording) recorded_.request.emplace_back(request);
    if (mode_ != Mode::repeating) {
      if (client.queueManager < 0) client.queueManager = connectTo(queueManager_);
      return sendAll(client.queueManager, request);
    }
    if (++client.records % recorded_.request.size() != 0) return true;
    for (const auto& segment : recorded_.answer)
      SSL_write(client.connection.get(), segment.data(), static_cast<int>(segment.size()));
    return true;
  }

  bool takeAnswers(Client& client) {
    char bytes[65536];
    const auto count = recv(client.queueManager, bytes, sizeof bytes, 0);
    if (count <= 0) return false;
    auto& answers = client.answers.append(bytes, static_cast<std::size_t>(count));
    while (answers.size() >= 8 && answers.size() >= segmentLength(answers.data())) {
      const auto length = segmentLength(answers.data());
      if (mode_ == Mode::recording) recorded_.answer.push_back(answers.substr(0, length));
      SSL_write(client.connection.get(), answers.data(), static_cast<int>(length));
      answers.erase(0, length);
    }
    return true;
  }

  void serve() {
    const OnProcessor place(partnerProcessor);
    std::list<Client> clients;
    for (std::vector<pollfd> sockets;; sockets.clear()) {
      for (const auto& client : clients)
        sockets.insert(sockets.end(),
                       {{SSL_get_fd(client.connection.get()), POLLIN, 0}, {client.queueManager, POLLIN, 0}});
      sockets.push_back({listener_, POLLIN, 0});
      poll(sockets.data(), sockets.size(), -1);

      const std::lock_guard hold(mutex_);
      const pollfd* ready = sockets.data();
      for (auto client = clients.begin(); client != clients.end(); ready += 2) {
        const bool goesOn =
            (ready[0].revents == 0 || takeRecord(*client)) && (ready[1].revents == 0 || takeAnswers(*client));
        if (!goesOn) close(client->queueManager);
        client = goesOn ? std::next(client) : clients.erase(client);
      }
      if (ready->revents == 0) continue;
      const int accepted = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
      if (accepted < 0) return;
      sendAtOnce(accepted);
      SSL_accept(clients.emplace_back(connectionOn(context_, accepted)).connection.get());
    }
  }

  Context context_;
  std::uint16_t queueManager_;
  int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::mutex mutex_;  // of the next two
  Mode mode_ = Mode::passing;
  Exchange recorded_;
  std::thread thread_;
};

// ---- The clients ----

Connection bareConnection(const Context& context, std::uint16_t port) {
  auto connection = connectionOn(context, connectTo(port));
  if (SSL_connect(connection.get()) != 1) throw std::runtime_error("the bare handshake has failed");
  return connection;
}

void bareExchange(SSL* connection, const Partner::Exchange& exchange) {
  for (const auto& record : exchange.request)
    SSL_write(connection, record.data(), static_cast<int>(record.size()));
  char record[16384];
  for (std::size_t i = 0; i < exchange.answer.size(); ++i)
    if (SSL_read(connection, record, sizeof record) <= 0) throw std::runtime_error("the partner has closed");
}

struct Setting {
  Keys keys;
  QueueManager queueManager;
  Context clientContext = keys.contextOf(keys.client);
  Partner partner{keys.contextOf(keys.server), queueManager.port()};

  Application secureApplication(std::int32_t conversationsOfASocket = 0) const {
    KXSCO tls = KXSCO_DEFAULT;
    tls.Version = KXSCO_LAST_VERSION;
    std::snprintf(tls.KeyRepository, sizeof tls.KeyRepository, "%s", keys.directory.file("key").c_str());
    std::snprintf(tls.CertificateLabel, sizeof tls.CertificateLabel, "me");
    return Application("127.0.0.1(" + std::to_string(partner.port) + ")", conversationsOfASocket,
                       KXTRANSPORT_TCP, &tls);
  }
};

// ---- Measuring ----

struct Medians {
  double bare, own;  // seconds
};

Medians compare(int rounds, int calls, const std::function<void()>& bare, const std::function<void()>& own) {
  using Clock = std::chrono::steady_clock;
  const OnProcessor place(clientProcessor);
  std::vector<double> times[2];
  for (int round = 0; round < 2 * rounds; ++round) {
    const auto start = Clock::now();
    for (int i = 0; i < calls; ++i) (round % 2 == 0 ? bare : own)();
    times[round % 2].push_back(std::chrono::duration<double>(Clock::now() - start).count() / calls);
  }
  for (auto& list : times) std::ranges::sort(list);
  return {times[0][times[0].size() / 2], times[1][times[1].size() / 2]};
}

Medians compareVerb(Setting& setting, int rounds, int callsOfARound, const std::function<void()>& verb) {
  const auto connection = bareConnection(setting.clientContext, setting.partner.port);
  const auto exchange = setting.partner.repeat(verb);
  const auto medians = compare(
      rounds, callsOfARound, [&] { bareExchange(connection.get(), exchange); }, verb);
  setting.partner.passOn();
  return medians;
}

void print(const char* what, const Medians& medians, double figure, const char* unit, const char* must) {
  std::printf("%-44s bare %9.1f us  here %9.1f us  %6.2f %-5s  must: %s\n", what, medians.bare * 1e6,
              medians.own * 1e6, figure, unit, must);
}

void measurePut(Setting& setting, std::int32_t conversationsOfASocket, const char* what, const char* must) {
  auto application = setting.secureApplication(conversationsOfASocket);
  const std::string data(1 << 10, 'd');
  const auto medians = compareVerb(setting, 500, 20, [&] { application.put(data); });
  print(what, medians, medians.own / medians.bare, "times", must);
  calls = {};
  application.put(data);
  std::printf("%-44s %d send, %d allocations\n", "", calls.sends, calls.allocations);
}

void measureGet() {
  Setting setting;
  auto application = setting.secureApplication();
  std::string data(4 << 20, 'd');
  application.put(data);
  const auto medians = compareVerb(setting, 40, 3, [&] { application.get(data); });
  print("get of 4 MB, share of the bare rate", medians, 100 * medians.bare / medians.own, "%",
        "65 or more (goal 90)");
}

// The connection that holds the environment is another thread's.
void measureConnection() {
  Setting setting;
  const auto standing = setting.secureApplication();
  std::thread([&] {
    const auto bare = [&] {
      bareConnection(setting.clientContext, setting.partner.port);
      const Application plain(setting.queueManager.address());
    };
    const auto medians = compare(100, 2, bare, [&] { setting.secureApplication(); });
    print("connect, beside handshake and plain connect", medians, medians.own / medians.bare, "times",
          "1.5 or less (goal 1.2)");

    std::string data(100'000, 'd');
    const auto before = calls.heapBytes;
    auto application = setting.secureApplication();
    application.put(data);
    application.get(data);
    constexpr int receiveBuffer = 16284;  // is the one that the connection before has left
    std::printf("%-80s %6.0f KB     must: 300 or less (goal 150)\n",
                "memory of a connection, OpenSSL's included",
                static_cast<double>(calls.heapBytes - before + receiveBuffer) / 1024);
  }).join();
}

}  // namespace

int main() {
  signal(SIGPIPE, SIG_IGN);  // of the bare ends
  {
    Setting setting;
    measurePut(setting, 0, "put of 1 KB and its reply, own socket", "1.4 or less (goal 1.1)");
    measurePut(setting, 10, "the same on a shared socket", "1.8 or less (goal 1.4)");
  }
  measureGet();
  measureConnection();
}
