// The two functions of a transaction manager whose long has 32 bits. The test tells them what to answer.
#include "../narrow_registration.h"

extern "C" {

NarrowRegistration narrowRegistration;

int ax_reg(int, NarrowRegistration::Xid* xid, std::int32_t) {
  *xid = narrowRegistration.xid;
  return narrowRegistration.answer;
}

int ax_unreg(int, std::int32_t) {
  ++narrowRegistration.unregistered;
  return 0;
}
}
