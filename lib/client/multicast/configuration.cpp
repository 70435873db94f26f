/*
 * Fills the request for a transmitter or a receiver from the client's configuration. Both public
 * functions pack the work area and their request into a Browse and pass it, with the handler made
 * for that type of request, through readStanza. The handler offers each line that has a value to
 * the apply function of the request, which first tries the network settings and then its own keys.
 * A line whose key matches none of them changes nothing, and a missing file or stanza counts as
 * success.
 */
#include "lib/client/multicast/configuration.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "lib/client/config/setting_values.h"
#include "lib/client/config/stanza_search.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr const char* stanzaName = "Multicast";

// ---- Values ----

struct Keyword {
  std::string_view Text;
  std::int32_t Value;
};

constexpr Keyword protocols[] = {{"IP", 0}, {"UDP", 1}, {"IB", 2}, {"IB_IP", 4}};
constexpr Keyword ipVersions[] = {{"IPV4", 1}, {"IPV6", 2}, {"ANY", 3}, {"BOTH", 4}};
constexpr Keyword logLevels[] = {{"NONE", 0}, {"STATUS", 1}, {"FATAL", 2}, {"ERROR", 3}, {"WARN", 4},
                                 {"INFO", 5}, {"EVENT", 6},  {"DEBUG", 7}, {"TRACE", 8}, {"XTRACE", 9}};
constexpr Keyword rateLimits[] = {{"DISABLED", 0}, {"STATIC", 1}, {"DYNAMIC", 2}};
constexpr Keyword feedbackModes[] = {{"ACK", 1}, {"NACK", 2}, {"WAIT1", 3}};
constexpr Keyword txReliabilities[] = {{"UNRELIABLE", 0}, {"RELIABLE", 1}, {"PRIM", 5},   {"BU", 6},
                                       {"RPLY", 7},       {"TIER", 10},    {"DUPLEX", 11}};
constexpr Keyword rxReliabilities[] = {
    {"RCV", 0}, {"NOTORDERED", 2}, {"ORDERED", 3}, {"FAILOVER", 4}, {"TIER", 10}};
// The sense is turned round, since the field says whether to flush: "Batch" with "Yes" gives Flush
// 0, with "No" it gives 1. "0" and "1" are compared as texts here.
constexpr Keyword flushForBatch[] = {{"0", 1}, {"No", 1}, {"1", 0}, {"Yes", 0}};

// The first match wins. The caller's fallback is worked out before the call, whether or not a
// keyword matches.
std::int32_t keywordOr(std::span<const Keyword> keywords, std::string_view text, std::int32_t otherwise) {
  for (const Keyword& keyword : keywords)
    if (xcsCompareKeyStrings(text, keyword.Text)) return keyword.Value;
  return otherwise;
}

// One leading plus is taken off, so "+5" reaches takeNumber as "5". "+-5" keeps its plus, or it
// would pass as -5. What takeNumber leaves of the text is not looked at.
std::optional<std::int32_t> numberIn(std::string_view text) {
  text = trimmed(text);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  return takeNumber(&text);
}

// One line of the stanza. Each function sets its field if the line has that key.
struct Setting {
  std::string_view Key;
  std::string_view Value;

  bool is(std::string_view key) const { return xcsCompareKeyStrings(Key, key); }

  void number(std::string_view key, std::int32_t* field) const {
    // A value without a number sets the field to 0; it does not keep what the field had.
    if (is(key)) *field = numberIn(Value).value_or(0);
  }

  // A misspelt keyword must not count as 0, which may be another one.
  void number(std::string_view key, std::int32_t* field, std::span<const Keyword> keywords) const {
    // Tries the keyword, then a number, then keeps the old value. For "Protocol", "UDP" gives 1
    // and "UPD" changes nothing. A number is not checked against the keywords, so 7 is stored
    // although no protocol has it.
    if (is(key)) *field = keywordOr(keywords, Value, numberIn(Value).value_or(*field));
  }

  void text(std::string_view key, std::span<char> field) const {
    // The copy stops one short of the field's size and returns its length, which is where the
    // terminator goes. A field of 8 keeps at most 7 characters. The field must not be empty, as
    // its size less one would wrap round.
    if (is(key)) field[Value.copy(field.data(), field.size() - 1)] = '\0';
  }
};

// ---- Keys ----

void apply(const Setting& line, cumNetworkSettings* network) {
  line.number("Protocol", &network->Protocol, protocols);
  line.number("IPVersion", &network->IPVersion, ipVersions);
  line.number("LogLevel", &network->LogLevel, logLevels);
  line.number("Loop", &network->MulticastLoop);
  line.text("Interface", network->MulticastInterface);
  line.text("ConfigFile", network->AdvanceConfigFile);
}

void apply(const Setting& line, cumTxRequest* request) {
  apply(line, &request->Network);
  // No number is tried here: a value that is not among the four keywords leaves Flush as it is.
  if (line.is("Batch")) request->Flush = keywordOr(flushForBatch, line.Value, request->Flush);
  line.number("LimitTransRate", &request->LimitTransRate, rateLimits);
  line.number("TransRateLimitKbps", &request->TransRateLimitKbps);
  line.number("PacketSize", &request->PacketSizeBytes);
  line.number("SocketTTL", &request->McastSocketTTL);
  line.number("MaxMemoryAllowed", &request->MaxMemoryAllowedKBytes);
  line.number("MinimalHistory", &request->MinimalHistoryKBytes);
  line.number("FeedbackMode", &request->feedback_mode, feedbackModes);
  line.number("TxReliability", &request->reliability, txReliabilities);
  line.number("HeartbeatTimeout", &request->heartbeat_timeout_milli);
  line.number("HeartbeatInterval", &request->heartbeat_interval_milli);
  line.number("DestDataPort", &request->dest_data_port);
  line.number("DestRepairPort", &request->dest_repair_port);
  line.number("AckTimeout", &request->ack_timeout_milli);
  line.number("AckInterval", &request->ack_interval_milli);
  line.number("AckProbe", &request->ack_probe_milli);
  line.number("MaxAckRetries", &request->max_ack_retries);
  line.number("HistorySizePackets", &request->history_size_packets);
  line.number("HistoryTime", &request->history_time_milli);
  line.number("HandshakeTimeout", &request->handshake_timeout_milli);
  line.number("ApplControlledBatch", &request->app_controlled_batch);
  line.number("NumAckers", &request->num_ackers);
  line.number("NumMandatoryAckers", &request->num_mandatory_ackers);
  line.text("BackupNetworkInterface", request->backup_network_interface);
  line.number("FastAckNotification", &request->fast_ack_notification);
}

void apply(const Setting& line, cumRxRequest* request) {
  apply(line, &request->Network);
  line.number("SocketBufferSize", &request->SocketBufferSizeKBytes);
  // The transmitter's request has a key of the same name, so one line of the stanza sets the limit
  // for both.
  line.number("MaxMemoryAllowed", &request->MaxMemoryAllowedKBytes);
  line.number("RxReliability", &request->reliability_level, rxReliabilities);
  line.number("GoBackTime", &request->goback_time_milli);
  line.number("StreamJoinBacktrack", &request->stream_join_backtrack);
  line.number("AppLevelAck", &request->app_level_ack);
  line.number("MandatoryAcker", &request->mandatory_acker);
}

// ---- The stanza ----

template <typename Request>
struct Browse {
  // Needed only to trace the lines that are read.
  Work* work;
  Request* request;
};

template <typename Request>
int parseStanza(void* context, void*, Stanza& stanza) {
  if (!xcsCompareKeyStrings(stanza.name, stanzaName)) return stanzaNext;
  // The context arrives untyped, so the handler and the Browse must have been made for the same
  // type of request; the compiler cannot check that.
  const auto& browse = *static_cast<Browse<Request>*>(context);
  // Lines are applied in their order, so the last of several with the same key decides, unless its
  // value is one that leaves the field alone.
  for (const StanzaLine& line : stanza.lines) {
    // A line without a value must be passed over before the value is dereferenced below.
    if (!line.value) continue;
    traceWithEcho(browse.work, consoleMulticast, "  %s = '%s'", line.key.c_str(), line.value->c_str());
    apply({line.key, *line.value}, browse.request);
  }
  return stanzaDone;
}

constexpr StanzaHandler rmcParseTxConfig = parseStanza<cumTxRequest>;
constexpr StanzaHandler rmcParseRxConfig = parseStanza<cumRxRequest>;

std::int32_t readStanza(Work* work, StanzaHandler handler, void* browse, std::int32_t* compCode,
                        std::int32_t* reason) {
  std::string fileName;
  const ResultCode code = cprBrowseStanza(work, "", &work->Error, &fileName, stanzaName, handler, browse);
  // The configuration is optional. In these cases completion code and reason are not touched, and
  // the request keeps the values that the caller gave it.
  if (code == rcOk || code == rcNoSuchFile || code == rcNoSuchStanza) return 0;
  // The caller's reason is the same for every failure of the reader; the returned code tells them
  // apart.
  cumFail(KXRC_RESOURCE_UNAVAILABLE, compCode, reason);
  return code;
}

}  // namespace

std::int32_t rmcReadTxConfig(Work* work, cumTxRequest* request, std::int32_t* compCode,
                             std::int32_t* reason) {
  Browse<cumTxRequest> browse{work, request};
  return readStanza(work, rmcParseTxConfig, &browse, compCode, reason);
}

std::int32_t rmcReadRxConfig(Work* work, cumRxRequest* request, std::int32_t* compCode,
                             std::int32_t* reason) {
  Browse<cumRxRequest> browse{work, request};
  return readStanza(work, rmcParseRxConfig, &browse, compCode, reason);
}

}  // namespace kx
