/* The multicast library: transmitters publish topics, receivers are called with their messages.
 *
 * An operation returns 0, or -1 with a VYR_ERR_ code in the error word, which may be left out. Every
 * parameter structure goes through vyrInitStructure before it is filled. Compiles as C. */
#ifndef VYR_H
#define VYR_H

#include "vyr_common.h"
#include "vyr_monitor.h"
#include "vyr_receiver.h"
#include "vyr_tier.h"
#include "vyr_transmitter.h"

#endif
