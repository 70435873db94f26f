#include "lib/twb/src/coordination/topic_map_entry.h"

#include "lib/twb/src/network/addresses.h"

namespace kx::twb::cm {
namespace {

constexpr std::int32_t lastVersionWithoutBlocks = 100, lastVersionWithoutPolicies = 2600;
constexpr std::int32_t defaultProbeTimeoutMilli = 60000;

using Params = twbCMTmapParams;
using Member = std::int32_t Params::*;

void copyMembers(Params& to, const Params& from, std::initializer_list<Member> members) {
  for (const Member member : members) to.*member = from.*member;
}

}  // namespace

twbCMTmapEntry keptPartOf(const twbCMTmapEntry& request) {
  twbCMTmapEntry kept;
  kept.topic_name = request.topic_name;
  kept.topic_id = request.topic_id;
  kept.topic_type = request.topic_type;
  kept.protocol = request.protocol;
  kept.marker = request.marker;
  copyMembers(
      kept.params, request.params,
      {&Params::reliability, &Params::brisk_lane_mode, &Params::enable_msg_properties, &Params::transport,
       &Params::feedback_mode, &Params::mbu_ipver, &Params::filter_by_stream_mode});
  if (request.topic_type == tmapReceiverTopic) {
    copyMembers(kept.params, request.params,
                {&Params::goback_time_milli, &Params::stream_join_backtrack, &Params::app_level_ack,
                 &Params::ackFeedback, &Params::nackFeedback, &Params::mandatory_acker});
    return kept;
  }
  copyMembers(kept.params, request.params,
              {&Params::is_late_join, &Params::heartbeat_timeout_milli, &Params::heartbeat_interval_milli,
               &Params::ack_timeout_milli, &Params::ack_interval_milli, &Params::ack_probe_milli,
               &Params::max_ack_retries, &Params::history_size_packets, &Params::history_time_milli,
               &Params::handshake_timeout_milli, &Params::single_source_tier_topic, &Params::num_ackers,
               &Params::num_mandatory_ackers, &Params::fast_ack_notification});
  kept.params.authentication_message = request.params.authentication_message;
  kept.params.p2pId = request.params.p2pId;
  return kept;
}

void applyDestinationDefaults(twbCMTmapDest& dest, std::int32_t serverVersion) {
  if (serverVersion > lastVersionWithoutPolicies) return;
  dest.poll_policy = VYR_POLL_YIELD;
  dest.thread_policy = VYR_PORT_THREAD_SHARED;
  if (serverVersion > lastVersionWithoutBlocks) return;
  const bool multicast = is_multicast_addr(string_to_addr(AF_UNSPEC, dest.dest_address));
  dest.kind = multicast ? VYR_PORT_TYPE_MULTICAST : VYR_PORT_TYPE_UNICAST;
  dest.protocol = VYR_PGM_UDP;
  dest.priority = VYR_PORT_PRIORITY_NORMAL;
  dest.enable_standby = 1;
  dest.probe_timeout_milli = defaultProbeTimeoutMilli;
  dest.poll_micro = -1;
}

}  // namespace kx::twb::cm
