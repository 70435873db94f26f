/* Asks for something and waits for the reply, or answers those who ask.
 *
 *   KXSERVER='CHANNEL/TCP/host(port)' requests_and_replies ask QUEUE REPLY_QUEUE SECONDS TEXT
 *   KXSERVER='CHANNEL/TCP/host(port)' requests_and_replies answer QUEUE
 *
 * Many may ask at once and share a reply queue. With the name of a model queue each has one of its own. */
#define _DEFAULT_SOURCE
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static KXHCONN connection;
static int32_t compCode;
static int32_t reason;

/* An open unit of work ends with the process, and is backed out. */
static void check(const char* step) {
  if (compCode == KXCC_OK) return;
  fprintf(stderr, "%s: completion code %d, reason %d\n", step, compCode, reason);
  exit(1);
}

static KXHOBJ openForInput(const char* name, KXOD* queue) {
  KXHOBJ object;
  snprintf(queue->ObjectName, sizeof queue->ObjectName, "%s", name);
  snprintf(queue->DynamicQName, sizeof queue->DynamicQName, "REPLIES.*");
  KXOPEN(connection, queue, KXOO_INPUT_SHARED, &object, &compCode, &reason);
  check("open");
  return object;
}

/* Outside syncpoint: within a unit of work nobody would see the request before its commit. */
static void putRequest(const char* queueName, const char* text, KXMD* request) {
  KXOD queue = KXOD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  snprintf(queue.ObjectName, sizeof queue.ObjectName, "%s", queueName);
  options.Options = KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID;
  KXPUT1(connection, &queue, request, &options, (int32_t)strlen(text), text, &compCode, &reason);
  check("put the request");
}

static void ask(const char* queue, const char* replyQueue, int32_t seconds, const char* text) {
  KXOD replyTo = KXOD_DEFAULT;
  KXHOBJ replies = openForInput(replyQueue, &replyTo);

  KXMD request = KXMD_DEFAULT;
  request.MsgType = KXMT_REQUEST;
  request.Expiry = seconds * 10;
  memcpy(request.ReplyToQ, replyTo.ObjectName, sizeof request.ReplyToQ);
  if (getentropy(request.CorrelId, sizeof request.CorrelId) != 0) abort();
  putRequest(queue, text, &request);

  KXMD reply = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  char answer[2000];
  int32_t length;
  memcpy(reply.CorrelId, request.CorrelId, sizeof reply.CorrelId);
  options.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT;
  options.WaitInterval = seconds * 1000;
  KXGET(connection, replies, &reply, &options, sizeof answer, answer, &length, &compCode, &reason);
  if (reason == KXRC_NO_MSG_AVAILABLE) {
    printf("asked for \"%s\", got no reply in %d s: nobody knows whether it was done\n", text, seconds);
    exit(1);
  }
  check("get the reply");
  printf("asked for \"%s\", got \"%.*s\"\n", text, (int)length, answer);
}

static void putReply(const KXMD* request, const char* text) {
  KXOD queue = KXOD_DEFAULT;
  KXMD reply = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  memcpy(queue.ObjectName, request->ReplyToQ, sizeof queue.ObjectName);
  memcpy(queue.ObjectQMgrName, request->ReplyToQMgr, sizeof queue.ObjectQMgrName);
  memcpy(reply.CorrelId, request->CorrelId, sizeof reply.CorrelId);
  reply.Expiry = request->Expiry; /* what is left of it */
  reply.Persistence = request->Persistence;
  options.Options = KXPMO_SYNCPOINT | KXPMO_NEW_MSG_ID;
  KXPUT1(connection, &queue, &reply, &options, (int32_t)strlen(text), text, &compCode, &reason);
  /* The work counts all the same: whoever has asked may have gone, and the queue with them. */
  if (compCode == KXCC_FAILED) fprintf(stderr, "no reply to %.48s: reason %d\n", queue.ObjectName, reason);
}

static void answerNext(KXHOBJ queue) {
  KXMD request = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  char text[1000];
  char answer[sizeof text + 10];
  int32_t length;
  options.Options = KXGMO_WAIT | KXGMO_SYNCPOINT | KXGMO_FAIL_IF_QUIESCING;
  options.WaitInterval = KX_UNLIMITED;
  KXGET(connection, queue, &request, &options, sizeof text, text, &length, &compCode, &reason);
  check("get a request");

  snprintf(answer, sizeof answer, "ready: %.*s", (int)length, text);
  if (request.MsgType == KXMT_REQUEST) putReply(&request, answer);
  KXCMIT(connection, &compCode, &reason);
  check("commit");
}

int main(int count, char** arguments) {
  const int asks = count == 6 && strcmp(arguments[1], "ask") == 0;
  const int answers = count == 3 && strcmp(arguments[1], "answer") == 0;
  if (!asks && !answers) {
    fprintf(stderr,
            "usage: requests_and_replies ask QUEUE REPLY_QUEUE SECONDS TEXT\n"
            "       requests_and_replies answer QUEUE\n");
    return 2;
  }

  KXCONN("", &connection, &compCode, &reason);
  check("connect");
  if (answers) {
    KXOD queue = KXOD_DEFAULT;
    KXHOBJ requests = openForInput(arguments[2], &queue);
    while (1) answerNext(requests);
  }
  ask(arguments[2], arguments[3], atoi(arguments[4]), arguments[5]);
  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  return 0;
}
