#!/usr/bin/env bash
# What the pages show in C compiles, also as C++.
set -euo pipefail
cd "$(dirname "$0")/.."

# What the snippets use without a word.
names=$(cat <<'END'
#define _DEFAULT_SOURCE
#include <kxclient/kxi.h>
#include <kxclient/kxi_xa.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

extern KXHCONN connection;
extern KXHOBJ queue, replies;
extern KXOD descriptor;
extern KXMD sent, received;
extern KXPMO putOptions;
extern KXGMO getOptions;
extern const char *address, *text, *user, *password;
extern char buffer[100];
extern int32_t length, compCode, reason;
extern int rmid;
void process(const void* data, int32_t length);
END
)

# A snippet in C becomes a function, behind those that stand in it. One in C++ shows members of a consumer.
snippets() {
  awk '
    /^```c(pp)?$/ { inside = 1; isCpp = /pp/; steps = ""; next }
    /^```$/ && inside {
      inside = 0
      ++count
      if (!isCpp) printf "void snippet%d(void) {\n%s}\n", count, steps
      else printf "#ifdef __cplusplus\nnamespace snippet%d {\nstruct Consumer {\n%s};\n}\n#endif\n", count, steps
    }
    !inside { next }
    { line = sprintf("#line %d \"%s\"\n%s\n", FNR, FILENAME, $0) }
    !isCpp && /^(#include|static|int main)/ { outside = 1 }
    outside { printf "%s", line }
    !outside { steps = steps line }
    /^(#include|static .*;|})/ { outside = 0 }
  ' README.md docs/*.md
}

for language in 'c -std=c11' 'c++ -std=c++17'; do
  # shellcheck disable=SC2086
  cc -x $language -Wall -Wextra -Wpedantic -Werror -Wno-unused -Iinclude -fsyntax-only - <<<"$names"$'\n'"$(snippets)"
done
