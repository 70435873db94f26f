/*
 * Converts topic-map entries and their destinations between records in memory and the blocks of a
 * packet. Plain numbers are driven by tables that serve reading and writing alike, while buffers,
 * partitions and shared-memory details have code of their own. The entry's topic type picks the
 * transmitter's or the receiver's form, and a marker at the head of each later topic block tells
 * whether its fields follow. The functions share no state except the record itself: the first
 * destination block sets the flag, kind and shared-memory details on which the last one depends,
 * so the blocks must be handled in order.
 */
#include "lib/twb/src/coordination/topic_map_codec.h"

#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/coordination/topic_map_codec_messages.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

using namespace codec_messages;
using Params = twbCMTmapParams;

constexpr std::int32_t highestSingleProtocol = 9999;

// ---- Runs of numbers, which have one order in both directions ----

enum Width { byte, word };

// One row of a table: which parameter travels, and in how many bytes. A row that names no width
// takes four.
struct Number {
  std::int32_t Params::*member;
  Width width = word;
};
using Numbers = std::span<const Number>;

// The order of the rows is the order in the packet. Moving, adding or widening a row changes
// reading and writing together, but also what the other side must expect. With the protocol byte
// in front, a base block has 7 bytes for a transmitter and 5 for a receiver.
constexpr Number baseOfBoth[] = {
    {&Params::reliability, byte}, {&Params::brisk_lane_mode, byte}, {&Params::enable_msg_properties, byte}};
constexpr Number baseOfReceiver[] = {{&Params::filter_by_stream_mode, byte}};
constexpr Number baseOfTransmitter[] = {
    {&Params::transport, byte}, {&Params::feedback_mode, byte}, {&Params::mbu_ipver, byte}};

constexpr Number receiver2400[] = {{&Params::goback_time_milli}, {&Params::stream_join_backtrack},
                                   {&Params::app_level_ack},     {&Params::ackFeedback},
                                   {&Params::nackFeedback},      {&Params::mandatory_acker},
                                   {&Params::msg_sqn_policy}};
// Thirteen words and two bytes, so 54 bytes. The two buffers of variable length are no part of the
// table and come after its last row.
constexpr Number transmitter2400[] = {{&Params::is_late_join, byte},
                                      {&Params::heartbeat_timeout_milli},
                                      {&Params::heartbeat_interval_milli},
                                      {&Params::ack_timeout_milli},
                                      {&Params::ack_interval_milli},
                                      {&Params::ack_probe_milli},
                                      {&Params::max_ack_retries},
                                      {&Params::history_size_packets},
                                      {&Params::history_time_milli},
                                      {&Params::handshake_timeout_milli},
                                      {&Params::single_source_tier_topic, byte},
                                      {&Params::num_ackers},
                                      {&Params::num_mandatory_ackers},
                                      {&Params::fast_ack_notification},
                                      {&Params::tx_message_number}};

constexpr Number receiver2500[] = {
    {&Params::durable}, {&Params::position_update_interval_ms}, {&Params::position_update_interval_pckts}};

constexpr Number receiver2603[] = {{&Params::logging_control}};
// Both forms begin with the same word; a transmitter's has a second one, so the block's fields
// take 8 bytes instead of 4.
constexpr Number transmitter2603[] = {{&Params::logging_control}, {&Params::unacked_data_kbytes}};

// The byte is taken as signed, so that 0xFF becomes -1 and not 255.
std::int32_t readByte(PacketReader& in) {
  return static_cast<std::int8_t>(in.u8());
}
std::int32_t readWord(PacketReader& in) {
  return static_cast<std::int32_t>(in.u32());
}
// Only the low eight bits travel. Values from -128 to 127 come back unchanged through readByte,
// but 128 would return as -128.
void writeByte(PacketWriter& out, std::int32_t value) {
  out.u8(static_cast<std::uint8_t>(value));
}
void writeWord(PacketWriter& out, std::int32_t value) {
  out.u32(static_cast<std::uint32_t>(value));
}

// Nothing is checked between the fields. The callers ask the reader once at the end whether the
// message was long enough.
void readNumbers(PacketReader& in, Params& params, Numbers numbers) {
  for (const auto& [member, width] : numbers) params.*member = width == byte ? readByte(in) : readWord(in);
}
void writeNumbers(PacketWriter& out, const Params& params, Numbers numbers) {
  for (const auto& [member, width] : numbers) (width == byte ? writeByte : writeWord)(out, params.*member);
}

Numbers byType(const twbCMTmapEntry& entry, Numbers ofTransmitter, Numbers ofReceiver) {
  return entry.isTransmitter() ? ofTransmitter : ofReceiver;
}

// ---- Other fields ----

// These two give true when the block's fields follow.
bool readMarker(twbCMTmapEntry& entry, PacketReader& in) {
  // Each topic block overwrites the same marker, so afterwards the entry holds that of the block
  // read last. Whether an earlier block was full is kept only in the flags under `received`.
  entry.marker = readWord(in);
  return entry.marker == tmapMarkerFull;
}
bool writeMarker(const twbCMTmapEntry& entry, PacketWriter& out) {
  // The entry has a single marker, so every topic block written from it carries the same one.
  writeWord(out, entry.marker);
  return entry.marker == tmapMarkerFull;
}

// A 16-bit length comes first, then that many bytes. Whatever the buffer held before is replaced,
// also by an empty one.
void readBuffer(PacketReader& in, std::vector<std::uint8_t>& buffer) {
  const Bytes bytes = in.bytes(in.u16());
  buffer.assign(bytes.begin(), bytes.end());
}
void writeBuffer(PacketWriter& out, const std::vector<std::uint8_t>& buffer) {
  writeShortText(out, {reinterpret_cast<const char*>(buffer.data()), buffer.size()});
}

// The result is built in a local and moved into the parameters only at the end, so a refusal
// leaves no half-filled partition list there.
bool readLoadBalancing(PacketReader& in, Params& params) {
  twbCMTmapLBParams balancing;
  balancing.pending_qsize = readWord(in);
  balancing.history_qsize = readWord(in);
  balancing.histclean_policy = in.u16();
  const std::size_t count = in.u16();
  // The count comes from the message and may be as high as 65535, so it is tested before any
  // memory is taken for it. This also bounds the loop when the message ends early.
  if (count > mostMapPartitions) return false;
  balancing.partitions.resize(count);
  for (twbCMTmapPartition& partition : balancing.partitions) {
    partition.partition_id = readWord(in);
    partition.topic_name = readShortText(in);
    if (partition.topic_name.size() > longestMapText) return false;
    partition.type = in.u16();
    partition.window_size = readWord(in);
  }
  params.lb_params = std::move(balancing);
  return true;
}

void writeLoadBalancing(PacketWriter& out, const twbCMTmapLBParams& balancing) {
  writeWord(out, balancing.pending_qsize);
  writeWord(out, balancing.history_qsize);
  out.u16(static_cast<std::uint16_t>(balancing.histclean_policy));
  // The count has 16 bits, so the list must not exceed 65535 partitions, or the number would not
  // match the entries that follow.
  out.u16(static_cast<std::uint16_t>(balancing.partitions.size()));
  for (const twbCMTmapPartition& partition : balancing.partitions) {
    writeWord(out, partition.partition_id);
    // A longer name is cut without notice, so the receiving side sees only its beginning.
    writeShortText(out, std::string_view(partition.topic_name).substr(0, longestSentTopicName));
    out.u16(static_cast<std::uint16_t>(partition.type));
    writeWord(out, partition.window_size);
  }
}

bool readSharedMemory(PacketReader& in, vyrShmInfo& info) {
  // The header does not travel. It is filled in here, because the structure would otherwise lack
  // its version and marker.
  info.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  info.is_unicast = readByte(in);
  info.size = readWord(in);
  const std::string_view name = readShortText(in);
  copyText(info.name, name);
  info.fault_detection_policy = readByte(in);
  // The length is judged last, when the name and the policy are already stored, so the record must
  // not be used after false.
  return name.size() <= longestMapText;
}

void writeSharedMemory(PacketWriter& out, const vyrShmInfo& info) {
  writeByte(out, info.is_unicast);
  writeWord(out, info.size);
  writeShortText(out, textOf(info.name));
  writeByte(out, info.fault_detection_policy);
}

// Both conditions count: a shared-memory port without details is written in the interface form.
// The two destination writers share this test, so that their blocks agree on the form.
bool hasSharedMemoryForm(const twbCMTmapDest& dest) {
  return dest.kind == VYR_PORT_TYPE_SHM && dest.shm_info;
}

// ---- Trace ----

VyrLogRecord recordFor(Logger logger, const LogMessage& message) {
  return {logger, message.level, message.number};
}

// The two buffers may be secrets, and are shown by their addresses.
void traceTransmitter2400(Logger logger, const LogMessage& message, const char* rest, const Params& p) {
  // One record serves both parts of the text: the first ten values belong to the message, the
  // other nine to `rest`. A changed argument needs the matching change in that text.
  const VyrLogRecord record = recordFor(logger, message);
  vyr_log_text(record, message.text, p.is_late_join, p.heartbeat_timeout_milli, p.heartbeat_interval_milli,
               p.ack_timeout_milli, p.ack_interval_milli, p.ack_probe_milli, p.max_ack_retries,
               p.history_size_packets, p.history_time_milli, p.handshake_timeout_milli);
  vyr_log_text(record, rest, p.single_source_tier_topic, p.num_ackers, p.num_mandatory_ackers,
               p.fast_ack_notification, p.authentication_message.size(), Hex(p.authentication_message.data()),
               p.p2pId.size(), Hex(p.p2pId.data()), p.tx_message_number);
}

void traceReceiver2400(Logger logger, const LogMessage& message, const Params& p) {
  if (!vyr_log_is_enabled(logger, message)) return;
  vyr_log(logger, message, p.goback_time_milli, p.stream_join_backtrack, p.app_level_ack, p.ackFeedback,
          p.nackFeedback, p.mandatory_acker, p.msg_sqn_policy);
}

void trace2500(Logger logger, const twbCMTmapEntry& entry, const LogMessage& ofTransmitter,
               const LogMessage& ofReceiver) {
  const Params& p = entry.params;
  if (!entry.isTransmitter())
    return vyr_log_text(recordFor(logger, ofReceiver), ofReceiver.text, p.durable,
                        p.position_update_interval_ms, p.position_update_interval_pckts);
  // The text is logged in pieces under one record: the start, the load balancing if there is any,
  // and the closing bracket.
  const VyrLogRecord record = recordFor(logger, ofTransmitter);
  vyr_log_text(record, ofTransmitter.text, p.use_direct_send);
  if (p.lb_params)
    vyr_log_text(record, loadBalancing, p.lb_params->pending_qsize, p.lb_params->history_qsize,
                 p.lb_params->histclean_policy, p.lb_params->partitions.size());
  vyr_log_text(record, "]");
}

void trace2603(Logger logger, const LogMessage& message, const Params& p) {
  // The unacknowledged amount is logged for receivers too, although their block does not carry it.
  // For them it shows what the record held before.
  vyr_log_text(recordFor(logger, message), message.text, p.logging_control, p.unacked_data_kbytes);
}

template <typename... Arguments>
void traceDestination(Logger logger, const LogMessage& message, const Arguments&... arguments) {
  if (vyr_log_is_enabled(logger, message)) vyr_log(logger, message, arguments...);
}

// The shared-memory details must be present, as they are dereferenced untested. The reader has
// just created them and the writer has asked hasSharedMemoryForm.
void traceSharedMemory(Logger logger, const LogMessage& message, const twbCMTmapDest& dest) {
  const vyrShmInfo& info = *dest.shm_info;
  traceDestination(logger, message, dest.protocol, dest.kind, dest.enable_standby, dest.probe_timeout_milli,
                   info.is_unicast, info.size, textOf(info.name), info.fault_detection_policy);
}

}  // namespace

// ---- The topic ----

bool twbcm_get_tmap_base_fields(twbCMTmapEntry& entry, PacketReader& in) {
  const std::int32_t protocol = readByte(in);
  // Zero and negative values count as several protocols. A byte of 0x80 or more reads as negative,
  // so it ends here as well.
  entry.protocol = protocol < 1 || protocol > highestSingleProtocol ? VYR_MULTI_PROTOCOL : protocol;
  readNumbers(in, entry.params, baseOfBoth);
  // The topic type must be set before this call, since it decides how many bytes are taken. A
  // wrong one would shift everything that follows.
  readNumbers(in, entry.params, byType(entry, baseOfTransmitter, baseOfReceiver));
  return in.ok();
}

void twbcm_set_tmap_base_fields(const twbCMTmapEntry& entry, PacketWriter& out) {
  // The low byte of the protocol goes out as it stands; the replacement of values out of range
  // happens only when reading.
  writeByte(out, entry.protocol);
  writeNumbers(out, entry.params, baseOfBoth);
  writeNumbers(out, entry.params, byType(entry, baseOfTransmitter, baseOfReceiver));
}

bool twbcm_get_2_4_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger) {
  entry.received.of2400 = readMarker(entry, in);
  // A block without fields is valid: it consists of the marker alone, and the parameters keep
  // their earlier values. Only a marker that could not be read makes this false.
  if (!entry.received.of2400) return in.ok();
  readNumbers(in, entry.params, byType(entry, transmitter2400, receiver2400));
  if (entry.isTransmitter()) {
    readBuffer(in, entry.params.authentication_message);
    readBuffer(in, entry.params.p2pId);
    traceTransmitter2400(logger, gotTransmitter2400, gotTransmitter2400Rest, entry.params);
  } else {
    traceReceiver2400(logger, gotReceiver2400, entry.params);
  }
  return in.ok();
}

void twbcm_set_2_4_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger) {
  // The marker goes out even when nothing follows it, because the other side reads one in any
  // case.
  if (!writeMarker(entry, out)) return;
  writeNumbers(out, entry.params, byType(entry, transmitter2400, receiver2400));
  if (!entry.isTransmitter()) return traceReceiver2400(logger, setReceiver2400, entry.params);
  writeBuffer(out, entry.params.authentication_message);
  writeBuffer(out, entry.params.p2pId);
  traceTransmitter2400(logger, setTransmitter2400, setTransmitter2400Rest, entry.params);
}

bool twbcm_get_2_5_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger) {
  entry.received.of2500 = readMarker(entry, in);
  if (!entry.received.of2500) return in.ok();
  if (entry.isTransmitter()) {
    entry.params.use_direct_send = readWord(in);
    // Without this, partitions from an earlier decoding would survive a message that brings none.
    entry.params.lb_params.reset();
    // The byte must be read first, as it tells whether load balancing follows. Any value but zero
    // means that it does.
    if (in.u8() != 0 && !readLoadBalancing(in, entry.params)) return false;
  } else {
    readNumbers(in, entry.params, receiver2500);
  }
  trace2500(logger, entry, gotTransmitter2500, gotReceiver2500);
  return in.ok();
}

void twbcm_set_2_5_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger) {
  // The answer is kept instead of acted on at once, because a transmitter's load balancing comes
  // before the fields that depend on it. A transmitter without a full marker and without
  // partitions thus writes five bytes, the marker and a zero; such a receiver writes the marker
  // only. When reading, use_direct_send stands before the load balancing, so this output cannot be
  // fed to twbcm_get_2_5_tmap_entry_fields.
  const bool full = writeMarker(entry, out);
  // The manager needs the partitions whether or not it may override the parameters.
  if (entry.isTransmitter()) {
    out.u8(entry.params.lb_params.has_value());
    if (entry.params.lb_params) writeLoadBalancing(out, *entry.params.lb_params);
  }
  if (!full) return;
  if (entry.isTransmitter())
    writeWord(out, entry.params.use_direct_send);
  else
    writeNumbers(out, entry.params, receiver2500);
  trace2500(logger, entry, setTransmitter2500, setReceiver2500);
}

bool twbcm_get_2_6_tmap_entry_fields(twbCMTmapEntry& entry, PacketReader& in, Logger logger) {
  entry.received.of2603 = readMarker(entry, in);
  if (!entry.received.of2603) return in.ok();
  // The type matters here too: reading a receiver's block with the transmitter's table would take
  // four bytes of whatever comes next.
  readNumbers(in, entry.params, byType(entry, transmitter2603, receiver2603));
  trace2603(logger, gotTopic2603, entry.params);
  return in.ok();
}

void twbcm_set_2_6_tmap_entry_fields(const twbCMTmapEntry& entry, PacketWriter& out, Logger logger) {
  if (!writeMarker(entry, out)) return;
  writeNumbers(out, entry.params, byType(entry, transmitter2603, receiver2603));
  trace2603(logger, setTopic2603, entry.params);
}

// ---- A destination ----

bool twbcm_get_2_4_dest_fields(twbCMTmapDest& dest, PacketReader& in, Logger logger) {
  dest.has_2400_fields = readByte(in);
  // With any value but 1 the block ends after this byte and the other fields stay as they were.
  // The stored flag also tells twbcm_get_2_6_dest_fields that it has nothing to read.
  if (dest.has_2400_fields != 1) return in.ok();
  dest.protocol = readWord(in);
  dest.kind = readWord(in);
  dest.enable_standby = readByte(in);
  dest.probe_timeout_milli = readWord(in);
  dest.priority = readWord(in);
  // The byte stands on the left so that it is consumed for every kind of port. Tested the other
  // way round, it would remain unread for other kinds and shift the interface numbers. A 1 with
  // another kind still means the interface form.
  if (in.u8() == 1 && dest.kind == VYR_PORT_TYPE_SHM) {
    // A fresh structure replaces any earlier one, so no old detail remains. The single-sender
    // value is not in this block; it comes with twbcm_get_2_6_dest_fields.
    if (!readSharedMemory(in, dest.shm_info.emplace())) return false;
    traceSharedMemory(logger, gotSharedMemoryDestination, dest);
  } else {
    // Details from an earlier decoding are dropped, since their presence is what marks the
    // shared-memory form later on.
    dest.shm_info.reset();
    dest.primary_if_id = readWord(in);
    dest.backup_if_id = readWord(in);
    traceDestination(logger, gotInterfaceDestination, dest.protocol, dest.kind, dest.enable_standby,
                     dest.probe_timeout_milli, dest.primary_if_id, dest.backup_if_id);
  }
  return in.ok();
}

void twbcm_set_2_4_dest_fields(const twbCMTmapDest& dest, PacketWriter& out, Logger logger) {
  writeByte(out, dest.has_2400_fields);
  if (dest.has_2400_fields != 1) return;
  writeWord(out, dest.protocol);
  writeWord(out, dest.kind);
  writeByte(out, dest.enable_standby);
  writeWord(out, dest.probe_timeout_milli);
  writeWord(out, dest.priority);
  // The flag and the branch below use the same test, so the byte always matches the fields behind
  // it.
  out.u8(hasSharedMemoryForm(dest));
  if (hasSharedMemoryForm(dest)) {
    writeSharedMemory(out, *dest.shm_info);
    traceSharedMemory(logger, setSharedMemoryDestination, dest);
  } else {
    writeWord(out, dest.primary_if_id);
    writeWord(out, dest.backup_if_id);
  }
}

void twbcm_set_dest_lb_partition_id(const twbCMTmapDest& dest, PacketWriter& out) {
  writeWord(out, dest.lb_partition_id);
}

void twbcm_set_dest_poll_micro(const twbCMTmapDest& dest, PacketWriter& out) {
  writeWord(out, dest.poll_micro);
}

bool twbcm_get_2_6_dest_fields(twbCMTmapDest& dest, PacketReader& in, Logger logger) {
  // This depends on the flag and the kind that twbcm_get_2_4_dest_fields stored, so that call must
  // come first on the same record.
  if (dest.has_2400_fields != 1) return in.ok();
  dest.poll_policy = readByte(in);
  dest.thread_policy = readByte(in);
  if (dest.kind == VYR_PORT_TYPE_SHM) {
    // It comes in the interface form too, where it means nothing.
    const std::int32_t singleSender = readByte(in);
    // The byte has been read in either form to keep the position in the message; without details
    // there is nowhere to store it.
    if (dest.shm_info) dest.shm_info->single_sender = singleSender;
    traceDestination(logger, gotSharedMemoryPolicies, singleSender, dest.poll_policy, dest.thread_policy);
  } else {
    traceDestination(logger, gotPolicies, dest.poll_policy, dest.thread_policy);
  }
  return in.ok();
}

void twbcm_set_2_6_dest_fields(const twbCMTmapDest& dest, PacketWriter& out, Logger logger) {
  if (dest.has_2400_fields != 1) return;
  writeByte(out, dest.poll_policy);
  writeByte(out, dest.thread_policy);
  // The single-sender byte is written only with shared-memory details. The reader, in contrast,
  // expects it for every port of that kind, so the two directions differ for a port without them.
  if (!hasSharedMemoryForm(dest))
    return traceDestination(logger, setPolicies, dest.poll_policy, dest.thread_policy);
  writeByte(out, dest.shm_info->single_sender);
  traceDestination(logger, setSharedMemoryPolicies, dest.shm_info->single_sender, dest.poll_policy,
                   dest.thread_policy);
}

}  // namespace kx::twb::cm
