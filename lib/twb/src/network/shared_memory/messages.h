/*
 * Holds the error messages about shared-memory segments, as constants whose numbered places are
 * filled in order by the arguments that attach.cpp passes when it refuses a segment.
 */
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::segment_messages {

inline constexpr LogMessage unusable{11080, Level::error, "The shared memory is unusable."};
// The arguments are the call, the segment's name, the error code and its text. For mmap the second
// also carries the size, as in "name , 4198400".
inline constexpr LogMessage callFailed{13800, Level::error,
                                       "The system call {0} failed for the shared memory segment with name "
                                       "({1}). The error code is {2}. The error message is: {3}."};
inline constexpr LogMessage nameMissing{13801, Level::error, "The path to shared memory is NULL."};
inline constexpr LogMessage locksNotInitialised{
    13802, Level::error,
    "The read/write lock was not initialized properly for the shared memory segment ({0})."};
// {1} is the list that describeConflict builds.
inline constexpr LogMessage configurationDiffers{
    13803, Level::error,
    "The shared memory segment {0} has already been created with different configuration parameters that "
    "conflict with those that were requested. The conflicting parameters are: {1}"};
// {1} is the size this participant computed and {2} the one in the header, though the name, {0},
// comes last in the text.
inline constexpr LogMessage sizeDiffers{13804, Level::error,
                                        "The shared memory size is mismatched ({1} versus {2}) for {0}."};
inline constexpr LogMessage unicastTaken{
    13805, Level::error,
    "VYR failed to obtain exclusive use in unicast mode for shared memory segment {0}. The error code is "
    "{1}. The error message is: {2}."};

}  // namespace kx::twb::segment_messages
