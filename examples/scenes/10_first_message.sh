#!/usr/bin/env bash
# A first message
source examples/scenes/stage
start_queue_manager ORDERS

printf '\nThe application names the channel itself:\n'
"$programs/first_message" ORDERS "two coffees, one tea" "127.0.0.1($port)"

printf '\nThe environment names it (KXSERVER):\n'
KXSERVER="APPLICATIONS/TCP/127.0.0.1($port)" "$programs/first_message" ORDERS "the bill, please"

printf '\nThe program of the README:\n'
KXSERVER="APPLICATIONS/TCP/127.0.0.1($port)" "$programs/hello"
