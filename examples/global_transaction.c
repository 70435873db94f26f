/* Moves a message from one queue to another in a global transaction, and plays the transaction manager
 * itself. The first time it rolls back, the second time it commits in two phases.
 *
 *   global_transaction QUEUE_MANAGER host(port) FROM TO */
#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

enum { rmid = 1 }; /* the transaction manager's number for the client */

static KXHCONN connection;
static int32_t compCode;
static int32_t reason;

static void check(const char* verb) {
  if (compCode != KXCC_FAILED) return;
  printf("%s failed with reason %d\n", verb, reason);
  exit(1);
}

static void checkXa(const char* call, int answer) {
  printf("%-12s %s\n", call, answer == XA_OK ? "done" : "failed");
  if (answer != XA_OK) exit(1);
}

/* ---- The application ---- */

static KXHOBJ openQueue(const char* name) {
  KXOD queue = KXOD_DEFAULT;
  KXHOBJ object;
  snprintf(queue.ObjectName, sizeof queue.ObjectName, "%s", name);
  KXOPEN(connection, &queue, KXOO_INPUT_SHARED | KXOO_OUTPUT | KXOO_INQUIRE, &object, &compCode, &reason);
  check("open");
  return object;
}

static void put(KXHOBJ queue, const char* data, int32_t length, int32_t syncpoint) {
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  descriptor.Persistence = KXPER_PERSISTENT;
  options.Options = syncpoint;
  KXPUT(connection, queue, &descriptor, &options, length, data, &compCode, &reason);
  check("put");
}

static void moveMessage(KXHOBJ from, KXHOBJ to) {
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  char data[4096];
  int32_t length;
  options.Options = KXGMO_SYNCPOINT;
  KXGET(connection, from, &descriptor, &options, sizeof data, data, &length, &compCode, &reason);
  check("get");
  put(to, data, length, KXPMO_SYNCPOINT);
  printf("%-12s \"%.*s\"\n", "moving", (int)length, data);
}

static int depthOf(KXHOBJ queue) {
  const int32_t selector = KXIA_CURRENT_DEPTH;
  int32_t depth;
  KXINQ(connection, queue, 1, &selector, 1, &depth, 0, NULL, &compCode, &reason);
  check("inquire");
  return depth;
}

/* ---- The transaction manager ---- */

static XID branchOf(const char* transaction) {
  XID xid = {.formatID = 1, .gtrid_length = (long)strlen(transaction), .bqual_length = 1};
  snprintf(xid.data, sizeof xid.data, "%s%d", transaction, rmid);
  return xid;
}

int main(int count, char** arguments) {
  if (count != 5) {
    fprintf(stderr, "usage: global_transaction QUEUE_MANAGER host(port) FROM TO\n");
    return 2;
  }
  const struct xa_switch_t* client = kxXaSwitch(0);
  char info[256];
  snprintf(info, sizeof info, "qmname=%s,channel=APPLICATIONS,conname=%s", arguments[1], arguments[2]);
  checkXa("xa_open", client->xa_open_entry(info, rmid, TMNOFLAGS));

  /* On the same thread and with the same name, the application gets the connection that xa_open has made. */
  KXCONN(arguments[1], &connection, &compCode, &reason);
  check("connect");
  const KXHOBJ from = openQueue(arguments[3]);
  const KXHOBJ to = openQueue(arguments[4]);
  const char order[] = "two coffees, one tea";
  put(from, order, sizeof order - 1, KXPMO_NO_SYNCPOINT);

  for (int commits = 0; commits <= 1; ++commits) {
    XID xid = branchOf(commits ? "second" : "first");
    checkXa("xa_start", client->xa_start_entry(&xid, rmid, TMNOFLAGS));
    moveMessage(from, to);
    checkXa("xa_end", client->xa_end_entry(&xid, rmid, TMSUCCESS));
    if (commits) {
      checkXa("xa_prepare", client->xa_prepare_entry(&xid, rmid, TMNOFLAGS));
      /* A real one prepares its other resource managers, too, and puts its decision on the disk here. */
      checkXa("xa_commit", client->xa_commit_entry(&xid, rmid, TMNOFLAGS));
    } else {
      checkXa("xa_rollback", client->xa_rollback_entry(&xid, rmid, TMNOFLAGS));
    }
    printf("%s holds %d, %s holds %d\n\n", arguments[3], depthOf(from), arguments[4], depthOf(to));
  }

  KXDISC(&connection, &compCode, &reason);
  check("disconnect");
  checkXa("xa_close", client->xa_close_entry(info, rmid, TMNOFLAGS));
  return 0;
}
