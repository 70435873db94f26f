#include "platform/installation/shared_installation_anchor.h"

pthread_mutex_t zswKXILock = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
ZswAnchor* zswKXIAnchor = nullptr;
