/* Puts a message on a queue and gets it back, over a channel under TLS.
 *
 *   secure_message QUEUE TEXT host(port) REPOSITORY LABEL FILTER
 *
 * REPOSITORY is the key repository without its ending, LABEL names this end's certificate in it, and FILTER
 * says whose certificate the partner has to show. */
#include <kxclient/kxi.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static void check(const char* step, int32_t compCode, int32_t reason) {
  if (compCode == KXCC_OK) {
    printf("%-11s done\n", step);
    return;
  }
  printf("%-11s completion code %d, reason %d\n", step, compCode, reason);
  if (compCode == KXCC_FAILED) exit(1);
}

static KXHCONN connectSecurely(const char* address, const char* repository, const char* label, char* filter) {
  /* The default is version 6, which ends before the CipherSpec: the channel would run in plain. */
  KXCD channel = KXCD_DEFAULT;
  channel.Version = KXCD_LAST_VERSION;
  channel.ChannelType = KXCHT_CLIENT_CONNECTION;
  channel.TransportType = KXTRANSPORT_TCP;
  snprintf(channel.ChannelName, sizeof channel.ChannelName, "APPLICATIONS");
  snprintf(channel.ConnectionName, sizeof channel.ConnectionName, "%s", address);
  snprintf(channel.SSLCipherSpec, sizeof channel.SSLCipherSpec, "ECDHE_ECDSA_AES_128_GCM_SHA256");
  /* Without a filter, any certificate of a trusted issuer would pass. */
  channel.SSLPeerNamePtr = filter;
  channel.SSLPeerNameLength = (int32_t)strlen(filter);

  KXSCO tls = KXSCO_DEFAULT;
  tls.Version = KXSCO_LAST_VERSION;
  snprintf(tls.KeyRepository, sizeof tls.KeyRepository, "%s", repository);
  snprintf(tls.CertificateLabel, sizeof tls.CertificateLabel, "%s", label);

  KXCNO options = KXCNO_DEFAULT;
  options.Version = 4;
  options.ClientConnPtr = &channel;
  options.TlsConfigPtr = &tls;

  KXHCONN connection = KXHCONN_NONE;
  int32_t compCode;
  int32_t reason;
  KXCONNX("", &options, &connection, &compCode, &reason);
  check("connect", compCode, reason);
  return connection;
}

int main(int count, char** arguments) {
  if (count != 7) {
    fprintf(stderr, "usage: secure_message QUEUE TEXT host(port) REPOSITORY LABEL FILTER\n");
    return 2;
  }
  const char* text = arguments[2];
  int32_t compCode;
  int32_t reason;

  KXHCONN connection = connectSecurely(arguments[3], arguments[4], arguments[5], arguments[6]);

  KXOD queue = KXOD_DEFAULT;
  KXHOBJ object;
  snprintf(queue.ObjectName, sizeof queue.ObjectName, "%s", arguments[1]);
  KXOPEN(connection, &queue, KXOO_OUTPUT | KXOO_INPUT_SHARED, &object, &compCode, &reason);
  check("open", compCode, reason);

  KXMD message = KXMD_DEFAULT;
  KXPMO putOptions = KXPMO_DEFAULT;
  memcpy(message.Format, KXFMT_STRING, sizeof message.Format);
  putOptions.Options = KXPMO_NO_SYNCPOINT | KXPMO_NEW_MSG_ID;
  KXPUT(connection, object, &message, &putOptions, (int32_t)strlen(text), text, &compCode, &reason);
  check("put", compCode, reason);

  /* The descriptor now holds the identifier of our own message, which picks it. */
  KXGMO getOptions = KXGMO_DEFAULT;
  char buffer[4096];
  int32_t length = 0;
  getOptions.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT;
  getOptions.WaitInterval = 5000;
  KXGET(connection, object, &message, &getOptions, sizeof buffer, buffer, &length, &compCode, &reason);
  check("get", compCode, reason);
  printf("            \"%.*s\"\n", (int)length, buffer);

  KXDISC(&connection, &compCode, &reason);
  check("disconnect", compCode, reason);
  return 0;
}
