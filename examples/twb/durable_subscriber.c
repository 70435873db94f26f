/* Prints the messages of a topic, of which it knows only the name. Started again, also after a crash, it goes
 * on where it stopped: the coordination manager keeps its position, and a message store has what it missed.
 * When the store fails, or the network has been away for long, it subscribes anew, so that nothing is
 * missing.
 *
 *   durable_subscriber MANAGER_ADDRESS MANAGER_PORT TOPIC
 *
 * The transmitter must number its messages (tx_message_number), and the store's libtwbi.so must lie where the
 * system looks for libraries. Ctrl-C ends it. */
#include <inttypes.h>
#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <time.h>
#include <vyr.h>

static int error;
static sem_t connected;
static vyrRxTopicHandle topic;
static pthread_mutex_t creation = PTHREAD_MUTEX_INITIALIZER; /* held until `topic` is written */
static atomic_bool hasLeftTopic;
static atomic_bool hasLostManager; /* a topic that is closed meanwhile forgets how far it has come */

static void check(int result, const char* operation) {
  if (result == VYR_SUCCESS) return;
  char text[256];
  const int hasText = vyr_error_text(error, text, sizeof text) == VYR_SUCCESS;
  fprintf(stderr, "%s failed with %d%s%s\n", operation, error, hasText ? ": " : "", hasText ? text : "");
  exit(EXIT_FAILURE);
}

/* Inside the event this is refused with VYR_BUSY, but nothing more is delivered and the position stays. With
 * the next live message it would move on, over all that the store still has. */
static void leaveTopic(void) {
  pthread_mutex_lock(&creation);
  vyrRxCloseTopic(&topic, NULL);
  pthread_mutex_unlock(&creation);
  hasLeftTopic = true;
}

/* When this returns, the message counts as done. */
static void onMessage(const vyrMessage* message, void* user) {
  (void)user;
  printf("%" PRIu64 ": %.*s\n", message->msg_sqn, (int)message->length, (const char*)message->data);
  fflush(stdout);
}

static void onEvent(const vyrEvent* event, void* user) {
  (void)user;
  if (event->type == VYR_TWBCM_CONNECTED) {
    hasLostManager = false;
    sem_post(&connected);
  } else if (event->type == VYR_TWBCM_DISCONNECTED) {
    hasLostManager = true;
  } else if (event->type == VYR_MSLJ_GOING_LIVE) {
    const int32_t result = *(const int32_t*)event->event_params[3];
    if (result == 0) {
      printf("live from message %" PRIu64 "\n", *(const uint64_t*)event->event_params[1]);
    } else {
      printf("something may be missing (%d)\n", result);
      leaveTopic();
    }
  } else if (event->type == VYR_PACKET_LOSS || event->type == VYR_PACKET_LOSS_NACK_EXPIRE) {
    printf("%d packets were lost\n", *(const int32_t*)event->event_params[1]);
  } else if (event->type == VYR_MESSAGE_LOSS) {
    printf("%d messages were lost\n", *(const int32_t*)event->event_params[1]);
  }
  fflush(stdout);
}

static int32_t startReceiver(const char* address, int port) {
  twbCMServerAddress manager;
  check(vyrInitStructure(VYR_STRUCT_CM_SERVER_ADDRESS, &manager, VYR_API_VERSION, &error),
        "vyrInitStructure");
  snprintf(manager.ip_address, sizeof manager.ip_address, "%s", address);
  manager.port_number = port;

  /* The manager finds the position by these two names and the topic's object_name. */
  twbCMParameters coordination;
  check(vyrInitStructure(VYR_STRUCT_CM_PARAMETERS, &coordination, VYR_API_VERSION, &error),
        "vyrInitStructure");
  snprintf(coordination.application_id, sizeof coordination.application_id, "examples");
  snprintf(coordination.client_id, sizeof coordination.client_id, "durable_subscriber");
  coordination.twbcm_addrs = &manager;
  coordination.twbcm_addrs_length = 1;

  vyrRConfig config;
  check(vyrInitStructure(VYR_STRUCT_RX_CONFIG, &config, VYR_API_VERSION, &error), "vyrInitStructure");
  config.twbcm_params = &coordination;
  config.on_event = onEvent;
  int32_t receiver;
  check(vyrRxInit(&receiver, &config, NULL, NULL, &error), "vyrRxInit");
  return receiver;
}

static int subscribe(int32_t receiver, const char* name) {
  vyrRxTopicParameters parameters;
  check(vyrInitStructure(VYR_STRUCT_RX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, &error),
        "vyrInitStructure");
  snprintf(parameters.topic_name, sizeof parameters.topic_name, "%s", name);
  parameters.tmap_level = TWBCM_TMAP_BASIC;
  parameters.on_message = onMessage;
  parameters.on_event = onEvent;

  parameters.durable = VYR_DURABLE | VYR_DURABLE_MAY_START_ANEW;
  parameters.object_name = name;
  parameters.msg_sqn_policy = VYR_MSG_SQN_BY_STREAM; /* the transmitter's numbers, which the store knows */
  parameters.position_update_interval_milli = 100;   /* about as much comes again after a crash */
  vyrStorePosition firstTime = {.starttime = 0};     /* all that the store has */
  parameters.ms_latejoin_position = &firstTime;
  parameters.mslj_pos_size = 1;

  pthread_mutex_lock(&creation);
  const int result = vyrRxCreateTopic(&receiver, &parameters, &topic, &error);
  pthread_mutex_unlock(&creation);
  return result;
}

static bool endsWithin(int seconds, const sigset_t* ending) {
  const struct timespec limit = {.tv_sec = seconds};
  return sigtimedwait(ending, NULL, &limit) > 0;
}

static void staySubscribed(int32_t receiver, const char* name, const sigset_t* ending) {
  bool isSubscribed = true;
  while (!endsWithin(isSubscribed ? 1 : 5, ending)) {
    if (hasLeftTopic && !hasLostManager && vyrRxCloseTopic(&topic, &error) == VYR_SUCCESS)
      isSubscribed = hasLeftTopic = false;
    if (!isSubscribed) isSubscribed = subscribe(receiver, name) == VYR_SUCCESS;
  }
}

int main(int argc, char** argv) {
  if (argc != 4) {
    fputs("usage: durable_subscriber MANAGER_ADDRESS MANAGER_PORT TOPIC\n", stderr);
    return EXIT_FAILURE;
  }
  /* Blocked before the library's threads begin, so that only sigtimedwait takes them. */
  sigset_t ending;
  sigemptyset(&ending);
  sigaddset(&ending, SIGINT);
  sigaddset(&ending, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &ending, NULL);

  sem_init(&connected, 0, 0);
  int32_t receiver = startReceiver(argv[1], atoi(argv[2]));
  const struct timespec limit = {.tv_sec = time(NULL) + 30};
  if (sem_timedwait(&connected, &limit) != 0) {
    fputs("The coordination manager does not answer.\n", stderr);
    return EXIT_FAILURE;
  }
  check(subscribe(receiver, argv[3]), "vyrRxCreateTopic");
  staySubscribed(receiver, argv[3], &ending);
  check(vyrRxStop(&receiver, &error), "vyrRxStop"); /* sends the last position */
  return EXIT_SUCCESS;
}
