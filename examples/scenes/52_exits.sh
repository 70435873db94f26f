#!/usr/bin/env bash
# Exits watch a channel and a verb
source examples/scenes/stage
start_queue_manager ORDERS
export KXCHLLIB=$folder KXCLNTCF=$folder/kxclient.ini
unset KXSERVER
library=$(realpath "$programs/watching_exits.so")

cat >"$KXCLNTCF" <<END
ClientExitPath:
  ExitsDefaultPath64=$(dirname "$library")
ApiExitLocal:
  Name=Limit
  Sequence=1
  Module=watching_exits
  Function=limitPuts
END
"$programs/run_commands" >/dev/null <<END
DEFINE CHANNEL(SHOP) CHLTYPE(CLNTCONN) CONNAME('127.0.0.1($port)') SENDEXIT('watching_exits(countSegments)')
END

printf '\nA send exit counts what goes out:\n'
"$programs/first_message" ORDERS "two coffees" | tee "$folder/output"
grep -q 'bytes go out' "$folder/output"

printf '\nAn API exit refuses a long message:\n'
if "$programs/first_message" ORDERS "two coffees, one tea and the bill" | tee "$folder/output"; then exit 1; fi
grep -q '^put .*reason 2010' "$folder/output"
