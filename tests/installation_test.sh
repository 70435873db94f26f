#!/usr/bin/env bash
# Installs the build, moves the installation, and builds the first example against it in both ways.
set -euo pipefail
build=$1
root=$(cd "$(dirname "$0")/.." && pwd)
place=$(mktemp -d)
trap 'rm -rf "$place"' EXIT
cd "$place"

cmake --install "$build" --prefix "$place/first" >/dev/null
mv first moved
cp "$root/examples/first_message.c" app.c
libraries=$(dirname "$(find "$place/moved" -name libkxclient.so)")

# The library exports the interface's names and nothing else, and each header stands alone in both languages.
exported=$(nm --dynamic --defined-only --format=just-symbols "$libraries/libkxclient.so")
grep -qx reqKXInterface <<<"$exported"
if grep -vE '^r?(req|zst)[A-Za-z0-9]+$' <<<"$exported"; then exit 1; fi
for header in moved/include/kxclient/*.h; do
  source="#include <kxclient/${header##*/}>"$'\n'"int main(void) { return 0; }"
  for compiler in "cc -x c -std=c99" "c++ -x c++ -std=c++17"; do
    $compiler -Wall -Wextra -Wpedantic -Werror -fsyntax-only -Imoved/include - <<<"$source"
  done
done

# shellcheck disable=SC2046
cc app.c -o by_pkg_config $(PKG_CONFIG_PATH=$libraries/pkgconfig pkg-config --cflags --libs kxclient)

# The program of the README is the one that the demo runs.
awk '/^```$/ { inside = 0 } inside; /^```c$/ { inside = 1 }' "$root/README.md" | cmp - "$root/examples/hello.c"

cat >CMakeLists.txt <<'END'
cmake_minimum_required(VERSION 3.16)
project(app C)
find_package(kxclient 9 REQUIRED)
add_executable(by_cmake app.c)
target_link_libraries(by_cmake PRIVATE kxclient::kxclient)
END
cmake -S . -B . -G Ninja -DCMAKE_PREFIX_PATH="$place/moved" >/dev/null
cmake --build . >/dev/null

# Nobody listens on port 1. The user has no data directory, and finds the cause in a folder of his own.
for program in by_pkg_config by_cmake; do
  if env -u XDG_STATE_HOME HOME="$place/$program.home" ZVT_DATA_DIRECTORY=/no/such/directory \
    LD_LIBRARY_PATH="$libraries" KXSERVER='ORDERS/TCP/127.0.0.1(1)' "./$program" Q hello; then exit 1; fi
  grep '127.0.0.1.*(1).*ORDERS.*10061.*Connection refused' "$program.home/.local/state/kxclient/errors/error.log"
done

# Who builds without tests still has the queue manager to try and the README's program.
cmake --no-warn-unused-cli -S "$root" -B untested -G Ninja -DBUILD_TESTING=OFF \
  -DCMAKE_DISABLE_FIND_PACKAGE_GTest=ON >/dev/null
ninja -C untested -t query kxstandin hello >/dev/null
