// A monitor plug-in with nine of the ten hooks.
#define WITHOUT_THE_LAST_HOOK
#include "tests/twb/loaded/recording_monitor.cpp"
