// What the manager asks of a transmitter or receiver. The action is deferred work, and is answered with its
// error code.
#include <charconv>

#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/coordination/record_codec.h"
#include "lib/twb/src/foundation/config_reader.h"

namespace kx::twb::cm {
namespace {

// Counted in characters over the whole setting, with its name and equals sign. What goes beyond is
// cut off, and the rest is still applied.
constexpr std::size_t longestLatencySetting = 255;

constexpr const char* nodeUnknown =
    "The TWB node (nodeID={0}) in the response (msg_sqn={1}, req_sqn={2}, msg_type={3}, clientID={4}, "
    "serverID={5}) is not valid.";
// The first two places take the description from the table of kinds, and then the topic's name or,
// for a kind without a topic, the node's identifier.
constexpr const char* actionFailed =
    "The TWB Client failed to {0} ({1}) (msg_sqn={2}, req_sqn={3}, msg_type={4}, clientID={5}, serverID={6}, "
    "instance_name={7}). The error is {8}. The error is {9}.";
constexpr const char* tierRefused =
    "The TWB Client failed to {0} for tier instance ({1}) (msg_sqn={2}, req_sqn={3}, msg_type={4}, "
    "clientID={5}, serverID={6}, instance id={1}), because {7}.";

// The request owns its strings, because the action runs as deferred work, after the handler has
// returned and its message can no longer be read.
struct Request {
  MessageType type = {};
  std::uint32_t msg_sqn = 0;
  std::uint64_t id = 0;  // of the node or tier
  std::int32_t topic = 0;
  std::string topicName{};
  std::int32_t logLevel = 0;
  std::string text{};

  // Known once the node is found.
  bool ofTransmitter = false;
  // Copied from the node before the work is deferred, so that the action can run without the lock
  // and without touching the node.
  std::int32_t instance = 0;

  // Each gives the error code of the side's operation.
  template <typename Operation, typename... Arguments>
  int onInstance(Operation ofTx, Operation ofRx, Arguments... arguments) const {
    // Operations on an instance have the same signature on both sides, so one template parameter
    // serves both. Those on a topic take a handle type of their own side, which is why onTopic has
    // two.
    return call(ofTransmitter ? ofTx : ofRx, instance, arguments...);
  }
  template <typename OfTx, typename OfRx, typename... Arguments>
  int onTopic(OfTx ofTx, OfRx ofRx, Arguments... arguments) const {
    return ofTransmitter ? call(ofTx, vyrTxTopicHandle{topic, instance}, arguments...)
                         : call(ofRx, vyrRxTopicHandle{topic, instance}, arguments...);
  }
  template <typename Operation, typename Handle, typename... Arguments>
  static int call(Operation operation, Handle handle, Arguments... arguments) {
    // This start value makes an operation that fails without setting an error still give a code
    // other than 0. On success the result is 0, whatever the operation has left in the variable.
    int error = VYR_ERR_INTERNAL;
    return operation(&handle, arguments..., &error) == VYR_SUCCESS ? 0 : error;
  }
};

// ---- The actions ----

int changeLogLevel(const Request& request) {
  return request.onInstance(vyrTxChangeLogLevel, vyrRxChangeLogLevel, request.logLevel);
}

int changeConfiguration(const Request& request) {
  const std::vector<std::string> settings = twbcm_split_list(request.text);
  // A text without settings is refused here, so the operation is not called with an empty array.
  if (settings.empty()) return VYR_ERR_BAD_PARAMETER;
  std::vector<const char*> texts;
  // The pointers lead into the strings of settings, which must stay unchanged until the operation
  // has returned.
  for (const std::string& setting : settings) texts.push_back(setting.c_str());
  return request.onInstance(vyrTxChangeConfigurationParameters, vyrRxChangeConfigurationParameters,
                            static_cast<std::int32_t>(texts.size()), texts.data());
}

// What is no number is 0. The application's locale has no say.
template <typename Number>
Number numberIn(std::string_view text) {
  // std::from_chars takes a minus sign but no plus sign, so a plus is removed first. It stops at
  // the first character that does not fit and leaves the number alone on failure: "+12x" gives 12,
  // while "x" and a value out of range give 0.
  if (text.starts_with('+')) text.remove_prefix(1);
  Number number{};
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// A setting without an equals sign or with an unknown name changes nothing and is not reported.
// With "monitor_level=3" the sign is at position 13, the name is what stands before it, and the
// field becomes 3. The name must match exactly, as only the value is trimmed here.
void applyLatencySetting(std::string_view setting, vyrLatencyMonParams& parameters) {
  using P = vyrLatencyMonParams;
  static constexpr std::pair<std::string_view, std::int32_t P::*> integers[] = {
      {"monitor_level", &P::monitor_level},
      {"latency_histogram_size", &P::latency_histogram_size},
      {"queue_histogram_size", &P::queue_histogram_size},
      {"deliver_timestamp", &P::deliver_timestamp}};
  const std::size_t equals = setting.find('=');
  if (equals == std::string_view::npos) return;
  const std::string_view name = setting.substr(0, equals), value = cfg_trim(setting.substr(equals + 1));
  if (name == "latency_histogram_unit") parameters.latency_histogram_unit = numberIn<double>(value);
  for (const auto& [key, field] : integers)
    if (name == key) parameters.*field = numberIn<std::int32_t>(value);
}

int changeLatencyMonitoring(const Request& request) {
  vyrLatencyMonParams parameters{};
  vyrInitStructure(VYR_STRUCT_LATENCY_MON_PARAMS, &parameters, VYR_API_VERSION, nullptr);
  // The present parameters are read first, so that those the text does not mention are written
  // back as they were read.
  request.onTopic(vyrTxGetLatencyMonitoringParams, vyrRxGetLatencyMonitoringParams, &parameters);
  for (const std::string& setting : twbcm_split_list(request.text))
    applyLatencySetting(std::string_view(setting).substr(0, longestLatencySetting), parameters);
  return request.onTopic(vyrTxSetLatencyMonitoringParams, vyrRxSetLatencyMonitoringParams, &parameters);
}

int resetInstance(const Request& request) {
  return request.onInstance(vyrTxResetStatistics, vyrRxResetStatistics);
}

int resetTopic(const Request& request) {
  return request.onTopic(vyrTxResetTopicStatistics, vyrRxResetTopicStatistics);
}

// There is no operation of its own for this. The latency information is read with the reset flag
// set in all four reports, and what was read is thrown away.
int resetLatency(const Request& request) {
  std::array<VyrLatencyReport, 4> reports{};
  for (VyrLatencyReport& report : reports) report.reset = 1;
  vyrTxLatencyInfo ofTx{&reports[0], &reports[1], &reports[2], &reports[3]};
  vyrRxLatencyInfo ofRx{&reports[0], &reports[1], &reports[2], &reports[3]};
  return request.ofTransmitter
             ? Request::call(vyrTxGetLatencyInfo, vyrTxTopicHandle{request.topic, request.instance}, &ofTx)
             : Request::call(vyrRxGetLatencyInfo, vyrRxTopicHandle{request.topic, request.instance}, &ofRx);
}

// ---- The kinds of request ----

// What follows the identifier, in this order.
enum Fields { none = 0, topic = 1, logLevel = 2, text = 4 };

// One row describes a request for both sides, and the message type tells which side is meant. The
// fields are a set of bits, so topic | text is 1 | 4 = 5, and decode reads the parts whose bits
// are set.
struct Kind {
  MessageType ofTransmitter, ofReceiver;
  int fields;
  int (*action)(const Request&);
  std::uint32_t nodeUnknown, failed;  // log messages
  const char* description;
};

// A message type may stand in one row only, since the search takes the first match. The two topic
// resets share their log numbers and description, but not their action.
constexpr Kind kinds[] = {
    {TWBCM_MSG_SET_TX_LOG_LEVEL, TWBCM_MSG_SET_RX_LOG_LEVEL, logLevel, changeLogLevel, 65350, 65351,
     "change the log level for instance"},
    {TWBCM_MSG_SET_TX_CONFIG, TWBCM_MSG_SET_RX_CONFIG, text, changeConfiguration, 65352, 65353,
     "change the instance configuration for instance"},
    {TWBCM_MSG_SET_TX_LATENCY, TWBCM_MSG_SET_RX_LATENCY, topic | text, changeLatencyMonitoring, 65354, 65355,
     "change the latency parameters for topic instance"},
    {TWBCM_MSG_RESET_TX_STATS, TWBCM_MSG_RESET_RX_STATS, none, resetInstance, 65395, 65396,
     "reset the instance statistics for instance"},
    {TWBCM_MSG_RESET_TX_TOPIC_STATS, TWBCM_MSG_RESET_RX_TOPIC_STATS, topic, resetTopic, 65397, 65398,
     "reset the statistics for topic instance"},
    {TWBCM_MSG_RESET_TX_LATENCY_INFO, TWBCM_MSG_RESET_RX_LATENCY_INFO, topic, resetLatency, 65397, 65398,
     "reset the statistics for topic instance"},
};

// The order of the reads is the order in the message. For a request with topic and text that is
// the identifier, the topic's number and name, and then the text, so a new field must be put where
// the manager writes it.
bool decode(PacketReader& in, int fields, Request& request) {
  request.id = in.u64();
  if ((fields & topic) != 0) {
    request.topic = static_cast<std::int32_t>(in.u32());
    request.topicName = readShortText(in);
  }
  if ((fields & logLevel) != 0) request.logLevel = static_cast<std::int32_t>(in.u32());
  if ((fields & text) != 0) request.text = readShortText(in);
  return in.ok();
}

// Without a node the instance as a whole answers.
void answer(twbCMClientInstance& client, twbCMNode* node, const Request& request, int result) {
  const twbCMNotifyRecord record{.answered_id = request.id, .result = result};
  // The number of the manager's message goes back as req_sqn, by which the manager can match the
  // answer to what it asked.
  twbcm_cli_send_message(
      client, {.type = answerTo(request.type), .node = node, .record = &record, .req_sqn = request.msg_sqn});
}

// The result is success even when the action has failed, as the error travels in the answer.
// Giving VYR_BUSY would make the deferred list run the action again.
int perform(twbCMNode& node, const Kind& kind, const Request& request) {
  // The lambda bounds the time without the lock, which is held again before the node is used for
  // the log and the answer.
  int error = [&] {
    const Unlocked unlocked(node);
    return kind.action(request);
  }();
  // This comes before the error is changed below, so a latency reset that found no monitoring is
  // still logged, though it is answered with 0.
  if (error != 0)
    vyr_log(node.logger, {kind.failed, Level::error, actionFailed}, kind.description,
            (kind.fields & topic) != 0 ? LogArgument(request.topicName) : LogArgument(node.id()),
            request.msg_sqn, 0, request.type, node.client.id(), node.client.serverId(),
            node.params.instance_name, error, errorText(error));
  // Where latency is not monitored there is nothing to reset.
  if (kind.action == resetLatency && error == VYR_ERR_BAD_PARAMETER) error = 0;
  // The node may have begun to stop while the lock was released, and then nothing more is sent for
  // it.
  if (!isStopping(node)) answer(node.client, &node, request, error);
  return VYR_SUCCESS;
}

// The client keeps no record of tiers.
bool refuseForTier(twbCMClientInstance& client, PacketReader& in, Request& request) {
  // Every type that is missing from the table of kinds arrives here. One sets a log level and is
  // followed by that level, and any other is read as a reset with nothing but the identifier.
  const bool setsLevel = request.type == TWBCM_MSG_SET_TIER_LOG_LEVEL;
  if (!decode(in, setsLevel ? logLevel : none, request)) return false;
  const std::uint32_t idNotValid = setsLevel ? 65380 : 65410, tierUnknown = setsLevel ? 65379 : 65400;
  // No node belongs to this request, so the logger of the last node visited is borrowed. It stays
  // null when the client has no nodes.
  Logger ofLastNode = nullptr;
  forEachNode(client, [&](const twbCMNode& node) { ofLastNode = node.logger; });
  vyr_log(ofLastNode, {request.id == 0 ? idNotValid : tierUnknown, Level::error, tierRefused},
          setsLevel ? "change the log level" : "reset the statistics", Hex{request.id}, request.msg_sqn, 0,
          request.type, client.id(), client.serverId(),
          request.id == 0 ? "the tier instance id is not valid" : "the tier record does not exist");
  // The refusal is the complete treatment of the message, so the manager gets an error code and
  // the handler gives true.
  answer(client, nullptr, request, VYR_ERR_INTERNAL);
  return true;
}

}  // namespace

bool handleManagerRequest(twbCMClientInstance& client, ReceivedMessage& message) {
  Request request{.type = message.type, .msg_sqn = message.msg_sqn};
  const Kind* kind = std::ranges::find_if(
      kinds, [&](const Kind& k) { return k.ofTransmitter == message.type || k.ofReceiver == message.type; });
  if (kind == std::end(kinds)) return refuseForTier(client, message.body, request);
  // A body that cannot be decoded is dropped without an answer, before a node is looked for.
  if (!decode(message.body, kind->fields, request)) return false;

  // A node of the other side has an instance number too, which means another instance on this side.
  request.ofTransmitter = message.type == kind->ofTransmitter;
  twbCMNode* node = twbcm_cli_find_node(client, request.id);
  // The node must be of the side that the message type names. A receiver's identifier in a
  // transmitter's request is treated like an unknown one, for its instance number would reach the
  // wrong instance.
  if (node == nullptr || isStopping(*node) ||
      node->params.node_type != (request.ofTransmitter ? NodeType::transmitter : NodeType::receiver)) {
    logToNodes(client, {kind->nodeUnknown, Level::error, nodeUnknown}, Hex{request.id}, request.msg_sqn, 0,
               request.type, client.id(), client.serverId());
    // Here a request about a topic goes without an answer, while the others are answered with an
    // error.
    if ((kind->fields & topic) == 0) answer(client, nullptr, request, VYR_ERR_INTERNAL);
    return false;
  }
  // This has to be set before the request is moved into the work below, which leaves the local one
  // without its strings.
  request.instance = node->params.instance_handle;
  // The pointer to the kind may be kept, because the table is constant and lasts as long as the
  // program. The request is moved in, so the work depends on nothing local to this handler.
  defer(*node,
        [kind, request = std::move(request)](twbCMNode& owner) { return perform(owner, *kind, request); });
  return true;
}

}  // namespace kx::twb::cm
