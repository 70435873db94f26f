/*
 * Builds the constant tables through which callers reach the library's functions by pointer
 * instead of by name. The exported pointer at the end leads to the "IEP " table with the verbs,
 * whose Reserved2 leads on to the "ZIEP" anchor. The anchor holds the XA switches and the
 * addresses of four further tables, of which the common services are defined elsewhere. Since
 * callers find an entry by its place, the order within each table must not change.
 */
#include "lib/zst/entry_anchor.h"

#include "lib/cobol/big_endian_entries.h"
#include "lib/kxi/exported_verbs.h"
#include "lib/kxi/interface_entries.h"
#include "lib/xa/xa_switches.h"
#include "lib/xa/xa_verbs.h"
#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/unsupported_entries.h"

namespace kx {
namespace {

// ---- "ZLEP": functions that clients never have; the numbers are their arguments before completion code ----

template <std::size_t... Leading>
const UnsupportedEntries unsupportedTable{
    .EyeCatcher = {'Z', 'L', 'E', 'P'},
    .Version = 1,
    .Reserved = {},
    .Entries = {KX_ENTRY(notSupported<Leading>)...},
};

// Each number makes one entry, in table order, so one added or dropped in the middle shifts all
// that follow. The number tells notSupported where the completion code stands: for the first
// entry, 2, it is the third argument, and for the next, 11, the twelfth.
constexpr const UnsupportedEntries* unsupportedEntries =
    &unsupportedTable<2, 11, 3, 7, 3, 2, 2, 2, 4, 2, 12, 4, 3, 2, 4, 2, 5, 8, 8, 6, 9, 4, 9,  //
                      10, 6, 7, 11, 6, 8, 5, 8, 9, 8, 6, 5, 9, 4, 3, 4, 3, 3, 1, 2, 7, 2, 5,  //
                      2, 2, 2, 3, 6, 7, 3, 1, 10, 6, 8, 1, 5, 5, 2, 2, 3, 4, 4, 5, 4, 8>;

// ---- "ZZEP" ----

// vpiConvertData for other components, which hand over the options of the get. Whether a message was
// converted stands in completion code and reason; the result is always 0.
std::int32_t convertData(KXHCONN, std::int32_t encoding, std::int32_t ccsid, const KXGMO* options,
                         std::int32_t, KXMD* descriptor, void* buffer, std::int32_t* dataLength, std::int32_t,
                         std::int32_t bufferSize, std::int32_t* compCode, std::int32_t* reason,
                         std::int32_t* returnedLength) {
  // Without options truncation counts as not accepted, so the pointer may be null.
  const bool acceptTruncated = options != nullptr && (options->Options & KXGMO_ACCEPT_TRUNCATED) != 0;
  // Note the order: vpiConvertData takes the buffer size before the data length, the reverse of
  // the parameters here. The returned length is copied only after the call, so it shows whatever
  // the conversion leaves in `dataLength`.
  vpiConvertData(encoding, ccsid, acceptTruncated, descriptor, buffer, bufferSize, dataLength, compCode,
                 reason);
  *returnedLength = *dataLength;
  return 0;
}

// Counted from 0, the first four places hold rspProtoError, convertData is entry 4 and reqKXGET
// entry 5. The placeholders must stay, or the functions behind them would move.
const FurtherEntries furtherEntries{
    .EyeCatcher = {'Z', 'Z', 'E', 'P'},
    .Version = 1,
    .Reserved = {},
    .Entries =
        {
            KX_ENTRY(rspProtoError<>),   KX_ENTRY(rspProtoError<>), KX_ENTRY(rspProtoError<>),
            KX_ENTRY(rspProtoError<>),   KX_ENTRY(convertData),     KX_ENTRY(reqKXGET),
            KX_ENTRY(zstcXAClose),       KX_ENTRY(zstcXACommit),    KX_ENTRY(zstcXAComplete),
            KX_ENTRY(zstcXAEnd),         KX_ENTRY(zstcXAForget),    KX_ENTRY(zstcXAOpen),
            KX_ENTRY(zstcXAPrepare),     KX_ENTRY(zstcXARecover),   KX_ENTRY(zstcXARollback),
            KX_ENTRY(zstcXAStart),       KX_ENTRY(zstSPINewHObj),   KX_ENTRY(reqMultiBufKXPUT),
            KX_ENTRY(reqMultiBufKXPUT1),
        },
};

// ---- "ZBEP" ----

const BigEndianEntries bigEndianEntries{
    .EyeCatcher = {'Z', 'B', 'E', 'P'},
    .Version = 1,
    .Reserved = {},
    .Entries =
        {
            KX_ENTRY(zsbKXBACK),  KX_ENTRY(zsbKXBEGIN), KX_ENTRY(zsbKXBUFMH), KX_ENTRY(zsbKXCB),
            KX_ENTRY(zsbKXCLOSE), KX_ENTRY(zsbKXCMIT),  KX_ENTRY(zsbKXCONN),  KX_ENTRY(zsbKXCONNX),
            KX_ENTRY(zsbKXCRTMH), KX_ENTRY(zsbKXCTL),   KX_ENTRY(zsbKXDISC),  KX_ENTRY(zsbKXDLTMH),
            KX_ENTRY(zsbKXDLTMP), KX_ENTRY(zsbKXGET),   KX_ENTRY(zsbKXINQ),   KX_ENTRY(zsbKXINQMP),
            KX_ENTRY(zsbKXMHBUF), KX_ENTRY(zsbKXOPEN),  KX_ENTRY(zsbKXPUT),   KX_ENTRY(zsbKXPUT1),
            KX_ENTRY(zsbKXSET),   KX_ENTRY(zsbKXSETMP), KX_ENTRY(zsbKXSTAT),  KX_ENTRY(zsbKXSUB),
            KX_ENTRY(zsbKXSUBRQ),
        },
};

// ---- "ZIEP" and "IEP " ----

static_assert(offsetof(EntryAnchor, DynamicSwitch) == offsetof(KXZIEP, DynamicSwitch));

// Code that knows only the public KXZIEP reads this object through that layout; the assertion
// above stops the build if a new field moves DynamicSwitch. As a constant expression made of
// addresses, the anchor is complete before any dynamic initialisation runs.
constexpr EntryAnchor entryAnchor{
    .EyeCatcher = {'Z', 'I', 'E', 'P'},
    .Version = 1,
    .Reserved = {},
    .StaticSwitch32 = &staticSwitch32,
    .DynamicSwitch32 = &dynamicSwitch32,
    .StaticSwitch = &staticSwitch,
    .DynamicSwitch = &dynamicSwitch,
    .CommonServices = &commonServiceEntries,
    .Further = &furtherEntries,
    .Unsupported = unsupportedEntries,
    .BigEndian = &bigEndianEntries,
};

// Reserved2 is what ties the internal tables to the public one; without it they could not be
// reached from here. The verbs are set by field name, so the compiler checks each function against
// its field's type.
constexpr KXIEP interfaceTable{
    .StrucId = {'I', 'E', 'P', ' '},
    .Version = 1,
    .Length = sizeof(KXIEP),
    .Reserved1 = 1,
    .Reserved2 = &entryAnchor,
    .KXBACK = zsiKXBACK,
    .KXBEGIN = zsiKXBEGIN,
    .KXBUFMH = zsiKXBUFMH,
    .KXCB = zsiKXCB,
    .KXCLOSE = zsiKXCLOSE,
    .KXCMIT = zsiKXCMIT,
    .KXCONN = zsiKXCONN,
    .KXCONNX = zsiKXCONNX,
    .KXCRTMH = zsiKXCRTMH,
    .KXCTL = zsiKXCTL,
    .KXDISC = zsiKXDISC,
    .KXDLTMH = zsiKXDLTMH,
    .KXDLTMP = zsiKXDLTMP,
    .KXGET = zsiKXGET,
    .KXINQ = zsiKXINQ,
    .KXINQMP = zsiKXINQMP,
    .KXMHBUF = zsiKXMHBUF,
    .KXOPEN = zsiKXOPEN,
    .KXPUT = zsiKXPUT,
    .KXPUT1 = zsiKXPUT1,
    .KXSET = zsiKXSET,
    .KXSETMP = zsiKXSETMP,
    .KXSTAT = zsiKXSTAT,
    .KXSUB = zsiKXSUB,
    .KXSUBRQ = zsiKXSUBRQ,
    .KXXCLWLN = zsiKXXCLWLN,
    .KXXCNVC = zsiKXXCNVC,
    .KXXDX = zsiKXXDX,
    .KXXEP = zsiKXXEP,
    .KXZEP = zsiKXZEP,
};

}  // namespace
}  // namespace kx

#pragma GCC visibility push(default)
const KXIEP* const reqKXInterface = &kx::interfaceTable;
#pragma GCC visibility pop
