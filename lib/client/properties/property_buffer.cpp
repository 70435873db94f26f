/*
 * Keeps one buffer per session for the property part of a flow, reused while requests fit and
 * given back after a flow that needed more than 10240 bytes.
 */
#include <utility>

#include "lib/client/properties/message_properties.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t step = 1024;
constexpr std::size_t largestKept = 10 * step;

void freeBuffer(RSES* session) {
  // Pointer and size are cleared together, so a failed allocation afterwards leaves an empty
  // buffer, not a stale one.
  xcsFreeMemFn(0, componentClient, 0, std::exchange(session->PropertyBuffer, nullptr));
  session->PropertyBufferSize = 0;
}

}  // namespace

char* rmpAllocPropBuffer(Work* work, std::size_t length) {
  RSES* session = work->pSess;
  if (length <= session->PropertyBufferSize) return session->PropertyBuffer;
  freeBuffer(session);
  // Rounded up to whole steps: 1025 bytes give 2048, and 1024 stay 1024.
  const std::size_t size = (length + step - 1) / step * step;
  void* buffer = nullptr;
  if (xcsGetMemFn(0, componentClient, 0, size, 0, &buffer) != rcOk) {
    rrxError2(&work->Error, channelNoStorage);
    return nullptr;
  }
  session->PropertyBufferSize = size;
  return session->PropertyBuffer = static_cast<char*>(buffer);
}

void rmpTrimPropBuffer(Work* work) {
  if (work->pSess != nullptr && work->pSess->PropertyBufferSize > largestKept) freeBuffer(work->pSess);
}

}  // namespace kx
