/* Sends numbered messages on a multicast topic, or receives them and checks that each comes once and in
 * order.
 *
 *   numbered_messages receive TOPIC COUNT [INTERFACE]
 *   numbered_messages send TOPIC COUNT [INTERFACE]
 *
 * Without an interface the messages stay on this machine. */
#include <inttypes.h>
#include <semaphore.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <vyr.h>

/* Tests that multicast delivery is complete and in order, with main() choosing the sending or the
   receiving half. The sender numbers its messages from 1 and stays until no packet is pending, so
   that repairs can still be served. On the receiving side the callbacks keep their counts in a
   struct Progress, while the main thread sleeps on its semaphore and judges the counts once the
   receiver is stopped. Both halves need the same topic and count, since the receiver knows the
   last message by its number. */
static const char group[] = "239.255.10.10";

static int error;

/* The library call is made while the argument is evaluated, so `error` already holds its code when
   this runs. */
static void check(int result, const char* operation) {
  if (result == VYR_SUCCESS) return;
  char text[256];
  vyr_error_text(error, text, sizeof text);
  fprintf(stderr, "%s failed with %d: %s\n", operation, error, text);
  exit(EXIT_FAILURE);
}

/* ---- Sending ---- */

enum { LingerSeconds = 2 };

static int sendMessages(const char* name, long count, const char* interface) {
  vyrTConfig config;
  check(vyrInitStructure(VYR_STRUCT_TX_CONFIG, &config, VYR_API_VERSION, &error), "vyrInitStructure");
  snprintf(config.MulticastInterface, sizeof config.MulticastInterface, "%s", interface);
  config.PacketSizeBytes = 1400;
  config.LimitTransRate = VYR_RATE_STATIC; /* receivers do not slow a transmitter down */
  config.TransRateLimitKbps = 50000;
  int32_t transmitter;
  check(vyrTxInit(&transmitter, &config, NULL, NULL, &error), "vyrTxInit");

  vyrTxTopicParameters parameters;
  check(vyrInitStructure(VYR_STRUCT_TX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, &error),
        "vyrInitStructure");
  snprintf(parameters.topic_name, sizeof parameters.topic_name, "%s", name);
  snprintf(parameters.dest_address, sizeof parameters.dest_address, "%s", group);
  parameters.is_late_join = 1;               /* a receiver that misses the first packets asks for them too */
  parameters.heartbeat_interval_milli = 200; /* heartbeats show that the last packets are missing */
  parameters.heartbeat_timeout_milli = 5000;
  vyrTxTopicHandle topic;
  check(vyrTxCreateTopic(&transmitter, &parameters, &topic, &error), "vyrTxCreateTopic");

  for (long number = 1; number <= count; ++number) {
    char message[64];
    const int length = snprintf(message, sizeof message, "%ld of %ld", number, count);
    /* One more than the text, so the terminating zero travels too: "1 of 5" has 6 characters and
       goes out as 7 bytes. */
    check(vyrTxSubmitMsg(&topic, message, length + 1, &error), "vyrTxSubmitMsg");
  }

  /* Submitted is not yet sent, and what was sent may still be asked for again. */
  vyrTxTopicStatistics statistics = {0};
  /* The sleep comes first, so even when nothing is pending receivers have 2 s to ask for repairs.
     Each further round adds 2 s, with no upper limit. */
  do {
    sleep(LingerSeconds);
    check(vyrTxGetTopicStatistics(&topic, &statistics, &error), "vyrTxGetTopicStatistics");
  } while (statistics.pending_packets > 0);
  printf("sent %" PRIu64 " messages in %" PRIu64 " packets, and %d repairs\n", statistics.messages_sent,
         statistics.packets_sent, statistics.repair_packets);

  check(vyrTxStop(&transmitter, 0, &error), "vyrTxStop");
  return EXIT_SUCCESS;
}

/* ---- Receiving ---- */

struct Progress {
  /* The count from the command line, and therefore also the number of the last message. */
  long expected;
  long last; /* calls for one topic never overlap */
  /* Counts each call of onMessage, duplicates included. */
  long delivered;
  /* Counts numbers that are not above the one before: 1, 2, 4, 3, 5 gives 1. A gap alone does not
     count here, but leaves `delivered` short. */
  long outOfOrder;
  sem_t finished;
};

static void onMessage(const vyrMessage* message, void* user) {
  struct Progress* progress = user;
  char text[64];
  /* The copy is certain to be terminated, which strtol needs; it stops at the first space, so "17
     of 100" gives 17. */
  snprintf(text, sizeof text, "%.*s", (int)message->length, (const char*)message->data);
  const long number = strtol(text, NULL, 10);
  progress->outOfOrder += number <= progress->last;
  progress->last = number;
  ++progress->delivered;
  /* Posts even if earlier messages are missing. The wait then ends, and the final comparison finds
     the loss. */
  if (number == progress->expected) sem_post(&progress->finished);
}

/* The other way out of the wait in receiveMessages(): if the last message never comes, the timeout
   wakes the main thread. A second post does no harm, as only one is waited for. */
static void onEvent(const vyrEvent* event, void* user) {
  struct Progress* progress = user;
  if (event->type == VYR_HEARTBEAT_TIMEOUT) sem_post(&progress->finished); /* the transmitter has gone */
}

static int receiveMessages(const char* name, long count, const char* interface) {
  vyrRConfig config;
  check(vyrInitStructure(VYR_STRUCT_RX_CONFIG, &config, VYR_API_VERSION, &error), "vyrInitStructure");
  snprintf(config.MulticastInterface, sizeof config.MulticastInterface, "%s", interface);
  const char* const askAgainSoon[] = {"NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30", "NACKRETRIESNCF=2000",
                                      "NACKRETRIESDATA=3500"};
  config.AncillaryParams = askAgainSoon;
  /* Has to match the number of strings in askAgainSoon. */
  config.Nparams = 4;
  int32_t receiver;
  check(vyrRxInit(&receiver, &config, NULL, NULL, &error), "vyrRxInit");
  check(vyrRxJoinGroup(&receiver, group, &error), "vyrRxJoinGroup");

  /* The callbacks write to this local variable through a pointer, so the receiver must be stopped
     before the function returns. */
  struct Progress progress = {.expected = count};
  sem_init(&progress.finished, 0, 0);
  vyrRxTopicParameters parameters;
  check(vyrInitStructure(VYR_STRUCT_RX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, &error),
        "vyrInitStructure");
  snprintf(parameters.topic_name, sizeof parameters.topic_name, "%s", name);
  parameters.on_message = onMessage;
  parameters.on_event = onEvent;
  parameters.user = parameters.event_user = &progress;
  vyrRxTopicHandle topic;
  check(vyrRxCreateTopic(&receiver, &parameters, &topic, &error), "vyrRxCreateTopic");
  /* Printed only when the topic exists, and flushed because lossy_network waits for this line
     before it starts the sender. */
  puts("listening");
  fflush(stdout);

  while (sem_wait(&progress.finished) != 0) continue;
  vyrRxStatistics statistics = {0};
  check(vyrRxGetStatistics(&receiver, &statistics, 0, &error), "vyrRxGetStatistics");
  check(vyrRxStop(&receiver, &error), "vyrRxStop"); /* no callback runs after this */

  printf("delivered %ld messages, %ld out of order; %d packets were repaired and %d lost\n",
         progress.delivered, progress.outOfOrder, statistics.packets_repaired, statistics.packets_lost);
  /* Both conditions are needed: `count` numbers, each above the one before and none beyond
     `count`, can only be 1 to `count`, each once. */
  return progress.delivered == count && progress.outOfOrder == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}

int main(int argc, char** argv) {
  /* A wrong number of arguments gives 0, as does a COUNT that is no number, so the tests below
     fall through to the usage text without touching a missing argument. */
  const long count = argc == 4 || argc == 5 ? strtol(argv[3], NULL, 10) : 0;
  const char* interface = argc == 5 ? argv[4] : "LOOPBACK";
  if (count > 0 && strcmp(argv[1], "send") == 0) return sendMessages(argv[2], count, interface);
  if (count > 0 && strcmp(argv[1], "receive") == 0) return receiveMessages(argv[2], count, interface);
  fputs("usage: numbered_messages send|receive TOPIC COUNT [INTERFACE]\n", stderr);
  return EXIT_FAILURE;
}
