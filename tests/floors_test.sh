#!/usr/bin/env bash
# The tree keeps to its floors, and a copy of it that does not is refused with file and line.
set -euo pipefail
cd "$(dirname "$0")/.."
cmake/check_floors

copy=$(mktemp -d)
trap 'rm -rf "$copy"' EXIT
cp -r cmake lib platform "$copy"
sed -i '2i #include "lib/client/connection/connection_lock.h"' "$copy/lib/comms/tcp/send.cpp"
mkdir "$copy/lib/attic"
echo '#pragma once' >"$copy/lib/attic/old.h"
if told=$(cmake/check_floors "$copy"); then exit 1; fi
grep -F 'lib/comms/tcp/send.cpp:2: lib/client/connection/connection_lock.h lies above' <<<"$told"
grep -F 'lib/attic/old.h:1: lib/attic has no floor' <<<"$told"
