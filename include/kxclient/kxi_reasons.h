// Completion codes and reason codes of the verbs. A reason marked as a warning comes with KXCC_WARNING, the
// others with KXCC_FAILED. A queue manager may answer with other reasons; its manual explains them.
#pragma once

#define KXCC_OK 0
#define KXCC_WARNING 1
#define KXCC_FAILED 2

#define KXRC_NONE 0
#define KXRC_ALREADY_CONNECTED 2002          // warning: the thread is connected to this queue manager already
#define KXRC_UNIT_OF_WORK_BACKED_OUT 2003    // the unit of work is lost: back out, then start again
#define KXRC_BUFFER_MISSING 2004             // a length above 0 without a buffer
#define KXRC_BUFFER_LENGTH_INVALID 2005      // negative, or of a structure that is too short
#define KXRC_CHAR_ATTRS_LENGTH_INVALID 2006  // negative length
#define KXRC_CHAR_ATTRS_INVALID 2007         // no buffer, or more than 65536 bytes to set
#define KXRC_CONNECTION_BROKEN 2009          // the connection is lost and was not re-established
#define KXRC_DATA_LENGTH_INVALID 2010        // no pointer to it, or more than the channel carries
#define KXRC_NOT_ALLOWED_HERE 2012           // forked process, exit or callback, or a verb that clients lack
#define KXRC_FEEDBACK_INVALID 2014           // multicast put
#define KXRC_GET_INHIBITED 2016
#define KXRC_CONNECTION_HANDLE_INVALID 2018  // unknown handle, or one of another thread
#define KXRC_OBJECT_HANDLE_INVALID 2019
#define KXRC_INT_ATTR_COUNT_INVALID 2021      // above 256 or negative
#define KXRC_INT_ATTR_COUNT_TOO_SMALL 2022    // warning
#define KXRC_INT_ATTRS_INVALID 2023           // the array cannot be written
#define KXRC_MESSAGE_DESCRIPTOR_INVALID 2026  // missing, or unknown version
#define KXRC_MESSAGE_TYPE_INVALID 2029        // multicast put
#define KXRC_NO_MSG_AVAILABLE 2033
#define KXRC_NO_MESSAGE_UNDER_CURSOR 2034
#define KXRC_SETUP_NOT_AUTHORISED 2035
#define KXRC_NOT_OPEN_FOR_BROWSE 2036
#define KXRC_NOT_OPEN_FOR_INPUT 2037
#define KXRC_NOT_OPEN_FOR_INQUIRE 2038
#define KXRC_NOT_OPEN_FOR_OUTPUT 2039
#define KXRC_NOT_OPEN_FOR_SET 2040
#define KXRC_OBJECT_IN_USE 2042  // somebody else has it open exclusively
#define KXRC_OBJECT_DESCRIPTOR_INVALID 2044
#define KXRC_OPTIONS_INVALID 2046             // unknown or contradictory options of any verb
#define KXRC_QUEUE_MANAGER_NAME_INVALID 2058  // unusable name, or no channel leads to such a queue manager
#define KXRC_QUEUE_MANAGER_UNAVAILABLE 2059   // nothing answers, and no other reason fits
#define KXRC_SELECTOR_COUNT_NEGATIVE 2065
#define KXRC_SELECTOR_COUNT_TOO_LARGE 2066  // above 256
#define KXRC_SELECTOR_INVALID 2067
#define KXRC_STORAGE_SHORTAGE 2071
#define KXRC_SYNCPOINT_REFUSED 2072       // the transaction manager of the thread does not allow it
#define KXRC_TRUNCATED_ACCEPTED 2079      // warning: the buffer holds the start of the message
#define KXRC_TRUNCATED_NOT_ACCEPTED 2080  // warning: as above, and the message stays on the queue
#define KXRC_OBJECT_NAME_UNKNOWN 2085
#define KXRC_WAIT_INTERVAL_INVALID 2090
#define KXRC_NOT_OPEN_FOR_SET_ALL_CONTEXT 2095       // multicast put
#define KXRC_NOT_OPEN_FOR_SET_IDENTITY_CONTEXT 2096  // multicast put
#define KXRC_CONTEXT_HANDLE_INVALID 2097
#define KXRC_OBJECT_ALREADY_EXISTS 2100
#define KXRC_RESOURCE_UNAVAILABLE 2102           // the system refuses a thread, a lock or the like
#define KXRC_OTHER_QUEUE_MANAGER_CONNECTED 2103  // the thread or process belongs to another queue manager
#define KXRC_GET_CANCELLED 2107
#define KXRC_SOURCE_CCSID_INVALID 2111
#define KXRC_TARGET_CCSID_INVALID 2115
#define KXRC_NOT_CONVERTED 2119             // warning: the data are as they were sent
#define KXRC_CONVERTED_DATA_TOO_BIG 2120    // the buffer is too small for the converted data
#define KXRC_MULTIPLE_REASONS 2136          // see the response records
#define KXRC_CONNECT_OPTIONS_INVALID 2139   // unknown version, or security parameters given twice
#define KXRC_RECORD_COUNT_INVALID 2154      // negative, or an object descriptor with a count and no records
#define KXRC_RESPONSE_RECORDS_INVALID 2156  // given by pointer and by offset
#define KXRC_OBJECT_RECORDS_INVALID 2159    // object or put-message records given by pointer and by offset
#define KXRC_QUEUE_MANAGER_QUIESCING 2161
#define KXRC_QUEUE_MANAGER_STOPPING 2162
#define KXRC_PUT_OPTIONS_INVALID 2173
#define KXRC_GET_OPTIONS_INVALID 2186       // missing, or unknown version
#define KXRC_CONVERTED_STRING_TOO_BIG 2190  // the buffer is too small for the converted text
#define KXRC_UNEXPECTED_ERROR 2195
#define KXRC_CONNECTION_QUIESCING 2202
#define KXRC_CONNECTION_STOPPING 2203
#define KXRC_CALL_IN_PROGRESS 2219  // the connection is in use by another call or thread
#define KXRC_MATCH_OPTIONS_INVALID 2247
#define KXRC_GET_OPTIONS_VERSION_INVALID 2256         // the version lacks a field that the options need
#define KXRC_MESSAGE_DESCRIPTOR_VERSION_INVALID 2257  // the version lacks a field that the options need
#define KXRC_CHANNEL_DEFINITION_INVALID 2277
#define KXRC_CHANNEL_DEFINITION_GIVEN_TWICE 2278
#define KXRC_DYNAMIC_QUEUE_REFUSED 2290
#define KXRC_SETUP_USER_UNKNOWN 2291
#define KXRC_NOT_SUPPORTED 2298  // the queue manager is too old, or clients lack the function
#define KXRC_SPI_STRUCTURE_MISSING 2321
#define KXRC_SPI_STRUCTURE_MISMATCH 2327   // the structures do not fit the request
#define KXRC_TOKEN_MATCH_NOT_ALLOWED 2331  // together with waiting or unlocking
#define KXRC_TEXT_NOT_CONVERTIBLE 2340
#define KXRC_TLS_OPTIONS_INVALID 2380
#define KXRC_TLS_KEY_REPOSITORY_ERROR 2381
#define KXRC_TLS_CRYPTO_HARDWARE_ERROR 2382
#define KXRC_AUTH_INFO_COUNT_INVALID 2383
#define KXRC_AUTH_INFO_RECORDS_ADDRESS_INVALID 2384
#define KXRC_AUTH_INFO_RECORD_INVALID 2385
#define KXRC_AUTH_INFO_TYPE_INVALID 2386
#define KXRC_AUTH_INFO_CONNECTION_NAME_INVALID 2387
#define KXRC_LDAP_USER_NAME_INVALID 2388
#define KXRC_LDAP_USER_NAME_LENGTH_INVALID 2389
#define KXRC_TLS_ALREADY_INITIALISED 2391  // warning: the process runs TLS with other options
#define KXRC_TLS_OPTIONS_GIVEN_TWICE 2392
#define KXRC_TLS_ERROR 2393
#define KXRC_KEY_RESET_COUNT_INVALID 2409
#define KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID 2424
#define KXRC_TOPIC_STRING_INVALID 2425
#define KXRC_STATUS_STRUCTURE_INVALID 2426
#define KXRC_MESSAGE_SEGMENT_FLAGS_REFUSED 2443  // multicast put with KXMF_SEGMENT_FLAGS
#define KXRC_CALLBACK_DESCRIPTOR_INVALID 2444
#define KXRC_CONTROL_OPTIONS_INVALID 2445  // missing, or not control options
#define KXRC_NO_ACTIVE_CONSUMER 2446       // nobody is left to wait for
#define KXRC_NO_CALLBACK_REGISTERED 2448   // a warning when deregistering
#define KXRC_GET_OPTIONS_CHANGED 2457    // other options than the gets before, while messages are read ahead
#define KXRC_MESSAGES_STILL_QUEUED 2458  // warning: the handle stays until the messages read ahead are taken
#define KXRC_SELECTION_SYNTAX_ERROR 2459
#define KXRC_MESSAGE_HANDLE_INVALID 2460
#define KXRC_PROPERTY_NAME_TOO_BIG 2465  // the buffer is too small for the name
#define KXRC_PROPERTY_NOT_FOUND 2471
#define KXRC_CALLBACK_TYPE_INVALID 2483
#define KXRC_CALLBACK_OPTIONS_INVALID 2484
#define KXRC_MAX_MSG_LENGTH_INVALID 2485
#define KXRC_CALLBACK_FUNCTION_MISSING 2486
#define KXRC_OPERATION_INVALID 2488
#define KXRC_CALLBACK_LIBRARY_NOT_FOUND 2495  // or callback function and name both given
#define KXRC_CALLBACK_LIBRARY_NOT_LOADED 2496
#define KXRC_CALLBACK_ENTRY_NOT_FOUND 2497
#define KXRC_CONSUMPTION_STARTED 2500  // not while messages are delivered to consumers
#define KXRC_SELECTION_ALWAYS_FALSE 2504
#define KXRC_QUIESCED_MESSAGES_LEFT 2517  // the handle is being closed; take what is left
#define KXRC_QUIESCED_EMPTY 2518          // the handle is being closed and has no more messages
#define KXRC_SELECTION_STRING_INVALID 2519
#define KXRC_CONSUMPTION_SUSPENDED 2521  // warning: the wait ended because the connection is suspended
#define KXRC_CONSUMPTION_STOPPED 2528    // a start call stopped the connection
#define KXRC_XA_TRANSACTION_ACTIVE 2530
#define KXRC_PROPERTIES_DROPPED 2532  // warning: the message handle cannot hold them
#define KXRC_CONSUMPTION_WRONG_STATE 2534
#define KXRC_CHANNEL_NOT_AVAILABLE 2537
#define KXRC_HOST_NOT_AVAILABLE 2538
#define KXRC_CHANNEL_ERROR 2539
#define KXRC_CHANNEL_UNKNOWN 2540
#define KXRC_PARTNER_REFUSED 2543
#define KXRC_RECONNECTING 2544  // event, a warning: the connection is lost and being re-established
#define KXRC_RECONNECTED 2545   // event: the connection is back. A warning from the status verb
#define KXRC_RECONNECT_OTHER_QUEUE_MANAGER 2546
#define KXRC_OPTION_NOT_RECONNECTABLE 2547
#define KXRC_RECONNECT_FAILED 2548
#define KXRC_OUTCOME_UNKNOWN 2549  // a put or commit was cut off: it may or may not have happened
#define KXRC_SELECTION_NEEDS_EXTENDED_PROVIDER 2551
#define KXRC_OCSP_URL_INVALID 2553
#define KXRC_NEEDS_SAME_QUEUE_MANAGER 2555  // durable subscription or token match, while reconnectable
#define KXRC_RECONNECT_TIMED_OUT 2556
#define KXRC_MESSAGE_GROUP_FLAGS_REFUSED 2562  // multicast put with KXMF_GROUP_FLAGS
#define KXRC_MULTICAST_ADDRESS_INVALID 2563
#define KXRC_MULTICAST_CONFIGURATION_ERROR 2564
#define KXRC_MULTICAST_INTERFACE_ERROR 2565
#define KXRC_MULTICAST_SEND_ERROR 2566
#define KXRC_MULTICAST_ERROR 2567
#define KXRC_CONNECT_OPTION_REFUSED 2568
#define KXRC_SUITE_B_LEVEL_TOO_LOW 2591
#define KXRC_SUITE_B_VALUE_INVALID 2592
#define KXRC_CERT_VAL_POLICY_INVALID 2593
#define KXRC_PASSWORD_PROTECTION_ERROR 2594
#define KXRC_SECURITY_PARAMETERS_INVALID 2595  // unknown version
#define KXRC_CHANNEL_TABLE_URL_INVALID 2600
#define KXRC_CONNECTION_ID_UNKNOWN 6109
#define KXRC_CONTROL_OPTIONS_VERSION_INVALID 6128
#define KXRC_SELECTION_EMPTY 29465  // the selection string selects nothing
