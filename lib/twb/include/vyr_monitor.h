/* The ten hooks that a monitor plug-in must export.
 *
 * One hook runs at a time. It may call any operation, but none of the transmitter's while a load-balanced
 * topic may get a destination. Each gets the context that vyr_monitor_on_load set.
 * Configurations and parameters are copies, valid during the call; a plug-in that writes its own on_event and
 * event_user into one becomes a second listener. */
#ifndef VYR_MONITOR_H
#define VYR_MONITOR_H

#include "vyr_common.h"

#ifdef __cplusplus
extern "C" {
#endif

struct vyrTConfig;
struct vyrRConfig;
struct vyrTxTopicParameters;
struct vyrRxTopicParameters;

/* What a hook is about. */
typedef struct vyrMonitorSubject {
  int32_t instance;
  int32_t topic; /* -1 for the instance itself */
} vyrMonitorSubject;

/* monitor_config is the text of the instance's key EXTERNALMONITORCONFIG. */
void vyr_monitor_on_load(const char* monitor_config, void** context);
void vyr_monitor_on_destroy(void* context);

/* What the plug-in leaves in *word comes back when the instance stops. */
void vyr_monitor_on_vyrTxInit(const char* monitor_config, struct vyrTConfig* config, vyrLogHandler* on_log,
                              void** word, const vyrMonitorSubject* instance, void* context);
void vyr_monitor_on_vyrRxInit(const char* monitor_config, struct vyrRConfig* config, vyrLogHandler* on_log,
                              void** word, const vyrMonitorSubject* instance, void* context);
void vyr_monitor_on_vyrTxStop(const vyrMonitorSubject* instance, void* word, void* context);
void vyr_monitor_on_vyrRxStop(const vyrMonitorSubject* instance, void* word, void* context);

/* The event_user that the plug-in leaves in the parameters comes back as the word when the topic is closed.
 */
void vyr_monitor_on_vyrTxCreateTopic(const vyrMonitorSubject* instance,
                                     struct vyrTxTopicParameters* parameters, const vyrMonitorSubject* topic,
                                     void* context);
void vyr_monitor_on_vyrRxCreateTopic(const vyrMonitorSubject* instance,
                                     struct vyrRxTopicParameters* parameters, const vyrMonitorSubject* topic,
                                     void* context);
void vyr_monitor_on_vyrTxCloseTopic(const vyrMonitorSubject* topic, void* word, void* context);
void vyr_monitor_on_vyrRxCloseTopic(const vyrMonitorSubject* topic, void* word, void* context);

#ifdef __cplusplus
}
#endif

#endif
