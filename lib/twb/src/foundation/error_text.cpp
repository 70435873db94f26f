/*
 * Writes a readable line for an error code into the caller's buffer. The text comes from a
 * constant table that is searched by code, and the result says whether the code was found there.
 * It keeps no state and allocates nothing itself, so calls with different buffers do not disturb
 * each other.
 */
#include <algorithm>
#include <cstdio>
#include <iterator>

#include "lib/twb/include/vyr_common.h"

namespace {

// One row of the table. The text is a string literal, which lives as long as the process and is
// never freed.
struct ErrorText {
  int code;
  const char* text;
};

// The search goes from the top and compares codes only, so the rows need no order, and of two rows
// with the same code the first would win. A code without a row is reported as unrecognized, so a
// new one needs its row here. The texts are written out exactly as they stand, including the blank
// at the end of some.
constexpr ErrorText errorTexts[] = {
    {VYR_ERR_FATAL, "FATAL ERROR"},
    {VYR_ERR_GENERAL, "GENERAL ERROR"},
    {VYR_ERR_INTERNAL, "An error due to an internal software failure "},
    {VYR_ERR_MEMORY, "An error occurred while trying to allocate memory"},
    {VYR_ERR_SOCKET, "An error related to socket create or access"},
    {VYR_ERR_SOCKET_CREATE, "An error occurred while creating a socket"},
    {VYR_ERR_QUEUE, "An error related to internal TWB queue handling"},
    {VYR_ERR_PACKET_SEND, "Failed to send a packet"},
    {VYR_ERR_FILE_NOT_FOUND, "A file (such as configuration file) was not found"},
    {VYR_ERR_CONFIG_ENTRY, "Bad configuration entry"},
    {VYR_ERR_BAD_PARAMETER, "Bad parameter passed to a function"},
    {VYR_ERR_INTERFACE, "An error occurred while trying to use the specified network interface"},
    {VYR_ERR_TTL, "Error in TTL value"},
    {VYR_ERR_LOCAL_INTERFACE, "An error occurred while trying to set the local interface"},
    {VYR_ERR_INTERRUPTED, "Service interruption error"},
    {VYR_ERR_BAD_CONTROL_MESSAGE, "Received bad control message"},
    {VYR_ERR_CONTROL_MESSAGE_CREATE, "Failed to create control message"},
    {VYR_ERR_INTERNAL_LIMIT, "Could not perform operation since an internal VYR limit has been exceeded"},
    {VYR_ERR_THREAD, "Thread control error"},
    {VYR_ERR_STRUCTURE_INIT, "Error initializing a structure"},
    {VYR_ERR_BAD_ADDRESS, "Failed to convert given string address to internal form"},
    {VYR_ERR_LIBRARY_LOAD, "Failed to load dynamic library"},
    {VYR_ERR_HAC_INIT, "Failed to initialize the High Availability Coordinator (HAC)"},
    {VYR_ERR_SUSPEND_IN_PROGRESS, "Suspend operation is still in progress"},
    {VYR_ERR_ARBITRATOR_INIT, "Failed to initialize the Tier Arbitrator Component"},
    {VYR_ERR_ARBITRATOR_TIMEOUT, "Failed to connect to the Tier Arbitrator Component due to timeout"},
    {VYR_ERR_THREADS_ACTIVE, "Failed to stop the VYR instance since threads are still active"},
    {VYR_ERR_SHARED_MEMORY, "Shared memory related system call has failed"},
    {VYR_ERR_INSTANCE_INVALID, "Invalid instance structure supplied"},
    {VYR_ERR_INSTANCE_CLOSED, "Supplied instance structure has been closed"},
    {VYR_ERR_TOPIC_INVALID, "Invalid topic/queue structure supplied"},
    {VYR_ERR_TOPIC_CLOSED, "Supplied topic/queue structure has been closed"},
    {VYR_ERR_TOO_MANY_INSTANCES, "Maximum number of instances have been created"},
    {VYR_ERR_TOO_MANY_STREAMS, "Maximum number of streams are in service"},
    {VYR_ERR_HAC_NAME_EXISTS, "HAC instance name already exist"},
    {VYR_ERR_BAD_PROPERTY, "Bad message property"},
    {VYR_ERR_API_VERSION, "Bad value of API version"},
    {VYR_ERR_GROUP_NOT_JOINED, "Leave non-joined mc group"},
    {VYR_ERR_ACK_NOT_RECEIVED, "vyrTxSubmitAckMessage returned before an ack was received"},
    {VYR_ERR_WOULD_BLOCK, "Non-blocking submit message could not be completed; application should try again"},
    {VYR_ERR_MESSAGE_TOO_LARGE, "The message is too large to be submitted in non-blocking mode"},
    {VYR_ERR_LOG_GENERAL, "General error in logging utility"},
    {VYR_ERR_LOG_ALREADY_CONFIGURED, "Logging is already configured for this instance "},
    {VYR_ERR_LOG_NOT_CONFIGURED, "Logging is not configured for this instance"},
    {VYR_ERR_LOG_BAD_PARAMETER, "Logging configuration parameter is not valid"},
    {VYR_ERR_LOG_TOO_MANY_COMPONENTS,
     "The maximal number of components exceeded in the logging configuration"},
    {VYR_ERR_LOG_COMPONENT_UNKNOWN, "Logging is not configured for this component"},
    {VYR_ERR_LOG_TOO_MANY_FILTERS, "Too many filters configured for instance logging"},
    {VYR_ERR_TOPIC_MAPPING, "Topic mapping failed"},
    {VYR_ERR_TOPIC_MAPPING_TIMEOUT,
     "Topic mapping failed because the action could not be completed within the timeout"},
    {VYR_ERR_COORDINATION_CLIENT, "Failed to work with the TWB Coordination Manager Client"},
};

}  // namespace

// Success means that the code is known. An unknown code gives failure as well as a bad buffer
// does, but in that case the buffer has been filled with a line that holds the number.
int vyr_error_text(int code, char* buffer, int length) {
  // Nothing is written in this case. The check has to come before the length is cast, since a
  // negative one would turn into a huge size.
  if (buffer == nullptr || length < 1) return VYR_FAILURE;
  const auto* found = std::ranges::find(errorTexts, code, &ErrorText::code);
  // When nothing matches, the search gives the end of the table, which must not be read. The text
  // is therefore taken from the row only when this is true.
  const bool known = found != std::end(errorTexts);
  // The output is cut to the length and always closed with a NUL: a buffer of 8 receives " error_"
  // and the NUL. The line starts with a blank.
  std::snprintf(buffer, static_cast<std::size_t>(length), " error_code=%d : %s", code,
                known ? found->text : "Unrecognized error_code");
  // A line that was cut still counts as success, so the caller cannot tell from the result whether
  // the text is complete.
  return known ? VYR_SUCCESS : VYR_FAILURE;
}
