// Message properties on their way with a put or a get.
//
// Completion code and reason are only ever raised: a worse outcome than the caller's takes its place.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace kx {

struct DescriptorExtension;
struct PutBuffer;
struct RKXC;
struct Work;

// Opens the part "MPH " of a flow, in which the properties travel from protocol level 9 on.
struct PropertyPartHeader {
  char eyeCatcher[4]{'M', 'P', 'H', ' '};
  std::int32_t version = 1;
  std::int32_t length = 0;  // of the whole part
};

// ---- The session's buffer for that part ----

// Of the thread's current session, valid until the next call. Null, with an error recorded, without storage.
char* rmpAllocPropBuffer(Work* work, std::size_t length);
// After a flow: a large one does not stay.
void rmpTrimPropBuffer(Work* work);

// ---- Puts ----

inline bool hasMessageHandles(const KXPMO& options) {
  return options.Version >= 3 &&
         (options.OriginalMsgHandle != KXHMSG_NONE || options.NewMsgHandle != KXHMSG_NONE);
}

// Each merges the properties of the put's two handles, and gives the whole descriptor to send: the caller's,
// or that of the handles when the caller has none or has it for output only.

// The part "MPH ", in the session's buffer. Empty when there are no properties.
std::span<const char> rmpMergePutProps(Work* work, RKXC* connection, const KXPMO& options, KXMD* callers,
                                       KXMD* descriptor, std::int32_t* compCode, std::int32_t* reason);
// For older partners: the message with the properties in a header in front, in a buffer of the session, and
// the descriptor names that header. No data when there are no properties.
PutBuffer rmpPreparePutProps(Work* work, RKXC* connection, const KXPMO& options, KXMD* callers,
                             KXMD* descriptor, std::span<const PutBuffer> message, std::int32_t* compCode,
                             std::int32_t* reason);
// A copy of the block of properties. Empty when there are none.
std::string rmpMergePutHandles(RKXC* connection, const KXPMO& options, KXMD* callers, KXMD* descriptor,
                               std::int32_t* compCode, std::int32_t* reason);

// ---- Gets ----

// The handle that takes the properties of a get, or KXHMSG_NONE.
inline KXHMSG messageHandleOf(const KXGMO& options) {
  return options.Version >= 4 && options.MsgHandle != KXHMSG_UNUSABLE ? options.MsgHandle : KXHMSG_NONE;
}

// 2, 2460 for a handle that does not exist. It is asked before a message is got.
void rmpCheckGetHandle(RKXC* connection, KXHMSG handle, std::int32_t* compCode, std::int32_t* reason);
// The descriptor that is kept with the handle, for a get without one of its own.
void rmpCopyHandleMD(RKXC* connection, KXHMSG handle, KXMD* descriptor, std::int32_t* compCode,
                     std::int32_t* reason);

// The message is there by now, so none of these fails: where the handle cannot have the properties, it is
// left without any, with 1, 2532.

// `part` is a whole "MPH " as long as it came, or empty. Its byte order is changed in place. Descriptor and
// extension may be null.
void rmpSetReceivedProps(RKXC* connection, std::span<char> part, KXHMSG handle, const KXMD* descriptor,
                         const DescriptorExtension* extension, std::int32_t* compCode, std::int32_t* reason);
void rmpResetGetHandle(RKXC* connection, KXHMSG handle, const KXMD* descriptor,
                       const DescriptorExtension* extension, std::int32_t* compCode, std::int32_t* reason);
// Moves the headers in front of the data into the handle, and tells how many bytes they took.
std::int32_t rmpRFH2ToProps(RKXC* connection, KXHMSG handle, KXMD* descriptor, void* data,
                            std::int32_t length, std::int32_t* compCode, std::int32_t* reason);

// What those functions answer, for properties that did not even reach them.
void notePropertiesDropped(std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
