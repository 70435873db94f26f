#!/usr/bin/env bash
# Multicast to two receivers over a network that loses packets
source examples/scenes/stage

"$programs/lossy_network" "$programs/numbered_messages"
