// A text that begins with the name of a function takes the line first and the tier's index last: see logStep.
#pragma once

#include "lib/twb/src/foundation/messages.h"

namespace kx::twb::tier::says {

// ---- Handles ----

inline constexpr LogMessage tierIsStopping{
    18511, Level::fullDetail,
    "PaxtTier(paxt_check_instance:{0}): The operation has been terminated since the tier is being stopped. "
    "Tier instance (= {1})"};
// The handle comes first and the tier instance second. The text names no function, so it has no
// place for a line.
inline constexpr LogMessage receiverHandleNotValid{
    13501, Level::error, "The receiver topic handle {0} is not valid for the tier instance {1}."};
inline constexpr LogMessage transmitterHandleNotValid{
    13475, Level::error, "The transmitter topic handle {0} is not valid for the tier instance {1}."};
// The function's name is an argument here, so the same text serves many functions. The other texts
// that begin with a function have its name written in.
inline constexpr LogMessage entered{19511, Level::trace, "{0}(): Entry:{1}. Tier instance (= {2})"};
// The return code stands before the tier instance, which therefore moves from {2} to {3}: the
// arguments of the entry text do not fit here.
inline constexpr LogMessage left{19512, Level::trace, "{0}(): Exit:{1}. RC={2}. Tier instance (= {3})"};

// ---- Topic checks ----

inline constexpr LogMessage nameIsEmpty{
    11013, Level::error, "The tier topic configuration parameter {0} is not valid. Name is empty."};
// {1} is the length that was found and {2} the limit. Swapping them would still give a readable
// but false sentence.
inline constexpr LogMessage nameTooLong{11014, Level::error,
                                        "The tier topic configuration parameter {0} is not valid. Name is "
                                        "too long ({1}). The maximal allowed name length is {2}."};
// Either condition alone is enough to refuse on_data: a tier that is not a singleton, or
// application acks.
inline constexpr LogMessage onDataNotAllowed{
    13504, Level::error,
    "The tier topic configuration is not valid. on_data must be NULL for a non-singleton tier or when "
    "application message ack is used."};
// Together with severalCallbacks this states one rule: exactly one of the three callbacks is set.
// None gives this text, two or three give the next.
inline constexpr LogMessage noCallback{
    13505, Level::error,
    "The tier topic configuration is not valid. Both on_message, on_packet and on_data callbacks are NULL."};
inline constexpr LogMessage severalCallbacks{
    13506, Level::error,
    "The tier topic configuration is not valid. Only one of on_message, on_packet and on_data callbacks "
    "should be defined."};
// Stricter than the three texts that follow. A selector needs the mode to be ENABLE, while brisk
// lane, properties and filter by stream are refused only for DISABLE. A mode that is neither would
// refuse the selector and allow the others.
inline constexpr LogMessage selectorNotAllowed{
    13507, Level::error,
    "The tier topic configuration is not valid. The message selector is not supported when msg_filter_mode "
    "is not VYR_TIER_MSG_FILTER_ENABLE."};
inline constexpr LogMessage brisklaneNotAllowed{
    13508, Level::error,
    "The tier topic configuration is not valid. Brisk lane mode is not supported when msg_filter_mode is "
    "VYR_TIER_MSG_FILTER_DISABLE."};
inline constexpr LogMessage propertiesNotAllowed{
    13509, Level::error,
    "The tier topic configuration is not valid. The message properties feature is not supported when "
    "msg_filter_mode is VYR_TIER_MSG_FILTER_DISABLE."};
inline constexpr LogMessage filterByStreamNotAllowed{
    13510, Level::error,
    "The tier topic configuration is not valid. The filter by stream feature is not supported when "
    "msg_filter_mode is VYR_TIER_MSG_FILTER_DISABLE."};
// The restriction is on the kind of tier, not on late join itself: a singleton tier is not covered
// by it.
inline constexpr LogMessage lateJoinNotAllowed{
    11173, Level::error,
    "The tier topic configuration is not valid. Late join from the message store is not supported for a "
    "non-singleton tier."};
// Gives just the refused level. The transmitter's text also lists the valid ones, so the two need
// different arguments.
inline constexpr LogMessage receiverReliabilityNotValid{
    13511, Level::error,
    "The tier topic receiver configuration is not valid. The reliability level {0} is not valid for a tier "
    "topic receiver."};
// The loss callback goes with total order. Whether a receiver has one must also agree with the
// leader, see differsFromLeader.
inline constexpr LogMessage lossCallbackNotAllowed{
    11202, Level::error,
    "The tier topic receiver configuration is not valid. The on_tier_msg_loss callback is not supported for "
    "a non-total order tier."};
// Begins with a function, so the line and the tier are added around the arguments: the caller
// gives only the topic name, which becomes {1}.
inline constexpr LogMessage pendingQueueMade{
    18501, Level::fullDetail,
    "PaxtReceiver(paxtRxCheckTierTopicParams:{0}): A pending queue was allocated for topic receiver "
    "(topic_name={1}). Tier instance (={2})"};
// The handle is that of the topic that already has the name, not of the one being refused.
inline constexpr LogMessage receiverNameInUse{
    11015, Level::error,
    "The tier topic configuration is not valid. topic_name {0} is already in use by topic handle {1}."};
// Each of the two settings is given as a pair, {2}:{3} and {4}:{5}, so that the differing one can
// be seen at once. Both pairs need the same order of sides, or the line misleads.
inline constexpr LogMessage differsFromLeader{
    11027, Level::error,
    "New tier member {0} could not be synchronized because its topic receiver configuration (topic_name={1}, "
    "has_filter={2}:{3}, on_tier_msg_loss={4}:{5}) is inconsistent with the configuration of the leader "
    "{6}."};
// Each valid choice takes two places, one before and one inside the parentheses. Two choices and
// the first two arguments make six.
inline constexpr LogMessage transmitterReliabilityNotValid{
    13520, Level::error,
    "The tier topic transmitter configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2}({3}) or {4}({5})."};
// Built like the reliability text, but with four choices: 2 + 4 * 2 = 10 arguments. One more
// transport would need two more places in the text and at each call.
inline constexpr LogMessage transportNotValid{
    11309, Level::error,
    "The tier topic transmitter configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2}({3}), {4}({5}), {6}({7}), or {8}({9})."};
// The transmitter's counterpart of receiverNameInUse, with a number of its own, so the log tells
// on which side the name was taken.
inline constexpr LogMessage transmitterNameInUse{11023, Level::error,
                                                 "Tier topic transmitter configuration is not valid. "
                                                 "topic_name {0} is already in use by topic handle {1}."};

// ---- Topic transmitters ----

inline constexpr LogMessage transmitterClosed{
    15503, Level::information,
    "The tier topic transmitter (topic_handle={0}, topic_name={1}, tier_instance={2}) has been closed."};
// Shares its six arguments and their order with destinationRemoved, so that the two lines of one
// destination can be matched in a log.
inline constexpr LogMessage destinationAdded{
    15526, Level::information,
    "A tier topic destination (topic_name={0} ({1}), address={2}:{3}, ctrl_type={4}, dest_type={5}) has been "
    "added."};
inline constexpr LogMessage destinationRemoved{
    15527, Level::information,
    "A tier topic destination (topic_name={0} ({1}), address={2}:{3}, ctrl_type={4}, dest_type={5}) has been "
    "removed."};
// A warning and not an error, because the destination has been added all the same; what is lacking
// is the multicast control port.
inline constexpr LogMessage noMulticastControlPort{
    14519, Level::warning,
    "A multicast destination of the tier topic (topic_name={0} ({1}), destination={2}:{3}) has been added, "
    "but a multicast control port was not defined."};
// The unicast case of the text above: here a control topic is lacking instead of a port, and
// ctrl_type is given to tell which.
inline constexpr LogMessage noMbuControlTopic{
    14520, Level::warning,
    "A unicast destination of the tier topic (topic_name={0} ({1}), destination={2}:{3}) has been added, but "
    "an MBU control topic was not defined (ctrl_type={4})."};
// {5} is part of the sentence, between "is being" and "an MBU control topic". The caller has to
// pass words that read well there, not a value.
inline constexpr LogMessage controlTopicChosen{
    18533, Level::fullDetail,
    "PaxtTier(paxtTierUpdateTxDestination:{0}): A unicast destination of tier topic (topic_name={1} ({2}), "
    "destination={3}:{4}) is being {5} an MBU control topic (ctrl_type={6}). Tier instance (= {7})"};
// Takes the same five arguments as noMbuControlTopic and reads almost alike; the number is what
// tells the two cases apart in a log.
inline constexpr LogMessage controlSlotEmpty{
    14521, Level::warning,
    "A unicast destination of tier topic (topic_name={0} ({1}), destination={2}:{3}) has been added, but an "
    "MBU control topic is not defined (ctrl_type={4}). "};

// ---- Messages to other members ----

inline constexpr LogMessage sendingPause{
    18600, Level::fullDetail,
    "PaxtTier(paxt_send_pause_topic_r_msg:{0}): Sending a TIER_MSG_PAUSE_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}). Tier instance (= {4})"};
// Logged only when the link gave 0. sendTopicMessage passes three arguments, the topic id, name
// and last id; logStep puts the line before them and the tier behind, which fills all five places.
inline constexpr LogMessage pauseSent{
    18601, Level::fullDetail,
    "PaxtTier(paxt_send_pause_topic_r_msg:{0}): The TIER_MSG_PAUSE_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}) has been sent. Tier instance (= {4})"};
// Goes to vyr_log and not to logStep, so nothing is added: the topic id is {0} here but {1} in the
// two texts above. The code is the link's, or -99 when the link is not connected.
inline constexpr LogMessage pauseNotSent{
    13622, Level::error,
    "VYR tier failed to send the TIER_MSG_PAUSE_TOPIC_R message (topic_id={0}, topic_name={1}, "
    "last_msg_id={2}). The error code is {3}."};
// Pause, resume and close share one call in sendTopicMessage. A place added or moved in one of
// their texts must be changed in the matching texts of the other two as well.
inline constexpr LogMessage sendingResume{
    18602, Level::fullDetail,
    "PaxtTier(paxt_send_resume_topic_r_msg:{0}): Sending a TIER_MSG_RESUME_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}). Tier instance (= {4})"};
inline constexpr LogMessage resumeSent{
    18603, Level::fullDetail,
    "PaxtTier(paxt_send_resume_topic_r_msg:{0}): The TIER_MSG_RESUME_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}) has been sent. Tier instance (= {4})"};
inline constexpr LogMessage resumeNotSent{
    13623, Level::error,
    "VYR tier failed to send the TIER_MSG_RESUME_TOPIC_R message (topic_id={0}, topic_name={1}, "
    "last_msg_id={2}). The error code is {3}."};
// last_msg_id reads 0 for a topic whose state is none, whatever lastId the topic holds.
inline constexpr LogMessage sendingClose{
    18670, Level::fullDetail,
    "PaxtTier(paxt_send_close_topic_r_msg:{0}): Sending a TIER_MSG_CLOSE_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}). Tier instance (= {4})"};
// Written before the topic is marked closed: paxt_send_close_topic_r_msg changes the state only
// after sendTopicMessage has returned true.
inline constexpr LogMessage closeSent{
    18671, Level::fullDetail,
    "PaxtTier(paxt_send_close_topic_r_msg:{0}): The TIER_MSG_CLOSE_TOPIC_R message (topic_id={1}, "
    "topic_name={2}, last_msg_id={3}) has been sent. Tier instance (= {4})"};
// After this line the topic keeps its state and its place in the number of active receivers, so
// the close can be tried again.
inline constexpr LogMessage closeNotSent{
    13722, Level::error,
    "VYR tier failed to send the TIER_MSG_CLOSE_TOPIC_R message (topic_id={0}, topic_name={1}, "
    "last_msg_id={2}). The error code is {3}."};
// member_name is the member that asks, not the leader that is asked. By the time this is logged,
// the topic ids learnt earlier are already forgotten.
inline constexpr LogMessage sendingQuery{
    18604, Level::fullDetail,
    "PaxtTier(paxt_send_query_tid_map_msg:{0}): Sending a TIER_MSG_QRY_TID_MAP message (member_name={1}). "
    "Tier instance (= {2})"};
// Names the leader the query was meant for. There is no text for success: sendingQuery without
// this line after it means that the link took the message.
inline constexpr LogMessage queryNotSent{
    13624, Level::error,
    "VYR tier failed to send the TIER_MSG_QRY_TID_MAP message (leader={0}). The error code is {1}."};
// hac_error is the reason told to the other member and travels in the message as two bytes. It is
// not a result of the sending.
inline constexpr LogMessage sendingError{
    18606, Level::fullDetail,
    "PaxtTier(paxt_send_error_msg:{0}): Sending a TIER_MSG_ERROR message (hac_error={1}) to the tier member "
    "(member_name={2}). Tier instance (= {3})"};
// Carries two codes that are easily confused: {0} is the reason meant for the member, {2} is why
// the message did not go out.
inline constexpr LogMessage errorNotSent{13625, Level::error,
                                         "VYR tier failed to send the TIER_MSG_ERROR message (hac_error={0}) "
                                         "to tier member {1}. The error code is {2}."};
// Logged for each control topic that fails, so one control state can give several lines, told
// apart by the slot in {0}. unicast_port is 0 when the tier has no such port.
inline constexpr LogMessage controlStateNotSent{
    13737, Level::error,
    "VYR tier failed to send a control state message (ctrl_topic_t={0}, num_streams={1}, unicast_port={2}). "
    "The error code is {3}."};

// ---- Synchronisation ----

inline constexpr LogMessage newAttempt{
    19615, Level::trace,
    "PaxtTier(paxt_start_sync_member:{0}): Start a new synchronization attempt (sync_attempts_count={1}:{2}, "
    "member_status={3}). Tier instance (= {4})"};
// Only the status is given. The text for a step also names the member, which has to come before
// the status.
inline constexpr LogMessage statusNotValidForAttempt{13695, Level::error,
                                                     "The member status ({0}) is not valid."};
inline constexpr LogMessage statusNotValidForStep{
    13698, Level::error,
    "The member state (member_name={0}, status={1}) is not valid while calling the paxt_sync_member method."};
// The first of four numbered steps. A synchronisation that stops halfway can be placed by the last
// step text in the log.
inline constexpr LogMessage stepOne{
    18652, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): (step 1) The synchronization process of member (name={1}, "
    "sync_attempts_count={2}:{3}) has been started. Tier instance (= {4})"};
// Only a warning, since the synchronisation has been started in spite of the busy thread. The
// thread's name is an argument, so the text fits more than one.
inline constexpr LogMessage processorStillBusy{11326, Level::warning,
                                               "The synchronization process has been started while the {0} "
                                               "thread is busy. Additional information: event_type={1}"};
// The step is reached once the topic-id map is complete, which is what TIER_MSG_QRY_TID_MAP asks
// the leader for.
inline constexpr LogMessage stepTwo{
    18653, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): (step 2) The full TID map is received. The synchronization process of "
    "member (name={1}) continues to the next step. Tier instance (= {2})"};
// The wait is for all active receivers. receiverNotYetThere and receiverReady then tell about a
// single one, by its index.
inline constexpr LogMessage stepThree{
    18654, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): (step 3) The synchronization process of member (name={1}) waits for all "
    "active topic receivers. Tier instance (= {2})"};
// {1} appears twice, so one argument fills both places. The caller gives three arguments for the
// five places counted with line and tier.
inline constexpr LogMessage receiverNotYetThere{
    18660, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): Tier topic receiver ({1}) does not exist (index={1}, "
    "topic_r_id={2};{3}). Tier instance (= {4})"};
inline constexpr LogMessage receiverMissing{
    14564, Level::warning,
    "The topic receiver state (topic_name={0}, topic_id={1}, topic_handle={2}) is not valid."};
// Read first_msg_id together with has_first_msg, which tells whether there was a first message.
// Ten places in all, eight of them from the caller.
inline constexpr LogMessage receiverReady{
    18657, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): Tier topic receiver is ready (index={1}, topic_handle={2}, "
    "topic_id={3}, topic_name={4}, state={5}, has_first_msg={6}, first_msg_id={7}, count={8}). Tier instance "
    "(= {9})"};
// Belongs to step 3; the state message with the first message ids is that of step 4 and has its
// own pair of texts.
inline constexpr LogMessage syncMemberSent{18658, Level::fullDetail,
                                           "PaxtTier(paxt_sync_member:{0}): The TIER_MSG_SYNC_MEMBER message "
                                           "(name={1}) has been sent. Tier instance (= {2})"};
// Gives the code alone. To learn which member it was about, look at the step text before it.
inline constexpr LogMessage syncMemberNotSent{
    13696, Level::error,
    "VYR tier failed to send the TIER_MSG_SYNC_MEMBER message over HAC. The error code is {0}."};
// Expect a receiverReported line for a receiver put into the message, and one memberStateSent for
// the message as a whole.
inline constexpr LogMessage stepFour{
    18659, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): (step 4) The synchronization process of member (name={1}) sends the "
    "first message id on each topic receiver. Tier instance (= {2})"};
// The message id comes before the topic id here, the other way round from most texts about a
// topic.
inline constexpr LogMessage receiverReported{
    18662, Level::fullDetail,
    "PaxtTier(paxt_sync_member:{0}): The first message id ({1}) of topic receiver (topic_id={2}, "
    "topic_name={3}) has been added to the internal state message. Tier instance (= {4})"};
inline constexpr LogMessage memberStateSent{18663, Level::fullDetail,
                                            "PaxtTier(paxt_sync_member:{0}): The internal state message for "
                                            "member (name={1}) has been sent. Tier instance (= {2})"};
inline constexpr LogMessage memberStateNotSent{
    13697, Level::error,
    "VYR tier failed failed to send the TIER_MSG_SYNC_MEMBER_STATE message over HAC. The error code is {0}."};
// The number of dropped messages comes first, ahead of the topic, and the two message ids behind
// it.
inline constexpr LogMessage intraTierMessagesDropped{
    18518, Level::fullDetail,
    "PaxtTier(paxt_clean_internal_topic_r:{0}): {1} intra-tier messages have been dropped (topic_id={2}, "
    "topic_name={3}, msg_id={4}:{5}). Tier instance (= {6})"};
// The graver case of outOfSync: the leader itself has lost step and no synchronized member is left
// that could take its place.
inline constexpr LogMessage lastLeaderOutOfSync{
    13699, Level::error,
    "The total order leader (name={0}) is out-of-sync, and there are no more synchronized members "
    "(status={1}, num_sync_members={2}). The reason code is {3}."};
// This member can be brought back by a new synchronisation, as the text says; it names the member
// and the reason but gives no counts.
inline constexpr LogMessage outOfSync{
    13700, Level::error,
    "The tier member {0} is out-of-sync, and should be re-synchronized. The reason code is {1}."};
// Tells why the coordinator instance is being ended. linkTerminated reports the end itself, with
// its return code.
inline constexpr LogMessage terminatingOutOfSync{
    18664, Level::fullDetail,
    "PaxtTier(paxt_unsync_member:{0}): The tier member is out-of-sync (to_leader_status={1}, "
    "tier_status={2}, num_sync_members={3}). HAC instance is being terminated. Tier instance (= {4})"};
// Speaks of one attempt out of a limited number. synchronisationFailed, which takes no arguments,
// speaks of the synchronisation as a whole.
inline constexpr LogMessage attemptFailed{13701, Level::error,
                                          "The attempt #{0} out of {1} to synchronize the tier member "
                                          "(member_status={2}) failed. The reason code is {3}."};
inline constexpr LogMessage synchronisationFailed{13702, Level::error,
                                                  "The tier member synchronization failed."};

// ---- Leadership and roles ----

inline constexpr LogMessage linkTerminated{
    18556, Level::fullDetail,
    "PaxtTier(paxt_stop_hac:{0}): HAC instance was terminated (ret_code={1}). Tier instance (= {2})"};
// Begins with a function but ends without a tier instance, so only the line has a place. Full
// detail, because giving up while the agent stops is no failure.
inline constexpr LogMessage arbitratorStopping{11442, Level::fullDetail,
                                               "PaxtArbitrator(paxt_giveup_leadership:{0}): Operation "
                                               "aborted, since the tier arbitrator agent is being stopped."};
inline constexpr LogMessage arbitratorBusy{11443, Level::error,
                                           "The tier arbitrator agent is busy with another request."};
// The good outcome of giving the leadership up, without arguments; leadershipNotReleased is the
// bad one and brings the error code.
inline constexpr LogMessage leadershipReleased{
    11006, Level::information, "Tier leadership has been released by the tier arbitrator agent."};
inline constexpr LogMessage leadershipNotReleased{
    11005, Level::error, "The arbitrator agent did not give up the tier leadership. The error code is: {0}"};
// The new role comes before the old one, against the order in time. Passing them as old and new
// would report the change backwards.
inline constexpr LogMessage roleChanged{15524, Level::information,
                                        "The tier member role has been changed (new_role={0}, old_role={1}, "
                                        "num_active={2}, num_synced={3}, recovery_timed_out={4})."};
// Has view_num, which ackersNotChanged lacks, while that one has an error code: the two argument
// lists cannot be shared.
inline constexpr LogMessage ackersChanged{
    11329, Level::fullDetail,
    "PaxtTier(paxt_fcc_set_nackers:{0}): The number of ackers ({1}) for the fast control channel has been "
    "changed (view_num={2}, to_leader={3}, to_leader_status={4}). Tier instance (= {5})"};
inline constexpr LogMessage ackersNotChanged{
    11353, Level::error,
    "VYR tier failed to set the number of ackers ({0}) for the fast control channel. The error code is {1}. "
    "Additional information: to_leader={2}, to_leader_status={3}"};

// ---- Order information and acknowledgements ----

inline constexpr LogMessage orderingBufferTooSmall{
    13582, Level::error,
    "The buffer is too small for the ordering information data (buf_len={0}, oi_size={1}, oi_max_memory={2}, "
    "oi_msg_sqn={3}, oi_last_ack={4})."};
// An error, while the two texts below are warnings: here the message as a whole is called
// incorrect, there a single number in its order information.
inline constexpr LogMessage blockDamaged{
    13516, Level::error,
    "An incorrect message has been received for the topic (topic_name={0}, tier_instance={1}). Additional "
    "information: msg_sqn={2}, msg_len={3}, order_info_len={4}, oi_msg_sqn={5}, oi_last_ack={6}:{7}."};
// Same arguments in the same order as blockAckNotValid. The two differ in the number found wrong:
// here oi_msg_sqn, there oi_last_ack.
inline constexpr LogMessage blockNumberNotValid{
    14501, Level::warning,
    "A message with order information that is not valid (sequence number) has been received for the topic "
    "(topic_id={0}, topic_name={1}, tier_instance={2}). Additional information: oi_msg_sqn={3}, "
    "oi_last_ack={4}:{5}, size={6}."};
inline constexpr LogMessage blockAckNotValid{
    14502, Level::warning,
    "A message with order information that is not valid (ACK sequence number) has been received for the "
    "topic (topic_id={0}, topic_name={1}, tier_instance={2}). Additional information: oi_msg_sqn={3}, "
    "oi_last_ack={4}:{5}, size={6}."};
// The ids are those of the old entry that had to go, not of the new one that needed its place. A
// warning, as the new entry can still be kept.
inline constexpr LogMessage oldestEntryDropped{
    14503, Level::warning,
    "The order information buffer on topic {0} (topic_id={1} tier_instance={2}) is full. The oldest entry "
    "(msg_id={3}, oi_msg_sqn={4}) has been removed."};
// The opposite outcome for a full buffer: the new entry is the one lost, so the ids are its own,
// and the level is error.
inline constexpr LogMessage entryNotAdded{13517, Level::error,
                                          "The order information buffer on topic {0} (tier_instance={1}, "
                                          "topic_id={2}, msg_id={3}, oi_msg_sqn={4}) is full (size = {5})."};
// Speaks of the buffer only. No entry is named, so it cannot tell which message was concerned.
inline constexpr LogMessage ringHasNoRoom{
    14504, Level::warning,
    "The order information buffer on topic {0} (tier_instance={1}) is full (size = {2})."};
// Tail stands before head, as in acksTooSlow, but that text begins with a size, which shifts all
// the others by one place.
inline constexpr LogMessage ackRingGrown{
    15522, Level::information,
    "The application message ACKs buffer has been increased (capacity={0}, tail={1}, head={2})."};
inline constexpr LogMessage acksTooSlow{
    14573, Level::information,
    "The application seems to be too slow in returning application message ACKs. Additional information: "
    "size={0}, capacity={1}, tail={2}, head={3}."};
// Twelve places, of which the caller fills ten between the line and the tier. Full detail, because
// an entry dropped while the tier stops is expected.
inline constexpr LogMessage ackEntryAborted{
    18519, Level::fullDetail,
    "PaxtTier(paxt_add_ack_entry:{0}): Operation aborted (topic_id={1}, msg_id={2}:{3}, packet_sqn={4}:{5}, "
    "oi_msg_sqn={6}, acks_array={7}:{8}:{9}, acks_head={10}), since tier is being stopped. Tier instance (= "
    "{11})"};

// ---- Checkpoints ----

inline constexpr LogMessage checkpointSent{
    11029, Level::trace,
    "PaxtTier(paxt_send_cp_topic_t_msg:{0}): The TIER_MSG_CP_TOPIC_T message (topic_name={1}, msg_id={2}, "
    "checksum={3}, msgs_interval={4}) has been sent. Tier instance (= {5})"};
// Gives fcc and the error code in addition to what checkpointSent reports, and has no line, so the
// topic name is {0} here and {1} there.
inline constexpr LogMessage checkpointNotSent{
    11028, Level::error,
    "VYR tier failed to send the TIER_MSG_CP_TOPIC_T message (topic_name={0}, msg_id={1}, checksum={2}, "
    "msgs_interval={3}, fcc={4}). The error code is {5}."};
// The two checksums stand side by side, so a reader can check the verdict. Success is full detail
// only, while checkpointFailed is an error.
inline constexpr LogMessage checkpointPassed{
    11045, Level::fullDetail,
    "PaxtTier(paxt_compare_cp_topic_t:{0}): The synchronization checkpoint test for topic transmitter ({1}) "
    "passed (msg_id={2}, checksum_l={3}, checksum_r={4}, passed={5}, failed={6}). Tier instance (= {7})"};
// Adds the name of the sync leader, which the text for a passed test leaves out, and drops the
// numbers of tests passed and failed.
inline constexpr LogMessage checkpointFailed{
    11044, Level::error,
    "The synchronization checkpoint test for topic transmitter ({0}) failed (msg_id={1}, checksum_l={2}, "
    "checksum_r={3}, sync_leader={4})."};

// ---- Streams ----

inline constexpr LogMessage streamUnknown{14527, Level::error,
                                          "The stream (SID={0}) does not exist on topic receiver "
                                          "(topic_name={1}, num_streams={2}, num_active_streams={3})."};
inline constexpr LogMessage newSourceNotValid{
    13584, Level::error,
    "The new source event (SID={0}, topic_name={1}) is not valid. Additional information: num_streams={2}, "
    "num_active_streams={3}, nparams={4}."};
// States a rule of a topic: its streams agree on whether they carry order information.
// writeOrderedStreams counts on it, since it asks the topic once and then takes all its active
// streams.
inline constexpr LogMessage orderingFlagDiffers{
    13585, Level::error,
    "The current order_info status (topic_name={0}, num_streams={1}, num_active_streams={2}, "
    "has_ordering_info={3}) is inconsistent with the new stream (SID={4}, has_ordering_info={5})."};
// Opens the adding of a stream. streamReconnected and streamAdded take the same arguments, so the
// counts before and after can be compared.
inline constexpr LogMessage addingStream{
    18538, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): A new stream receiver (SID={1}) is being added to topic receiver "
    "(topic_name={2}, num_streams={3}, num_active_streams={4}, has_ordering_info={5}). Tier instance (= "
    "{6})"};
// Told apart from streamReconnected: there a known stream comes back, here a stream is offered
// that the topic already has.
inline constexpr LogMessage streamExists{14525, Level::warning,
                                         "The stream receiver (SID={0}) already exists on topic receiver "
                                         "(topic_name={1}, num_streams={2}, num_active_streams={3})."};
inline constexpr LogMessage streamExpired{
    11197, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): The timeout expired for stream receiver (SID={1}, topic_name={2}, "
    "num_streams={3}, num_active_streams={4}, has_ordering_info={5}). Tier instance (= {6})"};
inline constexpr LogMessage streamReconnected{
    18539, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): The stream receiver (SID={1}) has been reconnected (topic_name={2}, "
    "num_streams={3}, num_active_streams={4}, has_ordering_info={5}). Tier instance (= {6})"};
inline constexpr LogMessage streamAdded{
    18540, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): A new stream receiver (SID={1}) has been added to topic receiver "
    "(topic_name={2}, num_streams={3}, num_active_streams={4}, has_ordering_info={5}). Tier instance (= "
    "{6})"};
// Here the topic id is given as well, and has_ordering_info is not, so the arguments of the
// neighbouring texts do not fit.
inline constexpr LogMessage inactiveStreamDropped{
    18541, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): Unnecessary inactive stream (SID={1}) has been removed from topic "
    "receiver (topic_id={2}, topic_name={3}, num_active_streams={4}). Tier instance (= {5})"};
inline constexpr LogMessage nextMessageNotSet{
    14526, Level::warning,
    "VYR tier failed to set the next message sequence on a topic receiver (topic_id={0}, topic_name={1}, "
    "num_active_streams={2}, next_msg_sqn={3}). The error code is {4}."};
// About this member's own receiver. The message that tells the other members to resume is logged
// by sendingResume and resumeSent.
inline constexpr LogMessage topicResumed{
    18542, Level::fullDetail,
    "PaxtTier(paxt_add_stream_r:{0}): The topic receiver (topic_id={1}, topic_name={2}, "
    "num_active_streams={3}, status={4}, is_reconnect={5}, ds_restart={6}) has been resumed. Tier instance "
    "(= {7})"};
// num_streams and num_active_streams can differ, because a stream may stay in the topic's list
// without being active; writeOrderedStreams passes over such streams.
inline constexpr LogMessage removingStream{
    18543, Level::fullDetail,
    "PaxtTier(paxt_remove_stream_r:{0}): Stream receiver (SID={1}) is being removed from topic receiver "
    "(topic_name={2}, num_streams={3}, num_active_streams={4}). Tier instance (= {5})"};
// The topic knows this stream, but it was removed before. For a stream the topic does not know at
// all there is streamUnknown.
inline constexpr LogMessage streamRemovedAlready{
    14528, Level::error,
    "The stream (SID={0}) has already been removed from topic receiver (topic_name={1}, num_streams={2}, "
    "num_active_streams={3})."};
inline constexpr LogMessage noActiveStream{15528, Level::information,
                                           "There are no more active streams on topic receiver "
                                           "(topic_name={0}, num_streams={1}, num_active_streams={2})."};
// Shows two last ids of one topic, so the distance between them tells how much is missing. The
// topic is not active, hence a warning.
inline constexpr LogMessage messagesMissing{
    11060, Level::warning,
    "There are missing messages on non active topic receiver (topic_name={0}, last_msg_id={1}:{2})."};
// num_active_topics is a count over the tier, not over this topic. last_msg_id against
// last_processed_msg_id shows what is still to be worked off.
inline constexpr LogMessage topicPaused{
    18544, Level::fullDetail,
    "PaxtTier(paxt_remove_stream_r:{0}): The topic receiver (topic_id={1}, topic_name={2}, last_msg_id={3}, "
    "last_processed_msg_id={4}, pending_queue={5}, num_active_topics={6}) has been paused. Tier instance (= "
    "{7})"};
inline constexpr LogMessage streamRemoved{
    18545, Level::fullDetail,
    "PaxtTier(paxt_remove_stream_r:{0}): Stream receiver (SID={1}) has been removed from topic receiver "
    "(topic_name={2}, num_streams={3}, num_active_streams={4}). Tier instance (= %d)"};
// Information and not an error: the stream is refused because the application lags behind. The ids
// and the pending queue show by how much. No function is named, so the topic's SID is {0}.
inline constexpr LogMessage streamRefusedForNow{
    11458, Level::information,
    "VYR tier is not ready to accept a new stream (SID={0}) on the topic receiver (topic_id={1}, "
    "topic_name={2}) because the application is too slow in processing messages. Additional information: "
    "last_processed_msg_id={3}, last_msg_id={4}, tier_last_msg_id={5}, pending_queue={6}, "
    "oi_last_msg_id={7}"};

// ---- Topic receivers ----

inline constexpr LogMessage packetNotQueued{
    13575, Level::error, "The event ({0}) was not queued because the queue is full ({1})."};
// Closing waits for two threads, the message processor and the total order processor. Each wait
// has a text for its start, for the release and for a thread that does not let go.
inline constexpr LogMessage closingReceiver{
    18502, Level::fullDetail,
    "PaxtReceiver(paxtRxCloseTierTopic:{0}): The tier topic receiver (topic_id={1}, topic_name={2}, "
    "topic_handle={3}) is being closed. Tier instance (= {4})"};
inline constexpr LogMessage awaitingMessageProcessor{
    18503, Level::fullDetail,
    "PaxtReceiver(paxtRxCloseTierTopic:{0}): Start waiting for MessageProcessor thread to release the tier "
    "topic receiver (topic_id={1}, topic_name={2}, topic_handle={3}). Tier instance (= {4})"};
// Ends the close with a failure. The thread is an argument here, whereas heldByOrderProcessor has
// it written in and takes one argument fewer.
inline constexpr LogMessage heldByMessageProcessor{
    13513, Level::error,
    "VYR failed to close the tier topic receiver (topic_id={0}, topic_name={1}, tier_instance={2}) because "
    "it is used by the {3} thread."};
inline constexpr LogMessage releasedByMessageProcessor{
    18504, Level::fullDetail,
    "PaxtReceiver(paxtRxCloseTierTopic:{0}): The tier topic receiver (topic_id={1}, topic_name={2}, "
    "topic_handle={3}) has been released by the message processor thread. Tier instance (= {4})"};
inline constexpr LogMessage awaitingOrderProcessor{
    18505, Level::fullDetail,
    "PaxtReceiver(paxtRxCloseTierTopic:{0}): Start waiting for total order processor thread to release the "
    "tier topic receiver (topic_id={1}, topic_name={2}, topic_handle={3}). Tier instance (= {4})"};
// Followed by receiverRemoved or receiverNotRemoved. All three are trace texts and end with the
// tier instance.
inline constexpr LogMessage removingReceiver{
    19538, Level::trace,
    "PaxtTier(paxt_remove_tier_topic_r:{0}): Remove tier topic receiver (topic_id={1}, topic_name={2}). Tier "
    "instance (= {3})"};
inline constexpr LogMessage receiverRemoved{
    19539, Level::trace,
    "PaxtTier(paxt_remove_tier_topic_r:{0}): Tier topic receiver (topic_id={1}, topic_name={2}) has been "
    "removed successfully. Tier instance (= {3})"};
// Not an error but a refusal while the topic is in use. The loop counts and the event type are
// those of the total order side, to show what it was doing.
inline constexpr LogMessage receiverNotRemoved{
    19540, Level::trace,
    "PaxtTier(paxt_remove_tier_topic_r:{0}): Failed to remove tier topic receiver (topic_id={1}, "
    "topic_name={2}, to_nloops={3}:{4}, to_event_type={5}), since topic is used. Tier instance (= {6})"};
inline constexpr LogMessage heldByOrderProcessor{
    13514, Level::error,
    "VYR failed to close the tier topic receiver (topic_id={0}, topic_name={1}, tier_instance={2}) because "
    "it is used by the total order processor thread."};
inline constexpr LogMessage releasedByOrderProcessor{
    18506, Level::fullDetail,
    "PaxtReceiver(paxtRxCloseTierTopic:{0}): The tier topic receiver (topic_id={1}, topic_name={2}, "
    "topic_handle={3}) has been released by the total order processor thread. Tier instance (= {4})"};
// Takes no handle, unlike the full-detail texts of the close, so a search for the handle will not
// find this line.
inline constexpr LogMessage receiverClosed{
    15502, Level::information,
    "The tier topic receiver (topic_id={0}, topic_name={1}, tier_instance={2}) has been closed."};

// ---- Log level ----

inline constexpr LogMessage logLevelNotValid{
    11321, Level::error,
    "The log_level value {0} that was passed to the paxtTierChangeLogLevel method was not valid. The valid "
    "values are [{1}, {2}]"};
// Concerns the tier's own level. ZOK and WUF have a text each for a level that could not be
// changed, so a mixed result can be seen.
inline constexpr LogMessage logLevelChanged{11322, Level::information,
                                            "The log level of the VYR tier has been changed to ({0})."};
inline constexpr LogMessage coordinatorLevelNotChanged{
    11323, Level::error, "VYR tier failed to change the log level of ZOK to ({0})"};
inline constexpr LogMessage unicastLevelNotChanged{11324, Level::error,
                                                   "VYR tier failed to change the log level of WUF to ({0})"};

}  // namespace kx::twb::tier::says
