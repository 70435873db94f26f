// A store's library with one entry point of the nine.
extern "C" void* twb_defineConnection(const char*, const char*) {
  return nullptr;
}
