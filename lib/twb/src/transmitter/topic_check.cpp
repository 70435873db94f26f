#include "lib/twb/src/transmitter/topic_check.h"

#include <cstring>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/parameter_check.h"
#include "lib/twb/src/transmitter/structure_defaults.h"

namespace kx::twb::tx {
namespace {

using Parameters = vyrTxTopicParameters;

constexpr std::int32_t longestAuthentication = 250;
constexpr std::int32_t longestP2pId = 64;

bool hasDestinationList(const Parameters& p) {
  return p.transport == VYR_TRANSPORT_MBU || p.transport == VYR_TRANSPORT_MBU_LB;
}

bool requireSwitch(ParameterCheck& check, const char* name, std::int32_t value) {
  return check.require(within(value, 0, 1), says::topicNotOneOfTwo, name, value, "0", "1");
}

void checkModes(ParameterCheck& check, const Parameters& p) {
  check.require(within(p.transport, VYR_TRANSPORT_MULTICAST, VYR_TRANSPORT_MBU_LB), says::notOneOfFour,
                "transport", p.transport, VYR_TRANSPORT_MULTICAST, "VYR_TRANSPORT_MULTICAST",
                VYR_TRANSPORT_UDP_UNICAST, "VYR_TRANSPORT_UDP_UNICAST", VYR_TRANSPORT_MBU,
                "VYR_TRANSPORT_MBU", VYR_TRANSPORT_MBU_LB, "VYR_TRANSPORT_MBU_LB");
  check.print("transport={0}, ", p.transport);
  check.require(within(p.feedback_mode, VYR_FEEDBACK_ACK, VYR_FEEDBACK_WAIT1_ACK), says::topicNotOneOfThree,
                "feedback_mode", p.feedback_mode, "VYR_FEEDBACK_NAK", VYR_FEEDBACK_NAK, "VYR_FEEDBACK_ACK",
                VYR_FEEDBACK_ACK, "VYR_FEEDBACK_WAIT1_ACK", VYR_FEEDBACK_WAIT1_ACK);
  check.print("feedback_mode={0}, ", p.feedback_mode);
  check.require(within(p.reliability, VYR_UNRELIABLE, VYR_RELIABLE_FAILOVER_BU_RPLY) &&
                    p.reliability != VYR_RELIABLE_FAILOVER,
                says::reliabilityNotValid, "reliability", p.reliability, "VYR_UNRELIABLE", VYR_UNRELIABLE,
                "VYR_RELIABLE_NOT_ORDERED", VYR_RELIABLE_NOT_ORDERED, "VYR_RELIABLE_ORDERED",
                VYR_RELIABLE_ORDERED, "VYR_RELIABLE", VYR_RELIABLE, "VYR_RELIABLE_FAILOVER_PRIM",
                VYR_RELIABLE_FAILOVER_PRIM, "VYR_RELIABLE_FAILOVER_BU", VYR_RELIABLE_FAILOVER_BU,
                "VYR_RELIABLE_FAILOVER_BU_RPLY", VYR_RELIABLE_FAILOVER_BU_RPLY);
  check.print("reliability={0}, ", p.reliability);
}

void checkMbuPolicies(ParameterCheck& check, const Parameters& p) {
  if (check.require(within(p.mbu_ipver, VYR_IPver_IPv4, VYR_IPver_IPv6), says::topicNotOneOfTwo, "mbu_ipver",
                    p.mbu_ipver, "VYR_IPver_IPv4", "VYR_IPver_IPv6"))
    check.print("mbu_ipver={0}, ", p.mbu_ipver);
  if (requireSwitch(check, "mbu_repair_policy", p.mbu_repair_policy))
    check.print("mbu_repair_policy={0}, ", p.mbu_repair_policy);
  if (requireSwitch(check, "mbu_destination_policy", p.mbu_destination_policy))
    check.print("mbu_destination_policy={0}, ", p.mbu_destination_policy);
}

void checkCombinations(ParameterCheck& check, const VyrTxInstance& instance, const Parameters& p) {
  const bool oneAcker = p.feedback_mode == VYR_FEEDBACK_ACK, unreliable = p.reliability == VYR_UNRELIABLE;
  check.require(!(oneAcker && p.transport == VYR_TRANSPORT_MULTICAST), says::ackOnMulticast, "feedback_mode");
  check.require(!(oneAcker && hasDestinationList(p)), says::ackOnMbu, "feedback_mode",
                "VYR_FEEDBACK_NAK and VYR_FEEDBACK_WAIT1_ACK");
  check.require(!(p.transport == VYR_TRANSPORT_MBU && instance.onRawIp()), says::mbuOnRawIp, "transport");
  if (hasDestinationList(p)) checkMbuPolicies(check, p);
  check.require(!(unreliable && (oneAcker || p.feedback_mode == VYR_FEEDBACK_WAIT1_ACK)),
                says::ackOnUnreliable);
  check.require(within(p.brisk_lane_mode, VYR_BKL_MODE_DISABLED, VYR_BKL_MODE_NAME), says::notOneOfFour,
                "brisk_lane_mode", p.brisk_lane_mode, VYR_BKL_MODE_DISABLED, "VYR_BKL_MODE_DISABLED",
                VYR_BKL_MODE_LABEL, "VYR_BKL_MODE_LABEL", VYR_BKL_MODE_BITMAP, "VYR_BKL_MODE_BITMAP",
                VYR_BKL_MODE_NAME, "VYR_BKL_MODE_NAME");
  check.require(!(unreliable && p.is_late_join != 0), says::lateJoinOnUnreliable);
  check.print("brisk_lane_mode={0}, ", p.brisk_lane_mode);
  check.print("is_late_join={0}, ", p.is_late_join);
}

std::int32_t historyPolicyOf(const Parameters& p) {
  return p.header.api_version >= versionWithHistoryPolicy ? p.history_cleaning_policy
                                                          : VYR_HISTORY_MAXIMAL_LIMIT;
}

void checkHistory(ParameterCheck& check, const VyrTxInstance& instance, const Parameters& p) {
  const std::int32_t policy = historyPolicyOf(p);
  if (p.history_size_packets <= 0 && p.history_time_milli <= 0) return;
  check.require(within(policy, VYR_HISTORY_MAXIMAL_LIMIT, VYR_HISTORY_MINIMAL_LIMIT),
                says::historyPolicyNotValid, "history_cleaning_policy", policy, "VYR_HISTORY_MAXIMAL_LIMIT",
                VYR_HISTORY_MAXIMAL_LIMIT, "VYR_HISTORY_MINIMAL_LIMIT", VYR_HISTORY_MINIMAL_LIMIT);
  if (policy == VYR_HISTORY_MINIMAL_LIMIT && p.history_size_packets > 0)
    check.require(instance.memory.reservedHistory + p.history_size_packets <= reservableHistory(instance),
                  says::historySizeTooLarge, p.history_size_packets, reservableHistory(instance));
}

void checkNameAndTimes(ParameterCheck& check, const Parameters& p) {
  if (check.include(checkTopicName(p, check.logger()))) {
    check.print("topic_name={0}, ", textOf(p.topic_name));
    check.print("on_event={0}, ", addressOf(p.on_event));
  }
  if (p.heartbeat_timeout_milli > 0 &&
      p.heartbeat_timeout_milli < 2 * std::int64_t{p.heartbeat_interval_milli})
    vyr_log(check.logger(), says::heartbeatTimeoutShort, p.heartbeat_timeout_milli,
            p.heartbeat_interval_milli);
  check.print("heartbeat_timeout_milli={0}, heartbeat_interval_milli={1}, ", p.heartbeat_timeout_milli,
              p.heartbeat_interval_milli);
  check.print(
      "ack_timeout_milli={0}, ack_interval_milli={1}, ack_probe_milli={2}, handshake_timeout_milli={3}, "
      "fast_ack_notification={4}, ",
      p.ack_timeout_milli, p.ack_interval_milli, p.ack_probe_milli, p.handshake_timeout_milli,
      p.fast_ack_notification);
  check.print(
      "max_ack_retries={0}, history_size_packets={1}, history_time_milli={2}, history_cleaning_policy={3}, "
      "enable_msg_properties={4}, ",
      p.max_ack_retries, p.history_size_packets, p.history_time_milli, historyPolicyOf(p),
      p.enable_msg_properties);
  check.print("single_source_tier_topic={0}, network_interface={1}, ", p.single_source_tier_topic,
              Hex(p.network_interface));
}

// They may be secrets, so only their addresses are printed.
void checkCredentials(ParameterCheck& check, const Parameters& p) {
  const std::int32_t length = p.authentication_message_length;
  check.require(within(length, 0, longestAuthentication), says::authenticationLength, length, 0,
                longestAuthentication);
  check.require(length <= 0 || p.authentication_message != nullptr, says::authenticationMissing, length);
  check.print("authentication_message_length={0}, authentication_message={1}, ", length,
              Hex(p.authentication_message));
  check.require(within(p.p2pId_length, 0, longestP2pId), says::p2pIdLength, p.p2pId_length, 0, longestP2pId);
  check.require(p.p2pId_length <= 0 || p.p2pId != nullptr, says::p2pIdMissing, p.p2pId_length);
  check.print("p2pId_length={0}, p2pId={1}, ", p.p2pId_length, Hex(p.p2pId));
}

void checkAckers(ParameterCheck& check, const Parameters& p) {
  if (p.feedback_mode == VYR_FEEDBACK_WAIT1_ACK) {
    check.require(p.num_mandatory_ackers >= 0, says::mandatoryAckersNegative, p.num_mandatory_ackers);
    check.require(p.num_ackers >= p.num_mandatory_ackers, says::tooFewAckers, p.num_ackers,
                  p.num_mandatory_ackers);
  }
  check.print("num_ackers={0}, num_mandatory_ackers={1}, ", p.num_ackers, p.num_mandatory_ackers);
}

void checkServices(ParameterCheck& check, const VyrTxInstance& instance, const Parameters& p) {
  check.require(within(p.tmap_level, TWBCM_TMAP_DISABLED, TWBCM_TMAP_FULL), says::topicNotOneOfThree,
                "tmap_level", p.tmap_level, "TWBCM_TMAP_DISABLED", TWBCM_TMAP_DISABLED, "TWBCM_TMAP_BASIC",
                TWBCM_TMAP_BASIC, "TWBCM_TMAP_FULL", TWBCM_TMAP_FULL);
  check.print("tmap_level={0}, ", p.tmap_level);
  check.require(p.use_direct_send == 0 || instance.config.direct_send_sockets != 0, says::noDirectSendSockets,
                p.use_direct_send);
  check.print("use_direct_send={0}, ", p.use_direct_send);
  check.require(within(p.tx_message_number, VYR_TX_SQN_NONE, VYR_TX_SQN_SEND), says::topicNotOneOfTwo,
                "tx_message_number", p.tx_message_number, "VYR_TX_SQN_NONE", "VYR_TX_SQN_SEND");
  check.print("tx_message_number={0}, ", p.tx_message_number);
  if (p.transport == VYR_TRANSPORT_MBU_LB)
    check.include(vyrLBCheckTopicParams(p, check.logger(), check.record()));
  check.require(p.tmap_level == TWBCM_TMAP_DISABLED || instance.coordination != nullptr,
                says::topicMapWithoutClient);
  requireSwitch(check, "logging_control", p.logging_control);
  check.print("logging_control={0}, ", p.logging_control);
  const std::int32_t mostUnacked = instance.config.MaxMemoryAllowedKBytes / 2;
  check.require(within(p.unacked_data_kbytes, 0, mostUnacked), says::unackedDataNotValid,
                "unacked_data_kbytes", p.unacked_data_kbytes, "0", "vyrTConfig.MaxMemoryAllowedKBytes/2",
                mostUnacked);
  check.print("unacked_data_kbytes={0}, ", p.unacked_data_kbytes);
}

// ---- Destinations ----

std::int32_t faultPolicyOf(const vyrShmInfo& info, std::int32_t version) {
  return version >= versionWithFaultPolicy ? info.fault_detection_policy : 0;
}

std::int32_t singleSenderOf(const vyrShmInfo& info) {
  return info.header.api_version >= versionWithSingleSender && info.header.marker == VYR_STRUCT_MARKER
             ? info.single_sender
             : 0;
}

bool checkSegment(ParameterCheck& check, const Parameters& p, const vyrTxDestination* destination) {
  const vyrShmInfo* info = destination == nullptr                ? p.shm_info
                           : destination->use_shared_memory != 0 ? destination->shm_info
                                                                 : nullptr;
  if (!check.require(info != nullptr, says::shmInfoMissing)) return false;
  if (!checkShmInfo(*info, p.header.api_version, "shm_info->", check.logger())) return false;
  check.print(
      "dest_address(shm_info)=[is_unicast={0} size={1} name={2} fault_detection_policy={3} "
      "single_sender={4}], ",
      info->is_unicast, info->size, textOf(info->name), faultPolicyOf(*info, p.header.api_version),
      singleSenderOf(*info));
  return true;
}

bool checkAddress(ParameterCheck& check, const VyrTxInstance& instance,
                  const char (&address)[VYR_HOSTNAME_STR_LEN], std::int32_t dataPort,
                  std::int32_t repairPort) {
  const std::size_t length = strnlen(address, sizeof address);
  if (!check.require(length > 0 && length < sizeof address, says::addressLengthNotValid, length,
                     sizeof address - 1))
    return false;
  check.print("dest_address={0}", textOf(address));
  if (!check.require(!instance.onRawIp() || dataPort <= 0 || repairPort <= 0 || dataPort == repairPort,
                     says::portsDifferOnRawIp, dataPort, repairPort))
    return false;
  check.require(dataPort <= UINT16_MAX, says::dataPortNotValid, dataPort, 0, UINT16_MAX);
  check.require(repairPort <= UINT16_MAX, says::repairPortNotValid, repairPort, 0, UINT16_MAX);
  if (!check.passed()) return false;
  if (!check.require(instance.config.DataPort > 0 || dataPort > 0, says::dataPortMissing)) {
    check.require(repairPort > 0, says::repairPortMissing);
    return false;
  }
  check.print(", dest_data_port={0}, dest_repair_port={1}", dataPort, repairPort);
  return true;
}

}  // namespace

bool checkTopicName(const Parameters& parameters, Logger logger) {
  const std::size_t length = strnlen(parameters.topic_name, longestTopicName + 1);
  ParameterCheck check(logger, {});
  return check.require(length > 0, says::topicNameEmpty) &&
         check.require(length <= longestTopicName, says::topicNameTooLong, length, longestTopicName);
}

bool checkShmInfo(const vyrShmInfo& info, std::int32_t version, const char* prefix, Logger logger) {
  ParameterCheck check(logger, {});
  const auto require = [&](const char* name, std::int32_t value, std::int32_t highest) {
    return check.require(within(value, 0, highest), says::valueOutOfRange, std::string(prefix) + name, value,
                         0, highest);
  };
  return require("fault_detection_policy", faultPolicyOf(info, version), 2) &&
         require("single_sender", singleSenderOf(info), 1);
}

bool check_tx_topic_destination(const VyrTxInstance& instance, const Parameters& p,
                                const vyrTxDestination* destination, const VyrLogRecord& record) {
  ParameterCheck check(instance.logger(), record);
  if (destination == nullptr &&
      (hasDestinationList(p) ||
       !check.require(instance.config.networkInterfacesLength <= 0, says::destinationInfoMissing)))
    return false;

  const bool sharedMemory =
      p.transport == VYR_TRANSPORT_SHM || (hasDestinationList(p) && destination->use_shared_memory != 0);
  const bool passed =
      sharedMemory ? checkSegment(check, p, destination)
      : destination != nullptr
          ? checkAddress(check, instance, destination->dest_address, destination->dest_data_port,
                         destination->dest_repair_port)
          : checkAddress(check, instance, p.dest_address, p.dest_data_port, p.dest_repair_port);
  if (passed && p.transport == VYR_TRANSPORT_MBU_LB)
    check.print(", lb_partition_id={0}", destination->lb_partition_id);
  return passed;
}

bool check_tx_topic_params(const VyrTxInstance& instance, const Parameters& p) {
  ParameterCheck check(instance.logger(),
                       VyrLogRecord(instance.logger(), Level::information, says::topicRecord));
  check.print("The VYR transmitter topic is being created using the following configuration: [");
  checkModes(check, p);
  checkCombinations(check, instance, p);
  checkHistory(check, instance, p);
  checkNameAndTimes(check, p);
  checkCredentials(check, p);
  check.print("app_controlled_batch={0}, ", p.app_controlled_batch);
  checkAckers(check, p);
  checkServices(check, instance, p);
  if (p.tmap_level == TWBCM_TMAP_DISABLED && !hasDestinationList(p))
    check.include(check_tx_topic_destination(instance, p, p.destination_info, check.record()));
  check.print("]");
  return check.passed();
}

}  // namespace kx::twb::tx
