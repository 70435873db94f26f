/* Sends orders with the properties "city", "quantity" and "price" to a receiver in the same program, and
 * prints those that a selector lets through. Nothing leaves this machine.
 *
 *   selected_messages "price > 20 AND city LIKE 'L%'" */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>
#include <vyr.h>

/* Runs a receiver and a transmitter in one process, joined by unicast over the loopback interface,
   and counts the orders that pass the selector. The receiver is started first; then each order in
   this table is submitted with its fields both as properties, for the selector, and as text, for
   printing. The transmitter waits until the packet with the last order is acknowledged, and only
   then are both ends stopped and the count read. The two ends must agree on the port, the topic
   name and the use of properties. */
static const struct Order {
  const char* city;
  int32_t quantity;
  double price;
} orders[] = {{"Lima", 10, 12.5}, {"Lisbon", 40, 99.5}, {"Oslo", 25, 31.0},
              {"Quito", 3, 8.75}, {"Lagos", 7, 250.0},  {"Hanoi", 90, 19.9}};

/* OrderCount follows the table, now 6. PatienceMilli is used as a number of rounds of about 1 ms
   each. */
enum { OrderCount = sizeof orders / sizeof *orders, Port = 34350, PatienceMilli = 30000 };

static int error;

/* Relies on the failed call having put its code into `error`, which the whole file shares. */
static void check(int result, const char* operation) {
  if (result == VYR_SUCCESS) return;
  char text[256];
  vyr_error_text(error, text, sizeof text);
  fprintf(stderr, "%s failed with %d: %s\n", operation, error, text);
  exit(EXIT_FAILURE);
}

/* Has to come before any field is set, since it fills in the whole structure. */
static void initialise(int type, void* structure) {
  check(vyrInitStructure(type, structure, VYR_API_VERSION, &error), "vyrInitStructure");
}

/* ---- Receiving ---- */

static void onMessage(const vyrMessage* message, void* selected) {
  printf("%.*s\n", (int)message->length, (const char*)message->data);
  /* Raises the int behind the pointer, which is the counter in main(), and not the pointer itself. */
  ++*(int*)selected;
}

static int32_t startReceiver(const char* selectorText, int* selected) {
  vyrPort port;
  initialise(VYR_STRUCT_PORT, &port);
  port.type = VYR_PORT_TYPE_UNICAST;
  /* The same number as the transmitter's DataPort; the two have to change together. */
  port.port_number = Port;
  vyrRConfig config;
  initialise(VYR_STRUCT_RX_CONFIG, &config);
  strcpy(config.MulticastInterface, "LOOPBACK");
  config.DataPort = 0;
  config.UdpPorts = &port;
  config.UdpPortsLength = 1;
  int32_t receiver;
  check(vyrRxInit(&receiver, &config, NULL, NULL, &error), "vyrRxInit");

  vyrMsgSelector selector = {.selector = selectorText};
  vyrRxTopicParameters parameters;
  initialise(VYR_STRUCT_RX_TOPIC_PARAMETERS, &parameters);
  strcpy(parameters.topic_name, "orders");
  parameters.enable_msg_properties = 1;
  parameters.msg_selector = &selector; /* with ZVT_TRACE=on the trace tells why one is refused */
  parameters.app_level_ack = 1;        /* a packet is acknowledged after its messages were printed */
  parameters.on_message = onMessage;
  parameters.user = selected;
  vyrRxTopicHandle topic;
  check(vyrRxCreateTopic(&receiver, &parameters, &topic, &error), "vyrRxCreateTopic");
  return receiver;
}

/* ---- Sending ---- */

static vyrMessageProperty property(const char* name, int32_t type) {
  /* Leaves the value open: submit() fills in the union member that belongs to the type. */
  vyrMessageProperty made;
  initialise(VYR_STRUCT_MESSAGE_PROPERTY, &made);
  made.name = name;
  made.name_length = (int16_t)strlen(name);
  made.type = type;
  return made;
}

/* Gives the number of the packet in which the order travels. */
static uint32_t submit(const vyrTxTopicHandle* topic, int number, const struct Order* order) {
  vyrMessageProperty properties[] = {property("city", VYR_PROPERTY_BYTES),
                                     property("quantity", VYR_PROPERTY_INT32),
                                     property("price", VYR_PROPERTY_DOUBLE)};
  properties[0].value.bytes = order->city;
  /* Bytes need a length, which leaves out the terminating zero: 4 for "Lima". The two numbers are
     set without one. */
  properties[0].value_length = (int32_t)strlen(order->city);
  properties[1].value.int32 = order->quantity;
  properties[2].value.float64 = order->price;

  char text[80];
  vyrTxMessage message;
  initialise(VYR_STRUCT_TX_MESSAGE, &message);
  message.data = text;
  /* snprintf gives the length without the terminating zero: "order 1: Lima, 10 at 12.50" makes 26.
     The receiver prints by length and so does not need the zero. */
  message.data_length = snprintf(text, sizeof text, "order %d: %s, %d at %.2f", number, order->city,
                                 order->quantity, order->price);
  message.properties = properties;
  message.property_count = 3;
  check(vyrTxSubmitMessage(topic, &message, &error), "vyrTxSubmitMessage");
  return message.packet_sqn;
}

static void waitForAcknowledgement(const vyrTxTopicHandle* topic, uint32_t packet) {
  for (int waited = 0; waited < PatienceMilli; ++waited) {
    vyrTxTopicAckStatistics statistics;
    check(vyrTxGetTopicAckStatistics(topic, &statistics, &error), "vyrTxGetTopicAckStatistics");
    /* Equality is enough, because nothing is submitted after this packet and the acknowledgements
       cannot pass it. */
    if ((uint32_t)statistics.last_ack_sqn == packet) return;
    /* With 1 ms a round, the 30000 rounds give the receiver at least 30 s. */
    usleep(1000);
  }
  fputs("the receiver does not answer\n", stderr);
  exit(EXIT_FAILURE);
}

static void sendOrders(void) {
  vyrTConfig config;
  initialise(VYR_STRUCT_TX_CONFIG, &config);
  strcpy(config.MulticastInterface, "LOOPBACK");
  config.DataPort = Port;
  int32_t transmitter;
  check(vyrTxInit(&transmitter, &config, NULL, NULL, &error), "vyrTxInit");

  vyrTxTopicParameters parameters;
  initialise(VYR_STRUCT_TX_TOPIC_PARAMETERS, &parameters);
  strcpy(parameters.topic_name, "orders");
  strcpy(parameters.dest_address, "127.0.0.1");
  parameters.transport = VYR_TRANSPORT_UDP_UNICAST;
  /* waitForAcknowledgement() depends on this mode: it watches the last acknowledged packet. */
  parameters.feedback_mode = VYR_FEEDBACK_ACK;
  parameters.ack_interval_milli = 20;
  parameters.enable_msg_properties = 1;
  vyrTxTopicHandle topic;
  check(vyrTxCreateTopic(&transmitter, &parameters, &topic, &error), "vyrTxCreateTopic");

  uint32_t lastPacket = 0;
  /* Only the last packet number is kept, for the wait below. The orders are numbered from 1 in the
     text, so orders[0] is "order 1". */
  for (int i = 0; i < OrderCount; ++i) lastPacket = submit(&topic, i + 1, &orders[i]);
  waitForAcknowledgement(&topic, lastPacket);
  check(vyrTxStop(&transmitter, 0, &error), "vyrTxStop");
}

int main(int argc, char** argv) {
  if (argc != 2) {
    fputs("usage: selected_messages SELECTOR\n", stderr);
    return EXIT_FAILURE;
  }
  /* Static, so it starts at zero and outlives every callback. */
  static int selected;
  int32_t receiver = startReceiver(argv[1], &selected);
  /* Returns only after the last acknowledgement, so the stop that follows does not cut off orders
     still on their way. */
  sendOrders();
  check(vyrRxStop(&receiver, &error), "vyrRxStop"); /* no callback runs after this */
  /* With "price > 20 AND city LIKE 'L%'" this gives 2 of 6: Lisbon at 99.5 and Lagos at 250. Lima
     fails on its price of 12.5, and Oslo on its name. */
  printf("%d of %d messages were selected\n", selected, OrderCount);
  return EXIT_SUCCESS;
}
