#!/usr/bin/env bash
# Publish and subscribe over multicast, past the queue manager
source examples/scenes/stage

"$programs/price_network" "$programs"
