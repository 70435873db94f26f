// A monitor plug-in that writes a line for each call into the file that its configuration text names.
#include <cstdio>
#include <string>

#include "lib/twb/include/vyr.h"

namespace {

// What it leaves with instances and topics, and must get back.
char transmitterWord[] = "transmitter", receiverWord[] = "receiver", outletWord[] = "outlet",
     inboxWord[] = "inbox";

// The context is the open file, and the text is a topic name or one of the words above. Each line
// is flushed at once, so it can be read while the plug-in is still loaded.
void record(void* context, const std::string& hook, const void* text = nullptr) {
  auto* file = static_cast<std::FILE*>(context);
  std::fprintf(file, "%s\n", (text ? hook + " " + static_cast<const char*>(text) : hook).c_str());
  std::fflush(file);
}

}  // namespace

// The file is opened for appending, so lines from an earlier load are kept.
void vyr_monitor_on_load(const char* config, void** context) {
  *context = std::fopen(config, "ae");
  record(*context, "load");
}

void vyr_monitor_on_destroy(void* context) {
  // Has to come before the file is closed, since the context is of no use afterwards.
  record(context, "destroy");
  std::fclose(static_cast<std::FILE*>(context));
}

void vyr_monitor_on_vyrTxInit(const char*, vyrTConfig* config, vyrLogHandler*, void** word,
                              const vyrMonitorSubject*, void* context) {
  *word = transmitterWord;
  record(context, "vyrTxInit " + std::to_string(config->DataPort));
}

void vyr_monitor_on_vyrRxInit(const char*, vyrRConfig* config, vyrLogHandler*, void** word,
                              const vyrMonitorSubject*, void* context) {
  *word = receiverWord;
  record(context, "vyrRxInit " + std::to_string(config->DataPort));
}

// Writes the word that it is handed. "vyrTxStop transmitter" thus shows that the word left at the
// start has come back.
void vyr_monitor_on_vyrTxStop(const vyrMonitorSubject*, void* word, void* context) {
  record(context, "vyrTxStop", word);
}

void vyr_monitor_on_vyrRxStop(const vyrMonitorSubject*, void* word, void* context) {
  record(context, "vyrRxStop", word);
}

void vyr_monitor_on_vyrTxCreateTopic(const vyrMonitorSubject*, vyrTxTopicParameters* parameters,
                                     const vyrMonitorSubject*, void* context) {
  // A test may let its event handler call operations from here.
  if (parameters->topic_name == std::string("calls back")) {
    // This has to happen before event_user is replaced below, because the handler expects the
    // application's own pointer.
    const vyrEvent event{};
    parameters->on_event(&event, parameters->event_user);
  }
  parameters->event_user = outletWord;
  record(context, "vyrTxCreateTopic", parameters->topic_name);
}

void vyr_monitor_on_vyrRxCreateTopic(const vyrMonitorSubject*, vyrRxTopicParameters* parameters,
                                     const vyrMonitorSubject*, void* context) {
  // Replaces the application's pointer with the word that the close hook is expected to get back.
  parameters->event_user = inboxWord;
  record(context, "vyrRxCreateTopic", parameters->topic_name);
}

void vyr_monitor_on_vyrTxCloseTopic(const vyrMonitorSubject*, void* word, void* context) {
  record(context, "vyrTxCloseTopic", word);
}

#ifndef WITHOUT_THE_LAST_HOOK
// Compiled only without the macro, so the same source also yields a plug-in that lacks this hook.
void vyr_monitor_on_vyrRxCloseTopic(const vyrMonitorSubject*, void* word, void* context) {
  record(context, "vyrRxCloseTopic", word);
}
#endif
