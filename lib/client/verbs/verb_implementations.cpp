#include "lib/client/verbs/verb_implementations.h"

#include "platform/threadmanager/thread_manager_verbs.h"
#include "platform/utilities/unsupported_entries.h"

namespace kx {

// A verb that is not there yet answers that it is not supported.
constinit const VerbImplementations verbImplementations{
    .rreqKXBACK = rreqKXBACK,
    .rreqKXBEGIN = rreqKXBEGIN,
    .rreqKXBUFMH = rspNotSupported,
    .rreqKXCB = rreqKXCB,
    .rreqKXCLOSE = rreqKXCLOSE,
    .rreqKXCMIT = rreqKXCMIT,
    .rreqKXCONN = rreqKXCONN,
    .rreqKXCONNX = rreqKXCONNX,
    .rreqKXCRTMH = rspNotSupported,
    .rreqKXCTL = rreqKXCTL,
    .rreqKXDISC = rreqKXDISC,
    .rreqKXDLTMH = rspNotSupported,
    .rreqKXDLTMP = rspNotSupported,
    .rreqKXGET = rreqKXGET,
    .rreqKXINQ = rreqKXINQ,
    .rreqKXINQMP = rspNotSupported,
    .rreqKXMHBUF = rspNotSupported,
    .rreqKXOPEN = rreqKXOPEN,
    .rreqKXPUT = rreqKXPUT,
    .rreqKXPUT1 = rreqKXPUT1,
    .rreqKXSET = rreqKXSET,
    .rreqKXSETMP = rspNotSupported,
    .rreqKXSTAT = rreqKXSTAT,
    .rreqKXSUB = rreqKXSUB,
    .rreqKXSUBRQ = rreqKXSUBRQ,
    .rzstSPINewHObj = rzstSPINewHObj,
};

}  // namespace kx
