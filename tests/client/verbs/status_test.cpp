/*
 * Checks what KXSTAT reports about puts without a reply, about a reconnection, and about the
 * object at which a reconnection failed. No reconnection takes place: the tests write flags, cause
 * and failed object straight into the connection's record, which they reach through the calling
 * thread's entry, and then put their question through ask. The fixture's one status_ structure is
 * both input and output, so what a test sets in it, such as Version, still matters for its next
 * question.
 */
#include <cstring>

#include "lib/client/flows/descriptor_copies.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handles.h"
#include "lib/wire/protocol.h"
#include "platform/common/thread_context.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

// A name that fills all 48 bytes has no terminating null, hence strnlen. For a name of blanks
// only, find_last_not_of gives npos, and npos + 1 is 0, so the text is empty.
std::string textOf(const char (&name)[48]) {
  const std::string_view text(name, strnlen(name, sizeof name));
  return std::string(text.substr(0, text.find_last_not_of(' ') + 1));
}

class Status : public VerbTest {
 protected:
  Answer ask(std::int32_t type, KXSTS* status) {
    Answer answer;
    KXSTAT(application_.hconn, type, status, &answer.compCode, &answer.reason);
    return answer;
  }
  // As a reconnection would leave it.
  kx::RKXC* connection() { return kx::xihQueryThreadEntry2()->connectionChain; }
  // The request tells whether the object was lost at an open or at a subscribe. The put at the end
  // shows that verbs now fail with the outcome of the reconnection.
  void failReconnection(kx::RMOH* object, std::int32_t request) {
    connection()->Flags |= kx::connBroken;
    connection()->Reconnect = {KXCC_FAILED, KXRC_RECONNECT_FAILED};
    connection()->FailedReopen = object;
    connection()->FailedReopenRequest = request;
    connection()->FailedReopenOutcome = {KXCC_FAILED, KXRC_OBJECT_NAME_UNKNOWN};
    ASSERT_EQ(application_.put(queue_, "x"), failed(KXRC_RECONNECT_FAILED));
  }

  KXSTS status_ = KXSTS_DEFAULT;
};

TEST_F(Status, TellsWhatBecameOfPutsWithoutAReply) {
  KXHOBJ queue;
  ASSERT_EQ(application_.open("Q", KXOO_OUTPUT, &queue), done);
  ASSERT_EQ(application_.put(queue, "good", KXPMO_NO_SYNCPOINT | KXPMO_ASYNC_RESPONSE), done);
  // Applies to the next put, so it must stand between the good one and the bad one.
  queueManager_.failNext(Step::put, {.result = standin::Result{KXCC_FAILED, KXRC_GET_INHIBITED}});
  // Still done: without a reply the application cannot learn of the failure here, only from the
  // status below.
  ASSERT_EQ(application_.put(queue, "bad", KXPMO_NO_SYNCPOINT | KXPMO_ASYNC_RESPONSE), done);

  ASSERT_EQ(ask(KXSTAT_QUEUE_MANAGER, &status_), done);
  EXPECT_EQ(status_.CompCode, KXCC_FAILED);
  EXPECT_EQ(status_.Reason, KXRC_GET_INHIBITED);
  EXPECT_EQ(status_.Counter1, 1);
  EXPECT_EQ(status_.Counter3, 1);
  EXPECT_EQ(textOf(status_.ObjectName), "Q");
}

TEST_F(Status, OfAReconnectionNeedsNoQueueManager) {
  ASSERT_EQ(ask(KXSTAT_RECONNECTION, &status_), done);
  EXPECT_EQ(status_.CompCode, KXCC_OK);
  EXPECT_EQ(status_.ObjectType, KXOT_QUEUE_MANAGER);
  EXPECT_EQ(textOf(status_.ObjectName), "STANDIN");

  connection()->ReconnectCause = KXRC_QUEUE_MANAGER_QUIESCING;
  // Version 0 will do for the question about the reconnection, but the same structure is refused
  // when the queue manager is asked about.
  status_.Version = 0;
  ASSERT_EQ(ask(KXSTAT_RECONNECTION, &status_), done);
  EXPECT_EQ(status_.CompCode, KXCC_FAILED);
  EXPECT_EQ(status_.Reason, KXRC_QUEUE_MANAGER_QUIESCING);
  EXPECT_EQ(ask(KXSTAT_QUEUE_MANAGER, &status_), failed(KXRC_STATUS_STRUCTURE_INVALID));
  // Checked before the questions below: up to here the client has answered everything by itself.
  EXPECT_EQ(queueManager_.requests(Step::status), 0);

  status_.Version = 1;
  connection()->Flags |= kx::connReconnected;
  // The reconnection is announced once, as a warning; the same question asked again is simply
  // done.
  EXPECT_EQ(ask(KXSTAT_QUEUE_MANAGER, &status_), warned(KXRC_RECONNECTED));
  EXPECT_EQ(ask(KXSTAT_QUEUE_MANAGER, &status_), done);
}

TEST_F(Status, NamesTheQueueOfAListThatCouldNotBeOpenedAgain) {
  KXObjectRecord objects[] = {{"FIRST", ""}, {"SECOND", "ELSEWHERE"}};
  KXOD list = KXOD_DEFAULT;
  list.Version = 2;
  list.RecsPresent = 2;
  list.ObjectRecPtr = objects;
  kx::RMOH* object = kx::newObjectHandle();
  object->ObjectDescriptor = kx::rcafCopyOD(list);
  // Set in the copy, which is what the handle keeps. Only the second record fails, so SECOND and
  // its queue manager must be named, not the first of the list.
  object->ObjectDescriptor->ResponseRecPtr[1] = {KXCC_FAILED, KXRC_OBJECT_NAME_UNKNOWN};
  object->OpenOptions = KXOO_OUTPUT;
  failReconnection(object, kx::requestOpen);

  status_.Version = 2;
  ASSERT_EQ(ask(KXSTAT_RECONNECTION_ERROR, &status_), done);
  EXPECT_EQ(status_.Reason, KXRC_OBJECT_NAME_UNKNOWN);
  EXPECT_EQ(textOf(status_.ObjectName), "SECOND");
  EXPECT_EQ(textOf(status_.ObjectQMgrName), "ELSEWHERE");
  EXPECT_EQ(status_.OpenOptions, KXOO_OUTPUT);
  // The failed reconnection still bars this question, though the one about the error was answered.
  EXPECT_EQ(ask(KXSTAT_QUEUE_MANAGER, &status_), failed(KXRC_RECONNECT_FAILED));
}

TEST_F(Status, CopiesTheTextsOfALostSubscriptionAsFarAsThereIsRoom) {
  KXSD descriptor = KXSD_DEFAULT;
  descriptor.Options = KXSO_CREATE;
  // One text is ended by its null and the other has its length of 4 given, so the copy has to cope
  // with both.
  descriptor.ObjectString = {const_cast<char*>("a/long/topic"), 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
  descriptor.SubName = {const_cast<char*>("name"), 0, 0, 4, KXCCSID_UTF8};
  kx::RMOH* object = kx::newObjectHandle();
  object->SubscriptionDescriptor = kx::rcafCopySD(descriptor);
  failReconnection(object, kx::requestSubscribe);

  status_.Version = 2;
  char topic[7] = "??????";
  // Room for 6 of the 12 characters. The seventh byte of topic keeps its null, on which the
  // comparison below relies.
  status_.ObjectString = {topic, 0, 6, 0, 0};
  // A size without a buffer: nothing may be written through the null pointer.
  status_.SubName = {nullptr, 0, 100, 0, 0};
  ASSERT_EQ(ask(KXSTAT_RECONNECTION_ERROR, &status_), done);
  EXPECT_STREQ(topic, "a/long");
  // The length is that of the part copied, not of the whole topic.
  EXPECT_EQ(status_.ObjectString.StringLength, 6);
  EXPECT_EQ(status_.ObjectString.CodedCharSetId, KXCCSID_UTF8);
  EXPECT_EQ(status_.SubOptions, KXSO_CREATE);

  // A negative size counts as no room at all, and the call still succeeds.
  status_.ObjectString.BufferSize = -5;
  ASSERT_EQ(ask(KXSTAT_RECONNECTION_ERROR, &status_), done);
  EXPECT_EQ(status_.ObjectString.StringLength, 0);
}

TEST_F(Status, NeedsAStructureOfAKnownVersion) {
  EXPECT_EQ(ask(KXSTAT_RECONNECTION, nullptr), failed(KXRC_STATUS_STRUCTURE_INVALID));
  // The nearest values outside the range: 0 is accepted for this question in a test above.
  for (const std::int32_t version : {-1, KXSTS_LAST_VERSION + 1}) {
    status_.Version = version;
    EXPECT_EQ(ask(KXSTAT_RECONNECTION, &status_), failed(KXRC_STATUS_STRUCTURE_INVALID));
  }
  // Valid again, so that only the damaged StrucId can be the reason for the refusal.
  status_.Version = 1;
  status_.StrucId[0] = 'X';
  EXPECT_EQ(ask(KXSTAT_RECONNECTION, &status_), failed(KXRC_STATUS_STRUCTURE_INVALID));
}

}  // namespace
