/*
 * Holds the receiver's log messages as compile-time constants, each with a number, a level and a
 * text with places for arguments. Code passes a constant to vyr_log with the arguments behind it:
 * {0} takes the first, {1} the second, whatever order the sentence uses them in. Adding or moving
 * a place therefore means changing the calls as well. The level is a field of its own and cannot
 * be told from the number: numbers from 11000 occur at several levels, and a few others differ
 * from their neighbours. The groups follow the receiver's work, from API calls and configuration
 * through topics and streams to delivery and alerts.
 */
#pragma once

#include "lib/twb/src/foundation/messages.h"

namespace kx::twb::rx::message {

// ---- Operations ----

inline constexpr LogMessage parameterIsNull{13001, Level::error,
                                            "The {0} parameter is NULL while calling to the method {1}."};
inline constexpr LogMessage topicUnknown{13003, Level::error,
                                         "The topic ({0}), which was passed to the {1} method, is unknown."};
// The method's name is part of the text and not an argument, so this fits vyrRxChangeLogLevel and
// no other method.
inline constexpr LogMessage badLogLevel{
    13011, Level::error,
    "The log_level value {0} that was passed to the vyrRxChangeLogLevel method was not valid."};
// Close in wording to parameterIsNull but with a number of its own, so swapping the two changes
// what a search by number finds. locateStore fills {0} with "topic_params", "store_location" or
// "twbcm_params", and {1} with the name of the operation.
inline constexpr LogMessage argumentIsNull{
    13012, Level::error,
    "The {0} parameter passed to the {1} method is not valid because the value is NULL."};
// Gives the name of the parameter and not the value that was refused. A caller who wants the value
// in the log has to write it separately.
inline constexpr LogMessage badRunTimeParameter{13325, Level::error,
                                                "The configuration parameter ({0}), passed to the "
                                                "vyrRxChangeConfigurationParameters method, was not valid."};
inline constexpr LogMessage topicBusy{14001, Level::warning,
                                      "The {0} topic is busy while calling the {1} method."};
// {1} is the mode that the topic has. The mode it would need is fixed in the text, so passing the
// needed one would make the sentence contradict itself.
inline constexpr LogMessage notAFailoverTopic{
    13060, Level::error,
    "The VYR receiver failed to set the message sequence number for topic {0}. The topic reliability mode "
    "({1}) is not VYR_RELIABLE_FAILOVER."};
// Two ids stand side by side: {1} is the one by which the topic is busy, {2} that of the request.
// Swapped, the line would still read well but blame the wrong side.
inline constexpr LogMessage operationLockBusy{18131, Level::fullDetail,
                                              "tp_lock(): topic {0} is busy by id {1} , req_id {2}"};

// ---- Configuration ----

inline constexpr LogMessage protocolNotSupported{
    13043, Level::error, "VYR configuration parameter is not valid: Protocol={0}({1}) is not supported."};
// Takes ten arguments: the parameter's name, the refused value, then four pairs of a valid value's
// name and number. One more valid protocol needs a further pair, {10}({11}), in the text and in
// the calls.
inline constexpr LogMessage badProtocol{
    11372, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are {2}({3}) or "
    "{4}({5}) or {6}({7}) or {8}({9})."};
// Has the same ten places as badProtocol, in the same order; just the words between the pairs
// differ.
inline constexpr LogMessage badIpVersion{
    13058, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are {2}({3}), "
    "{4}({5}), {6}({7}), {8}({9})."};
// The name comes first in the argument list though the sentence begins with the value. Arguments
// "X", 70000, 0 and 65535 read as value 70000 for parameter X, with [0 65535] as the valid range,
// both ends included.
inline constexpr LogMessage valueOutOfRange{
    13050, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are [{2} {3}]."};
// The rule concerns the pair: a NULL list with Nparams 0 is consistent, a NULL list with Nparams 3
// is not, and the 3 is what {0} shows.
inline constexpr LogMessage ancillaryParamsMissing{
    13047, Level::error,
    "The AncillaryParams and Nparams configuration parameters are not consistent.  When AncillaryParams is "
    "NULL, Nparams should be 0.  The Nparams configuration parameter is set to {0}."};
// NONE is a valid value that stands for no file, so a file that is really called NONE cannot be
// named this way.
inline constexpr LogMessage fileNotReadable{
    13053, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are NONE or the "
    "name of a valid and readable file."};
// Word for word the text of valueOutOfRange, with a number of its own. A change to the wording or
// the places of one has to be made in both if they are to stay alike.
inline constexpr LogMessage badMemoryLimit{
    13054, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are [{2} {3}]."};
// The value in force comes before the one asked for: a request of 10 with a minimum of 64 passes
// the name, 64 and 10. It is a warning because the receiver goes on with the corrected value.
inline constexpr LogMessage raisedToMinimum{14002, Level::warning,
                                            "The {0} advanced configuration parameter was set to the allowed "
                                            "minimum value of {1}. The requested value was {2}."};
// Mirrors raisedToMinimum with the same order of arguments: name, limit, request. A request of 900
// with a maximum of 500 passes the name, 500 and 900.
inline constexpr LogMessage loweredToMaximum{14003, Level::warning,
                                             "The {0} advanced configuration parameter was set to the "
                                             "allowed maximum value of {1}. The requested value was {2}."};
// Nearly the same sentence as badAdvancedConfiguration, and neither takes arguments. In a log the
// number, 13188 or 13036, is the sure way to tell which of the two it was.
inline constexpr LogMessage badBasicConfiguration{13188, Level::error,
                                                  "The VYR receiver instance initialization failed due to a "
                                                  "configuration error. Check the configuration parameters."};
inline constexpr LogMessage badAdvancedConfiguration{
    13036, Level::error,
    "The VYR receiver instance initialization has failed because of a configuration error. Check the "
    "configuration parameters."};
inline constexpr LogMessage usingDefaultFile{
    15055, Level::information,
    "The VYR receiver instance is being created using the default advanced configuration file {0}."};
// Information in spite of a number among the warnings: the default file may be absent, and the
// default parameters then apply. A file that was named but cannot be opened is an error, see
// advancedFileNotOpened.
inline constexpr LogMessage noDefaultFile{
    14054, Level::information,
    "The default advanced configuration file {0} was not found. The VYR receiver is using the default "
    "advanced configuration parameters."};
inline constexpr LogMessage advancedFileNotOpened{
    13035, Level::error,
    "The VYR receiver failed to open the specified advanced configuration file {0}. The error code is {1}"};
// Stands for a file that was specified; the default file has usingDefaultFile. The two tell from
// the log which source the advanced parameters came from.
inline constexpr LogMessage usingAdvancedFile{
    15054, Level::information,
    "The VYR receiver instance is being created using the advanced configuration file {0}."};
// {0} is the line itself. The text has no place for the name of the file or the position of the
// line, so the content has to be enough to find it.
inline constexpr LogMessage badFileLine{14095, Level::warning,
                                        "A line in the VYR receiver advanced config file is not valid: {0}."};
// The counterpart of badFileLine for entries that come in AncillaryParams and not from a file. It
// is a warning too, so a bad entry is handled alike whichever way it came.
inline constexpr LogMessage badAncillaryEntry{
    14191, Level::warning, "An entry in the VYR receiver AncillaryParams is not valid: {0}."};
inline constexpr LogMessage logFileNotOpened{13189, Level::error,
                                             "The VYR receiver failed to open the specified advanced "
                                             "configuration log file {0}. The error code is {1}."};

// ---- Port entries ----

inline constexpr LogMessage interfacesNeedPorts{
    11159, Level::error,
    "The UdpPortsLength configuration parameter value must be greater than zero when networkInterfaces are "
    "given. The requested value was {0}."};
// The port count has to suit the protocol and the list together: above zero for TCP, 0 for
// VYR_PGM_IP, and 0 when UdpPorts is NULL. TCP with a NULL list thus meets no valid count: 0
// breaks this rule, and 2 breaks that of portsMissing.
inline constexpr LogMessage tcpNeedsPorts{11234, Level::error,
                                          "The UdpPortsLength configuration parameter value must be greater "
                                          "than zero for the TCP Protocol. The requested value was {0}."};
inline constexpr LogMessage rawIpTakesNoPorts{13044, Level::error,
                                              "The UdpPortsLength configuration parameter value must be 0 "
                                              "for Protocol VYR_PGM_IP.  The requested value was {0}."};
inline constexpr LogMessage portsMissing{13045, Level::error,
                                         "The UdpPortsLength configuration parameter must be 0 when UdpPorts "
                                         "is NULL.  The requested value was {0}."};
// {0} is the place of the entry in the list of ports, {1} the id that matched no net_if_id. Unlike
// backup_if_id, the primary one has no exception for zero.
inline constexpr LogMessage unknownPrimaryInterface{
    11160, Level::error,
    "The primary_if_id field of the vyrPort must be equal to the net_if_id field of one of the network "
    "interfaces provided in the VYR Receiver list of networkInterfaces. The given value of entry {0} is "
    "{1}."};
// Zero stands for no backup and is not looked up. Any other value has to match an interface, so an
// interface with net_if_id 0 could not serve as a backup.
inline constexpr LogMessage unknownBackupInterface{
    11319, Level::error,
    "The backup_if_id field of the vyrPort, when not zero, must be equal to the net_if_id field of one of "
    "the network interfaces provided in the VYR Receiver list of networkInterfaces. The given value of entry "
    "{0} is {1}."};
// A further demand on an id that unknownBackupInterface would let through: the interface exists,
// but its protocol is not one of the three named.
inline constexpr LogMessage badBackupProtocol{
    11320, Level::error,
    "The backup_if_id field of the vyrPort, when not zero, must point to an interface that is using one of "
    "the protocols VYR_PGM_IB, VYR_PGM_IB_IP, or VYR_TCP_IB. The given value of entry {0} is {1}."};
// The words ALL and NONE and an empty value are valid beside an address, so a check that simply
// parses an address would refuse too much.
inline constexpr LogMessage badPortInterface{
    13051, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are ALL, NONE, "
    "empty, or valid IP address."};
// Covers two faults in one text: a bound outside 0 to 65535, and bounds in the wrong order. 5000
// and 4000 fail although each is a valid port.
inline constexpr LogMessage badPortRange{
    13052, Level::error,
    "The requested values {1} and {2} for configuration parameter {0} are not valid. The valid values [0 "
    "65535], and  low bound port must be less than port range high."};
// {0} is an index into UdpPorts and not a port number.
inline constexpr LogMessage tcpPortNotUnicast{11235, Level::error,
                                              "The vyrPort.type must be VYR_PORT_TYPE_UNICAST when using an "
                                              "interface with a TCP protocol. The UdpPorts index is {0}."};
// The outer places are indexes and the middle one is the port: arguments 3, 35000 and 1 say that
// entry 3 repeats the port 35000 of entry 1.
inline constexpr LogMessage duplicatePort{
    13095, Level::error,
    "The UdpPorts configuration parameter is not valid. UdpPorts[{0}].port_number ({1}) is a duplicate of "
    "UdpPorts[{2}].port_number."};
inline constexpr LogMessage segmentMissing{
    13055, Level::error,
    "Configuration parameter is not valid. UdpPorts[{0}].shm_info is NULL. Must be a valid pointer."};
// Takes its arguments in the order of duplicatePort: an index, the shared name, the other index.
// The sentence names them in a different order, so go by the places.
inline constexpr LogMessage duplicateSegment{
    13059, Level::error,
    "The UdpPorts configuration parameter is not valid.  The name ({1}) attribute of the shared memory info "
    "object of the UdpPorts {0} is a duplicate with the name attribute of the shared memory object of the "
    "UdpPorts {2}."};

// ---- Instances and their threads ----

inline constexpr LogMessage noFreeInstance{13033, Level::error,
                                           "All available VYR receiver instances are already in use."};
// Has no place for a cause. Whoever reports a failed start with this should have logged the reason
// with a more exact message before.
inline constexpr LogMessage initialisationFailed{13034, Level::error,
                                                 "The VYR receiver instance initialization failed."};
inline constexpr LogMessage monitorNotLoaded{
    13190, Level::error,
    "The VYR receiver failed to load the external monitoring library {0}. Error message: {1}."};
// The refused level comes first and the one in force second, the reverse of raisedToMinimum and
// loweredToMaximum. A level of 9 brought down to 3 passes 9, then 3.
inline constexpr LogMessage clockLevelAdjusted{
    11048, Level::warning,
    "The Synchronised Group Clock level {0} is not valid for the VYR receiver. The Synchronised Group Clock "
    "Level has been adjusted to {1}."};
inline constexpr LogMessage loggerUsesGroupClock{11053, Level::information,
                                                 "The VYR receiver successfully set the get time callback "
                                                 "for the Synchronised Group Clock for the instance logger."};
inline constexpr LogMessage loggerWithoutGroupClock{
    11050, Level::warning,
    "The VYR receiver did not set the get_time callback for the Synchronised Group Clock for the instance "
    "logger. The error code is {0}."};
// Concerns the receiver's own time callback. The clock of the instance's logger is set separately,
// and loggerUsesGroupClock or loggerWithoutGroupClock tells how that went.
inline constexpr LogMessage usingGroupClock{
    11058, Level::moreDetail,
    "The VYR receiver successfully set the Synchronised Group Clock external time callback."};
// A missing callback is allowed, hence a warning. It tells the user beforehand that events such as
// memory and NAK rate alerts will not reach the application.
inline constexpr LogMessage alertsWithoutListener{
    14057, Level::warning,
    "on_event callback is set to NULL for VYR receiver instance. Instance events such as Memory and NackRate "
    "Alerts will not be delivered."};
// The message comes before the code here and in clientNotStopped, while storeNotLocated takes the
// code first. Check the places before copying a call from one to the other.
inline constexpr LogMessage clientNotStarted{11133, Level::error,
                                             "The VYR receiver failed to initialize the TWB-CM Client. The "
                                             "error message is: {0}. The error code is: {1}."};
// Tells of a setting that the receiver switched on itself, so a user who finds UseJoinRefCount
// active without having asked for it can see why.
inline constexpr LogMessage joinCountEnabled{
    11134, Level::information,
    "The VYR receiver enabled UseJoinRefCount since the TWB-CM Client is enabled."};
inline constexpr LogMessage threadsRunning{15060, Level::information,
                                           "All VYR receiver instance threads are up and running."};
inline constexpr LogMessage tasksNotCreated{13078, Level::error,
                                            "The VYR receiver failed to create the TaskTimer tasks."};
inline constexpr LogMessage threadNotCreated{
    13079, Level::error, "The VYR receiver failed to create the {0} thread. The error is: {1}"};
inline constexpr LogMessage threadCreated{15066, Level::information, "{0} thread created. Thread id: {1}"};
// Being created and running are two events. A thread with threadCreated in the log but not this
// one was started and has not yet reported that it runs.
inline constexpr LogMessage threadRunning{15069, Level::information,
                                          "The {0} thread is running. Thread id: {1} ({2})."};
// The text is nothing but two places, so all that a reader can understand of it has to come from
// the caller's arguments.
inline constexpr LogMessage threadPriority{16110, Level::detail, "{0}: {1}"};
inline constexpr LogMessage threadStopped{15067, Level::information, "The {0}({1}) thread was stopped."};
inline constexpr LogMessage waitingForThreads{16104, Level::detail, "Start waiting for threads to stop."};
// At detail level although the stop is incomplete: with ThreadTerminationTimeoutMilli set, leaving
// threads behind is an outcome that the user has accepted.
inline constexpr LogMessage threadsStillRunning{
    11424, Level::detail,
    "The VYR receiver could not stop all its threads. The VYR receiver will not cancel the remaining threads "
    "since ThreadTerminationTimeoutMilli was set."};
inline constexpr LogMessage threadsStopped{15068, Level::information,
                                           "All VYR receiver threads have stopped."};
inline constexpr LogMessage clientStopped{15402, Level::information,
                                          "The VYR instance {0} successfully stopped the TWB-CM Client"};
inline constexpr LogMessage clientNotStopped{
    11132, Level::error,
    "The TWB-CM client for VYR receiver instance {0} was not stopped properly. The error message is: {1}. "
    "The error code is: {2}."};
// Names the instance, which threadsStopped does not. In a process with several instances this is
// the one that tells which of them has come to rest.
inline constexpr LogMessage instanceThreadsStopped{15052, Level::information,
                                                   "All threads have stopped for VYR receiver instance {0}."};

// ---- Interfaces and ports ----

inline constexpr LogMessage noLocalInterface{
    13039, Level::error,
    "The VYR receiver failed to obtain the local network interface. Error message: {0}."};
// There is a text for each of three sockets: receive, unicast NAK and multicast NAK. Which one
// failed is told by the constant, so a call has to pick the right one and passes nothing but the
// error's text.
inline constexpr LogMessage receiveSocketNotCreated{
    13040, Level::error, "The VYR receiver failed to create the receive socket. The error message is {0}."};
inline constexpr LogMessage unicastNakSocketNotCreated{
    13041, Level::error, "The VYR receiver failed to create the unicast NACKS socket. Error message: {0}."};
inline constexpr LogMessage multicastNakSocketNotCreated{
    13042, Level::error,
    "The VYR receiver failed to create multicast NACKS socket. The error message is {0}."};
// The three closing texts mirror the three for creation: same sockets, same single argument.
inline constexpr LogMessage receiveSocketNotClosed{
    13025, Level::error, "The receive socket was not closed properly. The error message is: {0}."};
inline constexpr LogMessage unicastNakSocketNotClosed{
    13026, Level::error, "The unicast NACK socket was not closed properly. The error message is: {0}."};
inline constexpr LogMessage multicastNakSocketNotClosed{
    13027, Level::error, "The multicast NACK socket was not closed properly. The error message is: {0}."};
// The entry is ignored and the rest of UdpPorts still counts, hence a warning. {0} is the index of
// the entry, as a dynamic entry has no port number to show.
inline constexpr LogMessage dynamicPortNotUnicast{
    14058, Level::warning,
    "The dynamic port assignment is only available for unicast type ports. Entry {0} in the UdpPorts "
    "configuration parameter is ignored."};
// The index stands between two ranges: requested low, requested high, index, default low, default
// high. With the index put first, the numbers would slip into the wrong brackets without anything
// to show it.
inline constexpr LogMessage defaultPortRangeUsed{
    14059, Level::warning,
    "The dynamic port range ({0} {1}) is not valid for entry {2} in the UdpPorts configuration parameter. "
    "Default range ({3} {4}) will be used."};
// One of four texts that differ in address family and socket type. These are fixed in the text, so
// the caller chooses by constant and passes the size, then the port.
inline constexpr LogMessage ipv4MulticastBuffer{
    15056, Level::information,
    "Socket option SO_RCVBUF is set to {0} for the IPV4 multicast socket on port {1}."};
inline constexpr LogMessage ipv4UnicastBuffer{
    15057, Level::information,
    "Socket option SO_RCVBUF is set to {0} for the IPV4 unicast socket on port {1}."};
inline constexpr LogMessage ipv6MulticastBuffer{
    15058, Level::information,
    "Socket option SO_RCVBUF is set to {0} for the IPV6 multicast socket on port {1}."};
inline constexpr LogMessage ipv6UnicastBuffer{
    15059, Level::information,
    "Socket option SO_RCVBUF is set to {0} for the IPV6 unicast socket on port {1}."};
// Takes the type of socket as {1}, while ipv6BufferTooSmall names the family in its text and takes
// the size alone. A shared call for both families would have to allow for that.
inline constexpr LogMessage ipv4BufferTooSmall{14060, Level::warning,
                                               "Failed to set the socket buffer size to {0} for the {1} "
                                               "socket. This might lead to performance degradation."};
inline constexpr LogMessage ipv6BufferTooSmall{14192, Level::warning,
                                               "Failed to set the socket buffer size to {0} for the IPV6 "
                                               "socket. This might lead to performance degradation."};
// This text ends with a line break of its own, unlike the others here. The two values in brackets
// have no label, so their order is known to the caller alone.
inline constexpr LogMessage dedicatedMode{
    11452, Level::information,
    "PacketProcessor thread {0} is working in dedicated mode ({1},{2}) serving port: {3}\n"};
inline constexpr LogMessage portRemoved{11099, Level::information,
                                        "The PacketProcessor thread removed the vyrPort {0}."};
// {2} is a count, so that one line can stand for a run of failures: 40 failed receives with the
// same error need not give 40 lines.
inline constexpr LogMessage receiveFailed{18100, Level::fullDetail,
                                          "vyrRecvPacket failed: {0} ; error {1} occured {2} times"};
inline constexpr LogMessage segmentUnusable{
    11079, Level::error, "The PacketProcessor thread detected unusable shared memory (name={0})."};

// ---- Topics ----

inline constexpr LogMessage tooManyTopics{13066, Level::error,
                                          "The VYR receiver failed to create the receiver topic {0}. The "
                                          "topics per instance limit ({1}) has been reached"};
// {1} is the length found and {2} the greatest one allowed. The name is printed as well, so the
// line can be as long as the name that was refused.
inline constexpr LogMessage topicNameTooLong{
    13067, Level::error,
    "The VYR receiver failed to create the receiver topic. The topic name ({0}) is too long ({1}). The "
    "maximum topic name length is {2}"};
// Takes no argument, since the name that would identify the topic is the very thing that is
// missing.
inline constexpr LogMessage mappingNeedsName{
    11325, Level::error,
    "A Topic name must be provided when using an accept_stream callback and topic mapping."};
// {1} is the handle of the topic that has the name already. The new one was not created and has no
// handle to show.
inline constexpr LogMessage topicExists{13068, Level::error,
                                        "The VYR receiver failed to create the receiver topic. The topic "
                                        "with name ({0}) already exists with handle {1}."};
inline constexpr LogMessage backtrackUnreliable{
    13048, Level::error,
    "Configuration parameter is not valid. stream_join_backtrack is not supported for unreliable topics."};
inline constexpr LogMessage badReliability{13069, Level::error,
                                           "The VYR receiver failed to create the receiver topic {0}. The "
                                           "specified reliability_level ({1}) is not valid."};
// The three callbacks have labels in the text, so their order is fixed: on_message, on_packet,
// on_data. createRetrieval heeds the rule of one callback too: it clears on_data before it puts
// copy_out_packet into on_packet.
inline constexpr LogMessage notOneCallback{
    13070, Level::error,
    "The VYR receiver failed to create the receiver topic {0} because more than one message receive callback "
    "specified. on_message={1} on_packet={2} on_data={3}"};
// Like the next three, this shows the refused value but not the valid ones, so a new mode needs no
// change to the text. badProtocol, which lists them, does need one.
inline constexpr LogMessage badBrisklaneMode{13071, Level::error,
                                             "The VYR receiver failed to create the {0} receiver topic. The "
                                             "specified Brisklane mode ({1}) is not valid."};
inline constexpr LogMessage badFilterByStreamMode{13072, Level::error,
                                                  "The VYR receiver failed to create the {0} receiver topic. "
                                                  "The specified FilterByStream mode ({1}) is not valid."};
inline constexpr LogMessage badNumberingPolicy{11193, Level::error,
                                               "The VYR receiver failed to create the {0} receiver topic. "
                                               "The specified msg_sqn_policy ({1}) is not valid."};
inline constexpr LogMessage badLoggingControl{11423, Level::error,
                                              "The VYR receiver failed to create a receiver topic {0} since "
                                              "the value provided to logging_control ({1}) is not valid."};
// A selector decides by the properties of a message, so with these disabled it would have nothing
// to test. The topic is refused for it and the selector is not silently ignored.
inline constexpr LogMessage selectorNeedsProperties{
    13073, Level::error,
    "The VYR receiver failed to create the {0} receiver topic because the message selector was provided for "
    "the topic with message properties disabled."};
// Takes five arguments: the topic, the parser's error, the selector and two more settings of the
// filter. The error comes before the selector it is about.
inline constexpr LogMessage badSelector{
    13022, Level::error,
    "The VYR receiver failed to parse the message selector for the topic({0}). The error is: {1}. The "
    "selector is: selector={2}, app_filters_length={3}, all_props_filter={4}."};
inline constexpr LogMessage topicClosed{15065, Level::information, "The receiver topic {0} has been closed."};

// ---- Topic mapping, late join and durable subscription ----

inline constexpr LogMessage mappingNeedsClient{
    11135, Level::error,
    "Topic Mapping is not supported on an instance that was not configured to use Topic Mapping services."};
inline constexpr LogMessage mapNotResolved{
    11373, Level::error,
    "The VYR receiver was unable to resolve configuration parameters for topic {0} using the TWB-CM Client."};
// Takes eight arguments: name, value, then three pairs of a valid value's name and number. It
// follows the pattern of badProtocol with one pair less.
inline constexpr LogMessage badMappingLevel{
    11137, Level::error,
    "The VYR receiver topic configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are {2}({3}), {4}({5}), or {6}({7})."};
// An error, as the topic is not created. The texts below for a port that is not open or cannot be
// added concern a single entry of the mapping and are warnings.
inline constexpr LogMessage mappedGroupNotJoined{
    11140, Level::error,
    "The VYR receiver failed to create the {0} topic because it failed to join the multicast group ({1}) "
    "obtained by the topic mapping service."};
// Not a failure: the topic takes unicast alone, so the multicast addresses that the mapping gives
// are of no use to it.
inline constexpr LogMessage mappedAddressIgnored{11177, Level::information,
                                                 "The TWB-CM Client resolved topic mapping request for "
                                                 "tmap_unicast_only topic {0}, addresses are ignored."};
inline constexpr LogMessage mappedPortNotOpen{
    11138, Level::warning,
    "The VYR receiver failed to process a topic mapping entry for topic {0} because the receiver is not "
    "configured to listen to the port ({1}) obtained by the topic mapping service."};
// Apart from mappedPortNotOpen because an entry may name two ports, one for data and one for
// repairs, and either can be missing from the configuration.
inline constexpr LogMessage mappedRepairPortNotOpen{
    11139, Level::warning,
    "The VYR receiver failed to process a topic mapping entry for topic {0} because the receiver is not "
    "configured to listen to the repair port ({1}) obtained by the topic mapping service."};
// The port comes first and the topic second here and in mappedPortAdded, the reverse of the two
// texts above. A call copied from those would print the topic as the port.
inline constexpr LogMessage mappedPortNotAdded{
    11183, Level::warning,
    "The VYR receiver failed to add a port ({0}) while processing a topic mapping entry for topic {1}."};
inline constexpr LogMessage mappedPortAdded{
    11182, Level::information,
    "The VYR receiver added a port ({0}) while processing a topic mapping entry for topic {1}."};
inline constexpr LogMessage mapNotRemoved{
    11141, Level::warning,
    "The TWB-CM Client call to remove map failed when closing receiver topic {0}, with error: {2}({3})."};
// createRetrieval logs this for values below 0, such as -1. Zero is valid: without durable it
// means that the topic has no retrieval at all.
inline constexpr LogMessage badPositionCount{11194, Level::error,
                                             "The mslj_pos_size ({0}) configuration parameter is not valid.  "
                                             "The valid values are greater or equal to 0."};
// createDurable logs this for a value that is not zero but lacks the VYR_DURABLE bit. The value is
// shown as it was given, so that the stray bits can be seen.
inline constexpr LogMessage badDurableValue{
    11238, Level::error,
    "The VYR receiver failed to create topic {0}. Topic configuration parameter (durable={1}) is not valid."};
// createDurable comes to this after its check of the durable value. With a bad value and no client
// at once, the log therefore has badDurableValue and not this one.
inline constexpr LogMessage durableNeedsClient{11236, Level::error,
                                               "Durable topics cannot be created on an instance that was not "
                                               "configured to use coordination manager services."};
// Logged whenever twb_ds_create gives no object, whatever the cause. The exact code goes back to
// the caller of createDurable and has no place in the text.
inline constexpr LogMessage durableNotCreated{
    11237, Level::error,
    "The VYR receiver failed to create topic {0}. The topic is configured as durable (durable={1}), but the "
    "durability service in the coordination manager could not be started."};
// The late join counterpart of durableNotCreated. Here too the code is returned and not logged.
inline constexpr LogMessage lateJoinNotCreated{11195, Level::error,
                                               "The VYR receiver failed to create ms_latejoin topic {0}."};
inline constexpr LogMessage durableNotStarted{
    11239, Level::error, "The VYR receiver failed to start the durable component for topic {0}."};
// startRetrieval chooses between this and durableNotStarted by whether the topic has a durable
// object. Both take the topic's name, which lets one call serve for either; a further argument
// would have to go into both.
inline constexpr LogMessage lateJoinNotStarted{
    11196, Level::error, "The VYR receiver failed to start the ms_latejoin component for topic {0}."};
// locateStore passes the topic's name, the client's code and the text for that code. The caller
// gets a more general code, so the client's own is found in this line.
inline constexpr LogMessage storeNotLocated{
    11120, Level::error,
    "The TWB-CM Client failed to resolve the message store location for the receiver topic {0}. The error "
    "code is {1}. The error message is {2}."};

// ---- Groups ----

inline constexpr LogMessage badGroup{13061, Level::error, "The multicast group {0} is not valid."};
inline constexpr LogMessage groupNotJoined{13062, Level::error,
                                           "The VYR receiver failed to leave multicast group {0} because the "
                                           "receiver is not joined to the multicast group."};
// Joins are counted, and a group is left for good with the last of them. Of three joins the first
// leave finds 2 additional ones, and the receiver stays in the group.
inline constexpr LogMessage groupStillJoined{14063, Level::warning,
                                             "The VYR receiver did not leave multicast group {0} because it "
                                             "was joined to the multicast group {1} additional times."};
inline constexpr LogMessage groupJoinedAgain{
    14062, Level::warning, "The VYR receiver has already joined to multicast group {0} {1} times."};
// A warning without a cause; socketJoinFailed is the error that carries the system's description.
// To learn why a join failed, look for the latter. leaveFailed and socketLeaveFailed are paired in
// the same way.
inline constexpr LogMessage joinFailed{14064, Level::warning,
                                       "The VYR receiver failed to join multicast group {0}."};
inline constexpr LogMessage leaveFailed{14065, Level::warning,
                                        "The VYR receiver failed to leave multicast group {0}."};
// Has no count, unlike groupJoinedAgain, which tells how many times the receiver has joined.
inline constexpr LogMessage socketJoinedAlready{14066, Level::warning,
                                                "The VYR receiver has already joined multicast group {0}."};
inline constexpr LogMessage socketJoinFailed{
    13064, Level::error, "The VYR receiver failed to join the multicast group {0}. Error description: {1}"};
inline constexpr LogMessage socketLeaveFailed{
    13065, Level::error, "The VYR receiver failed to leave the multicast group {0}. Error description: {1}"};
inline constexpr LogMessage groupJoined{15061, Level::information,
                                        "The VYR receiver joined multicast group {0}."};
inline constexpr LogMessage groupLeft{15062, Level::information,
                                      "The VYR receiver left multicast group {0}."};
// The stream was found after the receiver had left its group. A new stream whose group is not
// joined is turned away with streamGroupNotJoined instead.
inline constexpr LogMessage streamOfLeftGroup{
    11161, Level::information,
    "The VYR receiver found a stream {0} that is using a destination address {1} that the receiver is no "
    "longer joined to."};

// ---- New streams ----

inline constexpr LogMessage badChecksum{18101, Level::fullDetail,
                                        "PacketProcessor_pgm(): Bad Packet ; checksum ; {0} {1} {2} {3} {4}"};
inline constexpr LogMessage badPacketType{18102, Level::fullDetail,
                                          "PacketProcessor_pgm(): Bad Packet type ; {0}"};
inline constexpr LogMessage wrongDestinationPort{
    18103, Level::fullDetail, "PacketProcessor_pgm(): Bad Packet ; dest_port diff than expected ; {0} {1}"};
// Holds a dump and no reason. The reason is in the message logged along with it, so the two belong
// together in the log.
inline constexpr LogMessage packetDump{19130, Level::trace, "PacketProcessor_pgm(): dumpBuff: {0}"};
// In PGM the first option has to be OPT_LENGTH, which gives the length of all options together.
// Without it there is no sound end for a walk through the rest.
inline constexpr LogMessage firstOptionNotLength{
    18104, Level::fullDetail, "PacketProcessor_pgm(): Bad Packet ; 1st opt not PGM_OPT_LENGTH ; ; {0} {1}"};
// Shows the two lengths and not the name: a length that breaks the limit gives no sound end for
// the text in the packet.
inline constexpr LogMessage offeredNameTooLong{
    13082, Level::error,
    "A bad packet was received. The topic name length ({0}) exceeds the maximum allowed length ({1})."};
inline constexpr LogMessage badGroupLength{13083, Level::error,
                                           "A bad packet was received. The MCAST_ADDR option contains a "
                                           "multicast group that has a length ({0}) that is not valid."};
inline constexpr LogMessage badDestinationLength{13084, Level::error,
                                                 "A bad packet was received. The UNI_INFO option contains a "
                                                 "destination address length ({0}) that is not valid."};
inline constexpr LogMessage badFirstOptions{
    13085, Level::error, "The stream {0} was rejected because it contained bad options in first packet."};
// Goes with badFirstOptions: that gives the error in short, this the details and the bytes at
// trace level. Both begin with the stream, so the lines can be matched.
inline constexpr LogMessage badFirstOptionsDump{19131, Level::trace,
                                                "PacketProcessor_pgm(): Bad options in 1st packet from "
                                                "stream {0} ({1} {2} {3}), stream rejected. dumpBuff: {4}"};
// Information, as nothing went wrong: the packet is a late trace of a stream that its transmitter
// has already ended.
inline constexpr LogMessage closedAlready{
    11427, Level::information,
    "The stream {0} was rejected because it is already closed by the transmitter."};
inline constexpr LogMessage streamGroupNotJoined{
    14069, Level::warning,
    "The VYR receiver rejected stream {0} from {1}|{2} because it uses destination address {3} that the "
    "receiver is not joined to."};
inline constexpr LogMessage streamPortNotOpen{
    14070, Level::warning,
    "The VYR receiver rejected stream {0} because it uses port {1} that the receiver is not listening on."};
// The status that the stream should have is fixed in the text, and {1} is the one found.
inline constexpr LogMessage notInHandshake{
    14071, Level::warning,
    "The VYR receiver rejected unicast stream {0} because it is not in VYR_STREAM_STATUS_HANDSHAKE status. "
    "The stream status is: {1}."};
// The ids stand between bars and their lengths come first, so that blanks and empty ids show: "ab"
// and "ab " print as lengths 2 3 and values |ab| |ab |.
inline constexpr LogMessage p2pIdDiffers{
    14072, Level::warning,
    "Reject unicast stream {0} because of p2pId mismatch.  Lengths={1} {2} , Values=|{3}| |{4}|."};
inline constexpr LogMessage notRequested{14073, Level::warning, "Reject stream {0} as it is not requested."};
// First of a run of texts for streams that do not fit their topic. They all begin with the same
// two arguments for the stream, and further values, such as the reliabilities, follow from {2} on.
inline constexpr LogMessage lacksMessageNumbers{
    13086, Level::error,
    "The {0} stream ({1}) that was received by the VYR_RELIABLE_FAILOVER topic does not contain "
    "VYR_OPT_MSG_INFO."};
inline constexpr LogMessage unwantedBrisklane{
    13087, Level::error, "A Brisklane stream {0}({1}) was received by a non-Brisklane topic."};
inline constexpr LogMessage lacksLabels{
    13088, Level::error, "A non-LabelBrisklane stream {0}({1}) was received by a LabelBrisklane topic."};
inline constexpr LogMessage lacksBitmaps{
    13089, Level::error, "A non-BitmapBrisklane stream {0}({1}) was received by a BitmapBrisklane topic."};
inline constexpr LogMessage lacksNames{
    11224, Level::error, "A non-NameBrisklane stream {0}({1}) was received by a NameBrisklane topic."};
inline constexpr LogMessage lacksProperties{
    13090, Level::error,
    "A non-PropertiesEnabled stream {0}({1}) was received by a PropertiesEnabled topic."};
// The opposite of lacksProperties. Stream and topic have to agree on properties, so a stream that
// has more than the topic asks for is an error as well.
inline constexpr LogMessage unwantedProperties{
    13091, Level::error,
    "A PropertiesEnabled stream {0}({1}) was received by a non-PropertiesEnabled topic."};
inline constexpr LogMessage notReliableEnough{
    13092, Level::error,
    "The stream {0}({1}) has a reliability {2} that is below the reliability ({3}) required by the topic."};
inline constexpr LogMessage unwantedAcks{
    13093, Level::error, "A stream {0}({1}) that requires ACKs was received by an unreliable topic."};
inline constexpr LogMessage unwantedOrderInfo{
    13094, Level::error, "A non-tier topic received a stream {0}({1}) in which order info is enabled."};
// Takes the four arguments of notReliableEnough in the same order, the stream's reliability before
// the topic's. Too little is an error; more than asked is a warning, and the text speaks of a
// stream received, not rejected.
inline constexpr LogMessage moreReliableThanAsked{
    14074, Level::warning,
    "Stream {0}({1}) with reliability ({2}) that is above required ({3}) was received."};
// Takes twelve arguments, of which just the first two are explained by the text. The arrows group
// the rest, so a value out of place would not be noticed by reading the line.
inline constexpr LogMessage streamDiscovered{
    16111, Level::detail,
    "New stream {0}({1}) discovered. Stream information: {2} {3} {4} ({5}) {6}->{7}<-{8} {9}->{10}<-{11}."};
inline constexpr LogMessage lateJoinFailed{13096, Level::error,
                                           "The VYR receiver failed to start a late join session for stream "
                                           "{0}. The trail packet is {1} while the latejoin mark is {2} ."};
inline constexpr LogMessage streamNotCreated{14075, Level::warning, "Failed to create stream."};
// Takes ten arguments. Three belong to the one label Ack/Uni/Mbu, and the tenth stands after the
// comma without a label.
inline constexpr LogMessage streamRecognised{
    15070, Level::information,
    "New stream recognized. Stream information: streamID={0} topic={1}({2}) src={3} trail={4} lead={5} "
    "Ack/Uni/Mbu={6}/{7}/{8},{9}"};
inline constexpr LogMessage streamRejected{15080, Level::information,
                                           "Stream {0} has been added to the rejected streams list."};
// Undoes streamRejected for one stream, while rejectionsFlushed empties the whole list. Whether a
// stream is on the list at some point of a log follows from the last of these three that touches
// it.
inline constexpr LogMessage rejectionEnded{15078, Level::information,
                                           "Stream {0} has been removed from the rejected streams list."};
// {0} is what caused the flush and not a stream, unlike in the two texts above.
inline constexpr LogMessage rejectionsFlushed{15064, Level::information,
                                              "The rejected streams list has been flushed by {0}."};

// ---- Data packets ----

inline constexpr LogMessage unknownPacketType{13106, Level::error, "The packet type {0} is not know."};
inline constexpr LogMessage badDataPacket{
    13099, Level::error, "A bad packet was received for stream {0}. Additional info: {1} {2} "};
// Stands for the first data packet of a stream; dataLacksLength is for data packets in general.
// The texts are almost the same, so the numbers 13097 and 13729 tell them apart. {1} is the option
// expected, {2} the one found.
inline constexpr LogMessage firstDataLacksLength{
    13097, Level::error,
    "A bad packet was received for stream {0}. No PGM_OPT_LENGTH ({1}) option was found for the data packet. "
    "The option type is {2}."};
inline constexpr LogMessage dataLacksLength{
    13729, Level::error,
    "A bad packet was received for stream {0}. The PGM_OPT_LENGTH({1}) option was not found for the data "
    "packet. The option type is {2}."};
// What a data packet must carry depends on where it goes: a failover topic needs VYR_OPT_MSG_INFO,
// a fast_ack_notification stream VYR_OPT_FAST_ACK. lacksMessageNumbers reports the first of these
// for a stream as a whole.
inline constexpr LogMessage dataLacksMessageInfo{
    13098, Level::error,
    "A bad packet was received for stream {0}. No VYR_OPT_MSG_INFO found for VYR_RELIABLE_FAILOVER topic."};
inline constexpr LogMessage dataLacksFastAck{
    11051, Level::error,
    "A bad packet was received for stream {0}. No VYR_OPT_FAST_ACK found for fast_ack_notification stream."};
inline constexpr LogMessage wrongFormat{
    13739, Level::error,
    "A bad packet was received for stream {0}. The expected version was {1}. The received version was {2}."};
// The trace that goes with wrongFormat: it repeats the two versions and adds the bytes of the
// packet as a fourth argument.
inline constexpr LogMessage wrongFormatDump{
    19102, Level::trace,
    "PacketProcessor_pgm(): Bad packet for stream {0}. Version conflict: {1} != {2}. dumpBuff: {3}"};
inline constexpr LogMessage wrongPacketLength{
    13100, Level::error, "A bad packet was received for stream {0}. The packet length ({1} {2}) was wrong."};
inline constexpr LogMessage firstMessage{
    15072, Level::information,
    "The first message was received on stream {0}. Additional information: {1} {2} {3}."};
inline constexpr LogMessage trailAtFirstData{
    14076, Level::warning,
    "Trail advanced by first data packet for stream {0}. Old trail was {1}. New is {2}."};
// Has the same ten places and arrows as sourceChanged, so the state of a stream can be compared
// between the two. A change to one layout should be made in the other.
inline constexpr LogMessage primaryByDataTrail{
    16112, Level::detail,
    "_Change_to_primary_by_1st_data_packet_ stream {0} new_trail= {1}->{2}-{3}<-{4} {5}->{6}-{7}-{8}<-{9}."};
// The same outcome as becamePrimary by another way: here a data packet made the stream primary.
// The separate number shows which way it went.
inline constexpr LogMessage primaryByData{15071, Level::information,
                                          "Stream {0} is now PRIMARY. The previous mode was {1}."};
// The stream is the first argument though the sentence ends with it. Arguments S, 4 and 8 read as
// a change from 4 to 8 for stream S.
inline constexpr LogMessage dataOffsetChanged{14077, Level::warning,
                                              "mtl_offset was changed from {1} to {2} for stream {0}."};
inline constexpr LogMessage severalDestinations{
    11162, Level::warning, "MBU stream {0} is received by way of more than one destination."};
// The same condition as oldOdata, at a higher level and with the same order of arguments: stream,
// packet, lead. With a lead of 500, packets 499 and 500 both count as old.
inline constexpr LogMessage firstOldOdata{14078, Level::warning,
                                          "Odata {1} is less than or equal to lead {2} for stream {0}."};
inline constexpr LogMessage oldOdata{
    18105, Level::fullDetail,
    "PacketProcessor_pgm(): Odata {1} is less or equal to lead {2} for stream {0}."};
// In PGM the trail is the oldest packet that the source can still repair. Once it passes the
// receiver's tail, what is missing between the two cannot be asked for any more.
inline constexpr LogMessage trailBeyondTail{14080, Level::warning,
                                            "Trail ({1}) advanced beyond Tail ({2}) for stream {0}. "};
inline constexpr LogMessage poolShortage{
    19106, Level::trace,
    "process_data_packet(): Packet dropped for stream {0} because of pool shortage ({1} {2} {3} {4} {5})."};
// The stream comes last, after three numbers of the window, as it does in leftOfWindow. Other
// texts of this group take it first.
inline constexpr LogMessage rightOfWindow{
    19108, Level::trace,
    "process_data_packet(): Packet is right of rWindow range ({0} {1} {2}), stream {3}."};
inline constexpr LogMessage leftOfWindow{
    19107, Level::trace, "process_data_packet(): Packet is left of rWindow range ({0} {1} {2}), stream {3}."};
// Speaks of one stream. queueTooSlow says much the same of a topic, whose queue can hold packets
// of more than one stream.
inline constexpr LogMessage applicationTooSlow{
    14081, Level::warning, "The application seems to be too slow in consuming messages for stream {0}. "};
inline constexpr LogMessage packetNotStored{
    13107, Level::error,
    "The VYR receiver failed to put the packet for stream {0} into the data queue. The error is {1}. "
    "Additional information: {2} {3} {4}."};

// ---- Source path messages ----

inline constexpr LogMessage duplicateSpm{
    14079, Level::warning, "Duplicate SPM was received for stream {0}. Last SPM: {1}. Received SPM {2}."};
// An SPM carries the source's lead. It can therefore show that packets were sent which have not
// arrived, even when no later data packet reveals the gap.
inline constexpr LogMessage leadAdvancedBySpm{
    19105, Level::trace, "PacketProcessor_pgm(): Stream {0}: Lead advanced by SPM! {1} {2}."};
// As in the two texts that follow, the stream is {0} and the offending value {1}, although the
// value comes first in the sentence.
inline constexpr LogMessage badSpmFamily{13101, Level::error,
                                         "A bad SPM packet (nla_afi={1}) was received for stream {0}. "};
inline constexpr LogMessage badSpmOption{13102, Level::error,
                                         "A bad SPM packet (opt_type={1}) was received for stream {0}. "};
inline constexpr LogMessage badSpmGroupLength{
    13103, Level::error,
    "The length {1} was not valid for the multicast group in the SPM packet received for stream {0}. "};
inline constexpr LogMessage closedByTransmitter{
    15073, Level::information, "Stream {0} is being closed by the transmitter and is going to shutdown."};
// naksResumed marks the end of this state. Requests for repair of the stream that end in between
// are reported with endedBySuspension.
inline constexpr LogMessage naksSuspended{
    15074, Level::information, "Stream {0} is entering the suspend_nacks mode for {1} milliseconds."};
inline constexpr LogMessage expelled{15075, Level::information, "Stream {0} is being expelled."};
inline constexpr LogMessage sourceChanged{
    16113, Level::detail, "Change_Source_ stream {0} new_trail= {1}->{2}-{3}<-{4} {5}->{6}-{7}-{8}<-{9} ."};
inline constexpr LogMessage becamePrimary{15076, Level::information,
                                          "Stream {0} became primary. The previous state was {1}"};
// Has one more value than becamePrimary, in the middle: the previous state is {2} here and {1}
// there.
inline constexpr LogMessage becameBackup{15077, Level::information,
                                         "Stream {0} became backup ({1}). The previous state was {2}"};
// Rejects a stream because of what it has turned into, whereas notReliableEnough compares the
// reliability that a stream offers with what its topic requires.
inline constexpr LogMessage noLongerReliable{
    13105, Level::error,
    "Because the stream {0} is not reliable, and its topic requires reliability, it will be rejected."};

// ---- Repair and acknowledgement ----

inline constexpr LogMessage noNakElement{19109, Level::trace,
                                         "NAKGenerator(): Failed to allocate buffer from nackStrucQ."};
// First of the reasons for giving up on a missing packet: suspension, a gap too wide, or too much
// time. These three name the stream; the ones for retries further down do not.
inline constexpr LogMessage endedBySuspension{19112, Level::trace,
                                              "check_nak_element(): Stream {0} in Suspend Nacks Mode: {1} ."};
inline constexpr LogMessage endedByGap{19113, Level::trace,
                                       "check_nak_element(): Stream {0}: MaxNackGap reached: {1} ."};
inline constexpr LogMessage endedByTime{19114, Level::trace,
                                        "check_nak_element(): Stream {0} MaxNackTime reached: {1} {2} {3}."};
// The marks NackSus_0 to NackSus_2 in this and the next two texts tell the three cases of waiting
// apart. They put a request off, while the texts for reached limits end it.
inline constexpr LogMessage heldBackByNcf{19115, Level::trace,
                                          "check_nak_element(): Stream {0} NackSus_0: {1} {2} {3}."};
inline constexpr LogMessage heldBackByNak{19116, Level::trace,
                                          "check_nak_element(): Stream {0} NackSus_1: {1} {2} {3}."};
inline constexpr LogMessage dataWaitProlonged{19117, Level::trace,
                                              "check_nak_element(): Stream {0} NackSus_2: {1} {2} {3}."};
inline constexpr LogMessage endedByRetries{19118, Level::trace,
                                           "check_nak_element(): MAX_NAK_RETRIES reached."};
// A PGM receiver sends a NAK, waits for its confirmation, the NCF, and then for the repair data.
// This limit counts tries in the first wait, endedByDataRetries those in the second, and
// endedByRetries stands for the overall one.
inline constexpr LogMessage endedByNcfRetries{19119, Level::trace,
                                              "check_nak_element(): NAK_NCF_RETRIES reached."};
inline constexpr LogMessage endedByDataRetries{19120, Level::trace,
                                               "check_nak_element(): NAK_DATA_RETRIES reached."};
// Names no stream, as does dataTimeoutChanged. The old value comes first, then the new one.
inline constexpr LogMessage ncfTimeoutChanged{19110, Level::trace,
                                              "NAKGenerator(): NackTimeoutNCF  changed from {0} to {1}."};
inline constexpr LogMessage dataTimeoutChanged{19111, Level::trace,
                                               "NAKGenerator(): NackTimeoutData  changed from {0} to {1}."};
inline constexpr LogMessage naksResumed{15079, Level::information, "Stream {0} is resuming nack mode."};
// The delay is {0} and the stream {1}, so the stream is not first here as it is in naksResumed.
inline constexpr LogMessage repairDelayed{14089, Level::warning,
                                          "RDATA delay for up to {0} milliseconds for stream {1}."};
inline constexpr LogMessage badOverheardOption{
    13110, Level::error, "A bad packet was received. Additional information: opt_typ={0} option_len={1}"};
inline constexpr LogMessage emptyOverheardList{
    13111, Level::error, "A bad packet was received. Additional information: option_len={0} dumpBuff={1}."};
// PGM receivers take note of the NAKs and NCFs that others cause, so that a packet is not asked
// for twice. This text and overheardAhead tell two cases apart by "pnk" and "nopnk".
inline constexpr LogMessage overheardForElement{
    19103, Level::trace, "PacketProcessor_pgm(): PacketProcessor_pgm(): Stream {0}: NAK/NCF pnk: {1} {2}."};
inline constexpr LogMessage overheardAhead{19104, Level::trace, "Stream {0}: NAK/NCF nopnk: {1} {2}."};
inline constexpr LogMessage nakNotSent{13108, Level::error,
                                       "The VYR receiver failed to send NAK for stream {0}."};
inline constexpr LogMessage ackNotSent{13112, Level::error,
                                       "The VYR receiver failed to send ACK for stream {0}."};
inline constexpr LogMessage nakSendFailed{
    13113, Level::error,
    "The VYR receiver failed to send Nack to {0}|{1} for stream {2}. The error is {3} ({4})."};
// Takes the five arguments of nakSendFailed in the same order and adds a sixth, n.
inline constexpr LogMessage multicastNakSendFailed{
    13114, Level::error,
    "The VYR receiver failed to send Nack to {0}|{1} for stream {2}. The error is {3} ({4}). Additional "
    "information: n={5}"};
// Gives no address or error, unlike the two texts above: on TCP the packet goes over a connection
// and not to an address and port.
inline constexpr LogMessage tcpNakSendFailed{
    11240, Level::warning,
    "The VYR receiver failed to send a Nack packet on a TCP connection for stream {0}."};
inline constexpr LogMessage ackSent{11367, Level::trace,
                                    "Ack for packet {0} sent to {1}|{2} for stream {3}."};
inline constexpr LogMessage nakSent{16114, Level::detail,
                                    "Nack for {0} packets ({1},{2}) sent to {3}|{4} for stream {5}."};
// Borrows the text of nakSent, so the sentence and its six places have one source and cannot drift
// apart; number and level differ. nakSent has to stay above it, because the constant is read here
// at compile time.
inline constexpr LogMessage nakSentInDetail{19121, Level::trace, nakSent.text};
inline constexpr LogMessage acceptingStream{18107, Level::fullDetail,
                                            "submitResponsePack(): Accepting stream."};
inline constexpr LogMessage rejectingStream{18106, Level::fullDetail,
                                            "submitResponsePack(): Rejecting stream."};
inline constexpr LogMessage responseSendFailed{
    14092, Level::warning, "Failed to send response packet to {0}|{1}. The error is {3} ({4})."};
// {0}|{1} is an address with its port. For TCP there is tcpResponseSent, whose one argument stands
// for the connection.
inline constexpr LogMessage responseSent{18108, Level::fullDetail,
                                         "sendResponse(): Response sent to {0}|{1}."};
inline constexpr LogMessage tcpResponseSent{11396, Level::fullDetail,
                                            "sendResponse(): Response sent to a TCP connection: {0}."};
inline constexpr LogMessage tcpResponseSendFailed{11395, Level::warning,
                                                  "Failed to send response packet to a TCP connection: {0}."};

// ---- Delivery ----

inline constexpr LogMessage badMessageCount{
    13600, Level::error, "The number of messages ({0}) in the received packet is not valid."};
// With 120 as the first number and 115 expected, the messages 115 to 119 have not been delivered.
// This line shows the two numbers; messageGap gives the count and the bounds.
inline constexpr LogMessage numberAboveExpected{
    11153, Level::trace,
    "parseMTL(): First msgNum ({0}) greater than Topic expected Next msgNum ({1}) for topic: {2}"};
inline constexpr LogMessage messageGap{
    19101, Level::trace, "parseMTL(): Topic {0}: Unrecoverable message loss of {1} messages ({2} {3})"};
// Gives the delay without a unit, so the unit is a matter for the caller.
inline constexpr LogMessage firstAfterFailover{
    16100, Level::detail, "parseMTL(): _First_Message_Delivered after failover: stream {0} , delay: {1}"};
inline constexpr LogMessage badPropertyType{
    13160, Level::error, "A message was received with a property type ({0}) that was not valid."};
// An error like badPropertyType in spite of a number among the traces. The dump therefore appears
// in logs that show errors, without a change of the log level.
inline constexpr LogMessage badPropertyDump{
    19100, Level::error, "The message property type could not be determined. The buffer is dumped here: {0}"};
// The whole message is dropped, including the pieces that had arrived. Five values without labels
// follow the stream, so their order is fixed by the caller alone.
inline constexpr LogMessage incompleteMessageThrown{
    14090, Level::warning,
    "Throwing incomplete fragmented message for stream {0}. Additional information: {1} {2} {3} {4} {5}"};
inline constexpr LogMessage queueTooSlow{
    14600, Level::warning, "The application could be too slow in consuming messages for topic {0}."};

// ---- Alerts, losses and time-outs ----

inline constexpr LogMessage memoryAlertOn{14083, Level::warning,
                                          "Memory Alert On. {0} of {1} buffers are in use."};
// Ends what memoryAlertOn began, with the same two arguments: buffers in use, then all buffers. It
// is information while the start is a warning, so a log limited to warnings shows the start
// without the end.
inline constexpr LogMessage memoryAlertOff{15085, Level::information,
                                           "Memory Alert is off. {0} of {1} buffers are in use."};
inline constexpr LogMessage nakAlertOn{14084, Level::warning,
                                       "Nack Alert On. Rdata request rate is {0} reqs/sec."};
// Shows the rate at the moment when the alert ended, as nakAlertOn does for its start. Neither has
// a place for the threshold.
inline constexpr LogMessage nakAlertOff{15089, Level::information,
                                        "Nack Alert is off. Rdata request rate is {0} reqs/sec."};
inline constexpr LogMessage packetsLost{14086, Level::warning,
                                        "Unrecoverable packet loss of {0} packets was detected for stream "
                                        "{1}.Additional information: {2} {3} {4}."};
// Counts messages for a topic, while packetsLost counts packets for a stream. One packet can carry
// several messages, so the two numbers need not agree.
inline constexpr LogMessage messagesLost{
    14087, Level::warning, "Unrecoverable message loss of {0} messages was detected for topic {1}."};
// Takes back severalDestinations for the stream; the warning holds from that line until this one.
inline constexpr LogMessage oneDestinationAgain{11163, Level::information,
                                                "MBU stream {0} is received by way of a unique destination."};
// These packets had arrived and were taken off the queue, so they do not count as lost on the way.
// The number comes before the topic.
inline constexpr LogMessage queueTrimmed{
    14088, Level::warning,
    "{0} packets were trimmed from receive queue for topic {1}.Additional information: {2} {3} {4}."};
inline constexpr LogMessage heartbeatTimeout{14085, Level::warning,
                                             "Heartbeat timeout ({0} {1} {2}) was detected for stream {3}."};
// The same time-out as heartbeatTimeout, but expected, since the transmitter had closed the
// stream. It is therefore information and leaves out the three values.
inline constexpr LogMessage heartbeatTimeoutAfterClose{
    11454, Level::information,
    "Heartbeat timeout detected for stream {0} that was closed by the transmitter."};

// ---- Latency monitoring ----

inline constexpr LogMessage groupClockKept{11056, Level::error,
                                           "The VYR receiver did not set the external get_time callback "
                                           "because the Synchronised Group Clock is enabled."};
// For a change while a rate was already set: the old one, then the new one. sampleRateSet has just
// the one rate, as there is no earlier one to show.
inline constexpr LogMessage sampleRateChanged{
    15050, Level::information, "The LatencyMonSampleRate has been changed from {0} to {1} packets/second."};
inline constexpr LogMessage sampleRateSet{15053, Level::information,
                                          "The LatencyMonSampleRate has been set to {0} packets/second."};
// Monitoring is a matter of each topic, so this names the topic asked about and does not mean that
// it is off for the whole instance.
inline constexpr LogMessage latencyNotMonitored{13406, Level::error,
                                                "The latency monitoring is not enabled on topic {0}({1})."};

}  // namespace kx::twb::rx::message
