/* Takes messages in a callback and commits each one, whatever happens to the queue manager in between.
 *
 *   KXSERVER='CHANNEL/TCP/host(port)' durable_consumer QUEUE
 *
 * It ends with the message whose text is "end". */
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* The verbs in main and in onMessage leave their outcome here. onEvent stays away from both
   variables, as it may run beside them on another thread. */
static int32_t compCode;
static int32_t reason;

/* Only a failure ends the program; a warning passes without a word. */
static void check(const char* step) {
  if (compCode != KXCC_FAILED) return;
  fprintf(stderr, "%s failed with reason %d\n", step, reason);
  exit(1);
}

/* It may run on a thread of the library, so it keeps to its own context. */
static void onEvent(KXHCONN connection, KXMD* descriptor, KXGMO* options, void* buffer, KXCBC* context) {
  (void)connection, (void)descriptor, (void)options, (void)buffer;
  if (context->Reason == KXRC_RECONNECTING) {
    printf("consumer: the connection is lost, next attempt in %d ms\n", context->ReconnectDelay);
  } else if (context->Reason == KXRC_RECONNECTED) {
    printf("consumer: the connection is back\n");
  } else {
    printf("consumer: event %d\n", context->Reason);
  }
}

/* Reads the property "number" from the handle that the get has filled. The outcome in compCode and
   reason lasts only until the next verb, here the commit in onMessage. */
static int32_t numberOf(KXHCONN connection, KXHMSG message) {
  KXIMPO options = KXIMPO_DEFAULT;
  KXCHARV name = {"number", 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
  KXPD descriptor = KXPD_DEFAULT;
  int32_t type = KXTYPE_INT32;
  /* It starts at 0, so a message is reported as number 0 if the inquiry writes nothing. */
  int32_t number = 0;
  int32_t length;
  KXINQMP(connection, message, &options, &name, &descriptor, &type, sizeof number, &number, &length,
          &compCode, &reason);
  return number;
}

/* Handles two kinds of call: news that the unit of work is gone, and a message taken from the
   queue. Each message is a unit of work of its own, ended here before the next one is handled. */
static void onMessage(KXHCONN connection, KXMD* descriptor, KXGMO* options, void* buffer, KXCBC* context) {
  (void)descriptor;
  if (context->Reason == KXRC_UNIT_OF_WORK_BACKED_OUT) {
    /* The unit of work went with the old connection, and this consumer is suspended until it has taken note.
     */
    KXCBD consumer = KXCBD_DEFAULT;
    /* The backout comes first and acknowledges the loss; only then is the consumer resumed.
       Without the resume it would stay suspended and get no more messages. */
    KXBACK(connection, &compCode, &reason);
    KXCB(connection, KXOP_RESUME, &consumer, context->ObjectHandle, NULL, NULL, &compCode, &reason);
    return;
  }
  /* Other calls bring no message that was taken off the queue, so there is nothing to commit. */
  if (context->CallType != KXCBCT_MESSAGE_REMOVED) return;

  int32_t number = numberOf(connection, options->MsgHandle);
  KXCMIT(connection, &compCode, &reason);
  /* This returns before the test for "end": an "end" that was backed out comes again, and must not
     stop the consumer yet. */
  if (reason == KXRC_UNIT_OF_WORK_BACKED_OUT) {
    printf("consumer: number %d was backed out and will come again\n", number);
    return;
  }
  if (reason == KXRC_OUTCOME_UNKNOWN) {
    printf("consumer: number %d is in doubt: it comes again unless it was committed\n", number);
  } else {
    check("commit");
    printf("consumer: number %d committed, \"%.*s\"\n", number, (int)context->DataLength,
           (const char*)buffer);
  }
  /* The length is compared first, so memcmp never reads beyond a shorter message, and a longer
     text such as "ending" does not count. */
  if (context->DataLength == 3 && memcmp(buffer, "end", 3) == 0) {
    KXCTLO control = KXCTLO_DEFAULT;
    /* Stopping lets the KXCTL call in main return, which then disconnects. */
    KXCTL(connection, KXOP_STOP, &control, &compCode, &reason);
  }
}

int main(int count, char** arguments) {
  if (count != 2) {
    fprintf(stderr, "usage: durable_consumer QUEUE\n");
    return 2;
  }
  /* Each line appears at once, even when the output goes to a pipe or a file. */
  setvbuf(stdout, NULL, _IOLBF, 0);

  KXHCONN connection;
  KXCNO connectOptions = KXCNO_DEFAULT;
  /* The events in onEvent and the backed-out units of work in onMessage follow from this option. */
  connectOptions.Options = KXCNO_RECONNECT;
  KXCONNX("", &connectOptions, &connection, &compCode, &reason);
  check("connect");

  KXCBD handler = KXCBD_DEFAULT;
  handler.CallbackType = KXCBT_EVENT_HANDLER;
  handler.Options = KXCBDO_EVENT_CALL;
  handler.CallbackFunction = onEvent;
  /* The handler belongs to the connection and not to a queue, hence no object handle. */
  KXCB(connection, KXOP_REGISTER, &handler, KXHOBJ_NONE, NULL, NULL, &compCode, &reason);
  check("register the event handler");

  KXOD queue = KXOD_DEFAULT;
  KXHOBJ object;
  snprintf(queue.ObjectName, sizeof queue.ObjectName, "%s", arguments[1]);
  KXOPEN(connection, &queue, KXOO_INPUT_SHARED, &object, &compCode, &reason);
  check("open");

  KXCMHO handleOptions = KXCMHO_DEFAULT;
  KXGMO getOptions = KXGMO_DEFAULT;
  getOptions.Version = 4;
  /* The syncpoint leaves each message uncommitted until onMessage commits it, and the handle is
     where numberOf looks for the property. */
  getOptions.Options = KXGMO_SYNCPOINT | KXGMO_PROPERTIES_IN_HANDLE;
  KXCRTMH(connection, &handleOptions, &getOptions.MsgHandle, &compCode, &reason);
  check("create a message handle");

  KXCBD consumer = KXCBD_DEFAULT;
  KXMD anyMessage = KXMD_DEFAULT;
  consumer.CallbackFunction = onMessage;
  KXCB(connection, KXOP_REGISTER, &consumer, object, &anyMessage, &getOptions, &compCode, &reason);
  check("register the consumer");

  /* The consumer runs on this thread until it stops consumption. */
  KXCTLO control = KXCTLO_DEFAULT;
  KXCTL(connection, KXOP_START_WAIT, &control, &compCode, &reason);
  check("consume");

  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  return 0;
}
