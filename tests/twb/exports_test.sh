#!/usr/bin/env bash
# The multicast library is in the library that applications load, and none of its names is exported.
set -euo pipefail
all=$(nm -C "$1")
exported=$(nm -C --dynamic --defined-only "$1")
grep -q vyrTxInit <<<"$all"
grep -q reqKXInterface <<<"$exported"
if grep -iE 'vyr|twb|rx_topic' <<<"$exported"; then exit 1; fi
