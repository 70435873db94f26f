// For the files of this folder: the record of a connection, and who holds it.
#pragma once

#include <memory>

#include "lib/client/records/connection_record.h"

namespace kx {

// Frees every object handle of the connection, with what it owns.
void rccFreeObjectHandles(Work* work, RKXC* connection);

// Frees the record with what it still owns: mutexes, events, the saved connect options.
void freeConnectionRecord(RKXC* connection);

struct FreeConnectionRecord {
  void operator()(RKXC* connection) const { freeConnectionRecord(connection); }
};
using ConnectionRecord = std::unique_ptr<RKXC, FreeConnectionRecord>;

// The thread's first use of the connection, or one more inside it. False while another thread holds it.
bool takeHold(Work* work, RKXC* connection);

// Tells traces and failure records which connection the thread's verb is about.
void noteConnection(const Work* work, const RKXC* connection);

}  // namespace kx
