#include "lib/client/conversation/communications_trace_file.h"

namespace kx {

// This client keeps no trace files: what the buffer holds ends with it.
void rmsDumpCommsTrace(Work*, const char*, ResultCode) {}

}  // namespace kx
