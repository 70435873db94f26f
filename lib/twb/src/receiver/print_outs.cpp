/*
 * Writes the receiver's configuration to the log when an instance or a topic is created, and when
 * creating an instance fails. Each public printer opens one VyrLogRecord and passes it to helpers
 * that add their part, so the order of the calls is the order of the text. Placeholders are
 * numbered anew in each call, so a value added in the middle of a call shifts the numbers behind
 * it. Two small helpers supply the system description and the text of an error code.
 */
#include "lib/twb/src/receiver/print_outs.h"

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::rx {
namespace {

// A created and a failed instance are both logged at status level, and the record number tells
// them apart.
constexpr std::uint32_t instanceRecord = 11001, failedInstanceRecord = 11453;
constexpr std::uint32_t topicParametersRecord = 15001, createdTopicRecord = 15063;

// For pointers where the log needs to show only whether they were set.
int presence(bool present) {
  return present ? 1 : 0;
}

// ---- Basic configuration ----

void printInterfaces(const VyrLogRecord& record, const RxConfig& config) {
  // Without configured interfaces nothing is printed here; printNetworkPort makes the same test
  // and then names the interface with each unicast port instead.
  if (!config.hasConfiguredInterfaces()) return;
  // The length comes from the basic configuration and the list below from config.interfaces, so
  // the length is printed even when there is no list to follow it.
  vyr_log_text(record, "networkInterfacesLength={0}, ", config.basic.networkInterfacesLength);
  if (config.interfaces.empty()) return;
  vyr_log_text(record, "networkInterfaces=[ ");
  for (const RxInterface& interface : config.interfaces)
    vyr_log_text(record, "(net_if_id={0} protocol={1} network_interface={2} is_bond={3})", interface.id,
                 interface.protocol, interface.text, interface.isBond);
  vyr_log_text(record, "], ");
}

void printNetworkPort(const VyrLogRecord& record, const RxConfig& config, const PortEntry& entry) {
  const vyrPort& port = entry.port;
  // port_number is what was asked for and assigned_port what add_rx_socket stored after opening.
  // An open port with port_number=0 and no valid range can thus show assigned_port=35012, out of
  // the default 35000 to 60000.
  vyr_log_text(record, " assigned_port={0} port_number={1} port_range_low={2} port_range_high={3}",
               port.assigned_port, port.port_number, port.port_range_low, port.port_range_high);
  // The identifiers refer to the net_if_id values that printInterfaces wrote earlier in the same
  // record. A multicast port without configured interfaces prints neither form; its interface is
  // the MulticastInterface at the end of printBasic.
  if (config.hasConfiguredInterfaces()) {
    vyr_log_text(record, " primary_if_id={0}, backup_if_id={1} ", port.primary_if_id, port.backup_if_id);
  } else if (port.type == VYR_PORT_TYPE_UNICAST) {
    vyr_log_text(record, " networkInterface={0}", port.networkInterface);
    if (entry.backupInterface) vyr_log_text(record, " backupInterface={0}", *entry.backupInterface);
  }
}

void printPort(const VyrLogRecord& record, const RxConfig& config, const PortEntry& entry) {
  const vyrPort& port = entry.port;
  vyr_log_text(record, "(type={0} priority={1}", port.type, port.priority);
  // The segment is optional and is read only when the entry has one.
  if (entry.segment)
    vyr_log_text(record, " shm_info=[is_unicast={0} size={1} name={2} fault_detection_policy={3}]",
                 entry.segment->is_unicast, entry.segment->size, entry.segment->name,
                 entry.segment->fault_detection_policy);
  // Port numbers and interfaces mean nothing for shared memory, so that part is left out.
  if (port.type != VYR_PORT_TYPE_SHM) printNetworkPort(record, config, entry);
  vyr_log_text(record, " port_id={0} poll_micro={1} poll_policy={2} port_thread_policy={3}) ", port.port_id,
               port.poll_micro, port.poll_policy, port.port_thread_policy);
  vyr_log_text(record, ") ");
}

// Shared by the printers for a created and for a failed instance, so a change here shows in both
// records.
void printBasic(const VyrLogRecord& record, const RxConfig& config) {
  const vyrRConfig& basic = config.basic;
  vyr_log_text(record,
               "Basic configuration parameters are: Protocol={0}, IPVersion={1}, DataPort={2}, LogLevel={3}, "
               "SocketBufferSize={4}, ",
               basic.Protocol, basic.IPVersion, basic.DataPort, basic.LogLevel, basic.SocketBufferSizeKBytes);
  printInterfaces(record, config);
  vyr_log_text(record, "UdpPortsLength={0}, ", basic.UdpPortsLength);
  // The brackets appear only with at least one entry. Free slots, with port_id=0, are listed as
  // well and are included in UdpPortsLength.
  if (!config.ports.empty()) {
    vyr_log_text(record, "UdpPorts=[ ");
    for (const PortEntry& entry : config.ports) printPort(record, config, entry);
    vyr_log_text(record, "], ");
  }
  // on_event is shown as 1 or 0, whereas the topic printers show the addresses of their callbacks.
  vyr_log_text(record,
               "MulticastLoop={0}, MaxMemoryAllowed={1}, Nparams={2}, on_event={3}, MulticastInterface={4}, "
               "AdvanceConfigFile={5}. ",
               basic.MulticastLoop, basic.MaxMemoryAllowedKBytes, basic.Nparams,
               presence(basic.on_event != nullptr), textOf(basic.MulticastInterface),
               textOf(basic.AdvanceConfigFile));
}

// ---- Advanced configuration ----

LogArgument argumentOf(const Setting& setting) {
  // A Setting is unwrapped to its plain value. As this overload is not a template, it wins over
  // the one below for a Setting.
  return setting.get();
}
// Takes everything that is not a Setting, such as sizes and Hex values, and relies on its implicit
// conversion to LogArgument.
template <typename Other>
LogArgument argumentOf(const Other& other) {
  return other;
}

// Lets the printers below mix settings and plain values without writing get() for each. The pack
// is expanded in order, so the first value after the text fills {0}, the second {1}, and so on.
template <typename... Values>
void print(const VyrLogRecord& record, std::string_view text, const Values&... values) {
  vyr_log_text(record, text, argumentOf(values)...);
}

void printThreadsAndQueues(const VyrLogRecord& record, const RxAdvanced& a, const RxSizes& sizes) {
  print(record,
        "Advanced configuration parameters are: NumExthreads={0}, NumMAthreads={1}, UseNoMA={2}, "
        "ThreadPriority={3}, ThreadAffinity={4}, ThreadStackSize={5}, ",
        a.NumExthreads, a.NumMAthreads, a.UseNoMA, a.ThreadPriority, Hex(a.ThreadAffinity),
        a.ThreadStackSize);
  // RecvPacketSize is the setting as it stands, while recvBuffsQsize is already a derived size.
  // printDerivedSizes repeats the first label with a different value.
  print(record, "RecvPacketSize={0}, recvBuffsQsize={1}, nackQsize={2}, evntQsize={3}, rsrvQsize={4}, ",
        a.RecvPacketSize, sizes.maxPackets, a.nackQsize, a.evntQsize, a.rsrvQsize);
  // The SocketBufferSize here is the UDP send buffer setting. printBasic uses the same label for
  // SocketBufferSizeKBytes, so the record holds the label twice with separate sources.
  print(record,
        "fragQsize={0}, packQsize={1}, SocketBufferSize={2}, HeartbeatTimeout={3}, BaseWaitMili={4}, ",
        a.fragQsize, a.packQsize, a.UdpSendSocketBufferSizeKbyte, a.HeartbeatTimeout, a.BaseWaitMili);
  print(record,
        "LongWaitMili={0}, BaseWaitNano={1}, LongWaitNano={2}, SnapShotCycle={3}, PrintStreamInfo_rx={4}, ",
        a.LongWaitMili, a.BaseWaitNano, a.LongWaitNano, a.SnapShotCycle, a.PrintStreamInfo_rx);
  print(record,
        "MemoryCrisisCycle={0}, MemoryAlertPctHi={1}, MemoryAlertPctLo={2}, NackGenerCycle={3}, "
        "TaskTimerCycle={4}, ",
        a.MemoryCrisisCycle, a.MemoryAlertPctHi, a.MemoryAlertPctLo, a.NackGenerCycle, a.TaskTimerCycle);
}

void printRepair(const VyrLogRecord& record, const RxAdvanced& a) {
  print(record,
        "NackTimeoutBOF={0}, NackTimeoutNCF={1}, NackTimeoutData={2}, NackTimeoutEvent={3}, "
        "NackRetriesNCF={4}, ",
        a.NackTimeoutBOF, a.NackTimeoutNCF, a.NackTimeoutData, a.NackTimeoutEvent, a.NackRetriesNCF);
  print(record,
        "NackRetriesData={0}, MaxNacksPerCycle={1}, MaxSqnPerNack={2}, MaxNackRetries={3}, "
        "NackRetryInterval={4}, SyncEventLevel={5}, ",
        a.NackRetriesData, a.MaxNacksPerCycle, a.MaxSqnPerNack, a.MaxNackRetries, a.NackRetryInterval,
        a.SyncEventLevel);
  // TcpBindRetryTime is the value that openListener passes on as bindRetryMilli.
  print(record, "TcpReuseAddress={0}, TcpBindRetryTime={1}, ThreadTerminationTimeoutMilli={2} ",
        a.TcpReuseAddress, a.TcpBindRetryTime, a.ThreadTerminationTimeoutMilli);
  print(record,
        "MaxNackTime={0}, MaxNackGap={1}, MaxRepairRequestRate={2}, NackAlertRateHi={3}, "
        "NackAlertRateLo={4}, MbuFilterMcastAddr={5} ",
        a.MaxNackTime, a.MaxNackGap, a.MaxRepairRequestRate, a.NackAlertRateHi, a.NackAlertRateLo,
        a.MbuFilterMcastAddr);
}

void printSocketsAndLog(const VyrLogRecord& record, const RxAdvanced& a) {
  // These are the requested sizes in KB, not what a socket got. A UdpRecvSocketBufferSizeKbyte of
  // 1024 is asked for as 1048576 bytes, and logBufferSizes reports the size in effect for each
  // port.
  print(
      record,
      "UdpRecvSocketBufferSizeKbyte={0}, IbRecvSocketBufferSizeKbyte={1}, TcpRecvSocketBufferSizeKbyte={2}, "
      "UdpSendSocketBufferSizeKbyte={3}, IbSendSocketBufferSizeKbyte={4}, TcpSendSocketBufferSizeKbyte={5}",
      a.UdpRecvSocketBufferSizeKbyte, a.IbRecvSocketBufferSizeKbyte, a.TcpRecvSocketBufferSizeKbyte,
      a.UdpSendSocketBufferSizeKbyte, a.IbSendSocketBufferSizeKbyte, a.TcpSendSocketBufferSizeKbyte);
  // The two polling values hold for the instance, and setPolling may pass over them for a port. A
  // port printed with poll_micro=20 keeps its 20 even if RecvPacketPollMicro is 50. LogLevel is
  // the advanced setting, apart from the one in printBasic.
  print(record,
        "EnableMulticastNacks={0}, MaxMulticastNackRate={1}, RecvPacketNpoll={2}, RecvPacketPollMicro={3}, "
        "UseJoinRefCount={4}, MaxTopicsPerInstance={5}, LogLevel={6}, LogFile={7}, ",
        a.EnableMulticastNacks, a.MaxMulticastNackRate, a.RecvPacketNpoll, a.RecvPacketPollMicro,
        a.UseJoinRefCount, a.MaxTopicsPerInstance, a.LogLevel, a.LogFile);
  print(record, " MonSampleRate={0}. ", a.MonSampleRate);
  print(record, "DWTLevel={0}, DWTCluster={1}, RejectedStreamTimeout={2}. ", a.DWTLevel, a.DWTCluster,
        a.RejectedStreamTimeout);
  print(record, "ExtMonLib={0}, ExtMonCfg={1}. ", a.ExtMonLib, a.ExtMonCfg);
}

void printDerivedSizes(const VyrLogRecord& record, const RxAdvanced& a, const RxSizes& sizes) {
  // RecvPacketSize here is the memory for one packet: the vyrRxPacket structure plus the receive
  // size. With a structure of 200 bytes and a receive size of 9000 it reads 9200. MaxMemoryAllowed
  // is in bytes, while printBasic gives its value of that name in KB.
  print(record,
        "Internal configuration parameters are: RecvPacketSize={0}, MaxMemoryAllowed={1}, "
        "MaxPacketsAllowed={2}, MaxSqnPerNack={3}, recvBuffsQsize={4}, ",
        sizeof(vyrRxPacket) + sizes.receiveSize, sizes.maxMemoryBytes, sizes.maxPackets, a.MaxSqnPerNack,
        sizes.maxPackets);
  // sizes.maxPackets stands behind recvQsize here and behind MaxPacketsAllowed and recvBuffsQsize
  // above, so these three cannot differ. nackQsize likewise fills two labels.
  print(record,
        "nackStrucQsize={0}, evntStrucQsize={1}, nackQsize={2}, recvQsize={3}, rsrvQsize={4}, fragQsize={5}.",
        a.nackQsize, a.evntStrucQsize, a.nackQsize, sizes.maxPackets, a.rsrvQsize, a.fragQsize);
}

}  // namespace

// Only the operating system's description is looked up. The 64, "poll()" and "mutexlock" are fixed
// text, so they have to be edited here if the build or the waiting method changes.
std::string systemDescription() {
  return formatted("%s, mode: %dbit, Using %s %s", vyr_os_description(), 64, "poll()", "mutexlock");
}

std::string errorText(int code) {
  // The buffer's size goes along with the call, which bounds the text to 256 bytes. The conversion
  // to std::string reads up to the first zero byte, so vyr_error_text has to terminate what it
  // writes.
  char text[256];
  vyr_error_text(code, text, sizeof text);
  return text;
}

void print_rx_instance(const VyrRxInstance& instance) {
  const VyrLogRecord record(instance.logger, Level::status, instanceRecord);
  // Returns before the system description and the hex identifier are built, so a record that is
  // not wanted costs little.
  if (!record) return;
  const vyrRConfig& basic = instance.config.basic;
  vyr_log_text(record, "VYR Version: {0}|{1}, OS Info: {2} ", buildIdentifier, KX_VERSION,
               systemDescription());
  // The identifier is raw bytes, so it is passed with its size and printed as hex.
  vyr_log_text(record, "VYR Receiver instance ({0} {1} {2}) was created on {3} {4}. ", instance.name,
               instance.slot, to_hex_string(instance.id.data(), instance.id.size()), instance.hostName,
               instance.hostAddress);
  printBasic(record, instance.config);
  vyr_log_text(record, "p2pId_length={0}, p2pId={1}, ", basic.p2pId_length, Hex(basic.p2pId));
  vyr_log_text(
      record,
      "ackFeedback={0}, nackFeedback={1}, instanceName={2}, twbcm_params={3}, suspend_on_startup={4}, ",
      basic.ackFeedback, basic.nackFeedback, instance.name, presence(basic.twbcm_params != nullptr),
      basic.suspend_on_startup);
  // The advanced part follows the basic one in four pieces. The last of them prints the values
  // computed from the settings, so asked and derived values can be compared within one record.
  printThreadsAndQueues(record, instance.advanced, instance.sizes);
  printRepair(record, instance.advanced);
  printSocketsAndLog(record, instance.advanced);
  printDerivedSizes(record, instance.advanced, instance.sizes);
}

// Runs while a creation is already failing, possibly for lack of memory, and building the strings
// allocates. The try block spans the whole function, so std::bad_alloc ends in a log message;
// another exception would meet noexcept and end the program.
void print_rx_instance_failure(const VyrRxInstance& instance) noexcept try {
  const VyrLogRecord record(instance.logger, Level::status, failedInstanceRecord);
  if (!record) return;
  const vyrRConfig& basic = instance.config.basic;
  vyr_log_text(record, "VYR Rx: Instance= {0}, Version= {1}|{2}, OS Info= {3} ", instance.slot,
               buildIdentifier, KX_VERSION, systemDescription());
  // Only the basic configuration is printed after a failure. The advanced settings and the derived
  // sizes do not appear in this record.
  printBasic(record, instance.config);
  vyr_log_text(
      record, "ackFeedback={0}, nackFeedback{1}, instanceName={2}, twbcm_params={3}, suspend_on_startup={4}.",
      basic.ackFeedback, basic.nackFeedback, instance.name, presence(basic.twbcm_params != nullptr),
      basic.suspend_on_startup);
} catch (const std::bad_alloc&) {
  logAllocationFailure(instance.logger, "print_rx_instance_failure");
}

// Needs nothing but the parameters, so it can run before the topic exists. printCreatedTopic is
// its counterpart for the finished topic.
void print_rx_topic_params(const vyrRxTopicParameters& p, Logger logger) {
  const VyrLogRecord record(logger, Level::information, topicParametersRecord);
  vyr_log_text(record, "The VYR receiver topic is being created using the following configuration:");
  vyr_log_text(record, " RxTopicParams: name={0}, ", textOf(p.topic_name));
  vyr_log_text(record, "reliability={0}, brisk_lane_mode={1}, ", p.reliability_level, p.brisk_lane_mode);
  // Callbacks are printed through addressOf and the user pointers through Hex, so the log shows
  // which function and which user data were given, not just that they were set.
  vyr_log_text(record, "accept_stream={0}, accept_user={1}, on_event={2}, event_user={3}, ",
               addressOf(p.accept_stream), Hex(p.accept_user), addressOf(p.on_event), Hex(p.event_user));
  vyr_log_text(record, "on_message={0}, on_packet={1}, on_data={2}, user={3}, ", addressOf(p.on_message),
               addressOf(p.on_packet), addressOf(p.on_data), Hex(p.user));
  vyr_log_text(
      record,
      "enable_msg_properties={0}, notify_per_packet={1}, goback_time_milli={2}, max_pending_packets={3}, ",
      p.enable_msg_properties, p.notify_per_packet, p.goback_time_milli, p.max_pending_packets);
  vyr_log_text(record, "max_queueing_time_milli={0}, stream_join_backtrack={1}, filter_by_stream_mode={2}, ",
               p.max_queueing_time_milli, p.stream_join_backtrack, p.filter_by_stream_mode);
  vyr_log_text(record, "app_level_ack={0}, ackFeedback={1}, nackFeedback={2}, mandatory_acker={3}, ",
               p.app_level_ack, p.ackFeedback, p.nackFeedback, p.mandatory_acker);
  vyr_log_text(record, "tmap_level={0}, tmap_unicast_only={1}, msg_sqn_policy={2}, mslj_pos_size={3}, ",
               p.tmap_level, p.tmap_unicast_only, p.msg_sqn_policy, p.mslj_pos_size);
  // The pointer itself is printed in either case, so a topic without a selector is still visible
  // as such.
  vyr_log_text(record, "msg_selector={0}", Hex(p.msg_selector));
  // The selector's fields are read only when there is one; a null pointer ends the record with the
  // line above.
  if (const vyrMsgSelector* selector = p.msg_selector)
    vyr_log_text(
        record,
        " (msg_selector.selector={0}, msg_selector.app_filters={1},msg_selector.all_props_filter={2}, "
        "msg_selector.all_props_user={3},msg_selector.app_filters_length={4})",
        selector->selector, Hex(selector->app_filters), addressOf(selector->all_props_filter),
        Hex(selector->all_props_user), selector->app_filters_length);
}

void printCreatedTopic(const vyrRxTopic& topic, Logger logger) {
  const VyrLogRecord record(logger, Level::information, createdTopicRecord);
  // Reads the parameters kept in the topic, not those the caller passed in. The selector, the tmap
  // settings and max_pending_packets' neighbours such as enable_msg_properties are not all
  // repeated here.
  const vyrRxTopicParameters& p = topic.parameters;
  vyr_log_text(record,
               "The VYR topic receiver ({0} | {1}) has been created using the following configuration: "
               "reliability={2}, brisk_lane_mode={3}, accept_stream={4}, accept_user={5}, on_event={6}, "
               "event_user={7}, on_message={8}, on_packet={9}, ",
               topic.name, topic.objectName, p.reliability_level, p.brisk_lane_mode,
               addressOf(p.accept_stream), Hex(p.accept_user), addressOf(p.on_event), Hex(p.event_user),
               addressOf(p.on_message), addressOf(p.on_packet));
  // ezPass shows filter_by_stream_mode, which print_rx_topic_params prints under the field's own
  // name. Anyone comparing the two records has to match these labels.
  vyr_log_text(record,
               "on_data={0}, user={1}, notify_per_packet={2}, goback_time_milli={3}, "
               "max_pending_packets={4}, max_queueing_time_milli={5}, stream_join_backtrack={6}, "
               "ackFeedback={7}, nackFeedback={8}, ezPass={9}, logging_control={10}",
               addressOf(p.on_data), Hex(p.user), p.notify_per_packet, p.goback_time_milli,
               p.max_pending_packets, p.max_queueing_time_milli, p.stream_join_backtrack, p.ackFeedback,
               p.nackFeedback, p.filter_by_stream_mode, p.logging_control);
}

}  // namespace kx::twb::rx
