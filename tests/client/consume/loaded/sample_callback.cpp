// A callback that is loaded by name. It passes every call on to the function in its area.
#include <kxclient/kxi.h>

#include <functional>

extern "C" void passOn(KXHCONN, KXMD*, KXGMO*, void*, KXCBC* context) {
  (*static_cast<std::function<void(KXCBC*)>*>(context->CallbackArea))(context);
  context->Flags = 0;  // so that the call returns here
}
