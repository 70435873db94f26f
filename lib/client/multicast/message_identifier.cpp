/*
 * Makes message identifiers that are unique without asking a queue manager, and decides which
 * fields of a put receive one. The work area keeps a template with the parts that seldom change;
 * each call takes the next count, puts it into a copy of the template and gives that out. The last
 * count is also kept for the thread, so that a new work area goes on from there.
 */
#include "lib/client/multicast/message_identifier.h"

#include <unistd.h>

#include <cstddef>
#include <cstring>
#include <ctime>

#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

// All members are bytes, so there is no padding and the structure can be copied as a whole: 2 + 8
// + 4 + 3 + 4 + 3 = 24.
struct Layout {
  char prefix[2];
  char machine[8];
  unsigned char process[4];  // little-endian
  unsigned char thread[3];   // big-endian
  unsigned char time[4];     // little-endian
  unsigned char counter[3];  // big-endian
};
static_assert(sizeof(Layout) == sizeof MessageIdState::Template);

constexpr std::uint32_t highestCount = 0xFFFFFE;

// A disconnect ends the work area. The next one would repeat its identifiers within the same second.
constinit thread_local std::uint32_t lastCountOfThread = 0;

void setBigEndian(unsigned char (&field)[3], std::uint32_t value) {
  field[0] = static_cast<unsigned char>(value >> 16);
  field[1] = static_cast<unsigned char>(value >> 8);
  field[2] = static_cast<unsigned char>(value);
}

void setLittleEndian(unsigned char (&field)[4], std::uint32_t value) {
  std::memcpy(field, &value, sizeof field);
}

// Tells processes apart whose hosts share a name and which have the same number, as in containers.
struct ProcessMark {
  unsigned char bytes[8]{};
  // Must be declared after the bytes: members are initialised in order, and this initialiser fills
  // them.
  ResultCode code = xcsGetRandomBytes(bytes, sizeof bytes);
};

ResultCode setMachine(char (&machine)[8]) {
  // Made once in the process and shared by its threads; a failure to get the random bytes is
  // therefore returned at every later call, too.
  static const ProcessMark mark;
  std::int32_t length = sizeof machine;
  if (const ResultCode code = xcsQueryValue(valueMachine, machine, &length); code != rcOk) return code;
  // Mixing in the mark keeps the length of the name while making it differ between processes.
  for (std::size_t index = 0; index < sizeof machine; ++index) machine[index] ^= mark.bytes[index];
  return mark.code;
}

ResultCode makeTemplate(const Work* work, Layout* layout) {
  if (const ResultCode code = setMachine(layout->machine); code != rcOk) return code;
  std::memcpy(layout->prefix, "CM", sizeof layout->prefix);
  setLittleEndian(layout->process, static_cast<std::uint32_t>(getpid()));
  setBigEndian(layout->thread, threadNumberOf(work));
  return rcOk;
}

// An identifier of zeros counts as not given; any other stays unless the option asks for a new
// one.
bool wantsMsgId(std::int32_t putOptions, const unsigned char identifier[24]) {
  constexpr unsigned char none[24]{};
  return (putOptions & KXPMO_NEW_MSG_ID) != 0 || std::memcmp(identifier, none, sizeof none) == 0;
}

}  // namespace

std::int32_t rmcMakeMsgId(Work* work, unsigned char identifier[24]) {
  MessageIdState& state = work->MulticastMsgId;
  Layout layout;
  std::memcpy(&layout, state.Template, sizeof layout);
  // A zero in the prefix means that no template has been made yet. If making it fails, nothing is
  // stored, and the next call tries again.
  const bool isFirst = layout.prefix[0] == '\0';
  if (isFirst) {
    if (const ResultCode code = makeTemplate(work, &layout); code != rcOk) return code;
    state.Counter = lastCountOfThread;
  }

  // Runs from 1 to highestCount and then starts again: 0 gives 1, 5 gives 6, and 0xFFFFFE gives 1.
  // Zero never appears.
  lastCountOfThread = state.Counter = state.Counter % highestCount + 1;
  // The time is taken anew whenever the count starts again, since the same counts would otherwise
  // give the same identifiers.
  if (isFirst || state.Counter == 1)
    setLittleEndian(layout.time, static_cast<std::uint32_t>(std::time(nullptr)));
  std::memcpy(state.Template, &layout, sizeof layout);
  setBigEndian(layout.counter, state.Counter);
  std::memcpy(identifier, &layout, sizeof layout);
  return 0;
}

std::int32_t giveIdentifiers(Work* work, std::int32_t putOptions, KXMD* descriptor) {
  if (wantsMsgId(putOptions, descriptor->MsgId) && rmcMakeMsgId(work, descriptor->MsgId) != 0)
    return KXRC_RESOURCE_UNAVAILABLE;
  // Takes a further count, so the two identifiers of one message differ.
  if ((putOptions & KXPMO_NEW_CORREL_ID) != 0) rmcMakeMsgId(work, descriptor->CorrelId);
  return KXRC_NONE;
}

std::int32_t giveIdentifiers(Work* work, const KXPMO& options, const KXMD& descriptor,
                             const PutMsgRecords& records) {
  std::int32_t why = KXRC_NONE;
  forEachField(options, records, KXPMRF_MSG_ID, [&](unsigned char* identifier) {
    // A failure does not end the walk over the records; it is remembered for the result.
    if (wantsMsgId(options.Options, identifier) && rmcMakeMsgId(work, identifier) != 0)
      why = KXRC_RESOURCE_UNAVAILABLE;
  });
  if ((options.Options & KXPMO_NEW_CORREL_ID) != 0)
    forEachField(options, records, KXPMRF_CORREL_ID, [&](unsigned char* identifier) {
      // All messages of the list share the descriptor's one correlation identifier, which must
      // have been made before this call.
      std::memcpy(identifier, descriptor.CorrelId, sizeof descriptor.CorrelId);
    });
  return why;
}

}  // namespace kx
