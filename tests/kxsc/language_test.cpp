// Texts to command messages, and response messages to texts.
#include <functional>
#include <regex>

#include "lib/kxsc/execute_command.h"
#include "lib/kxsc/language/commands.h"
#include "lib/kxsc/language/special_forms.h"
#include "lib/kxsc/language/syntax_help.h"
#include "lib/kxsc/pcf/pcf_reader.h"
#include "lib/kxsc/responses/response_formatter.h"
#include "lib/kxsc/responses/response_messages.h"
#include "tests/kxsc/command_run.h"

namespace {

using namespace kx;

std::string valueOf(const PcfParameter& parameter) {
  std::string value;
  switch (parameter.Type) {
    case KXCFT_INTEGER:
    case KXCFT_INTEGER_FILTER: return std::to_string(parameter.Value);
    case KXCFT_INTEGER_LIST:
      for (int i = 0; i < parameter.Count; ++i) value += "," + std::to_string(parameter.integerAt(i));
      return "[" + value.erase(0, 1) + "]";
    case KXCFT_STRING_LIST:
      for (int i = 0; i < parameter.Count; ++i) value.append(",").append(parameter.stringAt(i));
      return "[" + value.erase(0, 1) + "]";
    case KXCFT_BYTE_STRING:
    case KXCFT_BYTE_STRING_FILTER:
      for (const unsigned char byte : parameter.isFilter() ? parameter.Data : parameter.text())
        value += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
      return value + "/" + std::to_string(parameter.StringLength);
    default: return "'" + std::string(parameter.Data) + "'";
  }
}

// "code id=value id~operator~value ...", or "!message".
std::string parsed(std::string_view text, UpyErrorRecord* record = nullptr) {
  CommandServerContext context;
  UpyErrorRecord own;
  char why[16];
  if (const auto code = parseIntoContext(&context, text, record != nullptr ? record : &own); code != 0)
    return {why, static_cast<std::size_t>(std::snprintf(why, sizeof why, "!%X", code & 0xFFFF))};
  PcfReader reader(viewOf(context.CommandMessage));
  auto shown = std::to_string(reader.header().Command);
  while (const auto parameter = reader.next())
    shown += " " + std::to_string(parameter->Parameter) +
             (parameter->isFilter() ? "~" + std::to_string(parameter->Operator) + "~" : "=") +
             valueOf(*parameter);
  return reader.complete() && reader.left() == 0 ? shown : "damaged";
}

TEST(Language, MakesCommandMessages) {
  const std::string channel = "DEFINE CHANNEL(X) CHLTYPE(CLNTCONN) ";
  const std::pair<std::string, std::string> cases[] = {
      {channel + "CONNAME('h(1)')", "23 3501='X' 1511=6 3506='h(1)'"},
      {channel + "LIKE(Y) CONNAME(h)", "22 3007='Y' 3008='X' 1511=6 3506='H'"},
      {channel + "MAXMSGL(0x10),KAINT(AUTO) DESCR('It''s') REPLACE",
       "23 3501='X' 1511=6 1510=16 1566=-1 3502='It's' 1006=1"},
      {channel + "COMPMSG(ZLIBHIGH RLE) COMPHDR(SYSTEM, NONE)", "23 3501='X' 1511=6 1576=[4,1] 1575=[8,0]"},
      {channel + "SENDEXIT('a' 'bb')", "23 3501='X' 1511=6 3510=[a ,bb]"},
      {"alt chl(x) chltype(sdr) xmitq(q)", "21 3501='X' 1511=1 3505='Q'"},
      {"DELETE CHANNEL(X) CHLTABLE(CLNTTBL)", "24 3501='X' 1526=2"},
      {"DISPLAY CHANNEL(X)", "25 3501='X' 1015=[1009]"},
      {"DIS CHANNEL (X*)", "25 3501='X*' 1015=[1511]"},
      {"DISPLAY CHANNEL(X) DESCR", "25 3501='X' 1015=[3502]"},
      {"DISPLAY CHANNEL(X) CHLTYPE(CLNTCONN)", "25 3501='X' 1511=6 1015=[1009]"},
      {"DISPLAY CHANNEL(X) TYPE DESCR", "25 3501='X' 1015=[1511,3502]"},
      {"DISPLAY CHANNEL(*) WHERE(QTYPE EQ AMQP)", "25 3501='*' 1511~2~11 1015=[1511]"},
      {"DISPLAY AUTHINFO(*) WHERE(AUTHTYPE EQ OCSP)", "83 2045='*' 66~2~2 1019=[66,2045]"},
      {"DEFINE NAMELIST(N) NAMES(A, BBB)", "34 2010='N' 2020=[A  ,BBB]"},
      {"SET POLICY(P) SIGNER('a') SIGNER('b')", "206 2112='P' 2113='a' 2113='b'"},
      {"SET AUTHREC PROFILE(P) OBJTYPE(QUEUE) PRINCIPAL('u') AUTHADD(GET, PUT)",
       "90 3067='P' 1016=1 3065=[u] 1116=[9,11]"},
      {"SET CHLAUTH(C) TYPE(ADDRESSMAP) ADDRESS('a')", "203 3501='C' 1352=4 3506='a'"},
      {"REFRESH CLUSTER(C) REPOS(Yes)", "73 2029='C' 1095=1"},
      {"CLEAR QLOCAL(Q)", "9 2016='Q'"},
      {"PING QMGR", "40"},
      {"START CHANNEL(X)", "28 3501='X'"},
      {"STOP CHANNEL(X)", "29 3501='X'"},
      {"RESET CHANNEL(X)", "27 3501='X'"},
      {"RESOLVE CHANNEL(X) ACTION(COMMIT)", "39 3501='X' 1516=1"},
      {"SUSPEND QMGR CLUSTER(C)", "72 2029='C'"},
      {"RESUME QMGR CLUSTER(C)", "71 2029='C'"},
      {"PURGE CHANNEL(X)", "195 3501='X'"},
      {"DEFINE TOPIC(T) TOPICSTR('a/b')", "172 2092='T' 208=0 2094='a/b'"},
      {"REFRESH SECURITY", "78"},
      {"REFRESH SECURITY(*)", "78"},
      {"DEFINE SUB(S) DESTCORL(ABC)", "177 3152='S' 7015=0ABC/24"},
      {"DEFINE QLOCAL(B) LIKE(A)", "10 3001='A' 3002='B' 20=1"},
      {"DEFQLIKE FROMQ(A) TOQ(B) QTYPE(LCL)", "10 3001='A' 3002='B' 20=1"},
      {"END", "0"},
  };
  for (const auto& [text, message] : cases) EXPECT_EQ(parsed(text), message) << text;

  const std::pair<const char*, const char*> filters[] = {
      {"DIS QSTATUS(*) WHERE(UNCOM EQ 1)", "1027~6~1"},
      {"dis ql(*) where(curdepth gt 0x10)", "3~4~16"},
      {"DIS CHANNEL(*) WHERE(DESCR LK 'ab*')", "3502~18~'ab*'"},
      {"DIS CHANNEL(*) WHERE(DESCR EQ '')", "3502~2~' '"},
      {"DIS CHANNEL(*) WHERE(MCATYPE EQ PROCESS) DESCR", "1517~2~1"},
      {"DIS CONN(*) WHERE(QMURID EQ 1.258)", "7009~2~010000000201000000000000"},
      {"DIS CONN(*) WHERE(EXTURID EQ a1B)", "7005~2~0A1B/2"},
      {"DIS CONN(*) WHERE( QMURID EQ 1.258 )", "7009~2~010000000201000000000000"},
      {"DIS CHANNEL(*) WHERE( HBINT GT 5 ) DESCR", "1563~4~5"},
  };
  for (const auto& [text, filter] : filters)
    EXPECT_TRUE(has(parsed(text), filter)) << text << ": " << parsed(text);
}

// The bar stands where the error is found.
TEST(Language, TellsWhereAndWhyACommandIsWrong) {
  const std::string channel = "DEFINE CHANNEL(X) CHLTYPE(CLNTCONN) ";
  const struct {
    std::string text;
    const char* why;
    const char* help;
  } cases[] = {
      {"|", "!8405", "QUIT"},
      {" |END", "!8405", "QUIT"},
      {"DEFINEX|Y", "!8405", "DEFINE AUTHINFO"},
      {"DEFINE CHANNEL(X) CONNAME|('h')", "!8405", "CHLTYPE( CLNTCONN )"},
      {channel + "MAXMSGL(104857601)| DESCR(A)", "!8412", "SSLCIPH"},
      {channel + "USERID(ABCDEFGHIJKLM)|", "!8413", "SSLCIPH"},
      {channel + "DESCR(A) DESCR(B)| HBINT(1)", "!8411", "SSLCIPH"},
      {channel + "COMPMSG(RLE RLE|)", "!8411", "SSLCIPH"},
      {channel + "TRPTYPE(UDP|)", "!8405", "SSLCIPH"},
      {channel + "DESCR(A),|", "!8405", "SSLCIPH"},
      {"ALTER CHANNEL(X) CHLTYPE(CLNTCONN) LIKE|(D)", "!8405", "ALTER CHANNEL"},
      {"DEFINE CHANNEL(ABCDEFGHIJKLMNOPQRSTU) CHLTYPE(CLNTCONN) DESCR(A)|", "!8413", "SSLCIPH"},
      {"DEFINE CHANNEL(X) CHLTYPE(SDR) CONNAME(H)|", "!8421", "CHLTYPE( CLNTCONN )"},
      {"DEFINE QLOCAL('')|", "!8424", "DEFINE CHANNEL"},
      {"DEFINE TOPIC(T) DESCR(A)|", "!8405", "DEFINE CHANNEL"},
      {"REFRESH SECURITY(A|)", "!8405", "QUIT"},
      {"DISPLAY CONN(*) WHERE(QMURID EQ 1.4294967296|)", "!8412", "filter-keyword"},
      {"DEFINE AUTHINFO(A) AUTHTYPE(OCSP) X|YZ", "!8405", "OCSPURL"},
      {"DISPLAY CHANNEL(*) WHERE(TRPTYPE EQ NONE|)", "!8569", "CTG"},
      {"DISPLAY CHANNEL(*) WHERE(TRPTYPE EQ TCP) ?|", "!8405", "SHARECNV"},
      {"REFRESH CLUSTER(C) REPOS('Yes')|", "!8411", "QUIT"},
      {"STOP CONN(123456789012345)|", "!8460", "QUIT"},
      {"DEFINE SUB('" + std::string(70'000, 's') + "')|", "!8410", "DEFINE CHANNEL"},
  };
  for (auto [text, why, help] : cases) {
    SCOPED_TRACE(text.substr(0, 80));
    const auto position = text.find('|');
    UpyErrorRecord record;
    EXPECT_EQ(parsed(text.erase(position, 1), &record), why);
    EXPECT_EQ(record.Position, position);
    CommandServerContext context;
    context.Flags = contextPrints;
    uscPrintSyntaxHelp(&context, record);
    EXPECT_TRUE(has(context.OutputLine, help)) << context.OutputLine;
  }
}

// Typed as it is shown, with all blanks.
TEST(Language, TakesWhatItsHelpOffers) {
  const std::pair<const char*, const char*> examples[] = {
      {"string", "'x'"},
      {"authinfo-name", "X"},
      {"integer", "5"},
      {"filter-keyword operator filter-value", "CONNAME EQ 'h'"},
  };
  const std::regex option(R"(\[ ([A-Z]+)(?: *|\( (.+?) \)) \])");
  int tried = 0;
  for (const std::string start :
       {"DEFINE CHANNEL( X ) CHLTYPE( CLNTCONN ) ", "ALTER CHANNEL( X ) CHLTYPE( CLNTCONN ) ",
        "DELETE CHANNEL( X ) ", "DISPLAY CHANNEL( * ) ", "DEFINE AUTHINFO( X ) AUTHTYPE( CRLLDAP ) ",
        "ALTER AUTHINFO( X ) AUTHTYPE( OCSP ) ", "DISPLAY AUTHINFO( * ) "}) {
    UpyErrorRecord record;
    parsed(start + "?", &record);
    CommandServerContext context;
    uscPrintSyntaxHelp(&context, record);
    const std::string& help = context.OutputLine;
    for (std::sregex_iterator next(help.begin(), help.end(), option), end; next != end; ++next) {
      std::string values = (*next)[2];
      for (const auto& [name, example] : examples)
        if (const auto at = values.find(name); at != std::string::npos)
          values.replace(at, std::strlen(name), example);
      for (std::size_t from = 0, to; from <= values.size(); from = to + 3, ++tried) {
        to = std::min(values.find(" | ", from), values.size());
        const auto value = values.substr(from, to - from);
        const auto text = start + (*next)[1].str() + (value.empty() ? "" : "( " + value + " )");
        EXPECT_FALSE(parsed(text).starts_with('!')) << text;
      }
    }
  }
  EXPECT_GT(tried, 150);
}

// Every way to type the value of a clause.
std::vector<std::string> formsOf(const Clause& clause, bool isDisplay) {
  const Attribute attribute = attributeOf(clause);
  const std::string opening = std::string(spellingOf(attribute.keyword)) + "(";
  std::vector<std::string> forms;
  if (isText(attribute.kind) || attribute.kind == Kind::bytes) forms.push_back(opening + "A)");
  if (attribute.kind == Kind::yesOrNo) forms.push_back(opening + "YES)");
  if (attribute.kind == Kind::number && attribute.input != Input::wordsAlone)
    forms.push_back(opening + std::to_string(attribute.limits.most) + ")");
  for (const ValueWord& value : attribute.values) {
    const std::string word(spellingOf(value.word));
    if (value.use == Use::shown || (value.use == Use::restricting && !isDisplay)) continue;
    if (value.word != clause.refusedValue && value.word != kwUDP)
      forms.push_back(attribute.kind == Kind::flag ? word : opening + word + ")");
  }
  return forms;
}

// A value word that its keyword's condition does not know would make a row that no command can reach.
TEST(Language, TakesEveryWordOfItsTables) {
  constexpr Word verbs[] = {kwALTER, kwDELETE, kwRESET, kwDISPLAY, kwRESOLVE, kwREFRESH, kwSET};
  int tried = 0;
  for (const Command& command : allCommands()) {
    const auto* verb = std::ranges::find(verbs, command.verb, verbCodeOf);
    // The others have no clauses of their own, and a connection's name has a form of its own.
    if (verb == std::end(verbs) || command.object == kwCONN) continue;
    const auto head = std::string(spellingOf(*verb)).append(" ").append(spellingOf(command.object)) +
                      (command.name.id != 0 ? "(N)" : "");
    const Variant untyped{noWord, 0};
    for (const Variant& variant : command.type != nullptr ? command.type->variants : std::span(&untyped, 1)) {
      auto start = head;
      if (variant.word != noWord)
        start.append(" ")
            .append(spellingOf(command.type->keyword))
            .append("(")
            .append(spellingOf(variant.word)) += ")";
      for (const Clause& clause : command.clauses) {
        const bool isImplied = clause.id == command.implied.id && !command.implied.unlessGiven;
        if ((clause.types & variant.type) == 0 || isImplied) continue;
        std::string end;  // what else an authority record needs
        if (command.check == upyAuthRecCommand && clause.id != idProfileName) end += " PROFILE(P)";
        if (command.check == upyAuthRecCommand && clause.id != idObjectType) end += " OBJTYPE(QUEUE)";
        for (const auto& form : formsOf(clause, command.verb == verbDisplay)) {
          ++tried;
          const auto text = start + " " + form + end;
          EXPECT_TRUE(has(parsed(text), " " + std::to_string(clause.id) + "=")) << text;
        }
      }
    }
  }
  EXPECT_GT(tried, 700);
}

// ---- Responses ----

std::string shown(std::int32_t command, const std::function<void(PcfWriter&)>& fill) {
  PcfWriter response(responseHeader(command));
  fill(response);
  CommandServerContext context;
  context.NoHeading = 1;
  context.Command = command;
  return std::string(trimmed(responseText(context, response.message())));
}

TEST(Responses, ShowIntegers) {
  const struct {
    std::int32_t id, value;
    const char* text;
    std::int32_t command = 0;
  } cases[] = {
      {15, -1, "MAXDEPTH(4294967295)"},
      {300, -1, "300(4294967295)"},
      {1016, 4, "OBJTYPE(4)"},
      {204, -1, "SUBCOUNT(NONE)", 185},
      {204, -1, "SUBCOUNT(4294967295)"},
      {8, 2, ""},
      {235, 2, "ENFORCE"},
      {238, 1, ""},
      {1022, 8208, "OPENOPTS(KXOO_OUTPUT,KXOO_FAIL_IF_QUIESCING)"},
      {1022, 0, "OPENOPTS(KXOO_BIND_AS_Q_DEF)"},
      {1228, 257, "AUTHOPTS(CUMULATIVE,ENTITY_EXPLICIT)"},
      {1228, 257, "", 87},
      {1086, 5, "ACTION(ADD)", 204},
      {1086, 5, "TYPE(ADD)"},
      {1025, 0, "TID(*)"},
      {1302, 1296, "REQONLY(SUB)"},
  };
  for (const auto& row : cases)
    EXPECT_EQ(shown(row.command, [&](PcfWriter& response) { response.integer(row.id, row.value); }),
              row.text);
}

TEST(Responses, ShowTextsListsAndBytes) {
  const auto text = [](std::int32_t id, const char* value, std::int32_t command = 0) {
    return shown(command, [&](PcfWriter& response) { response.string(id, value); });
  };
  const auto list = [](std::int32_t id, std::vector<std::int32_t> values) {
    return shown(0, [&](PcfWriter& response) { response.integerList(id, values); });
  };
  EXPECT_EQ(text(idChannelDescription, "It's   "), "DESCR(It's)");
  EXPECT_EQ(text(idChannelDescription, ""), "DESCR( )");
  EXPECT_EQ(text(idSubscriptionName, "a  ", 85), "SUBNAME(a  )");
  EXPECT_EQ(text(idLdapPassword, "secret"), "LDAPPWD(********)");
  EXPECT_EQ(text(idQueueManagerName, "QM", 87), "");
  EXPECT_EQ(list(idSuiteB, {2, 4}), "SUITEB(128_BIT,192_BIT)");
  EXPECT_EQ(list(idMessageCompression, {-1, 0}), "COMPMSG(NONE)");
  EXPECT_EQ(list(3000, {1}), "");
  const std::string_view exits[] = {"A", "B"};
  EXPECT_TRUE(has(shown(0, [&](PcfWriter& response) { response.stringList(idSendExit, exits, 8); }),
                  "\n           ,B)"));
  EXPECT_EQ(shown(0, [](PcfWriter& response) { response.bytes(idAccountingToken, "\x0A\xFF"); }),
            "PUBACCT(0AFF)");
  EXPECT_EQ(shown(0, [](PcfWriter& response) { response.bytes(idExternalUnitOfWork, "short"); }), "");
}

TEST(Responses, TellAnUnknownFailureWithItsParameters) {
  KXPCF header = responseHeader(commandCreateChannel);
  header.CompCode = KXCC_FAILED;
  header.Reason = 9999;
  PcfWriter response(header);
  response.integer(1012, 7);
  response.string(3001, "NAME  ");
  response.string(idPassword, "secret");
  CommandServerContext context;
  const auto text = uscFormatMessage(&context, response.message());
  EXPECT_TRUE(text.starts_with("ZVT8101") && has(text, "9999")) << text;
  EXPECT_TRUE(text.ends_with("\n   [1012, 7]\n   [3001, NAME]\n   [3518, ********]")) << text;
}

// ---- Without a wait interval ----

TEST_F(CommandTest, ParsedCommandsAreRefused) {
  const struct {
    const char* text;
    std::uint32_t flags;
    KXHCONN connection;
    std::int32_t result;
    const char* messages;
    std::int32_t returnCode;
  } cases[] = {
      {"PING QMGR  ", 0x2, KXHCONN_NONE, 0, "", 0},
      {"PING QMGR", 0, 7, 0, "8101", 10},
      {"PING QMGR", 0, KXHCONN_NONE, 4, "8118", 20},
      {"PING X", 0, 7, 8, "8405 8426", 10},
      {"DISPLAY CHANNEL(X) ?", 0, 7, 0, "8427", 10},
      {"ALTER QLOCAL(X) MAXDEPTH(1000000000)", 0, 7, 8, "8412", 10},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.text);
    const Output output;
    CommandRun parms{withFlags(row.flags)};
    parms.OutStream = output.stream();
    CommandServerContext context;
    context.ConnectionHandle = row.connection;
    context.Flags = contextPrints;
    context.Parms = &parms;
    EXPECT_EQ(uscExecuteCommand(&context, row.text), row.result);
    parms.output = "\n" + output.text();
    EXPECT_EQ(parms.messages(), row.messages);
    EXPECT_EQ(parms.ReturnCode, row.returnCode);
  }
}

}  // namespace
