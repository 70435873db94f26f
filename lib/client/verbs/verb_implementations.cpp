#include "lib/client/verbs/verb_implementations.h"

#include "lib/kxi/unsupported_entries.h"
#include "platform/threadmanager/thread_manager_verbs.h"

namespace kx {

// A verb that is not there yet answers that it is not supported.
constinit const VerbImplementations verbImplementations{
    .rreqKXBACK = rreqKXBACK,
    .rreqKXBEGIN = rreqKXBEGIN,
    .rreqKXBUFMH = rspNotSupported,
    .rreqKXCB = rspNotSupported,
    .rreqKXCLOSE = rreqKXCLOSE,
    .rreqKXCMIT = rreqKXCMIT,
    .rreqKXCONN = rreqKXCONN,
    .rreqKXCONNX = rreqKXCONNX,
    .rreqKXCRTMH = rspNotSupported,
    .rreqKXCTL = rspNotSupported,
    .rreqKXDISC = rreqKXDISC,
    .rreqKXDLTMH = rspNotSupported,
    .rreqKXDLTMP = rspNotSupported,
    .rreqKXGET = rreqKXGET,
    .rreqKXINQ = rspNotSupported,
    .rreqKXINQMP = rspNotSupported,
    .rreqKXMHBUF = rspNotSupported,
    .rreqKXOPEN = rreqKXOPEN,
    .rreqKXPUT = rreqKXPUT,
    .rreqKXPUT1 = rreqKXPUT1,
    .rreqKXSET = rspNotSupported,
    .rreqKXSETMP = rspNotSupported,
    .rreqKXSTAT = rspNotSupported,
    .rreqKXSUB = rspNotSupported,
    .rreqKXSUBRQ = rspNotSupported,
    .rzstSPINewHObj = rspNotSupported,
};

}  // namespace kx
