#!/usr/bin/env bash
# An administrator defines a channel
source examples/scenes/stage
start_queue_manager ORDERS
export KXCHLLIB=$folder
unset KXSERVER

printf '\nCommands write the channel table:\n'
"$programs/run_commands" <<END
DEFINE CHANNEL(SHOP) CHLTYPE(CLNTCONN) +
       CONNAME('127.0.0.1($port)') DESCR('The way to the shop')
DISPLAY CHANNEL(SHOP) CONNAME DESCR
END

printf '\nThe application finds its channel there:\n'
"$programs/first_message" ORDERS "two coffees, one tea"

printf '\nThrough the same channel, commands go to the queue manager:\n'
echo 'DISPLAY QLOCAL(ORDERS)' | "$programs/run_commands" ""
