#!/usr/bin/env bash
# A global transaction
source examples/scenes/stage
start_queue_manager NEW.ORDERS BOOKED.ORDERS

printf '\nA message is moved twice: rolled back first, then committed in two phases.\n'
"$programs/global_transaction" STANDIN "127.0.0.1($port)" NEW.ORDERS BOOKED.ORDERS
