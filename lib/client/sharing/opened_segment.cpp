/*
 * Turns a received segment into readable form: the receive exit runs first, if the session has
 * one, then compression is undone. An OpenedSegment holds the result for a scope. Where a reply
 * must be opened before its reader gets it, it is replaced by a marked pool copy, and the reader
 * takes the mark off to learn that neither step may run again.
 */
#include "lib/client/sharing/opened_segment.h"

#include <cstring>
#include <utility>

#include "lib/client/compression/segment_compression.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// No segment that is routed to a member begins like this by itself.
constexpr char openedMark[4] = {'T', 'S', 'H', 'O'};

bool isCompressed(const char* segment, std::uint32_t length) {
  return (readSegmentHeader(segment, length).Flags2 & flowCompressed) != 0;
}

std::int32_t replaceByOpenedCopy(Work* work, ReceivedSegment* reply) {
  const OpenedSegment opened(work, reply->data, reply->length);
  if (opened.result() != 0) return opened.result();
  // The mark overwrites the first four bytes, and later readers expect a whole header. On this and
  // the other failures the caller keeps its segment unchanged.
  if (opened.length() < tshLength) return rrxError2(&work->Error, badDataReceived);
  PoolBuffer* copy = nullptr;
  if (const auto code = ccxPoolAlloc(opened.length(), &copy); code != rcOk)
    return rrxError2(&work->Error, code);
  // Copied before the old segment is dropped, because the opened data may still lie inside it.
  std::memcpy(copy->Data, opened.data(), opened.length());
  std::memcpy(copy->Data, openedMark, sizeof openedMark);
  dropSegment(std::exchange(*reply, {copy->Data, opened.length(), copy}));
  return 0;
}

}  // namespace

bool isOpenedAlready(const RSES& session, const char* segment, std::uint32_t length) {
  return session.Exits == nullptr && !isCompressed(segment, length);
}

// The result must be initialised last, since open() reads and changes the other members.
OpenedSegment::OpenedSegment(Work* work, char* received, std::uint32_t length)
    : work_(work), received_(received), copy_(received), data_(received), length_(length), result_(open()) {}

std::int32_t OpenedSegment::open() {
  if (work_->pSess->Exits != nullptr) {
    // As inside a verb: those that an exit issues are refused.
    work_->CurrentConnection = work_->pSess->Connection;
    const auto code = rexCallReceiveExit(work_, &copy_, &length_, &data_);
    work_->CurrentConnection = nullptr;
    if (code != 0) return code;
  }
  // Judged on what the exit handed back, which may differ from what arrived in both place and
  // length.
  if (!isCompressed(data_, length_)) return 0;
  return decompressSegment(work_, &data_, &length_);
}

// Runs after a failed opening too, as the failure is only kept in the result. The received segment
// itself stays with the caller.
OpenedSegment::~OpenedSegment() {
  if ((work_->Flags & workReceiveExitHeld) != 0) rexUnlockExits(work_);
  if (copy_ != received_) freeSessionSegment(work_, copy_);
}

std::int32_t decompressSegment(Work* work, char** segment, std::uint32_t* length) {
  const auto type = readSegmentHeader(*segment, *length).Type;
  const auto code = rcmDecompressSegment(work, segment, length);
  if (code == 0 || code == channelNoStorage) return code;  // which is pending already
  const std::string_view channel = channelNameOf(work->pSess);
  if (code == stateNotAllowed)
    return rrxError2(&work->Error, code, {.number = {wrongSegmentType, type}, .text = {channel}});
  // The codes of the decoders mean the same, and have no message.
  const TcpPartnerText partner(work, work->pSess->Conversation);
  return rrxError2(&work->Error, badDataReceived, {.text = {partner, tcpName, channel}});
}

std::int32_t openReplyInOrder(Work* work, CONV* member, ReceivedSegment* reply) {
  RSES* session = member->pSess;
  if (session == nullptr || !session->AskedForMessages) return 0;
  if (isOpenedAlready(*session, reply->data, reply->length)) return 0;
  // Exits, buffers and error texts are found through the session of the work area, so the member's
  // stands in and the former one returns on success and failure alike.
  RSES* outer = std::exchange(work->pSess, session);
  const auto code = replaceByOpenedCopy(work, reply);
  work->pSess = outer;
  return code;
}

// Restores the usual eye-catcher, so a second call on the same reply gives false. The reply must
// have at least four bytes.
bool takeOpenedMark(const RSES& session, char* reply) {
  if (!session.AskedForMessages || std::memcmp(reply, openedMark, sizeof openedMark) != 0) return false;
  std::memcpy(reply, "TSH ", sizeof openedMark);
  return true;
}

}  // namespace kx
