// The toolkit through its entry points, and its loader.
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/socket.h>

#include <cstring>
#include <random>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/toolkit_loader.h"
#include "platform/common/failure_records.h"
#include "tests/comms/tls/secure_channel.h"

namespace {

using namespace htv;

// Drives the TLS toolkit through the loader's table of entry points, with gnutls-serv, an OpenSSL
// server or a second toolkit socket as the partner. The fixture loads the toolkit and opens an
// environment on the key repository; a Socket opens a handle in that environment, and the
// toolkit's input and output come back through the Socket's static callbacks to recv and send. The
// order is load, environment, sockets, and the reverse on the way out. This reference is bound to
// the table, not to single functions, so it stays usable after an unload and a new load.
constexpr const auto& toolkit = kx::HTVFn.Entries;

// A socket of the toolkit on a descriptor.
class Socket {
 public:
  // The user data is the value of the this pointer, passed as bytes, from which flagsOf finds the
  // object again. A Socket must therefore stay at its address while its handle is open.
  Socket(Handle environment, int descriptor, EnumValue role = HTV_CLIENT_SESSION) : descriptor_(descriptor) {
    constexpr IoCallbacks callbacks{receiveBytes, sendBytes, nullptr, nullptr, nullptr, nullptr};
    const Socket* self = this;
    EXPECT_EQ(toolkit.htv_secure_soc_open(environment, &handle), ok);
    toolkit.htv_attribute_set_enum(handle, HTV_SESSION_TYPE, role);
    toolkit.htv_attribute_set_numeric_value(handle, HTV_FD, descriptor);
    toolkit.htv_attribute_set_buffer(handle, HTV_USER_DATA, reinterpret_cast<const char*>(&self),
                                     sizeof self);
    toolkit.htv_attribute_set_callback(handle, HTV_IO_CALLBACK, &callbacks);
  }
  // The handle goes first, so that the toolkit no longer holds the descriptor's number when the
  // system may give it to another file. The number comes from descriptor_, since a test may have
  // changed HTV_FD.
  ~Socket() {
    EXPECT_EQ(toolkit.htv_secure_soc_close(&handle), ok);
    close(descriptor_);
  }
  Socket(const Socket&) = delete;

  std::int32_t shakeHands() { return toolkit.htv_secure_soc_init(handle); }
  std::int32_t resetKey() { return toolkit.htv_secure_soc_misc(handle, HTV_RESET_CIPHER); }
  std::int32_t write(std::string_view data) {
    std::int32_t written = 0;
    return toolkit.htv_secure_soc_write(handle, data.data(), static_cast<std::int32_t>(data.size()),
                                        &written);
  }
  // Appends to what data already holds, so a caller can gather a stream over many calls. The value
  // of most must not exceed the 5000 bytes of the buffer. A failed read that leaves received at 0
  // appends nothing.
  std::int32_t read(std::string* data, std::int32_t most = 5000) {
    char buffer[5000];
    std::int32_t received = 0;
    const auto status = toolkit.htv_secure_soc_read(handle, buffer, most, &received);
    data->append(buffer, static_cast<std::size_t>(received));
    return status;
  }

  Handle handle = nullptr;
  // Read anew at each callback, so a test can switch between blocking and non-blocking use in the
  // middle of a connection. It is atomic because reader and writer threads may share a Socket.
  std::atomic<bool> waits = true;

 private:
  // MSG_DONTWAIT applies to the single call, so the descriptor itself stays in blocking mode.
  // MSG_NOSIGNAL turns a send to a closed partner into EPIPE, where SIGPIPE would end the test
  // process.
  static int flagsOf(const char* userData) {
    const Socket* socket = nullptr;
    std::memcpy(&socket, userData, sizeof socket);
    return socket->waits ? MSG_NOSIGNAL : MSG_NOSIGNAL | MSG_DONTWAIT;
  }
  // The toolkit learns of a full or empty socket through errno, and in its own number. Other
  // errors, and the 0 that marks the end of the stream, pass unchanged.
  static int answer(ssize_t count) {
    if (count < 0 && errno == EAGAIN) errno = wouldBlockError;
    return static_cast<int>(count);
  }
  static int receiveBytes(int descriptor, void* buffer, int size, const char* userData) {
    return answer(recv(descriptor, buffer, static_cast<std::size_t>(size), flagsOf(userData)));
  }
  static int sendBytes(int descriptor, const void* data, int length, const char* userData) {
    return answer(send(descriptor, data, static_cast<std::size_t>(length), flagsOf(userData)));
  }

  int descriptor_;
};

class Toolkit : public SecureChannel {
 protected:
  // The load has to come first, because open already calls through the table.
  Toolkit() {
    EXPECT_EQ(kx::cciHtvLoad(&work), 0);
    EXPECT_EQ(open(repository.stem + ".kdb", &environment), ok);
  }
  ~Toolkit() override {
    toolkit.htv_environment_close(&environment);
    EXPECT_EQ(kx::cciHtvUnload(), 0);
  }

  // The attributes must be set before htv_environment_init, which works from them. The handle
  // exists even if that call refuses the repository, so the caller closes it in either case.
  std::int32_t open(const std::string& file, Handle* opened) {
    toolkit.htv_environment_open(opened);
    toolkit.htv_attribute_set_buffer(*opened, HTV_KEYRING_FILE, file.c_str(), 0);
    toolkit.htv_attribute_set_buffer(*opened, HTV_KEYRING_STASH_FILE, (repository.stem + ".sth").c_str(), 0);
    toolkit.htv_attribute_set_buffer(*opened, HTV_TLSV12_CIPHER_SPECS_EX,
                                     "TLS_RSA_WITH_RC4_128_SHA  ,TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256  ",
                                     0);
    return toolkit.htv_environment_init(*opened);
  }

  Program echoServer(const ReservedPort& port, const std::string& priority) {
    const auto server = pki::issue({}, &root);
    return Program(
        {"gnutls-serv", "--echo", "--quiet", "--port", std::to_string(port.number), "--priority", priority,
         "--x509certfile", newFile("pem", server.pem()), "--x509keyfile", newFile("key", server.keyPem())},
        {"LD_PRELOAD=" KX_BUILD_DIRECTORY "/loopback_only.so"});
  }

  // Both ends are the toolkit's.
  struct Pair {
    // Each end waits for the other's messages in a handshake, so the two must run at the same
    // time; one after the other in a single thread would block forever. The jthread joins at the
    // end of this body, and a finished Pair has both handshakes behind it. The sockets own the
    // descriptors; the copy in descriptors only lets a test put a number back.
    Pair(Handle environment, std::array<int, 2> ends = socketPair())
        : outbound(environment, ends[0]),
          inbound(environment, ends[1], HTV_SERVER_SESSION_WITH_CL_AUTH),
          descriptors(ends) {
      const std::jthread accepting([this] { EXPECT_EQ(inbound.shakeHands(), ok); });
      EXPECT_EQ(outbound.shakeHands(), ok);
    }
    Socket outbound, inbound;
    std::array<int, 2> descriptors;
  };
  static std::array<int, 2> socketPair() {
    std::array<int, 2> ends;
    // SOCK_CLOEXEC keeps programs started by the tests from inheriting an end, which would hold
    // the stream open after its Socket is gone.
    socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data());
    return ends;
  }

  kx::Work work;
  Handle environment = nullptr;
};

TEST_F(Toolkit, ResetsItsKeyWithDataInFlight) {
  const ReservedPort port;
  auto server = echoServer(port, "NORMAL");
  server.awaitListening(port.number);
  Socket socket(environment, connectToPort(port.number));
  ASSERT_EQ(socket.shakeHands(), ok);

  std::string sent, echoed;
  // Each line has 507 or 508 bytes, 10150 in all, while the ten reads in this loop take at most
  // 100 bytes each. More than 9000 bytes are thus still unread when the last reset is done, and
  // none may be lost or change places.
  for (int i = 0; i < 20; ++i) {
    const auto line = "line " + std::to_string(i) + std::string(500, '.') + "\n";
    sent += line;
    ASSERT_EQ(socket.write(line), ok);
    if (i % 2 == 1) {
      ASSERT_EQ(socket.read(&echoed, 100), ok);  // a record that is half read
    }
    ASSERT_EQ(socket.resetKey(), ok) << server.output();
  }
  // The size of echoed is the index of the first unread byte. The peek must show that byte without
  // taking it, or the comparison of the whole text below would miss it.
  char first = 0;
  std::int32_t count = 0;
  EXPECT_EQ(toolkit.htv_secure_soc_peek(socket.handle, &first, 1, &count), ok);
  EXPECT_EQ(first, sent[echoed.size()]);
  while (echoed.size() < sent.size()) ASSERT_EQ(socket.read(&echoed), ok);
  EXPECT_EQ(echoed, sent);
}

TEST_F(Toolkit, RefusesAPartnerWithoutSecureRenegotiation) {
  const ReservedPort port;
  auto server = echoServer(port, "NORMAL:%DISABLE_SAFE_RENEGOTIATION");
  server.awaitListening(port.number);
  // Even with this permission the handshake has to fail: it does not make up for a partner that
  // lacks the secure extension.
  toolkit.htv_attribute_set_enum(environment, HTV_ALLOW_ANY_RENEGOTIATION, HTV_TRUE);
  EXPECT_EQ(Socket(environment, connectToPort(port.number)).shakeHands(), noCommonVersion);
  // The OpenSSL error queue belongs to the thread, and SSL_get_error looks at it. An entry left
  // here could mislead an application that uses OpenSSL in the same thread.
  EXPECT_EQ(ERR_peek_error(), 0U);
}

TEST_F(Toolkit, DeclinesThePartnersOwnResetAndRefusesAnotherCertificate) {
  const auto first = pki::issue({}, &root), second = pki::issue({}, &root);
  const auto present = [](SSL* connection, const pki::Certificate& certificate) {
    // The final 1 lets the call replace a certificate that is already set. With 0 the second use
    // on the same connection would fail.
    SSL_use_cert_and_key(connection, certificate.x509.get(), certificate.key.get(), nullptr, 1);
  };
  // In the first round the client resets and meets another certificate; in the second the partner
  // asks for the reset and has to be declined.
  for (const bool asksItself : {false, true}) {
    std::atomic<int> reason = 0;
    const Server partner([&](int descriptor) {
      sigset_t pipe;
      sigemptyset(&pipe);
      sigaddset(&pipe, SIGPIPE);
      // OpenSSL writes to the socket without MSG_NOSIGNAL, so a client that has gone would raise
      // SIGPIPE. The mask covers this thread alone.
      pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
      const std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
      const std::shared_ptr<SSL> connection(SSL_new(context.get()), SSL_free);
      // Without this option OpenSSL may refuse a renegotiation begun by the client, and the first
      // round would never reach the changed certificate.
      SSL_set_options(connection.get(), SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
      SSL_set_fd(connection.get(), descriptor);
      present(connection.get(), first);
      SSL_accept(connection.get());
      present(connection.get(), second);
      // This only marks the connection; the request goes out with the write that follows. The
      // client meets it while it reads the x.
      if (asksItself) SSL_renegotiate(connection.get());
      SSL_write(connection.get(), "x", 1);
      char byte;
      SSL_read(connection.get(), &byte, 1);
      // The queue is per thread, so the reason has to be fetched here and handed over in the
      // atomic. Reading the byte above is what brings in the client's refusal.
      reason = ERR_GET_REASON(ERR_peek_error());
    });
    Socket socket(environment, connectToPort(partner.port()));
    ASSERT_EQ(socket.shakeHands(), ok);
    std::string data;
    EXPECT_EQ(socket.read(&data), ok);
    if (asksItself) {
      EXPECT_TRUE(eventually([&] { return reason == SSL_R_NO_RENEGOTIATION; })) << reason;
    } else {
      EXPECT_EQ(socket.resetKey(), certificateChanged);
      // The failure lasts: after the refused certificate the secret must not go out to the partner
      // either.
      EXPECT_EQ(socket.write("secret"), certificateChanged);
    }
  }
}

TEST_F(Toolkit, KeepsWhatAFullSocketHasNotTakenAndSurvivesAFailedRead) {
  Pair pair(environment);
  pair.outbound.waits = false;
  std::string got;
  EXPECT_EQ(pair.outbound.read(&got), readWouldBlock);
  // These 2097152 bytes are more than the socket takes while nobody reads, so the write ends with
  // mustWrite and the toolkit keeps the rest.
  const auto sent = patterned(2 << 20);
  auto status = pair.outbound.write(sent);
  EXPECT_EQ(status, mustWrite);
  while (got.size() < sent.size()) {
    ASSERT_EQ(pair.inbound.read(&got), ok);
    // An empty write adds no data and only pushes on what was kept. Once it gives ok the rest is
    // out, and the loop just reads on to the end.
    if (status == mustWrite) status = pair.outbound.write("");
  }
  EXPECT_EQ(status, ok);
  EXPECT_TRUE(got == sent);
  // Only the outbound end can start a reset.
  EXPECT_EQ(pair.inbound.resetKey(), unknownAttribute);

  // No descriptor has this number, so recv fails. The connection must outlive that: with the old
  // number back, the same handle reads on.
  toolkit.htv_attribute_set_numeric_value(pair.outbound.handle, HTV_FD, INT32_MAX);
  EXPECT_EQ(pair.outbound.read(&got), inputOutputFailed);
  toolkit.htv_attribute_set_numeric_value(pair.outbound.handle, HTV_FD, pair.descriptors[0]);
  // The outbound end still does not wait, so the byte has to be in the socket before the read
  // below.
  EXPECT_EQ(pair.inbound.write("!"), ok);
  EXPECT_EQ(pair.outbound.read(&got), ok);
  EXPECT_EQ(got.back(), '!');
}

// An inbound writer meets resets that its reader carries out, and an outbound one those of its own reader.
TEST_F(Toolkit, ServesAReaderAndAWriterAtEachEndThroughResets) {
  constexpr std::size_t total = 200 * 100;
  // The callback is a plain function pointer, for which a lambda may capture nothing; hence the
  // static counter. It is set to 0 at each run because it outlives the test.
  static std::atomic<int> counted;
  counted = 0;
  Pair pair(environment);
  const ResetCallback count = [](Handle) { return ++counted, 0; };
  // Installed after the Pair's first handshake, which is therefore not counted.
  toolkit.htv_attribute_set_callback(pair.inbound.handle, HTV_CIPHER_SESSION_RESET,
                                     reinterpret_cast<const void*>(count));
  const auto sent = patterned(total);
  std::string atInbound, atOutbound;
  int resets = 0;
  const auto write = [&](Socket* socket, std::size_t length) {
    for (std::size_t at = 0; at < length; at += 200) {
      ASSERT_EQ(socket->write(std::string_view(sent).substr(at, 200)), ok);
      std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
  };
  {
    // The bound is one byte beyond total. The reader so keeps serving resets after the last
    // patterned byte, until the single dot sent below takes it to 20001 and ends it. If it stopped
    // at 20000, a later reset would find nobody to answer.
    const std::jthread inboundReader([&] {
      while (atInbound.size() <= total) ASSERT_EQ(pair.inbound.read(&atInbound), ok);
    });
    {
      const std::jthread inboundWriter(write, &pair.inbound, total),
          outboundWriter(write, &pair.outbound, total);
      // Reads of at most 1000 bytes between the resets spread the handshakes over the time in
      // which both writers are busy.
      for (; atOutbound.size() < total; ++resets) {
        ASSERT_EQ(pair.outbound.read(&atOutbound, 1000), ok);
        ASSERT_EQ(pair.outbound.resetKey(), ok);
      }
    }
    EXPECT_EQ(pair.outbound.write("."), ok);
  }
  EXPECT_TRUE(atOutbound == sent && atInbound == sent + ".");
  // The reader has been joined by now, so the counter is final: one callback for each reset.
  EXPECT_EQ(counted, resets);
}

TEST_F(Toolkit, KnowsItsAttributes) {
  const char* text = "unset";
  std::int32_t length = -1;
  EXPECT_EQ(toolkit.htv_attribute_get_buffer(environment, HTV_PKCS11_TOKEN_LABEL, &text, &length), ok);
  EXPECT_EQ(length, 0);
  // The 12 bytes are six of name, two NULs and four of junk. The value ends at the first NUL, and
  // a socket opened afterwards takes it over from the environment.
  EXPECT_EQ(toolkit.htv_attribute_set_buffer(environment, HTV_LDAP_USER, "cn=joe\0\0junk", 12), ok);
  // No handshake takes place, so the descriptor is never used, and closing -1 merely fails.
  const Socket socket(environment, -1);
  EXPECT_EQ(toolkit.htv_attribute_get_buffer(socket.handle, HTV_LDAP_USER, &text, &length), ok);
  EXPECT_EQ(std::string_view(text, static_cast<std::size_t>(length)), "cn=joe");

  // The password can't be read back; the answer is the same as for an unknown attribute.
  EXPECT_EQ(toolkit.htv_attribute_get_buffer(environment, HTV_LDAP_USER_PW, &text, &length),
            unknownAttribute);
  EXPECT_EQ(toolkit.htv_attribute_set_buffer(environment, 299, "x", 0), unknownAttribute);
  EXPECT_EQ(toolkit.htv_attribute_set_buffer(environment, HTV_SSL_EXTN_SIGALG, "unchanged", 0),
            unknownAttribute);
  EXPECT_EQ(toolkit.htv_attribute_set_enum(environment, HTV_SESSION_TYPE, HTV_TRUE), unknownAttribute);
  // A handle of the wrong kind is refused like a null one.
  EXPECT_EQ(toolkit.htv_secure_soc_init(environment), noSuchHandle);
  EXPECT_EQ(toolkit.htv_environment_init(nullptr), noSuchHandle);
}

// Changes one to three bytes and cuts the text short in about one case of eight, perhaps to
// nothing. XOR with 1 to 255 alters the byte each time, though two changes to the same place can
// cancel out. The input must not be empty, as its size is a divisor. A fixed seed gives the same
// sequence at each run.
std::string mutated(std::string bytes, std::mt19937& random) {
  for (auto changes = 1 + random() % 3; changes > 0; --changes)
    bytes[random() % bytes.size()] ^= static_cast<char>(1 + random() % 255);
  if (random() % 8 == 0) bytes.resize(random() % bytes.size());
  return bytes;
}

TEST_F(Toolkit, SurvivesMutatedRepositories) {
  std::mt19937 random(8);
  const auto content = readFile(repository.stem + ".kdb");
  int refused = 0;
  for (int i = 0; i < 100; ++i) {
    Handle opened = nullptr;
    const auto status = open(newFile("kdb", mutated(content, random)), &opened);
    refused += status == repositoryDamaged || status == passwordUnusable;
    toolkit.htv_environment_close(&opened);
  }
  // A few changes may go unnoticed or give another status, so up to five of the hundred are let
  // through.
  EXPECT_GE(refused, 95);
}

TEST_F(Toolkit, SurvivesMutatedClientHellos) {
  auto ends = socketPair();
  // With this direction closed the speaker sends its hello, reads the end of the stream and fails
  // at once. The hello stays in the socket, to be read below.
  shutdown(ends[1], SHUT_WR);
  Socket speaker(environment, ends[0]);
  toolkit.htv_attribute_set_buffer(speaker.handle, HTV_SSL_EXTN_SERVERNAME_REQUEST, "orders.kxchan.invalid",
                                   0);
  EXPECT_EQ(speaker.shakeHands(), inputOutputFailed);
  std::string hello(1000, '\0');
  hello.resize(static_cast<std::size_t>(read(ends[1], hello.data(), hello.size())));
  close(ends[1]);

  std::mt19937 random(9);
  std::map<std::int32_t, int> answers;
  for (int i = 0; i < 1000; ++i) {
    ends = socketPair();
    sendAll(ends[1], mutated(hello, random));
    // The end of the stream makes a server that wants more bytes fail, where it would otherwise
    // wait forever. No handshake can finish for the same reason.
    shutdown(ends[1], SHUT_WR);
    ++answers[Socket(environment, ends[0], HTV_SERVER_SESSION_WITH_CL_AUTH).shakeHands()];
    close(ends[1]);
  }
  EXPECT_FALSE(answers.contains(ok));
  // Each of these must turn up at least once, which shows that the changes reach different checks
  // and don't all fail at the first.
  for (const auto status : {noHandshake, noCommonVersion, noCommonSuite, badRecord})
    EXPECT_TRUE(answers.contains(status)) << status;
}

// ---- The loader ----

TEST_F(Toolkit, IsLoadedOnceAndFoundAgainAfterItsUnload) {
  const auto loads = kx::HTVFn.TotalLoadCalls;
  // The fixture has loaded the toolkit already. This call succeeds without a new load and is not
  // counted as a second user: the single unload below is enough.
  EXPECT_EQ(kx::cciHtvLoad(&work), 0);
  EXPECT_EQ(kx::HTVFn.TotalLoadCalls, loads);
  toolkit.htv_environment_close(&environment);
  EXPECT_EQ(kx::cciHtvUnload(), 0);
  EXPECT_FALSE(kx::toolkitIsUsable());
  EXPECT_EQ(kx::cciHtvUnload(), kx::internalError);

  // Also needed by the fixture's destructor, which expects its own unload to succeed.
  EXPECT_EQ(kx::cciHtvLoad(&work), 0);
  EXPECT_EQ(kx::HTVFn.TotalLoadCalls, loads + 1);
  EXPECT_STREQ(kx::HTVFn.HTVitLocation, "(ALREADY LOADED)");
  EXPECT_STREQ(kx::HTVFn.HTVitVersion, "8.0.50.59");
}

TEST_F(SecureChannel, ShowsItsEnvironmentInFailureRecords) {
  const Tunnel tunnel(queueManager.port(), {{pki::issue({}, &root)}});
  auto application = throughEc(tunnel.port());
  ASSERT_EQ(application.connect(), done);
  // Writes the record while the application is still connected; its one open socket is the handle
  // count expected below.
  kx::xcsFFSTSFn({"test", __LINE__}, kx::componentClient, 1, 1, kx::internalError);
  std::string records;
  for (const auto& entry : std::filesystem::directory_iterator(dataDirectory().file("errors")))
    records += readFile(entry.path());
  for (const char* line : {"    SSLHandleCount         1\n", "    bFipsRequired          FALSE\n",
                           "  HTVitVersion      8.0.50.59"})
    EXPECT_TRUE(contains(records, line)) << line;
}

TEST_F(SecureChannel, LeavesPlainChannelsWithoutTheToolkit) {
  // LD_DEBUG=files makes the dynamic loader report the files it handles.
  const auto loaded = run({KX_BUILD_DIRECTORY "/first_message", "Q", "plain", queueManager.address()},
                          {"LD_DEBUG=files", "ZVT_DATA_DIRECTORY=" + dataDirectory().path()});
  // Proves that the report is there at all. With an empty one the checks for absent libraries
  // would pass for nothing.
  EXPECT_PRED2(contains, loaded, "libkxclient.so");
  for (const char* library : {"htv8", "libssl", "libldap", "libp11"})
    EXPECT_FALSE(contains(loaded, library)) << library;
}

// ---- Codes that this toolkit never gives ----

TEST(ToolkitCodes, BecomeMessages) {
  kx::ChannelDefinition definition{.Cd = KXCD_DEFAULT};
  setText(definition.Cd.ChannelName, "ORDERS");
  setText(definition.Cd.SSLCipherSpec, usualCipherSpec);
  kx::RSES session;
  session.Definition = &definition;
  kx::Work work;
  work.pSess = &session;
  // The code returned and the code left in the conversation may differ: 403 has two codes, and 433
  // leaves 0. For 107 the name of the call decides.
  const struct {
    std::int32_t status;
    const char* call;
    std::uint32_t returned, reported;
    std::int32_t secondNumber = 0;
  } cases[] = {{107, "htv_environment_init", 0x20009770, 0x20009770},
               {107, "htv_secure_soc_init", 0x20009652, 0x20009652},
               {403, "call", 0x20809632, 0x20009637},
               {433, "call", 0x20009207, 0},
               {445, "call", 0x20009288, 0x20009288, 0x400000},
               {999, "call", 0x20009620, 0x20009620}};
  for (const auto& expected : cases) {
    // A new conversation for each case keeps the message of the one before from passing as this
    // one's.
    kx::CONV conversation{};
    EXPECT_EQ(kx::cciSslReportError(&work, &conversation, expected.status, expected.call),
              kx::resultCode(expected.returned));
    EXPECT_EQ(conversation.Memory.Error.Code, kx::resultCode(expected.reported));
    EXPECT_EQ(conversation.Memory.Error.Numbers[1], expected.secondNumber);
    EXPECT_EQ(work.LastTlsFailure.ToolkitCode, expected.status);
  }
}

}  // namespace
