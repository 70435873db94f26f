// Answers 42 under an unmangled name that a lookup can find.
extern "C" int sampleAnswer() {
  return 42;
}
