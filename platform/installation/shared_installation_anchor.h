// What libkxzsd.so exports. Copies of the client in one process look both up by name, so that they share one
// anchor; none of them links to the library.
#pragma once

#include <pthread.h>

struct ZswAnchor;

extern "C" {

// Recursive. Guards the pointer below and the anchor behind it.
[[gnu::visibility("default")]] extern pthread_mutex_t zswKXILock;

// Null until the first copy stores its anchor here; never freed.
[[gnu::visibility("default")]] extern ZswAnchor* zswKXIAnchor;
}
