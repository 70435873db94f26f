#!/usr/bin/env bash
# Requests and their replies
source examples/scenes/stage
start_queue_manager ORDERS REPLIES
export KXSERVER="APPLICATIONS/TCP/127.0.0.1($port)"

"$programs/requests_and_replies" answer ORDERS &
worker=$!
printf '\nTwo ask at once and share a reply queue, and each gets its own reply:\n'
"$programs/requests_and_replies" ask ORDERS REPLIES 60 "two coffees" &
other=$!
"$programs/requests_and_replies" ask ORDERS REPLIES 60 "tea"
wait $other

printf '\nThe worker has gone home:\n'
kill $worker
wait $worker 2>/dev/null || true
if "$programs/requests_and_replies" ask ORDERS SYSTEM.DEFAULT.MODEL.QUEUE 1 "the bill"; then exit 1; fi
