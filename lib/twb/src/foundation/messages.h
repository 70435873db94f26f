#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb {

// ---- Used by every folder ----

inline constexpr LogMessage structureNotInitialised{
    13002, Level::error, "The {0} structure was not initialized properly before calling the {1} method."};
inline constexpr LogMessage allocationFailed{
    13008, Level::error,
    "The allocation of memory in the {0}({1}) method failed. The requested size is {2}."};
inline constexpr LogMessage operationEntered{19001, Level::trace, "{0}(): Entry"};
inline constexpr LogMessage operationLeft{19002, Level::trace, "{0}(): Exit:{1}"};

// Names that other folders need not keep clear of.
namespace foundation_messages {

// ---- Threads ----

inline constexpr LogMessage threadNotCancelled{
    11425, Level::information,
    "The VYR thread {0} with thread id {1} was not canceled since ThreadTerminationTimeoutMilli was set."};
inline constexpr LogMessage affinityNotSet{
    14067, Level::warning, "VYR failed to set thread affinity to {0} for thread {1}. The error is {2}"};
inline constexpr LogMessage threadDetached{16106, Level::detail,
                                           "Thread {0} with thread id {1} was detached."};

// ---- Group clock ----

inline constexpr LogMessage receiverClockReplaced{
    11073, Level::warning,
    "The VYR receiver set the external get_time callback to the default get_time callback because the "
    "Synchronised Group Clock service encountered errors."};
inline constexpr LogMessage transmitterClockReadFailed{
    11074, Level::error,
    "The VYR transmitter received error code when reading Synchronised Group Clock. The return code is {0}. "
    "The return code description is {1}."};
inline constexpr LogMessage transmitterClockReplaced{
    11075, Level::warning,
    "The VYR transmitter set the external get_time callback to the default get_time callback because the "
    "Synchronised Group Clock service encountered errors."};
inline constexpr LogMessage clockLibraryNotLoaded{
    11377, Level::error,
    "The {0} failed to load the Synchronised Group Clock library. The error message is: {1}."};
inline constexpr LogMessage clockNotOpened{
    11379, Level::error,
    "The {0} failed to open the Synchronised Group Clock. The error code is {1}. The error message is {2} "};
inline constexpr LogMessage clockOpened{11380, Level::information,
                                        "The {0} successfully opened the Synchronised Group Clock."};
inline constexpr LogMessage receiverClockReadFailed{
    11381, Level::error,
    "The VYR receiver received bad or un-sychronized return code when reading Synchronised Group Clock. The "
    "return code is {0}. The return code description is {1}."};
inline constexpr LogMessage clockLibraryLoaded{
    11382, Level::information, "The {0} successfully loaded the Synchronised Group Clock library."};

}  // namespace foundation_messages
}  // namespace kx::twb
