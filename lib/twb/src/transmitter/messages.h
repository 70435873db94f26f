/*
 * Holds the transmitter's log messages as constants, each with a number, a level and a text.
 * Callers pass one to vyr_log with the arguments for its text, where {0} is the first argument,
 * {1} the second and so on, whatever their order in the sentence. A changed placeholder therefore
 * affects the callers, and nothing here checks that they agree. The level has to be read from the
 * entry and not from the number: 14299 is information, while 14405 is an error. The last constants
 * are bare numbers for records of several lines.
 */
#pragma once

#include "lib/twb/src/foundation/messages.h"

namespace kx::twb::tx::says {

// ---- Settings ----

inline constexpr LogMessage defaultSettingsUsed{
    15411, Level::information,
    "The VYR transmitter is being created using the default advanced configuration parameters."};
// Information and not a warning, since a missing default file is a normal case: creation goes on
// with built-in values.
inline constexpr LogMessage defaultFileMissing{
    14299, Level::information,
    "The default advanced configuration file {0} was not found. The VYR transmitter is being created using "
    "the default advanced configuration parameters."};
inline constexpr LogMessage defaultFileUsed{
    15413, Level::information,
    "The VYR transmitter is being created using the default advanced configuration file ({0})."};
inline constexpr LogMessage namedFileUsed{
    15414, Level::information,
    "The VYR transmitter is being created using the requested advanced configuration file ({0})."};
// An error, unlike the missing default file, because the user asked for this one by name.
inline constexpr LogMessage namedFileNotOpened{
    13445, Level::error,
    "The requested advanced configuration file {0} failed to open. The error code is {1}."};
// Carries the whole line, so a misspelt name and a bad value look alike in the log and the reader
// has to compare the line with the known parameters.
inline constexpr LogMessage fileLineRefused{
    14415, Level::warning,
    "The VYR transmitter advanced config file contains an unrecognized configuration parameter or an "
    "incorrect value; the line is: {0}."};
// The counterpart of fileLineRefused for parameters that are handed over in the call instead of
// the file.
inline constexpr LogMessage ancillaryRefused{
    14416, Level::warning,
    "The VYR transmitter ancillary parameters contain an unrecognized configuration parameter or an "
    "incorrect value; the parameter is: {0}."};
// Concerns the number of parameters as a whole, whereas changeRefused names a single one.
inline constexpr LogMessage changeCountNotValid{
    13405, Level::error,
    "The vyrTChangeConfigurationParameters method was called with a n_params {0} that is not valid."};
inline constexpr LogMessage changeRefused{13479, Level::error,
                                          "The vyrTChangeConfigurationParameters method was called with an "
                                          "unrecognized configuration parameter or an incorrect value: {0}."};
inline constexpr LogMessage logLevelNotValid{
    13404, Level::error,
    "The vyrTxChangeLogLevel method was called with a log_level ({0}) that is not valid."};
// Takes the old rate first and then the new one.
inline constexpr LogMessage sampleRateChanged{
    15404, Level::information,
    "The LatencyMonSampleRate configuration parameter has been changed from {0} to {1} packets per second."};
// Has no old rate to show, so its single argument is the new one.
inline constexpr LogMessage sampleRateSet{
    15405, Level::information,
    "The LatencyMonSampleRate configuration parameter has been set to {0} packets per second."};

// ---- Check of the configuration ----

inline constexpr LogMessage protocolNotSupported{
    13043, Level::error, "VYR configuration parameter is not valid: Protocol={0}({1}) is not supported."};
// Takes ten arguments: the parameter's name, the requested value, and then four pairs of a valid
// value and the text that goes with it in parentheses.
inline constexpr LogMessage protocolNotValid{
    13491, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are {2}({3}), {4}({5}), or {6}({7}), or {8}({9})."};
// Takes the same ten arguments as protocolNotValid, in the same order; only number and wording
// differ.
inline constexpr LogMessage notOneOfFour{
    13492, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are {2}({3}), {4}({5}), {6}({7}), or {8}({9})."};
// Both ends of the range are valid values themselves, as the square brackets say.
inline constexpr LogMessage outOfRange{13490, Level::error,
                                       "The VYR transmitter configuration parameter {0} is not valid. The "
                                       "requested value is {1}. The valid values are [{2}-{3}]."};
// Takes eight arguments, one pair fewer than notOneOfFour. A caller that moves from one to the
// other has to drop or add a pair.
inline constexpr LogMessage notOneOfThree{
    13450, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are {2}({3}), {4}({5}), or {6}({7})."};
// Gives an upper limit only, and the limit itself is still valid.
inline constexpr LogMessage tooLarge{13493, Level::error,
                                     "The VYR transmitter configuration parameter {0} is not valid. The "
                                     "requested value is {1}. The valid values are not larger than {2}."};
// The last argument is the computed limit, not its parts. With MinimalHistoryKBytes 1000 and
// MaxPendingQueueKBytes 9000 it is 1.2 * 10000 = 12000, and by the text the value has to be larger
// than that, so 12000 itself does not do.
inline constexpr LogMessage memoryTooSmall{
    11069, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are larger than {2} (1.2*(MinimalHistoryKBytes+MaxPendingQueueKBytes))."};
// The text shows the value before the name, yet the name is the first argument, as in the
// neighbouring messages.
inline constexpr LogMessage valueOutOfRange{
    13050, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are [{2} {3}]."};
// For parameters whose valid values can't be put into a short list or range; the log then shows
// just the name and the value.
inline constexpr LogMessage valueNotValid{
    13494, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}."};
// Name first and value second in the arguments, as in valueOutOfRange, although the text turns
// them round.
inline constexpr LogMessage fileNotReadable{
    13053, Level::error,
    "The requested value {1} for configuration parameter {0} is not valid. The valid values are NONE or the "
    "name of a valid and readable file."};
// A warning, because the instance can work without the callback; what gets lost is the delivery of
// the alerts.
inline constexpr LogMessage repairAlertWithoutCallback{
    14417, Level::warning,
    "The VYR transmitter configuration parameters are inconsistent. RepairAlertRateHigh is defined, but the "
    "on_event callback is set to NULL. The Repair Alert events will not be delivered."};
inline constexpr LogMessage versionRunning{15415, Level::information,
                                           "VYR Transmitter Version {0}({1} {2} {3}) is running on {4}."};
// Shows no value: in a structure that was not initialised the fields mean nothing.
inline constexpr LogMessage coordinationNotInitialised{
    11126, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The twbcm_params structure was not "
    "initialized."};
inline constexpr LogMessage coordinationIpVersion{
    11121, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value is {1}. The valid "
    "values are {2}({3}), {4}({5}), {6}({7}), or {8}({9})."};
inline constexpr LogMessage coordinationWithoutAddress{
    11122, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. At least one address must be provided. "
    "The requested value is {1}."};
// The second argument is the index in the address list, not the address, so the reader has to look
// it up in the configuration.
inline constexpr LogMessage coordinationAddressNotValid{
    11123, Level::error,
    "The VYR transmitter configuration parameter {0} is not valid. The requested value at index {1} is not a "
    "valid address."};

// ---- Check of a topic ----

inline constexpr LogMessage topicNotOneOfThree{
    13451, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2}({3}), {4}({5}), or {6}({7})."};
// The longest list of values here: name, requested value and seven pairs, sixteen arguments in
// all.
inline constexpr LogMessage reliabilityNotValid{
    13495, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2}({3}), {4}({5}), {6}({7}), {8}({9}), {10}({11}), {12}({13}), or {14}({15})."};
inline constexpr LogMessage ackOnMulticast{
    13452, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. VYR_FEEDBACK_ACK feedback is not "
    "supported for MULTICAST transport."};
// The second argument is one text that already holds all valid feedback modes, unlike the messages
// that take each value separately.
inline constexpr LogMessage ackOnMbu{
    13453, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. VYR_FEEDBACK_ACK feedback is not "
    "supported for MBU/MBU_LB transport. The valid feedback modes for a topic with MBU/MBU_LB transport are "
    "{1}."};
inline constexpr LogMessage mbuOnRawIp{
    13454, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The VYR_TRANSPORT_MBU transport is "
    "not supported for the VYR_PGM_IP protocol."};
// The two valid values stand without a text in parentheses, so this takes four arguments where a
// list of pairs would need six.
inline constexpr LogMessage topicNotOneOfTwo{
    13496, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2} or {3}."};
// The fault lies in the combination of two parameters, so no single name or value is shown.
inline constexpr LogMessage ackOnUnreliable{13455, Level::error,
                                            "The VYR transmitter topic configuration is not valid. ACK "
                                            "feedback is not supported for VYR_UNRELIABLE reliability."};
inline constexpr LogMessage lateJoinOnUnreliable{
    13472, Level::error,
    "The VYR transmitter topic configuration parameter late join is not valid. Late join is not supported "
    "for VYR_UNRELIABLE topics."};
// Logged for a request at creation; historySizeNotChanged is the counterpart for a topic that
// exists already.
inline constexpr LogMessage historySizeTooLarge{
    11097, Level::error,
    "The VYR transmitter topic configuration is not valid. The requested value for history_size_packets "
    "({0}) will cause the VYR transmitter to exceed the maximum allowed value ({1})."};
inline constexpr LogMessage historyPolicyNotValid{
    11096, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are {2}({3}), or {4}({5})."};
inline constexpr LogMessage topicNameEmpty{
    13462, Level::error, "The VYR transmitter topic configuration is not valid. Topic name is empty."};
// Shows the length and the limit but not the name, which is too long to be of use in the log.
inline constexpr LogMessage topicNameTooLong{
    13463, Level::error,
    "The VYR transmitter topic configuration is not valid. The topic name length ({0}) exceeds the maximal "
    "allowed value ({1})."};
// A warning about a risk, not a refusal. With an interval of 1000 ms a timeout of 1900 ms is below
// twice the interval, while 2000 ms is not.
inline constexpr LogMessage heartbeatTimeoutShort{
    14418, Level::warning,
    "The configuration parameter heartbeat_timeout_milli ({0}) is less than twice the "
    "heartbeat_interval_milli ({1}), which might lead to false heartbeat timeout events."};
// Covers a length outside the range. A length that is in order but comes without a message is the
// case of authenticationMissing.
inline constexpr LogMessage authenticationLength{
    13464, Level::error,
    "The VYR transmitter topic configuration parameter authentication_message_length ({0}) is not valid. The "
    "valid values are [{1} {2}]."};
// The length is shown because it is what proves that the caller meant to give a message.
inline constexpr LogMessage authenticationMissing{
    13465, Level::error,
    "The VYR transmitter topic configuration is not valid. authentication_message is NULL while "
    "authentication_message_length is ({0})."};
// Together with p2pIdMissing it covers length and pointer separately, as the two authentication
// messages do.
inline constexpr LogMessage p2pIdLength{13488, Level::error,
                                        "The VYR transmitter topic configuration parameter p2pId_length "
                                        "({0}) is not valid. The valid values are [{1} {2}]."};
inline constexpr LogMessage p2pIdMissing{
    13467, Level::error,
    "The VYR transmitter topic configuration is not valid. p2pId is NULL while p2pId_length is ({0})."};
// Concerns the mandatory number alone; tooFewAckers compares it with the total.
inline constexpr LogMessage mandatoryAckersNegative{
    13291, Level::error,
    "The VYR transmitter topic configuration parameter num_mandatory_ackers is negative ({0}), which is not "
    "valid."};
// The mandatory ackers are part of the total, so 2 ackers with 3 mandatory ones can't be met.
inline constexpr LogMessage tooFewAckers{13292, Level::error,
                                         "The VYR transmitter topic configuration parameter num_ackers ({0}) "
                                         "is less than num_mandatory_ackers ({1}), which is not valid."};
// The cause lies in the instance and not in the topic: it was configured without sockets for
// direct sending.
inline constexpr LogMessage noDirectSendSockets{
    11201, Level::error,
    "The VYR transmitter topic configuration parameter use_direct_send ({0}) is not valid since the "
    "transmitter instance is configured with zero direct_send_sockets."};
inline constexpr LogMessage topicMapWithoutClient{
    11107, Level::error,
    "The VYR transmitter topic configuration is not valid. Topic Mapping level (tmap_level) is not supported "
    "when the VYR transmitter is not configured to use the TWB-CM client."};
// The upper end is given as two arguments, a value and a second one in parentheses, so five
// arguments are needed.
inline constexpr LogMessage unackedDataNotValid{
    11428, Level::error,
    "The VYR transmitter topic configuration parameter {0} is not valid. The requested value is {1}. The "
    "valid values are between {2} and {3}({4})."};
// Applies where the instance has an interface list. resolve_dest_interface then looks for the
// interface by the identifier in the destination, so a destination has to be there.
inline constexpr LogMessage destinationInfoMissing{
    11168, Level::error,
    "The VYR transmitter topic configuration is not valid. destination_info is NULL for an instance created "
    "with networkInterfacesLength > 0."};
inline constexpr LogMessage shmInfoMissing{13483, Level::error,
                                           "The VYR transmitter topic configuration is not valid. shm_info "
                                           "is NULL for VYR_TRANSPORT_SHM transport."};
// The second argument is the limit after the subtraction, not the size of the buffer; the byte
// left over is for the terminating zero.
inline constexpr LogMessage addressLengthNotValid{
    13456, Level::error,
    "The VYR transmitter topic configuration is not valid. Destination address length ({0}) is not valid. "
    "The valid values are [1,(VYR_HOSTNAME_STR_LEN-1)({1})]"};
// Shows both ports, as neither is wrong by itself: they have to be equal.
inline constexpr LogMessage portsDifferOnRawIp{
    13457, Level::error,
    "The VYR transmitter topic configuration is not valid. dest_data_port ({0}) and dest_repair_port ({1}) "
    "must be the same value when using protocol VYR_PGM_IP."};
inline constexpr LogMessage dataPortNotValid{
    13458, Level::error,
    "The VYR transmitter topic configuration parameter dest_data_port ({0}) is not valid. The valid values "
    "are [{1},{2}]"};
inline constexpr LogMessage repairPortNotValid{
    13459, Level::error,
    "The VYR transmitter topic configuration parameter dest_repair_port ({0}) is not valid. The valid values "
    "are [{1},{2}]"};
// Says that two places were empty. A port that was set but is out of range is the case of
// dataPortNotValid.
inline constexpr LogMessage dataPortMissing{
    13460, Level::error,
    "The VYR transmitter topic configuration parameter dest_data_port is not set for either the topic or the "
    "instance."};
// Like dataPortMissing, a port that was set to a bad value belongs to repairPortNotValid instead.
inline constexpr LogMessage repairPortMissing{
    13461, Level::error,
    "The VYR transmitter topic configuration parameter dest_repair_port is not set for either the topic or "
    "the instance."};

// ---- Life of an instance ----

inline constexpr LogMessage noFreeInstance{
    13006, Level::error,
    "The VYR transmitter instance was not created because all available instances are already in use."};
inline constexpr LogMessage logFileNotOpened{
    13411, Level::error,
    "The VYR transmitter instance was not created because the log file {0} specified by the advanced "
    "configuration could not be opened for writing. The error code is {1}"};
// Sums up a failed check without naming a parameter; the messages in the section on the
// configuration carry the details.
inline constexpr LogMessage configurationNotValid{
    13412, Level::error,
    "The VYR transmitter instance was not created because of a configuration that was not valid."};
// Logged by resolveInterfaces for the first interface that fails. The name shown is the text from
// the configuration, cut to 63 characters.
inline constexpr LogMessage interfaceNotResolved{
    13414, Level::error,
    "The VYR transmitter instance was not created because of a failure to resolve the local interface {0}. "
    "The error is: {1}."};
// createReceiveSockets uses this for the UDP, the raw IP and the TCP socket alike, so the error
// text is the only hint at which of them failed.
inline constexpr LogMessage repairSocketNotCreated{
    13201, Level::error, "The repair socket could not be created. Error message: {0}."};
inline constexpr LogMessage noRepairPort{
    13418, Level::error,
    "The VYR transmitter instance was not created because of a failure to allocate a port number."};
// Logged by fireout_init at the first socket that can't be created. The interface is not part of
// the text.
inline constexpr LogMessage sendSocketNotCreated{
    13202, Level::error, "The ODATA socket could not be created. Error message: {0}."};
inline constexpr LogMessage fireOutWithoutSocket{13231, Level::error,
                                                 "The Fireout thread failed to create the socket."};
inline constexpr LogMessage noDirectSockets{
    11200, Level::error,
    "The VYR transmitter instance was not created because of a failure to create direct send sockets."};
// Logged by describeNetwork with the addresses of the first interface only; a missing address
// appears as None. The instance keeps a similar text in networkDescription, which has a format of
// its own and does not follow changes made here.
inline constexpr LogMessage networkConfiguration{
    15407, Level::information,
    "The VYR transmitter instance is being created using the following network configuration: IPv4 address = "
    "{0} ; IPv6 address = {1} ; Port number = {2} ; Host name = {3}."};
// The general outcome for the instance; the messages in the section on the stream-identifier file
// name the actual cause.
inline constexpr LogMessage streamIdFileNotOpened{
    11397, Level::error,
    "The VYR transmitter instance was not created because of a failure to initialize the stream ID "
    "management mechanism."};
inline constexpr LogMessage noTokenBucket{
    13420, Level::error,
    "The VYR transmitter instance was not created because of a failure to initialize the token bucket."};
inline constexpr LogMessage monitorNotLoaded{13422, Level::error,
                                             "The VYR transmitter instance was not created because of a "
                                             "failure to load the external monitoring library ({0})."};
// A warning, since the level was brought to a valid value: the requested one comes first, then the
// one in force.
inline constexpr LogMessage clockLevelAdjusted{
    11049, Level::warning,
    "The Synchronised Group Clock level {0} is not valid for the VYR transmitter. The Synchronised Group "
    "Clock Level has been adjusted to {1}."};
inline constexpr LogMessage logClockSet{11055, Level::information,
                                        "The VYR transmitter set the get_time callback for the Synchronised "
                                        "Group Clock for the instance logger."};
// The counterpart of logClockSet, with the error code as its only argument.
inline constexpr LogMessage logClockNotSet{
    11054, Level::warning,
    "The VYR transmitter did not set the get_time callback for the Synchronised Group Clock for the instance "
    "logger. The error code is {0}."};
inline constexpr LogMessage groupClockSet{
    11059, Level::moreDetail,
    "The VYR transmitter successfully set the Synchronised Group Clock external time callback."};
inline constexpr LogMessage threadsNotStarted{
    13424, Level::error,
    "The VYR transmitter instance was not created because of a failure to initialize threads."};
inline constexpr LogMessage coordinationNotStarted{
    11105, Level::error,
    "The VYR transmitter instance was not created because of a failure to initialize the TWB-CM Client."};
// Takes the same five arguments in the same order as instanceNotCreated, so both outcomes can be
// logged from the same values.
inline constexpr LogMessage instanceCreated{11102, Level::status,
                                            "Initialization of VYR transmitter instance ({0}) completed. VYR "
                                            "version is {1}|{2}|{3}. OS information: {4}."};
// Level status, like the success message, so that start and failure of an instance show up at the
// same log level.
inline constexpr LogMessage instanceNotCreated{11101, Level::status,
                                               "Initialization of VYR transmitter instance {0} failed. VYR "
                                               "version is {1}|{2}|{3}. OS information: {4}."};
inline constexpr LogMessage instanceStopping{
    15401, Level::information,
    "The VYR transmitter instance {0} is stopping. All streams for the instance will be closed."};
// Tells of the threads, while instanceStopping tells of the streams; both speak of something about
// to happen, not of something done.
inline constexpr LogMessage threadsStopping{
    11406, Level::information,
    "The VYR transmitter instance {0} is stopping.  All threads for the instance will be stopped."};
inline constexpr LogMessage threadsNotStopped{
    13403, Level::error, "The VYR Transmitter instance {0} threads were not stopped properly."};
inline constexpr LogMessage balancerStopped{
    11389, Level::information, "The VYR instance {0} successfully stopped the Load Balancer module"};
// Has the result code as a second argument, which balancerStopped does not need.
inline constexpr LogMessage balancerNotStopped{
    11311, Level::warning,
    "The Load Balancer module of VYR Transmitter instance {0} was not stopped properly, code {1}."};
inline constexpr LogMessage coordinationStopped{
    15402, Level::information, "The VYR instance {0} successfully stopped the TWB-CM Client"};
// A warning with the result code, in the same form as balancerNotStopped.
inline constexpr LogMessage coordinationNotStopped{
    11104, Level::warning,
    "The TWB-CM Client of VYR Transmitter instance {0} was not stopped properly, code {1}."};
inline constexpr LogMessage instanceStopped{15403, Level::information,
                                            "The VYR transmitter instance {0} stopped."};
inline constexpr LogMessage bucketDestroyed{
    15408, Level::information,
    "The token bucket has been successfully destroyed on VYR transmitter instance ({0})."};
// General for all API calls: the parameter's name comes first, the method's name second.
inline constexpr LogMessage parameterIsNull{
    13012, Level::error,
    "The {0} parameter passed to the {1} method is not valid because the value is NULL."};

// ---- Threads ----

inline constexpr LogMessage threadNotCreated{
    13425, Level::error, "The VYR transmitter failed to initialize the {0} thread. The error code is {1}."};
// Two identifiers of the thread follow its name, so three arguments are needed; threadStopped has
// only one of them.
inline constexpr LogMessage threadRunning{15069, Level::information,
                                          "The {0} thread is running. Thread id: {1} ({2})."};
inline constexpr LogMessage threadStopped{15067, Level::information, "The {0}({1}) thread was stopped."};
inline constexpr LogMessage timerTasksNotSet{13426, Level::error,
                                             "The VYR tranmsitter failed to set the timer tasks."};
inline constexpr LogMessage timerTaskNotAdded{13427, Level::error,
                                              "The VYR transmitter failed to initialize the TimerTasks."};
// Explains why threads are left running: with ThreadTerminationTimeoutMilli set they are not
// cancelled.
inline constexpr LogMessage threadsStillRunning{
    11426, Level::detail,
    "The VYR transmitter could not stop all its threads. The VYR transmitter will not cancel the remaining "
    "threads since ThreadTerminationTimeoutMilli was set."};
inline constexpr LogMessage fireOutPolling{15207, Level::information,
                                           "The Fireout thread {0} is initialized using the following "
                                           "configuration parameters: FireoutPollMicro={1}, npoll={2}."};
inline constexpr LogMessage fireOutSocketsClosed{
    15210, Level::information, "All sockets were closed during the Fireout thread ({0}) stop."};
// The two parameters appear without names, so their order at the call is the only clue to their
// meaning.
inline constexpr LogMessage spmParameters{15220, Level::information,
                                          "The SPM thread runs with the following parameters: {0} {1}."};
inline constexpr LogMessage repairSocketNotClosed{
    13428, Level::error, "The VYR transmitter failed to close the NAK socket. The error message is: {0}."};

// ---- Stream-identifier file ----

inline constexpr LogMessage streamIdInternalError{
    11398, Level::error, "VYR stream ID management internal error, the reason is {0}."};
inline constexpr LogMessage streamIdPathTooLong{
    11399, Level::error,
    "VYR stream ID management error: The provided StreamIdManagementPath is too long, maximal allowed length "
    "is {0}."};
// Error code first and its text second, in parentheses, as in the other messages on this file.
inline constexpr LogMessage streamIdHeadNotRead{
    11400, Level::error,
    "VYR stream ID management error: Failed to read the first two integers from an existing file {0}. The "
    "error is {1} ({2})."};
// A file of another version is not converted. It has to be removed by hand, which is why the path
// is shown besides the file.
inline constexpr LogMessage streamIdVersion{
    11401, Level::error,
    "VYR stream ID management error: The existing file {0} can not be used since its version is different "
    "than the current running version. The existing file MUST be removed from path {1}."};
// The range is that of a 16-bit number, 0 to 65535; a count outside it shows that the file's
// content can't be used.
inline constexpr LogMessage streamIdCount{
    11402, Level::error,
    "VYR stream ID management error: The value {0} for the number of stream IDs records read from file {1} "
    "is outside the permitted rang [0 65535]."};
// The first argument says which content was being read, and the file comes second.
inline constexpr LogMessage streamIdNotRead{
    11403, Level::error,
    "VYR stream ID management error: Failed to read content ({0}) from file {1}, the error is {2} ({3})."};
// The second argument is the purpose for which the file was being opened, so one message can serve
// several kinds of access.
inline constexpr LogMessage streamIdNotOpened{
    11404, Level::error,
    "VYR stream ID management error: Failed to open file {0} for {1}, the error is {2} ({3})."};
// Names no file, so it takes one argument fewer than streamIdNotRead and the error code moves up
// to second place.
inline constexpr LogMessage streamIdNotWritten{
    11405, Level::error,
    "VYR stream ID management error: Failed to write content ({0}) to file, the error is {1} ({2})."};

// ---- Life of a topic ----

inline constexpr LogMessage tooManyTopics{
    13431, Level::error,
    "The VYR transmitter topic {0} was not created because the maximum number of topics already exist."};
// Has no argument: the details stand in the message of the check that failed.
inline constexpr LogMessage topicNotValid{13499, Level::error,
                                          "The VYR transmitter failed to create the transmitter topic "
                                          "because the topic configuration parameters are not valid."};
inline constexpr LogMessage topicNotCreated{13432, Level::error,
                                            "The VYR transmitter failed to create the topic {0}."};
// A warning and not an error, as the topic is still created, with VYR_RELIABLE in place of the
// requested value.
inline constexpr LogMessage reliabilityReplaced{
    14412, Level::warning,
    "The Reliability configuration parameter value ({0}) is not valid. Topic will be created with "
    "VYR_RELIABLE reliability."};
inline constexpr LogMessage topicWithoutCallback{
    14413, Level::warning, "The on_event configuration parameter is NULL for the topic {0}."};
inline constexpr LogMessage optionsDoNotFit{13440, Level::error, "VYR failed to construct ODATA options."};
// The limit is on packets while the setting is in kilobytes. With packets that hold 1 KB of data,
// 5000 KB need 5000 packets, and that number has to stay within MaxPacketsAllowed.
inline constexpr LogMessage unackedDataTooLarge{
    11429, Level::error,
    "The requested value of unacked_data_kbytes cannot be supported since the number of packets required to "
    "hold the data exceeds MaxPacketsAllowed"};
// Takes thirteen arguments, most of them about the destination. A topic that has none yet uses
// topicCreatedWithoutDestination.
inline constexpr LogMessage topicCreated{
    15410, Level::information,
    "The transmitter topic {0}({1}, {2}) was created using the following configuration: src_port={3}, "
    "reliability={4}, dest_addr={5}({6}), dest_data_port={7}, dest_repair_port={8}, "
    "networkInterface=({9},{10}), backupInterface={11}, protocol={12}."};
// Its five arguments are the first five of topicCreated, so the two can share the start of the
// argument list.
inline constexpr LogMessage topicCreatedWithoutDestination{
    11072, Level::information,
    "The transmitter topic {0} ({1}, {2}) was created using the following configuration: src_port={3}, "
    "reliability={4}. The topic does not have a destination yet."};
// The method comes first and the topic second, so each API call can use it for a topic that is
// closed or was never known.
inline constexpr LogMessage topicUnknown{
    14401, Level::warning, "The {0} method was invoked for an unrecognized or closed topic {1}."};
inline constexpr LogMessage mapNotRemoved{
    11103, Level::warning, "Remove map failed when closing topic {0} (stream {1}), with return code {2}."};
inline constexpr LogMessage topicLockBusy{
    14332, Level::warning,
    "The zero delay mutex variable could not be locked while removing closed stream ({0} {1})."};
// Tells of the closing; topicReleased tells of the cleaning of the resources. Seeing the first
// without the second in a log means that the resources had not been reported as cleaned yet.
inline constexpr LogMessage topicRemoved{18230, Level::fullDetail,
                                         "remove_closed_topics(): topic {0} stream {1} (instance {2}) "
                                         "successfully closed after heartbeat timeout."};
inline constexpr LogMessage topicReleased{
    18231, Level::fullDetail,
    "remove_closed_topics(): successfully cleaned resources for topic {0} stream {1} (instance {2})."};
// The value is the second argument and the parameter's name the third, the reverse of most
// messages on configuration.
inline constexpr LogMessage changeBelowMinimum{
    11089, Level::error,
    "Request to change topic parameter for topic {0} can not be performed. The value {1} is not valid for "
    "parameter {2}, minimal allowed value is {3} ."};
inline constexpr LogMessage changeRequested{
    11090, Level::information,
    "Received request to change topic parameter {0} to the value of {1}, for Topic {2}."};
// The history time can be changed only where it was in use from the start, so a topic created with
// 0 keeps working without it.
inline constexpr LogMessage historyTimeNotChanged{
    11095, Level::error,
    "The VYR transmitter failed to change topic parameters for topic {0}. The VYR transmitter could not set "
    "a new value for history_time_milli ({1}) since the topic was not created with history_time_milli > 0."};
inline constexpr LogMessage historySizeNotChanged{
    11098, Level::error,
    "VYR did not change the topic parameters for topic {0}. The requested value for history_size_packets "
    "({1}) will cause the VYR transmitter to exceed the maximum allowed value ({2})."};
// All or nothing: one bad value leaves the other parameters untouched too.
inline constexpr LogMessage nothingChanged{
    11093, Level::error,
    "vyrTxChangeTopicParameters for topic {0} failed, no parameters were changed. At least one of the "
    "parameters has a value which is not valid."};
// Shows both numbers, since they are valid only together and either may be the cause.
inline constexpr LogMessage ackersNotChanged{
    11091, Level::error,
    "The VYR transmitter was unable to change topic parameters for topic {0}. The VYR transmitter could not "
    "set new parameters for num_ackers ({1}) and/or num_mandatory_ackers ({2}). No other parameters were "
    "changed."};
inline constexpr LogMessage topicChanged{11092, Level::information,
                                         "vyrTxChangeTopicParameters completed successfully for the topic "
                                         "{0}. All requested parameters have been changed."};
// Two sources of time would contradict each other, so the callback is refused while the group
// clock is enabled.
inline constexpr LogMessage getTimeRefused{11057, Level::error,
                                           "The VYR transmitter did not set the external get_time callback "
                                           "because the Synchronised Group Clock is enabled."};
inline constexpr LogMessage latencyNotMonitored{13406, Level::error,
                                                "The latency monitoring is not enabled on topic {0}({1})."};

// ---- Destinations ----

inline constexpr LogMessage shmNotSupported{
    11106, Level::error,
    "A shared memory destination is not supported for the transport ({0}) of this topic ({1})."};
inline constexpr LogMessage shmDestinationWithoutInfo{
    13480, Level::error,
    "The VYR transmitter topic share memory destination is not valid. The shm_info is NULL."};
// The shared memory's name comes first, then the error text.
inline constexpr LogMessage shmNotAttached{
    13482, Level::error, "The VYR transmitter failed to connect to shared memory {0}. The error is {1}."};
// Has the same text as addressNotResolved, so only the number tells them apart in the log.
inline constexpr LogMessage nameNotResolved{
    13433, Level::error, "VYR failed to resolve destination address {0}. The error is: {1}"};
inline constexpr LogMessage addressNotResolved{
    13434, Level::error, "VYR failed to resolve destination address {0}. The error is: {1}"};
inline constexpr LogMessage nameResolved{11113, Level::information,
                                         "VYR resolved the DNS destination address {0} to {1}."};
// A TCP destination has a single port for data and repair, and both given ports are shown for
// comparison.
inline constexpr LogMessage tcpRepairPort{11241, Level::error,
                                          "Separate repair port is not supported for a TCP destination: "
                                          "addr= {0}, data_port= {1}, repair_port= {2}."};
inline constexpr LogMessage tcpOnMulticastTopic{
    11242, Level::error,
    "VYR_TRANSPORT_MULTICAST cannot be used for TCP destination: stream= {0}, addr= {1}, port= {2}."};
inline constexpr LogMessage tcpToGroup{
    11243, Level::error,
    "Multicast destination address cannot be used for TCP destination: stream= {0}, addr= {0}, port= {1}."};
// A unicast stream can't have a group address as its destination. The address is the only
// argument.
inline constexpr LogMessage unicastToGroup{
    13326, Level::error,
    "Multicast destination address {0} is not supported for unicast (VYR_TRANSPORT_UDP_UNICAST) streams."};
// check_dest_send_socket logs this and the three that follow. All four take the address and the
// interface index, so that it can choose one by family and pass the same arguments.
inline constexpr LogMessage noIpv6Address{
    13435, Level::error,
    "VYR failed to create the topic to IPv6 multicast address {0} and interface index {1} because the "
    "interface does not have an IPv6 address."};
// Logged only if the interface does have an IPv6 address, since the address is checked first.
inline constexpr LogMessage noIpv6Socket{13436, Level::error,
                                         "VYR failed to create the topic to IPv6 multicast address {0} and "
                                         "interface index {1} because the IPv6 Socket was not created."};
inline constexpr LogMessage noIpv4Address{
    13437, Level::error,
    "VYR failed to create the topic to IPv4 multicast address {0} and interface index {1} because the "
    "interface does not have an IPv4 address."};
// The IPv4 counterpart: the interface has an address, but the send socket is not open for that
// family.
inline constexpr LogMessage noIpv4Socket{13438, Level::error,
                                         "VYR failed to create the topic to IPv4 multicast address {0} and "
                                         "interface index {1} because IPv4 Socket was not created."};
// Logged by resolve_dest_interface when the instance has no configured interface list and the
// destination's name matches neither a text nor a resolved name.
inline constexpr LogMessage interfaceNameUnknown{
    13498, Level::error,
    "The VYR transmitter failed to find network interface {0} in its list of {1} interfaces."};
// The case with a configured list, where an identifier is searched for. The second argument is
// again the length of the resolved list.
inline constexpr LogMessage interfaceIdUnknown{
    11164, Level::error,
    "The VYR transmitter did not find network interface ID {0} in its list of {1} interfaces."};
// The third argument is the numeric value of VYR_TRANSPORT_MBU, to be compared with the topic's
// transport in the second.
inline constexpr LogMessage notAnMbuTopic{
    13443, Level::error,
    "MBU destination update is not supported for topic {0} because the transport ({1}) configured for this "
    "topic is not VYR_TRANSPORT_MBU({2})."};
// Argument {11} stands directly before the word stream, so it has to end with a blank of its own
// or be empty.
inline constexpr LogMessage destinationAdded{
    15205, Level::information,
    "The destination {0}|{1}|{2}|{3}|{4} (networkInterface ({5},{6}), backupInterface {7}, enable_standby "
    "{8}, probe_timeout_milli {9}, use_shared_memory {10}) was added to the list for {11}stream {12}."};
// Adding a known destination again raises no error: it is counted, and the count is shown.
inline constexpr LogMessage destinationKnown{
    15203, Level::information,
    "The destination {0}|{1}|{2} is already in the list (ref_count={3}) for stream {4}."};
// The other side of destinationKnown. As long as the count is above 0 the destination stays in the
// list; destinationRemoved tells of its end.
inline constexpr LogMessage destinationKept{
    15086, Level::information,
    "The destination {0}|{1}|{2} reference counter was decremented to {3} for stream {4}."};
inline constexpr LogMessage destinationRemoved{15202, Level::information,
                                               "The destination {0}|{1}|{2} was removed for stream {3}."};
// Information and not an error: the destination that was looked for is not there, so nothing was
// changed.
inline constexpr LogMessage destinationUnknown{
    15204, Level::information, "The destination {0}|{1}|{2} is not in the list for stream {3}."};
inline constexpr LogMessage probeTimeout{
    16211, Level::detail, "SpmThread(): Probe Timeout for MBU destination: sid {0}, dest {1}|{2}."};
// Takes the same arguments as probeTimeout, stream identifier and the two parts of the
// destination, so the two lines can be matched in a log.
inline constexpr LogMessage switchedToStandby{
    16212, Level::detail, "SpmThread(): Switch to standby for MBU destination: sid {0}, dest {1}|{2}."};
// The way back from standby: an acknowledgement shows that the destination is alive.
inline constexpr LogMessage switchedToActive{16205, Level::detail,
                                             "RepairThread(): Alive ack from an MBU destination: sid {0}, "
                                             "dest {1}|{2} ; destination is switched to Active."};
inline constexpr LogMessage mapResolved{
    11368, Level::information,
    "The TWB-CM Client resolved a topic mapping request for transmitter topic {0} mapping to destination "
    "address {1}, destination port {2}, and destination repair port {3}."};
inline constexpr LogMessage mappedDestinationMissing{
    11116, Level::warning,
    "The VYR Transmitter failed to get the destination address provided by the TWB-CM Client for unicast or "
    "MBU topic {0}."};
// Begins with the same four arguments as mappedDestinationAdded and adds the error code as the
// fifth.
inline constexpr LogMessage mappedDestinationRefused{
    11125, Level::warning,
    "The TWB-CM Client failed to add a destination to an MBU transmitter topic {0} using destination address "
    "{1}, destination port {2}, and destination repair port {3}. The error code is {4}."};
inline constexpr LogMessage mappedDestinationAdded{
    11124, Level::information,
    "The TWB-CM Client added a destination to an MBU transmitter topic {0} using destination address {1}, "
    "destination port {2}, and destination repair port {3}."};
inline constexpr LogMessage tcpNotification{
    11300, Level::information,
    "The VYR instance has received an internal TCP notification for connection {0}: {1} ; {2}."};
// The connection that exists already is kept; the new one is named second.
inline constexpr LogMessage tcpConnectionIgnored{
    11307, Level::detail,
    "The Destination already has a connection ({0}), the new connection ({1}) is ignored."};
// The last three arguments are for diagnosis: a result code, a flag and the source line that made
// the decision.
inline constexpr LogMessage tcpInvalidated{14278, Level::warning,
                                           "The Fireout thread is going to invalidate the TCP connection "
                                           "{0}. Additional information: rc={1}, is_inv={2}, line={3}."};

// ---- Submitting ----

inline constexpr LogMessage dataIsNull{14402, Level::warning,
                                       "Messages were submitted with a NULL data pointer."};
inline constexpr LogMessage lengthNotValid{14403, Level::warning,
                                           "Messages were submitted with a negative/zero length ({0})."};
inline constexpr LogMessage plainSubmitOnBrisklane{
    14404, Level::warning, "The vyrTSubmitMsg method is not supported for a Brisklane topic."};
// Numbers the fragment, because a message may have many and the pointer alone would not show which
// one is null.
inline constexpr LogMessage fragmentIsNull{
    14405, Level::error, "Messages were submitted with a NULL data pointer for fragment {0}."};
// The length is the first argument and the fragment's number the second, so the number is not in
// the same place as in fragmentIsNull.
inline constexpr LogMessage fragmentLengthNotValid{
    14406, Level::error, "Messages were submitted with a negative/zero length ({0}) for fragment {1}."};
// Logged by measureTag at a detailed level only, since the caller gets VYR_ERR_BAD_PARAMETER as
// well.
inline constexpr LogMessage labelMissing{
    11198, Level::moreDetail,
    "The submit message failed for stream {0} because a Brisklane label was not provided for a topic "
    "configured with brisk_lane_mode of VYR_BKL_MODE_LABEL."};
// Also logged for a bitmap that is there but whose length lies outside 1 to 254.
inline constexpr LogMessage bitmapMissing{
    11199, Level::moreDetail,
    "The submit message failed for stream {0} because a Brisklane bitmap was not provided for a topic "
    "configured with brisk_lane_mode of VYR_BKL_MODE_BITMAP."};
// The second argument is a NameFault from message_content.cpp: -2, for instance, means that the
// name reaches beyond the data. Those values must keep their numbers for the log to stay readable.
inline constexpr LogMessage nameNotValid{
    11218, Level::moreDetail,
    "The submit message failed for stream {0} because a valid Brisklane name was not provided for a topic "
    "configured with brisk_lane_mode of VYR_BKL_MODE_NAME. Additional information {1}"};
inline constexpr LogMessage balancerWithoutMemory{11310, Level::error,
                                                  "The submit message failed for stream {0} because there is "
                                                  "not enough free memory for the message (length={1})."};
// Shows the length of the queue and its limit, which tell whether the stream was still congested
// when the wait ended.
inline constexpr LogMessage waitSignalled{
    14202, Level::warning,
    "The thread executing vyrTxSubmitMsg was signaled while waiting on the congested stream {0}. Additional "
    "information: packets in the pending queue {1}, maximum packets allowed in the pending queue {2}."};
// The wait ended because the topic was closed and not because there was room, so the message was
// not submitted.
inline constexpr LogMessage waitClosed{14203, Level::warning,
                                       "The topic {0} was closed while the thread executing vyrTxSubmitMsg "
                                       "was waiting on the congested stream {1}."};

// ---- Sending ----

inline constexpr LogMessage rdataNotSent{13220, Level::error,
                                         "The Fireout thread failed to send a RDATA packet."};
inline constexpr LogMessage odataNotSent{13224, Level::error,
                                         "The Fireout thread failed to send packet number {0} on topic {1}."};
// A control packet over the usual size was sent all the same; this records it at the most detailed
// levels.
inline constexpr LogMessage largeControlPacket{
    18220, Level::fullDetail,
    "send_single_packet(): Sent large control packet, size {0}, max size {1}, type {2}, stream {3}."};
// For a topic with several destinations: it names the one that failed, which notSent can't do.
inline constexpr LogMessage notSentToDestination{13226, Level::error,
                                                 "The Fireout thread failed to send a packet of size {0} to "
                                                 "destination {1}|{2} on stream {3}. The error is: {4}."};
// Takes three arguments: size, stream and error. The form with a destination puts its two parts
// between size and stream.
inline constexpr LogMessage notSent{
    13227, Level::error,
    "The Fireout thread failed to send a packet of size {0} on stream {1}. The error is: {2}."};
inline constexpr LogMessage shmUnusable{11378, Level::error,
                                        "The Fireout thread detected unusable shared memory (name={0})."};
inline constexpr LogMessage rateUpdated{18232, Level::fullDetail,
                                        "update_dynamic_rate(): Token Bucket rate updated to {0} kbps."};

// ---- Repair ----

inline constexpr LogMessage receiveFailed{13214, Level::error,
                                          "An attempt to receive data from the repair socket failed. The "
                                          "return value is {0}. The error code is {1}. Error message: {2}."};
// Ends with a dump of the bytes received, as a packet of unknown type can't be described in any
// other way.
inline constexpr LogMessage badPacketType{16203, Level::detail,
                                          "RepairThread received packet with bad packet type (not NAK/ACK "
                                          "packet). type received {0}, bytes read {1}, dumpBuf:{2}."};
// Names no stream: with a bad checksum the packet's content can't be relied upon.
inline constexpr LogMessage badChecksum{14210, Level::warning,
                                        "A NAK packet was received with a bad checksum ({0})."};
inline constexpr LogMessage streamUnknown{16204, Level::detail,
                                          "RepairThread received NAK packet for non-existing stream."};
inline constexpr LogMessage badFamily{
    14204, Level::warning, "The NLA_AFI value {0} found in the NAK packet for stream {1} was not valid."};
// Shows type and length of the option, since either may be what makes it not valid.
inline constexpr LogMessage badOption{
    14205, Level::warning,
    "The option (type={0} length={1}) found in the NAK packet for stream {2} was not valid."};
inline constexpr LogMessage singleNakReceived{
    11152, Level::trace, "RepairThread(): received single NAK from {0} for sequence number {1}."};
// Gives the number of sequence numbers and the first of them, not the whole list, which keeps the
// line short.
inline constexpr LogMessage nakListReceived{
    11151, Level::trace,
    "RepairThread(): received NAK List from {0} for {1} sequence numbers: first sqn is {2}."};
inline constexpr LogMessage noSingleNcf{
    13211, Level::error,
    "The SingleNCF packet for stream {0} could not be built because no buffer was available from the pool."};
inline constexpr LogMessage noListNcf{
    13212, Level::error,
    "The ListNCF packet for stream {0} could not be built because no buffer was available from the pool."};
// The sequence number must lie between trail and lead. With trail 100 and lead 200, number 90 has
// left the window already and 210 has not been sent yet.
inline constexpr LogMessage nakOutsideWindow{
    16202, Level::detail, "buildSingleRdata(): Invalid NAK received sqn {0},  trail ={1}  lead = {2}."};
// The same text as nakOutsideWindow at the lower level trace, so that repeated cases need not fill
// a log kept at detail.
inline constexpr LogMessage nakOutsideWindowAgain{
    19202, Level::trace, "buildSingleRdata(): Invalid NAK received sqn {0},  trail ={1}  lead = {2}."};
// An error, in contrast to nakOutsideWindow: trail and lead are shown so that one can see whether
// the packet should have been held.
inline constexpr LogMessage notInHistory{
    13210, Level::error,
    "The RDATA packet {0} could not be obtained from the history queue, transmit window trail: {1} transmit "
    "window lead: {2}, for stream {3}."};
// The packet waits in the RDATA queue already, so the new request for it is met by the repair that
// is pending.
inline constexpr LogMessage repairIsPending{
    19203, Level::trace, "buildSingleRdata(): (repair_is_pending) found matching sqn {0} in RDATA queue."};
inline constexpr LogMessage naksReceived{
    19230, Level::trace,
    "monitor_all_streams(): Received {0} NAKs during last {1} milliseconds;  total NAKs {2}."};
// Shows the upper limit, RepairAlertRateHigh; its counterpart shows the lower one.
inline constexpr LogMessage repairAlertOn{14334, Level::warning,
                                          "The Repair alert is ON. The current rate is {0} packets per "
                                          "second. RepairAlertRateHigh is configured to {1}."};
// Uses RepairAlertRateLow. Two limits keep the alert from changing with each small move of the
// rate: with 1000 and 500, a rate of 800 lies between them.
inline constexpr LogMessage repairAlertOff{14335, Level::warning,
                                           "The Repair alert is OFF. The current rate is {0} packets per "
                                           "second. RepairAlertRateLow is configured to {1}."};

// ---- History ----

inline constexpr LogMessage sendingSuspended{
    11461, Level::information,
    "Sending data is suspended for stream {0}({1}). The last ACK sequence number is {2} txw_lead {3}."};
// Takes the same four arguments as sendingSuspended, so the distance from the last ACK to the lead
// can be compared: with ACK 400 and lead 1000, 600 packets are open.
inline constexpr LogMessage sendingResumed{
    11462, Level::information,
    "Sending data is resumed for stream {0}({1}). The last ACK sequence number is {2} txw_lead {3}."};
// Five values follow without names, so their order at the call decides what a reader makes of
// them.
inline constexpr LogMessage cannotTrim{14222, Level::warning,
                                       "The Fireout thread cannot trim history on ACK stream {0}({1}). "
                                       "Additional information:{2} {3} {4} {5} {6}"};
// Packets leave the history here without having been acknowledged, which is why the last ACK, the
// trail and the lead are all shown.
inline constexpr LogMessage forcedTrim{
    16221, Level::detail,
    "trim_stream_history(): Forced History trimming after max_ack_retries ({0}) exceeded for stream "
    "{1}({2}). packets removed {3}, last_ack_sqn={4}, ack_retries_sqn={5}, trail={6}, lead={7}."};
// Has two values after the text on removed packets, while trimmed has one and shows the new trail
// as well.
inline constexpr LogMessage trimmedByTime{
    19220, Level::trace,
    "trimming history BY TIME for Topic {0}; packets removed = {1} {2} , remaining {3} ."};
inline constexpr LogMessage trimmed{19221, Level::trace,
                                    "trim_stream_history(): trimming history for Topic {0}; packets removed "
                                    "= {1} , new trail = {2}, remaining {3}."};
inline constexpr LogMessage messageNumberGap{14180, Level::warning,
                                             "A gap was detected at sequence number {0} on stream {1}."};
// The size is in kilobytes, while historyIncreased gives packets, so the two numbers can't be
// compared directly.
inline constexpr LogMessage historyReduced{
    13232, Level::error,
    "The Fireout thread experienced a memory allocation problem (MEMORY_ALERT_HIGH). The minimal history "
    "size was reduced to {0} KB."};
inline constexpr LogMessage historyIncreased{15208, Level::information,
                                             "The Fireout thread has increased the history to {0} packets."};

// ---- Acknowledgements ----

inline constexpr LogMessage handshakeTimeout{16210, Level::detail,
                                             "SpmThread(): Handshake Timeout for stream: id={0} , name={1}, "
                                             "create_time={2}, timeout={3}, currentTime={4}."};
// Argument {0} is the status as received and {1} the stream.
inline constexpr LogMessage handshakeStatusNotValid{
    14206, Level::warning,
    "The stream status ({0}) found in the VYR_OPT_UNICAST_INFO option for stream {1} was not valid."};
// Information only: the rejection has no effect while the handshake is still going on.
inline constexpr LogMessage rejectionIgnored{
    11154, Level::information,
    "An VYR_HANDSHAKE_ESTABLISH_FAILURE message received for unicast stream {0} was ignored because stream "
    "is still in handshake mode."};
inline constexpr LogMessage handshakeAnswered{
    15201, Level::information,
    "The UNICAST CONTROL OPTION was received with status {0} for stream {1} in handshake mode {2}."};
inline constexpr LogMessage ackAlertOn{16222, Level::information,
                                       "The ACK timeout alert is on for stream {0}({1})."};
// Takes one argument more than ackAlertOn, the last ACK, which shows how far the receiver has come
// since.
inline constexpr LogMessage ackAlertOff{
    16227, Level::information,
    "The ACK timeout alert is off for stream {0}({1}). The last ACK sequence number is {2}."};
// The identifier that was refused is the first argument, the stream the second.
inline constexpr LogMessage receiverIdMissing{
    11421, Level::warning, "Failed to obtain a valid reciver ID ({0}) for WAIT1_ACK stream {1}."};

// ---- Records of several lines ----

inline constexpr std::uint32_t configurationRecord = 15004;
// A plain number and not a LogMessage: the level is given where the record is opened, and the text
// is put together line by line.
inline constexpr std::uint32_t topicRecord = 15005;
inline constexpr std::uint32_t snapshotRecord = 15010;
// Used by resolveInterfaces, which opens a record at level trace for each interface and passes it
// to vyrGetLocalIf to be filled.
inline constexpr std::uint32_t interfaceRecord = 11384;
inline constexpr std::uint32_t mapRecord = 11115;
inline constexpr std::uint32_t mappedDestinationRecord = 11392;

}  // namespace kx::twb::tx::says
