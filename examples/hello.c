/*
 * Puts "hello" on the queue ORDERS, gets it back and prints it, where each step runs only if the
 * one before it ended with KXCC_OK.
 */
#include <kxclient/kxi.h>
#include <stdio.h>

int main(void) {
  KXHCONN connection;
  KXHOBJ queue;
  KXOD orders = KXOD_DEFAULT;
  KXMD message = KXMD_DEFAULT;
  KXPMO put = KXPMO_DEFAULT;
  KXGMO get = KXGMO_DEFAULT;
  char text[100];
  int32_t length = 0, code, reason;
  snprintf(orders.ObjectName, sizeof orders.ObjectName, "ORDERS");

  KXCONN("", &connection, &code, &reason); /* KXSERVER says where */
  if (code != KXCC_OK) return printf("No connection: reason %d\n", reason), 1;
  KXOPEN(connection, &orders, KXOO_OUTPUT | KXOO_INPUT_SHARED, &queue, &code, &reason);
  if (code == KXCC_OK) KXPUT(connection, queue, &message, &put, 5, "hello", &code, &reason);
  /* The descriptor still holds the identifier from the put, so the get asks for that very message. */
  if (code == KXCC_OK) KXGET(connection, queue, &message, &get, sizeof text, text, &length, &code, &reason);
  if (code != KXCC_OK) return printf("It failed: reason %d\n", reason), 1;
  printf("%.*s\n", length, text);
  KXDISC(&connection, &code, &reason);
  /* The completion code of the disconnect becomes the exit status. */
  return code;
}
