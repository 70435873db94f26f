#!/usr/bin/env bash
# A queue manager restarts under a producer and a consumer
source examples/scenes/stage
start_queue_manager ORDERS MARKERS
export KXSERVER="APPLICATIONS/TCP/127.0.0.1($port)"
count=10

touch "$folder/consumer"
"$programs/durable_consumer" ORDERS > >(tee "$folder/consumer") &
consumer=$!
"$programs/numbered_producer" ORDERS MARKERS $count &
producer=$!

until grep -q 'number 4 ' "$folder/consumer"; do
  kill -0 $consumer
  kill -0 $producer
  sleep 0.01
done
echo "The queue manager stops, and starts again a second later."
kill -HUP "$queue_manager_PID"
wait $producer
wait $consumer
until grep -q '"end"' "$folder/consumer"; do sleep 0.01; done

# A number in doubt that did not come again was committed.
numbers=$(awk '/ committed,/ { ++commits[$3] } / in doubt/ { doubt[$3] = 1 }
  END { for (n = 1; n <= '$count'; ++n) if (commits[n] == 1 || (!commits[n] && doubt[n])) printf " %d", n }' "$folder/consumer")
echo "Committed once:$numbers"
[ "$numbers" = " $(seq -s ' ' $count)" ]
