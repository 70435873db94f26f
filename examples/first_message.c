/* Puts a message on a queue and gets it back.
 *
 *   first_message QUEUE TEXT [host(port)]
 *
 * With an address, the program names its channel itself; without one, the variable KXSERVER does. */
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Reports every step. A warning is printed and the program goes on; only a failure ends it. */
static void check(const char* step, int32_t compCode, int32_t reason) {
  if (compCode == KXCC_OK) {
    printf("%-11s done\n", step);
    return;
  }
  printf("%-11s completion code %d, reason %d\n", step, compCode, reason);
  if (compCode == KXCC_FAILED) exit(1);
}

/* Returns only with a usable connection, because check ends the program when the connect fails. */
static KXHCONN connectTo(const char* address) {
  KXHCONN connection = KXHCONN_NONE;
  int32_t compCode;
  int32_t reason;
  KXCNO options = KXCNO_DEFAULT;
  KXCD channel = KXCD_DEFAULT;

  if (address == NULL) {
    /* No channel is passed here, so the library finds it in the environment. */
    KXCONN("", &connection, &compCode, &reason);
  } else {
    snprintf(channel.ChannelName, sizeof channel.ChannelName, "APPLICATIONS");
    channel.Version = KXCD_LAST_VERSION;
    channel.ChannelType = KXCHT_CLIENT_CONNECTION;
    channel.TransportType = KXTRANSPORT_TCP;
    snprintf(channel.ConnectionName, sizeof channel.ConnectionName, "%s", address);
    /* The channel definition is handed over through ClientConnPtr, together with version 2 of the
       options. */
    options.Version = 2;
    options.ClientConnPtr = &channel;
    KXCONNX("", &options, &connection, &compCode, &reason);
  }
  check("connect", compCode, reason);
  return connection;
}

int main(int count, char** arguments) {
  if (count < 3) {
    fprintf(stderr, "usage: first_message QUEUE TEXT [host(port)]\n");
    return 2;
  }
  const char* queueName = arguments[1];
  const char* text = arguments[2];
  int32_t compCode;
  int32_t reason;

  /* The count includes the program's name: with an address it is 4, and the address is argument 3. */
  KXHCONN connection = connectTo(count > 3 ? arguments[3] : NULL);

  KXOD descriptor = KXOD_DEFAULT;
  KXHOBJ queue;
  snprintf(descriptor.ObjectName, sizeof descriptor.ObjectName, "%s", queueName);
  /* One handle serves both the put and the get, so it is opened for output and input. */
  KXOPEN(connection, &descriptor, KXOO_OUTPUT | KXOO_INPUT_SHARED, &queue, &compCode, &reason);
  check("open", compCode, reason);

  KXMD sent = KXMD_DEFAULT;
  KXPMO putOptions = KXPMO_DEFAULT;
  memcpy(sent.Format, KXFMT_STRING, sizeof sent.Format);
  /* Outside a unit of work the message is available at once, without a commit. The new identifier
     is written back to sent, where the get below finds it. */
  putOptions.Options = KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID;
  /* strlen leaves the terminator out: "hello" travels as 5 bytes, so the text that comes back has
     to be printed with its length. */
  KXPUT(connection, queue, &sent, &putOptions, (int32_t)strlen(text), text, &compCode, &reason);
  check("put", compCode, reason);

  /* The identifier that the put returned picks our own message. */
  KXMD received = KXMD_DEFAULT;
  KXGMO getOptions = KXGMO_DEFAULT;
  char buffer[4096];
  int32_t length = 0;
  memcpy(received.MsgId, sent.MsgId, sizeof received.MsgId);
  getOptions.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT;
  /* The get waits up to 5000 milliseconds for the message before it gives up. */
  getOptions.WaitInterval = 5000;
  KXGET(connection, queue, &received, &getOptions, sizeof buffer, buffer, &length, &compCode, &reason);
  check("get", compCode, reason);
  printf("            \"%.*s\"\n", (int)length, buffer);

  KXCLOSE(connection, &queue, KXCO_NONE, &compCode, &reason);
  check("close", compCode, reason);
  KXDISC(&connection, &compCode, &reason);
  check("disconnect", compCode, reason);
  return 0;
}
