/*
 * Defines the log messages of the load balancer as compile-time constants, each with a number, a
 * level and a text whose placeholders are filled by position. Callers hand a constant and its
 * arguments to vyr_log or to ParameterCheck::require, so the order of the placeholders is a
 * contract with each call: changing it here means changing the calls too. The groups follow the
 * subject and not the number, for example 12045 stands between 12013 and 12014, so look through
 * the whole list before taking a new number.
 */
#pragma once

#include "lib/twb/src/transmitter/messages.h"

// In a text that begins with the module's name, {0} is the line that logs it.
namespace kx::twb::tx::says::balancer {

// ---- Parameters ----

inline constexpr LogMessage parametersMissing{12000, Level::error,
                                              "The VYR transmitter topic configuration is not valid. The "
                                              "parameter {0} is NULL while the transport is {1}({2})."};
// The parameter check passes the value before the transport. A late join of 1 fills {1} with 1,
// {2} and {3} with the transport's name and number, and {4} with 0.
inline constexpr LogMessage notForTransport{
    12001, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid value for transport {2}({3}) is {4}."};
// Takes name, value and bound, in that order. A pending_qsize of 0 reads "The requested value (0)
// is less than the minimum allowed value (1)".
inline constexpr LogMessage belowMinimum{
    12002, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value ({1}) is less "
    "than the minimum allowed value ({2})."};
// Has the same argument order as belowMinimum. A partitions_length of 65 is reported against the
// limit of 64.
inline constexpr LogMessage aboveMaximum{
    12003, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value ({1}) is "
    "greater than the maximal allowed value ({2})."};
// Both names come first and the length last: {0} is the array, {1} its length parameter and {2}
// the length that made the array necessary.
inline constexpr LogMessage partitionsMissing{
    12004, Level::error,
    "The VYR transmitter topic configuration is not valid. The {0} is NULL while {1} is positive ({2})."};
// {1} is a length and not the name itself, and {2} is the index in the caller's array, counted
// from 0, not the partition id.
inline constexpr LogMessage partitionNameNotValid{
    12005, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested length ({1}) for "
    "partition {2} is too long. The maximal allowed name length is {3}."};
// The value comes before the partition's index here, while the next two messages take the index
// first.
inline constexpr LogMessage partitionIdTooLow{
    12006, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value ({1}) for "
    "partition {2} is less than the allowed minimum value ({3})."};
// The valid values are given as number and then name, so each pair of arguments is the number
// followed by its text.
inline constexpr LogMessage partitionTypeNotValid{
    12007, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value for partition "
    "{1} is {2}. The valid values are {3}({4}), or {5}({6})."};
// The index precedes the value. A window of 0 in the second partition reads "for partition 1 is 0.
// The valid values are [1,32000]".
inline constexpr LogMessage windowNotValid{
    12008, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value for partition "
    "{1} is {2}. The valid values are [{3},{4}]."};
// {3} is the index of an earlier partition. With the ids 5, 7, 5 the message names partition 2 as
// refused and partition 0 as the holder of id 5.
inline constexpr LogMessage partitionIdTaken{
    12009, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value ({1}) for "
    "partition {2} is already in used by partition {3}."};

// ---- The module ----

inline constexpr LogMessage threadSilent{
    12013, Level::error,
    "VYR load balancer module creation failed because of a failure to initialize the thread {0}."};
// Logged once, after the last attempt, so {3} is the error of the attempt without attributes when
// there was one. The priority and affinity are still those of the settings.
inline constexpr LogMessage threadNotCreated{
    12045, Level::error,
    "VYR load balancer module creation failed because of a failure to create the thread {0} with a priority "
    "{1} and an affinity {2}. The error code is {3}."};
// {0} is the number of the instance, which stopping and destroying carry as {1}, behind their
// line.
inline constexpr LogMessage created{12014, Level::information,
                                    "A new VYR load balancer module ({0}) has been created."};
inline constexpr LogMessage stopping{
    12015, Level::fullDetail,
    "vyrLBModule(vyrLBStop:{0}): The VYR load balancer module ({1}) is being stopped."};
// Can appear without a preceding "created", since a failed vyrLBInit also ends in vyrLBDestroy.
inline constexpr LogMessage destroying{
    12048, Level::fullDetail,
    "vyrLBModule(vyrLBDestroy:{0}): The VYR load balancer module ({1}) is being destroyed."};
// {1} and {2} both receive the timer's spin count. The message is left out when that count is not
// positive.
inline constexpr LogMessage threadPolls{12046, Level::information,
                                        "The {0} thread is initialized using the following configuration "
                                        "parameters: LBThreadPollMicro={1}, npoll={2}."};

// ---- Messages ----

inline constexpr LogMessage queueFull{
    12029, Level::fullDetail,
    "The submit message failed for stream {0} because the load balanced topic's queue is full."};
inline constexpr LogMessage historyGrown{
    12032, Level::fullDetail,
    "vyrLBModule(vyrlb_add2history:{0}): The history queue of the load balanced topic ({1}|{2}) is increased "
    "(size={3}, new_size={4}, max_capacity={5})."};
// Takes eleven arguments, {0} to {10}, because last_ack_msg and nholes show two values each.
inline constexpr LogMessage historyCleaned{
    12034, Level::trace,
    "vyrLBModule(vyrlb_clear_history:{0}): The history queue of the load balanced topic ({1}) was cleared "
    "(last_ack_msg={2} ({3}), msg_tail={4}, size={5}, capacity={6}, removed={7}, nmarked={8}, "
    "nholes={9}|{10})."};
// The count {1} comes before the four fields of the destination, and the stream is last.
inline constexpr LogMessage resubmitted{
    12035, Level::fullDetail,
    "vyrLBModule(vyrlb_hist2pq:{0}): {1} messages from the failed load balanced destination {2}|{3}|{4}|{5} "
    "for stream ({6}) were moved to the resubmission queue."};
inline constexpr LogMessage historyFull{
    12040, Level::information,
    "The application seems to be too slow in returning load balanced message ACKs for stream ({0}). "
    "Additional information: size={1}, max_capacity={2}."};
inline constexpr LogMessage notSent{12041, Level::error,
                                    "VYR transmitter failed to send a message on the load balanced "
                                    "destination {0}|{1}|{2}|{3} for stream ({4}). The error code is {5}."};
// Names the destination by two fields where notSent uses four, so the stream and the error code
// move up to {2} and {3}.
inline constexpr LogMessage notBroadcast{12042, Level::error,
                                         "VYR transmitter failed to send a message on the load balanced "
                                         "destination {0}|{1} for stream ({2}). The error code is {3}."};

// ---- Destinations ----

inline constexpr LogMessage partitionUnknown{
    12019, Level::error,
    "The load balanced destination parameter {0} is not valid. Partition id ({1}) does not exist."};
inline constexpr LogMessage multicastRefused{
    12049, Level::error,
    "The load balanced destination parameter {0} is not valid. A multicast address ({1}) is not supported by "
    "a load balanced partition ({2})."};
inline constexpr LogMessage destinationKnown{
    12020, Level::information,
    "The load balanced destination {0}|{1}|{2}|{3} is already in the list for stream {4}."};
inline constexpr LogMessage searchFailed{12043, Level::error,
                                         "VYR transmitter failed to add the destination {0}|{1}|{2} for "
                                         "stream {3} because of failure to allocate memory."};
// Here the destination has three fields, and no stream is named, unlike in searchFailed above.
inline constexpr LogMessage innerTopicNotCreated{12021, Level::error,
                                                 "VYR transmitter failed to create an MBU topic for the load "
                                                 "balanced destination {0}|{1}|{2}. The error code is: {3}."};
inline constexpr LogMessage notClosing{
    12025, Level::error,
    "The load balanced destination {0}|{1}|{2}|{3} state ({4}) for stream ({5}) is not valid."};
// Takes ten arguments. last_packet and num_dests are pairs, each written with a bar between its
// two values.
inline constexpr LogMessage destinationClosed{
    12026, Level::fullDetail,
    "vyrLBModule(vyrLBOnDestinationClosed:{0}): The load balanced destination {1}|{2}|{3}|{4} "
    "(last_packet={5}|{6}) for stream ({7}) has been closed (num_dests={8}|{9})."};
// A broadcast topic has no destination record of its own, so this names the topic and the
// partition id, where destinationEvent gives four destination fields and a stream.
inline constexpr LogMessage broadcastEvent{
    12036, Level::trace,
    "vyrLBModule(vyrlb_on_event_lb:{0}): The event (type={1}, description={2}) on the LB destination "
    "(topic={3}, partition_id={4}, num_dests={5}) has been accepted."};
inline constexpr LogMessage destinationEvent{
    12037, Level::trace,
    "vyrLBModule(vyrlb_on_event_lb:{0}): The event (type={1}, description={2}) for the load balanced "
    "destination {3}|{4}|{5}|{6} of stream ({7}) has been accepted."};
// Has the same placeholders in the same order as nowInactive, so one argument list fits both.
inline constexpr LogMessage nowActive{12038, Level::fullDetail,
                                      "vyrLBModule(vyrlb_on_event_lb:{0}): The load balanced destination "
                                      "{1}|{2}|{3}|{4} for stream ({5}) is now active (num_dests={6}|{7})."};
inline constexpr LogMessage nowInactive{
    12039, Level::fullDetail,
    "vyrLBModule(vyrlb_on_event_lb:{0}): The load balanced destination {1}|{2}|{3}|{4} for stream ({5}) is "
    "now inactive (num_dests={6}|{7})."};

}  // namespace kx::twb::tx::says::balancer
