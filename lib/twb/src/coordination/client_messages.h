// What the client itself logs.
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::cm::client_messages {

// ---- Configuration ----

inline constexpr LogMessage notInitialised{65018, Level::error,
                                           "The TWB-CM client configuration is not valid. The {0} structure "
                                           "was not initialized properly before calling the {1} method."};
// The limits are arguments 2 and 3 and come from the caller, so a change of the allowed range
// needs no change here.
inline constexpr LogMessage ipVersionNotValid{65019, Level::error,
                                              "The TWB-CM client configuration parameter {0} is not valid. "
                                              "The requested value is {1}. The valid values are [{2}, {3}]."};
// The parameter's name is an argument, which lets the next two messages borrow this text. A change
// to its placeholders changes the calls for all three.
inline constexpr LogMessage applicationIdTooLong{
    65020, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The length is greater than the maximal "
    "allowed value ({1})."};
// Has just its number to itself, and must stay below the message from which it takes level and
// text.
inline constexpr LogMessage clientIdTooLong{65125, applicationIdTooLong.level, applicationIdTooLong.text};
inline constexpr LogMessage localAddressTooLong{65033, applicationIdTooLong.level, applicationIdTooLong.text};
// Zero falls under this as well, unlike portCountNegative, whose wording leaves zero allowed.
inline constexpr LogMessage notPositive{
    65021, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) is not positive."};
// Argument 0 names the null array, argument 1 its counter, and argument 2 is the counter's value.
// A null array with a count of 0 does not fit the wording.
inline constexpr LogMessage addressesMissing{65022, Level::error,
                                             "The TWB-CM client configuration is not valid. The {0} "
                                             "parameter is NULL while the {1} parameter is positive ({2})."};
inline constexpr LogMessage portsMissing{65032, addressesMissing.level, addressesMissing.text};
// Argument 1 is the address's place in the list, printed as the caller counts it.
inline constexpr LogMessage addressEmpty{
    65023, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The IP address for address #{1} is empty."};
// The place in the list is argument 2 here, not 1 as in addressEmpty, because the refused text
// comes before it. The resolver's error is last.
inline constexpr LogMessage addressNotResolved{
    65024, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The request value ({1}) for address #{2} is "
    "not valid. The error is: {3}."};
// The range is part of the text, so changing the check means changing this too. Zero is valid
// here, while portRangeNotValid starts at 1.
inline constexpr LogMessage serverPortNotValid{
    65025, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) for address #{2} "
    "is not valid. The valid values are [0 65535]."};
// The unit stands only after the minimum, but the requested value has to be in milliseconds too
// for the two to compare.
inline constexpr LogMessage timeoutTooShort{
    65026, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) is less than the "
    "minimal allowed value ({2} msec)."};
inline constexpr LogMessage intervalTooShort{65027, timeoutTooShort.level, timeoutTooShort.text};
// The arguments are two pairs of name and value. An interval equal to the time-out is not covered:
// 3000 with 3000 fits, 3001 with 3000 does not.
inline constexpr LogMessage intervalAboveTimeout{65028, Level::error,
                                                 "The TWB-CM client configuration is not valid. The {0} "
                                                 "parameter ({1}) is greater than the {2} parameter ({3})."};
// Takes no argument, so it does not tell which callback is null.
inline constexpr LogMessage callbackMissing{
    65029, Level::error,
    "The TWB-CM client configuration is not valid. One or more of the listener callbacks are NULL."};
// Shares number 65030 with localPortNotValid, and the texts differ only in the final full stop.
// The parameter name in argument 0 tells the two apart.
inline constexpr LogMessage nodeTypeNotValid{
    65030, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) is not valid. The "
    "valid values are [{2} {3}]"};
inline constexpr LogMessage localPortNotValid{
    65030, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) is not valid. The "
    "valid values are [{2} {3}]."};
// The loop in twbcm_cli_init_node copies nothing for a negative count and raises no error of its
// own, so this message is where such a count shows.
inline constexpr LogMessage portCountNegative{
    65031, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested value ({1}) is negative."};
// Covers two faults: 0 and 6000 break the range, 7000 and 6000 the order. Equal values are valid
// and mean one fixed port, for which awaitFixedPort may wait.
inline constexpr LogMessage portRangeNotValid{
    65462, Level::error,
    "The TWB-CM client configuration parameter {0} is not valid. The requested values {1} and {2} are not "
    "valid. The valid values [1 65535] and (port_range_low <= port_range_high)."};

// ---- Creation and stop ----

inline constexpr LogMessage tooManyInstances{65000, Level::error,
                                             "TWB-CM client initialization failed because the maximum number "
                                             "of allowed instances ({0}) is already running."};
// The limit is for the nodes of the instances together, as freeNodeIndex counts them. createNode
// returns the same error code here as for tooManyInstances, so the log alone tells which limit was
// met.
inline constexpr LogMessage tooManyNodes{65002, Level::error,
                                         "TWB-CM client initialization failed because the maximum number of "
                                         "allowed nodes ({0}) is already running."};
// Appears only when a new instance enters the table. A node that joins a running instance logs
// just nodeCreated.
inline constexpr LogMessage instanceCreated{
    65004, Level::information, "The TWB-CM client instance (clientID={0}, instance={1}) has been created."};
// Ends inside an open bracket on purpose: logCreation adds the ports and the closing part to the
// same record. The instance in argument 1 is the node's index, while the one in the closing part
// is the client's.
inline constexpr LogMessage nodeCreated{65005, Level::information,
                                        "The TWB node (nodeID={0}, instance={1}, type={2}, appID={3}, "
                                        "cliID={4}, local_unicast_addr={5}, receiver_ports=["};
// A bare number and not a message: openSockets gives it, at trace level, to the record that it
// hands to vyrGetLocalIf.
inline constexpr std::uint32_t interfaceRecord = 65053;
// At full detail, while instanceStopped is at information. A log kept at information shows the end
// of a stop but not its beginning.
inline constexpr LogMessage stoppingInstance{65006, Level::fullDetail,
                                             "TWBCMClient(twbCMClientStop:{0}): The TWB-CM client is being "
                                             "stopped. TWB-CM client instance (= {1}.{2})"};
inline constexpr LogMessage stoppingNode{65007, Level::fullDetail,
                                         "TWBCMClient(twbCMClientStop:{0}): The TWB node is being "
                                         "disconnected from the TWB-CM client instance (= {1}.{2})"};
// Goes through socketFailure, as do the two socket messages, and that passes only the error text.
// A second placeholder in one of them would have no argument.
inline constexpr LogMessage interfaceNotResolved{
    65054, Level::error,
    "TWB-CM client creation failed because of a failure to resolve the local interface. The error is: {0}."};
inline constexpr LogMessage receiveSocketNotCreated{
    65055, Level::error,
    "TWB-CM client creation failed because of a failure to create the receive socket. The error is: {0}."};
// Follows when twbcm_make_global_id gives 0, which happens for an interface without an address or
// with an IPv4 address of all zeros.
inline constexpr LogMessage idNotCreated{
    65056, Level::error, "TWB-CM client creation failed because of a failure to create a global id."};
// Written before the send socket is opened, so it does not prove that the creation succeeded;
// sendSocketNotCreated may still follow.
inline constexpr LogMessage receiveSocketCreated{
    65057, Level::information,
    "The TWB-CM client (clientID={0}, instance={1}) created a receive socket on port {2}."};
inline constexpr LogMessage sendSocketNotCreated{
    65058, Level::error,
    "TWB-CM client creation failed because of a failure to create the send socket. The error is: {0}."};
// The helper in startThreads passes the thread's name and the result of cumCreateThread for each
// of the three threads, so their messages must keep these two arguments.
inline constexpr LogMessage transmitterNotStarted{
    65060, Level::error,
    "TWB-CM client creation failed because of a failure to create the thread {0}. The error code is {1}."};
// When this appears, the transmitter thread has already been started.
inline constexpr LogMessage processorNotStarted{65062, transmitterNotStarted.level,
                                                transmitterNotStarted.text};
// The last step of startThreads: both message threads run and the timer's tasks have been added by
// then.
inline constexpr LogMessage timerNotStarted{65103, transmitterNotStarted.level, transmitterNotStarted.text};
// Its text speaks of the thread, as timerNotStarted does, but it has no thread name and no error
// code. The number tells them apart.
inline constexpr LogMessage timeoutTaskNotAdded{65101, Level::error,
                                                "The TaskTimer thread was not initialized properly."};
inline constexpr LogMessage positionTaskNotAdded{65291, Level::error,
                                                 "The TWB Coordination Manager client failed to initialize "
                                                 "the check durable subscription update TaskTimer task."};
inline constexpr LogMessage monitoringTaskNotAdded{
    65387, Level::error,
    "The TWB Coordination Manager client failed to initialize the centralized monitoring TaskTimer task."};
// Argument 1 is the node's own index, not the client's. The errno value is seen only here, because
// createNode returns a general error for it.
inline constexpr LogMessage noHostName{65406, Level::error,
                                       "The TWB-CM client failed to retrieve the local host name for the "
                                       "node (nodeID={0}, instance={1}). The error code is {2}."};
// The address is the last argument here and the first in localAddressFromHostName, so the two
// calls are not interchangeable.
inline constexpr LogMessage localAddressFromPort{
    65050, Level::information,
    "The local unicast address of the TWB node (nodeID={0}, instance={1}, clientID={2}) is {3}."};
inline constexpr LogMessage localAddressFromHostName{
    65052, Level::information,
    "The host name ({0}) is used as the local unicast address of the TWB node (nodeID={1}, instance={2}, "
    "clientID={3})."};
inline constexpr LogMessage instanceStopped{65104, Level::information,
                                            "The TWB-CM client instance {0} has been stopped."};
inline constexpr LogMessage nodeStopped{65105, Level::information,
                                        "The TWB-CM client instance {0}.{1} has been stopped."};
// Has the same two arguments as threadStopped. A wait in the log without the matching stop points
// to the thread that is still running.
inline constexpr LogMessage waitingForThread{
    65106, Level::information, "The TWB-CM client is waiting for the {0} thread ({1}) to stop."};
inline constexpr LogMessage threadStopped{65110, Level::information, "The {0}({1}) thread was stopped."};
// Its number lies far from those around it, so a log filter on the 65000s misses it.
inline constexpr LogMessage threadNotEnded{15119, Level::warning,
                                           "The {0} thread ({1}) has not terminated properly."};

// ---- Operations ----

inline constexpr LogMessage mapNameNotValid{65008, Level::error,
                                            "TWB-CM client failed to resolve map (topic_type={0}, "
                                            "nodeID={1}), because the topic name length ({2}) is not valid."};
// MapInCreation::resolve asks for no error code and turns each refusal of the client into
// VYR_ERR_TOPIC_MAPPING. The log is therefore the place to learn why a map was refused.
inline constexpr LogMessage mapTypeNotValid{
    65009, Level::error,
    "TWB-CM client failed to resolve map (topic_name={0}, nodeID={1}), because the topic type ({2}) is not "
    "valid. The valid values are ({3}, {4})."};
// The topic's type comes before the node here, so the node is argument 2 and no longer argument 1
// as in the two messages before.
inline constexpr LogMessage mapTransportNotValid{
    65010, Level::error,
    "TWB-CM client failed to resolve map (topic_name={0}, topic_type={1}, nodeID={2}), because the transport "
    "({3}) is not valid. The valid values are [{4}, {5}]."};
inline constexpr LogMessage mapNotConnected{
    65011, Level::error,
    "TWB-CM client failed to resolve map (topic_name={0}, topic_type={1}, nodeID={2}), because the node is "
    "not connected."};
// Argument 3 is the limit itself, not the number of maps in use.
inline constexpr LogMessage mapSlotsUsed{
    65012, Level::error,
    "TWB-CM client failed to resolve map (topic_name={0}, topic_type={1}, nodeID={2}), because the maximum "
    "number of allowed maps ({3}) is already used."};
// Takes thirteen arguments, 0 to 12, most of them bare numbers or flags. Two that are swapped in
// the call would still print, so compare the order with care when adding one.
inline constexpr LogMessage resolvingMap{
    65013, Level::fullDetail,
    "The map (topic_name={0}, topic_id={1}, topic_type={2}, reliability={3}, brisk_lane_mode={4}, "
    "enable_msg_properties={5}, protocol={6}, transport={7}, feedback_mode={8}, mbu_ipver={9}, "
    "filter_by_stream_mode={10}, nodeID={11}) is being resolved by the TWB-CM client (clientID={12})."};
// Concerns the handle, so it can give neither topic nor type. mapNotResolved does give them, for a
// map that is known but not resolved.
inline constexpr LogMessage mapHandleNotValid{65014, Level::error,
                                              "TWB-CM client failed to remove the map (clientID={0}, "
                                              "nodeID={1}), because the topic handle ({2}) is not resolved."};
inline constexpr LogMessage mapNotResolved{
    65015, Level::error,
    "TWB-CM client failed to remove the map (clientID={0}, nodeID={1}, topic_id={2}, topic_type={3}, "
    "transport={4}), because the map is not resolved."};
// The map's status is in the middle, before the node and the client, which close the list.
inline constexpr LogMessage removingMap{65016, Level::fullDetail,
                                        "The map (topic_id={0}, topic_type={1}, transport={2}, status={3}, "
                                        "nodeID={4}) is being removed by the TWB-CM client (clientID={5})."};
// The store messages repeat the map ones under numbers of their own and with their own texts, so a
// change to one family has to be carried over to the other by hand.
inline constexpr LogMessage storeNameNotValid{
    65154, Level::error,
    "TWB-CM client failed to resolve message store location (topic_type={0}, nodeID={1}), because the topic "
    "name length ({2}) is not valid."};
inline constexpr LogMessage storeTypeNotValid{
    65155, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, nodeID={1}), because the topic "
    "type ({2}) is not valid. The valid values are ({3}, {4})."};
inline constexpr LogMessage storeTransportNotValid{
    65156, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, topic_type={1}, nodeID={2}), "
    "because the transport ({3}) is not valid. The valid values are [{4}, {5}]."};
// Has no counterpart among the map messages, because it is about the object in which the caller
// wants the location.
inline constexpr LogMessage storeObjectMissing{
    65157, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, topic_type={1}, nodeID={2}), "
    "because the store location object is not initialized."};
inline constexpr LogMessage storeNotConnected{
    65158, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, topic_type={1}, nodeID={2}), "
    "because the node is not connected."};
inline constexpr LogMessage storeSlotsUsed{
    65159, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, topic_type={1}, nodeID={2}), "
    "because the maximum number of allowed maps ({3}) is already used."};
// The version is written into the text, so raising the required one means editing it here as well.
inline constexpr LogMessage storeManagerTooOld{
    65164, Level::error,
    "TWB-CM client failed to resolve message store location (topic_name={0}, topic_type={1}, nodeID={2}), "
    "because the TWB-CM Server that this TWB-CM client connected to is not 2400 version or above."};
// At full detail, while the lack of a connection, in the next message, is an error: giving up what
// the node does not hold changes nothing.
inline constexpr LogMessage leadershipNotHeld{65454, Level::fullDetail,
                                              "TWB-CM client failed to give up a leadership (nodeID={0}, "
                                              "tierID={1}), because the node does not hold the leadership."};
inline constexpr LogMessage leadershipNotConnected{
    65455, Level::error,
    "TWB-CM client failed to give up a leadership (nodeID={0}, tierID={1}), because the node is not "
    "connected."};
inline constexpr LogMessage givingUpLeadership{65456, Level::fullDetail,
                                               "The give up leadership (nodeID={0}, tierID={1}) is being "
                                               "processed by the TWB-CM client (clientID={2})."};

// ---- Sending ----

inline constexpr LogMessage portsCut{
    65096, Level::warning,
    "The packet buffer (size={0}, nodeID={1}) is too small for the array of the receiver ports ({2}). Only "
    "the first {3} ports will be sent to the TWB-CM Server."};
// The first four arguments describe the destination and its place in the list; the other four tell
// which map it belongs to.
inline constexpr LogMessage restoreDestinationNotValid{
    65134, Level::error,
    "The destination address (address={0}, port_number={1}, repair_port={2}) at index {3} in the restore map "
    "(topic_name={4}, topic_type={5}, topic_id={6}, nodeID={7}) is not valid."};
// The two numbers around the colon are separate arguments, 6 and 7, and the buffer's size is
// argument 8. Together they show how far the list was cut.
inline constexpr LogMessage restoreCut{
    65135, Level::warning,
    "The restore map has been truncated (msg_type={0}, topic_name={1}, topic_type={2}, topic_id={3}, "
    "transport={4}, nodeID={5}, dest_addrs_length={6}:{7}, buff_size={8}), because the buffer is too small."};
// Number 65097 also belongs to tooLongNotSent, with the same arguments. A search by number finds
// both, and only the end of the text separates them.
inline constexpr LogMessage unknownTypeNotSent{
    65097, Level::error,
    "TWB-CM client failed to send a message (msg_type={0}, clientID={1}, nodeID={2}), because the message "
    "type is unknown."};
inline constexpr LogMessage tooLongNotSent{
    65097, Level::error,
    "TWB-CM client failed to send a message (msg_type={0}, clientID={1}, nodeID={2}), because it does not "
    "fit a packet."};
// About the queue of requests, while queueFull is about the transmitter's. The arguments are the
// same, so the number and the queue's name are what to look at.
inline constexpr LogMessage requestsFull{
    65098, Level::error,
    "TWB-CM client failed to put the message (msg_type={0}, msg_sqn={1}, clientID={2}, nodeID={3}) in the "
    "requests queue, because the queue is full."};
// queueFullForPositions takes over this text, so a new placeholder here needs an argument in the
// calls for both.
inline constexpr LogMessage queueFull{65099, Level::error,
                                      "TWB-CM client failed to submit a message (msg_type={0}, msg_sqn={1}, "
                                      "clientID={2}, nodeID={3}), because the transmitter queue is full."};
inline constexpr LogMessage queueFullForPositions{65277, queueFull.level, queueFull.text};
inline constexpr LogMessage queueFullForResend{
    65039, Level::error,
    "TWB-CM client failed to re-submit the message (msg_type={0}, msg_sqn={1}, clientID={2}, nodeID={3}), "
    "because the transmitter queue is full."};
// Both times must come from one clock for the line to make sense: a current time of 5200 with a
// resend time of 5000 means that the message went out again 200 late.
inline constexpr LogMessage resent{65038, Level::trace,
                                   "TWB-CM client re-submitted the message (msg_type={0}, msg_sqn={1}, "
                                   "completed={2}, topic_id={3}, num_sends={4}, clientID={5}, nodeID={6}), "
                                   "because no response was received yet (cur_time={7}, resend_time={8})."};
// The packet comes first, then the server, and the error last as a code and a text: nine arguments
// in all.
inline constexpr LogMessage packetNotSent{
    65064, Level::warning,
    "TWB-CM client failed to submit the packet (clientID={0}, packet_sqn={1}, num_msgs={2}, packet_size={3}) "
    "to the server (serverID={4}, address={5}:{6}). The error code is: {7}. The error is {8}"};

// ---- Time-outs and other ends of requests ----

inline constexpr LogMessage heartbeatTimeout{
    65034, Level::warning,
    "Heartbeat timeout ({0} {1} {2}) was detected (clientID={3}, nodeID={4}, serverID={5}, address={6}:{7}, "
    "numConnectFailures={8})."};
inline constexpr LogMessage nodeDisconnected{65133, Level::information,
                                             "The TWB node (nodeID={0}, clientID={1}) has been disconnected "
                                             "from the TWB-CM Server (serverID={2}, address={3}:{4})."};
// For a map request, the thread waiting in MapInCreation::resolve may itself have ended it,
// through endIfOverdue, and not the timer.
inline constexpr LogMessage requestTimedOut{
    65035, Level::fullDetail,
    "Timeout ({0} {1}) was detected for the message (msg_type={2}, msg_sqn={3}, topic_id={4}, num_sends={5}, "
    "clientID={6}, nodeID={7})."};
inline constexpr LogMessage connectTimeout{65036, Level::information,
                                           "Connect timeout ({0} {1}) occurred (clientID={2}, serverID={3}, "
                                           "server_addr={4}:{5}, numConnectFailures={6})."};
// Starts with the node, which shifts client and server by one place against connectTimeout, and
// has no count of failures.
inline constexpr LogMessage nodeConnectTimeout{
    65126, Level::information,
    "Connect timeout ({0} {1}) occurred (nodeID={2}, clientID={3}, serverID={4}, server_addr={5}:{6})."};
// The number of mapping records is the last argument, after the server.
inline constexpr LogMessage removalTimedOut{
    65037, Level::fullDetail,
    "The topic mapping (topic_id={0}, topic_type={1}, clientID={2}, nodeID={3}, serverID={4}) has been "
    "removed (num_tmap_recs={5}), because the a timeout was detected."};
// removalDiscarded uses the same text, so whether a resolve or a removal was dropped can be read
// only from the number, 65040 or 65041.
inline constexpr LogMessage resolveDiscarded{
    65040, Level::fullDetail,
    "The topic mapping (topic_id={0}, topic_type={1}, transport={2}, clientID={3}, nodeID={4}, serverID={5}) "
    "has been removed (num_tmap_recs={6}), because the request queue is cleaned up."};
inline constexpr LogMessage removalDiscarded{65041, resolveDiscarded.level, resolveDiscarded.text};
// The record count precedes the manager's error, although the error is the reason for the removal.
inline constexpr LogMessage mapRefused{
    65089, Level::fullDetail,
    "The topic mapping (topic_id={0}, clientID={1}, nodeID={2}, serverID={3}) has been removed "
    "(num_tmap_recs={4}), because an error ({5}) returned by the TWB-CM Server."};
inline constexpr LogMessage notificationRefused{
    65210, Level::fullDetail,
    "The TWB-CM Client received error code for the notification (topic_id={0}, clientID={1}, nodeID={2}, "
    "serverID={3}, msg_type={4}) , because an error ({5}) returned by the TWB-CM Server."};
// The client stands before the node here, the other way round than in nodeDisconnected. Both are
// identifiers, so a swap would not be noticed in the output.
inline constexpr LogMessage nodeUnknownToManager{
    65090, Level::information,
    "The TWB node (clientID={0}, nodeID={1}, serverID={2}) should be reconnected, because an error ({3}) "
    "returned by the TWB-CM Server."};
// The manager's version is argument 0 and the client's argument 1. The text says which is lower,
// so the first number should be the smaller one.
inline constexpr LogMessage managerIsOlder{
    65136, Level::warning,
    "The Coordination Manager server protocol version is lower than this client version. The TWB-CM server "
    "protocol version is {0}. The TWB-CM client protocol version is {1}."};
inline constexpr LogMessage reconnectingWithVersion{
    65137, Level::information,
    "The TWB-CM client attempts automatic re-connect to the TWB-CM server using version {0}."};

// ---- Reception ----

inline constexpr LogMessage receiveFailed{65063, Level::error,
                                          "An attempt to receive data from the socket failed. The return "
                                          "value is {0}. The error code is {1}. The error is: {2}."};
// Gives just the length received and the client, and no header fields as packetCorrupted does.
inline constexpr LogMessage packetTooShort{65091, Level::error,
                                           "The TWB-CM packet (buff_length={0}, clientID={1}) is corrupted."};
// Shares its nine arguments and their order with packetCorrupted. The length of the packet and
// that of the buffer stand side by side, so a difference between them is easy to see.
inline constexpr LogMessage packetReceived{
    65092, Level::trace,
    "The TWB-CM packet (signature={0}, version={1}, serviceID={2}, clientID={3}, serverID={4}, "
    "packet_sqn={5}, num_msgs={6}, packet_length={7}, buff_length={8}) has been received."};
inline constexpr LogMessage packetCorrupted{
    65093, Level::error,
    "The TWB-CM packet (signature={0}, version={1}, serviceID={2}, clientID={3}, serverID={4}, "
    "packet_sqn={5}, num_msgs={6}, packet_length={7}, buff_length={8}) is corrupted."};
// Two client identifiers: argument 2 is the one in the packet, argument 4 this client's own.
inline constexpr LogMessage packetForAnother{
    65094, Level::fullDetail,
    "The TWB-CM packet (packet_length={0}, num_msgs={1}, clientID={2}, serverID={3}) has been dropped, "
    "because it is not directed to this client (clientID={4})."};
// The message's two values come first, then the nine of packetCorrupted, each moved up by two: the
// signature is 2 instead of 0, the buffer length 10 instead of 8.
inline constexpr LogMessage messageOverruns{
    65095, Level::error,
    "The TWB-CM message (msg_sqn={0}, msg_length={1}) in the TWB-CM packet (signature={2}, version={3}, "
    "serviceID={4}, clientID={5}, serverID={6}, packet_sqn={7}, num_msgs={8}, packet_length={9}, "
    "buff_length={10}) is not valid."};
inline constexpr LogMessage messageReceived{
    65065, Level::trace,
    "The TWB-CM message (type={0}, msg_sqn={1}, msg_length={2}, fragmented={3}) has been received "
    "(clientID={4}, serverID={5})."};
// Argument 5 is the server that sent the message and argument 6 the one the client is connected
// to.
inline constexpr LogMessage notFromConnectedServer{
    65066, Level::fullDetail,
    "The TWB-CM message (msg_type={0}, msg_sqn={1}, msg_length={2}, fragmented={3}, clientID={4}, "
    "serverID={5}) has been dropped, because it was not sent by the connected server (serverID={6})."};
// Argument 1 is the response's own sequence number, argument 2 that of the request it answers,
// which is the one to look for among the sent messages.
inline constexpr LogMessage noRequestFound{
    65068, Level::fullDetail,
    "The TWB-CM response (type={0}, msg_sqn={1}, req_sqn={2}, clientID={3}, serverID={4}) has been dropped, "
    "because no request was found."};
// Type and request number appear twice, first as the response has them (0 and 2), then as the
// request has them (5 and 6). A difference in either pair is the mismatch.
inline constexpr LogMessage answerDoesNotMatch{
    65067, Level::error,
    "The TWB-CM response (type={0}, msg_sqn={1}, req_sqn={2}, clientID={3}, serverID={4}) does not match the "
    "request (type={5}, req_sqn={6})."};
// Only full detail, whereas an unknown type on the sending side, unknownTypeNotSent, is an error.
inline constexpr LogMessage unknownTypeReceived{65088, Level::fullDetail,
                                                "The type ({0}) of the TWB-CM message (msg_sqn={1}, "
                                                "msg_length={2}, clientID={3}, serverID={4}) is not valid."};

// ---- Connection and leadership ----

inline constexpr LogMessage tooManyNodesInHeartbeat{
    65069, Level::error,
    "The number of nodes ({0}) in the TWB-CM heartbeat response (clientID={1}, serverID={2}) is not valid."};
// The placeholders are not in reading order: the server's version is printed third from the end
// but is argument 5, after the client and its status.
inline constexpr LogMessage notConnecting{
    65070, Level::error,
    "The TWB-CM connect response (serverID={0}, address={1}:{2}, server version={5}) has been received, but "
    "the TWB-CM client (clientID={3}, status={4}) is not in a connect pending state."};
inline constexpr LogMessage tooManyNodesInConnect{
    65071, Level::error,
    "The number of nodes ({0}) in the TWB-CM connect response (clientID={1}, serverID={2}, address={3}:{4}, "
    "server version={5}) is not valid."};
inline constexpr LogMessage clientConnected{65072, Level::information,
                                            "The TWB-CM client (clientID={0}) is connected to the TWB-CM "
                                            "Server (serverID={1}, address={2}:{3}, server version={4})."};
// One for each node, whereas clientConnected is for the client as a whole. The node goes in front,
// so the other arguments are one place further on.
inline constexpr LogMessage nodeConnected{
    65128, Level::information,
    "The TWB node (nodeID={0}, clientID={1}) is connected to the TWB-CM Server (serverID={2}, "
    "address={3}:{4}, server version={5})."};
// The update interval is in milliseconds; the two levels are plain numbers.
inline constexpr LogMessage levelsSet{
    65426, Level::information,
    "The TWB-CM Client (clientID={0}, serverID={1}) notification and monitoring configuration parameters are "
    "set to: notification level={2}, monitoring level={3}, monitoring update millis={4}."};
inline constexpr LogMessage mapsMarkedForRestore{
    65127, Level::information,
    "The topic mapping entries (num_tmap_recs={0}) of the TWB-CM node (nodeID={1}, clientID={2}, "
    "serverID={3}) were marked for restored, because the TWB-CM client switched the TWB-CM Server."};
// Has the same arguments as unknownNodeInMessage, and the texts differ in one word, response or
// message.
inline constexpr LogMessage unknownNodeInAnswer{
    65073, Level::error,
    "The TWB node (nodeID={0}) in the response (msg_sqn={1}, req_sqn={2}, msg_type={3}, clientID={4}, "
    "serverID={5}) is not valid."};
// The server's version is argument 8 but is printed before the node and its status, 6 and 7. The
// call passes it last.
inline constexpr LogMessage nodeNotConnecting{
    65074, Level::error,
    "The TWB-CM connect node response has been received (msg_sqn={0}, req_sqn={1}, clientID={2}, "
    "serverID={3}, server_addr={4}:{5}, server version={8}), but the TWB node is not in a connect pending "
    "state (nodeID={6}, status={7})."};
inline constexpr LogMessage unknownNodeInMessage{
    65075, Level::error,
    "The TWB node (nodeID={0}) in the message (msg_sqn={1}, req_sqn={2}, msg_type={3}, clientID={4}, "
    "serverID={5}) is not valid."};
// Two tier numbers: argument 0 is the one found not valid, and argument 5 is printed later as
// tierID, so that they can be compared.
inline constexpr LogMessage wrongTier{
    65460, Level::error,
    "The tier ID ({0}) of the TWB node (nodeID={1}) in the response (msg_sqn={2}, req_sqn={3}, msg_type={4}, "
    "tierID={5}, clientID={6}, serverID={7}) is not valid."};
// Names only the node, so the tier has to be found from other records of the same node.
inline constexpr LogMessage leadershipCancelled{
    65461, Level::information,
    "The leadership of the TWB node (nodeID={0}) has been cancelled by the Tier Arbitrator server."};

}  // namespace kx::twb::cm::client_messages
