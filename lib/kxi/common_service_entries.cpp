// The common services for other components, which know them by their place in "ZCEP". Most functions fit as
// they are; the adapters stand in for those that take C++ types inside the library.
#include <kxclient/kxi_commands.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "lib/zst/entry_anchor.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/synchronisation.h"
#include "platform/common/thread_context.h"

namespace kx {
namespace {

// Storage that the calling component provides: buildDumpPtrFmt fills it and ffstFn reads it, so
// the order and sizes of the fields are part of the interface. The data are borrowed, not copied,
// and must stay valid until ffstFn has been called.
struct DumpPointer {
  const void* Data;
  std::size_t Length;
  char Title[64];
};

// The attribute counts arguments from 1: the format is the fourth and its values start at the
// fifth, which lets the compiler check them against each other.
[[gnu::format(printf, 4, 5)]] void buildDumpPtrFmt(DumpPointer* dump, const void* data, std::size_t length,
                                                   const char* title, ...) {
  dump->Data = data;
  dump->Length = length;
  va_list values;
  va_start(values, title);
  // A longer title is cut to 63 characters and still ends in a null, so ffstFn can pass it on as
  // it stands.
  std::vsnprintf(dump->Title, sizeof dump->Title, title, values);
  va_end(values);
}

// The place in the source for the thread's next failure record.
void saveFileContextSccsId(const char* identifier, int line) {
  // A thread without a control block has nowhere to keep the place; ffstFn then reports an empty
  // one.
  if (ThreadControlBlock* thread = xihQueryThreadEntry2()) thread->sourcePlace = {identifier, line};
}

// The place is no argument here: it is what saveFileContextSccsId last stored on the same thread,
// so that call has to come first. Both `inserts` and `dump` may be null.
void ffstFn(int component, int function, int probe, ResultCode code, const KXInserts* inserts,
            const DumpPointer* dump) {
  const ThreadControlBlock* thread = xihQueryThreadEntry2();
  const SourcePlace place = thread != nullptr ? thread->sourcePlace : SourcePlace{};
  MessageInserts values;
  if (inserts != nullptr) {
    std::copy(std::begin(inserts->Number), std::end(inserts->Number), values.number);
    // A null text is skipped, and that insert keeps the value MessageInserts starts with. With the
    // texts "A", null and "C", the first and third are set.
    for (int i = 0; i < 3; ++i)
      if (inserts->Text[i] != nullptr) values.text[i] = inserts->Text[i];
  }
  if (dump == nullptr) {
    xcsFFSTSFn(place, component, function, probe, code, values);
  } else {
    xcsFFSTFn(place, component, function, probe, code, values, {{dump->Title, dump->Data, dump->Length}});
  }
}

// Modes 1 and 4 both become a check for read access. With another mode, such as 2, the area is not
// looked at and the answer is rcNotOffered, which tells the caller that no check took place.
ResultCode checkPointer(const void* area, std::size_t length, int mode) {
  constexpr int read = 1, readText = 4;
  return mode == read || mode == readText ? xcsCheckPointer(area, length, Access::read) : rcNotOffered;
}

// Fills the place of a service that is not provided. The entries behind it keep their positions,
// and a caller gets a result code instead of jumping through a null pointer.
ResultCode notOffered() {
  return rcNotOffered;
}

}  // namespace

// Position is the contract: counted from 0, checkPointer is entry 2 and ffstFn entry 9. Removing
// or inserting a line would make callers reach a different function, so a service that becomes
// available has to replace its own notOffered.
const CommonServiceEntries commonServiceEntries{
    .EyeCatcher = {'Z', 'C', 'E', 'P'},
    .Version = 1,
    .Reserved = {},
    .Entries =
        {
            KX_ENTRY(buildDumpPtrFmt),
            KX_ENTRY(notOffered),  // xcsCPInitTerm
            KX_ENTRY(checkPointer),
            KX_ENTRY(notOffered),  // xcsConvertOOString
            KX_ENTRY(xcsCreateThreadMutexSemX),
            KX_ENTRY(notOffered),  // xcsDNInitTerm
            KX_ENTRY(xcsDestroyThreadMutexSem),
            KX_ENTRY(notOffered),  // xcsDisplayCopyright
            KX_ENTRY(notOffered),  // xcsDisplayDotNetMessage
            KX_ENTRY(ffstFn),
            KX_ENTRY(notOffered),  // xcsFormatTraceTime
            KX_ENTRY(xcsGetEnvironmentString),
            KX_ENTRY(notOffered),  // xcsGetMessageParts
            KX_ENTRY(notOffered),  // xcsGetPointer
            KX_ENTRY(notOffered),  // xcsJCInitTerm
            KX_ENTRY(notOffered),  // xcsKXTraceIsOn
            KX_ENTRY(notOffered),  // xcsPrintLines
            KX_ENTRY(notOffered),  // xcsQueryTraceTime
            KX_ENTRY(xcsQueryValue),
            KX_ENTRY(xcsReleaseThreadMutexSem),
            KX_ENTRY(xcsRequestThreadMutexSem),
            KX_ENTRY(saveFileContextSccsId),
            KX_ENTRY(notOffered),  // xcsSetPointer
            KX_ENTRY(notOffered),  // xtrFormatRC
            KX_ENTRY(notOffered),  // xtrGetFunction
            KX_ENTRY(notOffered),  // xtrGetThreadIdString
            KX_ENTRY(notOffered),  // xtr_data
            KX_ENTRY(notOffered),  // xtr_fnc_entryFn
            KX_ENTRY(notOffered),  // xtr_fnc_retcodeFn
            KX_ENTRY(notOffered),  // xtr_oo_caughtFn
            KX_ENTRY(notOffered),  // xtr_oo_entryFn
            KX_ENTRY(notOffered),  // xtr_oo_retcodeFn
            KX_ENTRY(notOffered),  // xtr_oo_throwingFn
            KX_ENTRY(notOffered),  // xtr_printfFn
            KX_ENTRY(notOffered),  // xtr_printfListFn
            KX_ENTRY(notOffered),  // xcsFFSTAllThreads
            KX_ENTRY(notOffered),  // xcsCreateThread
            KX_ENTRY(notOffered),  // xcsGetThreadAnchor
            KX_ENTRY(notOffered),  // xcsMiniInitTerm
            KX_ENTRY(notOffered),  // xcsQueryDateTime
            KX_ENTRY(notOffered),  // xcsSetThreadAnchor
            KX_ENTRY(xcsUSleep),
            KX_ENTRY(xcsWaitThread),
        },
};

}  // namespace kx
