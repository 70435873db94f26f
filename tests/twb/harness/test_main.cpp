// The `main` of every multicast test: no test runs outside a network of the program's own.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "tests/twb/harness/isolation.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();

  const std::optional<std::string> refusal = harness::isolate(argc, argv);
  if (!refusal) return RUN_ALL_TESTS();

  // CTest knows a skipped test by the word in brackets.
  const bool required = getenv("KX_REQUIRE_NAMESPACES") != nullptr;
  std::printf("%s No test was run: %s.\n", required ? "[  FAILED  ]" : "[  SKIPPED ]", refusal->c_str());
  return required ? EXIT_FAILURE : EXIT_SUCCESS;
}
