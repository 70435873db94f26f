/*
 * Parses the xa_info string of an open, loads the transaction manager's library and builds the
 * shorter string for the queue manager. The text is a list of "keyword=value" pairs separated by
 * commas; each reader searches it for its own keyword, so the order of the pairs does not matter.
 * Parse carries the text, the target and the result through the readers, and the first refusal
 * ends the chain. Passwords are masked before a string reaches the trace or the error log.
 */
#include "lib/xa/xa_info.h"

#include <algorithm>
#include <initializer_list>
#include <optional>
#include <utility>

#include "lib/xa/xa_functions.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr auto none = std::string_view::npos;

// Returns XAER_INVAL in every case, so a caller can report and refuse in one expression.
std::int32_t report(XaError error, const XaText& xaInfo, std::string_view keyword,
                    std::string_view value = {}) {
  // The inserts hold views into these copies, so the copies need names and must outlive both
  // messages.
  const XaText shownInfo = masked(xaInfo), shownValue = masked(XaText(value));
  const MessageInserts inserts{.number = {0, error}, .text = {shownInfo.view(), keyword, shownValue.view()}};
  xtr_message(componentClient, xaParseFunction, error, xaMessage, inserts);
  writeErrorLog(xaMessage, inserts, {"xa_info", __LINE__});
  return XAER_INVAL;
}

struct Pair {
  std::string_view keyword;  // as it is written
  std::string_view value;    // empty also where the "=" is missing
};

template <typename Value>
using Choices = std::initializer_list<std::pair<std::string_view, Value>>;

// Only the word is lowered, so the names in the choices have to be in lower case.
template <typename Value>
std::optional<Value> choose(std::string_view word, Choices<Value> choices) {
  const XaText lower = XaText(word).lowered();
  for (const auto& [name, value] : choices)
    if (name == lower.view()) return value;
  return {};
}

struct Parse {
  const Work* work;
  const XaText& text;
  rcxaXaInfo* parsed;
  // Initialised from text, so it has to be declared after it. It has the same length, so positions
  // found here also fit the original.
  const XaText lower = text.lowered();
  std::int32_t result = XA_OK;

  // Only what stands before the "=" of a pair can be a keyword: a value may hold anything but a comma.
  std::optional<Pair> find(std::string_view keyword) const {
    // The first match wins. In "qmname=QM1,uid=bob", a search for "uid" passes over the pair at 0
    // to 10, then finds the one starting at 11 and yields "bob". Without a further comma, the end
    // is the size of the text.
    for (std::size_t start = 0, end; start < text.view().size(); start = end + 1) {
      end = std::min(text.view().find(',', start), text.view().size());
      const auto pair = text.view().substr(start, end - start);
      const auto equals = pair.find('=');
      // The search runs in the lowered copy, but the pair returned is cut from the original, so
      // the value keeps its case.
      const auto at = lower.view().substr(start, std::min(equals, pair.size())).find(keyword);
      if (at != none)
        return Pair{pair.substr(at, keyword.size()),
                    equals != none ? trimmed(pair.substr(equals + 1), " ") : ""};
    }
    return {};
  }

  // Each step answers whether the parse goes on.
  bool end(std::int32_t code) { return (result = code) == XA_OK; }
  // False every time, since report never returns XA_OK.
  bool isMissing(std::string_view keyword) { return end(report(xaMissingKeyword, text, keyword)); }
  bool isWrong(const Pair& pair, std::string_view value = {}) {
    return end(report(xaWrongKeyword, text, pair.keyword, value));
  }

  template <std::size_t size>
  bool take(const Pair& pair, char (&field)[size]) {
    // A value may fill the field to its last character, so the field need not end in a null
    // character.
    if (pair.value.empty() || pair.value.size() > size) return isWrong(pair);
    setField(field, pair.value);
    return true;
  }
};

// ---- The keywords ----

bool readQueueManager(Parse& parse) {
  const auto name = parse.find("qmname");
  if (!name) return parse.isMissing("qmname");
  // The queue manager has to be named itself: a leading asterisk is refused, like an empty or
  // overlong name.
  return name->value.starts_with('*') ? parse.isWrong(*name) : parse.take(*name, parse.parsed->QMgrName);
}

bool readModel(Parse& parse) {
  const auto given = parse.find("@txnmdl");
  if (!given) return true;
  if (given->value.empty()) return parse.end(XAER_INVAL);
  const auto model = choose<std::uint32_t>(
      given->value,
      {{"implxaend", modelImplicitEnd}, {"tmf", modelTmf}, {"not_supported", modelNotSupported}});
  // An unknown word leaves 0, the same as no model, but the parse then ends in XAER_INVAL.
  parse.parsed->TxnModel = model.value_or(0);
  return model || parse.isWrong(*given, XaText(given->value).lowered().view());
}

bool readText(Parse& parse, std::string_view keyword, XaText* text) {
  const auto given = parse.find(keyword);
  if (!given) return true;
  // A missing keyword leaves the text empty and is no error; a keyword without a value is one.
  text->append(given->value);
  return !given->value.empty() || parse.isWrong(*given);
}

// Whatever goes wrong with a named library is reported against the pair that named it and ends in
// XAER_INVAL. An empty name is refused without an attempt to load.
bool load(Parse& parse, const Pair& pair, std::string_view library) {
  return (!library.empty() &&
          rcxaLoadAxFunctions(parse.work, XaText(library).c_str(), parse.parsed) == XA_OK) ||
         parse.isWrong(pair);
}

bool readLibrary(Parse& parse) {
  if (parse.parsed->Relay == nullptr) return true;
  // "axlib" takes precedence over "tpm", and without either the standard library is loaded. An
  // unknown monitor gives an empty name, which load refuses.
  if (const auto library = parse.find("axlib")) return load(parse, *library, library->value);
  const auto monitor = parse.find("tpm");
  if (!monitor) return parse.end(rcxaLoadAxFunctions(parse.work, nullptr, parse.parsed));
  const auto library = choose<std::string_view>(
      monitor->value, {{"bant", "libTovServer"}, {"tovrel", "libTovServer"}, {"tuxedo", "libtux"}});
  return load(parse, *monitor, library.value_or(""));
}

bool readChannel(Parse& parse, bool* namesChannel, KXCD* definition) {
  const auto channel = parse.find("channel"), addresses = parse.find("conname");
  if (channel && !parse.take(*channel, definition->ChannelName)) return false;
  if (addresses && !parse.take(*addresses, definition->ConnectionName)) return false;
  // A comma would end the pair, so several addresses are written with semicolons:
  // "conname=host1;host2" becomes "host1,host2".
  std::ranges::replace(definition->ConnectionName, ';', ',');
  // Channel and address come together or not at all; the message names the one that is absent.
  if (channel.has_value() != addresses.has_value()) return parse.isMissing(channel ? "conname" : "channel");

  if (const auto given = parse.find("trptype")) {
    const auto transport = choose<std::int32_t>(given->value, {{"lu62", KXTRANSPORT_LU62},
                                                               {"tcp", KXTRANSPORT_TCP},
                                                               {"netbios", KXTRANSPORT_NETBIOS},
                                                               {"spx", KXTRANSPORT_SPX}});
    if (!transport) return parse.isWrong(*given);
    definition->TransportType = *transport;
  }
  *namesChannel = channel.has_value();
  return true;
}

}  // namespace

// ---- Texts ----

XaText XaText::lowered() const {
  XaText lower = *this;
  cccLower(lower.text_, length_);
  return lower;
}

void rcxaMaskPassword(XaText* text) {
  constexpr std::string_view keyword = "pwd";
  const XaText lower = text->lowered();
  const std::string_view whole = lower.view();
  // Looks for the keyword anywhere, also inside other values. In "pwd=secret,uid=x" the fill
  // starts at 4 and stops before the comma at 10, giving "pwd=******,uid=x". The search reads the
  // lowered copy, so the asterisks do not disturb it.
  for (auto at = whole.find(keyword); at != none; at = whole.find(keyword, at + 1)) {
    // Skips the keyword and the character after it; the limit covers a text that ends right behind
    // the keyword.
    const auto start = std::min(at + keyword.size() + 1, whole.size());
    std::fill(text->text_ + start, text->text_ + std::min(whole.find(',', start), whole.size()), '*');
  }
}

// Works on its own copy, so the caller's text keeps the password for the connection.
XaText masked(XaText text) {
  rcxaMaskPassword(&text);
  return text;
}

// ---- The string ----

rcxaXaInfo::~rcxaXaInfo() {
  // The handle is empty when no library was loaded or when the connection has taken it over.
  if (AxLibrary.library != nullptr) xcsUnloadFunction(AxLibrary);
}

std::int32_t rcxaParseXaInfo(const Work* work, const XaText& xaInfo, rcxaXaInfo* parsed, bool* namesChannel,
                             KXCD* definition) {
  FunctionTrace trace(componentClient, xaParseFunction);
  if (traceIsOn()) xtr_parms("xaInfo=%s", masked(xaInfo).c_str());
  Parse parse{work, xaInfo, parsed};
  // The library is loaded before the channel is read. If the channel is then refused, the library
  // still belongs to parsed and goes with it.
  if (readQueueManager(parse) && readModel(parse) && readText(parse, "uid", &parsed->UserId) &&
      readText(parse, "pwd", &parsed->Password) && readLibrary(parse))
    readChannel(parse, namesChannel, definition);
  return trace.result(parse.result);
}

std::int32_t rebuildXaInfo(const XaText& xaInfo, const rcxaXaInfo& parsed, XaText* rebuilt) {
  const std::string_view name(parsed.QMgrName, sizeof parsed.QMgrName);
  rebuilt->append("qmname=");
  // Without a model the name goes out at the full width of its field. With one it is cut at the
  // first blank, so that "QM1" and TMF give "qmname=QM1,@txnmdl=TMF".
  rebuilt->append(parsed.TxnModel == 0 ? name : name.substr(0, name.find(' ')));
  if (parsed.TxnModel == modelImplicitEnd) rebuilt->append(",@txnmdl=implxaend");
  if (parsed.TxnModel == modelTmf) rebuilt->append(",@txnmdl=TMF");
  if (parsed.TxnModel == modelNotSupported) rebuilt->append(",@txnmdl=not_supported");
  // A password without a user is not passed on.
  if (!parsed.UserId.view().empty())
    for (const auto part : std::initializer_list<std::string_view>{",uid=", parsed.UserId.view(),
                                                                   ",pwd=", parsed.Password.view()})
      rebuilt->append(part);
  // A string that did not fit is refused rather than sent with its end missing.
  return rebuilt->isCut() ? report(xaWrongKeyword, xaInfo, "pwd") : XA_OK;
}

// ---- The transaction manager's library ----

std::int32_t rcxaLoadAxFunctions(const Work* work, const char* library, rcxaXaInfo* parsed) {
  char standard[261];
  // Null asks for the standard library. If its name cannot be found, the answer is XAER_RMERR, and
  // only a lack of storage is logged here.
  if (library == nullptr) {
    const ResultCode code = xcsGetLibraryName(work->Pool, standard, sizeof standard);
    if (code == rcNoStorage) writeErrorLog(code, {}, {"xa_info", __LINE__});
    if (code != rcOk) return XAER_RMERR;
  }
  LibraryHandle loaded;
  if (xcsLoadFunction(library != nullptr ? library : standard, work->Pool, nullptr, &loaded, 0) != rcOk)
    return XAER_INVAL;
  void* axReg = nullptr;
  void* axUnreg = nullptr;
  // Both functions are required. If one is absent, the library is unloaded at once and parsed
  // stays untouched.
  if (xcsQueryProcAddr(loaded, "ax_reg", &axReg) != rcOk ||
      xcsQueryProcAddr(loaded, "ax_unreg", &axUnreg) != rcOk) {
    xcsUnloadFunction(loaded);
    return library != nullptr ? XAER_INVAL : XAER_RMERR;
  }
  // From here on parsed owns the library, and the two addresses are valid only while it stays
  // loaded.
  parsed->AxLibrary = loaded;
  parsed->AxReg = axReg;
  parsed->AxUnreg = axUnreg;
  return XA_OK;
}

}  // namespace kx
