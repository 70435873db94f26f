// How long a conversation may take to hear that its socket is lost.
#pragma once

#include <chrono>

// Without the news, a verb that waits would look again after a minute. Under the thread sanitizer, ten
// threads may need several seconds to get their turn.
#ifdef __SANITIZE_THREAD__
constexpr std::chrono::seconds longestNews{30};
#else
constexpr std::chrono::seconds longestNews{1};
#endif
