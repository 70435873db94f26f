/* Publishes a few prices, each under its own topic and with its amount as the property "cents".
 *
 *   KXSERVER='CHANNEL/TCP/host(port)' price_publisher
 *
 * Nothing here speaks of multicast: the queue manager decides how a topic travels. */
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static KXHCONN connection;
static int32_t compCode;
static int32_t reason;

/* Stricter than a test for failure: a warning ends the program, too. */
static void check(const char* step) {
  if (compCode == KXCC_OK) return;
  fprintf(stderr, "%s: completion code %d, reason %d\n", step, compCode, reason);
  exit(1);
}

/* A topic is named by its string and not by ObjectName. The string is not copied here, so the name
   must stay valid during the open. */
static KXHOBJ openTopic(const char* name) {
  KXOD topic = KXOD_DEFAULT;
  KXHOBJ object;
  topic.Version = 4;
  topic.ObjectType = KXOT_TOPIC;
  topic.ObjectString.StringPtr = (void*)name;
  topic.ObjectString.StringLength = KX_NUL_TERMINATED;
  KXOPEN(connection, &topic, KXOO_OUTPUT, &object, &compCode, &reason);
  check("open");
  return object;
}

/* Sends the amount twice, as the property "cents" and as readable text. All prices share one
   message handle, so the property has to be set anew before each put. */
static void publish(KXHOBJ topic, KXHMSG properties, int32_t cents) {
  KXSMPO setOptions = KXSMPO_DEFAULT;
  KXCHARV name = {"cents", 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
  KXPD propertyDescriptor = KXPD_DEFAULT;
  KXSETMP(connection, properties, &setOptions, &name, &propertyDescriptor, KXTYPE_INT32, sizeof cents, &cents,
          &compCode, &reason);
  check("set the property");

  char text[32];
  /* The cents keep two digits: 1190 becomes "11.90" and 305 becomes "3.05". The length that
     snprintf returns leaves the terminator out, and so does the message. */
  const int length = snprintf(text, sizeof text, "%d.%02d", cents / 100, cents % 100);
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  memcpy(descriptor.Format, KXFMT_STRING, sizeof descriptor.Format);
  options.Version = 3;
  options.Options = KXPMO_NO_SYNCPOINT;
  /* This links the property to the message; without it only the text would be sent. */
  options.OriginalMsgHandle = properties;
  KXPUT(connection, topic, &descriptor, &options, length, text, &compCode, &reason);
  check("put");
}

int main(void) {
  /* Both sizes are constants, so they can set the length of the arrays and give the total of 3 * 3
     = 9 prices. */
  enum { Goods = 3, Days = 3 };
  static const struct {
    const char* topic;
    int32_t cents[Days];
  } prices[Goods] = {{"prices/fruit/apples", {210, 195, 230}},
                     {"prices/fruit/pears", {280, 310, 305}},
                     {"prices/drinks/coffee", {1190, 1260, 1320}}};

  KXCONN("", &connection, &compCode, &reason);
  check("connect");
  KXCMHO handleOptions = KXCMHO_DEFAULT;
  KXHMSG properties;
  KXCRTMH(connection, &handleOptions, &properties, &compCode, &reason);
  check("create a message handle");

  KXHOBJ topics[Goods];
  for (int good = 0; good < Goods; ++good) topics[good] = openTopic(prices[good].topic);
  /* The days form the outer loop, so all goods get their price for one day before the next begins:
     2.10, 2.80, 11.90, then 1.95. */
  for (int day = 0; day < Days; ++day)
    for (int good = 0; good < Goods; ++good) publish(topics[good], properties, prices[good].cents[day]);

  /* A put only hands its message over. The close waits until it has left. */
  for (int good = 0; good < Goods; ++good) {
    /* Each topic is closed by itself, before the disconnect, so that a failure to deliver can
       still be reported. */
    KXCLOSE(connection, &topics[good], KXCO_NONE, &compCode, &reason);
    check("close");
  }
  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  printf("published %d prices under %d topics\n", Goods * Days, Goods);
  return 0;
}
