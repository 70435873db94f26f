// Exits that run before a connect and may change it.
#include <kxclient/kxi_exits.h>

#include <cstdio>
#include <functional>

#include "platform/utilities/connect_options_copy.h"
#include "tests/client/connection/connect_fixture.h"

namespace kx {
namespace {

TEST_F(ConnectTest, TakesTheChannelsOfAPreconnectExit) {
  // Static, so that the lambda below reaches the definitions without a capture and the change of
  // type further down shows at the next connect.
  static KXCD definition;
  static KXCD* definitions[] = {&definition};
  definition = clientDefinition(queueManager.address());
  preconnectHook.start = [](PreconnectContext* context, const KXIEP*, char* name, KXCNO*, std::int32_t*,
                            std::int32_t*) {
    // The exit replaces the name in place: the application asks for ALIAS, and the connection
    // belongs to QM1.
    std::strcpy(name, "QM1");
    *context = {definitions, 1};
  };
  const Connected connected = connect(nullptr, "ALIAS");
  EXPECT_EQ(std::string_view(connected.record->QMgrName, 4), "QM1 ");
  expectConnected(connected);
  definition.ChannelType = KXCHT_SENDER;
  expectRefused(connect(nullptr, "ALIAS"), KXRC_CHANNEL_DEFINITION_INVALID);
}

// What the API exit does with a connect; a test replaces it.
std::function<void(KXCNO** options, std::int32_t* compCode, std::int32_t* reason)> beforeConnect;

// Runs before the connect and lets the test change the options or the result. A failure also has
// to suppress the call through the response, so that the connect itself is not made.
void connectBefore(KXAXP* parameters, KXAXC*, const char*, KXCNO** options, KXHCONN*, std::int32_t* compCode,
                   std::int32_t* reason) {
  beforeConnect(options, compCode, reason);
  if (*compCode == KXCC_FAILED) parameters->Response = KXAXR_SUPPRESS_CALL;
}

void apiExit(KXAXP* parameters, KXAXC*, std::int32_t* compCode, std::int32_t* reason) {
  // In phases other than the end, connectBefore is registered to run before a connect.
  if (parameters->Phase != KXAXPH_END)
    KXXEP(parameters->ConfigHandle, KXAXPH_BEFORE, KXAXV_CONN, reinterpret_cast<KXEntryPoint>(connectBefore),
          compCode, reason);
}

class ConnectExits : public ConnectTest {
 protected:
  ConnectExits() {
    char address[20];
    // Passes the address of apiExit to the module as hexadecimal text. It holds in this process
    // alone, so the file is written anew for each test. Sixteen digits of a 64-bit address and the
    // null fit into the 20 characters.
    std::snprintf(address, sizeof address, "%llx", reinterpret_cast<unsigned long long>(apiExit));
    directory.write("client.ini",
                    std::string("ApiExitLocal:\n  Name=Test\n  Sequence=1\n  Function=delegatingExit\n") +
                        "  Module=" KX_BUILD_DIRECTORY "/delegating_exit.so\n  Data=" + address + "\n");
  }
};

TEST_F(ConnectExits, MayLeadToOptionsOfTheirOwn) {
  KXCD definition = clientDefinition(queueManager.address());
  KXCNO own = optionsFor(&definition);
  beforeConnect = [&](KXCNO** options, auto...) { *options = &own; };
  // The application's host cannot be resolved, as .invalid is a reserved domain, so success shows
  // that the options of the exit were used. Those options and their definition are locals that
  // outlive the connect.
  expectConnected(connect(clientDefinition("no.such.host.invalid")));
  expectNothingLeft();
}

TEST_F(ConnectExits, MayRefuseAConnect) {
  beforeConnect = [](KXCNO**, std::int32_t* compCode, std::int32_t* reason) {
    *compCode = KXCC_FAILED;
    *reason = KXRC_SETUP_NOT_AUTHORISED;
  };
  expectRefused(connect(clientDefinition(queueManager.address())), KXRC_SETUP_NOT_AUTHORISED);

  // The refusing function is put aside for one connect and set again afterwards, so that the
  // second refusal happens while a connection is open.
  const auto refuse = std::exchange(beforeConnect, [](auto...) {});
  const Connected first = connect(clientDefinition(queueManager.address()));
  beforeConnect = refuse;
  // Compares the outcome alone, because expectRefused also demands that no connection is left, and
  // the first is still open. That one must work on, undisturbed by the refusal.
  EXPECT_EQ(connect(clientDefinition(queueManager.address())).outcome, failed(KXRC_SETUP_NOT_AUTHORISED));
  expectConnected(first);
}

}  // namespace
}  // namespace kx
