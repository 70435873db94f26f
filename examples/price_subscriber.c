/* Prints the publications of a topic, until none has come for two seconds.
 *
 *   KXSERVER='CHANNEL/TCP/host(port)' price_subscriber TOPIC [SELECTOR]
 *
 * The topic may have wildcards, as in "prices/fruit/#", and a selector such as "cents > 1200" picks by
 * properties. */
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>

/* Subscribes to a topic and prints one line per publication, each fetched by a waiting get; the
   wait is 60 s until the first has come and 2 s after that. The connection handle and the two
   result codes are shared by the whole file, and each KXI call overwrites the codes, so they are
   looked at before the next call. The exit code is 0 when something was printed, 1 when nothing
   came or a call failed, and 2 for wrong usage. */
enum { FirstWaitMilli = 60000, LaterWaitMilli = 2000 };

static KXHCONN connection;
static int32_t compCode;
static int32_t reason;

/* Ends the program on anything but KXCC_OK, not just on KXCC_FAILED. */
static void check(const char* step) {
  if (compCode == KXCC_OK) return;
  fprintf(stderr, "%s: completion code %d, reason %d\n", step, compCode, reason);
  exit(1);
}

static KXCHARV textOf(char* text) {
  return (KXCHARV){text, 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
}

/* Gives the handle to get from. The subscription ends with the connection. */
static KXHOBJ subscribe(char* topic, char* selector) {
  KXSD descriptor = KXSD_DEFAULT;
  KXHOBJ publications = KXHOBJ_NONE;
  KXHOBJ subscription;
  descriptor.Options = KXSO_CREATE | KXSO_MANAGED;
  descriptor.ObjectString = textOf(topic);
  if (selector != NULL) descriptor.SelectionString = textOf(selector);
  KXSUB(connection, &descriptor, &publications, &subscription, &compCode, &reason);
  check("subscribe");
  return publications;
}

/* False when none came in time. */
static int printNext(KXHOBJ publications, KXHMSG properties, int32_t waitMilli) {
  /* Made afresh for each get: one kept from the last message would hold its identifier and pick by
     it. */
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  char price[64];
  int32_t priceLength;
  options.Version = 4;
  options.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_PROPERTIES_IN_HANDLE;
  options.WaitInterval = waitMilli;
  options.MsgHandle = properties;
  KXGET(connection, publications, &descriptor, &options, sizeof price, price, &priceLength, &compCode,
        &reason);
  /* Has to come before check(), which would treat the end of the wait as an error and exit. */
  if (reason == KXRC_NO_MSG_AVAILABLE) return 0;
  check("get");

  KXIMPO inquiry = KXIMPO_DEFAULT;
  KXCHARV name = textOf("KXTopicString");
  KXPD propertyDescriptor = KXPD_DEFAULT;
  int32_t type = KXTYPE_STRING;
  char topic[256];
  int32_t topicLength;
  KXINQMP(connection, properties, &inquiry, &name, &propertyDescriptor, &type, sizeof topic, topic,
          &topicLength, &compCode, &reason);
  check("read the topic");
  printf("%-22.*s %6.*s\n", (int)topicLength, topic, (int)priceLength, price);
  return 1;
}

int main(int count, char** arguments) {
  if (count != 2 && count != 3) {
    fprintf(stderr, "usage: price_subscriber TOPIC [SELECTOR]\n");
    return 2;
  }
  /* Through a pipe stdout would be fully buffered, and a program waiting for "subscribed" would
     not see it in time. */
  setvbuf(stdout, NULL, _IOLBF, 0);
  KXCONN("", &connection, &compCode, &reason);
  check("connect");
  KXCMHO handleOptions = KXCMHO_DEFAULT;
  KXHMSG properties;
  KXCRTMH(connection, &handleOptions, &properties, &compCode, &reason);
  check("create a message handle");
  /* Without a selector, arguments[2] is the null pointer that ends the array. */
  const KXHOBJ publications = subscribe(arguments[1], arguments[2]);
  printf("subscribed\n");

  int received = 0;
  while (printNext(publications, properties, received == 0 ? FirstWaitMilli : LaterWaitMilli)) ++received;
  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  return received > 0 ? 0 : 1;
}
