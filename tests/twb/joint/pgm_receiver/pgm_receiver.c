/* A receiver made of libpgm, which knows RFC 3208 and nothing of this library.
 *
 *   pgm_receiver INTERFACE GROUP PORT COUNT
 *
 * Says "ready", and then each of COUNT payloads in hexadecimal. Ends with a failure when data is lost. */
#include <arpa/inet.h>
#include <net/if.h>
#include <pgm/pgm.h>
#include <poll.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>

/* libpgm takes its intervals in microseconds, so 250 * Millisecond is 250,000 of them.
   LargestPacket is both the MTU set on the socket and the size of the payload buffer, and the two
   must stay equal. */
enum { LargestPacket = 9000, Millisecond = 1000 };

/* Shared by the libpgm calls that are given its address. It is null until one of them reports a
   failure, and require then prints "failed" instead of a message. */
static pgm_error_t* error;

static void require(bool done, const char* what) {
  if (done) return;
  fprintf(stderr, "pgm_receiver: %s: %s\n", what, error ? error->message : "failed");
  exit(EXIT_FAILURE);
}

static void set(pgm_sock_t* socket, int option, int value) {
  require(pgm_setsockopt(socket, IPPROTO_PGM, option, &value, sizeof value), "setting an option");
}

static void configure(pgm_sock_t* socket) {
  set(socket, PGM_RECV_ONLY, 1);
  set(socket, PGM_PASSIVE, 0);
  set(socket, PGM_MTU, LargestPacket);
  set(socket, PGM_RXW_SQNS, 4096);
  set(socket, PGM_PEER_EXPIRY, 300000 * Millisecond);
  set(socket, PGM_SPMR_EXPIRY, 250 * Millisecond);
  set(socket, PGM_NAK_BO_IVL, 10 * Millisecond);
  set(socket, PGM_NAK_RPT_IVL, 100 * Millisecond);
  set(socket, PGM_NAK_RDATA_IVL, 100 * Millisecond);
  set(socket, PGM_NAK_DATA_RETRIES, 200);
  set(socket, PGM_NAK_NCF_RETRIES, 200);
  /* 4 << 20 is 4,194,304 bytes. The result is ignored, unlike that of the options above: a system
     that refuses the size does not stop the program. */
  const int bufferSize = 4 << 20;
  pgm_setsockopt(socket, SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
}

/* The order matters: options before the bind, the group after it, and the connect last, which
   starts the traffic. A failure at one of these steps ends the process, so a caller gets only a
   connected socket. */
static pgm_sock_t* openSocket(const char* interfaceName, const char* groupText, int port) {
  pgm_sock_t* socket = NULL;
  require(pgm_socket(&socket, AF_INET, SOCK_SEQPACKET, IPPROTO_PGM, &error), "socket");
  configure(socket);

  struct pgm_sockaddr_t local = {.sa_port = port, .sa_addr.sport = DEFAULT_DATA_SOURCE_PORT};
  /* A GSI is six bytes, just the letters of "second" without the terminating zero. */
  memcpy(&local.sa_addr.gsi, "second", sizeof local.sa_addr.gsi);
  const struct pgm_interface_req_t interface = {.ir_interface = if_nametoindex(interfaceName)};
  require(pgm_bind3(socket, &local, sizeof local, &interface, sizeof interface, &interface, sizeof interface,
                    &error),
          "bind");

  const struct sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {inet_addr(groupText)}};
  struct group_req group = {.gr_interface = interface.ir_interface};
  /* gr_group has room for addresses of every family, and the IPv4 address goes at its start. */
  memcpy(&group.gr_group, &address, sizeof address);
  require(pgm_setsockopt(socket, IPPROTO_PGM, PGM_JOIN_GROUP, &group, sizeof group), "join");
  /* The receiver sends too, as it is not passive: its requests for repair need a group and an
     interface. */
  require(pgm_setsockopt(socket, IPPROTO_PGM, PGM_SEND_GROUP, &group, sizeof group), "group");
  set(socket, PGM_MULTICAST_HOPS, 1);
  set(socket, PGM_NOBLOCK, 1);
  require(pgm_connect(socket, &error), "connect");
  return socket;
}

/* The library's timers run inside its receive call, so that is called again soon. */
static size_t receive(pgm_sock_t* socket, unsigned char* payload) {
  for (;;) {
    size_t length = 0;
    const int status = pgm_recv(socket, payload, LargestPacket, 0, &length, &error);
    if (status == PGM_IO_STATUS_NORMAL) return length;
    /* A reset is how libpgm tells of data that can no longer be repaired, so loss ends the program
       here. Other statuses only mean that nothing is ready yet. */
    require(status != PGM_IO_STATUS_RESET && status != PGM_IO_STATUS_ERROR, "receive");
    /* Polling no descriptors is a sleep of one millisecond, needed as the socket does not block. */
    poll(NULL, 0, 1);
  }
}

int main(int argc, char** argv) {
  require(argc == 5, "four arguments");
  /* The kernel kills this process when its parent dies, so none is left waiting for payloads that
     will not come. */
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  pgm_min_log_level = PGM_LOG_LEVEL_FATAL; /* it would write among the payloads */
  require(pgm_init(&error), "start");
  pgm_sock_t* socket = openSocket(argv[1], argv[2], atoi(argv[3]));
  puts("ready");
  /* Output to a pipe is buffered in full, and without the flush a parent waiting for "ready" would
     not see it. The payload lines are left to the flush at exit. */
  fflush(stdout);

  for (int left = atoi(argv[4]); left > 0; --left) {
    unsigned char payload[LargestPacket];
    const size_t length = receive(socket, payload);
    for (size_t place = 0; place < length; ++place) printf("%02x", payload[place]);
    putchar('\n');
  }
  return EXIT_SUCCESS;
}
