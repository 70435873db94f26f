// The eight commands on the channel table.
#include <random>
#include <regex>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/revocation_records.h"
#include "lib/kxsc/definitions/handlers.h"
#include "lib/kxsc/definitions/value_checks.h"
#include "lib/kxsc/language/clauses.h"
#include "lib/kxsc/language/parse_command.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"
#include "tests/kxsc/command_run.h"

namespace {

using namespace kx;

const std::string ldap = "DEFINE AUTHINFO(ANY) AUTHTYPE(CRLLDAP) ";
const std::string ocsp = "DEFINE AUTHINFO(ANY) AUTHTYPE(OCSP) ";

class Definitions : public CommandTest {
 protected:
  static std::unique_ptr<ChannelDefinition> stored(std::string_view name) {
    Work work;
    ChannelTable* table = nullptr;
    if (rcdOpenChannelTable(&work, TableUse::read, "*", &table) != 0) throw std::runtime_error("no table");
    char key[20];
    setField(key, name);
    std::unique_ptr<ChannelDefinition> definition;
    rcdReadChannelDefByName(&work, table, key, &definition);
    rcdCloseChannelTable(&work, table);
    if (definition == nullptr) throw std::runtime_error("no definition");
    return definition;
  }

  // Leaves a record that is shorter than a definition.
  void damage(std::string_view name) {
    std::string record(name);
    record.resize(40, ' ');
    ASSERT_EQ(rfiInsertRecord(open(TableUse::update).get(), record), 0);
  }

  // The attributes that a DISPLAY shows, as a DEFINE takes them.
  static std::string asTyped(std::string shown) {
    shown = std::regex_replace(shown.substr(shown.find("\n   ")), std::regex(" *\n {4,},"), "\x01");
    const std::regex item(R"(([A-Z]+)\((.*?)\)(?= {1,}[A-Z]+\(| *\n))");
    const std::regex bare(
        "CHLTYPE|AUTHTYPE|AFFINITY|CLNTWGHT|COMP...|DEFRECON|HBINT|KAINT|MAXMSGL|SHARECNV|TRPTYPE");
    const std::regex leftOut("ALTDATE|ALTTIME|PASSWORD|LDAPPWD");
    std::string typed;
    for (std::sregex_iterator next(shown.begin(), shown.end(), item), end; next != end; ++next) {
      const std::string keyword = (*next)[1];
      std::string value = std::regex_replace((*next)[2].str(), std::regex("'"), "''");
      if (!std::regex_match(keyword, bare))
        value = "'" + std::regex_replace(value, std::regex("\x01"), "','") + "'";
      if (!std::regex_match(keyword, leftOut)) typed += " " + keyword + "(" + value + ")";
    }
    return typed;
  }
};

std::string text(std::string_view keyword, std::size_t length) {
  return std::string(keyword) + "('" + std::string(length, 'x') + "') ";
}

TEST_F(Definitions, AreDefinedShownAlteredAndDeleted) {
  const auto output =
      succeeds(define("SHOP", "CONNAME('host(1414)') PASSWORD(abc) HBINT(7)") + "DISPLAY CHANNEL(SHOP)\n");
  EXPECT_EQ(std::regex_replace(output, std::regex(R"(\d{4}-\d\d-\d\d|\d\d\.\d\d\.\d\d| +(?=\n))"), ""), R"(
Working with client channel definition table table.
ZVT8014: The channel is now defined.
ZVT8414: Channel definition:
   CHANNEL(SHOP)                           CHLTYPE(CLNTCONN)
   AFFINITY(PREFERRED)                     ALTDATE()
   ALTTIME()                       CERTLABL( )
   CLNTWGHT(0)                             COMPHDR(NONE)
   COMPMSG(NONE)                           CONNAME(host(1414))
   DEFRECON(NO)                            DESCR( )
   HBINT(7)                                KAINT(AUTO)
   LOCLADDR( )                             MAXMSGL(4194304)
   MODENAME( )                             PASSWORD(********)
   QMNAME( )                               RCVDATA( )
   RCVEXIT( )                              SCYDATA( )
   SCYEXIT( )                              SENDDATA( )
   SENDEXIT( )                             SHARECNV(10)
   SSLCIPH( )                              SSLPEER( )
   TPNAME( )                               TRPTYPE(TCP)
   USERID( )
No command had a syntax error.
)");
  succeeds(alter("SHOP", "DESCR(new)"));
  EXPECT_EQ(stored("SHOP")->Cd.HeartbeatInterval, 7);
  EXPECT_EQ(fieldText(stored("SHOP")->Cd.Password), "ABC");
  succeeds(define("SHOP", "CONNAME(other) REPLACE"));
  EXPECT_EQ(stored("SHOP")->Cd.HeartbeatInterval, 300);
  succeeds("DELETE CHANNEL(SHOP)\nDELETE CHANNEL(SHOP)\n");
  EXPECT_EQ(run("DISPLAY CHANNEL(SHOP)\nDISPLAY CHANNEL(S*)\n").messages(), "9519 8147");
}

TEST_F(Definitions, AreSelectedByNameAndNeverByFilter) {
  EXPECT_EQ(run("DISPLAY CHANNEL(*)\nDISPLAY AUTHINFO(*)\n").messages(), "9518 8147");
  succeeds(define("ABD") + define("ABC1") + define("B") + define("ABC") + define("A") + ocsp +
           "OCSPURL('a://b')\n");
  const auto output = succeeds("DISPLAY CHANNEL(ABC*) DESCR WHERE(HBINT GT 5000)\n");
  EXPECT_EQ(asTyped(output),
            " CHANNEL('ABC') CHLTYPE(CLNTCONN) DESCR(' ') HBINT(300)"
            " CHANNEL('ABC1') CHLTYPE(CLNTCONN) DESCR(' ') HBINT(300)");
  EXPECT_EQ(occurrences(succeeds("DISPLAY CHANNEL(*)\n"), "CHANNEL("), 5);
}

TEST_F(Definitions, TakeFromTheDefaultChannel) {
  succeeds(define("SYSTEM.DEF.CLNTCONN", "SSLPEER('CN=a') SENDEXIT('e(f)') HBINT(9)") +
           define("A", "CONNAME(h) KAINT(4)"));
  const auto definition = stored("A");
  EXPECT_EQ(definition->TlsPeerName, "CN=a  ");
  EXPECT_EQ(definition->Exits.Send, (std::vector<ChannelExit>{{"e(f)", ""}}));
  EXPECT_EQ(definition->Cd.HeartbeatInterval, 9);
  succeeds(alter("A", "SSLPEER(' ')"));
  EXPECT_EQ(stored("A")->TlsPeerName, "");
}

TEST_F(Definitions, KeepEachExitWithItsOwnData) {
  using Exits = std::vector<ChannelExit>;
  succeeds(define("A", "CONNAME(h) SENDEXIT('a',' ','b','c') SENDDATA(' ','lost','d') RCVDATA('r','s')"));
  EXPECT_EQ(stored("A")->Exits.Send, (Exits{{"a", ""}, {"b", "d"}, {"c", ""}}));
  EXPECT_EQ(stored("A")->Exits.Receive, Exits{});
  EXPECT_TRUE(has(asTyped(succeeds("DISPLAY CHANNEL(A) RCVDATA\n")), "RCVDATA('r','s')"));
  succeeds(alter("A", "RCVEXIT('x')") + alter("A", "RCVEXIT('x','y')"));
  EXPECT_EQ(stored("A")->Exits.Receive, (Exits{{"x", "r"}, {"y", "s"}}));
}

TEST_F(Definitions, ShowNoPasswordOfAUrlInTheWrongVariable) {
  for (const char* url :
       {"ftp://joe:Sla/sh55@127.0.0.1:1/T.TAB", "ftp:/joe:One66@127.0.0.1:1/T.TAB", "http:joe:At@n77@h/T"}) {
    setenv("KXCHLTAB", url, 1);
    std::string seen;
    setTraceSink([&](std::string_view line) { seen.append(line) += '\n'; });
    const auto result = run("DISPLAY CHANNEL(*)\n" + define("A"));
    setTraceSink({});
    EXPECT_EQ(result.messages(), "9518 9518") << result.output;
    seen += result.output;
    for (const char* secret : {"joe", "sh55", "One66", "At@", "n77"})
      EXPECT_FALSE(has(seen, secret)) << seen.substr(seen.find(secret) - 100, 200);
    EXPECT_TRUE(has(result.output, "table " + std::string(url, 4)) && has(result.output, "***@"))
        << result.output;
  }
}

TEST_F(Definitions, RefuseWhatIsWrongAndLeaveTheTable) {
  succeeds(define("A") + ocsp + "OCSPURL('a://b')\n");
  const auto before = tableBytes();
  std::string longList = "SENDEXIT(";
  for (int i = 0; i < 8; ++i) longList += std::string(125, 'E') + (i < 7 ? "," : ")");
  const std::pair<std::string, const char*> cases[] = {
      {define("A"), "8226"},
      {define("B", ""), "8214"},
      {define("B", "CONNAME(' ')"), "8425"},
      {define("'{000SSL_CRL_DATA000}'"), "8424"},
      {"DEFINE CHANNEL(B) CHLTYPE(SVRCONN)\n", "8151"},
      {alter("B", "DESCR(x)"), "9519"},
      {alter("A", "SSLCIPH(TLS_RSA_WITH_3DES_EDE_CBC_SHA) SSLPEER('cn=a')"), "8242 8243"},
      {alter("A",
             "SENDEXIT('a\x01\x01"
             "b\x02')"),
       "8425"},
      {alter("A", longList), "8549"},
      {"DELETE CHANNEL(A) CHLTABLE(QMGRTBL)\n", "9522"},
      {"DISPLAY CHANNEL(A) TYPE(SVRCONN)\n", "8151"},
      {"DISPLAY CHANNEL(A) WHERE(SHARECNV CT 1)\n", "8569"},
      {"DISPLAY CHANNEL(A) WHERE(KAINT GT AUTO)\n", "8569"},
      {"DISPLAY CHANNEL(A) WHERE(SENDEXIT EQ a)\n", "8569"},
      {"DISPLAY CHANNEL(A) WHERE(PASSWORD EQ a)\n", "8569"},
      {"DISPLAY CHANNEL(A) WHERE(BATCHSZ GT 1) TYPE(CLNTCONN)\n", "8456"},
      {"DISPLAY AUTHINFO(*) AUTHTYPE(IDPWOS)\n", "8425"},
      {"DISPLAY AUTHINFO(*) ADOPTCTX\n", "8405"},
      {ldap + "\n", "8214"},
      {ldap + "CONNAME('h(123456)')\n", "8454"},
      {ocsp + "\n", "8462"},
      {ocsp + "OCSPURL('a:/b')\n", "8454"},
      {ocsp + "OCSPURL('c://d')\n", "8326"},
      {"ALTER AUTHINFO(OCSP1) AUTHTYPE(CRLLDAP) DESCR(x)\n", "8147"},
      {"ALTER AUTHINFO(OCSP18446744073709551617) AUTHTYPE(OCSP) DESCR(x)\n", "8147"},
      {"ALTER AUTHINFO(OCSP1)\n", "8101"},
  };
  for (auto [script, messages] : cases) {
    const auto result = run(script.erase(script.find_last_not_of(" \n") + 1));
    EXPECT_EQ(result.messages(), messages) << script << result.output;
    EXPECT_EQ(result.CommandsFailed, 1) << script;
    EXPECT_EQ(result.ReturnCode, KXCMD_COMMAND_FAILED);
  }
  EXPECT_TRUE(has(run(alter("A", "SSLCIPH(ANY)")).output, "listed in docs/tls.md"));
  const auto result = run(define("B", "LIKE(A)") + "PING QMGR\nDEFINE X\n");
  EXPECT_EQ(result.messages(), "8405 8426 8405 8426 8405 8426");
  EXPECT_EQ(result.SyntaxErrors, 3);
  EXPECT_EQ(result.ReturnCode, KXCMD_COMMAND_FAILED);
  EXPECT_TRUE(tableBytes() == before);
}

TEST_F(Definitions, ReportWhatIsDamaged) {
  succeeds(define("A") + define("C"));
  damage("B");
  auto result = run("DISPLAY CHANNEL(*)\nDISPLAY CHANNEL(C*)\n");
  EXPECT_EQ(result.messages(), "8414 9517 8414 8414");
  EXPECT_TRUE(has(result.output, "damaged: B."));
  EXPECT_EQ(result.CommandsFailed, 1);
  damage("SYSTEM.DEF.CLNTCONN");
  EXPECT_EQ(run(define("D") + "DELETE CHANNEL(SYSTEM.DEF.CLNTCONN)\n" + define("D")).messages(),
            "9517 8015 8014");
  damage("{000SSL_CRL_DATA000}");
  EXPECT_EQ(run("DISPLAY AUTHINFO(*)\n" + ldap + "CONNAME(h)\n").messages(), "9516 9516");
  directory_.write("table", "no table at all");
  result = run("DELETE CHANNEL(A)\nDELETE AUTHINFO(OCSP1)\nDISPLAY AUTHINFO(*)\n");
  EXPECT_EQ(result.messages(), "9555 9555 9555");
  EXPECT_EQ(result.CommandsFailed, 3);
}

TEST_F(Definitions, AreReadFromADamagedTableButNotChanged) {
  succeeds(define("A") + define("B") + define("C") + ocsp + "OCSPURL('a://b')\n");
  std::string table = tableBytes();
  std::uint32_t firstLength;
  std::memcpy(&firstLength, table.data() + 4, 4);
  table.replace(4 + firstLength, 4, 4, '\0');  // the second segment looks like the end
  directory_.write("table", table);
  const auto refused = run("DELETE CHANNEL(NOSUCH)\n" + define("D") + alter("A", "HBINT(1)") +
                           "DELETE AUTHINFO(OCSP1)\n" + ldap + "CONNAME(h)\n");
  EXPECT_EQ(refused.messages(), "9516 9516 9516 9516 9516");
  EXPECT_EQ(occurrences(refused.output, "1017"), 5) << refused.output;
  EXPECT_TRUE(tableBytes() == table);
  EXPECT_EQ(run("DISPLAY CHANNEL(*)\nDISPLAY AUTHINFO(*)\n").messages(), "8414 8414 8414 8566");
}

TEST_F(Definitions, SurviveBeingDisplayedAndDefinedAgain) {
  const std::string cases[] = {
      "CONNAME(h)",
      text("CONNAME", 264) + text("DESCR", 64) + text("QMNAME", 48) + text("MODENAME", 8) +
          text("TPNAME", 64) + text("SCYEXIT", 128) + text("SCYDATA", 32) + text("USERID", 12) +
          text("LOCLADDR", 48) + text("CERTLABL", 64) + text("SENDEXIT", 128) + text("SENDDATA", 32) +
          text("RCVEXIT", 128) + text("RCVDATA", 32) + "SSLPEER('CN=" + std::string(1021, 'x') +
          "') SSLCIPH(ECDHE_ECDSA_AES_256_GCM_SHA384) MAXMSGL(104857600) HBINT(999999) KAINT(99999) "
          "CLNTWGHT(99) "
          "SHARECNV(999999999) COMPHDR(SYSTEM NONE) COMPMSG(ZLIBHIGH RLE ZLIBFAST NONE) TRPTYPE(SPX) "
          "AFFINITY(NONE) DEFRECON(DISABLED)",
      "CONNAME(h) SENDEXIT(a,b,c,d,e,f,g,h,i,'j(k)') SENDDATA(' ',l,' ',' ',m,n,o,p,' ',q)",
      "CONNAME('h(1),i(2)') DESCR('It''s (so)')",
  };
  for (const auto& attributes : cases) {
    succeeds(define("A", attributes));
    const auto first = stored("A");
    const auto typed = asTyped(succeeds("DISPLAY CHANNEL(A)\n"));
    std::filesystem::remove(path_);
    succeeds("DEFINE" + typed);
    EXPECT_TRUE(sameChannelDefinition(*stored("A"), *first)) << typed;
    std::filesystem::remove(path_);
  }
  for (const auto& command : {ldap + "CONNAME('h(389)') DESCR('It''s') " + text("LDAPUSER", 1024),
                              ocsp + "OCSPURL('http://h/a')"}) {
    const auto typed = asTyped(succeeds(command + "\nDISPLAY AUTHINFO(*) ALL\n"));
    std::filesystem::remove(path_);
    EXPECT_EQ(asTyped(succeeds("DEFINE" + typed + "\nDISPLAY AUTHINFO(*) ALL\n")), typed);
    EXPECT_TRUE(has(typed, "('h(389)') LDAPUSER('xxx") || has(typed, "('http://h/a')")) << typed;
    std::filesystem::remove(path_);
  }
}

TEST_F(Definitions, ShowEveryValueWordAsItWasTyped) {
  succeeds(define("A"));
  const auto& client = *std::ranges::find(channelTypes.variants, kwCLNTCONN, &Variant::word);
  int tried = 0;
  for (const Clause& clause : channelClauses) {
    const Attribute attribute = attributeOf(clause);
    for (const ValueWord& value : attribute.values) {
      if ((clause.types & client.type) == 0 || value.use > Use::typed || value.word == clause.refusedValue ||
          value.word == kwUDP)
        continue;
      const auto typed =
          std::string(spellingOf(attribute.keyword)) + "(" + std::string(spellingOf(value.word)) + ")";
      EXPECT_TRUE(has(succeeds(alter("A", typed) + "DISPLAY CHANNEL(A)\n"), " " + typed)) << typed;
      ++tried;
    }
  }
  EXPECT_EQ(tried, 17);
}

TEST_F(Definitions, OfRevocationAreCalledAfterTheirPositions) {
  std::string script = ocsp + "OCSPURL('http://h')\n";
  for (int i = 1; i <= 10; ++i)
    script += ldap + "CONNAME(H" + std::to_string(i) + ") LDAPUSER(u) LDAPPWD(p)\n";
  succeeds(script);
  EXPECT_EQ(run(ldap + "CONNAME(h)\n").messages(), "8326");
  EXPECT_EQ(occurrences(succeeds("DISPLAY AUTHINFO(CRLLDAP1)\n"), "AUTHINFO("), 2);
  succeeds(
      "DELETE AUTHINFO(CRLLDAP1X)\nDELETE AUTHINFO(CRLLDAP10)\nDELETE AUTHINFO(CRLLDAP0)\n"
      "ALTER AUTHINFO(CRLLDAP+01) AUTHTYPE(CRLLDAP) LDAPUSER(v) DESCR(shared)\n"
      "DEFINE AUTHINFO(CRLLDAP2) AUTHTYPE(CRLLDAP) CONNAME(new) REPLACE\n");
  const auto output = succeeds("DISPLAY AUTHINFO(*) DESCR\n");
  EXPECT_EQ(occurrences(output, "DESCR(SHARED)"), 9);
  EXPECT_LT(output.find("OCSP1"), output.find("CRLLDAP1"));

  const auto file = open(TableUse::read);
  rfiLdapCrlEntry servers[10];
  OcspUrl responder;
  std::size_t count;
  ASSERT_EQ(rfiGetCRLData(file.get(), servers, &count), 0);
  EXPECT_EQ(count, 9U);
  const auto fields = [&](int i) {
    return std::string(servers[i].ConnectionName) + "/" + servers[i].LdapUserName + "/" +
           servers[i].LdapPassword;
  };
  EXPECT_EQ(fields(0), "H2/V/P");
  EXPECT_EQ(fields(1), "NEW//");
  EXPECT_EQ(fields(8), "H10/U/P");
  ASSERT_EQ(rfiGetOCSPData(file.get(), {&responder, 1}, &count), 0);
  EXPECT_STREQ(responder.data(), "http://h");
}

TEST_F(Definitions, OfRevocationAreOutOfReachOfChannelCommands) {
  succeeds(ocsp + "OCSPURL('a://b')\n" + ldap + "CONNAME(h)\n");
  const auto before = tableBytes();
  for (const std::string key : {"'{000SSL_CRL_DATA000}'", "'{000SSL_OCSP_DATA00}'"}) {
    succeeds("DELETE CHANNEL(" + key + ")\n");
    EXPECT_EQ(run(alter(key, "DESCR(x)") + "DISPLAY CHANNEL(" + key + ")\n").CommandsFailed, 2);
  }
  EXPECT_TRUE(tableBytes() == before);
}

// The parser makes no such message.
TEST_F(Definitions, OfRevocationGoByTheFirstOfTwoTypes) {
  PcfWriter command(commandHeader(commandCreateAuthInfo));
  command.string(idAuthInfoName, "ANY");
  command.integer(idAuthInfoType, KXAIT_OCSP);
  command.string(idOcspUrl, "a://b");
  command.integer(idAuthInfoType, KXAIT_CRL_LDAP);
  CommandServerContext context;
  context.Flags = contextPrints;
  EXPECT_TRUE(pcfCreateAuthInfo(&context, command.message())) << context.OutputLine;
  EXPECT_TRUE(has(succeeds("DISPLAY AUTHINFO(OCSP1)\n"), "OCSPURL(a://b)"));
}

TEST(ValueChecks, KnowNamesAndCipherSpecs) {
  bool isEmpty;
  for (const char* name : {"CN=s,O=f,OU=a,OU=b", "CN=\"a,b\"O=c", "CN= s", "CN=a\\,b", " ;,"})
    EXPECT_TRUE(pcfCheckDN(name, &isEmpty)) << name;
  for (const char* name : {"CN=a,CN=b", "ST=x;SP=y", "cn=s", "CN=  ", "CN=,O=x", "CN=\"a\\\""})
    EXPECT_FALSE(pcfCheckDN(name, &isEmpty)) << name;
  for (const char* spec : {"  ", "TLS_RSA_WITH_AES_128_CBC_SHA256", "RC4_SHA_US", "0x1F, 12 ,0x2B  "})
    EXPECT_TRUE(pcfCheckCipherSpec(spec, {})) << spec;
  for (const char* spec :
       {"rc4_sha_us", "TLS_RSA_WITH_RC4_128_SHA256", "0x1F,12", "0x1F,12,0x2B,1", "1F,12,0x2B"})
    EXPECT_FALSE(pcfCheckCipherSpec(spec, {})) << spec;
  EXPECT_TRUE(pcfCheckCipherSpec("TLS_RSA_WITH_RC4_128_SHA256", {.weak = "X,TLS_RSA_WITH_RC4_128_SHA256"}));
  EXPECT_FALSE(pcfCheckCipherSpec("RC4_SHA_US", {.ssl30 = false}));
  EXPECT_FALSE(pcfCheckCipherSpec("AES_SHA_US", {.restricted = false}));
}

// ---- Garbage ----

const std::string models[] = {
    define(
        "B",
        "CONNAME('h(1)') SENDEXIT(a,' ','b') SENDDATA(c) COMPMSG(RLE NONE) SSLPEER('CN=a') HBINT(5) REPLACE"),
    alter("A", "DESCR('It''s') PASSWORD(p) COMPHDR(NONE) TRPTYPE(TCP)"),
    "DELETE CHANNEL(B) CHLTABLE(CLNTTBL)\n",
    "DISPLAY CHANNEL(A*) DESCR WHERE(CONNAME LK 'a*') TYPE(CLNTCONN)\n",
    "DEFINE AUTHINFO(CRLLDAP1) AUTHTYPE(CRLLDAP) CONNAME('h(1)') LDAPPWD(p) REPLACE\n",
    "ALTER AUTHINFO(CRLLDAP1) AUTHTYPE(CRLLDAP) LDAPUSER(u)\n",
    "DELETE AUTHINFO(CRLLDAP2)\n",
    "DISPLAY AUTHINFO(*) DESCR WHERE(AUTHTYPE EQ OCSP)\n",
};

TEST_F(Definitions, SurviveMutatedScripts) {
  const std::string others[] = {
      "SET AUTHREC PROFILE(P) OBJTYPE(QUEUE) +\n PRINCIPAL('u') AUTHADD(GET, PUT)\n",
      "DIS CONN(*) TYPE(ALL) WHERE(QMURID EQ 0.123)\n", "DEFINE SUB(S) DESTCORL(ABC)\n",
      "STOP CONN(1234567890123456)\n"};
  std::mt19937 random(11);
  succeeds(define("A"));
  for (int round = 0; round < garbageRounds(); ++round) {
    auto script =
        round % 3 == 0 ? others[random() % std::size(others)] : models[random() % std::size(models)];
    for (auto changes = 1 + random() % 3; changes > 0; --changes) {
      const auto& donor = models[random() % std::size(models)];
      const auto piece = random() % 2 == 0 ? donor.substr(random() % donor.size(), random() % 20)
                                           : std::string(1, static_cast<char>(random()));
      script.replace(random() % (script.size() + 1), random() % 4, piece);
    }
    const auto before = tableBytes();
    const auto result = run(script + "\n");
    if (result.CommandsFailed + result.SyntaxErrors == result.CommandsRead) {
      ASSERT_TRUE(tableBytes() == before) << script;
    }
  }
}

TEST_F(Definitions, SurviveMutatedMessages) {
  constexpr decltype(&pcfCreateChannel) handlers[] = {pcfCreateChannel,  pcfChangeChannel,  pcfDeleteChannel,
                                                      pcfInquireChannel, pcfCreateAuthInfo, pcfChangeAuthInfo,
                                                      pcfDeleteAuthInfo, pcfInquireAuthInfo};
  constexpr std::int32_t words[] = {0,  1,  -1, 3,    4,    5,    6,    9,    13,        14,       15,
                                    16, 20, 66, 1006, 1510, 1576, 2094, 3510, INT32_MAX, INT32_MIN};
  std::mt19937 random(12);
  succeeds(define("A") + models[4]);
  int refused = 0;
  for (int round = 0; round < garbageRounds(); ++round) {
    const auto which = random() % std::size(models);
    CommandServerContext context;
    context.Flags = contextPrints;
    UpyErrorRecord record;
    ASSERT_EQ(parseIntoContext(&context, trimmed(models[which]), &record), 0U);
    std::vector<char> message(context.CommandMessage.begin(), context.CommandMessage.end());
    for (auto changes = 1 + random() % 2; changes > 0; --changes)
      std::memcpy(&message[32 + random() % (message.size() / 4 - 8) * 4], &words[random() % std::size(words)],
                  4);
    if (round % 8 == 0) message = {message.begin(), message.begin() + random() % message.size()};
    const auto before = tableBytes();
    if (handlers[which](&context, {message.data(), message.size()})) continue;
    ++refused;
    ASSERT_TRUE(tableBytes() == before) << round;
    ASSERT_FALSE(context.OutputLine.empty()) << "a refusal says why; round " << round;
  }
  EXPECT_GT(refused, garbageRounds() / 2);
}

}  // namespace
