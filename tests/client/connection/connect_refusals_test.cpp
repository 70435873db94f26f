// Connects that the client refuses before it opens a socket.
#include <functional>

#include "tests/client/connection/connect_fixture.h"

namespace kx {
namespace {

// What an application may hand to a connect, all of it sound.
struct Application {
  // Makes two kinds of record: one that names an LDAP server, and one for an OCSP responder, whose
  // type needs version 2.
  explicit Application(const std::string& address) : definition(clientDefinition(address)) {
    setField(record.ConnectionName, "ldap.example(389)");
    responder.Version = 2;
    responder.AuthInfoType = KXAIT_OCSP;
    setField(responder.OCSPResponderURL, "http://ocsp.example");
  }

  KXCD definition;
  // Points into this same object, so an Application is passed by reference; a copy would still
  // point at the definition of the first.
  KXCNO options = optionsFor(&definition);
  KXAIR record = KXAIR_DEFAULT;
  KXAIR responder = KXAIR_DEFAULT;
  KXSCO tls = KXSCO_DEFAULT;
  KXCSP security = KXCSP_DEFAULT;

  // Attaches the TLS options, with one record or none. Pointer and count agree here, so a case
  // that changes one of them afterwards tests exactly that contradiction.
  void useTls(KXAIR* records = nullptr) {
    options.TlsConfigPtr = &tls;
    tls.Version = KXSCO_LAST_VERSION;
    tls.AuthInfoRecPtr = records;
    tls.AuthInfoRecCount = records != nullptr ? 1 : 0;
  }
};

class ConnectRefusals : public ConnectTest {
 protected:
  // One fault: a change to an otherwise sound application, and the reason that the connect must
  // give for it.
  struct Case {
    std::int32_t reason;
    std::function<void(Application&)> change;
  };

  // Runs the cases one after another against the same queue manager. The number in the trace is
  // the position in the list, counted from 1, and tells which case failed.
  void expectEachRefused(std::initializer_list<Case> cases) {
    int number = 0;
    for (const Case& one : cases) {
      SCOPED_TRACE("case " + std::to_string(++number));
      // Made anew for each case, so that a fault does not carry over to the next.
      Application application(queueManager.address());
      one.change(application);
      expectRefused(connect(&application.options), one.reason);
    }
    // No case got as far as the first data of a connection. This complements the check of open
    // sockets in expectRefused, which would miss a socket that was opened and closed again.
    EXPECT_EQ(queueManager.requests(standin::Step::initialData), 0);
  }
};

TEST_F(ConnectRefusals, ConcernTheQueueManagersName) {
  Application application(queueManager.address());
  // A missing name and a name that starts with a blank are both refused. The cast gives the null
  // the same type as the string, without which the type of the list cannot be deduced.
  for (const char* name : {static_cast<const char*>(nullptr), " QM1"})
    expectRefused(connect(&application.options, name), KXRC_QUEUE_MANAGER_NAME_INVALID);
}

TEST_F(ConnectRefusals, ConcernContradictingOptions) {
  // Replaces the options as a whole, so a case contains nothing but the pair that contradicts
  // itself.
  const auto with = [](std::int32_t options) {
    return [options](Application& application) { application.options.Options = options; };
  };
  // The pairs ask for opposite or competing things, such as a handle that is not shared and one
  // that is shared with blocking. The last case has sound options but a version one above the
  // latest, and gets a different reason.
  expectEachRefused({
      {KXRC_OPTIONS_INVALID, with(KXCNO_HANDLE_SHARE_NONE | KXCNO_HANDLE_SHARE_BLOCK)},
      {KXRC_OPTIONS_INVALID, with(KXCNO_NO_CONVERSATION_SHARING | KXCNO_ALL_CONVERSATIONS_SHARE)},
      {KXRC_OPTIONS_INVALID, with(KXCNO_DEFINITION_FOR_OUTPUT | KXCNO_DEFINITION_SELECTS_CHANNEL)},
      {KXRC_OPTIONS_INVALID, with(KXCNO_RECONNECT | KXCNO_RECONNECT_Q_MGR)},
      {KXRC_CONNECT_OPTIONS_INVALID,
       [](Application& application) { application.options.Version = KXCNO_LAST_VERSION + 1; }},
  });
}

TEST_F(ConnectRefusals, ConcernTheChannelDefinition) {
  constexpr std::int32_t invalid = KXRC_CHANNEL_DEFINITION_INVALID;
  // One reason covers these different faults: a version beyond the latest, a channel of the wrong
  // type, a blank name, too many send exits, and a length of 10 for a peer name that is not given.
  // Only a definition given in two ways has a reason of its own.
  expectEachRefused({
      {invalid, [](Application& application) { application.definition.Version = KXCD_LAST_VERSION + 1; }},
      {invalid, [](Application& application) { application.definition.ChannelType = KXCHT_SENDER; }},
      {invalid, [](Application& application) { setField(application.definition.ChannelName, ""); }},
      {invalid, [](Application& application) { application.definition.SendExitsDefined = 101; }},
      {invalid, [](Application& application) { application.definition.SSLPeerNameLength = 10; }},
      {invalid,
       [](Application& application) {
         // Asks for the definition as output but gives no place to write it to.
         application.options.ClientConnPtr = nullptr;
         application.options.Options = KXCNO_DEFINITION_FOR_OUTPUT;
       }},
      {invalid,
       [](Application& application) {
         // The pointer is still set, but options of version 1 cannot let a definition select the
         // channel.
         application.options.Version = 1;
         application.options.Options = KXCNO_DEFINITION_SELECTS_CHANNEL;
       }},
      {KXRC_CHANNEL_DEFINITION_GIVEN_TWICE,
       [](Application& application) { application.options.ClientConnOffset = 300; }},
  });
}

TEST_F(ConnectRefusals, ConcernTlsOptions) {
  expectEachRefused({
      {KXRC_TLS_OPTIONS_GIVEN_TWICE,
       [](Application& application) {
         application.useTls();
         // A structure can be given by pointer or by offset, but not by both. The pointer is set
         // by useTls, so an offset other than 0 is enough for the refusal.
         application.options.TlsConfigOffset = 300;
       }},
      {KXRC_TLS_OPTIONS_INVALID,
       [](Application& application) {
         application.useTls();
         // Spoils the identifier at the start of the structure, which is checked as well as the
         // version.
         application.tls.StrucId[0] = '?';
       }},
      {KXRC_TLS_OPTIONS_INVALID,
       [](Application& application) {
         application.useTls();
         application.tls.Version = KXSCO_LAST_VERSION + 1;
       }},
      {KXRC_KEY_RESET_COUNT_INVALID,
       [](Application& application) {
         application.useTls();
         application.tls.KeyResetCount = -1;
       }},
      {KXRC_AUTH_INFO_COUNT_INVALID,
       [](Application& application) {
         application.useTls();
         // A negative count is refused as a count, whereas a count of 1 without records, in the
         // next case, is refused for the address.
         application.tls.AuthInfoRecCount = -1;
       }},
      {KXRC_AUTH_INFO_RECORDS_ADDRESS_INVALID,
       [](Application& application) {
         application.useTls();
         // Without an argument, useTls leaves the pointer null, so the count promises a record
         // that is nowhere.
         application.tls.AuthInfoRecCount = 1;
       }},
      {KXRC_AUTH_INFO_RECORDS_ADDRESS_INVALID,
       [](Application& application) {
         application.useTls(&application.record);
         // Here the record is there, but pointer and offset are both given.
         application.tls.AuthInfoRecOffset = 300;
       }},
  });
}

TEST_F(ConnectRefusals, ConcernRecordsForTheRevocationOfCertificates) {
  // Attaches the LDAP record and then applies the change to it, so that the rest of the
  // application stays sound.
  const auto with = [](auto change) {
    return [change](Application& application) {
      application.useTls(&application.record);
      change(application.record);
    };
  };
  // The same for the OCSP record, whose version and URL have rules of their own.
  const auto withResponder = [](auto change) {
    return [change](Application& application) {
      application.useTls(&application.responder);
      change(application.responder);
    };
  };
  expectEachRefused({
      {KXRC_AUTH_INFO_RECORD_INVALID, with([](KXAIR& record) { record.StrucId[0] = '?'; })},
      {KXRC_AUTH_INFO_RECORD_INVALID, with([](KXAIR& record) { record.Version = KXAIR_LAST_VERSION + 1; })},
      {KXRC_AUTH_INFO_TYPE_INVALID, with([](KXAIR& record) { record.AuthInfoType = 3; })},
      {KXRC_AUTH_INFO_CONNECTION_NAME_INVALID,
       with([](KXAIR& record) { setField(record.ConnectionName, ""); })},
      {KXRC_LDAP_USER_NAME_INVALID, with([](KXAIR& record) { record.LdapUserNameLength = 4; })},
      {KXRC_LDAP_USER_NAME_INVALID, with([](KXAIR& record) { record.LdapUserNamePtr = "user"; })},
      {KXRC_LDAP_USER_NAME_LENGTH_INVALID, with([](KXAIR& record) { record.LdapUserNameLength = -1; })},
      {KXRC_AUTH_INFO_TYPE_INVALID, withResponder([](KXAIR& record) { record.Version = 1; })},
      {KXRC_OCSP_URL_INVALID,
       withResponder([](KXAIR& record) { setField(record.OCSPResponderURL, "http:/ocsp"); })},
      {KXRC_OCSP_URL_INVALID,
       withResponder([](KXAIR& record) { setField(record.OCSPResponderURL, " http://ocsp"); })},
  });
}

TEST_F(ConnectRefusals, ConcernSecurityParametersAndTheTablesUrl) {
  expectEachRefused({
      {KXRC_SECURITY_PARAMETERS_INVALID,
       [](Application& application) {
         application.options.SecurityParmsPtr = &application.security;
         application.security.Version = 2;
       }},
      {KXRC_CONNECT_OPTIONS_INVALID,
       [](Application& application) {
         // Pointer and offset exclude each other here too, but the reason is the general one for
         // connect options; the definition and the TLS options have special reasons for being
         // given twice.
         application.options.SecurityParmsPtr = &application.security;
         application.options.SecurityParmsOffset = 300;
       }},
      {KXRC_CHANNEL_TABLE_URL_INVALID,
       [](Application& application) { application.options.ChannelTableUrlPtr = "file:///table"; }},
  });
}

}  // namespace
}  // namespace kx
