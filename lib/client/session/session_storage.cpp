/*
 * Pairs the making and unmaking of a session record by hand: placement new in storage from
 * xcsGetMemFn, later an explicit destructor call before that storage is given back.
 */
#include "lib/client/session/session_storage.h"

#include <new>
#include <string_view>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/exits/channel_exits.h"
#include "platform/common/code_pages.h"
#include "platform/common/trace.h"

namespace kx {

RSES* newSession() {
  void* block = nullptr;
  if (xcsGetMemFn(0, componentClient, 0, sizeof(RSES), 0, &block) != rcOk) return nullptr;
  auto* session = new (block) RSES;
  session->LocalCcsid = session->PartnerCcsid = static_cast<std::uint16_t>(processCcsid());
  return session;
}

void freeSession(RSES* session) {
  // What is reached through the record goes first, while its pointers can still be read.
  freeExitArea(session);
  freeCompression(session);
  xcsFreeMemFn(0, componentClient, 0, session->PropertyBuffer);
  xcsFreeMemFn(0, componentClient, 0, session->PutDataBuffer);
  session->EyeCatcher[0] = '?';
  session->~RSES();
  xcsFreeMemFn(0, componentClient, 0, session);
}

}  // namespace kx
