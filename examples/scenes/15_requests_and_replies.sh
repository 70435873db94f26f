#!/usr/bin/env bash
# Requests and their replies
source examples/scenes/stage
start_queue_manager ORDERS REPLIES CLOSED
export KXSERVER="APPLICATIONS/TCP/127.0.0.1($port)"

"$programs/requests_and_replies" answer ORDERS &
printf '\nTwo ask at once and share a reply queue, and each gets its own reply:\n'
"$programs/requests_and_replies" ask ORDERS REPLIES 60 "two coffees" &
first=$!
"$programs/requests_and_replies" ask ORDERS REPLIES 60 "tea"
wait $first

printf '\nNobody answers on this queue:\n'
if "$programs/requests_and_replies" ask CLOSED SYSTEM.DEFAULT.MODEL.QUEUE 1 "the bill"; then exit 1; fi
