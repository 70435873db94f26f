#include "lib/client/verbs/verb_implementations.h"

#include "platform/threadmanager/thread_manager_verbs.h"

namespace kx {

constinit const VerbImplementations verbImplementations{
    .rreqKXBACK = rreqKXBACK,
    .rreqKXBEGIN = rreqKXBEGIN,
    .rreqKXBUFMH = rreqKXBUFMH,
    .rreqKXCB = rreqKXCB,
    .rreqKXCLOSE = rreqKXCLOSE,
    .rreqKXCMIT = rreqKXCMIT,
    .rreqKXCONN = rreqKXCONN,
    .rreqKXCONNX = rreqKXCONNX,
    .rreqKXCRTMH = rreqKXCRTMH,
    .rreqKXCTL = rreqKXCTL,
    .rreqKXDISC = rreqKXDISC,
    .rreqKXDLTMH = rreqKXDLTMH,
    .rreqKXDLTMP = rreqKXDLTMP,
    .rreqKXGET = rreqKXGET,
    .rreqKXINQ = rreqKXINQ,
    .rreqKXINQMP = rreqKXINQMP,
    .rreqKXMHBUF = rreqKXMHBUF,
    .rreqKXOPEN = rreqKXOPEN,
    .rreqKXPUT = rreqKXPUT,
    .rreqKXPUT1 = rreqKXPUT1,
    .rreqKXSET = rreqKXSET,
    .rreqKXSETMP = rreqKXSETMP,
    .rreqKXSTAT = rreqKXSTAT,
    .rreqKXSUB = rreqKXSUB,
    .rreqKXSUBRQ = rreqKXSUBRQ,
    .rzstSPINewHObj = rzstSPINewHObj,
};

}  // namespace kx
