/*
 * Builds the help that fits how far a failed parse got and appends it to the context's OutputLine.
 * helpFor chooses a pattern by the record's verb, object and channel type; filled then replaces
 * the names in braces by words of the message catalogue or by the verb. The help for client
 * connections is put together from cells of fixed width and broken into lines afterwards. Words
 * too long for their room are cut and noted in Help, and a failure record follows once the text
 * has been appended.
 */
#include "lib/kxsc/language/syntax_help.h"

#include "lib/kxsc/vocabulary/keywords.h"
#include "platform/common/failure_records.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int functionPrintSyntaxHelp = 70;

// ---- The texts. A name in braces stands for a word of the catalogue ----

constexpr std::string_view verbsHelp = "\n    ALTER\n    DEFINE\n    DELETE\n    DISPLAY";
constexpr std::string_view endVerbsHelp = "\n    END\n    EXIT\n    QUIT";

// {verb} has no row among the placeholders. It takes the word in Help, which must be set before
// the pattern is filled.
constexpr std::string_view objectsHelp = "\n    {verb} AUTHINFO\n    {verb} CHANNEL";
constexpr std::string_view channelHelp = "\n  {verb} CHANNEL( {channel} )\n   CHLTYPE( CLNTCONN )";
constexpr std::string_view authInfoHelp =
    "\n  {verb} AUTHINFO( {authinfo} )\n     AUTHTYPE( CRLLDAP | OCSP )";
constexpr std::string_view deleteChannelHelp = "\n  DELETE CHANNEL( {channel} )\n   [ CHLTABLE( CLNTTBL ) ]";
constexpr std::string_view deleteAuthInfoHelp = "\n  DELETE AUTHINFO( {authinfo} )";

constexpr std::string_view defineCrlLdapHelp =
    "\n  DEFINE AUTHINFO( {authinfo} )\n     AUTHTYPE( CRLLDAP )\n\n     CONNAME( {string} )"
    "\n   [ DESCR( {string} ) ]\n   [ LDAPPWD( {string} ) ]\n   [ LDAPUSER( {string} ) ]"
    "\n   [ LIKE( {authinfo} ) ]\n   [ REPLACE | NOREPLACE ]";
constexpr std::string_view defineOcspHelp =
    "\n  DEFINE AUTHINFO( {authinfo} )\n     AUTHTYPE( OCSP )\n\n     OCSPURL( {string} )"
    "\n   [ DESCR( {string} ) ]\n   [ LIKE( {authinfo} ) ]\n   [ REPLACE | NOREPLACE ]";
// The bracket inside the braces belongs to the name: {string]} asks for the row "string]", which
// brings its own closing parenthesis and bracket. That is why none follows here.
constexpr std::string_view alterCrlLdapHelp =
    "\n  ALTER AUTHINFO( {authinfo} )\n     AUTHTYPE( CRLLDAP )\n\n   [ CONNAME( {string]}"
    "\n   [ DESCR( {string]}\n   [ LDAPPWD( {string]}\n   [ LDAPUSER( {string]}";
constexpr std::string_view alterOcspHelp =
    "\n  ALTER AUTHINFO( {authinfo} )\n     AUTHTYPE( OCSP )\n\n   [ OCSPURL( {string]}\n   [ DESCR( "
    "{string]}";

constexpr std::string_view whereHelp =
    "\n  DISPLAY {object}  \n     WHERE( {keyword} {operator} {value} ) \n                       "
    "\n  {operator} := [ LT | GT | EQ | NE | LE | GE | CT | EX | LK | NL | CTG | EXG ] ";
constexpr std::string_view displayAuthInfoHelp =
    "\n  DISPLAY AUTHINFO( {authinfos} )\n\n     [ WHERE( {keyword} {operator} {value} ) ]\n"
    "\n     [ AUTHTYPE( CRLLDAP | OCSP ) ]"
    "\n     [ ALL      ] [ ALTDATE  ] [ ALTTIME  ] [ AUTHTYPE ] [ CONNAME  ]"
    "\n     [ DESCR    ] [ LDAPPWD  ] [ LDAPUSER ] [ OCSPURL  ]";
constexpr std::string_view displayChannelHelp =
    "\n  DISPLAY CHANNEL( {channels} )\n\n     [ WHERE( {keyword} {operator} {value} ) ]\n"
    "\n     [ TYPE( ALL | CLNTCONN ) ]\n"
    "\n     [ ALL      ] [ AFFINITY ] [ ALTDATE  ] [ ALTTIME  ] [ AMQPKA   ]"
    "\n     [ BATCHHB  ] [ BATCHINT ] [ BATCHLIM ] [ BATCHSZ  ] [ CERTLABL ]"
    "\n     [ CHLTYPE  ] [ CLNTWGHT ] [ CLUSNL   ] [ CLUSTER  ] [ CLWLPRTY ]"
    "\n     [ CLWLRANK ] [ CLWLWGHT ] [ COMPHDR  ] [ COMPMSG  ] [ CONNAME  ]"
    "\n     [ CONVERT  ] [ DEFRECON ] [ DESCR    ] [ DISCINT  ] [ HBINT    ]"
    "\n     [ KAINT    ] [ LOCLADDR ] [ LONGRTY  ] [ LONGTMR  ] [ MAXINST  ]"
    "\n     [ MAXINSTC ] [ MAXMSGL  ] [ MCANAME  ] [ MCATYPE  ] [ MCAUSER  ]"
    "\n     [ MODENAME ] [ MONCHL   ] [ MRDATA   ] [ MREXIT   ] [ MRRTY    ]"
    "\n     [ MRTMR    ] [ MSGDATA  ] [ MSGEXIT  ] [ NETPRTY  ] [ NPMSPEED ]"
    "\n     [ PASSWORD ] [ PORT     ] [ PROPCTL  ] [ PUTAUT   ] [ QMNAME   ]"
    "\n     [ RCVDATA  ] [ RCVEXIT  ] [ RESETSEQ ] [ SCYDATA  ] [ SCYEXIT  ]"
    "\n     [ SENDDATA ] [ SENDEXIT ] [ SEQWRAP  ] [ SHARECNV ] [ SHORTRTY ]"
    "\n     [ SHORTTMR ] [ SSLCAUTH ] [ SSLCIPH  ] [ SSLPEER  ] [ STATCHL  ]"
    "\n     [ TPNAME   ] [ TPROOT   ] [ TRPTYPE  ] [ TYPE     ] [ USECLTID ]"
    "\n     [ USEDLQ   ] [ USERID   ] [ XMITQ    ]";

// The attributes of a client connection, two to a line or alone.
struct Cell {
  std::string_view text;
  // Cells in front of a wide one must fill whole lines, two of 40 or one of 80. An odd one would
  // shift all that follow against the line ends.
  std::size_t width = 40;
};
// CONNAME stands first and without brackets, as a definition needs it; firstAlterCells has it last
// and optional.
constexpr Cell firstDefineCells[] = {
    {"CONNAME( {string)}"},
    {"[ AFFINITY( PREFERRED | NONE ) ]"},
    {"[ CERTLABL( {string]}"},
    {"[ CLNTWGHT( {integer]}"},
    {"[ COMPHDR( NONE | SYSTEM ) ]", 80},
    {"[ COMPMSG( NONE | RLE | ZLIBFAST | ZLIBHIGH ) ]", 80},
};
constexpr Cell firstAlterCells[] = {
    {"[ AFFINITY( PREFERRED | NONE ) ]"},
    {"[ CERTLABL( {string]}"},
    {"[ CLNTWGHT( {integer]}"},
    {"[ COMPHDR( NONE | SYSTEM ) ]"},
    {"[ COMPMSG( NONE | RLE | ZLIBFAST | ZLIBHIGH ) ]", 80},
    {"[ CONNAME( {string]}", 80},
};
constexpr Cell furtherCells[] = {
    {"[ DEFRECON( NO | YES | QMGR | DISABLED ) ]", 80},
    {"[ DESCR( {string]}"},
    {"[ HBINT( {integer]}"},
    {"[ KAINT( AUTO | {integer]}", 80},
    {"[ LOCLADDR( {string]}"},
    {"[ MAXMSGL( {integer]}"},
    {"[ MODENAME( {string]}"},
    {"[ PASSWORD( {string]}"},
    {"[ QMNAME( {string]}"},
    {"[ RCVDATA( {string]}"},
    {"[ RCVEXIT( {string]}"},
    {"[ SCYDATA( {string]}"},
    {"[ SCYEXIT( {string]}"},
    {"[ SENDDATA( {string]}"},
    {"[ SENDEXIT( {string]}"},
    {"[ SHARECNV( {integer]}"},
    {"[ SSLCIPH( {string]}"},
    {"[ SSLPEER( {string]}"},
    {"[ TPNAME( {string]}", 80},
    {"[ TRPTYPE( LU62 | TCP | NETBIOS | SPX ) ]", 80},
    {"[ USERID( {string]}", 38},
};

// ---- Filling them in ----

// With a closing, it is filled up to its full length, so that the layout does not depend on the catalogue.
constexpr struct {
  std::string_view name;
  std::uint32_t message;
  // Characters of the word, or of word and closing together where there is a closing. 24 suits the
  // cells: "[ LOCLADDR( " has 12, which makes 36 of 40 and leaves room for the line end and the
  // next indentation.
  std::size_t longest;
  std::string_view closing{};
} placeholders[] = {
    {"channel", 0x5620, 19},       {"authinfo", 0x5650, 19},        {"string", 0x5619, 19},
    {"string)", 0x5619, 24, " )"}, {"string]", 0x5619, 24, " ) ]"}, {"integer]", 0x5618, 24, " ) ]"},
    {"channels", 0x5624, 49},      {"authinfos", 0x5649, 49},       {"object", 0x5749, 49},
    {"keyword", 0x5750, 49},       {"operator", 0x5751, 49},        {"value", 0x5752, 49},
};

struct Help {
  // What a name without a row among the placeholders stands for.
  Word verb;
  int messageOption;
  // Set once and never cleared, so a single cut word is enough for the failure record.
  bool helpOverflow = false;
};

void uscHelpPadCell(Help* help, std::string* cell, std::string_view closing, std::size_t width) {
  *cell += closing;
  // Noted before the resize cuts it off. With " ) ]" and a width of 24, a word of 20 characters
  // just fits; one of 21 makes 25 and loses the bracket.
  help->helpOverflow |= cell->size() > width;
  cell->resize(width, ' ');
}

std::string uscGetHelpMessage(Help* help, std::string_view name) {
  for (const auto& placeholder : placeholders) {
    if (placeholder.name != name) continue;
    // Has to hold longest + 1 characters. The largest row has 49, which fills it; a longer one
    // needs a larger array.
    char fetched[50]{};
    xcsGetMessage(placeholder.message, help->messageOption, {}, fetched, placeholder.longest + 1);
    std::string text = fetched;
    if (!placeholder.closing.empty()) uscHelpPadCell(help, &text, placeholder.closing, placeholder.longest);
    return text;
  }
  // Reached by each name that has no row, so a misspelt one shows the verb as well.
  return std::string(spellingOf(help->verb));
}

std::string filled(Help* help, std::string_view pattern) {
  std::string text;
  // The pattern shrinks from the front, and words already inserted are not searched again, so a
  // brace in a catalogue word is not taken for a name. An opening brace needs its closing one.
  for (auto open = pattern.find('{'); open != std::string_view::npos; open = pattern.find('{')) {
    const auto close = pattern.find('}', open);
    text.append(pattern.substr(0, open)) +=
        uscGetHelpMessage(help, pattern.substr(open + 1, close - open - 1));
    pattern.remove_prefix(close + 1);
  }
  return text.append(pattern);
}

// Behind the last line end, every eightieth character is a blank of the layout and becomes one.
void uscHelpLayoutCells(std::string* text) {
  constexpr std::size_t lineLength = 80;
  // Counts from the last line end, so cells must not contain one. The first break falls on
  // character 79 behind it and the next 80 further on. A second cell of 40 starts 44 behind a
  // break and meets the next at its 37th character: its text may have 36, and its last three
  // blanks indent the next line.
  for (auto at = text->rfind('\n') + lineLength - 1; at < text->size(); at += lineLength) (*text)[at] = '\n';
}

std::string clientConnectionHelp(Help* help, std::span<const Cell> firstCells) {
  // The last line of channelHelp has 22 characters, so the cells begin behind 82. The break at 79
  // leaves three blanks, the indentation of the first line of cells. If that line of channelHelp
  // changes its length, this number must change with it.
  constexpr std::size_t blanksBeforeCells = 60;
  auto text = filled(help, channelHelp).append(blanksBeforeCells, ' ');
  for (const auto cells : {firstCells, std::span<const Cell>(furtherCells)})
    for (const auto& cell : cells) {
      const auto start = text.size();
      // The cell takes up exactly its width whatever the words are, which keeps the later breaks
      // on blanks.
      text.append(filled(help, cell.text)).resize(start + cell.width, ' ');
    }
  uscHelpLayoutCells(&text);
  return text;
}

// ---- Choosing ----

bool isAuthInfo(std::uint32_t object) {
  // Relies on the four special codes being consecutive, 41 to 44, beside the general 15.
  return object == objectAuthInfo || (object >= objectCrlLdap && object <= objectIdPwLdap);
}

std::string definitionHelp(Help* help, const UpyErrorRecord& record) {
  const bool defines = record.Verb == verbDefine;
  // Before any filling, because several of the patterns below contain {verb}.
  help->verb = defines ? kwDEFINE : kwALTER;
  // The full list needs the channel type as well. A parse that stopped before it gets the short
  // form, which shows the CHLTYPE to type.
  if (record.Object == objectChannel && record.ChannelType == channelTypeClientConnection)
    return clientConnectionHelp(help, defines ? firstDefineCells : firstAlterCells);
  if (record.Object == objectChannel) return filled(help, channelHelp);
  if (record.Object == objectCrlLdap) return filled(help, defines ? defineCrlLdapHelp : alterCrlLdapHelp);
  if (record.Object == objectOcsp) return filled(help, defines ? defineOcspHelp : alterOcspHelp);
  // Codes 15, 43 and 44 end here with the general AUTHINFO form, since only 41 and 42 have texts
  // of their own.
  return filled(help, isAuthInfo(record.Object) ? authInfoHelp : objectsHelp);
}

std::string deleteHelp(Help* help, std::uint32_t object) {
  help->verb = kwDELETE;
  if (object == objectChannel) return filled(help, deleteChannelHelp);
  // Deleting does not depend on the type, so the five codes share one text.
  return filled(help, isAuthInfo(object) ? deleteAuthInfoHelp : objectsHelp);
}

std::string displayHelp(Help* help, std::uint32_t object) {
  help->verb = kwDISPLAY;
  if (object == objectChannel) return filled(help, displayChannelHelp);
  // Compares with 15 alone, unlike deleteHelp: the codes 41 to 44 would get the list of objects
  // here.
  if (object == objectAuthInfo) return filled(help, displayAuthInfoHelp);
  return filled(help, object == objectWhereClause ? whereHelp : objectsHelp);
}

std::string helpFor(Help* help, const UpyErrorRecord& record, bool isTyped) {
  switch (record.Verb) {
    case verbDefine:
    case verbAlter: return definitionHelp(help, record);
    case verbDelete: return deleteHelp(help, record.Object);
    case verbDisplay: return displayHelp(help, record.Object);
    case verbEnd: return std::string(endVerbsHelp);
    default:
      // Verbs without a help of their own, such as PING or CLEAR, get the general list. The words
      // for ending are added for them too; without any verb, they appear only if isTyped is set.
      const bool isKnownVerb = record.Verb != verbNone && record.Verb < verbEnd;
      return std::string(verbsHelp).append(isTyped || isKnownVerb ? endVerbsHelp : "");
  }
}

}  // namespace

void uscPrintSyntaxHelp(CommandServerContext* context, const UpyErrorRecord& record) {
  FunctionTrace trace(componentCommands, functionPrintSyntaxHelp);
  Help help{noWord, (context->Flags & contextMessageOption) != 0 ? 23 : 7};
  const auto text = helpFor(&help, record, (context->Flags & contextPrints) != 0);
  // Appended, so what OutputLine already holds stays in front.
  context->OutputLine += text;
  // Comes after the text is in place, so the user gets the help even with a word cut short.
  if (help.helpOverflow)
    xcsFFSTSFn({"syntax_help", __LINE__}, componentCommands, functionPrintSyntaxHelp, 1, rcOk,
               {.number = {static_cast<std::int32_t>(text.size())}, .text = {text}});
}

}  // namespace kx
