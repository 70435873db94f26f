/* Puts numbered messages, each exactly once, whatever happens to the queue manager in between.
 *
 *   KXSERVER='CHANNEL/TCP/host(port)' numbered_producer QUEUE MARKER_QUEUE COUNT
 *
 * A commit that is broken off leaves its outcome unknown. So each unit of work also replaces a marker, on a
 * queue of the producer's own, and the next one reads from that marker where to go on. The last text is
 * "end". */
#define _POSIX_C_SOURCE 200809L
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

static KXHCONN connection;
static int32_t compCode;
static int32_t reason;

/* What a reconnection does to a unit of work is no failure here: the marker tells what came of it. */
static void check(const char* step) {
  if (compCode != KXCC_FAILED || reason == KXRC_UNIT_OF_WORK_BACKED_OUT || reason == KXRC_OUTCOME_UNKNOWN)
    return;
  fprintf(stderr, "%s failed with reason %d\n", step, reason);
  exit(1);
}

static KXHOBJ openQueue(const char* name, int32_t options) {
  KXOD queue = KXOD_DEFAULT;
  KXHOBJ object;
  snprintf(queue.ObjectName, sizeof queue.ObjectName, "%s", name);
  KXOPEN(connection, &queue, options, &object, &compCode, &reason);
  check("open");
  return object;
}

static void put(KXHOBJ queue, KXHMSG properties, const void* data, size_t length) {
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  descriptor.Persistence = KXPER_PERSISTENT;
  options.Version = 3;
  options.Options = KXPMO_SYNCPOINT;
  options.OriginalMsgHandle = properties;
  KXPUT(connection, queue, &descriptor, &options, (int32_t)length, data, &compCode, &reason);
  check("put");
}

/* The last number that is committed; before the first there is no marker. Its queue is open for this program
 * alone, so a reconnection ends only when the queue manager has ended the old connection and its unit of
 * work. */
static int32_t takeMarker(KXHOBJ markers) {
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  int32_t number = 0;
  int32_t length;
  options.Options = KXGMO_SYNCPOINT;
  KXGET(connection, markers, &descriptor, &options, sizeof number, &number, &length, &compCode, &reason);
  if (reason != KXRC_NO_MSG_AVAILABLE) check("get the marker");
  return number;
}

static void putNumber(KXHOBJ queue, KXHMSG properties, int32_t number, int isLast) {
  KXSMPO options = KXSMPO_DEFAULT;
  KXCHARV name = {"number", 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
  KXPD descriptor = KXPD_DEFAULT;
  KXSETMP(connection, properties, &options, &name, &descriptor, KXTYPE_INT32, sizeof number, &number,
          &compCode, &reason);
  check("set the property");
  const char* text = isLast ? "end" : "an order";
  put(queue, properties, text, strlen(text));
}

int main(int count, char** arguments) {
  if (count != 4) {
    fprintf(stderr, "usage: numbered_producer QUEUE MARKER_QUEUE COUNT\n");
    return 2;
  }
  const int32_t last = atoi(arguments[3]);

  KXCNO connectOptions = KXCNO_DEFAULT;
  connectOptions.Options = KXCNO_RECONNECT_Q_MGR;
  KXCONNX("", &connectOptions, &connection, &compCode, &reason);
  check("connect");
  KXHOBJ queue = openQueue(arguments[1], KXOO_OUTPUT);
  KXHOBJ markers = openQueue(arguments[2], KXOO_INPUT_EXCLUSIVE | KXOO_OUTPUT);
  KXCMHO handleOptions = KXCMHO_DEFAULT;
  KXHMSG properties;
  KXCRTMH(connection, &handleOptions, &properties, &compCode, &reason);
  check("create a message handle");

  for (int32_t number; (number = takeMarker(markers) + 1) <= last;) {
    putNumber(queue, properties, number, number == last);
    put(markers, KXHMSG_NONE, &number, sizeof number);
    KXCMIT(connection, &compCode, &reason);
    check("commit");
    if (compCode == KXCC_FAILED)
      printf("producer: reason %d for number %d, the marker decides\n", reason, number);
    nanosleep(&(struct timespec){.tv_nsec = 100000000}, NULL);
  }

  KXBACK(connection, &compCode, &reason); /* the marker stays for the next run */
  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  return 0;
}
