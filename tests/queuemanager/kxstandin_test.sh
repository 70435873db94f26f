#!/usr/bin/env bash
# kxstandin serves from the background of a script, ends with its input's other end, and tells a wrong option.
set -euo pipefail
folder=$(mktemp -d)
export ZVT_DATA_DIRECTORY=$folder

./kxstandin ORDERS --host 127.0.0.2 >"$folder/port" &
trap 'kill $!; rm -rf "$folder"' EXIT
until [ -s "$folder/port" ]; do sleep 0.01; done
KXSERVER="CHANNEL/TCP/127.0.0.2($(cat "$folder/port"))" ./first_message ORDERS hello

true | ./kxstandin ORDERS

for arguments in --help '--port 1414' 'ORDERS --host' '-v ORDERS'; do
  # shellcheck disable=SC2086
  if told=$(./kxstandin $arguments 2>&1); then exit 1; fi
  grep -q '^usage: kxstandin' <<<"$told"
done
