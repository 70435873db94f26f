#include "platform/threadmanager/thread_manager_verbs.h"

#include "lib/kxi/unsupported_entries.h"

namespace kx {

// A verb that is not there yet answers that it is not supported.
constinit const VerbImplementations verbImplementations{
    .rreqKXBACK = rspNotSupported,
    .rreqKXBEGIN = rspNotSupported,
    .rreqKXBUFMH = rspNotSupported,
    .rreqKXCB = rspNotSupported,
    .rreqKXCLOSE = rspNotSupported,
    .rreqKXCMIT = rspNotSupported,
    .rreqKXCONN = [](const char*, KXHCONN*, std::int32_t* compCode, std::int32_t* reason, bool,
                     std::int32_t*) { rspNotSupported<void>(compCode, reason); },
    .rreqKXCONNX = [](const char*, KXCNO*, KXHCONN*, std::int32_t* compCode, std::int32_t* reason, bool,
                      std::int32_t*) { rspNotSupported<void>(compCode, reason); },
    .rreqKXCRTMH = rspNotSupported,
    .rreqKXCTL = rspNotSupported,
    .rreqKXDISC = rspNotSupported,
    .rreqKXDLTMH = rspNotSupported,
    .rreqKXDLTMP = rspNotSupported,
    .rreqKXGET = rspNotSupported,
    .rreqKXINQ = rspNotSupported,
    .rreqKXINQMP = rspNotSupported,
    .rreqKXMHBUF = rspNotSupported,
    .rreqKXOPEN = rspNotSupported,
    .rreqKXPUT = rspNotSupported,
    .rreqKXPUT1 = rspNotSupported,
    .rreqKXSET = rspNotSupported,
    .rreqKXSETMP = rspNotSupported,
    .rreqKXSTAT = rspNotSupported,
    .rreqKXSUB = rspNotSupported,
    .rreqKXSUBRQ = rspNotSupported,
    .rzstSPINewHObj = rspNotSupported,
};

}  // namespace kx
